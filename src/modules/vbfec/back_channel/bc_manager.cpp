/*
 * Keeps, for one user, the values that received messages and the encoder's calls change together
 * under a single lock. Received bytes pass through the dispatcher to State::OnMessage, which
 * stores what they say; the encoder's side later reads rates, protection and key-frame requests
 * through Locked. Picture reports go a longer way: IsGoodBadInfoReady copies the record, the
 * encode thread reads the copy, TakeLastReportedFrame consumes it, and ClearGoodBadInfoReady ends
 * the round, in that order. Where a method needs the time, it reads the clock before it takes the
 * lock.
 */
#include "modules/vbfec/back_channel/bc_manager.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <utility>

#include "common/byte_order.h"
#include "modules/vbfec/back_channel/back_channel_dispatcher.h"
#include "modules/vbfec/back_channel/picture_record.h"
#include "modules/vbfec/decisions/send_decisions.h"
#include "modules/vbfec/reports.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kSilenceMs = 5000;         // of a back channel that has worked
constexpr int64_t kFrameRateHoldsMs = 5000;  // users repeat what they ask for
constexpr Tracer kTrace{kModuleRtpRtcp};
constexpr FecLogCategory kLog = FecLogCategory::kBcMessage;

std::atomic<bool> dual_stream_mode{false};

// The lowest bit of a tag means nothing to a receiver.
void CheckTag(uint8_t tag, uint8_t expected, const char* name) {
  // A wrong tag is only printed: the caller goes on and reads the fields at their fixed places.
  if ((tag & ~1) == (expected & ~1)) return;
  FecPrint("Should be %s here. Seems something is wrong.\n", name);
}

}  // namespace

// Its dispatcher keeps raw pointers to it as the handler, so a State has to stay at one address;
// BcManager holds it behind a unique_ptr.
class BcManager::State final : public BackChannelHandler {
 public:
  State(Clock* clock, int32_t user_id) : clock_(clock), user_id_(user_id) { RegisterForMessages(); }

  // Takes over the values alone, under the other's lock. The decoder, the encode thread's copy and
  // the handler table start afresh, as the handlers have to point to this State.
  State(State& other, int32_t user_id) : clock_(other.clock_), user_id_(user_id) {
    {
      std::lock_guard guard(other.lock_);
      values_ = other.values_;
    }
    RegisterForMessages();
  }

  // What a manager for another user takes over.
  struct Values {
    PictureRecord pictures;
    SendDecisions decisions;
    bool pictures_reported = false;  // since the encoder last cleared it
    bool back_channel_seen = false;
    uint32_t last_record_ms = 0;
    int64_t last_report_ms = 0;  // or of the last key frame that silence asked for
    int32_t intra_request = 0;
    int32_t bad_frames = 0;
    bool network_statistics = false;
    int32_t low_stream_request = 0;
    int32_t frame_rate = 0;                // that the user asked for last
    std::optional<int64_t> frame_rate_ms;  // when
  };

  // Runs the function on the values under the lock and returns its result by value. The function
  // must not enter Locked again or call anything that takes this lock, since one thread cannot
  // lock a std::mutex twice.
  template <typename Function>
  auto Locked(Function function) {
    std::lock_guard guard(lock_);
    return function(values_);
  }

  void Reset() {
    std::lock_guard guard(lock_);
    ResetLocked();
  }

  void OnMessage(const BackChannelMessage& message) override;

  // Copies the record because OnPictures may change it while the encode thread still reads. On
  // false, a copy that was not consumed stays as it was.
  bool CopyRecord() {
    std::lock_guard guard(lock_);
    if (!values_.pictures_reported) return false;
    const auto frames = values_.pictures.Frames();
    copy_.assign(frames.begin(), frames.end());
    copy_start_ = values_.pictures.Start();
    copy_resets_ = resets_;
    return true;
  }

