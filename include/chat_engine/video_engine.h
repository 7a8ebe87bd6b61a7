// The video side of an engine, and the interfaces and records that the host exchanges with it.
#ifndef CHAT_ENGINE_VIDEO_ENGINE_H_
#define CHAT_ENGINE_VIDEO_ENGINE_H_

#include <chat_engine/video_events.h>

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// One packet with what the network layer may want to know of it. It travels with the packet: the
// receiving engine needs every field but the last two, and of plain RTP only data, length and
// codec.
struct VideoPacketInfo {
  const uint8_t* data;  // valid during the call
  uint16_t length;      // the engine sends at most 1384
  uint32_t frame_number;
  uint8_t packet_count;  // packets in this frame
  uint8_t packet_index;
  int32_t codec;       // 1 VP8, 2 H.264 as RTP; 3 VP8, 4 H.264 in the engine's own format
  int32_t frame_kind;  // 0 key frame, 1 other, 2 not referenced
  int32_t stream;      // 0 main, 1 low bit rate, 3 live; each receiver gets one of 0 and 1, below
  int32_t flags;       // 1 single stream, for every receiver; 4 encoded by hardware
  int32_t version;     // 1
};
static_assert(sizeof(VideoPacketInfo) == 40);
static_assert(offsetof(VideoPacketInfo, length) == 8);
static_assert(offsetof(VideoPacketInfo, frame_number) == 12);
static_assert(offsetof(VideoPacketInfo, packet_count) == 16);
static_assert(offsetof(VideoPacketInfo, packet_index) == 17);
static_assert(offsetof(VideoPacketInfo, codec) == 20);
static_assert(offsetof(VideoPacketInfo, frame_kind) == 24);
static_assert(offsetof(VideoPacketInfo, stream) == 28);
static_assert(offsetof(VideoPacketInfo, flags) == 32);
static_assert(offsetof(VideoPacketInfo, version) == 36);

struct VideoSendStreamStats {
  int32_t width;
  int32_t height;
  int32_t last_frame_number;
  int32_t bytes;
  int32_t frames;
  int32_t quantiser;
  int32_t packets;
};

// Counts and figures since the last report.
struct VideoSendStats {
  VideoSendStreamStats main_stream;
  VideoSendStreamStats second_stream;
  int32_t round_trip_ms;
  int32_t loss;              // percent, as the receivers report it
  int32_t target_rate_kbps;  // of the encoder
  int32_t encode_time_ms;    // of all pictures together
  int32_t captured_width;
  int32_t captured_height;
  int32_t delivered_frames;  // that the source gave
  int32_t encode_calls;
  int32_t encoded_frames;
  int32_t encode_errors;
  int32_t withheld_frames;  // left out by the encoder, to keep the rate
  int32_t report_interval_ms;
  int32_t smallest_fec_level;   // the strongest protection; 0: none
  int32_t max_bandwidth_kbps;   // that the receivers' links have
  int32_t largest_interval_ms;  // between two encoded pictures
};
static_assert(sizeof(VideoSendStats) == 29 * 4);
static_assert(offsetof(VideoSendStats, main_stream.frames) == 16);
static_assert(offsetof(VideoSendStats, encoded_frames) == 88);

struct VideoReceiverStats {
  int32_t uid;
  int32_t largest_render_delay_ms;
  int32_t rendered_frames;
  int32_t bytes;
  int32_t packets;
  int32_t render_width;
  int32_t render_height;
  int32_t largest_loss_percent;
  int32_t decode_failures;
  int32_t low_stream;
  int32_t decoded_frames;
  int32_t render_notices;
  int32_t decode_sum;  // ms
  int32_t report_interval_ms;
  int32_t largest_render_interval_ms;
  int32_t last_render_time_ms;
};
static_assert(sizeof(VideoReceiverStats) == 16 * 4);

// How packets and messages leave, and what the host hears of the pictures. The engine calls it from
// its own threads, several at once. In the first two operations the host only queues: what it does
// there holds up the encoder or a user's decoder. While SendVideoPacket takes longer than two
// seconds, setCodec, setCodecResolution and setCodecRates may answer -1 and change nothing.
class HostVideoTransport {
 public:
  virtual int32_t SendVideoPacket(const VideoPacketInfo* packet) = 0;  // 0
  // For the user with this id alone: reports on his pictures, without which he sends hardly any.
  // Plain RTP has none. Answers the bytes taken.
  virtual int32_t SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) = 0;
  virtual void OnRemoteFirstFrameRendered(int32_t /*reserved*/, uint32_t /*uid*/, int32_t /*width*/,
                                          int32_t /*height*/) {}
  virtual void OnLocalFirstFrameRendered(int32_t /*width*/, int32_t /*height*/) {}
  virtual void OnFirstFrameDecoded(uint32_t /*uid*/, int32_t /*width*/, int32_t /*height*/) {}
  virtual void OnRemoteVideoIdle(uint32_t /*uid*/, int32_t /*idle_ms*/) {}
  virtual void OnStatistics(const VideoSendStats* /*sent*/, const VideoReceiverStats* /*received*/,
                            int32_t /*count*/) {}
  // Which stream this engine wishes of this user: 0 main, which it gets at first, 1 low bit rate,
  // 2 as the host likes ("che.video.layout.type" 2). The host tells that user's host, which calls
  // setRemoteLowStreamRequest there, and from the wished stream's next key picture on (frame_kind
  // 0, packet_index 0) sends its packets here in place of the other's: never both, which spoils the
  // picture, nor none. Packets with flag 1 go to everybody.
  virtual void OnStreamSwitched(uint32_t /*uid*/, int32_t /*stream*/) {}
  // 0 when the receivers can take at most 80 kbit/s for half a second, 1 when more again.
  virtual void OnLoadState(int32_t /*state*/) {}

 protected:
  ~HostVideoTransport() = default;
};

