/*
 * Counts what happens to pictures and packets and turns the counts into a text report. The free
 * functions that count do nothing until the first report sets is_on; from then on they pass their
 * calls to the one Table, which locks once per call. Single counters are found by number, those of
 * remote users by a kind and a slot, which SlotOf hands out by uid. Report writes the text and
 * zeroes the counts under the same lock, so that no count falls between two periods.
 */
#include "common_video/video_stats.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <string>
#include <unordered_map>

#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int kSlots = 40;
constexpr int kSharedSlot = 39;  // of all users that hold no slot
constexpr uint32_t kLocalStream = 4097;
constexpr size_t kShortestPacket = 16;

// The counters of one remote user. A slot has one of each; their numbers are base + slot.
enum UserCounter {
  kUid,
  kSdkRxBig,
  kSdkRxSmall,
  kRx,
  kLost,
  kDecIn,
  kDecOut,
  kRenderOut,
  kRenderSize,
  kUserCounters
};

struct UserCounterKind {
  int32_t base;
  const char* name;
  const char* shared_name;
  // Zeroed by each report; false for what describes a state, such as the uid or the size.
  bool reset;
};
// Rows stand in the order of UserCounter, which indexes them. Each base covers 40 numbers: 325 is
// kRx of slot 5. RenderOut ends at 519 and RenderSize begins at 521, which leaves 520 to the local
// stream.
constexpr UserCounterKind kUserCounterKinds[kUserCounters] = {
    {200, "User", "UserX", false},
    {240, "SdkRxBigVidPacks", "SdkRxVidPacksXBig", true},
    {280, "SdkRxSmallVidPacks", "SdkRxVidPacksXSmall", true},
    {320, "RxVidPacks", "RxVidPacksX", true},
    {360, "RxVidLost", "RxVidLostX", true},
    {400, "DecIn", "DecInX", true},
    {440, "DecOut", "DecOutX", true},
    {480, "RenderOut", "RenderOutX", true},
    {521, "RenderSize", "RenderSizeX", false},
};

struct SingleCounter {
  int32_t id;
  const char* name;
  bool reset;
};
constexpr int32_t kLastTimeHigh = 100, kLastTimeLow = 101, kRenderOutLocal = 520,
                  kRenderSizeLocal = 561, kPrPFrames = 562, kPrPDuration = 563,
                  kLocalVideoMuted = 132, kQulTimeout = 3000, kMyUid = 135, kSdkSentMaster = 2508,
                  kSdkSentSmall = 2509;
// singles_ holds the values in the same order, one for each row, so a new row needs no other
// change there.
constexpr SingleCounter kSingleCounters[] = {
    {kLastTimeHigh, "LastTimeStampHigh", false},
    {kLastTimeLow, "LastTimeStampLow", false},
    {kRenderOutLocal, "RenderOutLocal", true},
    {kRenderSizeLocal, "RenderSizeLocal", false},
    {kPrPFrames, "PrPFrames", true},
    {kPrPDuration, "PrPDuration", true},
    {kStatsCamOutFrames, "CamOutFrames", true},
    {kStatsEncInFrames, "EncInFrames", true},
    {kStatsEncOutFramesMaster, "EncOutFramesMaster", true},
    {kStatsEncOutFramesSmall, "EncOutFramesSmall", true},
    {kStatsToSendVPacksMaster, "ToSendVPacksMaster", true},
    {kStatsToSendVPacksSmall, "ToSendVPacksSmall", true},
    {kStatsSentVPacksMaster, "SentVPacksMaster", true},
    {kStatsSentVPacksSmall, "SentVPacksSmall", true},
    {kSdkSentMaster, "SdkSentVPacksMaster", true},
    {kSdkSentSmall, "SdkSentVPacksSmall", true},
    {kStatsReqCameraSize, "ReqCameraSize", false},
    {kStatsReqCameraFps, "ReqCameraFps", false},
    {kStatsCameraSize, "CameraSize", false},
    {kLocalVideoMuted, "LocalVideoMuted", false},
    {kStatsDisableLocalVidTx, "DisableLocalVidTx", false},
    {kStatsNoListener, "NoListener", false},
    {kQulTimeout, "qultimeout", true},
    {kMyUid, "myuid", false},
};

