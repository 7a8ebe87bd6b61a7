// What all video modules share: codec settings, the video part of a packet's header, frame types,
// and two settings of the video engine that the modules below it read.
#ifndef COMMON_VIDEO_VIDEO_PACKET_H_
#define COMMON_VIDEO_VIDEO_PACKET_H_

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

class TemporalLayersFactory;

enum VideoCodecType : int32_t {
  kVideoCodecVP8 = 0,
  kVideoCodecH264 = 1,
  kVideoCodecGeneric = 5,  // only in the information that comes with one frame
  kVideoCodecUnknown = 6,  // also: no codec
};

// Frame types of the send path and of the RTP layer; the encoders have a numbering of their own.
enum FrameType : int32_t {
  kFrameEmpty = 0,
  kAudioFrameSpeech = 1,
  kAudioFrameCN = 2,
  kVideoFrameKey = 3,
  kVideoFrameDelta = 4,
  kVideoFrameGolden = 5,
  kVideoFrameAltRef = 6,
  kVideoFrameSpecial = 7,  // of the custom codec mode; the host sees it as a kind of its own
};

// Payload types of plain RTP and of the codecs' settings. Packets of the custom codec mode have
// types of their own, whose lowest two bits carry the picture's rotation.
constexpr uint8_t kPayloadTypeVP8 = 100;
constexpr uint8_t kPayloadTypeH264 = 127;
constexpr uint8_t kOwnPayloadTypeVP8 = 36;
constexpr uint8_t kOwnPayloadTypeH264 = 40;

struct VideoCodecVP8 {
  bool feedback_mode = false;  // references come with each frame, no automatic key frames
  int32_t complexity = 0;      // 1 to 3, anything else is the fastest
  int32_t resilience = 0;      // 0 only with several temporal layers, 1 always, 2 is refused
  uint8_t temporal_layers = 0;
  bool denoising = false;
  bool automatic_resize = false;
  bool frame_dropping = false;  // in the standard codec mode only
  int32_t key_frame_interval = 0;

  bool operator==(const VideoCodecVP8&) const = default;
};

// Copied and compared; only the encoder's wrapper could give these a meaning.
struct VideoCodecH264 {
  int32_t first_value = 0;
  bool flag = false;
  int32_t second_value = 0;

  bool operator==(const VideoCodecH264&) const = default;
};

struct VideoStream {
  uint16_t width = 0;
  uint16_t height = 0;
  uint8_t temporal_layers = 0;
  uint32_t max_bitrate = 0;  // kbit/s, like the next two
  uint32_t target_bitrate = 0;
  uint32_t min_bitrate = 0;
  uint32_t max_quantiser = 0;

  bool operator==(const VideoStream&) const = default;
};

constexpr int kMaxVideoStreams = 4;

// Settings of a video codec; the defaults of each codec are the codec database's.
struct VideoCodec {
  VideoCodecType type = kVideoCodecVP8;
  char payload_name[32] = {};
  uint8_t payload_type = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  uint32_t start_bitrate = 0;  // kbit/s, like the next two
  uint32_t max_bitrate = 0;    // 0: from the picture's size
  uint32_t min_bitrate = 0;
  uint8_t max_frame_rate = 0;
  VideoCodecVP8 vp8;    // counts for kVideoCodecVP8
  VideoCodecH264 h264;  // counts for kVideoCodecH264
  uint32_t max_quantiser = 0;
  uint8_t number_of_streams = 0;  // used entries of the table; 0: one stream, as described above
  VideoStream streams[kMaxVideoStreams];
  int32_t mode = 0;
  bool hardware = false;
  TemporalLayersFactory* temporal_layers_factory = nullptr;  // null: the built-in one
};

enum RtpVideoCodecType : int32_t {
  kRtpVideoNone = 0,
  kRtpVideoGeneric = 1,
  kRtpVideoVP8 = 2,
  kRtpVideoH264 = 3,
};

struct VP8PacketInfo {
  bool nonReference = false;
  int16_t pictureId = -1;     // -1: none, like the next one
  int16_t tl0PicIdx = -1;     // index of the base layer's picture
  uint8_t temporalIdx = 255;  // 255: none
  bool layerSync = false;
  int32_t keyIdx = -1;  // -1: none
  int32_t partitionId = 0;
  bool beginningOfPartition = false;
  uint8_t sizeCode = 0;
};

struct H264PacketInfo {
  bool singleNalUnit = false;
  uint32_t frameNumber = 0;  // as the sender counts them
};

constexpr size_t kUdpHeaders = 28;  // with those of IP; each packet costs them, too

// How a picture of the custom codec mode is cut into packets, and how fast they leave. The encoder
// plans it, and it travels with the picture. In plain RTP only the last two members count.
struct PacketPlan {
  int32_t data_packets = 0;  // 0: not planned
  int32_t parity_packets = 0;
  size_t packet_length = 0;  // bytes of each, with its header
  int32_t fec_level = 0;
  int32_t rising_packets = 0;  // the first ones, which leave ever faster, up to four times as fast
  int32_t pace_kbps = 0;       // 0: all may leave at once
  bool begins_anew = false;    // nothing that was sent before counts any more

  int32_t PaceOf(int32_t packet) const {
    return packet < rising_packets ? pace_kbps * std::clamp(packet, 16, 64) / 16 : pace_kbps;
  }
};

// The video part of a packet's header; a new one says "none" everywhere.
struct RTPVideoHeader {
  uint16_t width = 0;
  uint16_t height = 0;
  bool isFirstPacket = false;
  uint8_t streamIndex = 0;
  RtpVideoCodecType codec = kRtpVideoNone;
  VP8PacketInfo vp8;    // counts for kRtpVideoVP8
  H264PacketInfo h264;  // counts for kRtpVideoH264
  PacketPlan packets;   // of what is sent
};

enum FecMaskType : int32_t { kFecMaskRandom = 0, kFecMaskBursty = 1 };

// Protection of standard RTP packets.
struct FecProtectionParams {
  int32_t fec_rate = 0;  // protection packets per media packet, in 1/256; up to 255
  bool use_uep_protection = false;
  int32_t max_fec_frames = 0;  // frames protected together, at most
  FecMaskType fec_mask_type = kFecMaskRandom;
};

// Written by the video engine alone. True: frames travel in the engine's own packets with its back
// channel, and the encoders refer to frames by number. False: standard RTP.
inline std::atomic<bool> CustomCodecModeFlag{false};
constexpr int32_t kStandardStartKbps = 200;  // of standard RTP, while the host sets no rate

// Written by the video engine alone, from the profile's "videoStreamType".
inline std::atomic<int32_t> VideoStreamType{0};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_VIDEO_PACKET_H_
