// Codes with a parameter record, and looks at the pictures as a decoder does.
#include <algorithm>
#include <cstring>

#include "h264_encoder/control/encoder.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/records.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// The pictures that a decoder holds: references, and those whose time to be shown hasn't come. It
// decodes and shows one after the other, as many pictures later as reordering takes.
class DecodedPictures {
 public:
  // Whether the picture finds room in the buffer that the stream promises to do with.
  bool Take(const h264_t& h) {
    // Works on the state the encoder has right after coding a picture, so it is called once for
    // each, in coding order.
    const int now = h.i_frame;
    const bool reference = h.i_nal_ref_idc > 0;
    // An IDR picture ends every earlier reference, but those not yet shown keep their place until
    // their time comes.
    if (h.sh.i_idr_pic_id >= 0) {
      for (Picture& p : held_) p.reference = false;
    } else if (reference) {
      Unmark(h);
    }
    // With fdec->i_frame at 3 and one reordered picture, shown_at is 4: unless it is a reference,
    // the picture leaves as soon as i_frame reaches 4. The new picture goes in before the
    // clearing, so one that is due at once takes no room.
    held_.push_back(
        {h.sh.i_frame_num, h.fdec->i_frame + h.sps.vui.i_num_reorder_frames, reference});
    std::erase_if(held_, [now](const Picture& p) { return !p.reference && p.shown_at <= now; });
    // A stream without the restriction promises no buffer size, so there is nothing to exceed.
    return !h.sps.vui.b_bitstream_restriction ||
           held_.size() <= static_cast<size_t>(h.sps.vui.i_max_dec_frame_buffering);
  }

 private:
  struct Picture {
    int frame_num;
    int shown_at;
    bool reference;
  };

  // Follows the two ways of H.264 to drop references: by commands that name them or, without
  // commands, by a sliding window. With i_num_ref_frames at 2 and two references held, the older
  // one goes before the new picture is added; held_ is in decoding order, so the first found is
  // the oldest.
  void Unmark(const h264_t& h) {
    for (int i = 0; i < h.sh.i_mmco_command_count; ++i) {
      for (Picture& p : held_) p.reference &= p.frame_num != h.sh.mmco[i].i_frame_num;
    }
    const auto is_reference = [](const Picture& p) { return p.reference; };
    const auto count = std::count_if(held_.begin(), held_.end(), is_reference);
    if (h.sh.i_mmco_command_count == 0 && count >= h.sps.i_num_ref_frames)
      std::find_if(held_.begin(), held_.end(), is_reference)->reference = false;
  }

  std::vector<Picture> held_;  // as they were decoded
};

// Lengths in front of the units become start codes.
std::vector<uint8_t> ToAnnexB(std::vector<uint8_t> unit) {
  // Works in place because length and start code both take four bytes. The size is read before it
  // is overwritten and leaves out its own prefix: a length of 5 at offset 0 puts the next prefix
  // at 9.
  for (size_t at = 0; at + 4 <= unit.size();) {
    uint8_t* const prefix = unit.data() + at;
    const size_t size = size_t{prefix[0]} << 24 | prefix[1] << 16 | prefix[2] << 8 | prefix[3];
    std::memcpy(prefix, "\0\0\0\1", 4);
    at += 4 + size;
  }
  return unit;
}

}  // namespace

// Counts of zero are passed over. With 100 pictures, 98 coded, 98 shown and 1 different, the text
// is "2 not coded, 1 different".
std::string H264RecordVerdict::Faults(int pictures) const {
  std::string faults;
  const auto tell = [&faults](int count, const std::string& what) {
    if (count) faults += (faults.empty() ? "" : ", ") + std::to_string(count) + " " + what;
  };
  tell(pictures - coded, "not coded");
  tell(coded - shown, "not shown");
  tell(different, "different");
  tell(out_of_time, "out of time");
  tell(without_room, "without room");
  return faults;
}

// Codes the film, keeps each reconstruction under its display time, and compares them with the
// decoder's output once both are complete. A refused record returns a verdict of zeros, which
// Faults reports as pictures not coded.
H264RecordVerdict JudgeRecord(const H264RecordTrial& trial) {
  H264RecordVerdict verdict;
  h264_t* const h = h264_encoder_open(trial.param);
  if (!h) return verdict;
  H264Decoder decoder(true);
  DecodedPictures decoded;
  std::map<int64_t, DrawnPicture> held;  // by the time when they are shown
  std::vector<DrawnPicture> shown;
  DrawnPicture picture;
  int64_t last_dts = INT64_MIN;
  for (int i = 0;; ++i) {
    const bool more = i < trial.pictures;
    DrawnPicture source = more ? trial.film(i) : DrawnPicture();
    h264_picture_t in = {};
    // Ten ticks for each picture let the source be found again from the output: a pts of 70
    // belongs to picture 7.
    in.i_pts = 10 * i;
    in.img.i_csp = trial.param.i_csp;
    for (int k = 0; k < 3; ++k) {
      in.img.plane[k] = source.plane[k].data();
      in.img.i_stride[k] = k ? source.ChromaWidth() : source.width;
    }
    if (more && trial.prepare) trial.prepare(&in);
    h264_nal_t* nal;
    int nals;
    h264_picture_t out = {};
    const int size = h264_encoder_encode(h, &nal, &nals, more ? &in : nullptr, &out);
    // Once the film is over, null input empties the encoder, and the first empty answer ends the
    // loop. Before that, an empty answer only means that pictures are being held back.
    if (size <= 0 && !more) break;
    if (size <= 0) continue;
    ++verdict.coded;
    ++verdict.types[out.i_type];
    verdict.without_room += !decoded.Take(*h);
    // Decoding times have to rise strictly and must not lie after the display time.
    verdict.out_of_time += out.i_dts <= last_dts || out.i_dts > out.i_pts;
    last_dts = out.i_dts;
    if (trial.on_picture) trial.on_picture(*h, out);
    const DrawnPicture reconstruction = Reconstruction({.enc = h, .pic = {}});
    // Lossless coding must also match the source, so the film has to draw the same picture each
    // time it is asked for an index.
    if (h->mb.b_lossless)
      verdict.different += reconstruction != trial.film(static_cast<int>(out.i_pts / 10));
    held.emplace(out.i_pts, reconstruction);
    std::vector<uint8_t> unit(nal->p_payload, nal->p_payload + size);
    if (!trial.param.b_annexb) unit = ToAnnexB(std::move(unit));
    verdict.stream.insert(verdict.stream.end(), unit.begin(), unit.end());
    if (decoder.Decode(unit, &picture)) shown.push_back(picture);
  }
  while (decoder.Decode({}, &picture)) shown.push_back(picture);
  verdict.shown = static_cast<int>(shown.size());
  auto next = shown.begin();
  // The map runs in display order, as does the reordering decoder, so pictures are paired by
  // position. One that is missing in the middle makes later pairs differ as well; a shortfall also
  // shows as coded minus shown.
  for (const auto& [pts, expected] : held) {
    if (next == shown.end()) break;
    verdict.different += *next++ != expected;
  }
  verdict.stat = h->stat;
  h264_encoder_close(h);
  return verdict;
}

}  // namespace OrvanRTC
