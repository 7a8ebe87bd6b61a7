// The module's operations on RTCP, retransmission and audio, which trace and pass on.
#include <cstring>

#include "modules/rtp_rtcp/audio/rtp_sender_audio.h"
#include "modules/rtp_rtcp/rtp_rtcp_impl.h"
#include "modules/rtp_rtcp/sending/rtp_sender_video.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

// --- RTCP ---

int32_t ModuleRtpRtcpImpl::RTCP() const {
  trace_.ModuleCall("RTCP()");
  // Off is decided by the sender alone, and the receiver is asked only when the sender is on. Get
  // takes a pointer to a member of State, so the same call serves fields of different types: a
  // number here, a string in CNAME() and a bool in REMB().
  if (rtcp_sender_.Get(&RTCPSender::State::method) == kRtcpOff) return kRtcpOff;
  return rtcp_receiver_.Status();
}

int32_t ModuleRtpRtcpImpl::SetRTCPStatus(int32_t method) {
  trace_.ModuleCall("SetRTCPStatus(%d)", method);
  // The sender goes first, and if it refuses, the receiver is not asked and keeps its setting.
  if (rtcp_sender_.SetRTCPStatus(method) != 0) return -1;
  return rtcp_receiver_.SetRTCPStatus(method);
}

int32_t ModuleRtpRtcpImpl::SetCNAME(const char* name) {
  // Passing null for %s is undefined, so the trace gets an empty string instead. The sender still
  // receives the null pointer itself.
  trace_.ModuleCall("SetCNAME(%s)", name ? name : "");
  return rtcp_sender_.SetCNAME(name);
}

int32_t ModuleRtpRtcpImpl::CNAME(char name[256]) const {
  trace_.ModuleCall("CNAME()");
  std::strcpy(name, rtcp_sender_.Get(&RTCPSender::State::cname).c_str());
  return 0;
}

int32_t ModuleRtpRtcpImpl::RemoteCNAME(uint32_t remote_ssrc, char name[256]) const {
  trace_.ModuleCall("RemoteCNAME(SSRC:%u)", remote_ssrc);
  return rtcp_receiver_.RemoteCNAME(remote_ssrc, name);
}

int32_t ModuleRtpRtcpImpl::RemoteNTP(uint32_t* ntp_seconds, uint32_t* ntp_fraction,
                                     uint32_t* arrival_seconds, uint32_t* arrival_fraction,
                                     uint32_t* rtp_timestamp) const {
  trace_.ModuleCall("RemoteNTP()");
  // The arguments must keep this order, seconds before fraction and sent before arrived, as the
  // compiler cannot tell one uint32_t pointer from another.
  return rtcp_receiver_.SenderReportTimes(ntp_seconds, ntp_fraction, arrival_seconds,
                                          arrival_fraction, rtp_timestamp);
}

int32_t ModuleRtpRtcpImpl::AddMixedCNAME(uint32_t ssrc, const char* name) {
  trace_.ModuleCall("AddMixedCNAME(SSRC:%u)", ssrc);
  return rtcp_sender_.AddMixedCNAME(ssrc, name);
}

int32_t ModuleRtpRtcpImpl::RemoveMixedCNAME(uint32_t ssrc) {
  trace_.ModuleCall("RemoveMixedCNAME(SSRC:%u)", ssrc);
  return rtcp_sender_.RemoveMixedCNAME(ssrc);
}

// The results are 16 bits wide, and SendNACK takes the average as milliseconds, so the longest
// time that can be reported is 65535 ms, a little over a minute.
int32_t ModuleRtpRtcpImpl::RTT(uint32_t remote_ssrc, uint16_t* last, uint16_t* average,
                               uint16_t* minimum, uint16_t* maximum) const {
  trace_.ModuleCall("RTT()");
  return rtcp_receiver_.RTT(remote_ssrc, last, average, minimum, maximum);
}

int32_t ModuleRtpRtcpImpl::ResetRTT(uint32_t remote_ssrc) {
  trace_.ModuleCall("ResetRTT(SSRC:%u)", remote_ssrc);
  return rtcp_receiver_.ResetRTT(remote_ssrc);
}

