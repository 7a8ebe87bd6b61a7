// The far side of the sound machine: cables, sliders and plugs.
#include "platform/sim_audio.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/com_object.h"
#include "platform/com_pointer.h"
#include "platform/core_audio.h"
#include "system_wrappers/event_wrapper.h"

namespace OrvanRTC {
namespace {

// Each call makes a new enumerator, so the tests never share one. The result of CoCreateInstance
// isn't checked here: a failure shows at the caller, which uses the pointer at once.
ComPointer<IMMDeviceEnumerator> Enumerator() {
  ComPointer<IMMDeviceEnumerator> enumerator;
  CoCreateInstance(CLSID_MMDeviceEnumerator, nullptr, CLSCTX_ALL, IMMDeviceEnumerator::kId,
                   enumerator.ReceiveVoid());
  return enumerator;
}

// Turns the answer into text that EXPECT_EQ can compare. Any result but S_OK becomes "none", so a
// role without an active endpoint reads like an ordinary value.
std::string DefaultId(EDataFlow flow, ERole role) {
  ComPointer<IMMDevice> device;
  if (Enumerator()->GetDefaultAudioEndpoint(flow, role, device.Receive()) != S_OK) return "none";
  WCHAR* id = nullptr;
  char text[128] = "";
  device->GetId(&id);
  WideToUtf8(id, text, sizeof(text));
  // GetId allocates the string for its caller, who has to free it once the text is copied.
  CoTaskMemFree(id);
  return text;
}

// Writes down state changes in the order of their arrival and ignores the other four kinds of
// notice.
class Listener final : public ComObject<IMMNotificationClient> {
 public:
  HRESULT OnDeviceStateChanged(const WCHAR* id, DWORD state) override {
    char text[128];
    WideToUtf8(id, text, sizeof(text));
    // The machine holds no lock: calling back must not hang.
    DefaultId(eCapture, eConsole);
    // One entry for each call, such as "usb=1;", so a change announced twice would show up in the
    // text.
    changes += std::string(text) + "=" + std::to_string(state) + ";";
    // Comes after the text is complete, so whoever wakes finds the entry in it.
    called->Set();
    return S_OK;
  }
  HRESULT OnDeviceAdded(const WCHAR*) override { return S_OK; }
  HRESULT OnDeviceRemoved(const WCHAR*) override { return S_OK; }
  HRESULT OnDefaultDeviceChanged(EDataFlow, ERole, const WCHAR*) override { return S_OK; }
  HRESULT OnPropertyValueChanged(const WCHAR*, const PROPERTYKEY) override { return S_OK; }

  std::string changes;
  const std::unique_ptr<EventWrapper> called = EventWrapper::Create();
};

class SimAudio : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(0, SimAudio_Reset()); }
  void TearDown() override { EXPECT_EQ(0, SimAudio_Reset()); }
};

TEST_F(SimAudio, DefaultFollowsRolesAndPlugs) {
  ASSERT_EQ(0, SimAudio_Add("headset", "Headset", 1, 16000, 1));
  EXPECT_EQ("sim-microphone", DefaultId(eCapture, eCommunications));
  // Only the communications role moves to the headset; the console role keeps the microphone, as
  // the two lines below check.
  SimAudio_SetDefault(1, SIM_ROLE_COMMUNICATIONS, "headset");
  EXPECT_EQ("headset", DefaultId(eCapture, eCommunications));
  EXPECT_EQ("sim-microphone", DefaultId(eCapture, eConsole));
  // The headset stays chosen for its role but can't serve it while unplugged, so the role falls
  // back to the microphone that is still active.
  SimAudio_SetState("headset", SIM_UNPLUGGED);
  EXPECT_EQ("sim-microphone", DefaultId(eCapture, eCommunications));
  // Now neither microphone is active: one is unplugged, the other disabled.
  SimAudio_SetState("sim-microphone", SIM_DISABLED);
  EXPECT_EQ("none", DefaultId(eCapture, eConsole));
  EXPECT_EQ(-1, SimAudio_SetDefault(0, SIM_ROLE_CONSOLE, "headset")) << "it is no speaker";
}

TEST_F(SimAudio, AnnouncesEachChangeOnceUntilTheListenerLeaves) {
  const ComPointer<Listener> listener(new Listener);
  ASSERT_EQ(S_OK, Enumerator()->RegisterEndpointNotificationCallback(listener.get()));
  SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
  // The state is already the same, so this must add nothing to the changes.
  SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
  SimAudio_Add("usb", "USB", 0, 48000, 2);
  // Several notices may fall into one signal, so this waits for 100 ms of silence instead of
  // counting signals.
  while (listener->called->Wait(100) == kEventSignaled) {
  }
  EXPECT_EQ(-1, SimAudio_Reset()) << "a listener is registered";
  // This is another enumerator object than the one that registered the listener, so the
  // registration must not hang on the object.
  ASSERT_EQ(S_OK, Enumerator()->UnregisterEndpointNotificationCallback(listener.get()));
  SimAudio_SetState("sim-microphone", SIM_ACTIVE);
  EXPECT_EQ(kEventTimeout, listener->called->Wait(30));
  EXPECT_EQ("sim-microphone=8;usb=1;", listener->changes);
}

TEST_F(SimAudio, SpeakerTimeRunsWhileNothingPlays) {
  std::vector<int16_t> frames(2 * 48000);
  // Takes what has piled up since the reset without waiting, so that the reads below begin at the
  // present.
  while (SimAudio_ReadSpeaker(nullptr, frames.data(), 48000, 0) > 0) {
  }
  // 4800 frames are 100 ms at 48 kHz, well within the 500 ms allowed, so the full count must come.
  EXPECT_EQ(4800, SimAudio_ReadSpeaker(nullptr, frames.data(), 4800, 500));
  // A whole second can't pass in 35 ms, so the read ends early with what there is: about 1680
  // frames, of which the test demands 960, or 20 ms.
  const int before_timeout = SimAudio_ReadSpeaker(nullptr, frames.data(), 48000, 35);
  EXPECT_TRUE(before_timeout >= 960 && before_timeout < 48000) << before_timeout;
}

TEST_F(SimAudio, RefusesWhatDoesNotExist) {
  int16_t frame = 0;
  EXPECT_EQ(-1, SimAudio_Add("sim-speakers", "again", 0, 48000, 2));
  EXPECT_EQ(-1, SimAudio_Add("odd", "odd rate", 0, 22050, 2));
  EXPECT_EQ(-1, SimAudio_WriteMic("sim-speakers", &frame, 1));
  EXPECT_EQ(-1, SimAudio_ReadSpeaker("nobody", &frame, 1, 0));
  EXPECT_EQ(-1, SimAudio_Fault("sim-speakers", SIM_POSITION_BITS, 15));
  SimAudio_Add("slow", "other rate", 1, 16000, 1);
  // The microphone runs at 16 kHz and the default speaker at 48 kHz; an echo needs equal rates.
  EXPECT_EQ(-1, SimAudio_SetEcho("slow", nullptr, 0, 1));
}

}  // namespace
}  // namespace OrvanRTC
