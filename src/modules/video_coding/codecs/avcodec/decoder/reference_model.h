// What a decoder holds to predict from, followed by the slice headers alone: tells whether the
// references of a picture came through. Frames only, one active reference a list.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_REFERENCE_MODEL_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_REFERENCE_MODEL_H_

#include <cstdint>
#include <optional>
#include <vector>

#include "modules/video_coding/codecs/avcodec/decoder/access_unit_syntax.h"

namespace OrvanRTC {

class H264ReferenceModel {
 public:
  H264ReferenceModel() { pictures_.reserve(kMaxH264References); }

  // False when the picture refers to one that is missing or damaged. sender_number is the number
  // that the sender gave the picture.
  bool Judge(const ReceivedAccessUnit& unit, uint32_t sender_number);

  // The last judged picture did not decode, whatever its references.
  void MarkDamaged() {
    if (last_was_kept_) pictures_.back().intact = false;
  }

  // A picture that cannot be judged; the others stay as they are.
  void PassOver() { last_was_kept_ = false; }

  void Flush();

 private:
  struct Picture {
    bool long_term = false;
    bool intact = false;
    int frame_num = 0;
    int order_count = 0;
    uint32_t long_term_index = 0;
    uint32_t sender_number = 0;
  };

  void FillGap(const ReceivedSlice& slice);
  int OrderCount(const ReceivedSlice& slice);
  bool BeganAnew(const ReceivedSlice& slice, int order_count) const;
  bool ReferencesAreIntact(const ReceivedAccessUnit& unit, int order_count) const;
  const Picture* FirstReference(const ReceivedSlice& slice, int order_count, int list) const;
  void Mark(const ReceivedSlice& slice, Picture* current);
  bool MakeRoom(const ReceivedSps& sps);

  std::vector<Picture> pictures_;  // in the order of their arrival
  bool last_was_kept_ = false;     // the last judged picture is the last of these
  int last_reference_frame_num_ = -1;
  int64_t width_ = 0;  // of the last judged picture
  int64_t height_ = 0;
  // Of the last reference picture, for the order count's high bits.
  int order_count_msb_ = 0;
  int order_count_lsb_ = 0;
  std::optional<int> last_order_count_;  // of P and I pictures, which are shown as they come
  // Of the last picture, where the order follows the frame number.
  int frame_num_offset_ = 0;
  int last_frame_num_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_REFERENCE_MODEL_H_
