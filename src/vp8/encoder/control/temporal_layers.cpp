/*
 * Gives each temporal layer a vp8_rate_control of its own in cpi->layers, with cpi->rc as the
 * working copy for the current layer. Saving writes the working copy back and restoring loads
 * another layer over it, so a save must come first or the changes since the last one are lost.
 * Budgets are worked out from cumulative settings: a layer's rate includes the layers below it.
 */
#include "vp8/encoder/control/temporal_layers.h"

#include <algorithm>

#include "vp8/encoder/control/compressor.h"

namespace OrvanRTC {
namespace {

double LayerFramerate(const vp8_comp* cpi, int layer) {
  // The decimator is zero when the stream has one layer; the lower bound avoids dividing by it. At
  // 30 frames a second a decimator of 4 gives 7.5.
  return cpi->rc.output_framerate / std::max(cpi->config.layer_decimator[layer], 1);
}

// Rates, levels and sizes, from the settings.
void SetBudgets(vp8_comp* cpi, int layer, double previous_framerate) {
  const vp8_encoder_config& config = cpi->config;
  vp8_rate_control& rc = cpi->layers[layer];
  rc.framerate = LayerFramerate(cpi, layer);
  rc.target_bandwidth = int64_t{config.layer_kbps[layer]} * 1000;
  rc.average_frame_bandwidth =
      static_cast<int32_t>(static_cast<double>(rc.target_bandwidth) / rc.framerate);
  // Zero milliseconds stands for an eighth of a second. At 200000 bits a second, 500 ms gives
  // 100000 bits and 0 gives 25000. The starting level has no such default.
  const auto bits = [&](int ms) {
    return ms ? ms * rc.target_bandwidth / 1000 : rc.target_bandwidth / 8;
  };
  rc.starting_buffer_level = config.starting_buffer_ms * rc.target_bandwidth / 1000;
  rc.optimal_buffer_level = bits(config.optimal_buffer_ms);
  rc.maximum_buffer_size = bits(config.maximum_buffer_ms);

  rc.worst_quality = vp8_quantizer_table[config.worst_allowed_q];
  rc.best_quality = vp8_quantizer_table[config.best_allowed_q];

  // What one of the layer's own frames may take. With 200 and 300 kbps at 15 and 30 frames a
  // second, the upper layer has 100000 bits for 15 frames, or 6666 each. The floor of 0.1 keeps
  // the division defined if the rates of two layers meet.
  const int64_t below = layer > 0 ? int64_t{config.layer_kbps[layer - 1]} * 1000 : 0;
  const double own_frames = std::max(rc.framerate - previous_framerate, 0.1);
  cpi->layer_frame_size[layer] =
      static_cast<int32_t>(static_cast<double>(rc.target_bandwidth - below) / own_frames);
}

}  // namespace

void vp8_init_layer_context(vp8_comp* cpi, int layer, double previous_framerate) {
  vp8_rate_control& rc = cpi->layers[layer];
  const double output_framerate = cpi->rc.output_framerate;
  rc = vp8_rate_control();
  rc.output_framerate = output_framerate;
  SetBudgets(cpi, layer, previous_framerate);
  rc.buffer_level = rc.bits_off_target = rc.starting_buffer_level;
  rc.active_worst_quality = rc.average_frame_q = rc.normal_average_q = rc.worst_quality;
  rc.active_best_quality = rc.best_quality;
  rc.inter_factor = rc.key_factor = rc.golden_factor = 1.0;
}

void vp8_reset_layer_contexts(vp8_comp* cpi, int previous_count) {
  const vp8_encoder_config& config = cpi->config;
  // Coming from one layer, the running state becomes layer 0 and keeps its history; the loop then
  // sets up just the layers that are new.
  if (previous_count <= 1) {
    cpi->current_layer = 0;
    vp8_save_layer_context(cpi);
  }
  for (int i = 0; i < config.number_of_layers; ++i) {
    if (i >= previous_count) {
      vp8_init_layer_context(cpi, i, i > 0 ? LayerFramerate(cpi, i - 1) : 0);
    }
    // Milliseconds times kilobits a second gives bits. With a single layer layer_kbps is zero, and
    // the block below puts the right levels in.
    cpi->layers[i].buffer_level = cpi->layers[i].bits_off_target =
        int64_t{config.starting_buffer_ms} * config.layer_kbps[i];
  }
  // Back to one layer: layer 0 keeps its averages but takes the budgets of the whole stream from
  // cpi->rc, before the restore overwrites that.
  if (config.number_of_layers == 1) {
    vp8_rate_control& rc = cpi->layers[0];
    rc.target_bandwidth = cpi->rc.target_bandwidth;
    rc.starting_buffer_level = cpi->rc.starting_buffer_level;
    rc.optimal_buffer_level = cpi->rc.optimal_buffer_level;
    rc.maximum_buffer_size = cpi->rc.maximum_buffer_size;
    rc.buffer_level = rc.bits_off_target = rc.starting_buffer_level;
    rc.framerate = rc.output_framerate = cpi->rc.output_framerate;
    vp8_restore_layer_context(cpi, 0);
  }
}

void vp8_update_layer_contexts(vp8_comp* cpi) {
  for (int i = 0; i < cpi->config.number_of_layers; ++i) {
    SetBudgets(cpi, i, i > 0 ? LayerFramerate(cpi, i - 1) : 0);
  }
}

void vp8_save_layer_context(vp8_comp* cpi) { cpi->layers[cpi->current_layer] = cpi->rc; }

void vp8_restore_layer_context(vp8_comp* cpi, int layer) {
  // The output frame rate belongs to the stream and not to a layer; the value stored with the
  // layer may be out of date.
  const double output_framerate = cpi->rc.output_framerate;
  cpi->current_layer = layer;
  cpi->rc = cpi->layers[layer];
  cpi->rc.output_framerate = output_framerate;
}

}  // namespace OrvanRTC
