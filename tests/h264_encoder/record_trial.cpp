/*
 * Runs the encoder over a trial's pictures and checks the stream against a decoder on the way, so
 * tests that use it get that comparison for free. Code() feeds pictures until the encoder has
 * emptied itself, splits each output into units and copies the encoder's state before the next
 * call changes it. The decoder's pictures are compared at the end, in the order of showing.
 * CodedPicture's lookups then work on the split units, whose escapes are already gone.
 */
#include "tests/h264_encoder/record_trial.h"

#include <gtest/gtest.h>

#include <map>

#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/records.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

CodedUnit TakeApart(const h264_nal_t& nal) {
  constexpr size_t kPrefix = 4;
  // A start code is 00 00 01 or 00 00 00 01, so the third byte tells which. The unit's header byte
  // follows and is left out of the payload.
  const size_t start = nal.p_payload[2] == 1 ? kPrefix - 1 : kPrefix;
  CodedUnit unit = {nal.i_type, nal.i_ref_idc, static_cast<size_t>(nal.i_payload), {}};
  int zeros = 0;
  for (int i = static_cast<int>(start) + 1; i < nal.i_payload; ++i) {
    const uint8_t byte = nal.p_payload[i];
    // A 3 behind two zeros is an escape and is dropped: 00 00 03 01 becomes 00 00 01. It also ends
    // the run of zeros.
    if (zeros < 2 || byte != 3) unit.payload.push_back(byte);
    zeros = byte == 0 ? zeros + 1 : 0;
  }
  return unit;
}

}  // namespace

h264_param_t TrialRecord() { return PlainRecord(kRecordWidth, kRecordHeight); }

h264_picture_t PictureOf(DrawnPicture* source) {
  h264_picture_t picture = {};
  // I420 halves both directions, so the vertical shift has to be asked first.
  picture.img.i_csp = source->v_shift   ? H264_CSP_I420
                      : source->h_shift ? H264_CSP_I422
                                        : H264_CSP_I444;
  for (int k = 0; k < 3; ++k) {
    picture.img.plane[k] = source->plane[k].data();
    picture.img.i_stride[k] = k ? source->ChromaWidth() : source->width;
  }
  return picture;
}

std::vector<CodedUnit> CodedPicture::Of(int type) const {
  std::vector<CodedUnit> found;
  for (const CodedUnit& unit : units)
    if (unit.type == type) found.push_back(unit);
  return found;
}

std::vector<std::vector<uint8_t>> CodedPicture::Messages(int sei_type) const {
  std::vector<std::vector<uint8_t>> found;
  for (const CodedUnit& unit : Of(NAL_SEI)) {
    size_t at = 0;
    const auto number = [&] {
      int value = 0;
      for (; unit.payload[at] == 255; ++at) value += 255;
      return value + unit.payload[at++];
    };
    const int type = number();
    const int size = number();
    // One message per unit is expected; the one byte more is the stop bit with its padding.
    EXPECT_EQ(unit.payload.size(), at + size + 1);
    if (type == sei_type)
      found.emplace_back(unit.payload.begin() + at, unit.payload.begin() + at + size);
  }
  return found;
}

std::vector<CodedPicture> Code(const RecordTrial& trial) {
  std::vector<CodedPicture> coded;
  h264_t* const h = h264_encoder_open(trial.param);
  if (!h) return coded;
  const DrawnColourClip clip(trial.clip, trial.param.i_width, trial.param.i_height,
                             trial.param.i_csp);
  H264Decoder decoder(trial.param.i_bframe > 0);
  std::map<int64_t, DrawnPicture> held;  // by the time when they are shown
  std::vector<DrawnPicture> shown;
  DrawnPicture picture;
  for (int i = 0;; ++i) {
    DrawnPicture source = trial.film ? trial.film(i) : clip.Draw(i);
    h264_picture_t in = PictureOf(&source);
    in.i_pts = i;
    const bool more = i < trial.pictures;
    if (more && trial.prepare) trial.prepare(i, &in);
    h264_nal_t* nal;
    int nals;
    CodedPicture result = {};
    const int size = h264_encoder_encode(h, &nal, &nals, more ? &in : nullptr, &result.out);
    EXPECT_GE(size, 0) << i;
    // Without input, an empty answer means that nothing waits any more. With input it means that
    // the picture is held back, and the loop goes on.
    if (size <= 0 && !more) break;
    if (size <= 0) continue;
    size_t sum = 0;
    for (int k = 0; k < nals; ++k) {
      result.units.push_back(TakeApart(nal[k]));
      sum += result.units.back().size;
    }
    EXPECT_EQ(sum, static_cast<size_t>(size));
    result.slice_qp = h->sh.i_qp;
    result.stat = h->stat.frame;
    result.bytes.assign(nal->p_payload, nal->p_payload + size);
    result.held = Reconstruction({.enc = h, .pic = {}});
    held.emplace(result.out.i_pts, result.held);
    if (decoder.Decode(result.bytes, &picture)) shown.push_back(picture);
    coded.push_back(std::move(result));
  }
  while (decoder.Decode({}, &picture)) shown.push_back(picture);
  EXPECT_EQ(shown.size(), held.size());
  size_t place = 0;
  for (const auto& [pts, expected] : held) {
    // If the decoder showed too few pictures, the count above has already failed; this keeps the
    // comparison from reading past the end.
    if (place == shown.size()) break;
    EXPECT_TRUE(shown[place++] == expected) << pts;
  }
  h264_encoder_close(h);
  return coded;
}

}  // namespace OrvanRTC
