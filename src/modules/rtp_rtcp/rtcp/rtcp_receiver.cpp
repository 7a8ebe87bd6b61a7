/*
 * Keeps what remote ends report over RTCP and passes it on in two steps. ProcessCompoundPacket
 * drives the parser under the lock, updates the tables by SSRC and collects the packet's news as
 * flags and values in a summary. DispatchPacketInformation then turns the summary into calls to
 * the owner and the observers, made with the lock released. Senders become known through their
 * reports, and TMMBR and TMMBN from unknown ones are not stored, so a report has to come first.
 * ReportTimedOut, SequenceStalled and ExpireReceiveInformation compare stored times with the clock
 * and reset them when they have run out.
 */
#include "modules/rtp_rtcp/rtcp/rtcp_receiver.h"

#include <algorithm>
#include <cstring>

#include "modules/rtp_rtcp/rtcp/tmmbr.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

using RTCPUtility::PacketKind;

namespace {

constexpr int64_t kForgetAfterMs = 25000;  // silent senders, and requests for a lower rate
constexpr int64_t kShortestFirIntervalMs = 18;
constexpr size_t kMaxNackListLength = 20000;
constexpr size_t kMaxTmmbrItems = 200;
constexpr size_t kTmmbrItemLength = 8;

void SetIfWanted(uint32_t* output, uint32_t value) {
  if (output) *output = value;
}

void SetIfWanted(uint16_t* output, uint16_t value) {
  if (output) *output = value;
}

// True once after more than three intervals without news: the start is then set to 0, which means
// that nothing is being timed. With an interval of 5000 and news at 10000 it fires from 25001 on,
// then stays quiet until there is news again.
bool IsOver(int64_t* since_ms, int64_t now_ms, int64_t interval_ms) {
  if (*since_ms == 0 || now_ms <= *since_ms + 3 * interval_ms) return false;
  *since_ms = 0;
  return true;
}

}  // namespace

// The clock and the owner are used without a test for null, whereas each observer may be absent.
RTCPReceiver::RTCPReceiver(int32_t id, const Clock* clock, RtcpReceiverOwner* owner,
                           RtcpObservers observers)
    : trace_(kModuleRtpRtcp, id),
      id_(id),
      clock_(clock),
      owner_(owner),
      observers_(std::move(observers)) {
  trace_.Memory("%s created", "OrvanRTC::RTCPReceiver::RTCPReceiver");
}

RTCPReceiver::~RTCPReceiver() {
  trace_.Memory("%s deleted", "OrvanRTC::RTCPReceiver::~RTCPReceiver");
}

