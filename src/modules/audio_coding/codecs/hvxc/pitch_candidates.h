// Candidates for the pitch lag of a window: peaks in the autocorrelation of its band-filtered
// prediction residual. All lags are in samples; 0 is none.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_PITCH_CANDIDATES_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_PITCH_CANDIDATES_H_

namespace OrvanRTC {

inline constexpr int kHvxcShortestLag = 21;
inline constexpr int kHvxcLongestLag = 146;

// Highest peak first.
struct HvxcPitchPeaks {
  int count;
  int lags[(kHvxcLongestLag - kHvxcShortestLag) / 2 + 1];
  float autocorrelation[kHvxcLongestLag + 2];

  // 0 for peaks that do not exist.
  float Lag(int peak) const;
  float Value(int peak) const;
  // The highest peak whose lag lies between the two limits, or -1.
  int FindBetween(float shortest, float longest) const;
};

struct HvxcPitchRecord {
  float pitch;
  float dominance;        // how far the chosen peak stands out
  float correlation;      // normalised, at the pitch
  float top_correlation;  // of the highest peak, whatever was chosen
  float top_lag;
};

struct HvxcPitchCandidate {
  HvxcPitchRecord record;
  HvxcPitchPeaks peaks;
};

// What the choice among the peaks goes by besides the window itself.
struct HvxcPitchContext {
  float level;           // of the window's spectrum
  float previous_pitch;  // of the window before
  float previous_correlation;
  float typical_pitch;  // of the talker
  float previous_typical_pitch;
};

// Whether a is close to two or three times b, or to a half or a third of it.
bool IsHarmonicRelative(float a, float b);

// The LPC residual of 256 samples; all zero for a window without energy.
void PitchResidual(const float* samples, float* residual);

enum class HvxcPitchBand { kLow, kHigh };  // below 1000 Hz, above 3100 Hz
void band_pitch_candidates(const float* residual, HvxcPitchBand band,
                           const HvxcPitchContext& context, HvxcPitchCandidate* candidate);

// Chooses among the peaks and fills the record.
void pitch_candidate_select(const HvxcPitchContext& context, HvxcPitchCandidate* candidate);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_PITCH_CANDIDATES_H_