void Append(std::string* text, const char* format, ...) __attribute__((format(printf, 2, 3)));
void Append(std::string* text, const char* format, ...) {
  char line[512];
  va_list arguments;
  va_start(arguments, format);
  const int length = vsnprintf(line, sizeof(line), format, arguments);
  va_end(arguments);
  // vsnprintf returns the length the whole line would have had, or a negative number on failure.
  // The limits keep the copy within the buffer: a line of 600 characters yields its first 511.
  text->append(line, std::min<size_t>(static_cast<size_t>(std::max(length, 0)), sizeof(line) - 1));
}

class Table {
 public:
  void Increment(int32_t id, int32_t by = 1) {
    std::lock_guard<std::mutex> guard(lock_);
    if (int32_t* value = Find(id)) *value += by;
  }

  void Set(int32_t id, int32_t value) {
    std::lock_guard<std::mutex> guard(lock_);
    if (int32_t* entry = Find(id)) *entry = value;
  }

  void AddUser(uint32_t uid) {
    std::lock_guard<std::mutex> guard(lock_);
    SlotOf(uid);
  }

  void RemoveUser(uint32_t uid) {
    std::lock_guard<std::mutex> guard(lock_);
    const auto slot = slots_.find(uid);
    if (slot == slots_.end()) return;
    // A uid of 0 marks the slot as free for SlotOf.
    Value(kUid, slot->second) = 0;
    ClearCounts(slot->second);
    slots_.erase(slot);
  }

  void CountPacket(uint32_t uid, uint16_t sequence_number) {
    std::lock_guard<std::mutex> guard(lock_);
    const int slot = SlotOf(uid);
    // Kept by uid and not by slot, since users in the shared slot have sequences of their own.
    uint16_t& last = last_sequence_numbers_[uid];
    // After 10, a 14 counts three lost packets. The sums are made in int, so after 65535 the limit
    // is 65536 and the wrap to 0 counts nothing. A last number of 0 stands for none yet.
    if (last != 0 && sequence_number > last + 1) Value(kLost, slot) += sequence_number - last - 1;
    last = sequence_number;
    ++Value(kRx, slot);
  }

  void Count(UserCounter counter, uint32_t uid) {
    std::lock_guard<std::mutex> guard(lock_);
    ++Value(counter, SlotOf(uid));
  }

  void CountRendered(uint32_t uid, int32_t size) {
    std::lock_guard<std::mutex> guard(lock_);
    const bool local = uid == 0 || uid == kLocalStream;
    const int slot = local ? 0 : SlotOf(uid);
    ++(local ? *Find(kRenderOutLocal) : Value(kRenderOut, slot));
    (local ? *Find(kRenderSizeLocal) : Value(kRenderSize, slot)) = size;
  }

  void CountPreprocessed(int32_t duration_ms) {
    std::lock_guard<std::mutex> guard(lock_);
    ++*Find(kPrPFrames);
    *Find(kPrPDuration) += duration_ms;
  }

