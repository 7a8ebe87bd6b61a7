// One of the two echo components with what it needs around it.
#ifndef TESTS_MODULES_AUDIO_PROCESSING_ECHO_COMPONENT_TEST_H_
#define TESTS_MODULES_AUDIO_PROCESSING_ECHO_COMPONENT_TEST_H_

#include <gtest/gtest.h>

#include <memory>

#include "frames.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {

template <typename Component, std::unique_ptr<Component> (*kCreate)(ProcessingContext*)>
class EchoComponentTest : public testing::Test {
 protected:
  ~EchoComponentTest() override { echo_->Destroy(); }

  int32_t Capture() { return Process(&Component::ProcessCaptureAudio); }
  int32_t Render() { return Process(&Component::ProcessRenderAudio); }

  ProcessingContext context_;
  std::unique_ptr<Component> echo_ = kCreate(&context_);

 private:
  template <typename Operation>
  int32_t Process(Operation operation) {
    AudioFrame frame = MakeFrame(16000);
    AudioBuffer audio(1, 160);
    audio.DeinterleaveFrom(&frame);
    return ((*echo_).*operation)(&audio);
  }
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_PROCESSING_ECHO_COMPONENT_TEST_H_
