// What one user's engine has for another one: the decoders of his packets and pictures, and the
// back channel, which takes reports in both directions.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_REMOTE_USER_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_REMOTE_USER_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/decoder/fec_decoder_impl.h"
#include "modules/video_coding/codecs/video_codecs.h"
#include "modules/video_coding/main/receiving/decode_errors.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/viewer.h"

namespace OrvanRTC {

// Packets go from OnPacket into the FEC decoder; Work takes out the frames that are due, and these
// come back through OnFecFrame to the video decoder and end in Decoded, which tells the test.
class RemoteUser final : public Viewer, public FecFrameReceiver {
 public:
  using OnShown = std::function<void(const RemoteUser&)>;

  RemoteUser(VideoCodecType type, uint32_t uid, OnShown on_shown)
      : Viewer(CreateVideoDecoder(type), VideoCodec()),
        manager(std::make_shared<BcManager>(*BcManager::GetInstance(), static_cast<int32_t>(uid))),
        packets(std::make_shared<FecDecoderImpl>(uid, manager, Clock::SystemClock())),
        on_shown_(std::move(on_shown)) {
    packets->SetBandwidthScale(1);
    // This pointer shares the count of alive_ but points to the user, so giving it up never
    // deletes the user.
    packets->RegisterFrameCallback(std::shared_ptr<FecFrameReceiver>(alive_, this));
    manager->SetFecDecoder(packets);
    // The base class has already set a manager of its own; this later call sets the one that
    // belongs to this user.
    decoder->SetPendingDecoderSetting(manager);
  }

  void OnPacket(std::span<const uint8_t> packet, int32_t packet_stream, bool first) {
    // Pictures of one stream can't build on those of the other, so the decoder starts anew before
    // the first packet of the new stream goes in.
    if (stream != packet_stream) {
      decoder->Reset();
      packets->SetBandwidthScale(packet_stream == 0 ? 1 : 5);
      stream = packet_stream;
    }
    if (packets->Decode(packet, first) == kFecDecoderReset) decoder->Reset();
    Work();
  }
  // As the decode thread would.
  void Work() {
    while (packets->ProcessDecode() == FecDecoderImpl::Next::kNow) continue;
  }
  // Nothing is decoded, and pictures wait for the voice.
  void Record() {
    records_ = true;
    packets->SetJitterDelayMs(130);
  }

  void OnFecFrame(uint32_t, std::span<const uint8_t> frame, const ReceivedRtpHeader& header,
                  int32_t) override {
    // While recording, each frame is reported as decoded well without being decoded, so nothing is
    // shown and no decoding error arises.
    if (records_) {
      manager->ReportDecodeResult(false, kVcmOk);
      return;
    }
    EncodedImage image;
    image.data = frame;
    image.timestamp = header.header.timestamp;
    image.complete_frame = true;
    CodecSpecificInfo info;
    info.h264 = header.video.h264;
    const int32_t result = Decode(image, &info);
    if (result >= 0) {
      errors_.End();
    } else if (errors_.LastTooLong(result, TickTime::NowMs())) {
      // Errors that have lasted too long lead to one request; ending the run makes the next error
      // start a new one, rather than ask again at once.
      packets->send_intra_request();
      errors_.End();
    }
  }
  int32_t Decoded(int32_t id, I420VideoFrame& frame) override {
    // The base class stores the picture first, so that on_shown_ finds it in shown.
    Viewer::Decoded(id, frame);
    on_shown_(*this);
    return 0;
  }

  const std::shared_ptr<BcManager> manager;
  const std::shared_ptr<FecDecoderImpl> packets;
  int32_t stream = 0;  // of the last packet

 private:
  const OnShown on_shown_;
  DecodeErrors errors_;
  bool records_ = false;
  // Declared last and so destroyed first, while the manager and the FEC decoder still exist.
  const std::shared_ptr<int> alive_ = std::make_shared<int>();
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_REMOTE_USER_H_
