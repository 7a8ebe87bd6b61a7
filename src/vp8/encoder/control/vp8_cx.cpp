/*
 * Puts the codec interface's encoder entry points around one compressor for each instance. The
 * instance owns a copy of the settings, the output buffer and the packet list. Encoding converts
 * the times to ticks, hands the picture to the compressor, fetches the coded frame and lists it as
 * packets that point into the output buffer, so these must be used before the next encode call.
 * Changed settings are tried by the validator before they are stored, and ApplySettings then takes
 * them to the compressor.
 */
#include "vp8/encoder/vp8_cx.h"

#include <algorithm>
#include <memory>
#include <new>

#include "system_wrappers/tick_time.h"
#include "vp8/common/vid_memory.h"
#include "vp8/encoder/control/adaptation.h"
#include "vp8/encoder/control/compressor.h"
#include "vp8/encoder/control/compressor_controls.h"
#include "vp8/encoder/control/frame_driver.h"
#include "vp8/encoder/control/frame_ids.h"
#include "vp8/encoder/control/settings.h"
#include "vp8/encoder/macroblock/denoise3d.h"
#include "vp8/encoder/search/encoder_kernels.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {

struct vid_codec_enc_mr_cfg_t {};  // stacks of encoders are never set up

namespace {

// The compressor's clock runs in units of 100 ns; a thirtieth of a second is 333333 ticks.
constexpr int64_t kTicksPerSecond = 10000000;
// More than one call needs: at most nine partitions and one PSNR packet.
constexpr uint32_t kPackets = 64;
constexpr uint32_t kDenoisedArea = 57600;  // at most
constexpr uint32_t kStronglyDenoisedArea = 28672;

struct vp8e_instance : vid_codec_priv_t {
  ~vp8e_instance() { vp8_remove_compressor(&cpi); }

  bool IsFrameIdMode() const { return cpi->common.frame_id_mode; }