  // Frames of the copy before `end` leave the record, and the last of them is returned: with 10
  // frames from 100 on and `end` 105 that is 100 + min(10, 5) - 1 = 104. The copy is gone after
  // any call, so a second one falls back to what the record consumed last.
  uint32_t ConsumeCopy(uint32_t end) {
    std::lock_guard guard(lock_);
    const auto copied = static_cast<uint32_t>(copy_.size());
    copy_.clear();
    if (copied == 0 || end <= copy_start_) return values_.pictures.LastConsumed();
    const uint32_t last = copy_start_ + std::min(copied, end - copy_start_) - 1;
    // After a reset the numbers belong to another count.
    if (copy_resets_ == resets_) values_.pictures.ConsumeUpTo(last);
    return last;
  }

  void ClearReported() {
    std::lock_guard guard(lock_);
    // Frames left behind by `end`, or reported since the copy was taken, keep the flag up, so the
    // next CopyRecord fetches them.
    values_.pictures_reported = !values_.pictures.Frames().empty();
  }

  Clock* const clock_;
  const int32_t user_id_;
  BackChannelDispatcher dispatcher_;
  std::mutex lock_;
  std::weak_ptr<DecodeResultObserver> decoder_;  // guarded by the lock

  // The encode thread's copy of the picture record.
  std::vector<uint8_t> copy_;
  // Number of the first frame in copy_. Both are written under the lock but read without it, which
  // holds only while one thread takes, reads and consumes the copy.
  uint32_t copy_start_ = 0;

 private:
  void RegisterForMessages() {
    for (const uint8_t type :
         {kMessageIntraRequest, kMessageGoodBadPictures, kMessageNetworkStatistics,
          kMessageSetFrameRate, kMessageAskForLocation, kMessageCameraSwitch}) {
      dispatcher_.RegisterHandler(type, this);
    }
  }

  // The caller holds the lock. Assigning an empty Values wipes everything, so whatever has to
  // survive is saved first and put back; a new setting that should outlast a reset needs the same.
  void ResetLocked() {
    SendDecisions decisions = values_.decisions;
    decisions.Reset();
    const int32_t low_stream_request = values_.low_stream_request;  // was not reported
    values_ = {};
    values_.low_stream_request = low_stream_request;
    values_.decisions = decisions;
    // Marks an outstanding copy as stale, so that ConsumeCopy does not apply its old numbers to
    // the new record.
    ++resets_;
  }

  void OnNetworkStatistics(std::span<const uint8_t> payload);
  void OnPictures(std::span<const uint8_t> payload);

  Values values_;
  uint32_t resets_ = 0;
  uint32_t copy_resets_ = 0;
};

// Runs on the thread that delivers the data, with no lock held: each case that stores something
// locks for itself, as the two helpers do their own locking. Payloads that are too short are
// dropped without an answer.
void BcManager::State::OnMessage(const BackChannelMessage& message) {
  FecLog(kLog, FecLogLevel::kInfo, "%s Message type %d", "BcManager::OnMessage",
         message.type & kBackChannelTypeMask);
  // Requests for the location or another camera are accepted; nothing acts on them.
  switch (message.type & kBackChannelTypeMask) {
    case kMessageIntraRequest: {
      FecLog(kLog, FecLogLevel::kInfo, "%s Get intra requset.", "BcManager::OnMessage");
      std::lock_guard guard(lock_);
      values_.intra_request = 2;
      break;
    }
    case kMessageNetworkStatistics:
      // The helper reads 18 bytes, 2 + 1 + 2 + 1 + 3 + 1 + 4 + 4, without asking whether the
      // reader failed, so the size is checked here.
      if (message.payload.size() >= kNetworkStatisticsSize) OnNetworkStatistics(message.payload);
      break;
    case kMessageGoodBadPictures:
      if (PictureRecord::IsWhole(message.payload)) OnPictures(message.payload);
      break;
    case kMessageSetFrameRate:
      if (!message.payload.empty()) {
        const int64_t now_ms = clock_->NowMs();
        std::lock_guard guard(lock_);
        values_.frame_rate = message.payload.front();
        values_.frame_rate_ms = now_ms;
      }
      break;
    default:
      break;
  }
}

