// What passes between the video coding module and the codecs.
#ifndef MODULES_VIDEO_CODING_VIDEO_CODEC_INTERFACE_H_
#define MODULES_VIDEO_CODING_VIDEO_CODEC_INTERFACE_H_

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "modules/common_records.h"

namespace OrvanRTC {

class BcManager;

// Results of encoders, decoders and of the coding module.
enum VideoCodingResult : int32_t {
  kVcmFrameNotReady = 3,
  kVcmFlushIndicator = 4,
  kVcmRequestSliceLossIndication = 2,  // of a decoder
  kVcmNoOutput = 1,                    // of a decoder
  kVcmMissingCallback = 1,             // of the module
  kVcmOk = 0,
  kVcmError = -1,
  kVcmMemory = -3,
  kVcmParameterError = -4,
  kVcmCodecError = -6,
  kVcmUninitialized = -7,
  kVcmNoCodecRegistered = -8,
  kVcmJitterBufferError = -9,
  kVcmSliceLossIndicationRequired = -12,
  kVcmNotImplemented = -20,
  kVcmReferencesNotInitialized = -40,  // of the custom codec mode's VP8 decoder
  kVcmFrameWithheld = -622,            // on purpose
};

// Frame types as encoders count them. FrameType is what the send path uses.
enum VideoFrameType : int32_t {
  kKeyFrame = 0,
  kDeltaFrame = 1,
  kGoldenFrame = 2,
  kAltRefFrame = 3,
  kSkipFrame = 4,
  kSpecialFrame = 5,  // of the custom codec mode
};

constexpr FrameType ToSendFrameType(VideoFrameType type) {
  switch (type) {
    case kKeyFrame:
      return kVideoFrameKey;
    case kGoldenFrame:
      return kVideoFrameGolden;
    case kAltRefFrame:
      return kVideoFrameAltRef;
    case kSkipFrame:
      return kFrameEmpty;
    case kSpecialFrame:
      return kVideoFrameSpecial;
    default:
      return kVideoFrameDelta;
  }
}

constexpr VideoFrameType ToEncoderFrameType(FrameType type) {
  switch (type) {
    case kVideoFrameKey:
      return kKeyFrame;
    case kVideoFrameGolden:
      return kGoldenFrame;
    case kVideoFrameAltRef:
      return kAltRefFrame;
    default:
      return kDeltaFrame;
  }
}

// One encoded frame; the bytes belong to whoever hands it over.
struct EncodedImage {
  uint32_t encoded_width = 0;
  uint32_t encoded_height = 0;
  uint32_t timestamp = 0;  // of RTP
  int64_t ntp_time_ms = 0;
  int64_t capture_time_ms = 0;
  VideoFrameType frame_type = kDeltaFrame;
  std::span<const uint8_t> data;
  bool complete_frame = false;
  PacketPlan packets;
};

struct CodecSpecificInfoVP8 {
  // These four only count in the encoder's feedback mode.
  bool has_received_sli = false;
  uint8_t picture_id_sli = 0;
  bool has_received_rpsi = false;
  uint64_t picture_id_rpsi = 0;
  int16_t picture_id = -1;  // -1: none
  bool non_reference = false;
  uint8_t stream_index = 0;
  uint8_t temporal_index = 0;
  bool layer_sync = false;
  int32_t tl0_pic_index = -1;
  int8_t key_index = -1;
};

// What belongs to one frame besides its picture.
struct CodecSpecificInfo {
  VideoCodecType codec_type = kVideoCodecUnknown;
  CodecSpecificInfoVP8 vp8;          // counts for kVideoCodecVP8
  uint8_t generic_stream_index = 0;  // counts for kVideoCodecGeneric
  H264PacketInfo h264;               // counts for kVideoCodecH264, filled on reception only
};

class EncodedImageCallback {
 public:
  // info and fragmentation may be null. stream: 0 the main one, 1 the second one of low rate.
  virtual int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo* info,
                          const FragmentationHeader* fragmentation, int32_t frame_number,
                          int32_t stream) = 0;
  virtual ~EncodedImageCallback() = default;
};

class DecodeCompleteCallback {
 public:
  virtual int32_t Decoded(int32_t module_id, I420VideoFrame& frame) = 0;
  virtual int32_t OnReferenceFrameDecoded(uint64_t picture_id) = 0;
  virtual int32_t OnFrameDecoded(uint64_t picture_id) = 0;
  virtual ~DecodeCompleteCallback() = default;
};

