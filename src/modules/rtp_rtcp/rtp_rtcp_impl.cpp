/*
 * Ties an RTP sender, an RTCP sender and an RTCP receiver together behind one interface. A module
 * with children is a parent: media, target bitrates and CSRCs go to the children, and its rates
 * and media status are gathered from them. state_lock_ guards the module's own times and settings;
 * children_lock_ guards the child list and stays held, shared, while children are called. The RTP
 * sender is the source of the SSRC, and after a change it must reach the RTCP sender and, through
 * UpdateReceiverSsrcs, the receiver. Process does the periodic work.
 */
#include "modules/rtp_rtcp/rtp_rtcp_impl.h"

#include <algorithm>
#include <set>

#include "modules/remote_bitrate_estimator/remote_bitrate_estimator.h"
#include "modules/rtp_rtcp/rtcp/tmmbr.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/rtp_sender_video.h"
#include "system_wrappers/check.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

using SharedLock = std::shared_lock<std::shared_mutex>;

constexpr int32_t kProcessIntervalMs = 5;
// With Process called every 5 ms, the bitrates are updated on every second call.
constexpr int64_t kBitrateProcessIntervalMs = 10;
constexpr int64_t kRttProcessIntervalMs = 1000;
constexpr uint16_t kMaxMtu = 1400;

}  // namespace

std::unique_ptr<RtpRtcp> RtpRtcp::CreateRtpRtcp(RtpRtcpConfig configuration) {
  // Must be settled before construction: the constructor passes the clock to its parts and reads
  // the time from it.
  if (!configuration.clock) configuration.clock = Clock::SystemClock();
  return std::make_unique<ModuleRtpRtcpImpl>(std::move(configuration));
}

// The parent pointer is cast without a check, so a parent must itself be a ModuleRtpRtcpImpl. The
// three times start at the present, so the first bitrate and round-trip work comes a full interval
// later; the second and third copy last_process_ms_, which must therefore be declared before them.
ModuleRtpRtcpImpl::ModuleRtpRtcpImpl(RtpRtcpConfig configuration)
    : trace_(kModuleRtpRtcp, configuration.id),
      clock_(configuration.clock),
      audio_(configuration.audio),
      parent_module_(static_cast<ModuleRtpRtcpImpl*>(configuration.parent_module)),
      remote_bitrate_estimator_(configuration.remote_bitrate_estimator),
      rtt_observer_(configuration.rtt_observer),
      rtp_sender_(configuration.id, configuration.audio, configuration.clock,
                  configuration.outgoing_transport, configuration.audio_feedback,
                  configuration.paced_sender),
      rtcp_sender_(configuration.id, configuration.audio, configuration.clock),
      rtcp_receiver_(configuration.id, configuration.clock, this,
                     {configuration.intra_frame_observer,
                      std::move(configuration.bandwidth_observer), configuration.rtcp_feedback}),
      last_process_ms_(clock_->NowMs()),
      last_bitrate_process_ms_(last_process_ms_),
      last_rtt_process_ms_(last_process_ms_) {
  if (parent_module_) parent_module_->RegisterChildModule(this);
  // The RTP sender already has an SSRC here. The RTCP parts get the same one, or reports would
  // name another source than the media.
  const uint32_t ssrc = rtp_sender_.SSRC();
  rtcp_sender_.SetSSRC(ssrc);
  UpdateReceiverSsrcs(ssrc);
  trace_.Memory("%s created", "OrvanRTC::ModuleRtpRtcpImpl::ModuleRtpRtcpImpl");
}

ModuleRtpRtcpImpl::~ModuleRtpRtcpImpl() {
  trace_.Memory("%s deleted", "OrvanRTC::ModuleRtpRtcpImpl::~ModuleRtpRtcpImpl");
  // Children hold a plain pointer to this module and call it in their destructors, so they must be
  // gone first.
  ENGINE_CHECK(!IsParent());
  if (parent_module_) parent_module_->DeRegisterChildModule(this);
}

void ModuleRtpRtcpImpl::RegisterChildModule(ModuleRtpRtcpImpl* child) {
  trace_.ModuleCall("RegisterChildModule(module:%p)", static_cast<void*>(child));
  std::lock_guard guard(children_lock_);
  child_modules_.push_back(child);
}

void ModuleRtpRtcpImpl::DeRegisterChildModule(ModuleRtpRtcpImpl* child) {
  trace_.ModuleCall("DeRegisterChildModule(module:%p)", static_cast<void*>(child));
  std::lock_guard guard(children_lock_);
  std::erase(child_modules_, child);
}

