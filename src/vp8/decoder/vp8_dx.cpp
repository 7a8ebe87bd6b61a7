/*
 * Puts the VP8 decoder behind the table of functions that vid_codec_vp8_dx returns. Init makes a
 * context without a decoder; the decoder itself is made by DecodeFragments when the first usable
 * key frame arrives, so controls that need it are refused until then. Decode gathers the data of a
 * frame, peeks at its header, prepares buffers of its size and then runs the decoder. GetFrame
 * afterwards describes the picture in an image that the context owns. Settings such as the
 * decryptor and postprocessing rest in the context, so they may be given before there is a
 * decoder.
 */
#include "vp8/decoder/vp8_dx.h"

#include <new>

#include "vp8/decoder/vp8_decoder.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// What ctx->priv points to from Init until Destroy.
struct Vp8DecoderContext : vid_codec_priv_t {
  vid_codec_dec_cfg_t cfg;
  vid_codec_stream_info_t si;  // of the frames that can be decoded
  vp8_ppflags postproc_cfg;
  // Until this is true GetFrame uses its own defaults and doesn't read postproc_cfg.
  bool postproc_cfg_set = false;
  vp8_decrypt_init decryptor = {};
  // GetFrame hands out a pointer to this, so the next picture overwrites the one before.
  vid_image_t img;
  // Owned. Null until DecodeFragments has met a key frame that it can start from.
  vp8d_comp* pbi = nullptr;
  void* user_priv = nullptr;
  // Holds the caller's pointers, not copies of the data, so with fragments the earlier buffers
  // must stay valid until the call that ends the frame.
  vp8_fragments fragments;

  bool IsFrameIdMode() const { return (init_flags & VID_CODEC_FRAME_ID_MODE) != 0; }
};

// The cast is unchecked: it holds because Init is what fills priv.
Vp8DecoderContext* Own(vid_codec_priv_t* priv) { return static_cast<Vp8DecoderContext*>(priv); }

vid_codec_err_t Init(vid_codec_ctx_t* ctx, const vid_codec_enc_mr_cfg_t* /*mr_cfg*/) {
  vp8_rtcd();
  // A second call keeps the context that is there, with its decoder and settings.
  if (ctx->priv) return VID_CODEC_OK;
  Vp8DecoderContext* const own = new (std::nothrow) Vp8DecoderContext;
  if (!own) return VID_CODEC_MEM_ERROR;
  own->init_flags = ctx->init_flags;
  own->fragments.enabled = (ctx->init_flags & VID_CODEC_USE_INPUT_FRAGMENTS) != 0;
  // The configuration is copied and the pointer turned to the copy, so the caller's struct need
  // not outlive this call. The pointer is then good only as long as the context.
  if (ctx->config.dec) {
    own->cfg = *ctx->config.dec;
    ctx->config.dec = &own->cfg;
  }
  ctx->priv = own;
  return VID_CODEC_OK;
}

vid_codec_err_t Destroy(vid_codec_priv_t* priv) {
  vp8_remove_decoder(Own(priv)->pbi);
  // Deleted as the type that Init allocated, not through the base type.
  delete Own(priv);
  return VID_CODEC_OK;
}

// What the first bytes of a frame tell. After an error it is still filled as far as Peek came, and
// the callers use that.
struct Peeked {
  bool key_frame = false;
  bool has_size = false;
  uint32_t width = 0, height = 0;
};

