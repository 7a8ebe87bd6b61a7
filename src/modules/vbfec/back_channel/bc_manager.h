// The sending side's record of what a remote user received, and the decisions that the video
// encoders take from it: rate, protection and the frames that they may refer to.
#ifndef MODULES_VBFEC_BACK_CHANNEL_BC_MANAGER_H_
#define MODULES_VBFEC_BACK_CHANNEL_BC_MANAGER_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "modules/vbfec/back_channel/messages.h"
#include "modules/vbfec/decisions/way_meter.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

// Learns what the video decoder made of the frames; the frame decoder is one.
class DecodeResultObserver {
 public:
  virtual void OnDecodingResult(bool idr_frame, int32_t result) = 0;

 protected:
  ~DecodeResultObserver() = default;
};

// There is one for the whole process, the sender's, and one for each remote user. Handed on as a
// shared pointer, since encoders, decoders and threads use it. Every operation may be called on any
// thread; the manager's lock is an innermost one and never held while a message is sent or the
// observer told.
class BcManager {
 public:
  // The sender's own; its user id is -1.
  explicit BcManager(Clock* clock = Clock::SystemClock());
  // A remote user's: takes over every value of `other`, which is usually the process-wide one.
  BcManager(const BcManager& other, int32_t user_id);
  ~BcManager();
  BcManager& operator=(const BcManager&) = delete;

  // Never null.
  static const std::shared_ptr<BcManager>& GetInstance();

  // Process-wide: a second stream of low bit rate is encoded and sent.
  static void SetDualStreamMode(bool on);
  static bool IsDualStreamMode();

  // Forgets what was reported, and the rates that were set, also the reserved one. What
  // SetMaxVideoBitrate, SetFecLevel, SetFecMode, SetReferenceKind and SetLowStreamRequest have set
  // stays.
  void Reset();

  // --- Messages ---

  // False unless the data begin like a message.
  bool OnReceivedBackChannelData(std::span<const uint8_t> data);
  // To this manager's user; 0, or -1 when it cannot be sent.
  int32_t SendMessage(const BackChannelMessage& message);

  // --- The video decoder's reports ---

  void SetFecDecoder(std::weak_ptr<DecodeResultObserver> decoder);
  // Passed on to the frame decoder, if there is one.
  void ReportDecodeResult(bool idr_frame, int32_t result);

  // --- Frames that the user reported, for the encode thread ---

  // True when a report came since ClearGoodBadInfoReady. Takes a copy of the record, from which the
  // next three answer and which TakeLastReportedFrame consumes.
  bool IsGoodBadInfoReady();
  std::span<const uint8_t> GetGoodBadInfo() const;  // 1 good, 0 bad, from GetGoodBadStart on
  uint32_t GetGoodBadCount() const;
  uint32_t GetGoodBadStart() const;  // a frame number
  // The last frame of the copy that is before `end`. Later ones stay in the record, as do reports
  // that came after the copy was taken.
  uint32_t TakeLastReportedFrame(uint32_t end = UINT32_MAX);
  void ClearGoodBadInfoReady();  // unless frames are left

  // Frames in a row that were reported bad, as the encoder counts them.
  int32_t GetBadFrameCount() const;
  void IncrementBadFrameCount();
  void ClearBadFrameCount();

  int32_t GetIntraRequest() const;  // 2 the user asks, 1 asked for on this side, 0 none
  void SetIntraRequestFlag(int32_t value);

  bool HasNetworkStatistics() const;  // came since they were cleared
  void ClearNetworkStatistics();

  // --- Rates in kbit/s ---

  uint32_t GetBitrate() const;    // for the encoder, without the share of the protection
  uint32_t GetBandwidth() const;  // as the user reported it
  int32_t GetTotalRate() const;
  void SetTotalRate(int32_t kbps);
  int32_t GetMaxVideoBandwidth() const;
  void SetMaxVideoBandwidth(int32_t kbps);
  void SetMaxVideoBitrate(uint32_t kbps);    // cap for the estimate; 0: none
  void SetReservedRate(int32_t bits_per_s);  // of other traffic on the link, in bit/s

  // --- Decisions, called by the encoders ---

  void UpdateInfoAfterEncodeAFrame(uint32_t frame_number, int32_t quantiser);
  // `check_needed` and `average_ms` keep their values where there is nothing to say.
  void UpdateRoundTripDelay(std::span<const uint32_t> good_frames, bool& check_needed,
                            int32_t& average_ms);
  void check_bandwidth(int32_t picture_pixels, int32_t& fec_level, int32_t& adaptive_length,
                       int32_t& loss_percent);
  // The way to the user, as the reports on single pictures show it.
  void OnPictureSent(const SentPicture& picture);
  WayState GetWay() const;
  void ForgetWay();
  // Asks for a key frame when the user has been silent for long. Once for each frame sent.
  void OnOutgoingMessage();

  // --- Packets of the next frame ---

  void SetFecLevel(int32_t level);  // forced, limited to 0..10; 0: chosen by check_bandwidth
  void SetFecMode(int32_t mode);
  void SetFrameFecLevel(int32_t level, bool connected, int32_t interval_ms);
  void SetReferenceKind(int32_t kind);  // of the last frame, from the VP8 encoder
  int32_t GetFecRatioLevel() const;
  void SetCurrentFrameNumber(uint32_t frame_number);

  // --- For the video engine ---

  int32_t GetLowStreamRequest() const;  // the user asked for the stream of low bit rate
  void SetLowStreamRequest(int32_t value);
  // Pictures a second of the stream of low bit rate that the user's way carries, or none while he
  // doesn't say so. 0: now and then one.
  std::optional<int32_t> GetLowStreamFrameRate() const;

 private:
  class State;
  const std::unique_ptr<State> state_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_BACK_CHANNEL_BC_MANAGER_H_