bool ModuleRtpRtcpImpl::IsParent() const {
  SharedLock guard(children_lock_);
  return !child_modules_.empty();
}

int32_t ModuleRtpRtcpImpl::ChangeId(int32_t) { return 0; }

// --- Periodic work ---

int32_t ModuleRtpRtcpImpl::TimeUntilNextProcess() {
  std::lock_guard guard(state_lock_);
  // Negative when the call is overdue: 8 ms after the last one this gives 5 - 8 = -3.
  return static_cast<int32_t>(kProcessIntervalMs - (clock_->NowMs() - last_process_ms_));
}

int32_t ModuleRtpRtcpImpl::Process() {
  const int64_t now_ms = clock_->NowMs();
  bool bitrate_due;
  {
    std::lock_guard guard(state_lock_);
    // The time is noted at the start, so the length of the work does not delay the next call.
    last_process_ms_ = now_ms;
    bitrate_due = now_ms >= last_bitrate_process_ms_ + kBitrateProcessIntervalMs;
    if (bitrate_due) last_bitrate_process_ms_ = now_ms;
  }
  if (bitrate_due) rtp_sender_.ProcessBitrate();
  // A parent leaves reports to its children. Each child needs its own Process call; this one does
  // not reach them.
  if (!IsParent()) {
    if (rtcp_sender_.Get(&RTCPSender::State::sending)) {
      ReportRoundTrip(now_ms);
      WarnOfMissingReports();
      UpdateTmmbrTarget();
    }
    if (rtcp_sender_.TimeToSendRTCPReport(false)) rtcp_sender_.SendRTCP(kRtcpReport);
  }
  // Runs for parents as well. The bounding set is refreshed only when the expiry reports a change.
  if (rtcp_receiver_.ExpireReceiveInformation()) rtcp_receiver_.RefreshBoundingSet();
  return 0;
}

// The longest of all receivers' last round trips.
void ModuleRtpRtcpImpl::ReportRoundTrip(int64_t now_ms) {
  const int64_t latest_report_ms = rtcp_receiver_.LatestReportTime();
  {
    std::lock_guard guard(state_lock_);
    // Two conditions: a report has come since the last run, and a second has passed. With the last
    // run at 5000 and a report at 5400, the call at 5900 returns and the one at 6000 goes on.
    if (latest_report_ms <= last_rtt_process_ms_ ||
        now_ms < last_rtt_process_ms_ + kRttProcessIntervalMs) {
      return;
    }
    last_rtt_process_ms_ = now_ms;
  }
  std::vector<RtcpReportBlock> blocks;
  rtcp_receiver_.ReportBlocks(&blocks);
  uint16_t longest_ms = 0;
  for (const RtcpReportBlock& block : blocks) {
    // Starts at 0 so that a receiver without a known round trip does not affect the maximum.
    uint16_t last_ms = 0;
    rtcp_receiver_.RTT(block.remote_ssrc, &last_ms, nullptr, nullptr, nullptr);
    longest_ms = std::max(longest_ms, last_ms);
  }
  // 0 means that no receiver gave a round trip, and is kept from the observer.
  if (rtt_observer_ && longest_ms != 0) rtt_observer_->OnRttUpdate(longest_ms);
}

void ModuleRtpRtcpImpl::WarnOfMissingReports() {
  const int64_t interval_ms = audio_ ? 5000 : 1000;
  const char* warning = nullptr;
  // A stalled sequence number is looked at only while reports have not timed out; without reports
  // the first warning says enough. Audio waits 5 s, video 1 s.
  if (rtcp_receiver_.ReportTimedOut(interval_ms)) {
    warning = "Timeout: No RTCP RR received.";
  } else if (rtcp_receiver_.SequenceStalled(interval_ms)) {
    warning = "Timeout: No increase in RTCP RR extended highest sequence number.";
  }
  if (warning) {
    ENGINE_LOG(kLogWarning) << "OrvanRTC::ModuleRtpRtcpImpl::Process: " << warning;
  }
}

void ModuleRtpRtcpImpl::UpdateTmmbrTarget() {
  std::vector<uint32_t> ssrcs;
  uint32_t bitrate_bps = 0;
  if (!remote_bitrate_estimator_ || !TMMBR() ||
      !remote_bitrate_estimator_->LatestEstimate(&ssrcs, &bitrate_bps)) {
    return;
  }
  // The estimate covers all streams together and is split evenly: 900000 bit/s over 3 SSRCs gives
  // 300000, stored as 300 kbit/s. An empty list would divide by zero.
  if (!ssrcs.empty()) bitrate_bps /= static_cast<uint32_t>(ssrcs.size());
  rtcp_sender_.Set(&RTCPSender::State::tmmbr_target_kbps, bitrate_bps / 1000);
}

