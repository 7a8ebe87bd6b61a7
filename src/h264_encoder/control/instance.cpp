// The instance behind h264enc.h: translates settings, controls and queries for the encoder.
#include "h264_encoder/control/instance.h"

#include <algorithm>
#include <new>

#include "common/numbers.h"
#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/rate_gate.h"
#include "h264_encoder/control/ratecontrol.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int kLargestBitrate = 2000000;  // kbit/s
// Slots in the ring of acknowledgements, and also how far apart the two halves of a caller's array
// lie: first members start at values[1], second ones at values[33], however few pairs values[0]
// announces.
constexpr int kAcknowledgements = 32;

// Runs last in ApplySettings, so its values win: broadcast replaces the endless key picture
// interval by 12. A usage without a branch gets the 16 reference frames and nothing else.
void ApplyUsage(h264_param_t* param, int usage) {
  param->i_usage = usage;
  param->i_frame_reference = 16;
  h264_param_ext_t& ext = param->ext;
  if (usage == kH264UsageCall) {
    ext.i_max_ref0 = 1;
    ext.i_syncinterval = 5;
    ext.i_bcmltinterval = 64;
    ext.i_bcmltnum = 15;
  } else if (usage == kH264UsageExtraStream) {
    param->i_frame_reference = 1;
  } else if (usage == kH264UsageBroadcast) {
    param->i_frame_reference = 1;
    param->i_keyint_min = 0;
    param->i_keyint_max = 12;
  }
}

void ApplySettings(h264_param_t* param, h264enc_settings_t* settings) {
  param->analyse.i_me_method = H264_ME_HEX;
  param->analyse.i_subpel_refine = 2;
  param->analyse.b_mixed_references = 0;
  param->analyse.i_trellis = 0;
  param->analyse.i_weighted_pred = 1;
  param->i_scenecut_threshold = 0;
  param->i_keyint_max = H264_KEYINT_INFINITE;
  param->i_bframe = 0;
  param->b_vfr_input = 0;
  param->i_threads = 1;
  param->rc.b_mb_tree = 0;
  param->rc.i_lookahead = 0;
  param->rc.i_rc_method = H264_RC_ABR;
  param->rc.i_bitrate = param->rc.i_vbv_max_bitrate = param->rc.i_vbv_buffer_size = 128;
  param->rc.f_qcompress = 0;
  param->rc.f_vbv_buffer_init = 0.5f;
  param->rc.i_qp_max = settings->i_qp_max;
  // A minimum above the maximum isn't cut to it but dropped to 0: 40 with a maximum of 35 gives
  // the range 0 to 35.
  param->rc.i_qp_min = settings->i_qp_min > settings->i_qp_max ? 0 : settings->i_qp_min;

  // Changes the caller's record. It has to come before f_fps_min is set below and before Open
  // copies the settings, or both would keep a minimum above the maximum.
  settings->f_min_fps = std::min(settings->f_min_fps, settings->f_max_fps);
  h264_param_ext_t& ext = param->ext;
  ext.f_fps_max = ext.f_fps_cap = ext.f_fps_measured = settings->f_max_fps;
  ext.f_fps_min = settings->f_min_fps;
  // With adaptation there is room upwards at the start.
  const int fps = FloatToInt32(settings->f_max_fps * (settings->b_fps_adapt ? 0.8 : 1.0));
  // A maximum of 30 starts at 24 with adaptation and at 30 without. The lower bound of 1 keeps a
  // tiny maximum from giving a rate of zero.
  param->i_fps_num = std::max(fps, 1);
  ext.f_fps_target = static_cast<float>(param->i_fps_num);
  ApplyUsage(param, settings->i_usage);
}

// Decoders keep parameter sets by id, so each width has its own.
int SpsId(h264enc_settings_t* settings, int width) {
  int largest = 0;
  for (h264enc_sps_entry_t& entry : settings->sps_table) {
    if (entry.i_width == width) return entry.i_sps_id;
    if (entry.i_width == 0) {
      // One above the largest id so far: after h264enc_open has given 640 the id 0, a first 320
      // gets 1, and a return to 640 finds 0 again.
      entry = {width, largest + 1};
      return entry.i_sps_id;
    }
    largest = std::max(largest, entry.i_sps_id);
  }
  return 0;
}

