// Delays and timestamps of single users' audio.
#include "chat_engine/audio/che_video_sync_impl.h"

namespace OrvanRTC {

// Answers timing questions about users' audio, taking per-user figures from the output mixer and
// buffer and delay figures from the device module. The public methods other than CountComers check
// that the engine is initialised before they touch the mixer or the module. Some have nothing to
// look up and give a fixed result.
ChEVideoSyncImpl::ChEVideoSyncImpl(ChESharedData* shared)
    : shared_(*shared), report_(shared->report()) {
  report_.Memory("ChEVideoSyncImpl::ChEVideoSyncImpl() - ctor");
}

ChEVideoSyncImpl::~ChEVideoSyncImpl() {
  report_.Memory("ChEVideoSyncImpl::~ChEVideoSyncImpl() - dtor");
}

// Asks the mixer for a packet time only to learn whether it knows the user: 0 means yes, and the
// time itself is thrown away. Callers check initialisation first, because the mixer must exist
// here.
bool ChEVideoSyncImpl::HasPlayer(uint32_t uid) {
  int64_t time_ms;
  return shared_.mixer()->GetLastPacketTime(uid, &time_ms) == 0;
}

int32_t ChEVideoSyncImpl::GetPlayoutBufferSize(int32_t* size_ms) {
  report_.ApiCall("GetPlayoutBufferSize(bufferMs=?)");
  if (!report_.RequireInitialized()) return -1;
  // The module call wants a place for the type too, though just the size is used.
  BufferType type = kFixedBufferSize;
  uint16_t size = 0;
  if (shared_.device()->PlayoutBuffer(&type, &size) != 0) {
    return report_.Fail(kDeviceModuleFailed, "GetPlayoutBufferSize() failed to read buffer size");
  }
  *size_ms = size;
  report_.Info("GetPlayoutBufferSize() => bufferMs=%d", *size_ms);
  return 0;
}

int32_t ChEVideoSyncImpl::SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  // The uid is printed as signed, so 4294967295 shows in the trace as -1.
  report_.ApiCall("SetMinimumPlayoutDelay(uid=%d, delayMs=%d)", static_cast<int32_t>(uid),
                  delay_ms);
  return report_.RequireInitialized() ? shared_.mixer()->SetMinimumPlayoutDelay(uid, delay_ms) : -1;
}

int32_t ChEVideoSyncImpl::SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  report_.ApiCall("SetInitialPlayoutDelay(uid=%d, delay_ms=%d)", static_cast<int32_t>(uid),
                  delay_ms);
  return report_.RequireInitialized() ? shared_.mixer()->SetInitialPlayoutDelay(uid, delay_ms) : -1;
}

int32_t ChEVideoSyncImpl::GetDelayEstimate(uint32_t uid, int32_t* delay_ms,
                                           int32_t* playout_delay_ms) {
  report_.DebugInfo("GetDelayEstimate(uid=%d, delayMs=?)", static_cast<int32_t>(uid));
  if (!report_.RequireInitialized()) return -1;
  // playout_delay_ms may be null, and then the device module is not asked.
  if (playout_delay_ms) {
    // Zero is what the caller gets if the module leaves this unwritten.
    uint16_t delay = 0;
    shared_.device()->PlayoutDelay(&delay);
    *playout_delay_ms = delay;
  }
  shared_.mixer()->GetAverageDelay(uid, delay_ms);
  return 0;
}

int32_t ChEVideoSyncImpl::GetLeastRequiredDelayMS(uint32_t uid) {
  report_.ApiCall("GetLeastRequiredDelayMS(uid=%d)", static_cast<int32_t>(uid));
  // Run for its error report; the answer is -1 either way.
  report_.RequireInitialized();
  return -1;
}

int32_t ChEVideoSyncImpl::SetInitTimestamp(uint32_t uid, uint32_t timestamp) {
  report_.ApiCall("SetInitTimestamp(uid=%d, timestamp=%lu)", static_cast<int32_t>(uid),
                  static_cast<unsigned long>(timestamp));
  report_.RequireInitialized();
  return -1;
}

int32_t ChEVideoSyncImpl::SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) {
  report_.ApiCall("SetInitSequenceNumber(uid=%d, sequenceNumber=%hd)", static_cast<int32_t>(uid),
                  sequence_number);
  report_.RequireInitialized();
  return -1;
}

int32_t ChEVideoSyncImpl::GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) {
  report_.ApiCall("GetPlayoutTimestamp(uid=%d, timestamp=?)", static_cast<int32_t>(uid));
  return report_.RequireInitialized() ? shared_.mixer()->GetPlayoutTimestamp(uid, timestamp) : -1;
}

// A player does not know the sender's clock: zeros.
int32_t ChEVideoSyncImpl::GetNTP(uint32_t uid, int32_t* seconds, int32_t* fraction) {
  report_.ApiCall("GetNTP(uid=%d)", static_cast<int32_t>(uid));
  // The order matters: HasPlayer needs the mixer, so the engine must be known to be initialised
  // first. On -1 neither output is written.
  if (!report_.RequireInitialized() || !HasPlayer(uid)) return -1;
  *seconds = *fraction = 0;
  return 0;
}

int32_t ChEVideoSyncImpl::GetLeastRequiredDelayMS(uint32_t uid, int32_t* delay_ms) {
  report_.ApiCall("GetLeastRequiredDelayMS(uid=%d)", static_cast<int32_t>(uid));
  // A user known to the mixer gets 0 as the least delay; an unknown one gets -1 and no value.
  if (!report_.RequireInitialized() || !HasPlayer(uid)) return -1;
  *delay_ms = 0;
  return 0;
}

int32_t ChEVideoSyncImpl::GetLastPacketTime(uint32_t uid, int64_t* time_ms) {
  report_.ApiCall("GetLeastRequiredDelayMS(uid=%d)", static_cast<int32_t>(uid));
  return report_.RequireInitialized() ? shared_.mixer()->GetLastPacketTime(uid, time_ms) : -1;
}

uint32_t ChEVideoSyncImpl::CountComers() {
  // The null check lets this be asked before there is a mixer; the count is then 0.
  return shared_.mixer() ? shared_.mixer()->CountComers() : 0;
}

}  // namespace OrvanRTC
