#include "modules/audio_processing/processing_component.h"

#include <gtest/gtest.h>

#include "modules/audio_processing/audio_processing.h"

namespace OrvanRTC {
namespace {

class CountingComponent final : public Component<HighPassFilter> {
 public:
  using Component::Component;
  ~CountingComponent() override { Destroy(); }
  using ProcessingComponent::num_handles;

  int32_t made = 0, initialized = 0, configured = 0, destroyed = 0;
  bool fails_to_make = false;
  int32_t initialize_result = 0;

 private:
  void* CreateHandle() override { return fails_to_make ? nullptr : (++made, new int); }
  int32_t InitializeHandle(void*) override { return ++initialized, initialize_result; }
  int32_t ConfigureHandle(void*) override { return ++configured, 0; }
  void DestroyHandle(void* handle) override { ++destroyed, delete static_cast<int*>(handle); }
  int32_t num_handles_required() const override { return context_->num_output_channels; }
  int32_t GetHandleError(void*) const override { return kApmBadParameterError; }
};

TEST(ProcessingComponent, KeepsHandlesFromOneFormatToTheNext) {
  ProcessingContext context;
  CountingComponent component(&context);
  EXPECT_EQ(component.Initialize(), 0);
  EXPECT_EQ(component.made, 0) << "nothing is made while disabled";

  context.num_output_channels = 2;
  EXPECT_EQ(component.Enable(true), 0);
  EXPECT_EQ(component.Enable(true), 0);
  EXPECT_EQ(component.made, 2);
  EXPECT_EQ(component.initialized, 2) << "enabling twice initialises once";
  EXPECT_EQ(component.configured, 2);

  context.num_output_channels = 1;
  EXPECT_EQ(component.Initialize(), 0);
  EXPECT_EQ(component.num_handles(), 1);
  EXPECT_EQ(component.Enable(false), 0);
  EXPECT_FALSE(component.is_enabled());
  EXPECT_EQ(component.destroyed, 0);
  context.num_output_channels = 2;
  EXPECT_EQ(component.Enable(true), 0);
  EXPECT_EQ(component.made, 2) << "the second handle had been kept";
  EXPECT_EQ(component.initialized, 5);

  component.Destroy();
  EXPECT_EQ(component.destroyed, 2);
}

TEST(ProcessingComponent, StaysOffWhenItCannotStart) {
  ProcessingContext context;
  CountingComponent component(&context);
  component.fails_to_make = true;
  EXPECT_EQ(component.Enable(true), kApmCreationFailedError);
  EXPECT_FALSE(component.is_enabled());
  component.fails_to_make = false;
  component.initialize_result = -1;
  EXPECT_EQ(component.Enable(true), kApmBadParameterError);
  EXPECT_FALSE(component.is_enabled());
  component.initialize_result = 0;
  EXPECT_EQ(component.Enable(true), 0);
  EXPECT_TRUE(component.is_enabled());
}

}  // namespace
}  // namespace OrvanRTC
