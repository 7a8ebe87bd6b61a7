/*
 * Decides the pitch of each window once the next one is known. pitch_estimate moves the stored
 * frames along by one, gets a candidate from each of two bands, keeps one as the newest, and
 * settles the coded frame between its two neighbours. Alongside runs a typical pitch for the
 * talker, learned from repeated clear lags and dropped when it is not renewed. All state lives in
 * the caller's tracker, so the windows have to come in order, once each.
 */
#include "modules/audio_coding/codecs/hvxc/pitch_tracker.h"

#include <cmath>

#include "modules/audio_coding/codecs/hvxc/frame_format.h"

namespace OrvanRTC {
namespace {

bool IsWithin(float value, float low, float high, float reference) {
  return value > low * reference && value < high * reference;
}

// The low band is preferred; the high one wins only if its peaks are few, its correlation is not
// clearly weaker and its pitch is strictly closer to a known typical pitch.
const HvxcPitchCandidate& band_choice(const HvxcPitchCandidate& high, const HvxcPitchCandidate& low,
                                      float typical_pitch) {
  if (IsWithin(low.record.pitch, 0.96f, 1.04f, high.record.pitch)) return low;
  if (high.peaks.count > 40) return low;
  if (low.record.correlation > 1.2f * high.record.correlation) return low;
  if (typical_pitch == 0) return low;
  const float low_distance = std::abs(low.record.pitch - typical_pitch);
  return low_distance <= std::abs(high.record.pitch - typical_pitch) ? low : high;
}

// previous_pitch is left alone, so callers that want to keep the old value copy it first.
void ForgetTypicalPitch(HvxcTypicalPitch* typical) {
  typical->pitch = 0;
  typical->misses = 0;
}

// The part of the update that a frame with a clear pitch brings.
void ConfirmTypicalPitch(const HvxcPitchRecord& record, float previous_pitch,
                         HvxcTypicalPitch* typical) {
  const float lag = record.top_lag;
  const bool repeated = std::abs(lag - typical->last_top_lag) <= 7;
  const bool octave_off =
      IsHarmonicRelative(typical->pitch, lag) || IsHarmonicRelative(previous_pitch, lag);
  // One clear frame is not enough: the first only sets confirmed and last_top_lag, and a second in
  // a row within 7 samples of it makes the lag typical. A lag that is a multiple or fraction of a
  // known pitch needs a correlation above 0.65.
  if (typical->confirmed && repeated && (!octave_off || record.correlation > 0.65f)) {
    typical->previous_pitch = typical->pitch;
    typical->pitch = lag;
    typical->misses = 0;
  } else {
    typical->confirmed = true;
    if (IsWithin(lag, 0.8f, 1.2f, typical->last_top_lag) &&
        !IsWithin(typical->pitch, 0.8f, 1.2f, typical->last_top_lag)) {
      ForgetTypicalPitch(typical);
    }
  }
  typical->last_top_lag = lag;
  // A typical pitch of 80 survives a lag of 40, being its double, but not a lag of 60, which is
  // neither near nor related.
  if (!IsWithin(typical->pitch, 0.8f, 1.2f, lag) && !IsHarmonicRelative(lag, typical->pitch)) {
    ForgetTypicalPitch(typical);
  }
}

void typical_pitch_update(const HvxcPitchRecord& record, float previous_pitch,
                          const HvxcFrameClass& frame, HvxcTypicalPitch* typical) {
  const float lag = record.top_lag;
  const bool expected = IsWithin(lag, 0.6f, 1.8f, typical->pitch) && record.correlation > 0.39f &&
                        frame.level > 2000 && lag <= 100;
  const bool repeated =
      record.correlation > 0.3f && frame.level > 400 && std::abs(lag - typical->last_top_lag) <= 7;
  if (expected || record.correlation > 0.65f || repeated) {
    ConfirmTypicalPitch(record, previous_pitch, typical);
  } else {
    typical->confirmed = false;
  }

  // The frame that sets the pitch ends with misses at 1, four more raise it to 5, and the fifth
  // without renewal forgets the pitch. If none is found after that, the same branch later clears
  // previous_pitch too.
  if (typical->misses >= 5) {
    typical->previous_pitch = typical->pitch;
    ForgetTypicalPitch(typical);
  } else {
    ++typical->misses;
  }
  typical->silent_frames = frame.voicing == 0 ? typical->silent_frames + 1 : 0;
  // Four frames in a row with voicing 0 drop the pitch without saving it in previous_pitch.
  if (typical->silent_frames >= 4) {
    typical->pitch = 0;
    typical->silent_frames = 0;
  }
}

// The coded frame's pitch, unless its neighbour is surer: then the coded frame's highest peak near
// the neighbour's pitch.
float search_near(const HvxcPitchCandidate& coded, const HvxcPitchRecord& neighbour) {
  const HvxcPitchRecord& record = coded.record;
  if (record.correlation >= neighbour.correlation || record.correlation > 0.7f) return record.pitch;
  const float energy = coded.peaks.autocorrelation[0];
  if (!(energy > 0)) return 0;
  const int peak = coded.peaks.FindBetween(0.81f * neighbour.pitch, 1.2f * neighbour.pitch);
  // With no usable peak of its own, the frame borrows the neighbour's pitch.
  if (peak < 0 || coded.peaks.Value(peak) < 0.1f * energy) return std::floor(neighbour.pitch);
  return coded.peaks.Lag(peak);
}

float pitch_track_final_delayed(const HvxcPitchRecord& before, const HvxcPitchCandidate& coded,
                                const HvxcPitchRecord& after, float typical, bool before_voiced) {
  const float pitch = coded.record.pitch;
  const auto near_surer_neighbour = [&] {
    return search_near(coded, before.correlation > after.correlation ? before : after);
  };
  if (typical == 0) {
    if (!before_voiced) return search_near(coded, after);
    if (IsHarmonicRelative(before.pitch, after.pitch)) return search_near(coded, before);
    return near_surer_neighbour();
  }

  // Which of the three pitches are an octave or so off the typical one.
  const bool before_off = IsHarmonicRelative(before.pitch, typical);
  const bool coded_off = IsHarmonicRelative(pitch, typical);
  const bool after_off = IsHarmonicRelative(after.pitch, typical);
  if (!before_voiced || before_off) {
    // With typical 50, before 100, coded 100 and after 52, only the last is in place and 52 is
    // returned. If all three are off, the typical pitch itself is used.
    if (coded_off) return after_off ? typical : after.pitch;
    return after_off ? pitch : search_near(coded, after);
  }
  if (coded_off) return before.pitch;
  // From here the previous and the coded pitch both fit the typical one; a neighbour that
  // disagrees by a harmonic step is left out.
  if (after_off || IsHarmonicRelative(after.pitch, pitch)) return search_near(coded, before);
  return IsHarmonicRelative(before.pitch, pitch) ? search_near(coded, after)
                                                 : near_surer_neighbour();
}

}  // namespace

HvxcPitchEstimate pitch_estimate(const HvxcAnalysisWindow& newest, int32_t previous_vuv,
                                 HvxcPitchTracker* tracker) {
  const HvxcFrameClass frame =
      frame_classifier(newest.magnitudes, newest.filtered, &tracker->classifier);
  // The shift has to precede the new candidates. The record moved into before carries the pitch
  // settled by the last call.
  tracker->before = tracker->coded.record;
  tracker->coded = tracker->newest;

  // Taken before typical_pitch_update changes it, so the candidates and the final decision use the
  // same value.
  const float typical_pitch = tracker->typical.pitch;
  const HvxcPitchRecord& previous = tracker->coded.record;
  const HvxcPitchContext context = {frame.level, previous.pitch, previous.correlation,
                                    typical_pitch, tracker->typical.previous_pitch};
  float residual[kHvxcWindowSamples];
  PitchResidual(newest.samples, residual);
  HvxcPitchCandidate high;
  HvxcPitchCandidate low;
  band_pitch_candidates(residual, HvxcPitchBand::kHigh, context, &high);
  band_pitch_candidates(residual, HvxcPitchBand::kLow, context, &low);
  tracker->newest = band_choice(high, low, typical_pitch);
  typical_pitch_update(tracker->newest.record, previous.pitch, frame, &tracker->typical);

  const float pitch = pitch_track_final_delayed(
      tracker->before, tracker->coded, tracker->newest.record, typical_pitch, previous_vuv != 0);
  // Written last, because the context and the update above need the pitch as first chosen. The
  // correlation is not adjusted to a replaced pitch.
  tracker->coded.record.pitch = pitch;
  return {pitch == 0 ? kHvxcUnvoicedPitch : pitch, tracker->coded.record.correlation,
          high.record.top_correlation};
}

}  // namespace OrvanRTC
