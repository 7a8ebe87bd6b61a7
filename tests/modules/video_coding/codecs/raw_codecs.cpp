// Takes the place of the video codecs in tests that count and measure pictures: they travel as they
// are, in any size, Y, U and V behind their size. In the standard mode they begin like a VP8 key
// frame, whose type and size the packets' receiver reads.
#include <algorithm>
#include <atomic>
#include <map>
#include <utility>
#include <vector>

#include "common/byte_order.h"
#include "common_video/pixel_formats.h"
#include "common_video/video_stats.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/video_codecs.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Puts the three planes of a picture behind a small header and hands them on at once; the decoder
// reads the size there and cuts the planes out again. CustomCodecModeFlag picks the header, and
// both sides ask it for each picture, so it must have the same value at either end. In that mode
// the encoder also looks for key picture requests in its receivers' managers and leaves the
// picture's number and FEC level in BcManager's instance, while the decoder reports its results to
// its manager. The encoder needs its callback before the first picture.
constexpr size_t kSizeBytes = 4;
// 3 bytes of frame tag, 3 of start code and 4 of size.
constexpr size_t kVP8HeaderBytes = 10;
constexpr uint32_t kVP8StartCode = 0x9D012A;
constexpr int32_t kKeyFrameInterval = 12;  // in the standard mode
constexpr int32_t kFecLevel = 3;

size_t HeaderBytes() { return CustomCodecModeFlag ? kSizeBytes : kVP8HeaderBytes; }

void WriteHeader(std::span<uint8_t> header, int32_t width, int32_t height, bool key_frame) {
  if (CustomCodecModeFlag) {
    BigEndianWriter writer(header);
    writer.Write16(static_cast<uint16_t>(width));
    writer.Write16(static_cast<uint16_t>(height));
    return;
  }
  BigEndianWriter writer(header);
  // The first byte becomes 0 or 1, whose lowest bit tells VP8's key frames from the others. Real
  // delta frames carry neither start code nor size, but here each picture has them, as ReadHeader
  // needs the size each time.
  writer.Write24(key_frame ? 0 : 0x010000);
  writer.Write24(kVP8StartCode);
  LittleEndianWriter size(header.subspan(writer.Position()));
  // VP8 has its sizes in little-endian order, unlike the custom header: 416, or 0x01A0, goes out
  // as A0 01.
  size.Write16(static_cast<uint16_t>(width));
  size.Write16(static_cast<uint16_t>(height));
}

// False when there is none.
bool ReadHeader(std::span<const uint8_t> data, int32_t* width, int32_t* height) {
  if (CustomCodecModeFlag) {
    BigEndianReader reader(data);
    *width = reader.Read16();
    *height = reader.Read16();
  } else {
    // Must come before subspan, for which an offset beyond the end is undefined.
    if (data.size() < kVP8HeaderBytes) return false;
    LittleEndianReader reader(data.subspan(kVP8HeaderBytes - kSizeBytes));
    *width = reader.Read16();
    *height = reader.Read16();
  }
  return *width > 0 && *height > 0;
}

class RawEncoder final : public VideoEncoder {
 public:
  explicit RawEncoder(VideoCodecType type) : type_(type) {}