// Every branch has to move the parser on, in the handler or here, or the loop would meet the same
// item again.
void RTCPReceiver::ProcessCompoundPacket(RtcpPacketSummary* summary, Parser* parser) {
  Guard guard(lock_);
  PacketKind kind = parser->Begin();
  while (kind != PacketKind::kNotValid) {
    // Refers to the parser's one record, which Iterate overwrites, so each case takes its fields
    // before it moves on.
    const RTCPUtility::Packet& packet = parser->CurrentPacket();
    // Each handler leaves the parser on the first item that is not its own.
    switch (kind) {
      case PacketKind::kSr:
      case PacketKind::kRr:
        HandleReport(parser, summary, &guard);
        break;
      case PacketKind::kSdes:
        HandleSdes(parser);
        break;
      case PacketKind::kNack:
        HandleNack(parser, summary);
        break;
      case PacketKind::kRpsi:
        HandleRpsi(parser, summary);
        break;
      case PacketKind::kPsfbApp:
        HandleRemb(parser, summary);
        break;
      case PacketKind::kFir:
        HandleFir(parser, summary);
        break;
      case PacketKind::kTmmbr:
        HandleTmmbr(parser, summary);
        break;
      case PacketKind::kTmmbn:
        HandleTmmbn(parser, summary);
        break;
      case PacketKind::kBye:
        HandleBye(packet);
        parser->Iterate();
        break;
      case PacketKind::kIjItem:
        summary->flags |= kRtcpExtendedJitter;
        parser->Iterate();
        break;
      case PacketKind::kPli:
        if (packet.media_ssrc == main_ssrc_) summary->flags |= kRtcpPli;
        parser->Iterate();
        break;
      case PacketKind::kSliItem:
        summary->flags |= kRtcpSli;
        summary->sli_picture_id = packet.sli_picture_id;
        parser->Iterate();
        break;
      case PacketKind::kSrRequest:
        summary->flags |= kRtcpSrRequest;
        parser->Iterate();
        break;
      case PacketKind::kXrVoipMetrics:
        if (packet.ssrc == main_ssrc_) {
          summary->flags |= kRtcpXrVoipMetrics;
          summary->voip_metrics = packet.voip_metrics;
        }
        parser->Iterate();
        break;
      case PacketKind::kApp:
        summary->flags |= kRtcpApp;
        summary->app_sub_type = packet.app_sub_type;
        summary->app_name = packet.app_name;
        parser->Iterate();
        break;
      case PacketKind::kAppItem:
        summary->app_data.insert(summary->app_data.end(), packet.app_data.begin(),
                                 packet.app_data.end());
        parser->Iterate();
        break;
      default:
        // Kinds without a case land here, and so do the items of a message that its handler
        // declined.
        parser->Iterate();
        break;
    }
    kind = parser->PacketType();
  }
}

// A sender report counts as such only when it comes from the chosen remote SSRC. One from another
// sender is flagged as a receiver report, and its blocks are used all the same.
void RTCPReceiver::HandleReport(Parser* parser, RtcpPacketSummary* summary, Guard* guard) {
  const RTCPUtility::Packet& packet = parser->CurrentPacket();
  const uint32_t sender_ssrc = packet.sender_ssrc;
  summary->remote_ssrc = sender_ssrc;
  if (parser->PacketType() == PacketKind::kSr && sender_ssrc == remote_ssrc_) {
    summary->flags |= kRtcpSr;
    remote_sender_info_ = packet.sender_info;
    clock_->NowNtp(sender_report_arrival_seconds_, sender_report_arrival_fraction_);
  } else {
    summary->flags |= kRtcpRr;
  }
  // Makes the entry that the handlers of TMMBR, TMMBN and FIR look up later.
  receive_information_.FindOrMake(sender_ssrc).last_time_received_ms = clock_->NowMs();
  while (parser->Iterate() == PacketKind::kReportBlock) {
    HandleReportBlock(packet.report_block, summary, guard);
  }
}

void RTCPReceiver::HandleReportBlock(const RtcpReportBlock& block, RtcpPacketSummary* summary,
                                     Guard* guard) {
  if (!own_ssrcs_.contains(block.source_ssrc)) return;
  // The owner is called without the lock, which lets it use this object. The tables can change
  // meanwhile, hence the record is looked up only after the lock is back.
  guard->unlock();
  const int64_t send_time_ms = owner_->SenderReportSendTime(block.last_sr);
  guard->lock();

  ReportBlockRecord& record = report_blocks_.FindOrMake(block.remote_ssrc);
  last_report_block_ms_ = clock_->NowMs();
  // Has to come before the new block is stored, or that would be compared with itself.
  if (block.extended_highest_sequence_number > record.block.extended_highest_sequence_number) {
    last_progress_ms_ = last_report_block_ms_;
  }
  record.block = block;

  // With 0 from the owner there is nothing to measure from, and the earlier round trip is kept.
  if (send_time_ms != 0) {
    const uint32_t delay = block.delay_since_last_sr;
    // The delay counts 1/65536 s: 0x00018000 gives 1 * 1000 + (0x8000 * 1000 >> 16) = 1500 ms. The
    // time since sending, less this delay, is the round trip.
    const int64_t delay_ms = int64_t{delay >> 16} * 1000 + ((delay & 0xFFFF) * 1000 >> 16);
    const int64_t rtt_ms = clock_->NowNtpMs() - delay_ms - send_time_ms;
    // At least 1, as 0 stands for no measurement; clocks that differ a little can even make the
    // result negative.
    const auto rtt = static_cast<uint16_t>(std::clamp<int64_t>(rtt_ms, 1, UINT16_MAX));
    record.maximum_rtt_ms = std::max(record.maximum_rtt_ms, rtt);
    if (record.minimum_rtt_ms == 0 || rtt < record.minimum_rtt_ms) record.minimum_rtt_ms = rtt;
    record.last_rtt_ms = rtt;
    const float count = static_cast<float>(record.rtt_count);
    // A running mean, with 0.5 added so that the cast rounds: 201 after a single 100 gives 50 +
    // 100.5 + 0.5 = 151.
    record.average_rtt_ms = static_cast<uint16_t>(count / (count + 1) * record.average_rtt_ms +
                                                  1 / (count + 1) * rtt + 0.5f);
    ++record.rtt_count;
  }
  summary->report_blocks.push_back(record.block);
  summary->round_trip_ms = record.last_rtt_ms;
}

