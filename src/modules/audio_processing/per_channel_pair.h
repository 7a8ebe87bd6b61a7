// A component with one handle for each pair of a captured and a played channel: whatever is played
// may be heard in every microphone.
#ifndef MODULES_AUDIO_PROCESSING_PER_CHANNEL_PAIR_H_
#define MODULES_AUDIO_PROCESSING_PER_CHANNEL_PAIR_H_

#include <cstdint>

#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {

template <typename Handle, typename ComponentBase>
class PerChannelPair : public ComponentBase {
 public:
  using ComponentBase::ComponentBase;

 protected:
  int32_t num_handles_required() const final {
    return this->context_->num_reverse_channels * this->context_->num_output_channels;
  }
  Handle* first() const {
    return this->num_handles() > 0 ? static_cast<Handle*>(this->handle(0)) : nullptr;
  }

  // Calls process(handle, captured channel, played channel) until it answers an error.
  template <typename Process>
  int32_t ForEachPair(Process process) {
    int32_t index = 0;
    for (int32_t captured = 0; captured < this->context_->num_output_channels; ++captured) {
      for (int32_t played = 0; played < this->context_->num_reverse_channels; ++played) {
        if (index >= this->num_handles()) return kApmNoHandleError;
        const int32_t error =
            process(static_cast<Handle*>(this->handle(index++)), captured, played);
        if (error != kApmNoError) return error;
      }
    }
    return kApmNoError;
  }
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_PER_CHANNEL_PAIR_H_
