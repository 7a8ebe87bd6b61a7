// Delays and timestamps of single users' audio.
#include "chat_engine/audio/che_video_sync_impl.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kNotInitialised = 8026;
constexpr int32_t kDeviceModuleFailed = 10028;

}  // namespace

ChEVideoSyncImpl::ChEVideoSyncImpl(ChESharedData* shared) : shared_(*shared) {
  Trace::Add(kTraceMemory, kModuleAudioEngine, shared_.instance_id(),
             "ChEVideoSyncImpl::ChEVideoSyncImpl() - ctor");
}

ChEVideoSyncImpl::~ChEVideoSyncImpl() {
  Trace::Add(kTraceMemory, kModuleAudioEngine, shared_.instance_id(),
             "ChEVideoSyncImpl::~ChEVideoSyncImpl() - dtor");
}

bool ChEVideoSyncImpl::IsInitialized() {
  if (shared_.statistics().Initialized()) return true;
  shared_.statistics().SetLastError(kNotInitialised, kTraceError);
  return false;
}

bool ChEVideoSyncImpl::HasPlayer(uint32_t uid) {
  int64_t time_ms;
  return shared_.mixer()->GetLastPacketTime(uid, &time_ms) == 0;
}

int32_t ChEVideoSyncImpl::GetPlayoutBufferSize(int32_t* size_ms) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "GetPlayoutBufferSize(bufferMs=?)");
  if (!IsInitialized()) return -1;
  BufferType type = kFixedBufferSize;
  uint16_t size = 0;
  if (shared_.device()->PlayoutBuffer(&type, &size) != 0) {
    shared_.statistics().SetLastError(kDeviceModuleFailed, kTraceError,
                                      "GetPlayoutBufferSize() failed to read buffer size");
    return -1;
  }
  *size_ms = size;
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetPlayoutBufferSize() => bufferMs=%d", *size_ms);
  return 0;
}

int32_t ChEVideoSyncImpl::SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetMinimumPlayoutDelay(uid=%d, delayMs=%d)", static_cast<int32_t>(uid), delay_ms);
  return IsInitialized() ? shared_.mixer()->SetMinimumPlayoutDelay(uid, delay_ms) : -1;
}

int32_t ChEVideoSyncImpl::SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetInitialPlayoutDelay(uid=%d, delay_ms=%d)", static_cast<int32_t>(uid), delay_ms);
  return IsInitialized() ? shared_.mixer()->SetInitialPlayoutDelay(uid, delay_ms) : -1;
}

int32_t ChEVideoSyncImpl::GetDelayEstimate(uint32_t uid, int32_t* delay_ms,
                                           int32_t* playout_delay_ms) {
  Trace::Add(kTraceDebugInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetDelayEstimate(uid=%d, delayMs=?)", static_cast<int32_t>(uid));
  if (!IsInitialized()) return -1;
  if (playout_delay_ms) {
    uint16_t delay = 0;
    shared_.device()->PlayoutDelay(&delay);
    *playout_delay_ms = delay;
  }
  shared_.mixer()->GetAverageDelay(uid, delay_ms);
  return 0;
}

int32_t ChEVideoSyncImpl::GetLeastRequiredDelayMS(uint32_t uid) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "GetLeastRequiredDelayMS(uid=%d)", static_cast<int32_t>(uid));
  IsInitialized();
  return -1;
}

int32_t ChEVideoSyncImpl::SetInitTimestamp(uint32_t uid, uint32_t timestamp) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetInitTimestamp(uid=%d, timestamp=%lu)", static_cast<int32_t>(uid),
             static_cast<unsigned long>(timestamp));
  IsInitialized();
  return -1;
}

int32_t ChEVideoSyncImpl::SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetInitSequenceNumber(uid=%d, sequenceNumber=%hd)", static_cast<int32_t>(uid),
             sequence_number);
  IsInitialized();
  return -1;
}

int32_t ChEVideoSyncImpl::GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "GetPlayoutTimestamp(uid=%d, timestamp=?)", static_cast<int32_t>(uid));
  return IsInitialized() ? shared_.mixer()->GetPlayoutTimestamp(uid, timestamp) : -1;
}

// A player does not know the sender's clock: zeros.
int32_t ChEVideoSyncImpl::GetNTP(uint32_t uid, int32_t* seconds, int32_t* fraction) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "GetNTP(uid=%d)",
             static_cast<int32_t>(uid));
  if (!IsInitialized() || !HasPlayer(uid)) return -1;
  *seconds = *fraction = 0;
  return 0;
}

int32_t ChEVideoSyncImpl::GetLeastRequiredDelayMS(uint32_t uid, int32_t* delay_ms) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "GetLeastRequiredDelayMS(uid=%d)", static_cast<int32_t>(uid));
  if (!IsInitialized() || !HasPlayer(uid)) return -1;
  *delay_ms = 0;
  return 0;
}

int32_t ChEVideoSyncImpl::GetLastPacketTime(uint32_t uid, int64_t* time_ms) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "GetLeastRequiredDelayMS(uid=%d)", static_cast<int32_t>(uid));
  return IsInitialized() ? shared_.mixer()->GetLastPacketTime(uid, time_ms) : -1;
}

}  // namespace OrvanRTC