void BcManager::State::OnNetworkStatistics(std::span<const uint8_t> payload) {
  BigEndianReader reader(payload);
  NetworkReport report;
  report.bandwidth_kbps = reader.Read16();
  CheckTag(reader.Read8(), kPacketLossRate, "kPacketLossRate");
  // A fraction in units of 1/32768: 16384 on the wire is a loss of 0.5.
  report.loss = reader.Read16() / 32768.0;
  CheckTag(reader.Read8(), kPacketLossBurst, "kPacketLossBurst");
  reader.Skip(3);  // lengths of loss bursts
  CheckTag(reader.Read8(), kBandwidthIndicate, "kBandwidthIndicate");
  constexpr uint32_t kZero = 0x80000000;  // of signed values on the wire
  // The subtraction wraps in unsigned arithmetic and the cast restores the sign: 0x8000000A
  // becomes 10, 0x7FFFFFF6 becomes -10.
  report.faster_percent = static_cast<int32_t>(reader.Read32() - kZero);
  report.shorter_ms = static_cast<int32_t>(reader.Read32() - kZero);

  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  values_.decisions.OnNetworkReport(report, now_ms);
  values_.network_statistics = true;
}

void BcManager::State::OnPictures(std::span<const uint8_t> payload) {
  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  // A report that starts a new count clears this again through ResetLocked, so it offers the
  // encoder nothing to copy.
  values_.pictures_reported = true;
  const uint32_t last_consumed = values_.pictures.LastConsumed();
  switch (values_.pictures.Add(payload)) {
    case PictureRecord::Outcome::kRecorded:
      values_.last_record_ms = static_cast<uint32_t>(now_ms);
      values_.decisions.Way().OnReported(
          values_.pictures.End(),
          [this](uint32_t number) {
            const auto frames = values_.pictures.Frames();
            // A number before the start wraps to a huge index and fails the range check: 99 - 100
            // gives 4294967295, so the frame counts as not good.
            const uint32_t index = number - values_.pictures.Start();
            return index < frames.size() && frames[index] != 0;
          },
          now_ms);
      break;
    case PictureRecord::Outcome::kCountsAnew:
      ResetLocked();
      kTrace.Info("%s :Received good bad info for previous frames (%u/%u), to reset BcManager",
                  "OrvanRTC::BcManager::OnMessage", BigEndianReader(payload.subspan(1)).Read32(),
                  last_consumed);
      break;
    case PictureRecord::Outcome::kIgnored:
      break;
  }
  // Set after the switch because ResetLocked would wipe both. Even an ignored report shows that
  // the user is still there.
  values_.back_channel_seen = true;
  values_.last_report_ms = now_ms;
}

BcManager::BcManager(Clock* clock) : state_(std::make_unique<State>(clock, -1)) {}

BcManager::BcManager(const BcManager& other, int32_t user_id)
    : state_(std::make_unique<State>(*other.state_, user_id)) {}

BcManager::~BcManager() = default;

const std::shared_ptr<BcManager>& BcManager::GetInstance() {
  // Never destroyed: a thread that outlives the engine may still use it.
  static const auto& instance = *new std::shared_ptr<BcManager>(std::make_shared<BcManager>());
  return instance;
}

void BcManager::SetDualStreamMode(bool on) { dual_stream_mode = on; }
bool BcManager::IsDualStreamMode() { return dual_stream_mode; }

void BcManager::Reset() { state_->Reset(); }

bool BcManager::OnReceivedBackChannelData(std::span<const uint8_t> data) {
  if (data.size() < kBackChannelHeaderSize) return false;
  if (LittleEndianReader(data).Read16() != kBackChannelMagic) return false;
  // The dispatcher's answer is dropped: true says that the data belong to the back channel, not
  // that a handler took them.
  state_->dispatcher_.OnReceivedData(data);
  return true;
}

int32_t BcManager::SendMessage(const BackChannelMessage& message) {
  return state_->dispatcher_.Send(state_->user_id_, message);
}