// Fails with -1 in two ways: *out is null without memory, but holds an instance with a null enc
// when the encoder doesn't open. The second still has to go through h264enc_close, which copes
// with it.
int Open(h264enc_t** out, h264enc_settings_t* settings, int width, int height, int sps_id) {
  *out = new (std::nothrow) h264enc_t{};
  if (!*out) return -1;
  (*out)->pic.img.i_csp = H264_CSP_I420;
  (*out)->pic.img.i_plane = 3;
  h264_param_t param;
  h264_param_default(&param);
  param.i_width = width;
  param.i_height = height;
  param.i_sps_id = sps_id;
  ApplySettings(&param, settings);
  // Copied only now, so that it holds the corrected minimum frame rate and the table entry SpsId
  // may have added. Later controls change this copy and not the caller's record.
  param.ext.settings = *settings;
  (*out)->enc = h264_encoder_open(param);
  return (*out)->enc ? 0 : -1;
}

// Large enough to be read as far as the encoder does.
bool Covers(const h264enc_image_t& image, const h264_param_t& param) {
  return image.i_width >= param.i_width && image.i_height >= param.i_height &&
         image.i_stride[0] >= param.i_width && image.i_stride[1] >= param.i_width / 2 &&
         image.i_stride[2] >= param.i_width / 2 && image.plane[0] && image.plane[1] &&
         image.plane[2];
}

// Level 3 changes nothing, lower ones take away, and higher ones add. What a level doesn't name
// stays as the one before has left it.
void SetSpeedLevel(h264_param_t* param, int level) {
  // A level out of range counts as 3, which is recorded and then leaves the parameters alone:
  // after 5, refinement stays at 11 and trellis at 2.
  if (level < 0 || level > 5) level = 3;
  param->ext.settings.i_speed_level = level;
  if (level == 3) return;
  if (level > 3) {
    param->analyse.i_subpel_refine = level == 4 ? 3 : 11;
    if (level == 5) {
      param->analyse.b_fast_pskip = 0;
      param->analyse.i_trellis = 2;
    }
    return;
  }
  param->analyse.i_subpel_refine = 1;
  param->analyse.i_me_method = H264_ME_DIA;
  if (level == 0) {
    param->b_cabac = 0;  // For good: both ends would have to start anew.
    param->b_deblocking_filter = 0;
  }
  if (level < 2) {
    param->analyse.inter = 0;
    param->analyse.b_transform_8x8 = 0;
  } else {
    param->analyse.inter = H264_ANALYSE_PSUB16x16 | H264_ANALYSE_BSUB16x16 | H264_ANALYSE_I8x8;
  }
}

void SetSyncInterval(h264_param_ext_t* ext, int value) {
  value = std::clamp(value, 1, 6);
  // The count restarts only on a real change, so a caller may repeat the same interval without
  // disturbing the running count.
  if (value != ext->i_syncinterval) ext->i_syncinterval = ext->i_sync_count = value;
  ext->i_lt_spacing = value <= 2 ? 8 : value <= 4 ? 4 : 2;
}

void Acknowledge(h264_param_ext_t* ext, const int* values) {
  const int count = std::clamp(values[0], 0, kAcknowledgements);
  for (int i = 0; i < count; ++i) {
    // With 30 held and 4 new, the slots are 30, 31, 0 and 1, and the count below ends at 32.
    ext->ack[(ext->i_ack_count + i) % kAcknowledgements] = {values[1 + i],
                                                            values[1 + kAcknowledgements + i]};
  }
  ext->i_ack_count = std::min(ext->i_ack_count + count, kAcknowledgements);
}

void SetMaxFps(h264_param_t* param, int value) {
  h264_param_ext_t& ext = param->ext;
  ext.f_fps_max = ext.f_fps_cap = static_cast<float>(value);  // slower input lowers the cap at once
  // Only lowers the target: 24 stays under a new limit of 30 and drops to 15 under a limit of 15.
  // i_fps_num has to follow, as it is derived from the target.
  ext.f_fps_target = std::min(ext.f_fps_target, ext.f_fps_max);
  param->i_fps_num = h264enc_whole_fps(ext.f_fps_target);
}