void RTCPReceiver::HandleSdes(Parser* parser) {
  while (parser->Iterate() == PacketKind::kSdesChunk) {
    const RTCPUtility::Packet& packet = parser->CurrentPacket();
    cnames_.FindOrMake(packet.ssrc) = packet.cname;
  }
}

// What the sender asked for in TMMBR stays until it is too old.
void RTCPReceiver::HandleBye(const RTCPUtility::Packet& packet) {
  report_blocks_.Erase(packet.ssrc);
  cnames_.Erase(packet.ssrc);
  // The entry is only marked; ExpireReceiveInformation removes it once the sender has been silent
  // for long enough.
  if (auto* information = receive_information_.Find(packet.ssrc)) {
    information->ready_for_delete = true;
  }
}

void RTCPReceiver::HandleNack(Parser* parser, RtcpPacketSummary* summary) {
  const RTCPUtility::Packet& packet = parser->CurrentPacket();
  // One step is enough: items of a message for another source fall into the default case of
  // ProcessCompoundPacket.
  if (packet.media_ssrc != main_ssrc_) {
    parser->Iterate();
    return;
  }
  auto& list = summary->nack_sequence_numbers;
  list.clear();
  while (parser->Iterate() == PacketKind::kNackItem) {
    summary->flags |= kRtcpNack;
    // The mask's lowest bit is the packet behind the named one.
    const uint32_t lost = uint32_t{packet.nack_bitmask} << 1 | 1;
    // Packet id 100 with mask 0x0005 makes lost 0b1011, hence 100, 101 and 103. The cast lets the
    // numbers wrap, so 65535 is followed by 0.
    for (uint16_t i = 0; i <= 16; ++i) {
      if (!(lost >> i & 1) || list.size() >= kMaxNackListLength) continue;
      list.push_back(static_cast<uint16_t>(packet.nack_packet_id + i));
    }
  }
}

void RTCPReceiver::HandleRpsi(Parser* parser, RtcpPacketSummary* summary) {
  const RTCPUtility::Packet& packet = parser->CurrentPacket();
  // Behind a refused item comes the next message, perhaps of the same kind.
  if (parser->Iterate() != PacketKind::kRpsi || packet.rpsi_bits.empty()) return;
  summary->flags |= kRtcpRpsi;
  if (packet.rpsi_valid_bits % 8 == 0) {
    // Seven bits a byte, the highest first.
    summary->rpsi_picture_id = 0;
    // The bytes 0x81 0x02 give 1 << 7 | 2, that is 130.
    for (const uint8_t byte : packet.rpsi_bits.first(packet.rpsi_valid_bits / 8)) {
      summary->rpsi_picture_id = summary->rpsi_picture_id << 7 | (byte & 0x7F);
    }
  }
  parser->Iterate();
}