  int32_t InitEncode(const VideoCodec* settings, int32_t, uint32_t) override {
    key_frame_wanted_ = true;
    return settings ? kVcmOk : kVcmParameterError;
  }

  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo*,
                 const std::vector<VideoFrameType>& types) override {
    const int size = VideoFrameBufferSize(kVideoI420, frame.Width(), frame.Height());
    // A picture refused here leaves the requests for a key picture in place, as IsKeyFrame, which
    // clears them, has not run yet.
    if (size <= 0 || !callback_) return kVcmError;
    const bool key_frame = IsKeyFrame(types);
    const size_t header_bytes = HeaderBytes();
    // 416 x 240 gives 149760 bytes of planes, 149770 with the VP8 header.
    encoded_.resize(header_bytes + static_cast<size_t>(size));
    WriteHeader(encoded_, frame.Width(), frame.Height(), key_frame);
    if (ExtractI420Buffer(frame, size, encoded_.data() + header_bytes) < 0) return kVcmError;

    if (CustomCodecModeFlag) {
      const std::shared_ptr<BcManager>& own = BcManager::GetInstance();
      own->SetCurrentFrameNumber(static_cast<uint32_t>(frame_number_));
      own->SetFrameFecLevel(kFecLevel, false, 0);
    }
    EncodedImage image;
    image.encoded_width = static_cast<uint32_t>(frame.Width());
    image.encoded_height = static_cast<uint32_t>(frame.Height());
    image.timestamp = frame.Timestamp();
    image.capture_time_ms = frame.RenderTimeMs();
    image.frame_type = key_frame ? kKeyFrame : kDeltaFrame;
    image.data = encoded_;
    image.complete_frame = true;
    CodecSpecificInfo info;
    info.codec_type = kVideoCodecVP8;
    // The picture id has 15 bits: after 32767 comes 0.
    info.vp8.picture_id = static_cast<int16_t>(frame_number_ & 0x7FFF);
    info.vp8.temporal_index = 255;
    VideoStatsIncrement(kStatsEncOutFramesMaster);
    // The number goes up even if the callback fails, so the next picture gets a new one;
    // delivered_ counts those that it took.
    const int32_t result = callback_->Encoded(image, type_ == kVideoCodecVP8 ? &info : nullptr,
                                              nullptr, frame_number_++, 0);
    if (result >= 0) ++delivered_;
    return result;
  }

  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override {
    callback_ = callback;
    return kVcmOk;
  }
  int32_t Release() override { return kVcmOk; }
  int32_t AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) override {
    receivers_[uid] = manager;
    return kVcmOk;
  }
  int32_t RemoveStream(uint32_t uid) override {
    receivers_.erase(uid);
    return kVcmOk;
  }
  int32_t ClearStreams() override {
    receivers_.clear();
    return kVcmOk;
  }
  int32_t SetEncoderMode(int32_t) override {
    key_frame_wanted_ = true;
    return kVcmOk;
  }
  int32_t EncoderStatistics(VideoEncoderStatistics* statistics) override {
    // Counts since the last call. The exchange reads and clears in one step, so a picture
    // delivered meanwhile on another thread is not lost from the count.
    statistics->encode_calls = statistics->delivered_frames = delivered_.exchange(0);
    return kVcmOk;
  }

  // Without a codec there is nothing that these could change.
  int32_t SetChannelParameters(uint32_t, int32_t) override { return kVcmOk; }
  int32_t SetRates(uint32_t, uint32_t) override { return kVcmOk; }
  int32_t SetTargetBitrate(int32_t) override { return kVcmOk; }
  int32_t setMaxBitrate(int32_t) override { return kVcmOk; }
  int32_t SetSendFecLevel(int32_t) override { return kVcmOk; }
  int32_t SetFecMode(int32_t, int32_t) override { return kVcmOk; }
  int32_t EnablePeriodicKeyFrames(bool) override { return kVcmOk; }
  int32_t EncoderConfigParameters(uint8_t*, int32_t) override { return kVcmError; }
  int32_t RegisterCodecObserver(CodecObserver*) override { return kVcmOk; }
  int32_t StartYuvTestInput(const char*) override { return kVcmError; }
  int32_t StopYuvTestInput() override { return kVcmOk; }

 private:
  bool IsKeyFrame(const std::vector<VideoFrameType>& types) {
    // The exchange stands first because || may skip its right side: the other way round the flag
    // would survive a key picture asked for by types and cause a second one.
    bool key_frame = std::exchange(key_frame_wanted_, false) ||
                     std::find(types.begin(), types.end(), kKeyFrame) != types.end();
    // The receivers are not asked in this mode; pictures 0, 12, 24 and so on are key pictures
    // instead, besides those wanted.
    if (!CustomCodecModeFlag) return key_frame || frame_number_ % kKeyFrameInterval == 0;
    // Does not stop at the first request: one key picture answers them all, and a request left
    // standing would bring another one next time.
    for (const auto& [uid, manager] : receivers_) {
      if (!manager || manager->GetIntraRequest() == 0) continue;
      manager->SetIntraRequestFlag(0);
      key_frame = true;
    }
    return key_frame;
  }

  const VideoCodecType type_;
  EncodedImageCallback* callback_ = nullptr;
  std::vector<uint8_t> encoded_;
  int32_t frame_number_ = 0;
  bool key_frame_wanted_ = true;
  std::map<uint32_t, std::shared_ptr<BcManager>> receivers_;
  std::atomic<int32_t> delivered_{0};
};