// --- Receiving ---

int32_t ModuleRtpRtcpImpl::IncomingRtcpPacket(std::span<const uint8_t> packet) {
  constexpr Tracer kAnybody{kModuleRtpRtcp};
  // Packets under 4 bytes and those of exactly 8 are dropped with 0, as are those of a wrong
  // version; only a packet that the parser refuses gives -1. The size test must come first, since
  // the next one reads packet[0].
  if (packet.size() < 4 || packet.size() == 8) {
    kAnybody.Debug("IncomingRtcpPacket invalid length");
    return 0;
  }
  if (packet[0] >> 6 != 2) {
    kAnybody.Debug("IncomingRtcpPacket invalid RTP version");
    return 0;
  }
  RTCPUtility::RtcpPacketParser parser(packet, true);
  if (!parser.IsValid()) {
    trace_.Debug("IncomingRtcpPacket invalid RTCP packet");
    return -1;
  }
  RtcpPacketSummary summary;
  rtcp_receiver_.ProcessCompoundPacket(&summary, &parser);
  rtcp_receiver_.DispatchPacketInformation(summary);
  return 0;
}

void ModuleRtpRtcpImpl::SetRemoteSSRC(uint32_t ssrc) {
  rtcp_sender_.Set(&RTCPSender::State::remote_ssrc, ssrc);
  rtcp_receiver_.SetRemoteSSRC(ssrc);
  if (ssrc != rtp_sender_.SSRC()) return;
  {
    std::lock_guard guard(state_lock_);
    // One renewal is allowed until SetSendingStatus changes the status and clears the flag, so
    // repeated collisions do not set off a chain of new SSRCs.
    if (collision_detected_) return;
    collision_detected_ = true;
  }
  const uint32_t renewed = rtp_sender_.RenewSSRC();
  // 0 stands for no new SSRC; the RTCP parts then keep the old one.
  if (renewed == 0) return;
  // The BYE is requested while the RTCP sender still holds the old SSRC, because it is that source
  // which ends.
  if (rtcp_sender_.Get(&RTCPSender::State::method) != kRtcpOff) SendRTCP(kRtcpBye);
  rtcp_sender_.SetSSRC(renewed);
  UpdateReceiverSsrcs(renewed);
}

// Tells the receiver which SSRCs are its own: the main one, and with RTX on the RTX one too. It
// must follow a change of the main SSRC.
void ModuleRtpRtcpImpl::UpdateReceiverSsrcs(uint32_t main_ssrc) {
  int32_t rtx_mode, rtx_payload_type;
  uint32_t rtx_ssrc;
  rtp_sender_.RtxStatus(&rtx_mode, &rtx_ssrc, &rtx_payload_type);
  std::set<uint32_t> ssrcs{main_ssrc};
  if (rtx_mode != kRtxOff) ssrcs.insert(rtx_ssrc);
  rtcp_receiver_.SetLocalSsrcs(main_ssrc, ssrcs);
}

void ModuleRtpRtcpImpl::HandleSendReportRequest() { SendRTCP(kRtcpSr); }

void ModuleRtpRtcpImpl::HandleReceivedNack(std::span<const uint16_t> sequence_numbers) {
  // Without stored packets there is nothing to send again.
  if (!rtp_sender_.StorePackets() || sequence_numbers.empty()) return;
  uint16_t average_ms = 0;
  rtcp_receiver_.RTT(rtcp_receiver_.RemoteSSRC(), nullptr, &average_ms, nullptr, nullptr);
  rtp_sender_.OnReceivedNACK(sequence_numbers, average_ms);
}

void ModuleRtpRtcpImpl::SetTMMBN(const TmmbrSet& bounding_set) {
  trace_.ModuleCall("SetTMMBN()");
  // An audio module has no video sender to ask, so its limit is 0.
  const uint32_t maximum_kbps = audio_ ? 0 : rtp_sender_.Video()->MaxConfiguredBitrate() / 1000;
  rtcp_sender_.Set(&RTCPSender::State::tmmbn, LimitBitRates(bounding_set, maximum_kbps));
}

// --- Packet sizes ---