void RTCPReceiver::HandleRemb(Parser* parser, RtcpPacketSummary* summary) {
  // Three kinds come in a row: the application message, its REMB mark and the values. At any other
  // kind the parser stays where it is, for the outer loop to handle.
  if (parser->Iterate() != PacketKind::kRemb) return;
  if (parser->Iterate() != PacketKind::kRembItem) return;
  summary->flags |= kRtcpRemb;
  summary->remb_bitrate_bps = parser->CurrentPacket().remb_bitrate_bps;
  parser->Iterate();
}

// Drops repeats: a request counts when its number differs from the last accepted one and at least
// 18 ms have passed since then. A refused one changes neither value, so after one accepted at
// 1000, a new number is refused at 1010 but taken at 1018. Nothing is filtered for a sender
// without an entry.
void RTCPReceiver::HandleFir(Parser* parser, RtcpPacketSummary* summary) {
  const RTCPUtility::Packet& packet = parser->CurrentPacket();
  RTCPReceiveInformation* const information = receive_information_.Find(packet.sender_ssrc);
  const int64_t now_ms = clock_->NowMs();
  while (parser->Iterate() == PacketKind::kFirItem) {
    if (packet.ssrc != main_ssrc_) continue;
    if (information) {
      if (packet.fir_sequence_number == information->last_fir_sequence_number ||
          now_ms - information->last_fir_request_ms < kShortestFirIntervalMs) {
        continue;
      }
      information->last_fir_request_ms = now_ms;
      information->last_fir_sequence_number = packet.fir_sequence_number;
    }
    summary->flags |= kRtcpFir;
  }
}

void RTCPReceiver::HandleTmmbr(Parser* parser, RtcpPacketSummary* summary) {
  const RTCPUtility::Packet& packet = parser->CurrentPacket();
  RTCPReceiveInformation* const information = receive_information_.Find(packet.sender_ssrc);
  // A request belongs to the media SSRC if one is given, else to the sender. A later request of
  // the same SSRC replaces the earlier one.
  const uint32_t owner_ssrc = packet.media_ssrc != 0 ? packet.media_ssrc : packet.sender_ssrc;
  // Measured by the rest of the whole packet, before an item is read: 1608 bytes make 201 possible
  // items, and the message is left to the default case.
  if (!information || parser->LengthLeft() / kTmmbrItemLength > kMaxTmmbrItems) {
    parser->Iterate();
    return;
  }
  auto& requests = information->tmmbr;
  const int64_t now_ms = clock_->NowMs();
  while (parser->Iterate() == PacketKind::kTmmbrItem) {
    if (packet.tmmbr.ssrc != main_ssrc_ || packet.tmmbr.bit_rate_kbps == 0) continue;
    summary->flags |= kRtcpTmmbr;
    const TmmbrRequest request{
        {packet.tmmbr.bit_rate_kbps, packet.tmmbr.packet_overhead, owner_ssrc}, now_ms};
    const auto known = std::find_if(requests.begin(), requests.end(), [=](const TmmbrRequest& one) {
      return one.entry.ssrc == owner_ssrc;
    });
    if (known != requests.end()) {
      *known = request;
    } else if (requests.size() < kMaxTmmbrItems) {
      requests.push_back(request);
    }
  }
}

void RTCPReceiver::HandleTmmbn(Parser* parser, RtcpPacketSummary* summary) {
  const RTCPUtility::Packet& packet = parser->CurrentPacket();
  RTCPReceiveInformation* const information = receive_information_.Find(packet.sender_ssrc);
  if (information) summary->flags |= kRtcpTmmbn;
  if (!information || parser->LengthLeft() / kTmmbrItemLength > kMaxTmmbrItems) {
    parser->Iterate();
    return;
  }
  // Each notification replaces the whole set, so one without items empties it.
  information->tmmbn.clear();
  while (parser->Iterate() == PacketKind::kTmmbnItem) {
    information->tmmbn.push_back(packet.tmmbr);
  }
}

