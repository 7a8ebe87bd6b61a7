// One user's whole end of a video call, without its threads and devices: encoder, pacer, voice, and
// for each of the others his decoders, meter and reports.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_CALL_MEMBER_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_CALL_MEMBER_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/video_coding/codecs/video_codecs.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/vbfec/receiving_end.h"
#include "tests/modules/video_coding/codecs/filmed_pictures.h"
#include "tests/modules/video_coding/codecs/remote_user.h"
#include "tests/modules/video_coding/codecs/stream_wishes.h"

namespace OrvanRTC {

// Plays one participant of a call. Film hands a picture to the encoder, which answers through
// Encoded; there it becomes RTP packets that leave at once or, when paced, at a later moment on
// the clock. OnPacket takes what the others send and makes a RemoteUser for a sender at his first
// packet that is not voice. What the wishes decide goes out through Ask. The members share the
// process's BcManager, so Enter has to come before anything is done for another member.
struct CallPacket {
  enum class Kind : uint8_t { kVoice, kPicture, kMessage, kStreamWish };
  Kind kind = Kind::kVoice;
  uint32_t from = 0;
  uint32_t to = 0;  // 0: all others
  Bytes bytes = {};
  // Of a picture; a wish names the stream.
  int32_t stream = 0;
  bool single_stream = true;
  bool key_picture = false;
  PacketArrival::Packet position = {};
};

class CallMember : public EncodedImageCallback, public CodecObserver {
 public:
  struct Network {
    std::function<void(const CallPacket&)> send;
    // At a moment on the clock, in ms, on this member's behalf.
    std::function<void(double, std::function<void()>)> later;
    std::function<void(uint32_t from, const RemoteUser&)> on_shown;
  };

  CallMember(uint32_t uid, VideoCodecType type, int width, int height, Network network)
      : type_(type), width_(width), height_(height), uid_(uid), network_(std::move(network)) {
    // Before the encoder is set up, so that it finds this member's manager in the process and not
    // that of the member who was served last.
    Enter();
    StartEncoder();
  }
  ~CallMember() override {
    Enter();
    encoder_->Release();
  }

  // Some of the engine's state belongs to the process, which several engines share here. Before
  // anything is done on this member's behalf.
  void Enter() const {
    // This replaces the manager for the whole process and holds until another member enters, even
    // beyond this member's end. The process shares ownership of it.
    const_cast<std::shared_ptr<BcManager>&>(BcManager::GetInstance()) = own_;
    BcManager::SetDualStreamMode(has_two_streams_);
  }

  // --- The host's part ---

  // As after a change of size or frame rate.
  void StartEncoder() {
    VideoCodec codec;
    EXPECT_EQ(VideoCodingModule::GetCodecByType(type_, &codec), kVcmOk);
    codec.width = static_cast<uint16_t>(width_);
    codec.height = static_cast<uint16_t>(height_);
    // 640 x 360 is 230400 pixels, not above 307200, and gets 540; 1280 x 720 gets 900.
    codec.max_bitrate = width_ * height_ <= 640 * 480 ? 540 : 900;
    EXPECT_EQ(encoder_->InitEncode(&codec, 1, 0), kVcmOk);
    encoder_->RegisterEncodeCompleteCallback(this);
    encoder_->RegisterCodecObserver(this);
    // Empty when the constructor calls this; at a later start the others' managers forget their
    // state and are registered again.
    for (const auto& [uid, other] : others) {
      other->manager->Reset();
      encoder_->AddStream(uid, other->manager);
    }
  }
  void StartCamera() {
    own_->Reset();
    has_two_streams_ = wishes.IsSmallStreamAsked();
    // After has_two_streams_ is set, since Enter passes that on as the dual stream mode.
    Enter();
    films_ = true;
  }
  void StopCamera() { films_ = false; }
  // Somebody has left, or this one.
  void Remove(uint32_t uid) {
    // CallOnWays::End also passes the member's own number, which is not among the others; then
    // nothing may change.
    if (others.erase(uid) == 0) return;
    encoder_->RemoveStream(uid);
    wishes.Remove(uid);
    if (others.empty()) encoder_->SetEncoderMode(kEncoderBeginsAnew);
  }
  void ShowWindow(uint32_t uid, int height) { Ask(wishes.OnWindow(uid, height)); }
  void AskForStream(uint32_t uid, int32_t stream) { Ask(wishes.OnChosen(uid, stream)); }

  // --- What comes ---