int32_t ModuleRtpRtcpImpl::SetRtt(uint32_t round_trip_ms) {
  trace_.ModuleCall("SetRtt(rtt: %u)", round_trip_ms);
  return rtcp_receiver_.SetRtt(round_trip_ms);
}

int32_t ModuleRtpRtcpImpl::SendRTCP(uint32_t packet_flags) {
  trace_.ModuleCall("SendRTCP(0x%x)", packet_flags);
  // Only the flags go along, with no sequence numbers and no picture id. Messages that need those
  // have their own methods: SendNACK, SendRTCPPictureSelection and SendRTCPSliceLossIndication.
  return rtcp_sender_.SendRTCP(packet_flags);
}

int32_t ModuleRtpRtcpImpl::SendRTCPPictureSelection(uint64_t picture_id) {
  // The empty braces stand for the list of sequence numbers, which only a NACK fills in this file;
  // they are needed to reach the third parameter, the picture id.
  return rtcp_sender_.SendRTCP(kRtcpRpsi, {}, picture_id);
}

int32_t ModuleRtpRtcpImpl::SendRTCPSliceLossIndication(uint8_t picture_id) {
  trace_.ModuleCall("SendRTCPSliceLossIndication (picture_id:%d)", picture_id);
  // The 8-bit id is widened to the parameter that also carries the 64-bit id of a picture
  // selection, so its value, 0 to 255, is unchanged.
  return rtcp_sender_.SendRTCP(kRtcpSli, {}, picture_id);
}

int32_t ModuleRtpRtcpImpl::ResetSendDataCountersRTP() {
  trace_.ModuleCall("ResetSendDataCountersRTP()");
  rtp_sender_.ResetSendDataCountersRTP();
  return 0;
}

int32_t ModuleRtpRtcpImpl::SentDataCounters(uint32_t* bytes, uint32_t* packets) const {
  // The two counts are read by separate calls, bytes first. A packet sent in between can therefore
  // show in the packet count and not yet in the byte count.
  if (bytes) *bytes = rtp_sender_.ByteCountSent();
  if (packets) *packets = rtp_sender_.PacketCountSent();
  return 0;
}

int32_t ModuleRtpRtcpImpl::RemoteRTCPStat(std::vector<RtcpReportBlock>* blocks) const {
  trace_.ModuleCall("RemoteRTCPStat()");
  return rtcp_receiver_.ReportBlocks(blocks);
}

int32_t ModuleRtpRtcpImpl::RemoteRTCPStat(RtcpSenderInfo* sender_info) const {
  // The text is the same as in the other overload, so a trace does not tell which of the two was
  // called.
  trace_.ModuleCall("RemoteRTCPStat()");
  return rtcp_receiver_.SenderInfoReceived(sender_info);
}

int32_t ModuleRtpRtcpImpl::AddRTCPReportBlock(uint32_t ssrc, const RtcpReportBlock* block) {
  trace_.ModuleCall("AddRTCPReportBlock()");
  return rtcp_sender_.AddReportBlock(ssrc, block);
}

int32_t ModuleRtpRtcpImpl::RemoveRTCPReportBlock(uint32_t ssrc) {
  trace_.ModuleCall("RemoveRTCPReportBlock()");
  return rtcp_sender_.RemoveReportBlock(ssrc);
}

int32_t ModuleRtpRtcpImpl::SetRTCPApplicationSpecificData(uint8_t sub_type, uint32_t name,
                                                          const uint8_t* data, uint16_t length) {
  // The name of an RTCP APP packet is four ASCII characters held in one 32-bit number, which is
  // why it is traced in hex: 0x54455354 reads as TEST.
  trace_.ModuleCall("SetRTCPApplicationSpecificData(sub_type:%d name:0x%x)", sub_type, name);
  return rtcp_sender_.SetApplicationSpecificData(sub_type, name, data, length);
}