  vid_codec_enc_cfg_t cfg = {};
  vp8e_extra_cfg extra_cfg;
  // Stays null until vp8e_init_instance has got through its checks.
  vp8_comp* cpi = nullptr;
  std::unique_ptr<uint8_t[]> output;
  // The room there is, not the size of the last frame.
  size_t output_size = 0;
  vid_image_t preview;
  vp8_ppflags preview_flags;
  // Collected by controls between frames, used up by the next picture.
  uint32_t next_frame_flags = 0;
  uint32_t frames_since_fixed_key = 0;
  vid_codec_pkt_list_t packets = {};
  vid_codec_out_packet_t packet_room[kPackets];
};

vp8e_instance* Own(vid_codec_priv_t* priv) { return static_cast<vp8e_instance*>(priv); }

// Keeps the pointer and not a copy, so the text must outlive the call; the callers pass literals.
vid_codec_err_t Refuse(vp8e_instance* own, const char* text) {
  own->err_detail = text;
  return VID_CODEC_INVALID_PARAM;
}

// The text that the compressor left.
vid_codec_err_t Fail(vp8e_instance* own, vid_codec_err_t error) {
  // The detail lies inside the compressor and lasts no longer than that does.
  const vid_internal_error_info& info = own->cpi->common.error;
  own->err_detail = info.has_detail ? info.detail : nullptr;
  return error;
}

// Noise at the finest quantiser takes more than its samples do.
bool AllocateOutput(vp8e_instance* own) {
  // A macroblock has 384 samples, 256 of luma and 128 of chroma. At 320x240 there are 300
  // macroblocks, which makes 339968 bytes.
  constexpr size_t kMacroblock = 1024, kHeader = 32768;
  const size_t macroblocks = size_t{(own->cfg.g_w + 15) / 16} * ((own->cfg.g_h + 15) / 16);
  const size_t size = macroblocks * kMacroblock + kHeader;
  // The buffer never shrinks. When it grows the old one is freed, and packets listed earlier lose
  // their data.
  if (size <= own->output_size) return true;
  own->output.reset(new (std::nothrow) uint8_t[size]);
  // After a failure the size is zero, so the next call tries again and doesn't take the missing
  // buffer for a large enough one.
  own->output_size = own->output ? size : 0;
  return own->output != nullptr;
}

vid_codec_err_t vp8e_init_instance(vid_codec_ctx_t* ctx, const vid_codec_enc_mr_cfg_t* /*mr_cfg*/) {
  vp8_rtcd();
  vp8_encoder_rtcd();
  // A context that has its instance already is left as it is.
  if (ctx->priv) return VID_CODEC_OK;
  auto* const own = new (std::nothrow) vp8e_instance;
  if (!own) return VID_CODEC_MEM_ERROR;
  // Attached before anything is checked, so that a refusal has a place for its text and the
  // instance can still be destroyed through the context.
  ctx->priv = own;
  own->init_flags = ctx->init_flags;
  own->cfg = *ctx->config.enc;
  // From here the context shows the instance's copy, so the caller's structure may go away and
  // later changes are seen through the context.
  ctx->config.enc = &own->cfg;

  // Not final: cq_level may still lie outside the quantisers until a frame is to be coded.
  const char* const wrong = vp8e_validate_config(own->cfg, own->extra_cfg, false);
  if (wrong) return Refuse(own, wrong);
  if (!AllocateOutput(own)) return VID_CODEC_MEM_ERROR;
  const bool frame_id_mode = (own->init_flags & VID_CODEC_FRAME_ID_MODE) != 0;
  own->cpi = vp8_create_compressor(vp8e_fill_config(own->cfg, own->extra_cfg, frame_id_mode),
                                   own->init_flags);
  return own->cpi ? VID_CODEC_OK : VID_CODEC_MEM_ERROR;
}

vid_codec_err_t vp8e_destroy_instance(vid_codec_priv_t* priv) {
  // Deletes through the derived type, so its destructor runs and removes the compressor.
  delete Own(priv);
  return VID_CODEC_OK;
}

// Expects own->cfg and own->extra_cfg to hold checked settings already. The output buffer grows
// before the compressor hears of the new size, and after a failure EncodePicture turns pictures
// away while `configured` is false.
vid_codec_err_t ApplySettings(vp8e_instance* own, vid_codec_extra_t* extra) {
  if (!AllocateOutput(own)) {
    own->cpi->configured = false;  // its buffers are of the old size
    return VID_CODEC_MEM_ERROR;
  }
  const vid_codec_err_t result = vp8_change_config(
      own->cpi, vp8e_fill_config(own->cfg, own->extra_cfg, own->IsFrameIdMode()), extra);
  return result == VID_CODEC_OK ? VID_CODEC_OK : Fail(own, result);
}

vid_codec_err_t vp8e_apply_config(vid_codec_priv_t* priv, const vid_codec_enc_cfg_t* cfg,
                                  vid_codec_extra_t* extra) {
  vp8e_instance* const own = Own(priv);
  const bool resized = cfg->g_w != own->cfg.g_w || cfg->g_h != own->cfg.g_h;
  // The validator would refuse these values as well; asking here first gives the caller a more
  // telling text.
  if (resized && (cfg->g_lag_in_frames > 1 || cfg->g_pass != 0)) {
    return Refuse(own, "Cannot change width or height after initialization");
  }
  if (cfg->g_lag_in_frames > own->cfg.g_lag_in_frames) {
    return Refuse(own, "Cannot increase lag_in_frames");
  }
  const char* const wrong = vp8e_validate_config(*cfg, own->extra_cfg, false);
  if (wrong) return Refuse(own, wrong);
  // Stored only after the checks, so a refused configuration leaves the old one in force.
  own->cfg = *cfg;
  return ApplySettings(own, extra);
}

const char* vp8e_validate_image(const vp8e_instance* own, const vid_image_t& img) {
  switch (img.fmt) {
    case VID_IMG_FMT_I420:
    case VID_IMG_FMT_CODEC_I420:
    case VID_IMG_FMT_YV12:
    case VID_IMG_FMT_CODEC_YV12:
      break;
    default:
      return "Invalid image format. Only YV12 and I420 images are supported";
  }
  // A change of size has to come through vp8e_apply_config first, which also makes the output
  // buffer large enough.
  return img.d_w == own->cfg.g_w && img.d_h == own->cfg.g_h
             ? nullptr
             : "Image size must match encoder init configuration size";
}

// Which references the frame uses and renews.
void ApplyFrameFlags(vp8_comp* cpi, uint32_t flags) {
  constexpr uint32_t kPredict =
      VP8_EFLAG_NO_PREDICT_LAST | VP8_EFLAG_NO_PREDICT_GOLDEN | VP8_EFLAG_NO_PREDICT_ALTREF;
  constexpr uint32_t kUpdate = VP8_EFLAG_NO_UPDATE_LAST | VP8_EFLAG_FORCE_GOLDEN |
                               VP8_EFLAG_NO_UPDATE_GOLDEN | VP8_EFLAG_NO_UPDATE_ALTREF |
                               VP8_EFLAG_FORCE_ALTREF;
  // Starts from all three references and takes out those the caller excludes: with only the LAST
  // flag given, GOLDEN and ALTREF remain.
  const auto without = [flags](uint32_t last, uint32_t golden, uint32_t alt_ref) {
    return (flags & last ? 0 : VP8_LAST_FLAG) | (flags & golden ? 0 : VP8_GOLDEN_FLAG) |
           (flags & alt_ref ? 0 : VP8_ALTREF_FLAG);
  };
  // With no such flag there is no call, and the compressor's own choice stands.
  if (flags & kPredict) {
    vp8_use_as_reference(cpi, without(VP8_EFLAG_NO_PREDICT_LAST, VP8_EFLAG_NO_PREDICT_GOLDEN,
                                      VP8_EFLAG_NO_PREDICT_ALTREF));
  }
  // The FORCE flags add nothing to the mask; they only bring about the call.
  // VP8_EFLAG_FORCE_GOLDEN alone therefore asks for all three to be renewed, and renewing GOLDEN
  // alone takes the NO_UPDATE flags of the other two as well.
  if (flags & kUpdate) {
    vp8_update_reference(cpi, without(VP8_EFLAG_NO_UPDATE_LAST, VP8_EFLAG_NO_UPDATE_GOLDEN,
                                      VP8_EFLAG_NO_UPDATE_ALTREF));
  }
  if (flags & VP8_EFLAG_NO_UPDATE_ENTROPY) vp8_update_entropy(cpi, false);
}

// In the frame-id mode LAST is the only reference, and no frame leans on another's probabilities.
uint32_t FrameIdModeFlags(const vp8_comp* cpi, uint32_t flags) {
  // Of the caller's wishes only a forced key frame survives.
  flags &= VP8_EFLAG_FORCE_KEY;
  flags |= VP8_EFLAG_NO_PREDICT_GOLDEN | VP8_EFLAG_NO_PREDICT_ALTREF | VP8_EFLAG_NO_UPDATE_GOLDEN |
           VP8_EFLAG_NO_UPDATE_ALTREF | VP8_EFLAG_NO_UPDATE_ENTROPY;
  // With GOLDEN and ALTREF already excluded, such a frame renews no reference at all.
  if (cpi->common.non_reference) flags |= VP8_EFLAG_NO_UPDATE_LAST;
  return flags;
}

bool FixedKeyFrameIsDue(vp8e_instance* own) {
  // Equal distances ask for key frames at a fixed interval. vp8e_fill_config leaves auto_key off
  // in this case unless the frame-id mode is on.
  if (own->cfg.kf_mode != 1 || own->cfg.kf_min_dist != own->cfg.kf_max_dist) return false;
  // Counts first, then compares. With a distance of 30, calls 1 to 30 pass and call 31 forces a
  // key frame; restarting at 1 counts that frame, so the next is call 61. A distance of zero
  // forces one on each call.
  if (++own->frames_since_fixed_key <= own->cfg.kf_max_dist) return false;
  own->frames_since_fixed_key = 1;
  return true;
}

void DenoiseSmallPicture(vp8_comp* cpi, const vid_image_t& img) {
  // 320x180 is 57600 and is still denoised; 176x144 is 25344 and gets the stronger setting. The
  // configured sizes, at most 16383 a side, keep the product within 32 bits.
  const uint32_t area = img.d_w * img.d_h;
  if (area > kDenoisedArea) return;
  if (area > kStronglyDenoisedArea) {
    vp8_denoise3d_set_strength(cpi->denoise3d, 12, 0, 8, 0);
  } else {
    vp8_denoise3d_set_strength(cpi->denoise3d, 17, 0, 12, 0);
  }
  for (int plane = 0; plane < 3; ++plane) {
    // Source and destination are the same planes: the caller's own pixels are changed, although
    // the image is passed as const.
    vp8_denoise3d_process(cpi->denoise3d, plane, img.planes[plane], img.planes[plane],
                          img.stride[plane], img.stride[plane]);
  }
}

void AddPackets(vp8e_instance* own, const vp8_compressed_frame& frame) {
  const vp8_comp& cpi = *own->cpi;
  const int64_t num = own->cfg.g_timebase.num, den = own->cfg.g_timebase.den;
  // Half a unit of the caller's time base, less one, undoes the truncation in EncodePicture. With
  // a time base of 1/30, time 1 became 333333 ticks; times 30 that is 9999990, which would come
  // back as 0 without the rounding and comes back as 1 with it.
  const int64_t round = kTicksPerSecond * num / 2 - 1;
  const auto to_caller = [&](int64_t ticks) {
    return (ticks * den + round) / num / kTicksPerSecond;
  };

  vid_codec_out_packet_t packet = {};
  packet.kind = VID_CODEC_CX_FRAME_PKT;
  packet.frame.pts = to_caller(frame.start);
  packet.frame.duration = static_cast<uint32_t>(to_caller(frame.end - frame.start));
  // The compressor's own flags go into the upper half, so they don't mix with the VID_FRAME_ bits
  // set below.
  packet.frame.flags = frame.flags << 16;
  if (frame.flags & 1) packet.frame.flags |= VID_FRAME_IS_KEY;
  if (cpi.droppable) packet.frame.flags |= VID_FRAME_IS_DROPPABLE;
  packet.frame.buf = own->output.get();
  packet.frame.sz = frame.size;
  // Says that the packet holds the whole frame.
  packet.frame.partition_id = -1;
  if (own->init_flags & VID_CODEC_USE_OUTPUT_PARTITION) {
    // The first partition comes on top of the token partitions, hence `<=` in the loop. With a
    // log2 of 2 there are five packets, 0 to 4, and all but the last are marked as fragments.
    const int last = 1 << cpi.common.log2_token_partitions;
    uint8_t* position = own->output.get();
    for (int i = 0; i <= last; ++i) {
      vid_codec_out_packet_t part = packet;
      part.frame.buf = position;
      part.frame.sz = cpi.partition_sizes[i];
      part.frame.partition_id = i;
      if (i < last) part.frame.flags |= VID_FRAME_IS_FRAGMENT;
      // The partitions lie back to back in the output buffer, so the sizes alone give their
      // places.
      position += part.frame.sz;
      vid_codec_pkt_list_add(&own->packets, &part);
    }
  } else {
    vid_codec_pkt_list_add(&own->packets, &packet);
  }

  if (own->init_flags & VID_CODEC_USE_PSNR) {
    vid_codec_out_packet_t psnr = {};
    psnr.kind = VID_CODEC_PSNR_PKT;
    std::copy_n(frame.psnr.samples, 4, psnr.psnr.samples);
    std::copy_n(frame.psnr.squared_error, 4, psnr.psnr.squared_error);
    std::copy_n(frame.psnr.psnr, 4, psnr.psnr.psnr);
    vid_codec_pkt_list_add(&own->packets, &psnr);
  }
}

vid_codec_err_t EncodePicture(vp8e_instance* own, const vid_image_t& img, int64_t pts,
                              uint32_t duration, uint32_t flags) {
  vp8_comp* const cpi = own->cpi;
  // Multiplies before dividing to keep the fraction, then truncates; AddPackets allows for that on
  // the way back.
  const auto to_ticks = [own](int64_t time) {
    return time * kTicksPerSecond * own->cfg.g_timebase.num / own->cfg.g_timebase.den;
  };
  if (!cpi->configured) return VID_CODEC_MEM_ERROR;
  // The denoiser writes into the picture itself, so one that is handed in again would be filtered
  // twice.
  if (!cpi->codes_again) DenoiseSmallPicture(cpi, img);
  const yv12_buffer_config source = vp8_image_to_frame_buffer(img);
  // The other flags of the caller have been dealt with in ApplyFrameFlags. Clearing the stored
  // ones before coding makes them count once, even if this picture fails.
  const uint32_t frame_flags = own->next_frame_flags | (flags & VP8_EFLAG_FORCE_KEY);
  own->next_frame_flags = 0;
  // The end is converted from pts + duration, not added up from two rounded parts, so frames in a
  // row meet without a gap. At 1/30, time 2 with duration 1 ends at 1000000, where the next
  // begins, and not at 999999.
  if (vp8_receive_raw_frame(cpi, frame_flags, &source, to_ticks(pts), to_ticks(pts + duration)) !=
      0) {
    return Fail(own, VID_CODEC_ERROR);
  }
  vp8_compressed_frame frame;
  const int result =
      vp8_get_compressed_data(cpi, &frame, own->output.get(), own->output.get() + own->output_size,
                              (own->init_flags & VID_CODEC_USE_PSNR) != 0);
  // A positive result is an error code of the interface and is passed on as such.
  if (result > 0) return Fail(own, static_cast<vid_codec_err_t>(result));
  // A frame without data gives no packet but still counts as success, so callers must be ready for
  // an empty list.
  if (frame.size > 0) AddPackets(own, frame);
  return VID_CODEC_OK;
}

// There is no deadline: the speed is a setting.
vid_codec_err_t vp8e_encode_frame(vid_codec_priv_t* priv, const vid_image_t* img, int64_t pts,
                                  uint32_t duration, uint32_t flags, uint32_t /*deadline*/,
                                  vid_codec_extra_t* extra) {
  vp8e_instance* const own = Own(priv);
  vp8_comp* const cpi = own->cpi;
  const bool frame_id_mode = own->IsFrameIdMode();
  // Emptied before anything can fail, so a refused call doesn't show the packets of the one
  // before.
  own->packets = {0, kPackets, own->packet_room};
  // `extra` is dereferenced, so in this mode it must not be null. A call without a picture passes
  // an area of zero.
  if (frame_id_mode) vp8_read_extra(cpi, *extra, img ? int64_t{img->d_w} * img->d_h : 0);
  // A target of zero pauses the encoder: no frame is coded, and nothing is written back to
  // `extra`.
  if (own->cfg.rc_target_kbps == 0) return VID_CODEC_OK;

  const char* wrong = img ? vp8e_validate_image(own, *img) : nullptr;
  // Now final, so a cq_level outside the quantisers is caught here. An image error found above
  // takes precedence.
  if (!wrong) wrong = vp8e_validate_config(own->cfg, own->extra_cfg, true);
  constexpr uint32_t kGolden = VP8_EFLAG_FORCE_GOLDEN | VP8_EFLAG_NO_UPDATE_GOLDEN;
  constexpr uint32_t kAltRef = VP8_EFLAG_FORCE_ALTREF | VP8_EFLAG_NO_UPDATE_ALTREF;
  // Forcing and forbidding the same reference contradict each other. This looks at the caller's
  // own flags, before the frame-id mode replaces them.
  if ((flags & kGolden) == kGolden || (flags & kAltRef) == kAltRef) {
    return Refuse(own, "Conflicting flags.");
  }
  if (frame_id_mode) flags = FrameIdModeFlags(cpi, flags);
  ApplyFrameFlags(cpi, flags);
  // Added after ApplyFrameFlags, which has no use for it; EncodePicture picks it out of the flags.
  if (FixedKeyFrameIsDue(own)) flags |= VP8_EFLAG_FORCE_KEY;

  vid_codec_err_t result = VID_CODEC_OK;
  if (wrong) {
    result = Refuse(own, wrong);
  } else if (img) {
    result = EncodePicture(own, *img, pts, duration, flags);
    // Leaves before anything is written to `extra`. After other errors, a refusal included, the
    // frame-id mode still reports and adapts.
    if (result == VID_CODEC_CORRUPT_FRAME) return result;
  }
  if (frame_id_mode) {
    vp8_write_extra(cpi, extra);
    vp8_adapt_to_network(cpi, extra, img ? static_cast<int>(img->d_w) : 0);
  }
  return result;
}

const vid_codec_out_packet_t* vp8e_next_packet(vid_codec_priv_t* priv, vid_codec_iter_t* iter) {
  const vid_codec_pkt_list_t& packets = Own(priv)->packets;
  const auto* next = static_cast<const vid_codec_out_packet_t*>(*iter);
  // The iterator holds the packet returned last, and null means the start. At the end it isn't
  // moved, so further calls go on returning null; an empty list does so at once.
  next = next ? next + 1 : packets.packets;
  if (next == packets.packets + packets.count) return nullptr;
  *iter = next;
  return next;
}

vid_image_t* vp8e_preview_frame(vid_codec_priv_t* priv) {
  vp8e_instance* const own = Own(priv);
  // Unless post-processing was switched on by the control, default flags are passed.
  const vp8_ppflags flags = own->preview_flags.post_proc_flag ? own->preview_flags : vp8_ppflags();
  yv12_buffer_config frame;
  if (vp8_get_preview_raw_frame(own->cpi, &frame, flags) != 0) return nullptr;
  vid_image_t& img = own->preview;
  // Filled anew on each call, so an image returned earlier changes with it. The planes are the
  // frame's own buffers and not copies.
  img = vid_image_t();
  img.fmt = VID_IMG_FMT_I420;
  img.w = img.d_w = static_cast<uint32_t>(frame.y_width);
  img.h = img.d_h = static_cast<uint32_t>(frame.y_height);
  img.bit_depth = 8;
  img.x_chroma_shift = img.y_chroma_shift = 1;
  img.planes[VID_PLANE_Y] = frame.y_buffer;
  img.planes[VID_PLANE_U] = frame.u_buffer;
  img.planes[VID_PLANE_V] = frame.v_buffer;
  img.stride[VID_PLANE_Y] = frame.y_stride;
  img.stride[VID_PLANE_U] = img.stride[VID_PLANE_V] = frame.uv_stride;
  // Eight bits of luma and, with both chroma planes at a quarter of the size, four of chroma for
  // each pixel.
  img.bps = 12;
  return &img;
}

// One zeroed entry for each macroblock, after their count.
vid_codec_err_t vp8e_alloc_shared_mr_info(const vid_codec_enc_cfg_t* cfg, void** memory) {
  // Sides are rounded up to whole macroblocks: 320x180 has 20 x 12, so 241 entries are allocated.
  const size_t macroblocks = size_t{(cfg->g_w + 15) / 16} * ((cfg->g_h + 15) / 16);
  *memory = vid_calloc(macroblocks + 1, sizeof(vp8_mode_info));
  return *memory ? VID_CODEC_OK : VID_CODEC_MEM_ERROR;
}

// The compressor's functions answer zero for success; whatever else they return becomes an invalid
// parameter.
vid_codec_err_t Result(int result) { return result == 0 ? VID_CODEC_OK : VID_CODEC_INVALID_PARAM; }

vid_codec_err_t SetReference(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const reference = static_cast<const vid_ref_frame_t*>(argument.pointer);
  if (!reference) return VID_CODEC_INVALID_PARAM;
  const yv12_buffer_config frame = vp8_image_to_frame_buffer(reference->img);
  return Result(vp8_set_reference(Own(priv)->cpi, reference->frame_type, &frame));
}

vid_codec_err_t CopyReference(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const reference = static_cast<const vid_ref_frame_t*>(argument.pointer);
  if (!reference) return VID_CODEC_INVALID_PARAM;
  // Not const, unlike in SetReference: here the pixels go from the compressor to the caller's
  // image.
  yv12_buffer_config frame = vp8_image_to_frame_buffer(reference->img);
  return Result(vp8_get_reference(Own(priv)->cpi, reference->frame_type, &frame));
}

vid_codec_err_t SetPostproc(vid_codec_priv_t* priv, vid_codec_argument argument) {
  if (!argument.pointer) return VID_CODEC_INVALID_PARAM;
  // Copied, so the caller's structure need not last. It affects the preview and not the coded
  // stream.
  Own(priv)->preview_flags = *static_cast<const vp8_ppflags*>(argument.pointer);
  return VID_CODEC_OK;
}

vid_codec_err_t UpdateEntropy(vid_codec_priv_t* priv, vid_codec_argument argument) {
  return Result(vp8_update_entropy(Own(priv)->cpi, argument.number != 0));
}

vid_codec_err_t UpdateReference(vid_codec_priv_t* priv, vid_codec_argument argument) {
  return Result(vp8_update_reference(Own(priv)->cpi, argument.number));
}

vid_codec_err_t UseReference(vid_codec_priv_t* priv, vid_codec_argument argument) {
  return Result(vp8_use_as_reference(Own(priv)->cpi, argument.number));
}

vid_codec_err_t SetRoiMap(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const roi = static_cast<const vp8_roi_map*>(argument.pointer);
  if (!roi) return VID_CODEC_INVALID_PARAM;
  return Result(vp8_set_roimap(Own(priv)->cpi, roi->map, static_cast<int>(roi->rows),
                               static_cast<int>(roi->columns), roi->quantiser_deltas,
                               roi->filter_deltas, roi->static_thresholds));
}

vid_codec_err_t SetActiveMap(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const active = static_cast<const vp8_active_map_t*>(argument.pointer);
  if (!active) return VID_CODEC_INVALID_PARAM;
  return Result(vp8_set_active_map(Own(priv)->cpi, active->map, static_cast<int>(active->rows),
                                   static_cast<int>(active->columns)));
}

vid_codec_err_t SetScaleMode(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const mode = static_cast<const vp8_scaling_mode*>(argument.pointer);
  vp8e_instance* const own = Own(priv);
  // The null test comes first, so a missing mode never reaches the compressor.
  if (!mode || vp8_set_internal_size(own->cpi, mode->horizontal, mode->vertical) != 0) {
    return VID_CODEC_INVALID_PARAM;
  }
  // Frames of another size can't build on the present references, so the next one has to be a key
  // frame. The configured size stays, and pictures go on arriving in it.
  own->next_frame_flags |= VP8_EFLAG_FORCE_KEY;
  return ApplySettings(own, nullptr);
}

vid_codec_err_t GetQuantizer(vid_codec_priv_t* priv, vid_codec_argument argument) {
  if (!argument.pointer) return VID_CODEC_INVALID_PARAM;
  *static_cast<int*>(argument.pointer) = vp8_get_quantizer(Own(priv)->cpi);
  return VID_CODEC_OK;
}

// Like GetQuantizer, but converted to the caller's 64 steps, the scale of rc_min_quantizer and
// rc_max_quantizer.
vid_codec_err_t GetQuantizer64(vid_codec_priv_t* priv, vid_codec_argument argument) {
  if (!argument.pointer) return VID_CODEC_INVALID_PARAM;
  *static_cast<int*>(argument.pointer) = vp8_quantizer_to_qindex(vp8_get_quantizer(Own(priv)->cpi));
  return VID_CODEC_OK;
}

// A setting that fails the checks changes nothing.
template <auto member>
vid_codec_err_t Set(vid_codec_priv_t* priv, vid_codec_argument argument) {
  vp8e_instance* const own = Own(priv);
  // Works on a copy, so the stored settings stay whole if the validator objects.
  vp8e_extra_cfg extra_cfg = own->extra_cfg;
  // The cast goes to the member's own type, since cpu_used is signed and the others are not.
  extra_cfg.*member =
      static_cast<std::remove_reference_t<decltype(extra_cfg.*member)>>(argument.number);
  const char* const wrong = vp8e_validate_config(own->cfg, extra_cfg, false);
  if (wrong) return Refuse(own, wrong);
  own->extra_cfg = extra_cfg;
  return ApplySettings(own, nullptr);
}

// The entry with -1 ends the table, so new controls go before it. Each Set entry is an
// instantiation of its own, with the field fixed at compile time.
constexpr vid_codec_ctrl_fn_map_t kControls[] = {
    {VP8E_SET_REFERENCE, SetReference},
    {VP8E_COPY_REFERENCE, CopyReference},
    {VP8E_SET_POSTPROC, SetPostproc},
    {VP8E_UPDATE_ENTROPY, UpdateEntropy},
    {VP8E_UPDATE_REFERENCE, UpdateReference},
    {VP8E_USE_REFERENCE, UseReference},
    {VP8E_SET_ROI_MAP, SetRoiMap},
    {VP8E_SET_ACTIVE_MAP, SetActiveMap},
    {VP8E_SET_SCALE_MODE, SetScaleMode},
    {VP8E_SET_CPU_USED, Set<&vp8e_extra_cfg::cpu_used>},
    {VP8E_SET_AUTO_ALT_REF, Set<&vp8e_extra_cfg::enable_auto_alt_ref>},
    {VP8E_SET_NOISE_SENSITIVITY, Set<&vp8e_extra_cfg::noise_sensitivity>},
    {VP8E_SET_SHARPNESS, Set<&vp8e_extra_cfg::Sharpness>},
    {VP8E_SET_STATIC_THRESHOLD, Set<&vp8e_extra_cfg::static_threshold>},
    {VP8E_SET_TOKEN_PARTITIONS, Set<&vp8e_extra_cfg::token_partitions>},
    {VP8E_GET_LAST_QUANTIZER, GetQuantizer},
    {VP8E_GET_LAST_QUANTIZER_64, GetQuantizer64},
    {VP8E_SET_ARNR_MAX_FRAMES, Set<&vp8e_extra_cfg::arnr_max_frames>},
    {VP8E_SET_ARNR_STRENGTH, Set<&vp8e_extra_cfg::arnr_strength>},
    {VP8E_SET_ARNR_TYPE, Set<&vp8e_extra_cfg::arnr_type>},
    {VP8E_SET_TUNING, Set<&vp8e_extra_cfg::tuning_mode>},
    {VP8E_SET_CQ_LEVEL, Set<&vp8e_extra_cfg::cq_level>},
    {VP8E_SET_MAX_INTRA_BITRATE_PCT, Set<&vp8e_extra_cfg::max_intra_bitrate_pct>},
    {-1, nullptr},
};

}  // namespace

