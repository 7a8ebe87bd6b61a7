// What stands at the receiving end of a user's video: a frame decoder without its thread, driven
// through time by the test, a back channel, and a video decoder that takes every frame.
#ifndef TESTS_MODULES_VBFEC_RECEIVING_END_H_
#define TESTS_MODULES_VBFEC_RECEIVING_END_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "modules/vbfec/back_channel/message_outlet.h"
#include "modules/vbfec/decoder/fec_decoder_impl.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

using Bytes = std::vector<uint8_t>;

// Packet i of the encoder's last frame at [i].
inline std::vector<Bytes> Packets(const FecRtpEncoder& encoder, int count) {
  std::vector<Bytes> packets(count, Bytes(kMaxFecPacketSize));
  for (int i = 0; i < count; ++i) packets[i].resize(encoder.GetPacket(packets[i], i));
  return packets;
}

// Takes the place of the RTP sender.
class MessageOutlet final : public BackChannelOutlet {
 public:
  using Carry = std::function<void(int32_t destination, std::span<const uint8_t> bytes)>;
  explicit MessageOutlet(Carry carry) : carry_(std::move(carry)) {}

  int32_t SendMessage(int32_t destination, std::span<const uint8_t> bytes) override {
    carry_(destination, bytes);
    return static_cast<int32_t>(bytes.size());
  }

 private:
  const Carry carry_;
  const BackChannelOutletRegistration registration_{this};
};

struct HandedOnFrame {
  int64_t at_ms;
  Bytes bytes;
  ReceivedRtpHeader header;
  int32_t flags;
};

class ReceivingEnd final : public FecFrameReceiver {
 public:
  static std::shared_ptr<ReceivingEnd> Create(uint32_t uid, SettableClock* clock) {
    auto end = std::make_shared<ReceivingEnd>(uid, clock);
    end->decoder->RegisterFrameCallback(end);
    return end;
  }

  ReceivingEnd(uint32_t uid, SettableClock* clock)
      : manager(std::make_shared<BcManager>(BcManager(clock), static_cast<int32_t>(uid))),
        decoder(std::make_shared<FecDecoderImpl>(uid, manager, clock)),
        clock_(clock) {
    manager->SetFecDecoder(decoder);
  }

  void OnFecFrame(uint32_t, std::span<const uint8_t> frame, const ReceivedRtpHeader& header,
                  int32_t frame_flags) override {
    frames.push_back({clock_->NowMs(), Bytes(frame.begin(), frame.end()), header, frame_flags});
    if (on_frame) {
      on_frame(frames.back());
    } else {
      manager->ReportDecodeResult(false, decode_result);
    }
  }

  // As the decode thread would.
  void Work() {
    while (decoder->ProcessDecode() == FecDecoderImpl::Next::kNow) continue;
  }

  const std::shared_ptr<BcManager> manager;
  const std::shared_ptr<FecDecoderImpl> decoder;
  std::vector<HandedOnFrame> frames;
  std::function<int32_t(const HandedOnFrame&)> on_frame;  // a decoder, which reports itself
  int32_t decode_result = 0;

 private:
  SettableClock* const clock_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VBFEC_RECEIVING_END_H_
