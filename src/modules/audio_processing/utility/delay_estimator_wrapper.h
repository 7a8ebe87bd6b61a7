// The delay estimator for magnitude spectra, as echo control has them: fixed-point or float.
#ifndef MODULES_AUDIO_PROCESSING_UTILITY_DELAY_ESTIMATOR_WRAPPER_H_
#define MODULES_AUDIO_PROCESSING_UTILITY_DELAY_ESTIMATOR_WRAPPER_H_

#include <cstdint>

namespace OrvanRTC {

struct DelayEstimatorFarend;
struct DelayEstimator;

// Bins 12..43 are compared, so a spectrum has at least 44 values. history_size is the longest delay
// in blocks, at least 2. Null for sizes below that or when memory is short. Initialise before use.
DelayEstimatorFarend* Rtc_CreateDelayEstimatorFarend(int spectrum_size, int history_size);
void Rtc_FreeDelayEstimatorFarend(DelayEstimatorFarend* farend);
int Rtc_InitDelayEstimatorFarend(DelayEstimatorFarend* farend);

// Once a block, before the near end. q_domain is 0..15. 0, or -1 for bad arguments.
int Rtc_AddFarSpectrumFix(DelayEstimatorFarend* farend, const uint16_t* spectrum, int size,
                          int q_domain);
int Rtc_AddFarSpectrumFloat(DelayEstimatorFarend* farend, const float* spectrum, int size);

// The far end must outlive the estimator. A near end that leads by up to max_lookahead blocks is
// still found: every delay then reads that many blocks more.
DelayEstimator* Rtc_CreateDelayEstimator(DelayEstimatorFarend* farend, int max_lookahead);
void Rtc_FreeDelayEstimator(DelayEstimator* estimator);
int Rtc_InitDelayEstimator(DelayEstimator* estimator);

// The delay in blocks after this one; -2 while it is not known, -1 for bad arguments.
int Rtc_DelayEstimatorProcessFix(DelayEstimator* estimator, const uint16_t* near_spectrum, int size,
                                 int q_domain);
int Rtc_DelayEstimatorProcessFloat(DelayEstimator* estimator, const float* near_spectrum, int size);

int Rtc_LastDelay(const DelayEstimator* estimator);
int Rtc_LastDelayQuality(const DelayEstimator* estimator);  // Q14; 16384 is certain

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_UTILITY_DELAY_ESTIMATOR_WRAPPER_H_