class RawDecoder final : public VideoDecoder {
 public:
  int32_t InitDecode(const VideoCodec* settings, int32_t) override {
    return settings ? kVcmOk : kVcmParameterError;
  }

  int32_t Decode(const EncodedImage& image, bool, const FragmentationHeader*,
                 const CodecSpecificInfo*, int64_t) override {
    const int64_t start_ms = TickTime::NowMs();
    const bool decoded = CutOut(image.data);
    if (CustomCodecModeFlag && manager_) {
      manager_->ReportDecodeResult(false, decoded ? kVcmOk : kVcmError);
    }
    // Whole milliseconds: a picture done within one tick of the clock adds 0. The sum grows until
    // TakeDecodeTime fetches and clears it.
    decode_ms_ += static_cast<int32_t>(TickTime::NowMs() - start_ms);
    if (!decoded) return kVcmError;
    frame_.SetTimestamp(image.timestamp);
    return callback_ ? callback_->Decoded(stream_id_, frame_) : kVcmOk;
  }

  int32_t RegisterDecodeCompleteCallback(DecodeCompleteCallback* callback) override {
    callback_ = callback;
    return kVcmOk;
  }
  int32_t Release() override { return kVcmOk; }
  int32_t Reset() override { return kVcmOk; }
  int32_t SetCodecConfigParameters(const uint8_t*, int32_t) override { return kVcmError; }
  // The clone starts empty: callback, stream id and manager have to be set on it anew.
  std::unique_ptr<VideoDecoder> CloneDecoder() override { return std::make_unique<RawDecoder>(); }
  void SetStreamId(int32_t module_id) override { stream_id_ = module_id; }
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) override {
    manager_ = manager;
  }
  void NotifyDecoder() override {}
  int32_t TakeDecodeTime() override { return std::exchange(decode_ms_, 0); }

 private:
  bool CutOut(std::span<const uint8_t> data) {
    int32_t width, height;
    if (!ReadHeader(data, &width, &height)) return false;
    BigEndianReader rest(data.subspan(HeaderBytes()));
    // Rounded up, as an odd width or height still has a chroma sample for its last column or row:
    // 5 wide gives 3.
    const int half_width = (width + 1) / 2, half_height = (height + 1) / 2;
    // 64 bits, since two 16-bit sizes can multiply to 65535 * 65535, about 4.29 billion, which an
    // int32_t cannot hold.
    const int64_t luma = int64_t{width} * height, chroma = int64_t{half_width} * half_height;
    const std::span<const uint8_t> y = rest.ReadBytes(static_cast<size_t>(luma));
    const std::span<const uint8_t> u = rest.ReadBytes(static_cast<size_t>(chroma));
    const std::span<const uint8_t> v = rest.ReadBytes(static_cast<size_t>(chroma));
    // One check after the three reads covers them all; it has to come before AssignPlanes, which
    // counts on planes of full size.
    if (rest.Failed()) return false;
    const auto size = [](std::span<const uint8_t> plane) { return static_cast<int>(plane.size()); };
    return frame_.AssignPlanes(size(y), y.data(), size(u), u.data(), size(v), v.data(), width,
                               height, width, half_width, half_width) == 0;
  }

  I420VideoFrame frame_;
  DecodeCompleteCallback* callback_ = nullptr;
  int32_t stream_id_ = 0;
  std::shared_ptr<BcManager> manager_;  // null: nobody wants to know
  int32_t decode_ms_ = 0;
};

bool IsKnown(VideoCodecType type) { return type == kVideoCodecVP8 || type == kVideoCodecH264; }

}  // namespace

// H264 gets the same bytes as VP8; the type decides whether the callback is given VP8 info. Other
// types give null.
std::unique_ptr<VideoEncoder> CreateVideoEncoder(VideoCodecType type) {
  return IsKnown(type) ? std::make_unique<RawEncoder>(type) : nullptr;
}

std::unique_ptr<VideoDecoder> CreateVideoDecoder(VideoCodecType type) {
  return IsKnown(type) ? std::make_unique<RawDecoder>() : nullptr;
}

}  // namespace OrvanRTC
