/*
 * Sorts incoming packets by mode: in the custom mode each user's packets go to a frame decoder of
 * that user, otherwise to the RTP receiver, and both paths end at the data callback. Packets are
 * refused until StartReceiving. The table of users is guarded by one lock; methods copy shared
 * pointers out under it and call the objects after releasing it. As the table can change in
 * between, steps that depend on it look again. The back-channel observer hears of managers that
 * are added, reset or removed.
 */
#include "chat_engine/video/receiving/video_unpacker.h"

#include <utility>

#include "chat_engine/video/receiving/rtp_receiving.h"
#include "chat_engine/video/users/stop_together.h"
#include "common_video/video_packet.h"
#include "modules/rtp_rtcp/rtp_header_parser.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"

namespace OrvanRTC {
namespace {

constexpr size_t kSmallestOwnPacket = 24;

// The sender's low stream takes about a fifth of the rate that the link would carry.
int32_t BandwidthScale(int32_t stream_type) { return stream_type == 1 ? 5 : 1; }

}  // namespace

// rtp_ receives the addresses of data_callback_ and rtp_rtcp_, so these must stay declared before
// it: they are then built earlier and destroyed later. Objects set afterwards reach it through
// them.
ViEUnpacker::ViEUnpacker(int32_t engine_id)
    : trace_(kModuleVideoEngine, engine_id),
      rtp_(std::make_unique<RtpReceiving>(engine_id, &data_callback_, &rtp_rtcp_)) {}

ViEUnpacker::~ViEUnpacker() = default;

void ViEUnpacker::SetDataCallback(ViEPayloadCallback* callback) { data_callback_.Set(callback); }

void ViEUnpacker::SetBackChannelObserver(ViEBackChannelObserver* observer) {
  back_channel_observer_.Set(observer);
}

void ViEUnpacker::SetRtpRtcpModule(RtpRtcp* module) { rtp_rtcp_.Set(module); }

void ViEUnpacker::RegisterVideoRotation(uint8_t extension_id) {
  rtp_->RegisterVideoRotation(extension_id);
}

bool ViEUnpacker::SetReceivePayload(const VideoCodec& codec) {
  return rtp_->SetReceivePayload(codec);
}

ReceiveStatistics* ViEUnpacker::GetReceiveStatistics() { return rtp_->GetReceiveStatistics(); }
uint32_t ViEUnpacker::RemoteSsrc() const { return rtp_->RemoteSsrc(); }
std::vector<uint32_t> ViEUnpacker::CopyCsrcs() const { return rtp_->CopyCsrcs(); }

int32_t ViEUnpacker::ReceivePacket(uint32_t uid, const VideoPacketInfo& packet, int64_t arrival_ms,
                                   bool has_coding_module) {
  if (!receiving_) return -1;
  if (CustomCodecModeFlag) return ReceiveOwnPacket(uid, packet, has_coding_module);
  return rtp_->ReceivePacket(uid, {packet.data, packet.length}, packet.frame_number, arrival_ms);
}

int32_t ViEUnpacker::ReceiveOwnPacket(uint32_t uid, const VideoPacketInfo& packet,
                                      bool has_coding_module) {
  const std::shared_ptr<FecDecoder> decoder =
      AddUser(uid, has_coding_module, packet.stream != 0 ? 1 : 0);
  const std::span<const uint8_t> bytes(packet.data, packet.length);
  RTPHeader header;
  if (!ParseRtpHeader(bytes, nullptr, &header)) {
    trace_.Error("Incoming packet: Invalid RTP header");
    return -1;
  }
  if (bytes.size() < kSmallestOwnPacket) return -1;
  // There is no decoder while nobody decodes the user's frames yet, or when the user was removed
  // during its creation. The packet is lost but not refused, hence 0 and not -1.
  if (!decoder) {
    trace_.Warning("Bad vcm pointer: lost one packet");
    return 0;
  }
  return decoder->Decode(bytes, packet.frame_kind == 0);
}

int32_t ViEUnpacker::ReceiveBackChannelData(uint32_t uid, std::span<const uint8_t> data) {
  if (!rtp_rtcp_.IsSet()) return -1;
  if (!CustomCodecModeFlag) {
    return rtp_rtcp_.Call(-1, [&](RtpRtcp& module) { return module.IncomingRtcpPacket(data); });
  }
  AddUser(uid, false, 0);
  // Looked up anew because another thread may have removed the user since AddUser; the answer is
  // then 0.
  const std::shared_ptr<BcManager> manager = FindUser(uid).back_channel;
  return manager && manager->OnReceivedBackChannelData(data);
}

// Answers a copy, whose shared pointers keep the objects alive after the lock is released, even if
// the user is removed.
ViEUnpacker::User ViEUnpacker::FindUser(uint32_t uid) const {
  std::lock_guard<std::mutex> guard(users_lock_);
  const auto found = users_.find(uid);
  return found == users_.end() ? User() : found->second;
}

std::shared_ptr<FecDecoder> ViEUnpacker::AddUser(uint32_t uid, bool create_decoder,
                                                 int32_t stream_type) {
  std::shared_ptr<BcManager> manager;
  bool added = false;
  {
    std::lock_guard<std::mutex> guard(users_lock_);
    User& user = users_[uid];
    if (user.decoder) return user.decoder;
    if (!user.back_channel) {
      user.back_channel =
          std::make_shared<BcManager>(*BcManager::GetInstance(), static_cast<int32_t>(uid));
      added = true;
    }
    manager = user.back_channel;
  }
  // Done outside the lock, because TellBackChannel takes the same non-recursive mutex to look the
  // user up.
  if (added) TellBackChannel(uid);
  return create_decoder ? AddDecoder(uid, manager, stream_type) : nullptr;
}

// Starts a thread, so it is made without the lock. Of two threads that do so at once one wins.
std::shared_ptr<FecDecoder> ViEUnpacker::AddDecoder(uint32_t uid,
                                                    const std::shared_ptr<BcManager>& manager,
                                                    int32_t stream_type) {
  const std::shared_ptr<FecDecoder> decoder = FecDecoder::Create(uid, manager);
  decoder->SetBandwidthScale(BandwidthScale(stream_type));
  // A weak reference avoids a cycle, as the table owns the decoder. It is empty unless a
  // shared_ptr owns the unpacker.
  decoder->RegisterFrameCallback(weak_from_this());
  {
    std::lock_guard<std::mutex> guard(users_lock_);
    const auto found = users_.find(uid);
    // While the lock was open the user may have left, or left and come back with another manager.
    // Comparing managers detects both, and the new decoder is then dropped. If another thread has
    // stored its decoder first, that one is used.
    if (found == users_.end() || found->second.back_channel != manager) return nullptr;
    if (found->second.decoder) return found->second.decoder;
    found->second.decoder = decoder;
    found->second.stream_type = stream_type;
  }
  // Only the thread whose decoder entered the table gets here, so the manager is linked to that
  // decoder and the callback hears of it once.
  manager->SetFecDecoder(decoder);
  data_callback_.Tell(
      [&](ViEPayloadCallback& callback) { callback.OnBackChannelCreated(uid, manager); });
  return decoder;
}

// Users come and go while others are told of, so this goes on until what was told last still holds.
void ViEUnpacker::TellBackChannel(uint32_t uid) {
  // Suppose manager A is told and the user is removed during the call: told becomes A and manager
  // null, so a second round tells null. If the lookup then gives null again, the loop ends. The
  // first round runs even for an unknown user.
  std::shared_ptr<BcManager> told;
  std::shared_ptr<BcManager> manager = GetUserBackChannel(uid);
  do {
    back_channel_observer_.Tell(
        [&](ViEBackChannelObserver& observer) { observer.OnBackChannelManager(uid, manager); });
    told = std::exchange(manager, GetUserBackChannel(uid));
  } while (manager != told);
}

int32_t ViEUnpacker::RequestRemoteKeyFrame(uint32_t uid) {
  const User user = FindUser(uid);
  if (!user.back_channel) {
    trace_.Error("%s : request key frame : uid %u is not valid",
                 "OrvanRTC::ViEUnpacker::RequestRemoteKeyFrame", uid);
    return -2;
  }
  if (!user.decoder) {
    trace_.Error("%s : the FEC decoder (%u) is null",
                 "OrvanRTC::ViEUnpacker::RequestRemoteKeyFrame", uid);
    return -3;
  }
  user.decoder->send_intra_request();
  return 0;
}

void ViEUnpacker::AskForFrameRate(uint32_t uid, int32_t frame_rate) {
  const std::shared_ptr<BcManager> manager = GetUserBackChannel(uid);
  // One byte carries the rate, so it must lie between 0 and 255; 256 would go out as 0.
  if (manager) manager->SendMessage({kMessageSetFrameRate, {static_cast<uint8_t>(frame_rate)}});
}

int32_t ViEUnpacker::SetUserStreamType(uint32_t uid, int32_t type) {
  std::shared_ptr<FecDecoder> decoder;
  {
    std::lock_guard<std::mutex> guard(users_lock_);
    const auto found = users_.find(uid);
    if (found == users_.end()) return -2;
    if (!found->second.decoder) return -3;
    // The type is stored under the lock, and an unchanged one leaves the decoder alone.
    if (std::exchange(found->second.stream_type, type) == type) return 0;
    decoder = found->second.decoder;
  }
  decoder->SetBandwidthScale(BandwidthScale(type));
  return 0;
}

std::vector<uint32_t> ViEUnpacker::RemoveUsers(std::span<const uint32_t> uids) {
  std::vector<std::pair<uint32_t, User>> leaving;
  {
    std::lock_guard<std::mutex> guard(users_lock_);
    for (const uint32_t uid : uids) {
      if (auto user = users_.extract(uid)) leaving.emplace_back(uid, std::move(user.mapped()));
    }
  }
  // The users have left the table by now, so observers are told null, or the new manager of a user
  // who has already returned, before any decoder is asked to stop. Uids that were unknown are told
  // of as well.
  for (const uint32_t uid : uids) TellBackChannel(uid);
  for (const auto& [uid, user] : leaving) {
    if (user.decoder) user.decoder->RequestStop();
  }
  return StopTogether(&leaving,
                      [](User& user) { return !user.decoder || user.decoder->StopDecodeThread(); });
}

std::vector<uint32_t> ViEUnpacker::ListUsers() const {
  std::lock_guard<std::mutex> guard(users_lock_);
  std::vector<uint32_t> uids;
  for (const auto& [uid, user] : users_) uids.push_back(uid);
  return uids;
}

int32_t ViEUnpacker::GetUserJitterDelayMs(uint32_t uid) const {
  const User user = FindUser(uid);
  return user.decoder ? user.decoder->GetJitterDelayMs() : 0;
}

int32_t ViEUnpacker::SetUserJitterDelayMs(uint32_t uid, int32_t delay_ms) {
  const User user = FindUser(uid);
  return user.decoder && delay_ms >= 0 ? user.decoder->SetJitterDelayMs(delay_ms) : 0;
}

int32_t ViEUnpacker::GetUserLossPercent(uint32_t uid) const {
  const User user = FindUser(uid);
  // The fraction is cut, not rounded: 0.129 gives 12.
  return user.decoder ? static_cast<int32_t>(user.decoder->UnrepairedLoss() * 100.0) : 0;
}

std::shared_ptr<BcManager> ViEUnpacker::GetUserBackChannel(uint32_t uid) const {
  return FindUser(uid).back_channel;
}

int32_t ViEUnpacker::ResetUserBackChannel(uint32_t uid) {
  const User user = FindUser(uid);
  if (!user.back_channel) return 0;
  user.back_channel->Reset();
  TellBackChannel(uid);
  return 0;
}

int32_t ViEUnpacker::SetUserLowStreamRequest(uint32_t uid, int32_t value) {
  const User user = FindUser(uid);
  if (user.back_channel) user.back_channel->SetLowStreamRequest(value);
  return 0;
}

int32_t ViEUnpacker::ResetAllBackChannels() {
  // The list is a snapshot taken before the resets; a user who has left since then is passed over.
  for (const uint32_t uid : ListUsers()) ResetUserBackChannel(uid);
  return 0;
}

void ViEUnpacker::OnFecFrame(uint32_t uid, std::span<const uint8_t> frame,
                             const ReceivedRtpHeader& header, int32_t frame_flags) {
  // The callback's result is not passed back to the decoder, and without a callback the frame is
  // dropped.
  data_callback_.Tell([&](ViEPayloadCallback& callback) {
    callback.OnReceivePayload(uid, frame, header, frame_flags);
  });
}

}  // namespace OrvanRTC