  void OnPacket(const CallPacket& packet) {
    // Returns before Other is called, so that voice alone makes no decoders and leaves the
    // encoder's streams as they are.
    if (packet.kind == CallPacket::Kind::kVoice) {
      encoder_->SetEncoderMode(kEncoderShowsToComers);  // the first one of a user
      return;
    }
    // Puts the sender into others first; Ask looks users up there and throws if one is missing.
    RemoteUser& other = Other(packet.from);
    switch (packet.kind) {
      case CallPacket::Kind::kPicture:
        Ask(wishes.OnPacket(packet.from, packet.bytes, packet.position, IsGroup()));
        other.OnPacket(packet.bytes, packet.stream, packet.key_picture);
        break;
      case CallPacket::Kind::kMessage:
        other.manager->OnReceivedBackChannelData(packet.bytes);
        break;
      default:
        wishes.OnAsked(packet.from, packet.stream);
        other.manager->SetLowStreamRequest(packet.stream);
        // Once a second stream is asked for it stays, even if a later wish names stream 0;
        // StartCamera decides anew.
        has_two_streams_ |= packet.stream != 0;
        Enter();
    }
  }

  // --- What leaves ---

  void Film(const DrawnPicture& drawn) {
    if (!films_) return;
    // A resize is only noted in the callback and takes effect here, with the first picture that
    // the caller has scaled to the new width() and height().
    if (begins_anew_) encoder_->SetEncoderMode(kEncoderBeginsAnew);
    begins_anew_ = false;
    const auto size = [&](int plane) { return static_cast<int>(drawn.plane[plane].size()); };
    frame_.AssignPlanes(size(0), drawn.plane[0].data(), size(1), drawn.plane[1].data(), size(2),
                        drawn.plane[2].data(), drawn.width, drawn.height, drawn.width,
                        drawn.ChromaWidth(), drawn.ChromaWidth());
    // RTP's 90 ticks per ms: 100000 ms gives 9000000. CallOnWays finds the filmed original by this
    // number, so both must compute it alike and at the same moment of the clock.
    frame_.SetTimestamp(static_cast<uint32_t>(90 * TickTime::NowMs()));
    encoder_->Encode(frame_, nullptr, {kDeltaFrame});
  }
  void SendMessage(uint32_t uid, std::span<const uint8_t> message) {
    // Stops the reports and the frame rate wishes alike if they come this way; pictures, voice and
    // stream wishes go straight to Send.
    if (reports_nothing) return;
    Bytes bytes(message.begin(), message.end());
    // Leaves the header and the five bytes behind it as they are and clears the rest. A message of
    // this kind must be at least that long.
    if (reports_all_lost && bytes[2] == kMessageGoodBadPictures) {
      constexpr size_t kNumbers = 5;
      std::fill(bytes.begin() + kBackChannelHeaderSize + kNumbers, bytes.end(), uint8_t{0});
    }
    Send({.kind = CallPacket::Kind::kMessage, .to = uid, .bytes = std::move(bytes)});
  }
  void Speak(bool talks) {
    if (is_muted) return;
    constexpr size_t kTalkBytes = 43, kPauseBytes = 13;
    // Kind and receiver keep their defaults, which makes it voice to all others. The content is of
    // no use here, only the size, which the line to each receiver is given.
    Send({.bytes = Bytes(talks ? kTalkBytes : kPauseBytes)});
  }
  void Work() {
    for (const auto& [uid, other] : others) other->Work();
  }

  int width() const { return width_; }
  int height() const { return height_; }

  std::map<uint32_t, std::unique_ptr<RemoteUser>> others;
  StreamWishes wishes;
  bool reports_nothing = false;
  bool reports_all_lost = false;
  bool is_muted = false;
  std::vector<int64_t> key_pictures_ms;  // of the main stream, when they were coded
  std::map<int64_t, size_t> sent_bytes;  // in each second of the clock, both streams

 private:
  static constexpr size_t kUdpHeaders = 28;

