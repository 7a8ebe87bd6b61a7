/*
 * Passes encoded frames to the RTP module and hands the packets that result to the host's sink.
 * SendData gives a frame to the RTP module, whose packets enter SendPacket; a picture pacer may
 * hold them there, and SendToHost delivers them, directly or through SendPaced.
 * CustomCodecModeFlag splits the path: the custom mode has one pacer for stream 0 and one for the
 * others, plain RTP has a single pacer and can give up a late picture. Rate decisions in plain RTP
 * arrive in OnNetworkChanged and are divided among the streams. Init must come before use, and
 * Disconnect before the RTP module goes.
 */
#include "chat_engine/video/engine/video_packer.h"

#include <algorithm>
#include <utility>

#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "system_wrappers/process_thread.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kPacerTargetKbps = 2000;
constexpr float kPaceMultiplier = 1.5f;
constexpr uint32_t kMaxBitrateBps = 3000000;
constexpr int64_t kStopPaddingMs = 2000;     // without a frame
constexpr int64_t kMinIntraRequestMs = 300;  // between two of one stream
constexpr int64_t kLongBlockMs = 1500;       // behind such a gap receivers need a key picture
constexpr uint32_t kOwnSsrcAsCsrc = 1;

// The span points into the codec, so the codec has to outlive it.
std::span<const VideoStream> Streams(const VideoCodec& codec) {
  return std::span(codec.streams)
      .first(std::min<size_t>(codec.number_of_streams, kMaxVideoStreams));
}

}  // namespace

// Earlier streams are served first, each up to its maximum, and what exceeds all maxima is not
// assigned. With 1000000 bps and maxima of 300 and 900 kbps the result is 300000 and 700000.
// Streams that get nothing still have an entry of 0, so the result can be indexed like the
// streams.
std::vector<uint32_t> AllocateStreamBitrates(uint32_t bitrate_bps,
                                             std::span<const VideoStream> streams) {
  if (streams.empty()) return {bitrate_bps};
  std::vector<uint32_t> rates;
  for (const VideoStream& stream : streams) {
    // The product is taken in 64 bits, as kbps times 1000 could wrap in 32; the minimum fits again
    // because bitrate_bps does.
    rates.push_back(static_cast<uint32_t>(
        std::min<uint64_t>(uint64_t{stream.max_bitrate} * 1000, bitrate_bps)));
    bitrate_bps -= rates.back();
  }
  return rates;
}

ViEPacker::ViEPacker(int32_t engine_id, ProcessThread* process_thread,
                     std::shared_ptr<VideoCodingModule> sending_module)
    : trace_(kModuleVideoEngine, engine_id),
      process_thread_(process_thread),
      sending_module_(std::move(sending_module)),
      pacer_(this, kPacerTargetKbps, kPaceMultiplier) {
  trace_.Memory("%s(engine_id: %d) 0x%p - Constructor", "OrvanRTC::ViEPacker::ViEPacker", engine_id,
                static_cast<void*>(this));
}

ViEPacker::~ViEPacker() {
  trace_.Memory("ViEPacker Destructor 0x%p", static_cast<void*>(this));
  // Does nothing if Disconnect was already called or Init never was.
  Disconnect();
}

bool ViEPacker::Init(RtpRtcp* rtp_rtcp, BitrateController* bitrate_controller) {
  constexpr char kName[] = "OrvanRTC::ViEPacker::Init";
  // Set before the steps that can fail, because Disconnect does its work only when this pointer is
  // set.
  rtp_rtcp_ = rtp_rtcp;
  bitrate_controller_ = bitrate_controller;
  if (process_thread_->RegisterModule(&pacer_) != 0) {
    trace_.Error("%s RegisterModule failure", kName);
    return false;
  }
  for (const VideoCodecType type : {kVideoCodecH264, kVideoCodecVP8}) {
    VideoCodec codec;
    if (VideoCodingModule::GetCodecByType(type, &codec) != 0) {
      trace_.Error("%s Codec failure", kName);
      return false;
    }
    // Overwritten on each turn, so the last codec's value holds until RegisterSendPayload sets it
    // for the codec in use.
    send_padding_ = codec.number_of_streams > 1;
    if (rtp_rtcp_->RegisterSendPayload(codec) != 0) {
      trace_.Error("%s RegisterSendPayload failure", kName);
      return false;
    }
  }
  rtp_rtcp_->SetRTCPStatus(kRtcpCompound);
  return true;
}

