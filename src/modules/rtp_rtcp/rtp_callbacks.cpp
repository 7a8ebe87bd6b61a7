/*
 * Provides do-nothing implementations of four interfaces, for use where no real receiver of the
 * calls is wanted. The functions at the end each return one shared object per interface, created
 * on first use. The classes add no data members, so callers share nothing that one could change
 * for another.
 */
#include "modules/rtp_rtcp/rtp_callbacks.h"

#include "modules/rtp_rtcp/receive_statistics.h"

namespace OrvanRTC {
namespace {

class NullData final : public RtpData {
  int32_t OnPayloadData(std::span<const uint8_t>, const ReceivedRtpHeader&) override { return 0; }
  bool OnRecoveredPacket(std::span<const uint8_t>) override { return true; }
};

class NullFeedback final : public RtpFeedback {
  int32_t InitializeDecoder(int32_t, int8_t, const char*, int32_t, uint8_t, uint32_t) override {
    return 0;
  }
  void OnSsrcChanged(int32_t, uint32_t) override {}
  void OnCsrcChanged(int32_t, uint32_t, bool) override {}
  void ResetStatistics(uint32_t) override {}
};

class NullAudio final : public RtpAudioFeedback {
  void OnTelephoneEvent(int32_t, uint8_t, uint16_t, uint8_t) override {}
};

class NullStatistics final : public ReceiveStatistics {
  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override { return 0; }
  int32_t Process() override { return 0; }
  void IncomingPacket(const RTPHeader&, size_t, bool) override {}
  std::map<uint32_t, std::shared_ptr<StreamStatistics>> ActiveStatistics() const override {
    return {};
  }
  // Null for every SSRC, in line with the empty map above, so a caller has to test the pointer
  // before using it.
  std::shared_ptr<StreamStatistics> GetStatistics(uint32_t) const override { return nullptr; }
  void SetReorderingThreshold(int32_t) override {}
};

// Never destroyed: whoever got one may use it until the process ends.
template <typename Object>
Object* TheOnly() {
  // Each Object type gets its own static, and the language runs its initializer once even when
  // several threads make the first call together.
  static Object* const object = new Object;
  return object;
}

}  // namespace

RtpData* NullRtpData() { return TheOnly<NullData>(); }
RtpFeedback* NullRtpFeedback() { return TheOnly<NullFeedback>(); }
RtpAudioFeedback* NullAudioFeedback() { return TheOnly<NullAudio>(); }
ReceiveStatistics* NullReceiveStatistics() { return TheOnly<NullStatistics>(); }

}  // namespace OrvanRTC