// 5 for what cannot start a stream.
vid_codec_err_t Peek(const uint8_t* data, size_t size, const vp8_decrypt_init& decryptor,
                     bool frame_id_mode, Peeked* peeked) {
  // Bytes 0 to 2 are the frame tag, 3 to 5 the start code, 6 to 9 the width and height.
  constexpr size_t kTagAndSizeSize = 10;
  *peeked = Peeked();
  if (!data || size == 0) return VID_CODEC_INVALID_PARAM;
  // Returns before key_frame is read. A short frame thus counts as no key frame, and
  // DecodeFragments still passes it to a decoder that exists.
  if (size < kTagAndSizeSize) return VID_CODEC_UNSUP_BITSTREAM;
  uint8_t plain[kTagAndSizeSize];
  // Only these ten bytes are decrypted, into a local copy; the input stays as it is for the
  // decoder, which gets the callback too.
  if (decryptor.decrypt_cb) {
    decryptor.decrypt_cb(decryptor.decrypt_state, data, plain, sizeof(plain));
    data = plain;
  }
  const bool start_code = data[3] == 0x9d && data[4] == 0x01 && data[5] == 0x2a;
  peeked->key_frame = (data[0] & 1) == 0;
  // In the frame-id mode an inter frame may carry the start code and a size as well.
  if (!peeked->key_frame && !(frame_id_mode && start_code)) return VID_CODEC_UNSUP_BITSTREAM;
  if (!start_code) return VID_CODEC_UNSUP_BITSTREAM;
  // Little endian, with the size in the low 14 bits and a scaling hint in the top two. Bytes 0x80
  // 0x42 give 0x4280, and masked 0x0280, which is 640.
  peeked->width = (data[6] | data[7] << 8) & 0x3fff;
  peeked->height = (data[8] | data[9] << 8) & 0x3fff;
  peeked->has_size = true;
  // Refuses only when both are zero; PrepareBuffers refuses a single zero.
  return peeked->width || peeked->height ? VID_CODEC_OK : VID_CODEC_UNSUP_BITSTREAM;
}

vid_codec_err_t PeekStreamInfo(const uint8_t* data, size_t size, vid_codec_stream_info_t* si) {
  Peeked peeked;
  // There is no context here, hence no decryptor and no frame-id mode: the data must be plain and
  // start with a key frame.
  const vid_codec_err_t result = Peek(data, size, {}, false, &peeked);
  si->is_kf = peeked.key_frame;
  // Without a size in the data the caller's w and h stay as they were.
  if (peeked.has_size) {
    si->w = peeked.width;
    si->h = peeked.height;
  }
  return result;
}

vid_codec_err_t GetStreamInfo(vid_codec_priv_t* priv, vid_codec_stream_info_t* si) {
  *si = Own(priv)->si;
  // The assignment has overwritten the caller's size field too, so it is set again.
  si->size = sizeof(*si);
  return VID_CODEC_OK;
}

// With fragments a frame is complete when a call brings no data. False while it is not.
bool GatherFragments(Vp8DecoderContext* own, const uint8_t* data, size_t size,
                     vid_codec_err_t* result) {
  vp8_fragments& fragments = own->fragments;
  *result = VID_CODEC_OK;
  if (!fragments.enabled) {
    if (!data) return false;  // a flush; nothing waits here
    fragments.ptrs[0] = data;
    fragments.sizes[0] = size;
    fragments.count = 1;
    return true;
  }
  if (!data) {
    // Decode resets only the count, so the first slot may still hold an old frame's pointer.
    // Emptying it makes DecodeFragments take the frame as lost.
    if (fragments.count == 0) {
      fragments.ptrs[0] = nullptr;
      fragments.sizes[0] = 0;
    }
    return true;
  }
  // The first partition and kVp8MaxTokenPartitions more fit. One beyond that drops all that was
  // gathered, and the next data starts a new frame.
  if (fragments.count > kVp8MaxTokenPartitions) {
    fragments.count = 0;
    *result = VID_CODEC_INVALID_PARAM;
    return false;
  }
  fragments.ptrs[fragments.count] = data;
  fragments.sizes[fragments.count++] = size;
  return false;
}

vid_codec_err_t Refuse(Vp8DecoderContext* own, vid_codec_err_t code, const char* text) {
  own->err_detail = text;
  return code;
}

// Whether there may be a mode for every macroblock: none takes less than 3 bits on key frames, or
// an eighth of one on others. A few bytes must not cost the memory and time of a huge picture.
bool MayHoldModes(const vp8_frame_tag& tag, size_t bytes) {
  // Sizes round up to whole macroblocks: 1920x1080 gives 120 * 68 = 8160. A key frame then needs
  // 8160 * 3 / 8 - 8 = 3052 bytes, another frame 8160 / 64 - 8 = 119.
  const size_t macroblocks =
      static_cast<size_t>((tag.width + 15) / 16) * static_cast<size_t>((tag.height + 15) / 16);
  return bytes + 8 >= (tag.key_frame ? macroblocks * 3 / 8 : macroblocks / 64);
}