int32_t ModuleRtpRtcpImpl::SetRTCPVoIPMetrics(const RtcpVoipMetrics* metrics) {
  trace_.ModuleCall("SetRTCPVoIPMetrics()");
  // The metrics are handed over by value through the dereference, so null has to be caught here,
  // before Set is called.
  return metrics ? rtcp_sender_.Set(&RTCPSender::State::voip_metrics, *metrics) : -1;
}

bool ModuleRtpRtcpImpl::REMB() const {
  trace_.ModuleCall("REMB()");
  return rtcp_sender_.Get(&RTCPSender::State::remb);
}

int32_t ModuleRtpRtcpImpl::SetREMBStatus(bool enable) {
  trace_.ModuleCall(enable ? "SetREMBStatus(enable)" : "SetREMBStatus(disable)");
  return rtcp_sender_.Set(&RTCPSender::State::remb, enable);
}

int32_t ModuleRtpRtcpImpl::SetREMBData(uint32_t bitrate_bps, const std::vector<uint32_t>& ssrcs) {
  // The question marks are literal text: the list of SSRCs and its length are not traced.
  trace_.ModuleCall("SetREMBData(bitrate:%u,?,?)", bitrate_bps);
  return rtcp_sender_.SetREMBData(bitrate_bps, ssrcs);
}

bool ModuleRtpRtcpImpl::IJ() const {
  trace_.ModuleCall("IJ()");
  return rtcp_sender_.Get(&RTCPSender::State::ij);
}

int32_t ModuleRtpRtcpImpl::SetIJStatus(bool enable) {
  trace_.ModuleCall("SetIJStatus(%s)", enable ? "true" : "false");
  return rtcp_sender_.Set(&RTCPSender::State::ij, enable);
}

bool ModuleRtpRtcpImpl::TMMBR() const {
  trace_.ModuleCall("TMMBR()");
  return rtcp_sender_.Get(&RTCPSender::State::tmmbr);
}

int32_t ModuleRtpRtcpImpl::SetTMMBRStatus(bool enable) {
  trace_.ModuleCall(enable ? "SetTMMBRStatus(enable)" : "SetTMMBRStatus(disable)");
  return rtcp_sender_.Set(&RTCPSender::State::tmmbr, enable);
}

// --- Retransmission ---

int32_t ModuleRtpRtcpImpl::SelectiveRetransmissions() const {
  trace_.ModuleCall("SelectiveRetransmissions()");
  // The test comes before Video(), so the video sender is not touched in an audio module. The -1
  // cannot be confused with settings, which are handed in as uint8_t and so lie between 0 and 255.
  return audio_ ? -1 : rtp_sender_.Video()->SelectiveRetransmissions();
}

int32_t ModuleRtpRtcpImpl::SetSelectiveRetransmissions(uint8_t settings) {
  trace_.ModuleCall("SetSelectiveRetransmissions(%u)", settings);
  return audio_ ? -1 : rtp_sender_.Video()->SetSelectiveRetransmissions(settings);
}

int32_t ModuleRtpRtcpImpl::SendNACK(const uint16_t* sequence_numbers, uint16_t count) {
  trace_.ModuleCall("SendNACK(size:%u)", count);
  // Starts at 0 because the result of RTT() below is not checked: if no average is written, Select
  // gets 0 and not an undefined value.
  uint16_t average_ms = 0;
  // The round trip is that of the remote SSRC the receiver currently has, and only the average is
  // asked for. This happens before state_lock_ is taken, so the lock is not held during a call
  // into the receiver.
  rtcp_receiver_.RTT(rtcp_receiver_.RemoteSSRC(), nullptr, &average_ms, nullptr, nullptr);
  std::span<const uint16_t> selected;
  {
    // nack_list_ belongs to the fields under state_lock_, so threads calling SendNACK at once take
    // turns in Select.
    std::lock_guard guard(state_lock_);
    // Select narrows the caller's list, given the average round trip and the time. The clock is
    // cut to 32 bits of milliseconds, so that time starts again from 0 about every 49.7 days.
    selected = nack_list_.Select({sequence_numbers, count}, average_ms,
                                 static_cast<uint32_t>(clock_->NowMs()));
  }
  // When nothing is selected, no RTCP packet is sent and the result is still 0, so 0 does not
  // prove that a NACK went out.
  return selected.empty() ? 0 : rtcp_sender_.SendRTCP(kRtcpNack, selected);
}