int32_t ModuleRtpRtcpImpl::SetMaxTransferUnit(uint16_t mtu) {
  trace_.ModuleCall("SetMaxTransferUnit(%u)", mtu);
  if (mtu > kMaxMtu) {
    trace_.Warning("Invalid in argument to SetMaxTransferUnit(%u)", mtu);
    return -1;
  }
  std::lock_guard guard(state_lock_);
  // An mtu of 1400 less an overhead of 28 gives 1372. The difference is an int and may be
  // negative; without the clamp the cast would turn it into a huge size.
  return rtp_sender_.SetMaxPayloadLength(static_cast<size_t>(std::max(mtu - packet_overhead_, 0)));
}

int32_t ModuleRtpRtcpImpl::SetTransportOverhead(bool tcp, bool ipv6,
                                                uint8_t authentication_overhead) {
  trace_.ModuleCall("SetTransportOverhead(TCP:%d, IPV6:%d authentication_overhead:%u)", tcp, ipv6,
                    authentication_overhead);
  // IP and transport headers plus authentication: TCP over IPv6 with 10 bytes gives 20 + 40 + 10 =
  // 70.
  const int32_t overhead = (tcp ? 20 : 8) + (ipv6 ? 40 : 20) + authentication_overhead;
  std::lock_guard guard(state_lock_);
  if (overhead == packet_overhead_) return 0;
  // The MTU itself is not kept, so the limit moves by the difference: from 28 to 48 bytes of
  // overhead, 1372 becomes 1352.
  const int32_t length =
      static_cast<int32_t>(rtp_sender_.MaxPayloadLength()) - (overhead - packet_overhead_);
  if (rtp_sender_.SetMaxPayloadLength(static_cast<size_t>(std::max(length, 0))) != 0) return -1;
  // Stored only after the sender took the new length; after a failure the old overhead and the old
  // length still belong together.
  packet_overhead_ = overhead;
  return 0;
}

uint16_t ModuleRtpRtcpImpl::MaxPayloadLength() const {
  trace_.ModuleCall("MaxPayloadLength()");
  return static_cast<uint16_t>(rtp_sender_.MaxPayloadLength());
}

uint16_t ModuleRtpRtcpImpl::MaxDataPayloadLength() const {
  trace_.ModuleCall("MaxDataPayloadLength()");
  // A packet must also fit into the packet history, which may be tighter than the network.
  size_t shortest = std::min(RtpPacketHistory::kLongestPacket, rtp_sender_.MaxDataPayloadLength());
  SharedLock guard(children_lock_);
  for (const ModuleRtpRtcpImpl* child : child_modules_) {
    // The same payload may go to several children, so the tightest one decides.
    shortest = std::min<size_t>(shortest, child->MaxDataPayloadLength());
  }
  return static_cast<uint16_t>(shortest);
}

// --- Sender ---

int32_t ModuleRtpRtcpImpl::RegisterSendPayload(const VideoCodec& codec) {
  trace_.ModuleCall("RegisterSendPayload(pl_name:%s pl_type:%d)", codec.payload_name,
                    codec.payload_type);
  {
    std::lock_guard guard(state_lock_);
    // Remembered for SendThroughChildren and SetTargetSendBitrate, which then treat the children
    // as separate streams.
    simulcast_ = codec.number_of_streams > 1;
  }
  // max_bitrate is multiplied in 64 bits and capped: 5000000 would give 5000000000, more than 32
  // bits hold, and becomes 4294967295.
  const auto maximum_bps =
      static_cast<uint32_t>(std::min<uint64_t>(uint64_t{codec.max_bitrate} * 1000, UINT32_MAX));
  return rtp_sender_.RegisterSendPayload(
      codec.payload_name, static_cast<int8_t>(codec.payload_type), kVideoFrequency, 0, maximum_bps);
}

int32_t ModuleRtpRtcpImpl::RegisterSendPayload(const CodecInst& codec) {
  trace_.ModuleCall("RegisterSendPayload(pl_name:%s pl_type:%d frequency:%u)", codec.plname,
                    codec.pltype, static_cast<uint32_t>(codec.plfreq));
  // A negative rate would become a huge unsigned number, hence the 0.
  return rtp_sender_.RegisterSendPayload(
      codec.plname, static_cast<int8_t>(codec.pltype), static_cast<uint32_t>(codec.plfreq),
      static_cast<uint8_t>(codec.channels), static_cast<uint32_t>(std::max(codec.rate, 0)));
}

int32_t ModuleRtpRtcpImpl::DeRegisterSendPayload(int8_t payload_type) {
  trace_.ModuleCall("DeRegisterSendPayload(%d)", payload_type);
  return rtp_sender_.DeRegisterSendPayload(payload_type);
}