void BcManager::SetFecDecoder(std::weak_ptr<DecodeResultObserver> decoder) {
  std::lock_guard guard(state_->lock_);
  state_->decoder_ = std::move(decoder);
}

void BcManager::ReportDecodeResult(bool idr_frame, int32_t result) {
  std::shared_ptr<DecodeResultObserver> decoder;
  {
    std::lock_guard guard(state_->lock_);
    // Taking a shared pointer keeps the decoder alive through the call, which happens outside the
    // lock so that it may call the manager back.
    decoder = state_->decoder_.lock();
  }
  if (decoder) decoder->OnDecodingResult(idr_frame, result);
}

bool BcManager::IsGoodBadInfoReady() { return state_->CopyRecord(); }
std::span<const uint8_t> BcManager::GetGoodBadInfo() const { return state_->copy_; }
uint32_t BcManager::GetGoodBadCount() const { return static_cast<uint32_t>(state_->copy_.size()); }
uint32_t BcManager::GetGoodBadStart() const { return state_->copy_start_; }
uint32_t BcManager::TakeLastReportedFrame(uint32_t end) { return state_->ConsumeCopy(end); }
void BcManager::ClearGoodBadInfoReady() { state_->ClearReported(); }

int32_t BcManager::GetBadFrameCount() const {
  return state_->Locked([](auto& values) { return values.bad_frames; });
}
void BcManager::IncrementBadFrameCount() {
  state_->Locked([](auto& values) { ++values.bad_frames; });
}
void BcManager::ClearBadFrameCount() {
  state_->Locked([](auto& values) { values.bad_frames = 0; });
}

int32_t BcManager::GetIntraRequest() const {
  return state_->Locked([](auto& values) { return values.intra_request; });
}
void BcManager::SetIntraRequestFlag(int32_t value) {
  state_->Locked([=](auto& values) { values.intra_request = value; });
}

bool BcManager::HasNetworkStatistics() const {
  return state_->Locked([](auto& values) { return values.network_statistics; });
}
void BcManager::ClearNetworkStatistics() {
  state_->Locked([](auto& values) { values.network_statistics = false; });
}

uint32_t BcManager::GetBitrate() const {
  return state_->Locked([](auto& values) { return values.decisions.EncoderRate(); });
}
uint32_t BcManager::GetBandwidth() const {
  return state_->Locked([](auto& values) { return values.decisions.Bandwidth(); });
}
int32_t BcManager::GetTotalRate() const {
  return state_->Locked([](auto& values) { return values.decisions.SendRate(); });
}
void BcManager::SetTotalRate(int32_t kbps) {
  state_->Locked([=](auto& values) { values.decisions.SetSendRate(kbps); });
}
int32_t BcManager::GetMaxVideoBandwidth() const {
  return state_->Locked([](auto& values) { return values.decisions.MaxVideoBandwidth(); });
}
void BcManager::SetMaxVideoBandwidth(int32_t kbps) {
  state_->Locked([=](auto& values) { values.decisions.SetMaxVideoBandwidth(kbps); });
}
void BcManager::SetMaxVideoBitrate(uint32_t kbps) {
  state_->Locked([=](auto& values) { values.decisions.SetMaxBitrate(kbps); });
}
void BcManager::SetReservedRate(int32_t bits_per_s) {
  state_->Locked([=](auto& values) { values.decisions.SetReservedRate(bits_per_s); });
}

void BcManager::UpdateInfoAfterEncodeAFrame(uint32_t frame_number, int32_t) {
  const int64_t now_ms = state_->clock_->NowMs();
  state_->Locked([=](auto& values) { values.decisions.OnFrameEncoded(frame_number, now_ms); });
}

void BcManager::OnPictureSent(const SentPicture& picture) {
  state_->Locked([&](auto& values) {
    values.decisions.Way().OnSent(picture);
    // Nobody can report on a long one before.
    if (picture.IsLong()) {
      // Silence is counted from when the long picture left, if that is later than the last report:
      // with a report at 10000 and the picture gone at 14000, OnOutgoingMessage stays quiet until
      // 19000.
      values.last_report_ms = std::max(values.last_report_ms, picture.left_ms);
    }
  });
}

