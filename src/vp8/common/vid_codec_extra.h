// The record that passes between a codec and its wrapper with every frame.
#ifndef VP8_COMMON_VID_CODEC_EXTRA_H_
#define VP8_COMMON_VID_CODEC_EXTRA_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// Codecs use it in the frame-id mode only. "Wrapper" marks what no codec reads or writes.
struct alignas(8) vid_codec_extra_t {
  int32_t adaptive_length;      // how long frames that nobody acknowledged may serve as references
  int32_t ack_count;            // valid entries of the next
  int32_t acked_frame_ids[16];  // frames that the receivers have
  int32_t target_bitrate;       // kbit/s
  int32_t rate_mode;            // 0..3
  int32_t frame_width;          // wrapper
  int32_t frame_height;         // wrapper
  double frame_rate;            // the encoder's adaptation changes it in place
  int32_t gate_pass_time;       // wrapper, as all down to min_round_trip_delay
  int32_t good_frames;
  int32_t reported_frames;
  int32_t good_percent;
  int32_t stats_period_start;
  int32_t part_percent;  // when a frame is coded again: so much of its size; 0: all of it
  int32_t min_round_trip_delay;
  int32_t frame_id;            // of the frame just coded or parsed; the wrapper may raise it, so
                               // that ids are left out, and chooses it when ids_supplied is 1
  int32_t last_ref_frame_id;   // of its LAST reference
  int32_t ref2_frame_id;       // the oldest frame that may still be referred to
  int32_t ids_supplied;        // 1: the three ids above and frame_quantiser come from the wrapper
  int32_t skip_second_stream;  // not 0: also unacknowledged frames may become references
  int32_t key_frame_id;        // wrapper
  int32_t key_frame_time;      // wrapper
  int32_t frame_dropped;       // not 0: the frame was dropped and its id taken back
  int32_t frame_statistic;     // its projected size in bits
  int32_t frame_quantiser;     // base quantiser index, 0..127
  int32_t frame_type;          // 0 key, 1 inter
  int32_t reference_kind;      // 0 key frame, 2 LAST acknowledged, 3 not, 4 no reference itself
  int32_t saved_frame_type;    // wrapper, as all down to connected
  int32_t fec_level;
  int32_t saved_fec_level;
  int32_t loss_percent;
  int32_t connected;
  int32_t ladder_step;  // -3..3: a picture size that the encoder proposes
  int32_t adapt_frame_count;
  int32_t q_history[4];  // by frame count modulo 4
  int32_t reserved_54[4];
  int32_t drop_history[4];
  int32_t reserved_62[4];
  int32_t adapt_bits_mark;
  int32_t rate_history[72][2];  // wrapper: wall clock and credit, in ms, newest first
  int32_t ladder_enabled;
  int32_t frame_rate_adaptation;
  int32_t reserved_213[4];
  float ladder_frame_rates[4];
  float ladder_min_frame_rates[4];
  int32_t ladder_widths[4];
  int32_t ladder_heights[4];
  int32_t new_percent;  // of an inter frame's size: what is new in the scene takes so much
};

static_assert(sizeof(vid_codec_extra_t) == 936);
static_assert(offsetof(vid_codec_extra_t, frame_rate) == 22 * 4);
static_assert(offsetof(vid_codec_extra_t, frame_id) == 31 * 4);
static_assert(offsetof(vid_codec_extra_t, reference_kind) == 42 * 4);
static_assert(offsetof(vid_codec_extra_t, ladder_step) == 48 * 4);
static_assert(offsetof(vid_codec_extra_t, drop_history) == 58 * 4);
static_assert(offsetof(vid_codec_extra_t, adapt_bits_mark) == 66 * 4);
static_assert(offsetof(vid_codec_extra_t, ladder_enabled) == 211 * 4);
static_assert(offsetof(vid_codec_extra_t, ladder_heights) == 229 * 4);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VID_CODEC_EXTRA_H_