// Holds no lock while it calls out, so the owner and the observers can use this object's methods.
void RTCPReceiver::DispatchPacketInformation(const RtcpPacketSummary& summary) {
  const uint32_t flags = summary.flags;
  if (flags & kRtcpTmmbr) {
    trace_.Info("SIG [RTCP] Incoming TMMBR to id:%d", id_);
    RefreshBoundingSet();
  }
  uint32_t local_ssrc;
  {
    Guard guard(lock_);
    // Copied under the lock, as SetLocalSsrcs may change it while the callbacks run.
    local_ssrc = main_ssrc_;
  }
  if (flags & kRtcpSrRequest) owner_->HandleSendReportRequest();
  if (flags & kRtcpNack && !summary.nack_sequence_numbers.empty()) {
    trace_.Info("SIG [RTCP] Incoming NACK length:%d",
                static_cast<int>(summary.nack_sequence_numbers.size()));
    owner_->HandleReceivedNack(summary.nack_sequence_numbers);
  }

  if (RtcpIntraFrameObserver* const observer = observers_.intra_frame) {
    if (flags & (kRtcpPli | kRtcpFir)) {
      trace_.Info("SIG [RTCP] Incoming %s from SSRC:0x%x", flags & kRtcpPli ? "PLI" : "FIR",
                  summary.remote_ssrc);
      observer->OnReceivedIntraFrameRequest(local_ssrc);
    }
    if (flags & kRtcpSli) observer->OnReceivedSLI(local_ssrc, summary.sli_picture_id);
    if (flags & kRtcpRpsi) observer->OnReceivedRPSI(local_ssrc, summary.rpsi_picture_id);
  }
  if (RtcpBandwidthObserver* const observer = observers_.bandwidth.get()) {
    if (flags & kRtcpRemb) {
      trace_.Info("SIG [RTCP] Incoming REMB:%u", summary.remb_bitrate_bps);
      observer->OnReceivedEstimatedBitrate(summary.remb_bitrate_bps);
    }
    if (flags & (kRtcpSr | kRtcpRr)) {
      observer->OnReceivedRtcpReceiverReport(summary.report_blocks, summary.round_trip_ms,
                                             clock_->NowMs());
    }
  }
  if (RtcpFeedbackObserver* const observer = observers_.feedback) {
    if (!(flags & kRtcpSr)) observer->OnReceiveReport(id_, summary.remote_ssrc);
    if (flags & kRtcpXrVoipMetrics) observer->OnVoipMetrics(id_, summary.voip_metrics);
    if (flags & kRtcpApp) {
      observer->OnApplicationData(id_, summary.app_sub_type, summary.app_name, summary.app_data);
    }
  }
}

int32_t RTCPReceiver::Status() const {
  Guard guard(lock_);
  return method_;
}

int32_t RTCPReceiver::SetRTCPStatus(int32_t method) {
  Guard guard(lock_);
  method_ = method;
  return 0;
}

uint32_t RTCPReceiver::RemoteSSRC() const {
  Guard guard(lock_);
  return remote_ssrc_;
}

void RTCPReceiver::SetRemoteSSRC(uint32_t ssrc) {
  Guard guard(lock_);
  // These belong to the old SSRC. With an arrival time of 0, SenderInfoReceived answers that there
  // was no report yet.
  remote_sender_info_ = {};
  sender_report_arrival_seconds_ = sender_report_arrival_fraction_ = 0;
  remote_ssrc_ = ssrc;
}

void RTCPReceiver::SetLocalSsrcs(uint32_t main_ssrc, const std::set<uint32_t>& all) {
  uint32_t old_ssrc;
  {
    Guard guard(lock_);
    old_ssrc = main_ssrc_;
    main_ssrc_ = main_ssrc;
    own_ssrcs_ = all;
  }
  // Told after the lock is released, and only when the SSRC really changed.
  if (observers_.intra_frame && old_ssrc != main_ssrc) {
    observers_.intra_frame->OnLocalSsrcChanged(old_ssrc, main_ssrc);
  }
}