void ViEPacker::Disconnect() {
  if (!rtp_rtcp_) return;
  if (bitrate_controller_) bitrate_controller_->RemoveBitrateObserver(this);
  process_thread_->DeRegisterModule(&pacer_);
  picture_pacer_.Stop();
  second_pacer_.Stop();
  rtp_pacer_.Stop();
  // Cleared last, since the bitrate observer and pacer_ callbacks taken off above use it.
  rtp_rtcp_ = nullptr;
  bitrate_controller_ = nullptr;
}

uint16_t ViEPacker::MaxPayloadLength() const {
  return rtp_rtcp_ ? rtp_rtcp_->MaxDataPayloadLength() : 0;
}

int32_t ViEPacker::RegisterSendPayload(const VideoCodec& codec, bool restart_sending) {
  trace_.DebugInfo("%s: CodecType: %d, width: %u, height: %u",
                   "OrvanRTC::ViEPacker::RegisterSendPayload", codec.type, codec.width,
                   codec.height);
  if (!rtp_rtcp_) return -1;
  if (rtp_rtcp_->RegisterSendPayload(codec) != 0) {
    trace_.Error("Could register RTP module video payload");
    return -1;
  }
  if (restart_sending) {
    // Sending stops before the pacers are emptied, and the check of Sending further down then
    // starts it again.
    rtp_rtcp_->SetSendingStatus(false);
    // They would leave under the new codec's name.
    picture_pacer_.Clear();
    second_pacer_.Clear();
    rtp_pacer_.Clear();
  }
  // Codec rates are in kbps, those of the RTP module and the controller in bps: 300 becomes
  // 300000.
  const uint32_t start_bps = codec.start_bitrate * 1000;
  rtp_rtcp_->SetTargetSendBitrate(AllocateStreamBitrates(start_bps, Streams(codec)));
  send_padding_ = codec.number_of_streams > 1;
  if (!rtp_rtcp_->Sending() && rtp_rtcp_->SetSendingStatus(true) != 0) {
    trace_.Error("Could start RTP module sending");
    return -1;
  }
  if (bitrate_controller_) {
    // From here on the controller's decisions come back through OnNetworkChanged.
    bitrate_controller_->SetBitrateObserver(this, start_bps, codec.min_bitrate * 1000,
                                            kMaxBitrateBps);
  }
  return 0;
}

int32_t ViEPacker::SetCSRCs(std::span<const uint32_t> csrcs) {
  if (csrcs.size() > kRtpCsrcSize) return -1;
  if (csrcs.empty() || !rtp_rtcp_) return 0;
  trace_.Stream("%s: ", "OrvanRTC::ViEPacker::SetCSRCs");
  uint32_t list[kRtpCsrcSize];
  // An entry of 1 is replaced by the own SSRC: with SSRC 500, {1, 77} becomes {500, 77}. The size
  // check above keeps the copy within the list.
  std::ranges::replace_copy(csrcs, list, kOwnSsrcAsCsrc, rtp_rtcp_->SSRC());
  return rtp_rtcp_->SetCSRCs(list, static_cast<uint8_t>(csrcs.size()));
}