// Gives the decoder buffers for what comes, before anything that it holds changes.
vid_codec_err_t PrepareBuffers(Vp8DecoderContext* own) {
  vp8d_comp* const pbi = own->pbi;
  vp8_common* const cm = &pbi->common;
  vid_internal_error_info error;
  vp8_frame_tag tag = {};
  // What is wrong with it will be found, and answered for, when it is decoded.
  const bool readable = vp8_read_frame_tag(pbi, &error, &tag);
  if (readable && tag.has_size) {
    if (tag.width < 1) return Refuse(own, VID_CODEC_CORRUPT_FRAME, "Invalid frame width");
    if (tag.height < 1) return Refuse(own, VID_CODEC_CORRUPT_FRAME, "Invalid frame height");
  } else {
    // A frame without a size of its own has that of the frames before it.
    tag.width = cm->width;
    tag.height = cm->height;
  }
  if (vp8_has_frame_buffers(cm) && tag.width == cm->width && tag.height == cm->height) {
    return VID_CODEC_OK;
  }
  if (!readable && !vp8_has_frame_buffers(cm)) return VID_CODEC_OK;
  // Must come before the resize, which is the costly step. The modes are in the first partition,
  // so only the first fragment counts.
  if (readable && tag.has_size && !MayHoldModes(tag, own->fragments.sizes[0])) {
    return Refuse(own, VID_CODEC_CORRUPT_FRAME, "Truncated packet");
  }
  if (!vp8_resize_decoder(pbi, tag.width, tag.height, cm->frame_id_mode && !tag.key_frame)) {
    return Refuse(own, VID_CODEC_MEM_ERROR, cm->error.detail);
  }
  // Set only once the resize has succeeded, so GetStreamInfo doesn't report a size that was
  // refused.
  own->si.w = static_cast<uint32_t>(tag.width);
  own->si.h = static_cast<uint32_t>(tag.height);
  return VID_CODEC_OK;
}

vid_codec_err_t DecodeFragments(Vp8DecoderContext* own, int64_t deadline) {
  const bool frame_id_mode = own->IsFrameIdMode();
  const vid_codec_err_t no_instance =
      frame_id_mode ? VID_CODEC_NO_INSTANCE : VID_CODEC_UNSUP_BITSTREAM;
  const vp8_fragments& fragments = own->fragments;
  // An empty frame stands for one that was lost. It skips PrepareBuffers but still reaches the
  // decoder.
  const bool lost = fragments.sizes[0] == 0;

  Peeked peeked;
  const vid_codec_err_t peek_result =
      Peek(fragments.ptrs[0], fragments.sizes[0], own->decryptor, frame_id_mode, &peeked);
  own->si.is_kf = peeked.key_frame;
  // Nothing can be predicted without a key frame, so other frames don't make a decoder.
  if (!own->pbi) {
    if (!peeked.key_frame || peek_result != VID_CODEC_OK) return no_instance;
    own->pbi = vp8_create_decoder(own->cfg.threads);
    if (!own->pbi) return frame_id_mode ? VID_CODEC_NO_INSTANCE : VID_CODEC_ERROR;
    own->pbi->common.frame_id_mode = frame_id_mode;
  }
  // Peek also fails for ordinary inter frames, which have no start code, so its error counts only
  // for key frames.
  if (peeked.key_frame && peek_result != VID_CODEC_OK) return peek_result;

  vp8d_comp* const pbi = own->pbi;
  // Copied for each frame, because SetDecryptor may have been called since the last one or before
  // the decoder existed.
  pbi->decrypt_cb = own->decryptor.decrypt_cb;
  pbi->decrypt_state = own->decryptor.decrypt_state;
  pbi->fragments = fragments;
  if (!lost) {
    const vid_codec_err_t result = PrepareBuffers(own);
    if (result != VID_CODEC_OK) return result;
  }
  const vid_codec_err_t result = vp8dx_receive_compressed_data(pbi, deadline);
  if (result != VID_CODEC_OK) {
    own->err_detail = pbi->common.error.has_detail ? pbi->common.error.detail : nullptr;
  }
  return result;
}

