// Chooses the references of a stream whose receiver tells which ones it has: GOLDEN and ALTREF are
// renewed in turn, one of them always being a picture that was confirmed.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_REF_PICTURE_SELECTOR_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_REF_PICTURE_SELECTOR_H_

#include <cstdint>

namespace OrvanRTC {

// Timestamps count at 90 kHz.
class RefPictureSelector {
 public:
  void Reset();
  void SetRoundTripTime(int32_t ms);
  // The receiver has this reference.
  void OnRpsiReceived(uint64_t picture_id);
  // The receiver lost part of a picture: true when a refresh is due.
  bool OnSliReceived(uint32_t timestamp);
  void OnKeyFrameEncoded(int32_t picture_id);
  // The encoder's flags for the next frame. refresh: it must be predicted from what was confirmed.
  uint32_t FlagsForFrame(int32_t picture_id, bool refresh, uint32_t timestamp);

 private:
  bool update_golden_next_ = true;
  bool golden_is_confirmed_ = false;  // else ALTREF is
  bool any_confirmed_ = false;
  uint32_t last_sent_id_ = 0;
  uint32_t last_update_ = 0;
  uint32_t last_refresh_ = 0;
  uint32_t round_trip_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_REF_PICTURE_SELECTOR_H_