int32_t ViEPacker::SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                            int64_t capture_time_ms, std::span<const uint8_t> payload,
                            const FragmentationHeader* fragmentation,
                            const RTPVideoHeader* video_header, int32_t frame_number,
                            int32_t stream) {
  // Noted even for a frame that is dropped on the next line, so padding in OnNetworkChanged
  // depends on whether frames come, not on whether they are sent.
  last_frame_ms_ = TickTime::NowMs();
  if (!rtp_rtcp_ || !rtp_rtcp_->SendingMedia()) return 0;
  // Pictures of another size or codec would hold it up.
  if (video_header && video_header->packets.begins_anew) {
    rtp_pacer_.Clear();
    // A mark left over would make SendPacket drop a new picture of the same number and keep
    // SendToHost from giving up another one.
    given_up_ = kNone;
  }
  // Those of another encoder, too, which counts anew.
  if (CustomCodecModeFlag &&
      frame_number <= std::exchange(last_number_[stream != 0], frame_number)) {
    (stream == 0 ? picture_pacer_ : second_pacer_).Clear();
  }
  return rtp_rtcp_->SendOutgoingData(frame_type, static_cast<int8_t>(payload_type), timestamp,
                                     capture_time_ms, payload, fragmentation, video_header,
                                     frame_number, stream);
}

int32_t ViEPacker::SendPacket(int32_t, void* data, int32_t length, int32_t frame_type,
                              int32_t frame_number, int32_t packet_count, int32_t packet_index,
                              int32_t stream, int32_t pace_kbps) {
  const std::span packet(static_cast<uint8_t*>(data), static_cast<size_t>(length));
  PicturePacer& pacer = !CustomCodecModeFlag ? rtp_pacer_
                        : stream == 0        ? picture_pacer_
                                             : second_pacer_;
  // The bytes stay empty here, as Hold gets them separately; only the place within the picture
  // matters.
  const PicturePacer::Packet position = {{}, frame_type, frame_number, packet_count, packet_index};
  // In plain RTP what belongs to no picture doesn't wait.
  if (CustomCodecModeFlag || pace_kbps > 0) {
    // The rest of a given-up picture is dropped with 0, the same answer as for a held packet, so
    // the RTP module sees no failure.
    if (!CustomCodecModeFlag && frame_number == given_up_) return 0;
    // True means that the pacer has taken the packet and will deliver it through SendPaced;
    // otherwise it leaves at once below.
    if (pacer.Hold(packet, pace_kbps, position)) return 0;
  }
  return SendToHost(packet, position, stream);
}

int32_t ViEPacker::SendToHost(std::span<uint8_t> packet, const PicturePacer::Packet& position,
                              int32_t stream) {
  // Measures how long the host blocks in this one call, not how long the packet waited in the
  // pacer.
  const int64_t begin_ms = TickTime::NowMs();
  const int32_t result = sink_.Call(0, [&](ViEPacketSink& sink) {
    return sink.SendPacket(packet, position.frame_type, position.frame_number,
                           position.packet_count, position.packet_index, stream);
  });
  if (CustomCodecModeFlag) return result;
  const bool is_last = position.packet_index + 1 == position.packet_count;
  // The last packet of a key picture ends the giving up, since receivers can start afresh from it.
  // Until then the mark also prevents a second picture from being given up.
  if (is_last && position.frame_type == kVideoFrameKey) given_up_ = kNone;
  // A large picture that came whole, but seconds late, would make receivers hold back all later
  // ones. Its rest is given up, but not that of the key picture after it, or a host that blocks
  // again and again would show nothing.
  if (!is_last && given_up_ == kNone && TickTime::NowMs() - begin_ms > kLongBlockMs) {
    // If packet 3 of 40 blocks for 1600 ms, the picture is given up; exactly 1500 ms would not do.
    // The mark comes before the clearing, so that packets arriving in between are refused instead
    // of being held again.
    given_up_ = position.frame_number;
    // This may run inside the pacer's own callback, so Clear has to be callable from there.
    rtp_pacer_.Clear();
    sending_module_->IntraFrameRequest(0);
  }
  return result;
}