int32_t RTCPReceiver::RemoteCNAME(uint32_t remote_ssrc, char name[256]) const {
  Guard guard(lock_);
  const std::string* const known = cnames_.Find(remote_ssrc);
  if (!known) return -1;
  // The caller's buffer needs all 256 bytes: stored names come from the parser's array of that
  // size, the final 0 included.
  std::strcpy(name, known->c_str());
  return 0;
}

int32_t RTCPReceiver::SenderReportTimes(uint32_t* ntp_seconds, uint32_t* ntp_fraction,
                                        uint32_t* arrival_seconds, uint32_t* arrival_fraction,
                                        uint32_t* rtp_timestamp) const {
  Guard guard(lock_);
  SetIfWanted(ntp_seconds, remote_sender_info_.ntp_seconds);
  SetIfWanted(ntp_fraction, remote_sender_info_.ntp_fraction);
  SetIfWanted(arrival_seconds, sender_report_arrival_seconds_);
  SetIfWanted(arrival_fraction, sender_report_arrival_fraction_);
  SetIfWanted(rtp_timestamp, remote_sender_info_.rtp_timestamp);
  return 0;
}

int32_t RTCPReceiver::SenderInfoReceived(RtcpSenderInfo* info) const {
  if (!info) {
    trace_.Error("%s invalid argument", "OrvanRTC::RTCPReceiver::SenderInfoReceived");
    return -1;
  }
  Guard guard(lock_);
  if (sender_report_arrival_seconds_ == 0) {
    trace_.Warning("%s No received SR", "OrvanRTC::RTCPReceiver::SenderInfoReceived");
    return -1;
  }
  *info = remote_sender_info_;
  return 0;
}

// Gives -1 and leaves the outputs alone when there is no report block from this SSRC. Zeros mean
// that nothing was measured yet, or nothing since ResetRTT.
int32_t RTCPReceiver::RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average,
                          uint16_t* minimum, uint16_t* maximum) const {
  Guard guard(lock_);
  const ReportBlockRecord* const record = report_blocks_.Find(remote_ssrc);
  if (!record) return -1;
  SetIfWanted(last, record->last_rtt_ms);
  SetIfWanted(average, record->average_rtt_ms);
  SetIfWanted(minimum, record->minimum_rtt_ms);
  SetIfWanted(maximum, record->maximum_rtt_ms);
  return 0;
}

int32_t RTCPReceiver::ResetRTT(uint32_t remote_ssrc) {
  Guard guard(lock_);
  ReportBlockRecord* const record = report_blocks_.Find(remote_ssrc);
  if (!record) {
    trace_.Error("\tfailed to GetReportBlockInformation(%u)", remote_ssrc);
    return -1;
  }
  record->last_rtt_ms = record->minimum_rtt_ms = record->maximum_rtt_ms = record->average_rtt_ms =
      0;
  return 0;
}

// Nothing asks for the given value.
int32_t RTCPReceiver::SetRtt(uint32_t) {
  Guard guard(lock_);
  return report_blocks_.Empty() ? 0 : -1;
}

// Appends, and leaves in place what the list already holds.
int32_t RTCPReceiver::ReportBlocks(std::vector<RtcpReportBlock>* blocks) const {
  Guard guard(lock_);
  for (const auto& [ssrc, entry] : report_blocks_.Entries()) blocks->push_back(entry.value.block);
  return 0;
}

int64_t RTCPReceiver::LatestReportTime() const {
  Guard guard(lock_);
  // Stays -1 when no sender is known. A sender that ExpireReceiveInformation found silent counts
  // as 0.
  int64_t latest_ms = -1;
  for (const auto& [ssrc, entry] : receive_information_.Entries()) {
    latest_ms = std::max(latest_ms, entry.value.last_time_received_ms);
  }
  return latest_ms;
}

