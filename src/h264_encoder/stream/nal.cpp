// NAL units: the list of a picture, the raw buffer behind it, and the form in which they are sent.
#include "h264_encoder/stream/nal.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// The escaping kernels read past the end of a unit; these bytes never look like part of a start
// code.
constexpr size_t kSentinelSize = 64;

// Start code and header, and what the escaping kernels may write behind their end.
constexpr size_t kUnitOverhead = 8;
// Counted once for the whole buffer, where kUnitOverhead is counted for each unit.
constexpr size_t kBufferOverhead = 68;

// Keeps the distance from the start of the buffer, so pointer has to point into from.
uint8_t* Moved(uint8_t* pointer, const uint8_t* from, uint8_t* to) { return to + (pointer - from); }

// No unit is begun, so nothing of it moves when a buffer grows.
void ExpectUnit(h264_output_t* out) { out->nal[out->i_nal].p_payload = nullptr; }

}  // namespace

// Expects fewer bytes the higher the lowest or constant QP is. 1920x1080 with ABR and i_qp_min 0
// gives 2073600 * 4 = 8294400 bytes; small pictures get 1000000. If one allocation fails, the
// others stay in h for h264_output_delete.
int h264_output_init(h264_t* h) {
  const h264_param_t& param = h->param;
  const bool abr = param.rc.i_rc_method == H264_RC_ABR;
  const double bits_left = std::pow(0.95, abr ? param.rc.i_qp_min : param.rc.i_qp_constant);
  const double samples = static_cast<double>(param.i_width) * param.i_height;
  const double size = samples * 4 * bits_left * (abr ? 1.0 : std::max(1.0f, param.rc.f_ip_factor));
  h->out.i_bitstream = std::max<size_t>(1000000, static_cast<size_t>(size));
  // Escaping puts in at most one byte after every two, hence half as much again.
  h->nal_buffer_size = h->out.i_bitstream * 3 / 2 + kBufferOverhead;
  h->out.i_nals_allocated = 8;
  // i_bitstream leaves the sentinel out, so h264_nal_end can still write it behind a full buffer.
  h->out.p_bitstream = static_cast<uint8_t*>(h264_malloc(h->out.i_bitstream + kSentinelSize));
  h->nal_buffer = static_cast<uint8_t*>(h264_malloc(h->nal_buffer_size));
  h->out.nal = static_cast<h264_nal_t*>(h264_malloc(sizeof(h264_nal_t) * h->out.i_nals_allocated));
  return h->out.p_bitstream && h->nal_buffer && h->out.nal ? 0 : -1;
}

void h264_output_delete(h264_t* h) {
  aligned_free(h->out.p_bitstream);
  aligned_free(h->nal_buffer);
  aligned_free(h->out.nal);
  h->out = {};
  h->nal_buffer = nullptr;
}

void h264_output_start(h264_t* h) {
  h->out.i_nal = 0;
  // Without a slice, h264_bitstream_check_buffer goes by the bit writer alone; a pointer left from
  // the last picture could mislead it.
  h->cabac.p_start = nullptr;
  bs_init(&h->out.bs, h->out.p_bitstream, h->out.i_bitstream);
  ExpectUnit(&h->out);
}

// Needs no check for room, since h264_nal_end keeps one record free. Only the place of the raw
// payload is noted here; the header byte comes with h264_nal_encode.
void h264_nal_start(h264_t* h, int i_type, int i_ref_idc) {
  h264_nal_t* const nal = &h->out.nal[h->out.i_nal];
  *nal = {};
  nal->i_ref_idc = i_ref_idc;
  nal->i_type = i_type;
  nal->b_long_startcode = 1;
  nal->p_payload = h->out.bs.p;
}

int h264_nal_end(h264_t* h) {
  h264_nal_t* const nal = &h->out.nal[h->out.i_nal];
  uint8_t* const end = h->out.bs.p;
  nal->i_payload = static_cast<int32_t>(end - nal->p_payload);
  std::memset(end, 0xff, kSentinelSize);
  // The callback gets the raw unit, not yet escaped, and may have h264_nal_encode wrap it into
  // memory of its own.
  if (h->param.nalu_process) h->param.nalu_process(h, nal, h->fenc->opaque);
  // The eighth unit already doubles a list of 8, so that the next one finds its record. After -1
  // there is none, and no unit may be started.
  if (++h->out.i_nal < h->out.i_nals_allocated) {
    ExpectUnit(&h->out);
    return 0;
  }
  const size_t size = sizeof(h264_nal_t) * h->out.i_nals_allocated;
  auto* const larger = static_cast<h264_nal_t*>(h264_malloc(size * 2));
  if (!larger) return -1;
  std::memcpy(larger, h->out.nal, size);
  aligned_free(h->out.nal);
  h->out.nal = larger;
  h->out.i_nals_allocated *= 2;
  ExpectUnit(&h->out);
  return 0;
}