void ViEPacker::SendPaced(PicturePacer::Packet& packet, int32_t stream, bool custom_mode) {
  if (custom_mode != CustomCodecModeFlag) return;  // it has changed while the packet waited
  SendToHost(packet.bytes, packet, stream);
}

int32_t ViEPacker::SendRTCPPacket(int32_t channel, const void* data, int32_t length) {
  const std::span message(static_cast<const uint8_t*>(data), static_cast<size_t>(length));
  // Messages skip the pacers in both modes, and the channel number serves as the uid.
  return sink_.Call(0, [&](ViEPacketSink& sink) {
    return sink.SendMessage(static_cast<uint32_t>(channel), message);
  });
}

// In the custom mode the back channel adapts the rate.
void ViEPacker::OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost,
                                 uint32_t round_trip_ms) {
  constexpr char kName[] = "OrvanRTC::ViEPacker::OnNetworkChanged";
  trace_.DebugInfo("%s(bitrate_bps: %u, fraction_lost: %u, rtt_ms: %u", kName, bitrate_bps,
                   fraction_lost, round_trip_ms);
  if (CustomCodecModeFlag || !rtp_rtcp_) return;
  // The module learns the new rate first, so that the suspension and the codec read next are those
  // that hold after it.
  sending_module_->SetChannelParameters(bitrate_bps, fraction_lost, round_trip_ms);
  const bool suspended = sending_module_->VideoSuspended();
  VideoCodec codec;
  if (sending_module_->SendCodec(&codec) != 0) return;
  const std::span<const VideoStream> streams = Streams(codec);
  const std::vector<uint32_t> rates = AllocateStreamBitrates(bitrate_bps, streams);
  const auto bitrate_kbps = static_cast<int32_t>(bitrate_bps / 1000);

  int32_t max_padding = 0, pad_up_to = 0;
  if (streams.empty()) {
    max_padding = pad_up_to = static_cast<int32_t>(codec.min_bitrate);
  } else {
    // Looks for the highest stream that got a rate and allows padding up to its minimum, or up to
    // its rate if that is lower. The rate is rounded to the nearest kbps: 49600 bps counts as 50.
    for (size_t i = streams.size(); i-- > 0;) {
      if (rates[i] == 0) continue;
      max_padding = static_cast<int32_t>(std::min((rates[i] + 500) / 1000, streams[i].min_bitrate));
      break;
    }
    // All lower streams at their target plus the top one at its minimum: targets of 150 and 500
    // and a top minimum of 600 make 1250 kbps.
    pad_up_to = static_cast<int32_t>(streams.back().min_bitrate);
    for (const VideoStream& stream : streams.first(streams.size() - 1)) {
      pad_up_to += static_cast<int32_t>(stream.target_bitrate);
    }
  }
  // Only a suspended video or several streams are padded up to a level, and never beyond the
  // estimate: 1250 becomes 900 when the network gives 900 kbps.
  pad_up_to = !suspended && streams.size() <= 1 ? 0 : std::min(pad_up_to, bitrate_kbps);
  if (TickTime::NowMs() - last_frame_ms_ > kStopPaddingMs) max_padding = 0;
  pacer_.UpdateBitrate(bitrate_kbps, max_padding, pad_up_to);
  rtp_rtcp_->SetTargetSendBitrate(rates);
  // The exchange makes the trace appear only when the state changes, not at each report.
  if (auto_muted_.exchange(suspended) != suspended) {
    trace_.DebugInfo("%s: video_auto_muted_ changed to %i", kName, suspended);
  }
}

// In the engine nobody makes the requests that follow, for key pictures and for protection: neither
// its RTP module nor its sending module is told of the packer as their receiver.
void ViEPacker::SetStreamIndex(uint32_t ssrc, int32_t index) {
  std::lock_guard<std::mutex> guard(lock_);
  stream_index_[ssrc] = index;
}

