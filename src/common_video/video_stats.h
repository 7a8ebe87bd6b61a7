// Named counters along the whole road of the pictures, one table for the process. Everybody may
// count from any thread; nothing is counted before the first report has been asked for.
#ifndef COMMON_VIDEO_VIDEO_STATS_H_
#define COMMON_VIDEO_VIDEO_STATS_H_

#include <cstdint>
#include <span>

namespace OrvanRTC {

// Single counters, by the numbers of the table.
enum VideoStatsId : int32_t {
  kStatsReqCameraSize = 120,  // sizes are width << 16 | height
  kStatsReqCameraFps = 122,
  kStatsCameraSize = 124,
  kStatsDisableLocalVidTx = 133,
  kStatsNoListener = 134,
  kStatsCamOutFrames = 2500,
  kStatsEncInFrames = 2501,
  kStatsEncOutFramesMaster = 2502,
  kStatsEncOutFramesSmall = 2503,
  kStatsToSendVPacksMaster = 2504,
  kStatsToSendVPacksSmall = 2505,
  kStatsSentVPacksMaster = 2506,
  kStatsSentVPacksSmall = 2507,
};

void VideoStatsIncrement(int32_t id);
void VideoStatsSet(int32_t id, int32_t value);

// Remote users; those beyond the 39th are counted together.
void VideoStatsAddUser(uint32_t uid);
void VideoStatsRemoveUser(uint32_t uid);
void VideoStatsCountReceivedPacket(uint32_t uid, std::span<const uint8_t> packet);
void VideoStatsCountDecoderInput(uint32_t uid);
void VideoStatsCountDecoderOutput(uint32_t uid);
// 0 and 4097 stand for the local stream.
void VideoStatsCountRenderedFrame(uint32_t uid, int32_t width, int32_t height);
void VideoStatsCountPreprocessedFrame(int32_t duration_ms);

// The counts since the last report as text, valid until this thread asks again. The first call
// switches counting on.
const char* VideoStatsReport();

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_VIDEO_STATS_H_
