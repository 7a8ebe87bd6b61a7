// Stands in for the VP8 encoder: notes what it is told and codes as the test wants.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_VP8_SCRIPTED_VP8_ENCODER_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_VP8_SCRIPTED_VP8_ENCODER_H_

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "vp8/common/vid_codec.h"

namespace OrvanRTC {

// Both the script and the record of the encoder. The codec's functions are plain functions without
// a place for test data, so all instances share this one object; a test sets it up before the
// encoder is opened and reads it afterwards.
struct ScriptedVP8 {
  // In order, since the last TakeCalls. The instance of the full size comes first.
  std::string calls;
  // Silences the frames only; controls and configurations are noted regardless.
  bool note_calls = true;
  std::vector<vid_codec_enc_cfg_t> opened;
  std::vector<uint32_t> init_flags;

  // Counts down with each attempt. With 1, the first instance opens and the second fails, which
  // shows how a half opened pair is handled.
  int inits_to_pass = 100;
  vid_codec_err_t config_result = VID_CODEC_OK;
  // Of the next frames; changes the record as the encoder would.
  std::function<vid_codec_err_t(vid_codec_extra_t& record)> coding;
  size_t bytes = 100;            // of each of a frame's two parts
  int32_t second_quantiser = 0;  // that the second stream's last frame was asked to have

