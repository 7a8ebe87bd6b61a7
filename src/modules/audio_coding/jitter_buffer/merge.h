// Joins newly decoded audio to the concealment that was played before it.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_MERGE_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_MERGE_H_

#include <cstdint>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"

namespace OrvanRTC {

class Expand;
class SyncBuffer;

class Merge {
 public:
  Merge(int fs_hz, int num_channels, Expand* expand, SyncBuffer* sync_buffer);

  // length counts the samples of all channels; output must be empty. Returns the samples per
  // channel beyond those that the sync buffer held.
  int Process(const int16_t* decoded, int length, int16_t* external_mute_factors,
              AudioMultiVector* output);
  int FutureSamplesNeeded() const { return fs_hz_ / 100 * num_channels_; }

 private:
  // Fills expanded_ with what the sync buffer still holds, and concealment behind it. Returns the
  // length of the former.
  int GetExpandedSignal();
  // Q14, below unity when the decoded audio is the louder one.
  int MuteFactor(const int16_t* decoded, int length, const int16_t* expanded, int* expanded_max,
                 int* decoded_max) const;
  // Where in expanded_ the decoded audio fits best.
  int FindBestOffset(const int16_t* decoded, int decoded_length, int start_position,
                     int expanded_max, int decoded_max);

  const int fs_hz_;
  const int num_channels_;
  const int fs_mult_;
  const int timestamps_per_10ms_;
  Expand* const expand_;
  SyncBuffer* const sync_buffer_;
  AudioMultiVector expanded_;
  AudioMultiVector period_;  // work areas, kept so that nothing is allocated
  AudioMultiVector input_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_MERGE_H_
