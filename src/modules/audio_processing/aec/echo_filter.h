// The model of the room: an adaptive filter over the last twelve blocks that were played.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_FILTER_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_FILTER_H_

#include "modules/audio_processing/aec/echo_spectrum.h"

namespace OrvanRTC {

constexpr int kFilterPartitions = 12;

class EchoFilter {
 public:
  explicit EchoFilter(int rate_hz = 16000);

  // Once a block, in this order. The windowed spectrum is only kept for AlignedFar.
  void PushFar(const EchoSpectrum& far, const EchoSpectrum& windowed_far);
  void EstimateEcho(EchoSpectrum* echo) const;
  // error is what the estimate left over. Little is learnt from it while somebody talks here.
  void Adapt(const EchoSpectrum& error, const float far_power[kEchoBins], bool near_talks);

  void Forget();  // the room has to be learnt anew
  // The echo comes that many samples later, or earlier, and sounds as before.
  void Move(int samples);
  const EchoSpectrum& weights(int partition) const { return weights_[partition]; }
  // Finds the partition through which most of the echo goes; AlignedFar is the windowed far end of
  // that one.
  void FindLoudestPartition();
  int loudest_partition() const { return loudest_partition_; }
  const EchoSpectrum& AlignedFar() const { return windowed_far_[Slot(loudest_partition_)]; }

 private:
  int Slot(int partition) const { return (partition + newest_) % kFilterPartitions; }

  float step_;
  float error_limit_;
  int newest_ = 0;  // slot of the block at hand; the ones after it are older
  int loudest_partition_ = 0;
  EchoSpectrum far_[kFilterPartitions];
  EchoSpectrum windowed_far_[kFilterPartitions];
  EchoSpectrum weights_[kFilterPartitions];
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_FILTER_H_
