// The playout history and look-ahead, held at a constant size.
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"

#include <algorithm>

#include "system_wrappers/check.h"

namespace OrvanRTC {

void SyncBuffer::PushBack(const AudioMultiVector& other) {
  ENGINE_CHECK(other.Channels() == Channels());
  const int length = other.Size();
  const int moved_in = std::min(length, Size());
  for (int i = 0; i < Channels(); ++i) {
    int16_t* const samples = (*this)[i].data();
    std::copy(samples + moved_in, samples + Size(), samples);  // one memmove
    // If other is longer than the buffer, only its tail is kept: with Size() 10 and 12 new
    // samples, copying starts at the third.
    std::copy_n(other[i].data() + length - moved_in, moved_in, samples + Size() - moved_in);
  }
  // The indexes follow their samples to the left and stop at 0. end_timestamp_ is not moved here;
  // AdvanceEndTimestamp does that.
  next_index_ = std::max(next_index_ - length, 0);
  dtmf_index_ = std::max(dtmf_index_ - length, 0);
}

void SyncBuffer::InsertZerosAt(int length, int position) {
  position = std::min(position, Size());
  length = std::min(length, Size() - position);
  // Dropping first lets the insertion restore the old size. In a buffer of 100, a request for 20
  // zeros at 90 is cut to 10, and the last 10 samples go.
  PopBack(length);
  for (int i = 0; i < Channels(); ++i) (*this)[i].InsertZerosAt(length, position);
  // Zeros inserted exactly at next_index_ end up before it and are not played.
  if (next_index_ >= position) next_index_ = std::min(next_index_ + length, Size());
  // 0 stands for no tone and must not turn into a position.
  if (dtmf_index_ > 0 && dtmf_index_ >= position) {
    dtmf_index_ = std::min(dtmf_index_ + length, Size());
  }
}

void SyncBuffer::ReplaceAt(const AudioMultiVector& other, int length, int position) {
  position = std::min(position, Size());
  OverwriteAt(other, std::min(length, Size() - position), position);
}

int SyncBuffer::ReadNextInterleaved(int length, int16_t* destination) {
  ENGINE_CHECK(destination != nullptr);
  length = std::min(length, UnplayedLength());
  ReadInterleavedAt(next_index_, length, destination);
  next_index_ += length;
  return length;
}

void SyncBuffer::Flush() {
  FillZeros(Size());
  // With the index at the end, UnplayedLength() is 0.
  next_index_ = Size();
  end_timestamp_ = 0;
  dtmf_index_ = 0;
}

void SyncBuffer::SetNextIndex(int index) { next_index_ = std::min(index, Size()); }

void SyncBuffer::SetDtmfIndex(int index) { dtmf_index_ = std::min(index, Size()); }

}  // namespace OrvanRTC