int32_t ModuleRtpRtcpImpl::RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) {
  return rtp_sender_.RegisterRtpHeaderExtension(type, id);
}

int32_t ModuleRtpRtcpImpl::DeregisterRtpHeaderExtension(RTPExtensionType type) {
  return rtp_sender_.DeregisterRtpHeaderExtension(type);
}

uint32_t ModuleRtpRtcpImpl::StartTimestamp() const {
  trace_.ModuleCall("StartTimestamp()");
  return rtp_sender_.StartTimestamp();
}

int32_t ModuleRtpRtcpImpl::SetStartTimestamp(uint32_t timestamp) {
  trace_.ModuleCall("SetStartTimestamp(%u)", timestamp);
  // Both senders must agree on the start, because sender reports relate RTP timestamps to
  // wall-clock time.
  rtcp_sender_.Set(&RTCPSender::State::start_timestamp, timestamp);
  rtp_sender_.SetStartTimestamp(timestamp, true);
  return 0;
}

uint16_t ModuleRtpRtcpImpl::SequenceNumber() const {
  trace_.ModuleCall("SequenceNumber()");
  return rtp_sender_.SequenceNumber();
}

int32_t ModuleRtpRtcpImpl::SetSequenceNumber(uint16_t sequence_number) {
  trace_.ModuleCall("SetSequenceNumber(%d)", sequence_number);
  rtp_sender_.SetSequenceNumber(sequence_number);
  return 0;
}

uint32_t ModuleRtpRtcpImpl::SSRC() const {
  trace_.ModuleCall("SSRC()");
  return rtp_sender_.SSRC();
}

int32_t ModuleRtpRtcpImpl::SetSSRC(uint32_t ssrc) {
  trace_.ModuleCall("SetSSRC(%u)", ssrc);
  rtp_sender_.SetSSRC(ssrc);
  rtcp_sender_.SetSSRC(ssrc);
  UpdateReceiverSsrcs(ssrc);
  return 0;
}

int32_t ModuleRtpRtcpImpl::CSRCs(uint32_t csrcs[kRtpCsrcSize]) const {
  trace_.ModuleCall("CSRCs()");
  return rtp_sender_.CSRCs(csrcs);
}

int32_t ModuleRtpRtcpImpl::SetCSRCs(const uint32_t* csrcs, uint8_t count) {
  trace_.ModuleCall("SetCSRCs(arr_length:%d)", count);
  if (count > kRtpCsrcSize) return -1;
  SharedLock guard(children_lock_);
  if (!child_modules_.empty()) {
    // The children's results are dropped; the parent answers 0 even if one refuses.
    for (ModuleRtpRtcpImpl* child : child_modules_) child->SetCSRCs(csrcs, count);
    return 0;
  }
  for (int i = 0; i < count; ++i) trace_.ModuleCall("\tidx:%d CSRC:%u", i, csrcs[i]);
  rtcp_sender_.SetCSRCs(csrcs, count);
  return rtp_sender_.SetCSRCs(csrcs, count);
}

int32_t ModuleRtpRtcpImpl::SetIncludeCSRCs(bool include) {
  rtcp_sender_.Set(&RTCPSender::State::include_csrcs, include);
  rtp_sender_.SetIncludeCSRCs(include);
  return 0;
}

int32_t ModuleRtpRtcpImpl::SetRtxStatus(int32_t mode, bool ssrc_given, uint32_t ssrc) {
  rtp_sender_.SetRtxStatus(mode, ssrc_given, ssrc);
  return 0;
}

void ModuleRtpRtcpImpl::SetRtxPayloadType(int32_t payload_type) {
  rtp_sender_.SetRtxPayloadType(payload_type);
}

int32_t ModuleRtpRtcpImpl::RtxStatus(int32_t* mode, uint32_t* ssrc, int32_t* payload_type) const {
  rtp_sender_.RtxStatus(mode, ssrc, payload_type);
  return 0;
}

int32_t ModuleRtpRtcpImpl::SetSendingStatus(bool sending) {
  trace_.ModuleCall(sending ? "SetSendingStatus(sending)" : "SetSendingStatus(stopped)");
  if (rtcp_sender_.Get(&RTCPSender::State::sending) == sending) return 0;
  rtcp_sender_.Set(&RTCPSender::State::sending, sending);
  {
    std::lock_guard guard(state_lock_);
    collision_detected_ = false;
  }
  // Comes before the reads below: the start timestamp and the SSRC are taken from the RTP sender
  // after the switch, in case it changed them.
  rtp_sender_.SetSendingStatus(sending);
  if (sending) {
    rtcp_sender_.Set(&RTCPSender::State::start_timestamp, rtp_sender_.StartTimestamp());
  }
  const uint32_t ssrc = rtp_sender_.SSRC();
  rtcp_sender_.SetSSRC(ssrc);
  UpdateReceiverSsrcs(ssrc);
  return 0;
}