struct VideoFrameInfo {
  int32_t type;  // 0: I420
  int32_t width;
  int32_t height;
  int32_t y_stride;
  int32_t u_stride;
  int32_t v_stride;
  uint8_t* y;  // the planes are the engine's; the observer may change the pixels
  uint8_t* u;
  uint8_t* v;
  int32_t rotation;  // degrees
};
static_assert(sizeof(VideoFrameInfo) == 56);
static_assert(offsetof(VideoFrameInfo, y) == 24);
static_assert(offsetof(VideoFrameInfo, u) == 32);
static_assert(offsetof(VideoFrameInfo, v) == 40);
static_assert(offsetof(VideoFrameInfo, rotation) == 48);

// Sees every frame, also those that the host pushes itself; false drops it. One for the process
// (registerVideoFrameObserver). Remote users are decoded side by side, so their calls may come on
// several threads at once.
class VideoFrameObserver {
 public:
  virtual bool OnCaptureVideoFrame(VideoFrameInfo* /*frame*/) { return true; }
  virtual bool OnRenderVideoFrame(uint32_t /*uid*/, VideoFrameInfo* /*frame*/) { return true; }

 protected:
  ~VideoFrameObserver() = default;
};

// A camera of the host's own. The engine writes `push` and `context` when it is registered; the
// host then pushes NV21 pictures of width x height, each side at most 16383: the rows of Y without
// gaps, then those of V and U in turn, (width + 1) / 2 pairs in each of (height + 1) / 2 rows. The
// time is CLOCK_MONOTONIC in ms. Pushing needs no startCapture. No camera films meanwhile; one that
// did comes back with the first startCapture after the source was removed.
struct ExternalVideoSource {
  void* host_data;
  void (*push)(void* context, const uint8_t* picture, int32_t width, int32_t height,
               int32_t rotation, int64_t render_time_ms);
  void* context;
};
static_assert(sizeof(ExternalVideoSource) == 3 * sizeof(void*));

using VideoPreProcessorCallback = void (*)(void* context, uint8_t* y, uint8_t* u, uint8_t* v,
                                           int32_t y_stride, int32_t u_stride, int32_t v_stride,
                                           int32_t width, int32_t height);

class VideoRenderFactory;  // makes the host's own renderers

// What a camera shall deliver; it counts when width, height and frame rate are all given.
struct CaptureRequest {
  int32_t width = 0;
  int32_t height = 0;
  int32_t max_frame_rate = 0;
  int32_t raw_type = 0;
  int32_t reserved[2] = {99, 0};
  bool interlaced = false;
};