vid_codec_err_t Decode(vid_codec_priv_t* priv, const uint8_t* data, size_t size, void* user_priv,
                       int64_t deadline, vid_codec_extra_t* extra) {
  Vp8DecoderContext* const own = Own(priv);
  vid_codec_err_t result;
  if (!GatherFragments(own, data, size, &result)) return result;
  // With fragments, the value from the call that ends the frame is the one that its image gets.
  own->user_priv = user_priv;
  result = DecodeFragments(own, deadline);
  // Also after an error, or the next frame would be appended to the fragments of this one.
  own->fragments.count = 0;
  if (extra && own->pbi && own->pbi->common.frame_id_mode) {
    extra->frame_id = own->pbi->common.frame_id;
    extra->frame_type = own->pbi->common.frame_type;
  }
  return result;
}

// Copies no pixels: the planes point into the decoder's own buffer.
void Describe(const yv12_buffer_config& frame, void* user_priv, vid_image_t* img) {
  *img = vid_image_t();
  img->fmt = VID_IMG_FMT_I420;
  // w and h span the buffer with its borders; d_w and d_h are the picture to show.
  img->w = frame.y_stride;
  img->h = (frame.y_height + 2 * kVp8BorderInPixels + 15) & ~15;
  img->d_w = frame.y_width;
  img->d_h = frame.y_height;
  img->bit_depth = 8;
  img->x_chroma_shift = img->y_chroma_shift = 1;
  img->planes[VID_PLANE_Y] = frame.y_buffer;
  img->planes[VID_PLANE_U] = frame.u_buffer;
  img->planes[VID_PLANE_V] = frame.v_buffer;
  img->stride[VID_PLANE_Y] = img->stride[VID_PLANE_ALPHA] = frame.y_stride;
  img->stride[VID_PLANE_U] = img->stride[VID_PLANE_V] = frame.uv_stride;
  // Bits per pixel: 8 of luma, and two chroma planes of a quarter the samples, 2 * 8 / 4 = 4.
  img->bps = 12;
  img->user_priv = user_priv;
  img->img_data = frame.buffer_alloc;
}

vid_image_t* GetFrame(vid_codec_priv_t* priv, vid_codec_iter_t* iter) {
  Vp8DecoderContext* const own = Own(priv);
  // The iterator is set once a picture is given, so a second call with it ends the loop: there is
  // one picture at most.
  if (*iter || !own->pbi) return nullptr;
  vp8_ppflags flags;
  if (own->init_flags & VID_CODEC_USE_POSTPROC) {
    flags = own->postproc_cfg_set ? own->postproc_cfg
                                  : vp8_ppflags{VP8_DEBLOCK | VP8_DEMACROBLOCK | VP8_MFQE, 4, 0};
  }
  yv12_buffer_config frame;
  int64_t time_stamp;
  if (vp8dx_get_raw_frame(own->pbi, &frame, &time_stamp, flags) != 0) return nullptr;
  Describe(frame, own->user_priv, &own->img);
  *iter = &own->img;
  return &own->img;
}

vid_codec_err_t SetReference(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const reference = static_cast<const vid_ref_frame_t*>(argument.pointer);
  vp8d_comp* const pbi = Own(priv)->pbi;
  if (!reference || !pbi) return VID_CODEC_INVALID_PARAM;
  yv12_buffer_config frame = vp8_image_to_frame_buffer(reference->img);
  frame.frame_id = reference->frame_id;
  return vp8dx_set_reference(pbi, reference->frame_type, &frame);
}

vid_codec_err_t CopyReference(vid_codec_priv_t* priv, vid_codec_argument argument) {
  auto* const reference = static_cast<vid_ref_frame_t*>(argument.pointer);
  vp8d_comp* const pbi = Own(priv)->pbi;
  if (!reference || !pbi) return VID_CODEC_INVALID_PARAM;
  yv12_buffer_config frame = vp8_image_to_frame_buffer(reference->img);
  const vid_codec_err_t result = vp8dx_get_reference(pbi, reference->frame_type, &frame);
  // `frame` is local, so the id has to be carried back to the caller's struct.
  if (result == VID_CODEC_OK) reference->frame_id = frame.frame_id;
  return result;
}

