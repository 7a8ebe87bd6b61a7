// Takes direct current and rumble out of the capture, before any other component sees it.
#include "common/numbers.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {
namespace {

struct Coefficients {
  int16_t b0, b1, b2;          // Q12
  int16_t minus_a1, minus_a2;  // Q13
};
// b0 + b1 + b2 is 0 in both sets, 3798 - 7596 + 3798 for one, so a constant input adds nothing to
// the output.
constexpr Coefficients kAt8000Hz = {3798, -7596, 3798, 7807, -3733};
constexpr Coefficients kAtOtherRates = {4012, -8024, 4012, 8002, -3913};

// Points at one of the constant sets above and does not own it. A new state is not filled in, so
// InitializeHandle must run before Filter.
struct FilterState {
  const Coefficients* coefficients;
  int16_t y[4];  // high and low part of the last output, then of the one before
  int16_t x[2];  // the last two inputs
};

void Filter(FilterState* state, int16_t* samples, int32_t count) {
  const Coefficients& c = *state->coefficients;
  int16_t* y = state->y;
  int16_t* x = state->x;
  for (int32_t i = 0; i < count; ++i) {
    // The low parts are scaled by 2^15 and are brought down to the scale of the high parts before
    // both are added.
    int32_t sum = (y[1] * c.minus_a1 + y[3] * c.minus_a2) >> 15;
    sum += y[0] * c.minus_a1 + y[2] * c.minus_a2;
    sum = sum * 2 + samples[i] * c.b0 + x[0] * c.b1 + x[1] * c.b2;

    // The older values move first, and the input is kept before its place is overwritten with the
    // output.
    x[1] = x[0];
    x[0] = samples[i];
    y[2] = y[0];
    y[3] = y[1];
    // The sum is split to keep its precision in 16-bit parts: 20000 gives 2 in the high part and a
    // rest of 3616, stored as 14464. The rest is below 8192, so four times it still fits.
    y[0] = static_cast<int16_t>(sum >> 13);
    y[1] = static_cast<int16_t>((sum - (y[0] * (1 << 13))) * 4);
    // Adding 2048 rounds to the nearest, in 64 bits so that a sum near the limit cannot overflow.
    samples[i] = SaturateToInt16((int64_t{sum} + 2048) >> 12);
  }
}

class HighPassFilterImpl final : public HighPassFilterComponent {
 public:
  using HighPassFilterComponent::HighPassFilterComponent;

  int32_t ProcessCaptureAudio(AudioBuffer* audio) override {
    if (!is_enabled()) return kApmNoError;
    for (int32_t i = 0; i < num_handles(); ++i) {
      Filter(static_cast<FilterState*>(handle(i)), audio->low_band(i),
             audio->samples_per_split_channel());
    }
    return kApmNoError;
  }

 private:
  void* CreateHandle() override { return new FilterState; }
  int32_t InitializeHandle(void* handle) override {
    // The coefficients are chosen here only, so a new rate takes effect with the next
    // initialization, which also clears the history.
    const bool is_narrow = context_->sample_rate_hz == 8000;
    *static_cast<FilterState*>(handle) = {is_narrow ? &kAt8000Hz : &kAtOtherRates, {}, {}};
    return 0;
  }
  int32_t ConfigureHandle(void*) override { return 0; }
  void DestroyHandle(void* handle) override { delete static_cast<FilterState*>(handle); }
  int32_t num_handles_required() const override { return context_->num_output_channels; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }
};

}  // namespace

std::unique_ptr<HighPassFilterComponent> CreateHighPassFilter(ProcessingContext* context) {
  return std::make_unique<HighPassFilterImpl>(context);
}

}  // namespace OrvanRTC
