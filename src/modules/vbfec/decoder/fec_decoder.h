// Receives one remote user's packets in the engine's own format and hands on whole frames, in order
// and repaired, on a thread of its own. Reports to the sender over the back channel.
#ifndef MODULES_VBFEC_DECODER_FEC_DECODER_H_
#define MODULES_VBFEC_DECODER_FEC_DECODER_H_

#include <cstdint>
#include <memory>
#include <span>

#include "modules/common_records.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

class FecFrameReceiver {
 public:
  // One frame with the zeros that fill up its last packets. On the decode thread, with no lock
  // held. `frame_flags` is 1 when the bandwidth scale is not 1.
  virtual void OnFecFrame(uint32_t uid, std::span<const uint8_t> frame,
                          const ReceivedRtpHeader& header, int32_t frame_flags) = 0;

 protected:
  ~FecFrameReceiver() = default;
};

// What FecDecoder::Decode answers.
enum FecDecodeResult : int32_t {
  kFecFrameCompleted = 1,
  kFecPacketAccepted = 0,
  kFecPacketRefused = -1,  // invalid, too much queued, or frames were lost
  kFecDecoderReset = -4,   // the sender has started to count anew
};

// Every operation may be called on any thread, also on several at once. The last share that goes
// stops the decode thread; should it not end in time, it keeps what it uses alive.
class FecDecoder : public DecodeResultObserver {
 public:
  // `manager` is the user's, and gets the messages; tell it of the decoder with SetFecDecoder.
  static std::shared_ptr<FecDecoder> Create(uint32_t uid, std::shared_ptr<BcManager> manager,
                                            Clock* clock = Clock::SystemClock());
  virtual ~FecDecoder() = default;

  // `first_frame`: the packet belongs to a key frame. Answers a FecDecodeResult.
  virtual int32_t Decode(std::span<const uint8_t> packet, bool first_frame) = 0;

  // Frames wait until there is a receiver. The decode thread shares it while it hands a frame on.
  virtual void RegisterFrameCallback(std::weak_ptr<FecFrameReceiver> receiver) = 0;

  // By which the reported bandwidth is multiplied; starts over.
  virtual void SetBandwidthScale(int32_t scale) = 0;

  // How long frames are held back. 0, or -1 for a negative delay.
  virtual int32_t SetJitterDelayMs(int32_t ms) = 0;
  virtual int32_t GetJitterDelayMs() const = 0;

  // Only tells the thread, so that several decoders can stop at the same time.
  virtual void RequestStop() = 0;
  // Waits for the thread. False: it has not ended within two seconds and runs on alone, until the
  // receiver returns. No frame is handed on after true. Nothing is received any more in either
  // case.
  virtual bool StopDecodeThread() = 0;

  // Asks the sender for a key frame.
  virtual void send_intra_request() = 0;

  // Smoothed share of packets that were lost and not repaired, 0 to 1.
  virtual double UnrepairedLoss() const = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECODER_FEC_DECODER_H_