void ViEPacker::OnReceivedIntraFrameRequest(uint32_t ssrc) {
  constexpr char kName[] = "OrvanRTC::ViEPacker::OnReceivedIntraFrameRequest";
  trace_.Info("%s", kName);
  int32_t index;
  {
    std::lock_guard<std::mutex> guard(lock_);
    const auto stream = stream_index_.find(ssrc);
    if (stream == stream_index_.end()) {
      trace_.Info("%s: ssrc not found, map size %d", kName, static_cast<int>(stream_index_.size()));
      return;
    }
    const int64_t now_ms = TickTime::NowMs();
    // A new entry starts at 0, so that an SSRC's first request is not held back by an earlier one.
    int64_t& last_ms = last_intra_request_[ssrc];
    // A refused request doesn't move the time. With requests at 1000, 1200 and 1300 ms after a
    // long pause, the first and the third pass.
    if (now_ms - last_ms < kMinIntraRequestMs) {
      trace_.Stream("%s: Not encoding new intra due to timing", kName);
      return;
    }
    last_ms = now_ms;
    index = stream->second;
  }
  // Called after the lock is released, so the module never runs under it; the index was copied for
  // that.
  sending_module_->IntraFrameRequest(index);
}

// Encoders take no such hints from here.
void ViEPacker::OnReceivedSLI(uint32_t, uint8_t) {}
void ViEPacker::OnReceivedRPSI(uint32_t, uint64_t) {}

// Moves the stream index and the time of the last request to the new SSRC, so that the change
// doesn't get round the minimum interval. An unknown old SSRC changes nothing.
void ViEPacker::OnLocalSsrcChanged(uint32_t old_ssrc, uint32_t new_ssrc) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto stream = stream_index_.extract(old_ssrc);
  if (stream.empty()) return;
  stream_index_[new_ssrc] = stream.mapped();
  const auto request = last_intra_request_.extract(old_ssrc);
  last_intra_request_[new_ssrc] = request.empty() ? 0 : request.mapped();
}

int32_t ViEPacker::ProtectionRequest(const FecProtectionParams* delta,
                                     const FecProtectionParams* key, uint32_t* video_bps,
                                     uint32_t* nack_bps, uint32_t* fec_bps) {
  constexpr char kName[] = "OrvanRTC::ViEPacker::ProtectionRequest";
  // The three rates are left untouched in this case, so the caller has to set them beforehand.
  if (!rtp_rtcp_) return 0;
  trace_.Stream(
      "%s, deltaFECRate: %u, key_fecrate: %u, delta_use_uep_protection: %d, "
      "key_use_uep_protection: %d, delta_max_fec_frames: %d, key_max_fec_frames: %d, "
      "delta_mask_type: %d, key_mask_type: %d, ",
      kName, static_cast<uint32_t>(delta->fec_rate), static_cast<uint32_t>(key->fec_rate),
      delta->use_uep_protection, key->use_uep_protection, delta->max_fec_frames,
      key->max_fec_frames, delta->fec_mask_type, key->fec_mask_type);
  if (rtp_rtcp_->SetFecParameters(delta, key) != 0) {
    trace_.Error("%s: Could not update FEC parameters", kName);
  }
  // Filled in even if the FEC parameters were refused. This call takes FEC before NACK, the
  // reverse of the order in this method's own parameters.
  rtp_rtcp_->BitrateSent(nullptr, video_bps, fec_bps, nack_bps);
  return 0;
}

bool ViEPacker::TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) {
  // Without an RTP module the answer is true although nothing is sent.
  return !rtp_rtcp_ || rtp_rtcp_->TimeToSendPacket(ssrc, sequence_number, capture_time_ms);
}

int32_t ViEPacker::TimeToSendPadding(int32_t bytes) {
  // Padding is sent only for a codec with more than one stream.
  return send_padding_ && rtp_rtcp_ ? rtp_rtcp_->TimeToSendPadding(bytes) : 0;
}

}  // namespace OrvanRTC