int32_t ModuleRtpRtcpImpl::SetStorePacketsStatus(bool enable, uint16_t number_to_store) {
  if (enable) {
    trace_.ModuleCall("SetStorePacketsStatus(enable, number_to_store:%d)", number_to_store);
  } else {
    trace_.ModuleCall("SetStorePacketsStatus(disable)");
  }
  // The number is passed on when disabling too, although the trace above leaves it out in that
  // case.
  rtp_sender_.SetStorePacketsStatus(enable, number_to_store);
  return 0;
}

bool ModuleRtpRtcpImpl::StorePackets() const { return rtp_sender_.StorePackets(); }

// --- Audio ---

int32_t ModuleRtpRtcpImpl::SetAudioPacketSize(uint16_t samples) {
  trace_.ModuleCall("SetAudioPacketSize(%u)", samples);
  // The test of audio_ guards the use of Audio() here and in the methods below, so a video module
  // gets -1 without reaching the audio sender.
  return audio_ ? rtp_sender_.Audio()->SetAudioPacketSize(samples) : -1;
}

bool ModuleRtpRtcpImpl::SendTelephoneEventActive(int8_t* event) const {
  trace_.ModuleCall("SendTelephoneEventActive()");
  // The && stops at false for a video module, so *event is then left unwritten and means nothing
  // to the caller.
  return audio_ && rtp_sender_.Audio()->TelephoneEventActive(event);
}

int32_t ModuleRtpRtcpImpl::SendTelephoneEventOutband(uint8_t key, uint16_t time_ms, uint8_t level) {
  trace_.ModuleCall("SendTelephoneEventOutband(key:%u, time_ms:%u, level:%u)", key, time_ms, level);
  return audio_ ? rtp_sender_.Audio()->SendTelephoneEvent(key, time_ms, level) : -1;
}

int32_t ModuleRtpRtcpImpl::SetSendREDPayloadType(int8_t payload_type) {
  trace_.ModuleCall("SetSendREDPayloadType(%d)", payload_type);
  return audio_ ? rtp_sender_.Audio()->SetRED(payload_type) : -1;
}

int32_t ModuleRtpRtcpImpl::SendREDPayloadType(int8_t* payload_type) const {
  trace_.ModuleCall("SendREDPayloadType()");
  // On the -1 of a video module the output is not written, so the caller must look at the result
  // before the payload type.
  return audio_ ? rtp_sender_.Audio()->RED(payload_type) : -1;
}

int32_t ModuleRtpRtcpImpl::SetRTPAudioLevelIndicationStatus(bool enable, uint8_t id) {
  trace_.ModuleCall("SetRTPAudioLevelIndicationStatus(enable=%d, ID=%u)", enable, id);
  return audio_ ? rtp_sender_.Audio()->SetAudioLevelIndicationStatus(enable, id) : -1;
}

int32_t ModuleRtpRtcpImpl::GetRTPAudioLevelIndicationStatus(bool* enable, uint8_t* id) const {
  trace_.ModuleCall("GetRTPAudioLevelIndicationStatus()");
  // As with the RED payload type, a video module leaves both outputs as they were.
  return audio_ ? rtp_sender_.Audio()->AudioLevelIndicationStatus(enable, id) : -1;
}

int32_t ModuleRtpRtcpImpl::SetAudioLevel(uint8_t level_d_bov) {
  trace_.ModuleCall("SetAudioLevel(level_d_bov:%u)", level_d_bov);
  // In the RTP audio level extension the level counts decibels below overload, so 0 is the loudest
  // and 127 the quietest.
  return audio_ ? rtp_sender_.Audio()->SetAudioLevel(level_d_bov) : -1;
}

}  // namespace OrvanRTC