  std::string Report() {
    std::lock_guard<std::mutex> guard(lock_);
    const auto now_ms = static_cast<uint64_t>(Clock::SystemClock()->NowMs());
    const auto now_low = static_cast<uint32_t>(now_ms);
    const auto last_low = static_cast<uint32_t>(*Find(kLastTimeLow));
    // Each half goes through uint32_t, or a low half with its top bit set would spill into the
    // high one.
    const uint64_t last_ms =
        static_cast<uint64_t>(static_cast<uint32_t>(*Find(kLastTimeHigh))) << 32 | last_low;
    std::string text;
    // The unsigned difference holds across a wrap of the low half: from 0xFFFFFF00 to 0x00000100
    // are 512 ms. The first report has no earlier time and measures from 0.
    Append(&text, "Period: %d ms (%lld - %lld)\n", static_cast<int32_t>(now_low - last_low),
           static_cast<long long>(last_ms), static_cast<long long>(now_ms));
    Append(&text, "uid: %u qulTimeout: %d\n", static_cast<uint32_t>(*Find(kMyUid)),
           *Find(kQulTimeout));
    for (int slot = 0; slot < kSharedSlot; ++slot) {
      if (Value(kUid, slot) == 0) continue;
      Append(&text, "\n++++++++Remote: uid=%u\n", static_cast<uint32_t>(Value(kUid, slot)));
      AppendUser(&text, slot);
    }
    Append(&text, "\n++++++++Remote: merge all unknown users\n");
    AppendUser(&text, kSharedSlot);
    AppendLocal(&text);
    Append(&text, "nolistener=%d\n", *Find(kStatsNoListener));

    // Only now, after the text has been built from them.
    for (int kind = 0; kind < kUserCounters; ++kind) {
      if (kUserCounterKinds[kind].reset) users_[static_cast<size_t>(kind)].fill(0);
    }
    for (size_t i = 0; i < std::size(kSingleCounters); ++i) {
      if (kSingleCounters[i].reset) singles_[i] = 0;
    }
    *Find(kLastTimeHigh) = static_cast<int32_t>(now_ms >> 32);
    *Find(kLastTimeLow) = static_cast<int32_t>(now_low);
    return text;
  }

 private:
  // This and the helpers below take no lock: lock_ is not recursive, and their callers hold it.
  int32_t& Value(int counter, int slot) {
    return users_[static_cast<size_t>(counter)][static_cast<size_t>(slot)];
  }

  // Null for an unknown number.
  int32_t* Find(int32_t id) {
    // The ids in kSingleCounters always have a result, which is why the callers dereference those
    // without a test.
    for (size_t i = 0; i < std::size(kSingleCounters); ++i) {
      if (kSingleCounters[i].id == id) return &singles_[i];
    }
    for (int kind = 0; kind < kUserCounters; ++kind) {
      const int32_t slot = id - kUserCounterKinds[kind].base;
      if (slot >= 0 && slot < kSlots) return &Value(kind, slot);
    }
    return nullptr;
  }

  // The user's own slot, taken now if one is free.
  int SlotOf(uint32_t uid) {
    if (uid == 0 || uid == kLocalStream) return kSharedSlot;
    if (const auto known = slots_.find(uid); known != slots_.end()) return known->second;
    for (int slot = 0; slot < kSharedSlot; ++slot) {
      if (Value(kUid, slot) != 0) continue;
      // Stored with its bits unchanged; Report casts it back, so uids above 2147483647 print as
      // they were.
      Value(kUid, slot) = static_cast<int32_t>(uid);
      ClearCounts(slot);
      slots_[uid] = slot;
      return slot;
    }
    // Not noted in slots_, so the user moves to a slot of its own on a later call once one is
    // free.
    return kSharedSlot;
  }

  // Runs when a slot is taken and when it is given back, so that a new holder does not inherit
  // these five counts.
  void ClearCounts(int slot) {
    for (const UserCounter counter : {kRx, kLost, kDecIn, kDecOut, kRenderOut}) {
      Value(counter, slot) = 0;
    }
  }

  void AppendUser(std::string* text, int slot) {
    // Takes width << 16 | height apart: 83886800 is 1280x720.
    const auto size = static_cast<uint32_t>(Value(kRenderSize, slot));
    Append(text,
           "  sdkRxBig=%d sdkRxSmall=%d Rx=%d lost=%d decInFrms=%d decOutFrms=%d renderInFrms=%d "
           "renderOutSize=%dx%d\n",
           Value(kSdkRxBig, slot), Value(kSdkRxSmall, slot), Value(kRx, slot), Value(kLost, slot),
           Value(kDecIn, slot), Value(kDecOut, slot), Value(kRenderOut, slot),
           static_cast<int32_t>(size >> 16), static_cast<int32_t>(size & 0xFFFF));
  }