// Changes settings and state; false refuses the code and has changed nothing.
bool Apply(h264_t* h, int code, int value, const int* values) {
  h264_param_t& param = h->param;
  h264_param_ext_t& ext = param.ext;
  const bool call = param.i_usage == kH264UsageCall;
  switch (code) {
    case kH264SetSyncInterval:
      if (!call) return false;
      SetSyncInterval(&ext, value);
      return true;
    case kH264Acknowledge:
      if (!call || !values) return false;
      Acknowledge(&ext, values);
      return true;
    case kH264RequestKeyFrame:
      ext.b_force_keyframe = 1;
      return true;
    case kH264SetAltRateModel:
      if (!call) return false;
      ext.settings.i_rc_alt_model = value;
      return true;
    case kH264SetAltRateModelOff:
      if (!call) return false;
      ext.settings.i_rc_alt_model_off = value;
      return true;
    case kH264CountCaller:
      ++h->i_caller_counter;
      return true;
    case kH264SetBitrate:
      param.rc.i_bitrate = param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size =
          std::clamp(value, 1, kLargestBitrate);
      return true;
    case kH264SetMaxFps:
      SetMaxFps(&param, value);
      return true;
    case kH264SetKeyframeInterval:
      param.i_keyint_max = value;
      return true;
    case kH264SetConstantBits:
      param.rc.f_qcompress = 0;
      param.rc.f_vbv_buffer_init = 0.5f;
      return true;
    case kH264SetSpeedLevel:
      SetSpeedLevel(&param, value);
      return true;
    case kH264RestoreFrame:
      if (value < 0) return false;
      h->i_frame = value;
      return true;
    case kH264RestoreInput:
      if (value < 0) return false;
      h->frames.i_input = value;
      return true;
    case kH264RestoreFrameNum:
      if (value < 0) return false;
      h->i_frame_num = value;
      return true;
    case kH264RestoreBitrateFast:
      ext.f_bitrate_smooth_fast = static_cast<float>(value);
      return true;
    case kH264RestoreBitrateSlow:
      ext.f_bitrate_smooth_slow = static_cast<float>(value);
      return true;
    case kH264SuggestResolution:
      ext.i_suggestion_pending = value;
      return true;
    case kH264RestoreCallerCount:
      // One less, because the query adds one: a counter of 7 is reported as 8 and, restored from
      // that, is 7 again.
      h->i_caller_counter = value - 1;
      return true;
    case kH264SetSpsId:
      param.i_sps_id = std::clamp(value, 0, 31);
      return true;
    case kH264SetExternalSkip:
      ext.b_ext_skip = value;
      return true;
    case kH264SetTargetFps:
      // Comes in hundredths, so 1250 is 12.5 frames per second. kH264SetMinFps uses the same unit,
      // but kH264SetMaxFps takes whole frames.
      ext.f_fps_target = static_cast<float>(value / 100.0);
      param.i_fps_num = h264enc_whole_fps(ext.f_fps_target);
      return true;
    case kH264SetMinFps:
      ext.f_fps_min = static_cast<float>(value / 100.0);
      return true;
    case kH264RequestSkip:
      h->b_skip_request = value;
      return true;
    default:
      // An unknown code isn't an error: nothing changes, and h264enc_control goes on to the
      // reconfiguration as usual.
      return true;
  }
}

bool AnyAcknowledged(const h264_t* h) {
  for (h264_frame_t* const* ref = h->frames.reference; *ref; ++ref) {
    if ((*ref)->b_acknowledged) return true;
  }
  return false;
}

}  // namespace

int h264enc_open(h264enc_t** out, h264enc_settings_t* settings) {
  settings->i_ladder_steps_down = settings->i_ladder_base = 0;
  const int width = settings->i_ladder_width[0];
  settings->sps_table[0] = {width, 0};
  return Open(out, settings, width, settings->i_ladder_height[0], 0);
}

int h264enc_open_sized(h264enc_t** out, h264enc_settings_t* settings, int width, int height) {
  return Open(out, settings, width, height, SpsId(settings, width));
}