  std::string TakeCalls() { return std::exchange(calls, {}); }
};
// Inline, so that all source files that include this header share one object.
inline ScriptedVP8 vp8;

struct ScriptedVP8Instance : vid_codec_priv_t {
  bool main = false;
  bool any_frame = false;
  std::vector<uint8_t> bytes;
  std::vector<vid_codec_out_packet_t> packets;
};

inline void NoteVP8Call(const std::string& call) {
  // Joins the calls with ", " and puts none before the first, so a test can compare the whole
  // sequence as one string.
  vp8.calls += (vp8.calls.empty() ? "" : ", ") + call;
}

inline vid_codec_err_t InitScriptedVP8(vid_codec_ctx_t* ctx, const vid_codec_enc_mr_cfg_t*) {
  // A failed attempt leaves nothing behind: no instance and no entry in opened, so it doesn't
  // shift the count that the choice of the main instance rests on.
  if (vp8.inits_to_pass-- <= 0) return VID_CODEC_MEM_ERROR;
  auto* const instance = new ScriptedVP8Instance;
  instance->init_flags = ctx->init_flags;
  // Looks at the count before this instance is added: the 1st, 3rd and so on are of the full size.
  // This needs instances to be opened in pairs, and the line to stay above the push_back.
  instance->main = vp8.opened.size() % 2 == 0;
  vp8.opened.push_back(*ctx->config.enc);
  vp8.init_flags.push_back(ctx->init_flags);
  ctx->priv = instance;
  return VID_CODEC_OK;
}

inline vid_codec_err_t DestroyScriptedVP8(vid_codec_priv_t* priv) {
  // Deleted as the type that was created, so that its vectors are freed too.
  delete static_cast<ScriptedVP8Instance*>(priv);
  return VID_CODEC_OK;
}

// The codec passes a control function the argument but not which control was meant, so the number
// is part of the function: 5 for control 13 is noted as "13=5".
template <int id>
vid_codec_err_t ControlScriptedVP8(vid_codec_priv_t*, vid_codec_argument argument) {
  NoteVP8Call(std::to_string(id) + "=" + std::to_string(argument.number));
  return VID_CODEC_OK;
}

inline void NoteVP8Frame(const ScriptedVP8Instance& instance, const vid_image_t& image,
                         uint32_t flags, bool key_frame, const vid_codec_extra_t& record) {
  std::string call = (instance.main ? "" : "second ") + std::to_string(image.d_w) + "x" +
                     std::to_string(image.d_h) + (key_frame ? " key" : "");
  // Without frame ids the flags tell what a frame may use, and they are noted from bit 16 up:
  // 0x50001 gives "flags 5". The lowest one, for a key frame, shows as "key" already. With frame
  // ids the record says more, and only the main instance notes it, as in "640x360 at 500 confirmed
  // 3 4".
  if (!(instance.init_flags & VID_CODEC_FRAME_ID_MODE)) {
    if (flags & ~1u) call += " flags " + std::to_string(flags >> 16);
  } else if (instance.main) {
    call += " at " + std::to_string(record.target_bitrate);
    if (record.ack_count > 0) call += " confirmed";
    for (int i = 0; i < record.ack_count; ++i) {
      call += " " + std::to_string(record.acked_frame_ids[i]);
    }
  }
  NoteVP8Call(call);
}

// Numbers frames and refers to the one before, as long as the record gives no numbers.
inline vid_codec_err_t EncodeScriptedVP8(vid_codec_priv_t* priv, const vid_image_t* image, int64_t,
                                         uint32_t, uint32_t flags, uint32_t,
                                         vid_codec_extra_t* record) {
  auto* const instance = static_cast<ScriptedVP8Instance*>(priv);
  // The first frame is a key frame even if none is asked for. The exchange has to stay on the left
  // of the ||, or a first frame with the flag set would skip it, and the second frame would become
  // a key frame as well.
  const bool key_frame = !std::exchange(instance->any_frame, true) || (flags & 1) != 0;
  // A frame that fails or gives no bytes must not leave the packets of the one before to be
  // fetched.
  instance->packets.clear();
  // Noted before the record is changed below, so the note shows what the caller passed in.
  if (vp8.note_calls) NoteVP8Frame(*instance, *image, flags, key_frame, *record);
  if (!instance->main) vp8.second_quantiser = record->frame_quantiser;
  if (priv->init_flags & VID_CODEC_FRAME_ID_MODE) {
    if (record->ids_supplied != 1) {
      // The first number is 0, and each later one is one more than the record still holds from the
      // last frame. A caller that supplies ids keeps its own.
      record->frame_id = record->saved_frame_type == -1 ? 0 : record->frame_id + 1;
      if (key_frame) record->ref2_frame_id = record->frame_id;
    }
    record->frame_type = key_frame ? 0 : 1;
    record->frame_quantiser = 40;
    record->frame_dropped = 0;
  }
  if (vp8.coding) {
    // Runs after the defaults above, so a test can override any of them, for example to drop a
    // frame. An error ends the frame here, with no packets.
    if (const vid_codec_err_t error = vp8.coding(*record)) return error;
  }
  // The main instance's bytes are all 1 and the second's all 2, which lets a test see whose output
  // it got.
  instance->bytes.assign(vp8.bytes, instance->main ? 1 : 2);
  const auto packet = [&](uint32_t packet_flags) {  // the lowest flag: a key frame
    vid_codec_out_packet_t part = {};
    part.frame.buf = instance->bytes.data();
    part.frame.sz = instance->bytes.size();
    part.frame.flags = packet_flags | uint32_t{key_frame};
    return part;
  };
  // Two parts, the first marked as a fragment, both pointing to the same bytes: with the default
  // of 100, a frame has 200. They stay valid until this instance's next frame. With 0 bytes there
  // is no packet at all.
  if (vp8.bytes > 0) instance->packets = {packet(VID_FRAME_IS_FRAGMENT), packet(0)};
  return VID_CODEC_OK;
}

inline const vid_codec_out_packet_t* NextOfScriptedVP8(vid_codec_priv_t* priv,
                                                       vid_codec_iter_t* iterator) {
  const auto& packets = static_cast<ScriptedVP8Instance*>(priv)->packets;
  const auto* const last = static_cast<const vid_codec_out_packet_t*>(*iterator);
  // The iterator holds the packet given out last, and null before the first. With no packets, the
  // start is the end already and the answer is null at once.
  const vid_codec_out_packet_t* const next = last ? last + 1 : packets.data();
  if (next == packets.data() + packets.size()) return nullptr;
  *iterator = next;
  return next;
}

inline vid_codec_err_t ConfigureScriptedVP8(vid_codec_priv_t*, const vid_codec_enc_cfg_t* config,
                                            vid_codec_extra_t*) {
  NoteVP8Call("config " + std::to_string(config->g_w) + "x" + std::to_string(config->g_h) + " at " +
              std::to_string(config->rc_target_kbps));
  // The call is noted even when a failure is scripted, so a test can see that it was tried.
  return vp8.config_result;
}

inline const vid_codec_iface_t* ScriptedVP8Encoder() {
  // The number in an entry and the one in its function have to agree, or a control is noted under
  // a wrong number. The entry with -1 ends the table.
  static constexpr vid_codec_ctrl_fn_map_t kControls[] = {
      {13, ControlScriptedVP8<13>}, {15, ControlScriptedVP8<15>}, {17, ControlScriptedVP8<17>},
      {18, ControlScriptedVP8<18>}, {26, ControlScriptedVP8<26>}, {-1, nullptr}};
  static const vid_codec_enc_cfg_map_t kDefaults = {};
  // Static, as are the tables it points to, so the pointer returned stays valid for as long as a
  // codec is open.
  static const vid_codec_iface_t codec = {.name = "scripted",
                                          .abi_version = VID_CODEC_INTERNAL_ABI_VERSION,
                                          .caps = 0x30002,
                                          .init = InitScriptedVP8,
                                          .destroy = DestroyScriptedVP8,
                                          .ctrl_maps = kControls,
                                          .dec = {},
                                          .enc = {.cfg_map_count = 1,
                                                  .cfg_maps = &kDefaults,
                                                  .encode = EncodeScriptedVP8,
                                                  .get_cx_data = NextOfScriptedVP8,
                                                  .cfg_set = ConfigureScriptedVP8,
                                                  .get_preview = nullptr,
                                                  .mr_get_mem_loc = nullptr}};
  return &codec;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_VP8_SCRIPTED_VP8_ENCODER_H_