  void AppendLocal(std::string* text) {
    const auto high = [this](int32_t id) { return *Find(id) >> 16; };
    const auto low = [this](int32_t id) { return *Find(id) & 0xFFFF; };
    const auto duration = static_cast<uint32_t>(*Find(kPrPDuration));
    const double frames = static_cast<uint32_t>(*Find(kPrPFrames));
    // Frames per second of working time, not of the period: 60 frames that took 300 ms in all give
    // 200. Without any duration it is 0, which avoids the division.
    const auto rate = duration == 0 ? 0.0f : static_cast<float>(frames * 1000 / duration);
    Append(text,
           "\n++++++++local:\n  setCam=%dx%d@%dfps camOut=%dx%d videoMuted=%d stopVidSent=%d "
           "camOutFrms=%d\n",
           high(kStatsReqCameraSize), low(kStatsReqCameraSize), *Find(kStatsReqCameraFps),
           high(kStatsCameraSize), low(kStatsCameraSize), *Find(kLocalVideoMuted),
           *Find(kStatsDisableLocalVidTx), *Find(kStatsCamOutFrames));
    Append(text,
           "  encInFrms=%d encOutFrmsMaster=%d encOutFrmsSmall=%d willTxMaster=%d willTxSmall=%d "
           "TxMaster=%d TxSmall=%d sdkTxMaster=%d sdkTxSmall=%d\n",
           *Find(kStatsEncInFrames), *Find(kStatsEncOutFramesMaster),
           *Find(kStatsEncOutFramesSmall), *Find(kStatsToSendVPacksMaster),
           *Find(kStatsToSendVPacksSmall), *Find(kStatsSentVPacksMaster),
           *Find(kStatsSentVPacksSmall), *Find(kSdkSentMaster), *Find(kSdkSentSmall));
    Append(text, "  renderInFrms=%d renderOutSize=%dx%d prp=%.1ffps\n", *Find(kRenderOutLocal),
           high(kRenderSizeLocal), low(kRenderSizeLocal), static_cast<double>(rate));
  }

  std::mutex lock_;  // taken alone; guards all
  std::array<std::array<int32_t, kSlots>, kUserCounters> users_{};
  std::array<int32_t, std::size(kSingleCounters)> singles_{};
  std::unordered_map<uint32_t, int> slots_;  // without the shared one
  std::unordered_map<uint32_t, uint16_t> last_sequence_numbers_;
};

// Set by VideoStatsReport and cleared nowhere. Atomic, because it is read without the table's
// lock.
std::atomic<bool> is_on{false};

// Never destroyed: threads that did not end in time may still count.
Table& GetTable() {
  // The language runs this initialisation once, even if several threads come first together.
  static Table& table = *new Table;
  return table;
}

}  // namespace

void VideoStatsIncrement(int32_t id) {
  if (is_on) GetTable().Increment(id);
}

void VideoStatsSet(int32_t id, int32_t value) {
  if (is_on) GetTable().Set(id, value);
}

void VideoStatsAddUser(uint32_t uid) {
  if (is_on) GetTable().AddUser(uid);
}

void VideoStatsRemoveUser(uint32_t uid) {
  if (is_on) GetTable().RemoveUser(uid);
}

void VideoStatsCountReceivedPacket(uint32_t uid, std::span<const uint8_t> packet) {
  // The length is tested before bytes 2 and 3 are read. They hold the RTP sequence number, high
  // byte first: 0x12 and 0x34 make 4660.
  if (!is_on || packet.size() < kShortestPacket) return;
  GetTable().CountPacket(uid, static_cast<uint16_t>(packet[2] << 8 | packet[3]));
}

void VideoStatsCountDecoderInput(uint32_t uid) {
  if (is_on) GetTable().Count(kDecIn, uid);
}

void VideoStatsCountDecoderOutput(uint32_t uid) {
  if (is_on) GetTable().Count(kDecOut, uid);
}

void VideoStatsCountRenderedFrame(uint32_t uid, int32_t width, int32_t height) {
  if (is_on) GetTable().CountRendered(uid, width << 16 | height);
}

void VideoStatsCountPreprocessedFrame(int32_t duration_ms) {
  if (is_on) GetTable().CountPreprocessed(duration_ms);
}

const char* VideoStatsReport() {
  // One text for each thread, so a report on another thread does not overwrite what this caller
  // still reads.
  thread_local std::string text;
  // Before the report, so that the period it opens is counted from its start.
  is_on = true;
  text = GetTable().Report();
  return text.c_str();
}

}  // namespace OrvanRTC
