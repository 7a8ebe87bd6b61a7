/*
 * Gives each frame of a VP8 stream a layer and reference flags out of a fixed, repeating pattern,
 * so that frames of upper layers can be left out. FlagsForFrame steps the pattern on before a
 * frame is coded and FillCodecInfo describes the same place afterwards, so the two have to be
 * called in turn for each frame. SetLayerRates hands the encoder the same order of layers.
 */
#include "modules/video_coding/codecs/vp8/temporal_layers.h"

#include <algorithm>

#include "modules/video_coding/video_codec_interface.h"
#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {
namespace {

struct Pattern {
  uint32_t id_count;
  uint8_t ids[8];                    // layer of each frame
  float share[kMaxTemporalStreams];  // of the rate, each with the layers below
  uint32_t decimator[kMaxTemporalStreams];
  // A multiple of id_count, so that references and layers stay in step. Both divide 256, so the
  // pattern runs on smoothly where the 8-bit index wraps.
  int value_count;
  uint8_t values[16];  // places in kFlags
};

constexpr Pattern kPatterns[kMaxTemporalStreams] = {
    {1, {0}, {1}, {1}, 1, {12}},
    {2, {0, 1}, {0.6f, 1}, {2, 1}, 8, {11, 9, 8, 10, 8, 10, 8, 5}},
    {4, {0, 2, 1, 2}, {0.4f, 0.6f, 1}, {4, 2, 1}, 8, {11, 7, 9, 5, 8, 5, 10, 5}},
    {8,
     {0, 3, 2, 3, 1, 3, 2, 3},
     {0.25f, 0.4f, 0.6f, 1},
     {8, 4, 2, 1},
     16,
     {0, 5, 3, 5, 1, 5, 4, 5, 0, 5, 4, 5, 2, 5, 4, 5}},
};

constexpr uint32_t kOnlyLast = VP8_EFLAG_NO_PREDICT_GOLDEN | VP8_EFLAG_NO_PREDICT_ALTREF;
constexpr uint32_t kNoUpdateOfOthers = VP8_EFLAG_NO_UPDATE_GOLDEN | VP8_EFLAG_NO_UPDATE_ALTREF;
constexpr uint32_t kNoUpdate = VP8_EFLAG_NO_UPDATE_LAST | kNoUpdateOfOthers;

// The order matters: the values in kPatterns and the numbers in IsLayerSync are places in this
// list.
constexpr uint32_t kFlags[] = {
    kOnlyLast | kNoUpdateOfOthers,
    kOnlyLast | VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_NO_UPDATE_ALTREF,
    VP8_EFLAG_NO_PREDICT_ALTREF | VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_NO_UPDATE_ALTREF,
    kOnlyLast | VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_NO_UPDATE_GOLDEN,
    VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_NO_UPDATE_GOLDEN,
    kNoUpdate | VP8_EFLAG_NO_UPDATE_ENTROPY,
    VP8_EFLAG_NO_PREDICT_ALTREF | kNoUpdate | VP8_EFLAG_NO_UPDATE_ENTROPY,
    VP8_EFLAG_NO_PREDICT_GOLDEN | kNoUpdate | VP8_EFLAG_NO_UPDATE_ENTROPY,
    VP8_EFLAG_NO_PREDICT_GOLDEN | kNoUpdateOfOthers,
    VP8_EFLAG_NO_PREDICT_GOLDEN | VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_NO_UPDATE_ALTREF,
    VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_NO_UPDATE_ALTREF,
    VP8_EFLAG_NO_PREDICT_GOLDEN | VP8_EFLAG_NO_UPDATE_ALTREF,
    kNoUpdateOfOthers,
};

// Of pattern values: frames that need nothing of their own layer or above.
bool IsLayerSync(int value, int layers) {
  // Frames of place 5 are not stored as references. With four layers that place belongs to the top
  // layer alone, so its frames rest on lower ones.
  return value == 1 || value == 3 || value == 7 || value == 9 || (value == 5 && layers == 4);
}

}  // namespace

std::unique_ptr<TemporalLayers> TemporalLayersFactory::Create(int layers,
                                                              uint8_t base_layer_index) const {
  return std::make_unique<DefaultTemporalLayers>(layers, base_layer_index);
}

DefaultTemporalLayers::DefaultTemporalLayers(int layers, uint8_t base_layer_index)
    : layers_(std::clamp(layers, 1, kMaxTemporalStreams)), base_layer_index_(base_layer_index) {}

void DefaultTemporalLayers::SetLayerRates(uint32_t kbps, vid_codec_enc_cfg_t* config) {
  const Pattern& pattern = kPatterns[layers_ - 1];
  config->ts_number_layers = static_cast<uint32_t>(layers_);
  config->ts_periodicity = pattern.id_count;
  std::copy_n(pattern.ids, pattern.id_count, config->ts_layer_id);
  std::copy_n(pattern.decimator, layers_, config->ts_rate_decimator);
  // 500 kbps in three layers become 200, 300 and 500. The last is set below without a share, so
  // the top equals the whole rate.
  for (int layer = 0; layer < layers_ - 1; ++layer) {
    config->ts_target_bitrate[layer] =
        static_cast<uint32_t>(static_cast<float>(kbps) * pattern.share[layer]);
  }
  config->ts_target_bitrate[layers_ - 1] = kbps;
}

int DefaultTemporalLayers::PatternValue() const {
  const Pattern& pattern = kPatterns[layers_ - 1];
  return pattern.values[pattern_index_ % pattern.value_count];
}

uint32_t DefaultTemporalLayers::FlagsForFrame() {
  // Starts at 255, so the first call wraps it to 0.
  ++pattern_index_;
  return kFlags[PatternValue()];
}

void DefaultTemporalLayers::FillCodecInfo(bool key_frame, uint32_t timestamp,
                                          CodecSpecificInfoVP8* info) {
  if (layers_ == 1) {
    info->temporal_index = 255;
    info->layer_sync = false;
    info->tl0_pic_index = -1;
    return;
  }
  const Pattern& pattern = kPatterns[layers_ - 1];
  // A key frame belongs to the base layer wherever the pattern stands.
  info->temporal_index = key_frame ? 0 : pattern.ids[pattern_index_ % pattern.id_count];
  // A key frame fills all references, so an upper frame directly after it needs nothing of its own
  // layer.
  info->layer_sync = key_frame || IsLayerSync(PatternValue(), layers_) ||
                     (last_was_key_frame_ && info->temporal_index != 0);
  // Upper frames carry the number of the base frame before them; a repeated timestamp is counted
  // once.
  if (info->temporal_index == 0 && timestamp != last_timestamp_) {
    last_timestamp_ = timestamp;
    ++base_layer_index_;
  }
  last_was_key_frame_ = key_frame;
  info->tl0_pic_index = base_layer_index_;
}

}  // namespace OrvanRTC