bool ModuleRtpRtcpImpl::Sending() const {
  trace_.ModuleCall("Sending()");
  return rtcp_sender_.Get(&RTCPSender::State::sending);
}

int32_t ModuleRtpRtcpImpl::SetSendingMediaStatus(bool sending) {
  trace_.ModuleCall(sending ? "SetSendingMediaStatus(sending)" : "SetSendingMediaStatus(stopped)");
  rtp_sender_.SetSendingMediaStatus(sending);
  return 0;
}

bool ModuleRtpRtcpImpl::SendingMedia() const {
  trace_.ModuleCall("Sending()");
  SharedLock guard(children_lock_);
  if (child_modules_.empty()) return rtp_sender_.SendingMedia();
  // The RTP senders of the children are asked directly, so children of children do not count.
  return std::any_of(child_modules_.begin(), child_modules_.end(),
                     [](ModuleRtpRtcpImpl* child) { return child->rtp_sender_.SendingMedia(); });
}

void ModuleRtpRtcpImpl::BitrateSent(uint32_t* total, uint32_t* video, uint32_t* fec,
                                    uint32_t* nack) const {
  uint32_t rates[4] = {};
  SharedLock guard(children_lock_);
  if (child_modules_.empty()) {
    rates[0] = rtp_sender_.TotalBitrate();
    // Null in an audio module; its video and FEC rates stay 0.
    if (const RTPSenderVideo* sender = rtp_sender_.Video()) {
      rates[1] = sender->VideoRate();
      rates[2] = sender->FecOverheadRate();
    }
    rates[3] = rtp_sender_.NackBitrate();
  }
  for (const ModuleRtpRtcpImpl* child : child_modules_) {
    uint32_t own[4];
    child->BitrateSent(&own[0], &own[1], &own[2], &own[3]);
    // Each rate has its own maximum: children with totals 500000 and 300000 and FEC rates 20000
    // and 50000 give 500000 and 50000.
    for (int i = 0; i < 4; ++i) rates[i] = std::max(rates[i], own[i]);
  }
  uint32_t* const outputs[] = {total, video, fec, nack};
  for (int i = 0; i < 4; ++i) {
    if (outputs[i]) *outputs[i] = rates[i];
  }
}

int32_t ModuleRtpRtcpImpl::SendOutgoingData(int32_t frame_type, int8_t payload_type,
                                            uint32_t timestamp, int64_t capture_time_ms,
                                            std::span<const uint8_t> payload,
                                            const FragmentationHeader* fragmentation,
                                            const RTPVideoHeader* video_header,
                                            int32_t frame_number, int32_t stream) {
  if (IsParent()) {
    return SendThroughChildren(frame_type, payload_type, timestamp, capture_time_ms, payload,
                               fragmentation, video_header);
  }
  // The RTCP sender learns the timestamp first, so that a report made in the next step can refer
  // to this frame.
  rtcp_sender_.SetLastRtpTime(timestamp, capture_time_ms);
  if (rtcp_sender_.TimeToSendRTCPReport(frame_type == kVideoFrameKey)) {
    rtcp_sender_.SendRTCP(kRtcpReport);
  }
  return rtp_sender_.SendOutgoingData(frame_type, payload_type, timestamp, capture_time_ms, payload,
                                      fragmentation, video_header, frame_number, stream);
}

// In simulcast each child has a stream of its own; otherwise each sends the same.
int32_t ModuleRtpRtcpImpl::SendThroughChildren(int32_t frame_type, int8_t payload_type,
                                               uint32_t timestamp, int64_t capture_time_ms,
                                               std::span<const uint8_t> payload,
                                               const FragmentationHeader* fragmentation,
                                               const RTPVideoHeader* video_header) {
  bool simulcast;
  {
    std::lock_guard guard(state_lock_);
    simulcast = simulcast_;
  }
  // The stream index is read from the video header, so simulcast cannot work without it.
  if (simulcast && !video_header) return -1;
  // Stays -1 when no child takes the frame; with several takers the last one's result counts.
  int32_t result = -1;
  int stream_index = 0;
  SharedLock guard(children_lock_);
  for (ModuleRtpRtcpImpl* child : child_modules_) {
    if (!child->SendingMedia()) continue;
    // Counts only the children that send media: with the first of three idle, index 0 means the
    // second child and index 1 the third. Outside simulcast nothing is counted and no child is
    // skipped here.
    if (simulcast && stream_index++ != video_header->streamIndex) continue;
    if (simulcast) {
      trace_.ModuleCall("SendOutgoingData(SimulcastIdx:%u size:%u, ssrc:0x%x)",
                        video_header->streamIndex, static_cast<uint32_t>(payload.size()),
                        child->rtp_sender_.SSRC());
    }
    // The children get frame number -1 and the main stream, whatever the caller gave the parent.
    result = child->SendOutgoingData(frame_type, payload_type, timestamp, capture_time_ms, payload,
                                     fragmentation, video_header, -1, 0);
  }
  return result;
}