// What the coding modules tell the video engine of their codecs.
class CodecObserver {
 public:
  // Of encoders.
  virtual void OnSendBitrate(int32_t /*kbps*/) {}
  // 0 when the pictures will have the new size, else -1.
  virtual int32_t onRequestVideoFrameResize(int32_t /*width*/, int32_t /*height*/) { return -1; }
  virtual void OnTestInputRestart() {}  // the test input file began anew
  // Of decoders.
  virtual void OnFrameDecoded(uint32_t /*uid*/, bool /*succeeded*/, int32_t /*decode_ms*/) {}

 protected:
  ~CodecObserver() = default;
};

// Counts since they were last taken.
struct VideoEncoderStatistics {
  int32_t round_trip_ms = 0;  // the largest of the receivers' smallest ones
  int32_t loss_percent = 0;
  int32_t quantiser = 0;  // average of the delivered frames, like the next one
  int32_t target_rate_kbps = 0;
  int32_t encode_time_ms = 0;
  int32_t encode_calls = 0;
  int32_t delivered_frames = 0;
  int32_t encode_errors = 0;  // counted by the coding module
  int32_t withheld_frames = 0;
  int32_t smallest_fec_level = 0;
  int32_t max_bandwidth_kbps = 0;
  int32_t largest_interval_ms = 0;  // between two delivered frames
};

enum EncoderMode : int32_t {
  kEncoderBeginsAnew = 1,  // with a key frame
  // Somebody has come who can't say what he gets. Where only the small stream is watched, he sees
  // the main one once.
  kEncoderShowsToComers = 2,
};

// 0 or positive on success, negative on failure. One thread at a time calls an encoder; only
// EncoderStatistics and EncoderConfigParameters may come from another one, also during Encode.
class VideoEncoder {
 public:
  virtual ~VideoEncoder() = default;
  virtual int32_t InitEncode(const VideoCodec* settings, int32_t cores,
                             uint32_t max_payload_size) = 0;
  // An empty frame asks for a frame of the wanted types without new input. info may be null.
  virtual int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                         const std::vector<VideoFrameType>& types) = 0;
  virtual int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) = 0;
  virtual int32_t Release() = 0;
  virtual int32_t SetChannelParameters(uint32_t fraction_lost, int32_t round_trip_ms) = 0;
  virtual int32_t SetRates(uint32_t kbps, uint32_t frame_rate) = 0;
  virtual int32_t SetTargetBitrate(int32_t frame_rate) = 0;  // in spite of its name
  // In the custom codec mode bit/s divided by kVideoShare, otherwise kbit/s.
  virtual int32_t setMaxBitrate(int32_t value) = 0;
  virtual int32_t SetSendFecLevel(int32_t level) = 0;
  virtual int32_t SetFecMode(int32_t mode, int32_t interval_ms) = 0;
  virtual int32_t EnablePeriodicKeyFrames(bool enable) = 0;
  virtual int32_t EncoderConfigParameters(uint8_t* buffer, int32_t size) = 0;
  virtual int32_t RegisterCodecObserver(CodecObserver* observer) = 0;
  virtual int32_t StartYuvTestInput(const char* path) = 0;
  virtual int32_t StopYuvTestInput() = 0;
  virtual int32_t AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) = 0;
  virtual int32_t RemoveStream(uint32_t uid) = 0;
  virtual int32_t ClearStreams() = 0;
  virtual int32_t SetEncoderMode(int32_t mode) = 0;  // see EncoderMode
  virtual int32_t EncoderStatistics(VideoEncoderStatistics* statistics) = 0;
};

class VideoDecoder {
 public:
  virtual ~VideoDecoder() = default;
  virtual int32_t InitDecode(const VideoCodec* settings, int32_t cores) = 0;
  virtual int32_t Decode(const EncodedImage& image, bool missing_frames,
                         const FragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                         int64_t render_time_ms) = 0;
  virtual int32_t RegisterDecodeCompleteCallback(DecodeCompleteCallback* callback) = 0;
  virtual int32_t Release() = 0;
  virtual int32_t Reset() = 0;
  virtual int32_t SetCodecConfigParameters(const uint8_t* buffer, int32_t size) = 0;  // no effect
  // Of the same state; null when the decoder cannot be copied.
  virtual std::unique_ptr<VideoDecoder> CloneDecoder() = 0;
  virtual void SetStreamId(int32_t module_id) = 0;  // comes back with every picture
  // Of the remote user; until then decoders report to the process-wide manager.
  virtual void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) = 0;
  virtual void NotifyDecoder() = 0;      // no effect
  virtual int32_t TakeDecodeTime() = 0;  // ms since the last call
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_VIDEO_CODEC_INTERFACE_H_
