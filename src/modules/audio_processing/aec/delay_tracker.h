// Knows how long a sample takes from the playout through loudspeaker, room and microphone back into
// the canceller, and where in the queue of played blocks the canceller therefore has to read. The
// devices state that delay; when the echo shows that they are wrong, it is corrected.
#ifndef MODULES_AUDIO_PROCESSING_AEC_DELAY_TRACKER_H_
#define MODULES_AUDIO_PROCESSING_AEC_DELAY_TRACKER_H_

#include <cstdint>

#include "modules/audio_processing/aec/aec_core.h"
#include "modules/audio_processing/utility/start_delay.h"

namespace OrvanRTC {

class DelayTracker {
 public:
  DelayTracker() = default;
  explicit DelayTracker(int rate_factor) : rate_factor_(rate_factor) {}  // 1 at 8000 Hz, else 2

  // Both stay on until a new initialisation. The early correction does not wait for the first
  // periodic check, which comes after five seconds.
  void EnableCorrection(bool early);
  bool is_correction_enabled() const { return corrects_; }

  // Measures the device before anything is cancelled. Once a block while is_starting; frames is the
  // length of the block in frames of 80 samples.
  void MeasureAtStart(AecCore* core, int device_delay_ms, int frames);
  bool is_starting() const { return is_starting_; }

  // Once a block after that.
  // far_is_resampled: the queue then is uneven by a sample.
  void Update(AecCore* core, int device_delay_ms, bool far_is_resampled, int return_loss_db);

  int known_delay() const { return known_delay_ > 0 ? known_delay_ : 0; }  // samples
  int correction_ms() const { return correction_ms_; }

 private:
  // ms by which the far end has to be read earlier than with delay_ms; 0 when all is well.
  int FindCorrection(AecCore* core, int delay_ms, int return_loss_db);
  bool CheckEstimate(AecCore* core, int delay_ms, int return_loss_db, int* estimate_ms);
  bool AgreesWithLastCheck(int estimate_ms, int deviation_ms, float fraction_poor, int quality);
  void FollowBuffer(int delay);

  int rate_factor_ = 1;

  // Start.
  bool is_starting_ = true;
  bool is_measuring_ = true;
  StartDelay start_delay_;
  int startup_partitions_ = 0;  // of the far end, before the canceller begins

  // The delay in samples: as it is now, smoothed, and as the core has been told.
  int smoothed_delay_ = 0;
  int known_delay_ = 0;
  int last_difference_ = 0;
  int change_blocks_ = 0;
  float usual_jitter_ = 0;

  // Correction.
  bool corrects_ = false, corrects_early_ = false;
  bool first_check_done_ = false;
  int correction_ms_ = 0;
  int check_blocks_ = 0;
  int checks_on_hold_ = 0;
  int last_estimate_ms_ = 0, last_quality_ = 0;
  float last_fraction_poor_ = -1;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_DELAY_TRACKER_H_