bool ModuleRtpRtcpImpl::TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number,
                                         int64_t capture_time_ms) {
  SharedLock guard(children_lock_);
  if (child_modules_.empty()) {
    // A packet of stopped media or of another SSRC is answered with true without being sent, so
    // the pacer is done with it.
    return !rtp_sender_.SendingMedia() || ssrc != rtp_sender_.SSRC() ||
           rtp_sender_.TimeToSendPacket(sequence_number, capture_time_ms);
  }
  for (ModuleRtpRtcpImpl* child : child_modules_) {
    if (child->SendingMedia() && child->rtp_sender_.SSRC() == ssrc) {
      return child->rtp_sender_.TimeToSendPacket(sequence_number, capture_time_ms);
    }
  }
  // No sending child has this SSRC, for instance after it was changed; the packet counts as no
  // longer needed.
  return true;
}

int32_t ModuleRtpRtcpImpl::TimeToSendPadding(int32_t bytes) {
  SharedLock guard(children_lock_);
  if (child_modules_.empty()) return rtp_sender_.PadForPacer(bytes);
  for (ModuleRtpRtcpImpl* child : child_modules_) {
    // The first sending child gets the whole request; it is not shared out.
    if (child->SendingMedia()) return child->rtp_sender_.PadForPacer(bytes);
  }
  return 0;
}

// --- Video ---

int32_t ModuleRtpRtcpImpl::SetCameraDelay(int32_t delay_ms) {
  trace_.ModuleCall("SetCameraDelay(%d)", delay_ms);
  SharedLock guard(children_lock_);
  if (child_modules_.empty()) return rtcp_sender_.SetCameraDelay(delay_ms);
  for (ModuleRtpRtcpImpl* child : child_modules_) child->SetCameraDelay(delay_ms);
  return 0;
}

int32_t ModuleRtpRtcpImpl::SetVideoRotation(uint8_t rotation) {
  rtp_sender_.SetVideoRotation(rotation);
  return 0;
}

void ModuleRtpRtcpImpl::SetTargetSendBitrate(const std::vector<uint32_t>& stream_bitrates_bps) {
  trace_.ModuleCall("SetTargetSendBitrate: %d streams",
                    static_cast<int>(stream_bitrates_bps.size()));
  // front() and the iterator below need at least one entry.
  if (stream_bitrates_bps.empty()) return;
  bool simulcast;
  {
    std::lock_guard guard(state_lock_);
    simulcast = simulcast_;
  }
  SharedLock guard(children_lock_);
  if (child_modules_.empty()) rtp_sender_.SetTargetSendBitrate(stream_bitrates_bps.front());
  auto bitrate = stream_bitrates_bps.begin();
  for (ModuleRtpRtcpImpl* child : child_modules_) {
    // An idle child uses up no bitrate: with {300000, 800000} and the first of three idle, the
    // second gets 300000 and the third 800000.
    if (simulcast && !child->SendingMedia()) continue;
    child->rtp_sender_.SetTargetSendBitrate(*bitrate);
    // Outside simulcast the iterator never moves, so each child gets the first entry. In simulcast
    // the loop ends with the list, before its end is read; children left over keep their old
    // target.
    if (simulcast && ++bitrate == stream_bitrates_bps.end()) break;
  }
}

int32_t ModuleRtpRtcpImpl::SetGenericFECStatus(bool enable, int8_t red_payload_type,
                                               int8_t fec_payload_type) {
  if (enable) {
    trace_.ModuleCall("SetGenericFECStatus(enable, %u)", static_cast<uint8_t>(red_payload_type));
  } else {
    trace_.ModuleCall("SetGenericFECStatus(disable)");
  }
  if (audio_) return -1;
  return rtp_sender_.Video()->SetGenericFECStatus(enable, red_payload_type, fec_payload_type);
}