  RemoteUser& Other(uint32_t uid) {
    // Yields an empty pointer for a newcomer, which is how he is told from a known user.
    auto& other = others[uid];
    if (!other) {
      encoder_->SetEncoderMode(kEncoderBeginsAnew);
      other = std::make_unique<RemoteUser>(type_, uid, [this, uid](const RemoteUser& shown) {
        network_.on_shown(uid, shown);
        Ask(wishes.OnShown(uid));
      });
      other->manager->SetLowStreamRequest(wishes.AskedBy(uid));
      encoder_->AddStream(uid, other->manager);
    }
    return *other;
  }
  void Ask(const StreamWishes::Wishes& wanted) {
    // A wish may carry a stream, a frame rate or both. The stream travels as a packet of its own,
    // the rate through the manager of a user who must be in others.
    for (const auto& [uid, stream, frame_rate] : wanted) {
      if (stream) Send({.kind = CallPacket::Kind::kStreamWish, .to = uid, .stream = *stream});
      if (!frame_rate) continue;
      others.at(uid)->manager->SendMessage(
          {kMessageSetFrameRate, {static_cast<uint8_t>(*frame_rate)}});
    }
  }
  // Those who only watch report on this end's pictures, if there are any.
  std::optional<bool> IsGroup() const {
    // With one other user this gives false while filming and nothing while only watching; with two
    // others it gives true in both cases.
    if (films_ || others.size() > 1) return others.size() > 1;
    return {};
  }
  void Send(CallPacket packet) const {
    packet.from = uid_;
    network_.send(packet);
  }

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo*, const FragmentationHeader*,
                  int32_t number, int32_t stream) override {
    const int64_t now_ms = TickTime::NowMs();
    const auto leaves_ms = static_cast<double>(now_ms);
    const bool key_picture = image.frame_type == kKeyFrame;
    if (key_picture && stream == 0) key_pictures_ms.push_back(now_ms);
    // Packer and pacing are kept by stream, so stream must be 0 or 1, and neither stream waits for
    // the other.
    FecRtpEncoder& packer = packers_[stream];
    const int32_t count =
        packer.Encode(image.data, image.timestamp, static_cast<uint32_t>(number), image.packets);
    std::vector<Bytes> packets = Packets(packer, count);
    for (int32_t i = 0; i < count; ++i) {
      Bytes& bytes = packets[static_cast<size_t>(i)];
      // Keeps RTP's marker bit and replaces the seven bits of the payload type: with the marker
      // set, 36 becomes 164.
      bytes[1] = (bytes[1] & 0x80) | (type_ == kVideoCodecVP8 ? 36 : 40);
      // Counted when the picture is coded, not when the packet leaves, and without kUdpHeaders. It
      // has to come before the bytes are moved away.
      sent_bytes[now_ms / 1000] += bytes.size();
      FecPacketInfo info;
      FEC_RTP_get_info(bytes, info);
      const PacketArrival::Packet position = {stream, info.sequence_number, i, info.timestamp,
                                              info.ssrc};
      const int32_t pace = image.packets.PaceOf(i);
      double& free_ms = free_ms_[stream];  // as PicturePacer counts
      const auto bits = static_cast<double>(8 * (bytes.size() + kUdpHeaders));
      // A pause earns no credit: after one the next packet starts from now, not from when the
      // stream became free.
      const double due_ms = std::max(free_ms, leaves_ms);
      // Bits divided by kbit/s are ms: 1000 bytes make 8 * 1028 = 8224 bits, so at a pace of 1000
      // the next packet is due 8.224 ms later. A pace of 0 takes no time.
      free_ms = due_ms + (pace > 0 ? bits / pace : 0);
      CallPacket packet = {.kind = CallPacket::Kind::kPicture,
                           .bytes = std::move(bytes),
                           .stream = stream,
                           .single_stream = !has_two_streams_,
                           .key_picture = key_picture,
                           .position = position};
      if (due_ms <= leaves_ms) {
        Send(std::move(packet));
      } else {
        // The packet keeps single_stream as it was when the picture was coded, even if a wish
        // arrives before it leaves.
        network_.later(due_ms, [this, packet = std::move(packet)] { Send(packet); });
      }
    }
    return 0;
  }
  void OnSendBitrate(int32_t) override {}
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    width_ = width;
    height_ = height;
    // Only H.264 is made to begin anew in Film; VP8 goes on with the new size.
    begins_anew_ = type_ == kVideoCodecH264;
    return 0;
  }
  void OnTestInputRestart() override {}
  void OnFrameDecoded(uint32_t, bool, int32_t) override {}

  const VideoCodecType type_;
  int width_, height_;
  const uint32_t uid_;
  const Network network_;
  const std::shared_ptr<BcManager> own_ = std::make_shared<BcManager>();
  // Built from type_, which therefore has to be declared above it.
  const std::unique_ptr<VideoEncoder> encoder_ = CreateVideoEncoder(type_);
  bool has_two_streams_ = false;
  bool films_ = false;
  bool begins_anew_ = false;
  FecRtpEncoder packers_[2];  // by stream
  double free_ms_[2] = {};    // when the next packet may leave
  I420VideoFrame frame_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_CALL_MEMBER_H_