int h264_bitstream_check_buffer(h264_t* h, size_t size) {
  bs_t& bs = h->out.bs;
  h264_cabac_t& cb = h->cabac;
  // The arithmetic coder is ahead of the bit writer while it has a slice in its hands.
  const bool cabac = h->pps.b_cabac && cb.p_start && cb.p_start >= bs.p;
  // Bytes that the arithmetic coder still owes count as written.
  const uint8_t* const p = cabac ? cb.p + cb.i_bytes_outstanding : bs.p;
  if (static_cast<size_t>(bs.p_end - p) >= size) return 0;

  // With 500 bytes left of 1000000 and 2000 wanted, the new buffer has 1002000, of which 2500 are
  // free.
  const size_t larger_size = h->out.i_bitstream + size;
  auto* const larger = static_cast<uint8_t*>(h264_malloc(larger_size + kSentinelSize));
  if (!larger) return -1;
  uint8_t* const old = h->out.p_bitstream;
  std::memcpy(larger, old, h->out.i_bitstream);
  // Units that are ready to be sent are elsewhere by now.
  for (int i = 0; i <= h->out.i_nal; ++i) {
    uint8_t*& payload = h->out.nal[i].p_payload;
    // Passes over the null of a unit not begun. The end itself counts, as a unit may start right
    // there.
    if (payload >= old && payload <= old + h->out.i_bitstream)
      payload = Moved(payload, old, larger);
  }
  bs.p_start = Moved(bs.p_start, old, larger);
  bs.p = Moved(bs.p, old, larger);
  bs.p_end = larger + larger_size;
  if (cabac) {
    cb.p_start = Moved(cb.p_start, old, larger);
    cb.p = Moved(cb.p, old, larger);
    cb.p_end = bs.p_end;
  }
  h->out.p_bitstream = larger;
  h->out.i_bitstream = larger_size;
  aligned_free(old);
  return 0;
}

// dst must not overlap the raw payload and needs room for the worst case of escaping. A record can
// be wrapped only once, since afterwards it describes the result.
void h264_nal_encode(const h264_t* h, uint8_t* dst, h264_nal_t* nal) {
  uint8_t* p = dst;
  if (h->param.b_annexb) {
    if (nal->b_long_startcode) *p++ = 0;
    *p++ = 0;
    *p++ = 0;
    *p++ = 1;
  } else {
    p += 4;
  }
  *p++ = static_cast<uint8_t>((nal->i_ref_idc << 5) | nal->i_type);
  p = h->nal_escape(p, nal->p_payload, nal->p_payload + nal->i_payload);
  if (!h->param.b_annexb) {
    // Known only after escaping. It counts the header but not itself: 299 escaped bytes and the
    // header give 0, 0, 1, 44.
    const auto size = static_cast<uint32_t>(p - dst - 4);
    for (int i = 0; i < 4; ++i) dst[i] = static_cast<uint8_t>(size >> (24 - 8 * i));
  }
  nal->p_payload = dst;
  nal->i_payload = static_cast<int32_t>(p - dst);
}

int h264_encoder_encapsulate_nals(h264_t* h, int start) {
  size_t previous = 0;
  // Units before start are wrapped already and lie back to back, so their sizes add up to the
  // first free byte.
  for (int i = 0; i < start; ++i) previous += h->out.nal[i].i_payload;
  size_t raw = 0;
  for (int i = start; i < h->out.i_nal; ++i) raw += h->out.nal[i].i_payload;
  if (h->param.nalu_process) return static_cast<int>(raw);

  const size_t necessary = previous + raw * 3 / 2 + h->out.i_nal * kUnitOverhead + kBufferOverhead;
  if (h->nal_buffer_size < necessary) {
    auto* const larger = static_cast<uint8_t*>(h264_malloc(necessary * 2));
    if (!larger) return -1;
    std::memcpy(larger, h->nal_buffer, previous);
    // Later units still point into the raw buffer and stay as they are.
    for (int i = 0; i < start; ++i) {
      h->out.nal[i].p_payload = Moved(h->out.nal[i].p_payload, h->nal_buffer, larger);
    }
    aligned_free(h->nal_buffer);
    h->nal_buffer = larger;
    h->nal_buffer_size = necessary * 2;
  }

  uint8_t* const first = h->nal_buffer + previous;
  uint8_t* p = first;
  for (int i = start; i < h->out.i_nal; ++i) {
    h264_nal_t* const nal = &h->out.nal[i];
    // Annex B asks for the longer start code at these places.
    nal->b_long_startcode = i == 0 || nal->i_type == NAL_SPS || nal->i_type == NAL_PPS;
    h264_nal_encode(h, p, nal);
    p += nal->i_payload;
  }
  return static_cast<int>(p - first);
}

}  // namespace OrvanRTC
