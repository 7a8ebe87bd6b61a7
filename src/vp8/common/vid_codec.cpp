/*
 * Carries calls on a caller-owned context to the codec's interface record, after checking
 * arguments, state and capabilities. Init stores the record in the context and lets the codec make
 * its private state; with both pointers set the context is usable, until destroy clears them.
 * Input goes in by the decode or encode call, and pictures or packets are then fetched with an
 * iterator.
 */
#include "vp8/common/vid_codec.h"

#include <cstdio>

namespace OrvanRTC {
namespace {

// Accepts a null context, so callers can report a missing one through the same path.
vid_codec_err_t Answer(vid_codec_ctx_t* ctx, vid_codec_err_t result) {
  if (ctx) ctx->err = result;
  return result;
}

// `needed` pairs an init flag with the capability that it asks for.
struct Need {
  uint32_t flag, capability;
};

template <size_t count>
vid_codec_err_t Check(const vid_codec_ctx_t* ctx, const vid_codec_iface_t* iface, uint32_t kind,
                      uint32_t flags, int version, const Need (&needed)[count]) {
  if (version != VID_CODEC_ABI_VERSION) return VID_CODEC_ABI_MISMATCH;
  if (!ctx || !iface) return VID_CODEC_INVALID_PARAM;
  // Compared before caps is read, since a record of another version may be laid out differently.
  if (iface->abi_version != VID_CODEC_INTERNAL_ABI_VERSION) return VID_CODEC_ABI_MISMATCH;
  if (!(iface->caps & kind)) return VID_CODEC_INCAPABLE;
  // The same bit differs by direction: 0x10000 asks a decoder for post-processing but an encoder
  // for PSNR. So each init passes its own pairs; flags outside them are not checked.
  for (const Need& need : needed) {
    if ((flags & need.flag) && !(iface->caps & need.capability)) return VID_CODEC_INCAPABLE;
  }
  return VID_CODEC_OK;
}

vid_codec_err_t Start(vid_codec_ctx_t* ctx, const vid_codec_iface_t* iface, const void* cfg,
                      uint32_t flags) {
  ctx->iface = iface;
  ctx->name = iface->name;
  // Null until the codec sets it: if init fails before that, vid_codec_destroy does not call the
  // codec's destroy.
  ctx->priv = nullptr;
  ctx->err_detail = nullptr;
  ctx->init_flags = flags;
  ctx->config.raw = cfg;
  const vid_codec_err_t result = iface->init(ctx, nullptr);
  if (result != VID_CODEC_OK) {
    // The text is reached through the private state, which is given up below, so it is copied
    // first, cut to 79 characters. vid_codec_destroy leaves err_detail alone, and it keeps
    // pointing at the copy.
    if (ctx->priv && ctx->priv->err_detail) {
      std::snprintf(ctx->init_error, sizeof(ctx->init_error), "%s", ctx->priv->err_detail);
      ctx->err_detail = ctx->init_error;
    }
    vid_codec_destroy(ctx);
  }
  // Puts the result of init back into err, which vid_codec_destroy has overwritten after a
  // failure.
  return Answer(ctx, result);
}

bool IsInitialised(const vid_codec_ctx_t* ctx) { return ctx->iface && ctx->priv; }

}  // namespace

vid_codec_err_t vid_codec_dec_init(vid_codec_ctx_t* ctx, const vid_codec_iface_t* iface,
                                   const vid_codec_dec_cfg_t* cfg, uint32_t flags, int version) {
  const vid_codec_err_t result =
      Check(ctx, iface, VID_CODEC_CAP_DECODER, flags, version,
            {{VID_CODEC_USE_POSTPROC, VID_CODEC_CAP_POSTPROC},
             {VID_CODEC_USE_ERROR_CONCEALMENT, VID_CODEC_CAP_ERROR_CONCEALMENT},
             {VID_CODEC_USE_INPUT_FRAGMENTS, VID_CODEC_CAP_INPUT_FRAGMENTS}});
  // A refused init changes nothing in the context but err.
  if (result != VID_CODEC_OK) return Answer(ctx, result);
  *ctx = vid_codec_ctx_t();
  return Start(ctx, iface, cfg, flags);
}

vid_codec_err_t vid_codec_enc_init(vid_codec_ctx_t* ctx, const vid_codec_iface_t* iface,
                                   const vid_codec_enc_cfg_t* cfg, uint32_t flags, int version) {
  vid_codec_err_t result =
      Check(ctx, iface, VID_CODEC_CAP_ENCODER, flags, version,
            {{VID_CODEC_USE_PSNR, VID_CODEC_CAP_PSNR},
             {VID_CODEC_USE_OUTPUT_PARTITION, VID_CODEC_CAP_OUTPUT_PARTITION}});
  if (result == VID_CODEC_OK && !cfg) result = VID_CODEC_INVALID_PARAM;
  if (result != VID_CODEC_OK) return Answer(ctx, result);
  return Start(ctx, iface, cfg, flags);
}

// The context itself stays with the caller. A second call finds no private state and returns
// VID_CODEC_ERROR.
vid_codec_err_t vid_codec_destroy(vid_codec_ctx_t* ctx) {
  if (!ctx) return VID_CODEC_INVALID_PARAM;
  if (!IsInitialised(ctx)) {
    ctx->iface = nullptr;
    return Answer(ctx, VID_CODEC_ERROR);
  }
  ctx->iface->destroy(ctx->priv);
  ctx->iface = nullptr;
  ctx->name = nullptr;
  ctx->priv = nullptr;
  return Answer(ctx, VID_CODEC_OK);
}

vid_codec_err_t vid_codec_control(vid_codec_ctx_t* ctx, int id, vid_codec_argument argument) {
  if (!ctx || id == 0) return Answer(ctx, VID_CODEC_INVALID_PARAM);
  if (!IsInitialised(ctx) || !ctx->iface->ctrl_maps) return Answer(ctx, VID_CODEC_ERROR);
  for (const vid_codec_ctrl_fn_map_t* entry = ctx->iface->ctrl_maps; entry->function; ++entry) {
    // An entry with id 0 takes whatever control reaches it, so entries for particular ids must
    // stand before it.
    if (entry->id == 0 || entry->id == id) {
      return Answer(ctx, entry->function(ctx->priv, argument));
    }
  }
  return Answer(ctx, VID_CODEC_ERROR);
}

vid_codec_err_t vid_codec_decode(vid_codec_ctx_t* ctx, const uint8_t* data, size_t size,
                                 void* user_priv, int64_t deadline) {
  // Data and size must be both present or both absent: null with size 0 goes on to the codec, null
  // with size 5 is refused.
  if (!ctx || (data == nullptr) != (size == 0)) return Answer(ctx, VID_CODEC_INVALID_PARAM);
  if (!IsInitialised(ctx)) return Answer(ctx, VID_CODEC_ERROR);
  if (!ctx->iface->dec.decode) return Answer(ctx, VID_CODEC_INCAPABLE);
  return Answer(ctx,
                ctx->iface->dec.decode(ctx->priv, data, size, user_priv, deadline, &ctx->extra));
}

vid_image_t* vid_codec_get_frame(vid_codec_ctx_t* ctx, vid_codec_iter_t* iter) {
  // Null is the answer both for a refused call and for whatever the codec returns as null; err is
  // not touched.
  if (!ctx || !iter || !IsInitialised(ctx) || !ctx->iface->dec.get_frame) return nullptr;
  return ctx->iface->dec.get_frame(ctx->priv, iter);
}

vid_codec_err_t vid_codec_encode(vid_codec_ctx_t* ctx, const vid_image_t* img, int64_t pts,
                                 uint32_t duration, uint32_t flags, uint32_t deadline) {
  if (!ctx || (img && duration == 0)) return Answer(ctx, VID_CODEC_INVALID_PARAM);
  if (!IsInitialised(ctx)) return Answer(ctx, VID_CODEC_ERROR);
  if (!(ctx->iface->caps & VID_CODEC_CAP_ENCODER)) return Answer(ctx, VID_CODEC_INCAPABLE);

  // The smallest picture of a stack stands last and is coded first.
  vid_codec_err_t result = VID_CODEC_OK;
  // With 3 encoders i runs 2, 1, 0, pairing ctx[i] with img[i], so both must be arrays of that
  // length. The first failure ends the loop, and the result goes into the first context only. A
  // null img is passed on as null.
  for (uint32_t i = ctx->priv->encoders; i-- > 0 && result == VID_CODEC_OK;) {
    result = ctx[i].iface->enc.encode(ctx[i].priv, img ? img + i : nullptr, pts, duration, flags,
                                      deadline, &ctx[i].extra);
  }
  return Answer(ctx, result);
}

const vid_codec_out_packet_t* vid_codec_get_cx_data(vid_codec_ctx_t* ctx, vid_codec_iter_t* iter) {
  if (!ctx) return nullptr;
  if (!iter) {
    ctx->err = VID_CODEC_INVALID_PARAM;
  } else if (!IsInitialised(ctx)) {
    ctx->err = VID_CODEC_ERROR;
  } else if (!(ctx->iface->caps & VID_CODEC_CAP_ENCODER)) {
    ctx->err = VID_CODEC_INCAPABLE;
  } else {
    // Leaves err as it was, so a null from here does not by itself mean an error.
    return ctx->iface->enc.get_cx_data(ctx->priv, iter);
  }
  return nullptr;
}

vid_codec_err_t vid_codec_enc_config_default(const vid_codec_iface_t* iface,
                                             vid_codec_enc_cfg_t* cfg, uint32_t usage) {
  if (!iface || !cfg) return VID_CODEC_INVALID_PARAM;
  if (!(iface->caps & VID_CODEC_CAP_ENCODER)) return VID_CODEC_INCAPABLE;
  for (int i = 0; i < iface->enc.cfg_map_count; ++i) {
    if (iface->enc.cfg_maps[i].usage != usage) continue;
    *cfg = iface->enc.cfg_maps[i].cfg;
    // Set after the copy, which overwrites the whole record. When no entry matches, cfg stays
    // unchanged.
    cfg->g_usage_mode = usage;
    return VID_CODEC_OK;
  }
  return VID_CODEC_INVALID_PARAM;
}

vid_codec_err_t vid_codec_enc_config_set(vid_codec_ctx_t* ctx, const vid_codec_enc_cfg_t* cfg) {
  // An uninitialised context counts as a bad parameter here, not as VID_CODEC_ERROR as in encode.
  if (!ctx || !IsInitialised(ctx) || !cfg) return Answer(ctx, VID_CODEC_INVALID_PARAM);
  if (!(ctx->iface->caps & VID_CODEC_CAP_ENCODER)) return Answer(ctx, VID_CODEC_INCAPABLE);
  return Answer(ctx, ctx->iface->enc.cfg_set(ctx->priv, cfg, &ctx->extra));
}

int vid_codec_pkt_list_add(vid_codec_pkt_list_t* list, const vid_codec_out_packet_t* pkt) {
  if (list->count >= list->capacity) return 1;
  // Copies the record but not the bytes behind frame.buf, which must stay valid while the packet
  // is in use.
  list->packets[list->count++] = *pkt;
  return 0;
}

}  // namespace OrvanRTC
