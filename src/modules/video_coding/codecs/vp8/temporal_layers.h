// Splits a VP8 stream into layers of which the upper ones may be thrown away.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_TEMPORAL_LAYERS_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_TEMPORAL_LAYERS_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

struct CodecSpecificInfoVP8;
struct vid_codec_enc_cfg_t;

constexpr int kMaxTemporalStreams = 4;

class TemporalLayers {
 public:
  virtual ~TemporalLayers() = default;
  // Shares the rate out among the layers.
  virtual void SetLayerRates(uint32_t kbps, vid_codec_enc_cfg_t* config) = 0;
  // The encoder's flags for the next frame.
  virtual uint32_t FlagsForFrame() = 0;
  // Says which layer the frame just coded belongs to.
  virtual void FillCodecInfo(bool key_frame, uint32_t timestamp, CodecSpecificInfoVP8* info) = 0;
};

// Makes the layers of an encoder; a codec setting may name another one.
class TemporalLayersFactory {
 public:
  virtual ~TemporalLayersFactory() = default;
  // layers: 1..kMaxTemporalStreams.
  virtual std::unique_ptr<TemporalLayers> Create(int layers, uint8_t base_layer_index) const;
};

// With fixed reference patterns.
class DefaultTemporalLayers final : public TemporalLayers {
 public:
  DefaultTemporalLayers(int layers, uint8_t base_layer_index);

  void SetLayerRates(uint32_t kbps, vid_codec_enc_cfg_t* config) override;
  uint32_t FlagsForFrame() override;
  void FillCodecInfo(bool key_frame, uint32_t timestamp, CodecSpecificInfoVP8* info) override;

 private:
  int PatternValue() const;

  const int layers_;
  uint8_t base_layer_index_;     // counts frames of the base layer
  uint8_t pattern_index_ = 255;  // of the last frame
  uint32_t last_timestamp_ = 0;  // of the base layer
  bool last_was_key_frame_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_TEMPORAL_LAYERS_H_