// Gives the size of the coded picture, 0 when the gate or the encoder skipped it, and -1 on
// failure. *data stays null on failures and skips.
int h264enc_encode(h264enc_t* enc, const h264enc_image_t& image, const uint8_t** data) {
  *data = nullptr;
  if (!enc || !enc->enc || !Covers(image, enc->enc->param)) return -1;
  h264_t* h = enc->enc;
  // A picture held back here doesn't reach the encoder and doesn't advance i_pts, so the time
  // stamps count only the pictures handed on.
  if (h264enc_rate_gate(&h->param, static_cast<uint32_t>(TickTime::NowMs()))) return 0;

  h264_picture_t& pic = enc->pic;
  for (int plane = 0; plane < 3; ++plane) {
    pic.img.i_stride[plane] = image.i_stride[plane];
    pic.img.plane[plane] = const_cast<uint8_t*>(image.plane[plane]);
  }
  ++pic.i_pts;
  h264_nal_t* nal = nullptr;
  int nals = 0;
  h264_picture_t coded = {};
  const int size = h264_encoder_encode(h, &nal, &nals, &pic, &coded);
  if (size < 0) return -1;
  // Comes before the check for a skip, so that skipped pictures count in the adaptation too. It
  // needs fdec as the encoding above has left it.
  h264enc_adapt(&h->param, h->fdec->i_type, h->fdec->f_qp_avg_aq);
  if (h->fdec->b_skip_frame) return 0;
  *data = nal->p_payload;
  return size;
}

int h264enc_control(h264enc_t* enc, int code, int value, const int* values) {
  if (!enc || !enc->enc) return -1;
  h264_t* h = enc->enc;
  // Apply writes into the live parameters, so this copy is what brings them back when the encoder
  // refuses them.
  const h264_param_t before = h->param;
  if (!Apply(h, code, value, values)) return -1;
  if (h264_encoder_reconfig(h) < 0) {
    h->param = before;
    return -1;
  }
  // Only after the reconfiguration has succeeded, so that rate control isn't told of a rate that
  // was taken back.
  if (code == kH264SetBitrate) h264_ratecontrol_set_bitrate(h);
  return 0;
}

// Changes nothing. -1 stands for an unknown code as well as for an instance without an encoder.
int h264enc_query(h264enc_t* enc, int code) {
  if (!enc || !enc->enc) return -1;
  const h264_t* h = enc->enc;
  const h264_param_ext_t& ext = h->param.ext;
  switch (code) {
    case kH264QueryFrame:
      return h->i_frame;
    case kH264QueryWidth:
      return h->param.i_width;
    case kH264QueryHeight:
      return h->param.i_height;
    case kH264QueryNalType:
      return h->i_nal_type;
    case kH264QuerySliceQp:
      return h->sh.i_qp;
    case kH264QuerySliceFrameNum:
      return h->sh.i_frame_num;
    case kH264QueryFrameType:
      return h->fdec ? h->fdec->i_type : 0;
    case kH264QueryResolutionSuggestion:
      return ext.settings.i_resolution_suggestion;
    case kH264QueryAnyAcknowledged:
      return AnyAcknowledged(h);
    case kH264QueryInput:
      return h->frames.i_input;
    case kH264QueryFrameNum:
      return h->i_frame_num;
    case kH264QueryCarriedWord:
      return ext.settings.i_carried_word;
    case kH264QueryBitrateFast:
      return FloatToInt32(ext.f_bitrate_smooth_fast);
    case kH264QueryBitrateSlow:
      return FloatToInt32(ext.f_bitrate_smooth_slow);
    case kH264QuerySmoothedQp:
      return FloatToInt32(ext.f_qp_smooth + 0.5);
    case kH264QueryCallerCount:
      return h->i_caller_counter + 1;
    default:
      return -1;
  }
}

// Takes null, and also an instance whose encoder didn't open.
int h264enc_close(h264enc_t* enc) {
  if (enc && enc->enc) h264_encoder_close(enc->enc);
  delete enc;
  return 0;
}

}  // namespace OrvanRTC
