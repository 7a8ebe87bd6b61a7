// Which width of the way explains the reports. For each of some widths it plays through how long
// the pictures would have waited on such a way, and the reports of a full way come as late as one
// of these says. Jitter, and a way that became longer, make them late, too, but no width explains
// when.
#ifndef MODULES_VBFEC_DECISIONS_WIDTH_TRIALS_H_
#define MODULES_VBFEC_DECISIONS_WIDTH_TRIALS_H_

#include <array>
#include <cstdint>
#include <optional>

#include "modules/vbfec/decisions/sent_picture.h"

namespace OrvanRTC {

// Times in ms, rates in kbit/s; without a lock of its own.
class WidthTrials {
 public:
  WidthTrials();
  // In the order in which they left, also those that got lost.
  void OnPicture(const SentPicture& picture);
  // On that picture. took_ms: since it left.
  void OnReport(int64_t took_ms);

  struct Width {
    double kbps = 0;
    double free_ms = 0;  // when that picture had passed
  };
  // None while the reports don't vary enough to tell, or no width tells it.
  std::optional<Width> Explanation() const;

 private:
  // A way that all pictures pass, too.
  struct Trial {
    double kbps = 0;       // 0: no picture waits
    double free_ms = 0;    // when the last one has passed
    double waited_ms = 0;  // the last one
    // Of the time until the reports without that wait, on average over the last dozen.
    double mean_ms = 0;
    double variance = 0;
  };

  std::array<Trial, 23> trials_;  // the first one without a limit, the last one as good as free
  int reports_ = 0;               // up to a dozen
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WIDTH_TRIALS_H_
