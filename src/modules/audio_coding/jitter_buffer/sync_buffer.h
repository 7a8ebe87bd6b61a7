// What was played lately, followed by what is decoded and not yet played. Its size never changes.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_SYNC_BUFFER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_SYNC_BUFFER_H_

#include <cstdint>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"

namespace OrvanRTC {

class SyncBuffer : public AudioMultiVector {
 public:
  SyncBuffer(int num_channels, int length)
      : AudioMultiVector(num_channels, length), next_index_(length) {}

  int UnplayedLength() const { return Size() - next_index_; }

  // Appends and drops as many of the oldest samples.
  void PushBack(const AudioMultiVector& other) override;
  // Insertions drop samples from the end.
  void InsertZerosAt(int length, int position);
  void PrependZeros(int length) { InsertZerosAt(length, 0); }
  // Overwrites without growing.
  void ReplaceAt(const AudioMultiVector& other, int length, int position);
  void ReplaceAt(const AudioMultiVector& other, int position) {
    ReplaceAt(other, other.Size(), position);
  }

  // Plays up to length samples per channel; returns how many there were.
  int ReadNextInterleaved(int length, int16_t* destination);

  void Flush();

  int next_index() const { return next_index_; }  // the next sample to play
  void SetNextIndex(int index);
  uint32_t end_timestamp() const { return end_timestamp_; }  // of the sample after the last one
  void AdvanceEndTimestamp(uint32_t increase) { end_timestamp_ += increase; }
  int dtmf_index() const { return dtmf_index_; }  // end of the last telephone tone, 0 for none
  void SetDtmfIndex(int index);

 private:
  int next_index_;
  uint32_t end_timestamp_ = 0;
  int dtmf_index_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_SYNC_BUFFER_H_
