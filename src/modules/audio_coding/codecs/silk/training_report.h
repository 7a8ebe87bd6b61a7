// What the generator of the trained tables (tools/train_silk_tables) hears from the encoder. Only
// its own build of the codec defines SILK_TRAINING; elsewhere a report is nothing.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_TRAINING_REPORT_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_TRAINING_REPORT_H_

#ifdef SILK_TRAINING

#include <cstdint>

namespace OrvanRTC {

struct SilkNlsfReport {
  int order, signal_type;
  const float* nlsf;  // before quantisation
  const float* weights;
  float mu;
};

struct SilkLtpReport {
  const float (*taps)[5];  // before quantisation
  const float (*weights)[5][5];
  float mu;
  const float* residual;  // the whitened frame, behind its history
  const int32_t* lags;
  int subframe_length;
};

struct SilkPulseReport {
  int signal_type, offset_type, rate_level;
  int blocks;
  const int* totals;  // by block
  const int* shifts;
  const int8_t* pulses;
};

class SilkTrainingListener {
 public:
  virtual ~SilkTrainingListener() = default;
  virtual void OnNlsf(const SilkNlsfReport& report) = 0;
  virtual void OnLtp(const SilkLtpReport& report) = 0;
  virtual void OnQuantizedLtp(const float (*taps)[5]) = 0;
  virtual void OnPulses(const SilkPulseReport& report) = 0;
  // Any symbol; the address of its table says what it is.
  virtual void OnSymbol(const uint16_t* cdf, int symbol) = 0;
};

// Of this thread; null while nobody listens.
inline thread_local SilkTrainingListener* silk_training_listener = nullptr;

}  // namespace OrvanRTC

#define SILK_TRAINING_REPORT(report) \
  if (silk_training_listener != nullptr) silk_training_listener->report

#else

#define SILK_TRAINING_REPORT(report) static_cast<void>(0)

#endif  // SILK_TRAINING

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_TRAINING_REPORT_H_