int32_t ModuleRtpRtcpImpl::GenericFECStatus(bool* enable, int8_t* red_payload_type,
                                            int8_t* fec_payload_type) const {
  trace_.ModuleCall("GenericFECStatus()");
  bool child_enabled = false;
  {
    SharedLock guard(children_lock_);
    for (const ModuleRtpRtcpImpl* child : child_modules_) {
      bool enabled = false;
      int8_t red, fec;
      // Only a call that succeeded counts; red and fec merely fill the argument places. |= asks
      // every child, even after one has answered yes.
      child_enabled |= child->GenericFECStatus(&enabled, &red, &fec) == 0 && enabled;
    }
  }
  if (audio_) return -1;
  const int32_t result =
      rtp_sender_.Video()->GenericFECStatus(enable, red_payload_type, fec_payload_type);
  *enable |= child_enabled;
  return result;
}

int32_t ModuleRtpRtcpImpl::SetPacedSending(bool enable) {
  return rtp_sender_.SetPacedSending(enable);
}

int32_t ModuleRtpRtcpImpl::SetFecParameters(const FecProtectionParams* delta,
                                            const FecProtectionParams* key) {
  SharedLock guard(children_lock_);
  for (ModuleRtpRtcpImpl* child : child_modules_) child->SetFecParameters(delta, key);
  if (!child_modules_.empty()) return 0;
  // Both are dereferenced below, and audio has no video sender.
  if (audio_ || !delta || !key) return -1;
  return rtp_sender_.Video()->SetFecParameters(*delta, *key);
}

int32_t ModuleRtpRtcpImpl::SetKeyFrameRequestMethod(int32_t method) {
  trace_.ModuleCall("SetKeyFrameRequestMethod(method:%d)", method);
  std::lock_guard guard(state_lock_);
  key_frame_request_method_ = method;
  return 0;
}

int32_t ModuleRtpRtcpImpl::RequestKeyFrame() {
  trace_.ModuleCall("RequestKeyFrame");
  int32_t method;
  {
    std::lock_guard guard(state_lock_);
    // Copied so that the lock is free while the request is made.
    method = key_frame_request_method_;
  }
  switch (method) {
    case kKeyFrameFirOverRtp:
      return audio_ ? -1 : rtp_sender_.Video()->SendIntraRequest();
    case kKeyFramePliOverRtcp:
      return SendRTCP(kRtcpPli);
    case kKeyFrameFirOverRtcp:
      return SendRTCP(kRtcpFir);
    default:
      return -1;
  }
}

// --- Questions ---

int8_t ModuleRtpRtcpImpl::LastSendPayloadType() const { return rtp_sender_.LastPayloadType(); }

uint32_t ModuleRtpRtcpImpl::PacketCountSent() const {
  trace_.ModuleCall("PacketCountSent()");
  return rtp_sender_.PacketCountSent();
}

int32_t ModuleRtpRtcpImpl::CurrentSendFrequencyHz() const {
  trace_.ModuleCall("CurrentSendFrequencyHz()");
  return rtp_sender_.FrequencyHz();
}

uint32_t ModuleRtpRtcpImpl::ByteCountSent() const {
  trace_.ModuleCall("ByteCountSent()");
  return rtp_sender_.ByteCountSent();
}

RtpVideoCodecType ModuleRtpRtcpImpl::VideoCodecType() const {
  return audio_ ? kRtpVideoNone : rtp_sender_.Video()->VideoCodecType();
}

int32_t ModuleRtpRtcpImpl::LastReceivedSenderReport(uint32_t* arrival_seconds,
                                                    uint32_t* arrival_fraction,
                                                    uint32_t* compact_ntp) const {
  uint32_t ntp_seconds, ntp_fraction;
  // The RTP timestamp of the report is not needed here, hence the null. The two NTP words are held
  // only to be packed into one.
  rtcp_receiver_.SenderReportTimes(&ntp_seconds, &ntp_fraction, arrival_seconds, arrival_fraction,
                                   nullptr);
  *compact_ntp = CompactNtp(ntp_seconds, ntp_fraction);
  return 0;
}

int32_t ModuleRtpRtcpImpl::BoundingSet(bool* owner, TmmbrSet* set) const {
  return rtcp_receiver_.BoundingSet(owner, set);
}

int64_t ModuleRtpRtcpImpl::SenderReportSendTime(uint32_t compact_ntp) const {
  return rtcp_sender_.SenderReportSendTime(compact_ntp);
}

}  // namespace OrvanRTC