bool RTCPReceiver::ReportTimedOut(int64_t interval_ms) {
  Guard guard(lock_);
  return IsOver(&last_report_block_ms_, clock_->NowMs(), interval_ms);
}

// Unlike ReportTimedOut, this also fires while blocks still arrive but their highest sequence
// number no longer grows.
bool RTCPReceiver::SequenceStalled(int64_t interval_ms) {
  Guard guard(lock_);
  return IsOver(&last_progress_ms_, clock_->NowMs(), interval_ms);
}

// Gives -1 without an entry for the remote SSRC, and 0 without notified limits; both leave the
// outputs untouched. Otherwise it is the size of the set, and owner tells whether one of the
// limits is for the main SSRC.
int32_t RTCPReceiver::BoundingSet(bool* owner, TmmbrSet* set) const {
  Guard guard(lock_);
  const RTCPReceiveInformation* const information = receive_information_.Find(remote_ssrc_);
  if (!information) return -1;
  if (information->tmmbn.empty()) return 0;
  *set = information->tmmbn;
  *owner = std::any_of(set->begin(), set->end(),
                       [this](const TmmbrEntry& one) { return one.ssrc == main_ssrc_; });
  return static_cast<int32_t>(set->size());
}

// Requests that are too old are forgotten.
TmmbrSet RTCPReceiver::CandidateSet() {
  Guard guard(lock_);
  const int64_t now_ms = clock_->NowMs();
  TmmbrSet candidates;
  for (auto& [ssrc, entry] : receive_information_.Entries()) {
    // A request that is exactly 25000 ms old still counts.
    std::erase_if(entry.value.tmmbr, [=](const TmmbrRequest& request) {
      return now_ms - request.time_ms > kForgetAfterMs;
    });
    for (const TmmbrRequest& request : entry.value.tmmbr) candidates.push_back(request.entry);
  }
  return candidates;
}

// Works on a copy taken under the lock, so that the calls are made without it. The owner gets an
// empty set as well and so learns that the limits are gone, while the bandwidth observer hears
// only of a limit that exists.
void RTCPReceiver::RefreshBoundingSet() {
  const TmmbrSet candidates = CandidateSet();
  const TmmbrSet bounding_set = FindBoundingSet(candidates);
  owner_->SetTMMBN(bounding_set);
  uint32_t kbps;
  if (bounding_set.empty() || !observers_.bandwidth || !MinimumBitRate(candidates, &kbps)) return;
  // 5000000 kbps would be 5 * 10^9 bit/s, beyond 32 bits, and is passed on as UINT32_MAX.
  observers_.bandwidth->OnReceivedEstimatedBitrate(
      static_cast<uint32_t>(std::min<uint64_t>(uint64_t{kbps} * 1000, UINT32_MAX)));
}

// Removing an entry takes two calls: the first one after more than 25 s of silence drops the
// requests and sets the time to 0, and a later one erases the entry if a BYE has marked it. A
// report in between sets the time again and keeps the entry. True means that requests may have
// gone, so the bounding set can be out of date until RefreshBoundingSet runs.
bool RTCPReceiver::ExpireReceiveInformation() {
  Guard guard(lock_);
  const int64_t now_ms = clock_->NowMs();
  bool refresh = false;
  auto& entries = receive_information_.Entries();
  for (auto entry = entries.begin(); entry != entries.end();) {
    RTCPReceiveInformation& information = entry->second.value;
    if (information.last_time_received_ms == 0 && information.ready_for_delete) {
      // The iterator already stands on the next entry, so the step at the loop's end is left out.
      entry = entries.erase(entry);
      continue;
    }
    if (information.last_time_received_ms != 0 &&
        now_ms - information.last_time_received_ms > kForgetAfterMs) {
      information.tmmbr.clear();
      information.last_time_received_ms = 0;
      refresh = true;
    }
    ++entry;
  }
  return refresh;
}

}  // namespace OrvanRTC
