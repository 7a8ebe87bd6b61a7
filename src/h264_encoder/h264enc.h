// The H.264 encoder as its callers see it: one instance for each video stream, a settings record,
// one I420 picture in and one access unit out per call, integer control and query codes.
// An instance belongs to one thread at a time; instances share nothing that changes.
#ifndef H264_ENCODER_H264ENC_H_
#define H264_ENCODER_H264ENC_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

struct h264enc_t;

// What an instance is for; it decides how pictures refer to each other.
enum H264EncUsage : int32_t {
  kH264UsageCall = 257,         // Predicts from pictures that the far end has confirmed.
  kH264UsageExtraStream = 258,  // Each picture from the one before; no IDR pictures.
  kH264UsageBroadcast = 513,    // An IDR every 12 pictures, all others predicted from it alone.
};

// What may give way when the bit rate is too low for the picture.
enum H264EncPreference : int32_t {
  kH264PreferNothing = 0,
  kH264PreferFrameRate = 256,
  kH264PreferResolution = 512,
  kH264PreferBoth = 768,
};

struct h264enc_sps_entry_t {
  int32_t i_width;
  int32_t i_sps_id;
};

// Zero-filled by the caller before it sets fields. The encoder keeps a copy; opening also writes
// into the caller's record: the ladder position, sps_table, and f_min_fps when above f_max_fps.
struct h264enc_settings_t {
  int32_t reserved0[2];
  int32_t i_usage;  // H264EncUsage
  int32_t reserved3;
  int32_t i_preference;   // H264EncPreference
  int32_t b_pre_denoise;  // On when exactly 1, for pictures of up to 57,600 luma samples.
  int32_t i_bitrate;      // kbit/s; the caller's own note, the rate is set by kH264SetBitrate.
  int32_t i_width, i_height;
  // Sizes among which the caller moves, largest first; h264enc_open codes in the first.
  int32_t i_ladder_width[14];
  int32_t i_ladder_height[14];
  int32_t i_ladder_lower_rate[14];  // kbit/s
  int32_t i_ladder_upper_rate[14];
  int32_t i_ladder_steps_down;
  int32_t i_ladder_base;
  float f_max_fps;
  float f_min_fps;
  int32_t i_qp_max;
  int32_t i_qp_min;
  int32_t i_max_skip_frames;  // Most skipped pictures in a row; needs b_fps_adapt.
  int32_t b_fps_adapt;
  int32_t b_resolution_adapt;
  int32_t i_resolution_suggestion;    // 0 none, 1 lower the resolution, 2 raise it.
  h264enc_sps_entry_t sps_table[16];  // Widths seen so far and the parameter-set id of each.
  int32_t reserved107[32];
  int32_t i_carried_word;      // The caller's own; kH264QueryCarriedWord gives it back.
  int32_t i_speed_level;       // kH264SetSpeedLevel
  int32_t i_rc_alt_model;      // kH264SetAltRateModel
  int32_t i_rc_alt_model_off;  // kH264SetAltRateModelOff
};
static_assert(sizeof(h264enc_settings_t) == 143 * 4);
static_assert(offsetof(h264enc_settings_t, f_max_fps) == 67 * 4);
static_assert(offsetof(h264enc_settings_t, sps_table) == 75 * 4);
static_assert(offsetof(h264enc_settings_t, i_carried_word) == 139 * 4);

// An I420 picture of the coded size; chroma planes have half the width and height. Only read.
struct h264enc_image_t {
  const uint8_t* plane[3];
  int32_t i_stride[3];  // Bytes a row.
  int32_t i_width, i_height;
};

enum H264EncControl : int {
  kH264SetSyncInterval = 258,  // 1..6; kH264UsageCall only, as the next one.
  // Values: a count of at most 32, then 32 frame numbers, then 32 statuses (1: decoded).
  kH264Acknowledge = 259,
  kH264RequestKeyFrame = 260,
  kH264SetAltRateModel = 261,  // kH264UsageCall only, as the next one.
  kH264SetAltRateModelOff = 262,
  kH264CountCaller = 263,
  kH264SetBitrate = 512,  // kbit/s
  kH264SetMaxFps = 513,
  kH264SetKeyframeInterval = 514,
  kH264SetConstantBits = 515,
  kH264SetSpeedLevel = 782,  // 0 (fastest) to 5; 3 leaves all as it is.
  // State that a caller carries over when it opens anew for another size.
  kH264RestoreFrame = 1024,
  kH264RestoreInput = 1025,
  kH264RestoreFrameNum = 1026,
  kH264RestoreBitrateFast = 1027,
  kH264RestoreBitrateSlow = 1028,
  kH264SuggestResolution = 1029,
  kH264RestoreCallerCount = 1030,
  kH264SetSpsId = 1280,
  kH264SetExternalSkip = 1281,
  kH264SetTargetFps = 1282,  // Hundredths, as the next one.
  kH264SetMinFps = 1283,
  kH264RequestSkip = 1284,
};

enum H264EncQuery : int {
  kH264QueryFrame = 8192,  // Number of the last coded picture, as acknowledgements name it.
  kH264QueryWidth = 8193,
  kH264QueryHeight = 8194,
  kH264QueryNalType = 8195,
  kH264QuerySliceQp = 8196,
  kH264QuerySliceFrameNum = 8197,
  kH264QueryFrameType = 8198,  // 0 before the first picture, 1 IDR, 2 other intra, 3 predicted.
  kH264QueryResolutionSuggestion = 8199,
  kH264QueryAnyAcknowledged = 8200,
  kH264QueryInput = 8201,
  kH264QueryFrameNum = 8202,
  kH264QueryCarriedWord = 8203,
  kH264QueryBitrateFast = 8204,
  kH264QueryBitrateSlow = 8205,
  kH264QuerySmoothedQp = 8206,
  kH264QueryCallerCount = 8207,
};

// Both: 0, or -1 when no encoder can be opened; *out is then an instance that refuses everything
// and still wants closing, or null when memory is short. Opening anew for another width goes
// through the second one, which gives each width parameter sets of its own.
int h264enc_open(h264enc_t** out, h264enc_settings_t* settings);
int h264enc_open_sized(h264enc_t** out, h264enc_settings_t* settings, int width, int height);

// Bytes of the access unit at *data, which is the encoder's own and valid until the next call on
// this instance; 0 for a picture that was dropped or skipped; -1 on failure.
int h264enc_encode(h264enc_t* enc, const h264enc_image_t& image, const uint8_t** data);

// 0, or -1 when the instance, its usage or the value refuses the code.
int h264enc_control(h264enc_t* enc, int code, int value, const int* values);
// The value named by the code, or -1.
int h264enc_query(h264enc_t* enc, int code);
// Frees the instance; null is allowed. 0.
int h264enc_close(h264enc_t* enc);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_H264ENC_H_