// The transport takes packets and messages out of the engine; the host hands in what it receives.
class VideoEngine {
 public:
  virtual ~VideoEngine() = default;
  virtual int32_t init() = 0;
  virtual int32_t terminate() = 0;
  // Both: negative when it was refused, else 0 or 1. From any thread, several at once.
  virtual int32_t receiveNetPacket(uint32_t uid, const VideoPacketInfo* packet) = 0;
  virtual int32_t receiveNetMessage(uint32_t uid, const uint8_t* data, uint32_t length) = 0;
  virtual int32_t setHostVideoTransport(HostVideoTransport* transport) = 0;
  virtual int32_t clearHostVideoTransport() = 0;
  // Every two seconds or so: notices users that fell silent and reports statistics, from the second
  // time on. With plain RTP the host tells who left ("che.video.peer.stop_render"), or his threads
  // stay.
  virtual int32_t checkRemoteUsers() = 0;
  // Null: what the codec's size and rate ask for. Answers 0 without a start when a source runs or
  // the user only receives; an event tells. During a share the source starts once that ends.
  virtual int32_t startCapture(const CaptureRequest* wanted) = 0;
  virtual int32_t stopCapture() = 0;
  virtual bool isCapturing() = 0;  // also while its camera is unplugged, which may come back
  virtual int32_t setVideoRotation(int32_t video, int32_t device) = 0;  // no effect
  // Moves the user to a window that was bound since. Whoever sends pictures and has a window is
  // drawn without it within a second, as is the preview when a source starts.
  virtual int32_t startRemoteRender(uint32_t uid) = 0;
  // All users. They are forgotten until more comes of them, and then drawn again.
  virtual int32_t stopRemoteRender() = 0;
  virtual bool isRemoteRendering() = 0;
  virtual int32_t restartLocalRender() = 0;
  virtual int32_t stopLocalRender() = 0;
  virtual int32_t numOfCodecs() = 0;
  // Places in a list of their own, not the numbers of setCodec (index).
  virtual int32_t getCodecInfo(int32_t index, char* text, int32_t size) = 0;
  virtual int32_t numOfCodecSizes() = 0;
  virtual int32_t getCodecSizeInfo(int32_t index, char* text, int32_t size) = 0;
  // 6 VP8, 7 H.264 in the engine's own packets, which are the default; 0 and 1 the same as plain
  // RTP. A change between the two modes begins anew with all remote users, who have to change, too.
  // Refused from within SendVideoPacket.
  virtual int32_t setCodec(int32_t index) = 0;
  // 0 VP8, 1 H.264, in the mode that is on. Refuses what codecs have no level for: sizes beyond
  // 36864 blocks of 16x16, such as 4096x2304. A share is shown whole: until it ends the size is the
  // most that it may have.
  virtual int32_t setCodec(int32_t index, int32_t width, int32_t height) = 0;
  // The same for the size alone; the longer side is taken for the width.
  virtual int32_t setCodecResolution(int32_t width, int32_t height) = 0;
  // A cap, 0 or less for none; 1 to 9999 is refused, and some 60000 are sent in any case. For plain
  // RTP it is the rate that is sent, headers aside (200000 until it is set); pictures for which it
  // has no room are left out.
  virtual int32_t setMaxVideoBitrate(int32_t bits_per_second) = 0;
  virtual int32_t getSendTargetBitRate() = 0;  // kbit/s
  virtual int32_t RequestEncodeKeyFrame() = 0;
  // bit_rate has no effect: setMaxVideoBitrate does that. frame_rate: 1 to 30, and while a source
  // runs not above the rate that it began with ("maxVideoFrameRate" in the profile, or 15); more is
  // taken for that.
  virtual int32_t setCodecRates(int32_t bit_rate, int32_t frame_rate) = 0;
  virtual int32_t requestRemoteKeyFrame(uint32_t uid) = 0;
  virtual int32_t getCaptureDeviceCount() = 0;
  virtual int32_t getCaptureDeviceName(int32_t index, char* name, int32_t name_size, char* id,
                                       int32_t id_size) = 0;
  // No other camera films in the place of one that was named by its id: startCapture fails instead.
  virtual int32_t setCaptureDeviceById(const char* id) = 0;
  // A camera's place in the list, 1024 for black pictures, 2048 the screen, 2049 the window that
  // "che.video.window_share.window_id" has chosen.
  virtual int32_t setCaptureDevice(int32_t index) = 0;
  virtual int32_t setChannelProfileType(int32_t type) = 0;  // always -1: the profile chooses
  // Which stream the user with this id wants from here, as its host was told by OnStreamSwitched: 1
  // the one of low bit rate, 0 the main one. It holds until "che.video.peer.stop_render": without
  // either, who took the small one, leaves and comes back may see his first picture late.
  virtual int32_t setRemoteLowStreamRequest(uint32_t uid, int32_t value) = 0;
  virtual int32_t setVideoDelay(uint32_t uid, int32_t delay_ms) = 0;
  // Only the drawing of this user, until a second later more pictures come. For good:
  // "che.video.peer.receive".
  virtual int32_t stopRemoteRenderWithUid(uint32_t uid) = 0;
  virtual bool isLocalRendering() = 0;
  // 1 fills the window and cuts off what lies outside, 2 shows the whole picture, 3 does so where
  // window and picture have nearly the same shape and else fills. Other numbers fill as well; a
  // renderer of the host's own is made with them as they are.
  virtual int32_t setRenderMode(uint32_t uid, int32_t mode) = 0;
  // How the host's own window is turned, in quarter turns; for all users.
  virtual int32_t setViewOrientation(uint32_t uid, int32_t orientation) = 0;
  // One packet of protection for so many of the picture, up to 10; 0: as the loss asks for.
  virtual int32_t setSendFecLevel(int32_t level) = 0;
  virtual void setPreferCaptureSize(bool prefer) = 0;
  // Always -1. Packets that the host receives go to receiveNetPacket.
  virtual int32_t incomingSendSidePacket(const uint8_t* payload, uint32_t length,
                                         const void* header) = 0;
  // One more OnStatistics, with report_interval_ms 0. The next one of checkRemoteUsers tells the
  // time since the last of its own.
  virtual void reportStatistics() = 0;
  virtual void setQoSLogPeriod(int32_t seconds) = 0;
  virtual void startVideoFile(const char* path) = 0;
  virtual void stopVideoFile() = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_ENGINE_H_