// Null for a context without an instance, and also for one whose setup failed before the
// compressor was made.
vp8_comp* vp8_encoder_of(const vid_codec_ctx_t* ctx) {
  return ctx->priv ? Own(ctx->priv)->cpi : nullptr;
}

int64_t vp8e_time_ms() { return TickTime::NowMs(); }

const vid_codec_iface_t* vid_codec_vp8_cx() {
  // Built on the first call and not at program start, so the copy of kVp8DefaultConfig is taken
  // when it is needed.
  static const vid_codec_enc_cfg_map_t kDefaults[] = {{0, kVp8DefaultConfig}};
  // The entries are matched by position, so their order must follow the declaration of
  // vid_codec_iface_t.
  static const vid_codec_iface_t kInterface = {
      "VP8 encoder",
      VID_CODEC_INTERNAL_ABI_VERSION,
      VID_CODEC_CAP_ENCODER | VID_CODEC_CAP_PSNR | VID_CODEC_CAP_OUTPUT_PARTITION,
      vp8e_init_instance,
      vp8e_destroy_instance,
      kControls,
      {},
      {1, kDefaults, vp8e_encode_frame, vp8e_next_packet, vp8e_apply_config, vp8e_preview_frame,
       vp8e_alloc_shared_mr_info}};
  return &kInterface;
}

}  // namespace OrvanRTC