vid_codec_err_t SetPostproc(vid_codec_priv_t* priv, vid_codec_argument argument) {
  if (!argument.pointer) return VID_CODEC_INVALID_PARAM;
  Own(priv)->postproc_cfg = *static_cast<const vp8_ppflags*>(argument.pointer);
  Own(priv)->postproc_cfg_set = true;
  return VID_CODEC_OK;
}

// Known controls that this decoder doesn't offer.
vid_codec_err_t Visualise(vid_codec_priv_t* /*priv*/, vid_codec_argument /*argument*/) {
  return VID_CODEC_INCAPABLE;
}

// Controls that answer with a number.
template <int (*answer)(const vp8d_comp&)>
vid_codec_err_t Ask(vid_codec_priv_t* priv, vid_codec_argument argument) {
  // The question is a template argument, so each instance is a plain function that fits in
  // kControls.
  const vp8d_comp* const pbi = Own(priv)->pbi;
  if (!argument.pointer || !pbi) return VID_CODEC_INVALID_PARAM;
  *static_cast<int*>(argument.pointer) = answer(*pbi);
  return VID_CODEC_OK;
}

int LastRefUpdates(const vp8d_comp& pbi) {
  const vp8_common& cm = pbi.common;
  // Golden and last refreshed together give 2 + 1 = 3.
  return cm.refresh_alt_ref_frame * 4 + cm.refresh_golden_frame * 2 + cm.refresh_last_frame;
}

int IsFrameCorrupted(const vp8d_comp& pbi) {
  // Having no frame to show counts as corrupted.
  return pbi.common.frame_to_show ? pbi.common.frame_to_show->corrupted : 1;
}

int LastRefsUsed(const vp8d_comp& pbi) {
  return vp8dx_references_buffer(&pbi.common, LAST_FRAME) |
         vp8dx_references_buffer(&pbi.common, GOLDEN_FRAME) << 1 |
         vp8dx_references_buffer(&pbi.common, ALTREF_FRAME) << 2;
}

// Null turns decryption off. A change takes effect with the next frame that is decoded, and the
// state pointer must stay valid while it is set.
vid_codec_err_t SetDecryptor(vid_codec_priv_t* priv, vid_codec_argument argument) {
  const auto* const decryptor = static_cast<const vp8_decrypt_init*>(argument.pointer);
  Own(priv)->decryptor = decryptor ? *decryptor : vp8_decrypt_init{};
  return VID_CODEC_OK;
}

// The interface gets no length, so the entry with -1 has to stay last.
constexpr vid_codec_ctrl_fn_map_t kControls[] = {
    {VP8_SET_REFERENCE, SetReference},
    {VP8_COPY_REFERENCE, CopyReference},
    {VP8_SET_POSTPROC, SetPostproc},
    {4, Visualise},
    {5, Visualise},
    {6, Visualise},
    {7, Visualise},
    {VP8D_GET_LAST_REF_UPDATES, Ask<LastRefUpdates>},
    {VP8D_GET_FRAME_CORRUPTED, Ask<IsFrameCorrupted>},
    {VP8D_GET_LAST_REF_USED, Ask<LastRefsUsed>},
    {VP8D_SET_DECRYPTOR, SetDecryptor},
    {-1, nullptr},
};

}  // namespace

// Null before Init and before the first key frame. The context must be one of this decoder, as the
// cast isn't checked.
vp8d_comp* vp8_decoder_of(const vid_codec_ctx_t* ctx) {
  return ctx->priv ? Own(ctx->priv)->pbi : nullptr;
}

const vid_codec_iface_t* vid_codec_vp8_dx() {
  static constexpr vid_codec_iface_t kInterface = {
      "VP8 decoder",
      VID_CODEC_INTERNAL_ABI_VERSION,
      VID_CODEC_CAP_DECODER | VID_CODEC_CAP_POSTPROC | VID_CODEC_CAP_INPUT_FRAGMENTS,
      Init,
      Destroy,
      kControls,
      {PeekStreamInfo, GetStreamInfo, Decode, GetFrame},
      {}};
  return &kInterface;
}

}  // namespace OrvanRTC
