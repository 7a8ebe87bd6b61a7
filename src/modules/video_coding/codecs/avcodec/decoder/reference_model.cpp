#include "modules/video_coding/codecs/avcodec/decoder/reference_model.h"

#include <algorithm>
#include <utility>

namespace OrvanRTC {
namespace {

int MaxFrameNum(const ReceivedSps& sps) { return 1 << sps.log2_max_frame_num; }

int WrappedFrameNum(const ReceivedSps& sps, int64_t frame_num) {
  return static_cast<int>(frame_num & (MaxFrameNum(sps) - 1));
}

// PicNum: frame numbers above the current one are from before the last wrap.
int PictureNumber(const ReceivedSlice& slice, int frame_num) {
  return frame_num > slice.frame_num ? frame_num - MaxFrameNum(slice.sps) : frame_num;
}

// The encoder never writes these; the pictures after them wait for the next intra picture.
bool IsBeyondModel(const ReceivedSlice& slice) {
  if (slice.idr) return slice.frame_num != 0;
  return std::any_of(
      slice.memory_operations.begin(),
      slice.memory_operations.begin() + slice.memory_operation_count,
      [](const MemoryOperation& entry) { return entry.operation == 3 || entry.operation == 5; });
}

}  // namespace

void H264ReferenceModel::Flush() {
  pictures_.clear();
  last_was_kept_ = false;
  last_reference_frame_num_ = -1;
  width_ = height_ = 0;
  order_count_msb_ = order_count_lsb_ = 0;
  last_order_count_.reset();
  frame_num_offset_ = last_frame_num_ = 0;
}

bool H264ReferenceModel::Judge(const ReceivedAccessUnit& unit, uint32_t sender_number) {
  const ReceivedSlice& slice = *unit.slice;
  const bool intra = slice.type == ReceivedSliceType::kI;
  last_was_kept_ = false;
  if (IsBeyondModel(slice)) {
    Flush();
    return true;
  }
  const bool other_size = slice.sps.width != width_ || slice.sps.height != height_;
  if (other_size && !intra) return false;
  if (other_size || slice.idr) Flush();
  if (!slice.idr) {
    // Two references with one number: the first one arrived, so this cannot be what was meant.
    if (slice.frame_num == last_reference_frame_num_) return !slice.reference;
    FillGap(slice);
  }

  Picture current;
  current.frame_num = slice.frame_num;
  current.order_count = OrderCount(slice);
  if (BeganAnew(slice, current.order_count)) {
    Flush();
    if (!intra) return false;
    current.order_count = OrderCount(slice);
  }
  if (slice.type != ReceivedSliceType::kB) last_order_count_ = current.order_count;
  current.sender_number = sender_number;
  current.intact = intra || ReferencesAreIntact(unit, current.order_count);
  if (slice.reference) {
    Mark(slice, &current);
    // The operation that ends a long-term picture may have been lost; then the oldest one goes.
    while (!MakeRoom(slice.sps)) pictures_.erase(pictures_.begin());
    pictures_.push_back(current);
    last_was_kept_ = true;
    last_reference_frame_num_ = slice.frame_num;
  }
  width_ = slice.sps.width;
  height_ = slice.sps.height;
  return current.intact;
}

// Every frame number that never came was a reference picture.
void H264ReferenceModel::FillGap(const ReceivedSlice& slice) {
  const int missing =
      WrappedFrameNum(slice.sps, int64_t{slice.frame_num} - last_reference_frame_num_ - 1);
  if (missing == 0) return;
  const int kept = std::min(missing, std::max(slice.sps.max_num_ref_frames, 1));
  for (int i = 0; i < kept; ++i) {
    Picture picture;
    picture.frame_num = WrappedFrameNum(slice.sps, slice.frame_num - kept + i);
    picture.order_count = 2 * i;
    if (MakeRoom(slice.sps)) pictures_.push_back(picture);
  }
  last_reference_frame_num_ = WrappedFrameNum(slice.sps, slice.frame_num - 1);
}

int H264ReferenceModel::OrderCount(const ReceivedSlice& slice) {
  if (slice.sps.pic_order_cnt_type == 2) {
    if (slice.frame_num < last_frame_num_) frame_num_offset_ += MaxFrameNum(slice.sps);
    last_frame_num_ = slice.frame_num;
    return 2 * (frame_num_offset_ + slice.frame_num) - (slice.reference ? 0 : 1);
  }
  const int range = 1 << slice.sps.log2_max_pic_order_cnt_lsb;
  const int lsb = slice.pic_order_cnt_lsb;
  int msb = order_count_msb_;
  if (order_count_lsb_ - lsb >= range / 2) msb += range;
  if (lsb - order_count_lsb_ > range / 2) msb -= range;
  if (slice.reference) {
    order_count_msb_ = msb;
    order_count_lsb_ = lsb;
  }
  return msb + lsb;
}

// Frame numbers after a lost IDR picture may be just those expected. The order count tells: it only
// goes back with such a picture.
bool H264ReferenceModel::BeganAnew(const ReceivedSlice& slice, int order_count) const {
  return !slice.idr && slice.type != ReceivedSliceType::kB && slice.sps.pic_order_cnt_type == 0 &&
         last_order_count_ && order_count <= *last_order_count_;
}

bool H264ReferenceModel::ReferencesAreIntact(const ReceivedAccessUnit& unit,
                                             int order_count) const {
  const int lists = unit.slice->type == ReceivedSliceType::kB ? 2 : 1;
  for (int list = 0; list < lists; ++list) {
    const Picture* const first = FirstReference(*unit.slice, order_count, list);
    if (!first || !first->intact) return false;
    const std::optional<uint32_t>& expected = unit.expected_references[list];
    if (expected && first->sender_number != *expected) return false;
  }
  return true;
}

// What stands first in the list; null for none.
const H264ReferenceModel::Picture* H264ReferenceModel::FirstReference(const ReceivedSlice& slice,
                                                                      int order_count,
                                                                      int list) const {
  const ReferenceMove& move = slice.moves[list];
  if (move.operation != 3) {
    const int64_t distance =
        move.operation == 0 ? -int64_t{move.number} - 1 : int64_t{move.number} + 1;
    const int frame_num = WrappedFrameNum(slice.sps, slice.frame_num + distance);
    const auto named =
        std::find_if(pictures_.begin(), pictures_.end(), [&](const Picture& picture) {
          if (picture.long_term != (move.operation == 2)) return false;
          return picture.long_term ? picture.long_term_index == move.number
                                   : picture.frame_num == frame_num;
        });
    return named != pictures_.end() ? &*named : nullptr;
  }

  // Lower keys stand further in front.
  const auto key = [&](const Picture& picture) -> std::pair<int, int64_t> {
    if (picture.long_term) return {2, picture.long_term_index};
    if (slice.type == ReceivedSliceType::kP) {
      return {0, -PictureNumber(slice, picture.frame_num)};
    }
    const bool earlier = picture.order_count < order_count;
    return {earlier == (list == 0) ? 0 : 1,
            earlier ? -int64_t{picture.order_count} : picture.order_count};
  };
  const auto first =
      std::min_element(pictures_.begin(), pictures_.end(),
                       [&](const Picture& a, const Picture& b) { return key(a) < key(b); });
  return first != pictures_.end() ? &*first : nullptr;
}

void H264ReferenceModel::Mark(const ReceivedSlice& slice, Picture* current) {
  if (slice.idr) {
    current->long_term = slice.long_term_reference;
    return;
  }
  for (int i = 0; i < slice.memory_operation_count; ++i) {
    const auto [operation, number] = slice.memory_operations[i];
    std::erase_if(pictures_, [&, operation = operation, number = number](const Picture& picture) {
      switch (operation) {
        case 1:
          return !picture.long_term &&
                 PictureNumber(slice, picture.frame_num) == slice.frame_num - int64_t{number} - 1;
        case 2:
        case 6:
          return picture.long_term && picture.long_term_index == number;
        default:  // 4: all from this index on
          return picture.long_term && picture.long_term_index >= number;
      }
    });
    if (operation == 6) {
      current->long_term = true;
      current->long_term_index = number;
    }
  }
}

// The oldest short-term pictures go; false when there is still no room.
bool H264ReferenceModel::MakeRoom(const ReceivedSps& sps) {
  while (pictures_.size() >= static_cast<size_t>(std::max(sps.max_num_ref_frames, 1))) {
    const auto oldest = std::find_if(pictures_.begin(), pictures_.end(),
                                     [](const Picture& kept) { return !kept.long_term; });
    if (oldest == pictures_.end()) return false;
    pictures_.erase(oldest);
  }
  return true;
}

}  // namespace OrvanRTC
