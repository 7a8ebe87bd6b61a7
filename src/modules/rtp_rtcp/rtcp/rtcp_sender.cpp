/*
 * Keeps the state that outgoing RTCP would carry and hands it back on request. Setters check their
 * arguments where needed, then write into one State under the lock, directly or through Set;
 * CurrentState returns a copy of the whole. Beside it stands the next due time, which
 * SetRTCPStatus and SetSSRC move and TimeToSendRTCPReport only reads, so a report that is due
 * stays due until one of those two moves the time.
 */
#include "modules/rtp_rtcp/rtcp/rtcp_sender.h"

#include <cstring>

#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMaxNameLength = 255;
constexpr size_t kMaxMixedNames = 15;
constexpr size_t kMaxReportBlocks = 31;

// strnlen stops after 255 bytes, so a name of 300 characters keeps its first 255.
std::string ShortName(const char* name) { return {name, strnlen(name, kMaxNameLength)}; }

}  // namespace

RTCPSender::RTCPSender(int32_t id, bool audio, const Clock* clock)
    : trace_(kModuleRtpRtcp, id), audio_(audio), clock_(clock) {
  trace_.Memory("%s created", "OrvanRTC::RTCPSender::RTCPSender");
}

RTCPSender::~RTCPSender() { trace_.Memory("%s deleted", "OrvanRTC::RTCPSender::~RTCPSender"); }

int32_t RTCPSender::SendRTCP(uint32_t, std::span<const uint16_t>, uint64_t) { return 0; }

bool RTCPSender::TimeToSendRTCPReport(bool key_frame) const {
  int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  if (state_.method == kRtcpOff) return false;
  // With a report due at 5000 ms, a video key frame at 4900 already gets true, while audio ignores
  // the flag.
  if (!audio_ && key_frame) now_ms += 100;
  return now_ms >= next_report_ms_;
}

int64_t RTCPSender::SenderReportSendTime(uint32_t) const { return 0; }

RTCPSender::State RTCPSender::CurrentState() const {
  std::lock_guard guard(lock_);
  return state_;
}

int32_t RTCPSender::SetRTCPStatus(int32_t method) {
  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  // Every call with a method other than off restarts the wait. Switching off can leave the due
  // time alone, because TimeToSendRTCPReport tests the method first.
  if (method != kRtcpOff) next_report_ms_ = now_ms + (audio_ ? 2500 : 500);
  state_.method = method;
  return 0;
}

void RTCPSender::SetSSRC(uint32_t ssrc) {
  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  // The first SSRC leaves the schedule as it is; a later call at 8000 ms makes the report due at
  // 8100.
  if (state_.ssrc != 0) next_report_ms_ = now_ms + 100;
  state_.ssrc = ssrc;
}

void RTCPSender::SetLastRtpTime(uint32_t rtp_timestamp, int64_t capture_time_ms) {
  std::lock_guard guard(lock_);
  state_.last_rtp_timestamp = rtp_timestamp;
  state_.last_frame_capture_ms = capture_time_ms < 0 ? clock_->NowMs() : capture_time_ms;
}

int32_t RTCPSender::SetCNAME(const char* name) {
  return name ? Set(&State::cname, ShortName(name)) : -1;
}

int32_t RTCPSender::AddMixedCNAME(uint32_t ssrc, const char* name) {
  std::lock_guard guard(lock_);
  if (!name || state_.mixed_cnames.size() >= kMaxMixedNames) return -1;
  state_.mixed_cnames[ssrc] = ShortName(name);
  return 0;
}

int32_t RTCPSender::RemoveMixedCNAME(uint32_t ssrc) {
  std::lock_guard guard(lock_);
  // erase returns the number of entries removed, so an SSRC without a name gives -1.
  return state_.mixed_cnames.erase(ssrc) == 1 ? 0 : -1;
}

int32_t RTCPSender::AddReportBlock(uint32_t ssrc, const RtcpReportBlock* block) {
  std::lock_guard guard(lock_);
  if (!block || state_.report_blocks.size() >= kMaxReportBlocks) {
    trace_.Error("%s invalid argument", "OrvanRTC::RTCPSender::AddReportBlock");
    return -1;
  }
  state_.report_blocks[ssrc] = *block;
  return 0;
}

int32_t RTCPSender::RemoveReportBlock(uint32_t ssrc) {
  std::lock_guard guard(lock_);
  return state_.report_blocks.erase(ssrc) == 1 ? 0 : -1;
}

int32_t RTCPSender::SetCSRCs(const uint32_t* csrcs, uint8_t count) {
  if (count > kRtpCsrcSize) {
    trace_.Error("%s invalid argument", "OrvanRTC::RTCPSender::SetCSRCs");
    return -1;
  }
  // The vector copies the range, so the caller's array need only last for this call; a count of 0
  // empties the list.
  return Set(&State::csrcs, std::vector<uint32_t>(csrcs, csrcs + count));
}

int32_t RTCPSender::SetCameraDelay(int32_t delay_ms) {
  if (delay_ms < -1000 || delay_ms > 1000) {
    trace_.Error("%s invalid argument, delay can't be larger than 1 sec",
                 "OrvanRTC::RTCPSender::SetCameraDelay");
    return -1;
  }
  return Set(&State::camera_delay_ms, delay_ms);
}

int32_t RTCPSender::SetApplicationSpecificData(uint8_t sub_type, uint32_t name, const uint8_t* data,
                                               uint16_t length) {
  // RTCP application data consists of whole 32-bit words: a length of 6 is refused, and 0 clears
  // the data.
  if (length % 4 != 0) {
    trace_.Error("%s invalid argument", "OrvanRTC::RTCPSender::SetApplicationSpecificData");
    return -1;
  }
  std::lock_guard guard(lock_);
  state_.app_sub_type = sub_type;
  state_.app_name = name;
  state_.app_data.assign(data, data + length);
  return 0;
}

int32_t RTCPSender::SetREMBData(uint32_t bitrate_bps, const std::vector<uint32_t>& ssrcs) {
  std::lock_guard guard(lock_);
  // Both fields change under one lock, so CurrentState never pairs a new bitrate with old SSRCs.
  state_.remb_bitrate_bps = bitrate_bps;
  state_.remb_ssrcs = ssrcs;
  return 0;
}

}  // namespace OrvanRTC
