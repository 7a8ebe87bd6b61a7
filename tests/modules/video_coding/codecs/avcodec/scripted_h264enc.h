// Stands in for the H.264 encoder: notes what it is told and codes as the test wants. A program has
// it in one source file.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_AVCODEC_SCRIPTED_H264ENC_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_AVCODEC_SCRIPTED_H264ENC_H_

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "h264_encoder/h264enc.h"

namespace OrvanRTC {

struct h264enc_t {
  int32_t width, height;
  bool main;  // the first one that was opened, and those that follow it
  int32_t number = -1;
  int32_t type = 0;
  bool key_wanted = false;
};

struct ScriptedH264 {
  // In order, without the questions; "open 640x360", "512=200", "confirmed 3 4", "encode", "close".
  std::vector<std::string> calls;         // of the main stream
  std::vector<std::string> second_calls;  // of the second one
  std::vector<h264enc_settings_t> opened;

  int32_t opens_to_fail = 0;            // the next ones
  std::map<int32_t, int32_t> answers;   // to questions, instead of the usual ones
  std::function<int32_t()> main_bytes;  // of the next access unit; 100 without it
  int32_t second_bytes = 100;

  std::string TakeCalls() {
    std::string text;
    for (const std::string& call : std::exchange(calls, {}))
      text += (text.empty() ? "" : ", ") + call;
    return text;
  }
};
inline ScriptedH264 h264;

inline void NoteH264Call(const h264enc_t& enc, std::string call) {
  (enc.main ? h264.calls : h264.second_calls).push_back(std::move(call));
}

inline int OpenScripted(h264enc_t** out, h264enc_settings_t* settings, int width, int height,
                        bool main) {
  *out = new h264enc_t{width, height, main};
  NoteH264Call(**out, "open " + std::to_string(width) + "x" + std::to_string(height));
  h264.opened.push_back(*settings);
  if (width <= 0 || height <= 0) return -1;
  return h264.opens_to_fail > 0 && h264.opens_to_fail-- ? -1 : 0;
}

int h264enc_open(h264enc_t** out, h264enc_settings_t* settings) {
  settings->i_ladder_steps_down = settings->i_ladder_base = 0;
  return OpenScripted(out, settings, settings->i_ladder_width[0], settings->i_ladder_height[0],
                      settings->f_max_fps != 6);
}

int h264enc_open_sized(h264enc_t** out, h264enc_settings_t* settings, int width, int height) {
  return OpenScripted(out, settings, width, height, true);
}

int h264enc_encode(h264enc_t* enc, const h264enc_image_t& image, const uint8_t** data) {
  static const uint8_t kBytes[1000] = {};
  *data = kBytes;
  if (image.i_width != enc->width || image.i_height != enc->height) return -1;
  NoteH264Call(*enc, "encode");
  const int32_t bytes = !enc->main ? h264.second_bytes : h264.main_bytes ? h264.main_bytes() : 100;
  if (bytes <= 0) return bytes;
  enc->type = std::exchange(enc->key_wanted, false) || enc->type == 0 ? 2 : 3;
  ++enc->number;
  return bytes;
}

int h264enc_control(h264enc_t* enc, int code, int value, const int* values) {
  if (code == kH264Acknowledge) {
    std::string call = "confirmed";
    for (int i = 1; i <= values[0]; ++i) {
      call += (values[32 + i] == 1 ? " " : " !") + std::to_string(values[i]);
    }
    NoteH264Call(*enc, call);
    return 0;
  }
  if (code == kH264RequestKeyFrame) enc->key_wanted = true;
  if (code == kH264RestoreFrame) enc->number = value;
  NoteH264Call(*enc, std::to_string(code) + "=" + std::to_string(value));
  return 0;
}

int h264enc_query(h264enc_t* enc, int code) {
  const auto answer = h264.answers.find(code);
  if (enc->main && answer != h264.answers.end()) return answer->second;
  switch (code) {
    case kH264QueryFrame:
      return enc->number;
    case kH264QueryFrameType:
      return enc->type;
    case kH264QueryAnyAcknowledged:
      return 1;
    case kH264QuerySliceQp:
    case kH264QuerySmoothedQp:
      return 30;
    case kH264QueryBitrateFast:
    case kH264QueryBitrateSlow:
      return 300;
    default:
      return 0;
  }
}

int h264enc_close(h264enc_t* enc) {
  if (enc) NoteH264Call(*enc, "close");
  delete enc;
  return 0;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_AVCODEC_SCRIPTED_H264ENC_H_
