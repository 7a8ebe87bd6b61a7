/*
 * Turns a receiver's confirmations and loss reports into the encoder's reference flags.
 * FlagsForFrame renews GOLDEN or ALTREF and notes the picture's id; OnRpsiReceived matches that
 * id, builds on the renewed buffer from then on and turns to the other one. A key frame voids
 * earlier confirmations, so OnKeyFrameEncoded has to be told of it.
 */
#include "modules/video_coding/codecs/vp8/ref_picture_selector.h"

#include <algorithm>

#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kPictureIdMask = 0x3FFF;  // what receivers send back
constexpr uint32_t kTicksPerMs = 90;
constexpr uint32_t kShortestInterval = 10 * kTicksPerMs;
constexpr double kRoundTripConfidence = 1.33;

}  // namespace

void RefPictureSelector::Reset() { *this = RefPictureSelector(); }

void RefPictureSelector::SetRoundTripTime(int32_t ms) {
  round_trip_ = static_cast<uint32_t>(std::max(ms, 0)) * kTicksPerMs;
}

void RefPictureSelector::OnRpsiReceived(uint64_t picture_id) {
  // Anything but the latest renewal or key frame is ignored; ids are compared by their low 14
  // bits.
  if (((picture_id ^ last_sent_id_) & kPictureIdMask) != 0) return;
  any_confirmed_ = true;
  golden_is_confirmed_ = update_golden_next_;
  update_golden_next_ = !update_golden_next_;
}

bool RefPictureSelector::OnSliReceived(uint32_t timestamp) {
  // Unsigned subtraction holds across the timestamp's wrap.
  if (timestamp - last_refresh_ <= round_trip_) return false;
  last_refresh_ = timestamp;
  return true;
}

void RefPictureSelector::OnKeyFrameEncoded(int32_t picture_id) {
  last_sent_id_ = static_cast<uint32_t>(picture_id);
  any_confirmed_ = false;
}

uint32_t RefPictureSelector::FlagsForFrame(int32_t picture_id, bool refresh, uint32_t timestamp) {
  uint32_t flags = 0;
  if (refresh && any_confirmed_) {
    flags = VP8_EFLAG_NO_PREDICT_LAST |
            (golden_is_confirmed_ ? VP8_EFLAG_NO_PREDICT_ALTREF : VP8_EFLAG_NO_PREDICT_GOLDEN);
  }
  const auto interval =
      std::max(kShortestInterval,
               static_cast<uint32_t>(static_cast<double>(round_trip_) * kRoundTripConfidence));
  // For a round trip of 100 ms the interval is about 133 ms. A renewal that stays unconfirmed is
  // repeated in the same buffer, so the confirmed one survives.
  if (any_confirmed_ && timestamp - last_update_ > interval) {
    last_sent_id_ = static_cast<uint32_t>(picture_id);
    last_update_ = timestamp;
    return flags | VP8_EFLAG_NO_PREDICT_LAST |
           (update_golden_next_
                ? VP8_EFLAG_NO_PREDICT_GOLDEN | VP8_EFLAG_FORCE_GOLDEN | VP8_EFLAG_NO_UPDATE_ALTREF
                : VP8_EFLAG_NO_PREDICT_ALTREF | VP8_EFLAG_FORCE_ALTREF |
                      VP8_EFLAG_NO_UPDATE_GOLDEN);
  }
  return flags | VP8_EFLAG_NO_UPDATE_GOLDEN | VP8_EFLAG_NO_UPDATE_ALTREF |
         (golden_is_confirmed_ ? VP8_EFLAG_NO_PREDICT_ALTREF : VP8_EFLAG_NO_PREDICT_GOLDEN);
}

}  // namespace OrvanRTC