WayState BcManager::GetWay() const {
  const int64_t now_ms = state_->clock_->NowMs();
  return state_->Locked([=](auto& values) { return values.decisions.Way().State(now_ms); });
}

void BcManager::ForgetWay() {
  state_->Locked([](auto& values) { values.decisions.Way() = {}; });
}

void BcManager::UpdateRoundTripDelay(std::span<const uint32_t> good_frames, bool& check_needed,
                                     int32_t& average_ms) {
  if (good_frames.empty()) return;
  state_->Locked([&](auto& values) {
    // Pairs the last listed frame with the arrival time of the latest recorded report, not with
    // the time of this call.
    values.decisions.UpdateRoundTrip(good_frames.back(), values.last_record_ms, check_needed,
                                     average_ms);
  });
}

void BcManager::check_bandwidth(int32_t picture_pixels, int32_t& fec_level,
                                int32_t& adaptive_length, int32_t& loss_percent) {
  const SendDecisions::Outcome outcome =
      state_->Locked([=](auto& values) { return values.decisions.CheckBandwidth(picture_pixels); });
  fec_level = outcome.fec_level;
  adaptive_length = outcome.adaptive_length;
  loss_percent = outcome.loss_percent;
}

void BcManager::OnOutgoingMessage() {
  const int64_t now_ms = state_->clock_->NowMs();
  state_->Locked([=](auto& values) {
    // With a last report at 10000, nothing happens at 15000, and at 15001 the request is set.
    // Moving last_report_ms then holds the next request back until 20002.
    if (!values.back_channel_seen || now_ms - values.last_report_ms <= kSilenceMs) return;
    FecLog(
        kLog, FecLogLevel::kInfo,
        "%s Get intra request. Becuase time_for_now is %lld, start_time_for_last_intra_request is "
        "%lld. ",
        "BcManager::OnOutgoingMessage", static_cast<long long>(now_ms),
        static_cast<long long>(values.last_report_ms));
    values.intra_request = 1;
    values.last_report_ms = now_ms;
  });
}

void BcManager::SetFecLevel(int32_t level) {
  state_->Locked([=](auto& values) { values.decisions.ForceFecLevel(level); });
}
void BcManager::SetFecMode(int32_t mode) {
  state_->Locked([=](auto& values) { values.decisions.SetFecMode(mode); });
}
void BcManager::SetFrameFecLevel(int32_t level, bool connected, int32_t interval_ms) {
  const int64_t now_ms = state_->clock_->NowMs();
  state_->Locked([=](auto& values) {
    values.decisions.SetFrameFecLevel(level, connected, interval_ms, now_ms);
  });
}
void BcManager::SetReferenceKind(int32_t kind) {
  state_->Locked([=](auto& values) { values.decisions.SetReferenceKind(kind); });
}
int32_t BcManager::GetFecRatioLevel() const {
  return state_->Locked([](auto& values) { return values.decisions.FecLevel(); });
}
// The encoders report it; no decision depends on it.
void BcManager::SetCurrentFrameNumber(uint32_t) {}

int32_t BcManager::GetLowStreamRequest() const {
  return state_->Locked([](auto& values) { return values.low_stream_request; });
}
void BcManager::SetLowStreamRequest(int32_t value) {
  state_->Locked([=](auto& values) { values.low_stream_request = value; });
}
std::optional<int32_t> BcManager::GetLowStreamFrameRate() const {
  const int64_t now_ms = state_->clock_->NowMs();
  return state_->Locked([=](auto& values) -> std::optional<int32_t> {
    // A request made at 1000 holds through 6000. Afterwards the result is empty rather than 0,
    // because 0 is itself a request.
    if (!values.frame_rate_ms || now_ms - *values.frame_rate_ms > kFrameRateHoldsMs) return {};
    return values.frame_rate;
  });
}

}  // namespace OrvanRTC
