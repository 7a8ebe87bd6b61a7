/*
 * Writes the NAL units that go in front of a picture's slices and returns the bytes to reckon for
 * them. h264_write_picture_headers sets the order: output start, delimiter, parameter sets,
 * messages. Units pass through WriteNal, which opens one, lets a lambda fill h->out.bs and closes
 * it. What was sent is remembered in h, so that later pictures can tell whether the parameter sets
 * have to come again. A negative result of a step ends the work with -1.
 */
#include "h264_encoder/control/picture_headers.h"

#include <cstring>

#include "h264_encoder/analysis/intra_refresh.h"
#include "h264_encoder/control/hrd.h"
#include "h264_encoder/control/sei.h"
#include "h264_encoder/stream/nal.h"
#include "h264_encoder/stream/parameter_sets.h"

namespace OrvanRTC {
namespace {

constexpr int kSeiReferenceIndicator = 99;
constexpr int kAlternatingViews = 5;

template <typename Write>
int WriteNal(h264_t* h, int type, int priority, Write write) {
  h264_nal_start(h, type, priority);
  write(&h->out.bs);
  return h264_nal_end(h);
}

template <typename Write>
int WriteSei(h264_t* h, Write write) {
  return WriteNal(h, NAL_SEI, NAL_PRIORITY_DISPOSABLE, write);
}

int WriteDelimiter(h264_t* h) {
  return WriteNal(h, NAL_AUD, NAL_PRIORITY_DISPOSABLE, [h](bs_t* s) {
    constexpr uint8_t kPrimaryPicType[3] = {1, 2, 0};  // up to P, up to B, only I slices
    bs_write(s, 3, kPrimaryPicType[h->sh.i_type]);
    bs_rbsp_trailing(s);
  });
}

// Settings may change between key pictures, and some have no other key picture than the first. As
// nothing behind the change decodes without them, they come again until they have arrived.
bool NeedsParameterSets(h264_t* h) {
  // The structs are compared byte by byte. A difference raises the count and clears the arrival
  // flag, so the sets go out with this picture and the following ones; this function never sets
  // the flag.
  if (std::memcmp(&h->pps, &h->pps_written, sizeof(h->pps)) != 0) {
    h->pps_written = h->pps;
    ++h->i_pps_written;
    h->b_pps_arrived = 0;
  }
  return !h->b_pps_arrived || (h->fenc->b_keyframe && h->param.b_repeat_headers);
}

int WriteParameterSets(h264_t* h) {
  if (WriteNal(h, NAL_SPS, NAL_PRIORITY_HIGHEST, [&](bs_t* s) { h264_sps_write(s, &h->sps); }) < 0)
    return -1;
  // The picture keeps the count of the set that it carries; the caller's 0 stands for none.
  h->fdec->i_pps_written = h->i_pps_written;
  return WriteNal(h, NAL_PPS, NAL_PRIORITY_HIGHEST,
                  [&](bs_t* s) { h264_pps_write(s, &h->sps, &h->pps); });
}

// By which picture this one is predicted, so that the far end knows whether it has it.
int WriteReferenceIndicator(h264_t* h) {
  const auto id = static_cast<uint32_t>(h->param.ext.i_ref_frame_id);
  uint8_t payload[4];
  // Lowest byte first: 0x01020304 goes out as 04 03 02 01.
  for (int i = 0; i < 4; ++i) payload[i] = static_cast<uint8_t>(id >> (8 * i));
  return WriteSei(
      h, [&](bs_t* s) { h264_sei_write(s, payload, sizeof(payload), kSeiReferenceIndicator); });
}

int WriteCallersMessages(h264_t* h) {
  const h264_sei_t& sei = h->fenc->extra_sei;
  for (int i = 0; i < sei.num_payloads; ++i) {
    const h264_sei_payload_t& message = sei.payloads[i];
    if (message.payload_size < 0 || message.payload_type < 0) return -1;
    // Sizes and types take a byte for each 255.
    const size_t length_bytes = (size_t{0} + message.payload_size + message.payload_type) / 255;
    // Room is made before the message is written: 600 bytes of type 5 ask for 600 + 2 + 64.
    if (h264_bitstream_check_buffer(h, message.payload_size + length_bytes + 64) < 0) return -1;
    if (WriteSei(h, [&](bs_t* s) {
          h264_sei_write(s, message.payload, message.payload_size, message.payload_type);
        }) < 0) {
      return -1;
    }
  }
  return 0;
}

int WriteMessages(h264_t* h) {
  const h264_frame_t* const fenc = h->fenc;
  const h264_vui_t& vui = h->sps.vui;
  // The standard wants the buffering period as the first message of its picture, so this stays on
  // top.
  if (fenc->b_keyframe && vui.b_nal_hrd_parameters_present) {
    h264_hrd_fullness(h);
    if (WriteSei(h, [h](bs_t* s) { h264_sei_buffering_period_write(h, s); }) < 0) return -1;
  }
  if (h->param.i_usage == kH264UsageCall && h->sh.i_type == SLICE_TYPE_P &&
      WriteReferenceIndicator(h) < 0) {
    return -1;
  }
  if (WriteCallersMessages(h) < 0) return -1;
  // Decoding may also begin at a key picture that isn't IDR; the message tells after how many
  // pictures the image is whole.
  if (fenc->b_keyframe && fenc->i_type != H264_TYPE_IDR &&
      WriteSei(h, [h](bs_t* s) { h264_sei_recovery_point_write(s, h264_refresh_pictures(h)); }) <
          0) {
    return -1;
  }
  const int packing = h->param.i_frame_packing;
  if (packing >= 0 && (fenc->b_keyframe || packing == kAlternatingViews) &&
      WriteSei(h, [h](bs_t* s) { h264_sei_frame_packing_write(h, s); }) < 0) {
    return -1;
  }
  if ((vui.b_nal_hrd_parameters_present || vui.b_pic_struct_present) &&
      WriteSei(h, [h](bs_t* s) { h264_sei_pic_timing_write(h, s); }) < 0) {
    return -1;
  }
  // B pictures leave the flag set; the next picture of another type sends the marking and clears
  // it.
  if (!h->b_sh_backup || h->sh.i_type == SLICE_TYPE_B) return 0;
  h->b_sh_backup = 0;
  return WriteSei(h, [h](bs_t* s) { h264_sei_dec_ref_pic_marking_write(h, s); });
}

}  // namespace

int h264_write_picture_headers(h264_t* h) {
  h264_output_start(h);
  if (h->param.b_aud && WriteDelimiter(h) < 0) return -1;
  // Has to happen before NeedsParameterSets, which finds the new PPS by comparison.
  if (h->fenc->b_keyframe && h->sps.i_id != h->param.i_sps_id) {
    h264_sps_init(&h->sps, h->param.i_sps_id, &h->param);
    h264_pps_init(&h->pps, h->param.i_sps_id, &h->param, &h->sps);
  }
  if (h->fenc->i_type == H264_TYPE_IDR) h264_sps_set_view(&h->sps, &h->param);
  h->fdec->i_pps_written = 0;
  if (NeedsParameterSets(h) && WriteParameterSets(h) < 0) return -1;
  if (WriteMessages(h) < 0) return -1;

  constexpr int kStartCodeAndHeader = 5;
  int bytes = kStartCodeAndHeader;
  // The sum begins with the first slice's share: payloads of 10 and 20 give 5 + 15 + 25 = 45.
  for (int i = 0; i < h->out.i_nal; ++i) bytes += h->out.nal[i].i_payload + kStartCodeAndHeader;
  return bytes;
}

}  // namespace OrvanRTC
