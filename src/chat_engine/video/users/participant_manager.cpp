/*
 * Keeps a table of participants by uid behind one lock and gives access through a Held that
 * carries the lock, through copied lists of uids, or through small setters and getters. Slow work
 * stays outside the lock: pixels are copied and decode threads are stopped without it, after the
 * decodings were moved out of the table. A window is announced with PendingView, then bound with
 * BindUserView; the queue between them has its own lock, released before the table's is taken. A
 * user who leaves loses his decoding but keeps his entry and window, until
 * SetVideoEngineAlive(false) or ClearUserViews takes the entry away.
 */
#include "chat_engine/video/users/participant_manager.h"

#include <algorithm>
#include <functional>

#include "chat_engine/video/users/stop_together.h"
#include "common_video/video_stats.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoRender, 0};
constexpr Tracer kRendererTrace{kModuleVideoCapture, 0};
// Counted in pixels: 5529600 of them, at one and a half bytes each in I420, make about 8 MB.
constexpr int64_t kMostAbsentPixels = 24 * 640 * 360;  // 8 MB

// Both under the manager's lock. Who has neither window nor decoder will not be seen again.
void ForgetUnseenPicture(Participant* participant) {
  if (!participant->bound_view && !participant->decoding.coding_module) {
    participant->last_frame.reset();
  }
}

// Leaves the participant as if the user had never sent anything.
UserDecoding TakeDecoding(Participant* participant) {
  // Zero here is what takes the user off the list of those present and lets AddParticipant report
  // him as coming. His window, rotation and stream wishes are left alone.
  participant->last_activity_ms = 0;
  participant->last_packet_ms = 0;
  participant->codec_class = 0;
  participant->first_frame_decoded = false;
  // Has to precede ForgetUnseenPicture, which then finds no coding module and lets the window
  // alone decide whether the picture stays. The caller stops the returned decoding once the lock
  // is free.
  UserDecoding decoding = std::exchange(participant->decoding, {});
  ForgetUnseenPicture(participant);
  return decoding;
}

using Decodings = std::vector<std::pair<uint32_t, UserDecoding>>;

// Answers those whose thread did not end in time.
std::vector<uint32_t> End(Decodings* decodings) {
  // All are asked before the first is waited for, so the threads wind down side by side. Call this
  // without the manager's lock: a thread that is asking for its user would otherwise wait for the
  // lock while it is being waited for.
  for (auto& [uid, decoding] : *decodings) decoding.RequestStop();
  return StopTogether(decodings, [](UserDecoding& decoding) { return decoding.Stop(); });
}

}  // namespace

// Never destroyed: a decode thread that did not end may still ask for its user.
ParticipantManager& ParticipantManager::Instance() {
  static auto* const instance = new ParticipantManager;
  return *instance;
}

// The pointer is good only while the lock is held, since SetVideoEngineAlive(false) can delete the
// participant afterwards.
Participant* ParticipantManager::Find(uint32_t uid) const {
  const auto found = participants_.find(uid);
  return found == participants_.end() ? nullptr : found->second.get();
}

Participant* ParticipantManager::Add(uint32_t uid) {
  VideoStatsAddUser(uid);
  kTrace.Info("Create participant %u", uid);
  // An entry that exists would be replaced and deleted here, so callers look with Find first.
  return (participants_[uid] = std::make_unique<Participant>(uid)).get();
}

ParticipantManager::Held ParticipantManager::AddParticipant(uint32_t uid, bool* comes) {
  std::unique_lock<std::mutex> guard(lock_);
  Participant* participant = Find(uid);
  if (!participant) participant = Add(uid);
  // Also true for a user who is in the table just for his window. It stays true on later calls
  // until somebody sets last_activity_ms.
  if (comes) *comes = participant->last_activity_ms == 0;
  return Held(std::move(guard), participant);
}

ParticipantManager::Held ParticipantManager::GetParticipant(uint32_t uid) {
  std::unique_lock<std::mutex> guard(lock_);
  Participant* const participant = Find(uid);
  // An empty Held may stay in scope while its thread calls the manager again; with the lock still
  // in it, that call would hang.
  if (!participant) guard.unlock();
  return Held(std::move(guard), participant);
}

// The condition runs under the lock and must not call the manager. The answer is a copy in
// ascending order of uid, and a user may be gone by the time it is read, so look each one up
// again.
template <typename Condition>
std::vector<uint32_t> ParticipantManager::ListWhere(Condition condition) const {
  std::lock_guard<std::mutex> guard(lock_);
  std::vector<uint32_t> uids;
  for (const auto& [uid, participant] : participants_) {
    if (condition(*participant)) uids.push_back(uid);
  }
  return uids;
}

std::vector<uint32_t> ParticipantManager::ListAll() const {
  return ListWhere([](const Participant&) { return true; });
}

std::vector<uint32_t> ParticipantManager::ListParticipants() const {
  return ListWhere([](const Participant& user) { return user.uid != 0; });
}

std::vector<uint32_t> ParticipantManager::ListActiveParticipants() const {
  return ListWhere(
      [](const Participant& user) { return user.uid != 0 && user.last_packet_ms != 0; });
}

std::vector<uint32_t> ParticipantManager::ListPresentParticipants() const {
  return ListWhere([](const Participant& user) {
    return user.uid != 0 && (user.decoding.coding_module || user.last_activity_ms != 0);
  });
}

std::vector<uint32_t> ParticipantManager::ListDecodingParticipants() const {
  return ListWhere(
      [](const Participant& user) { return user.uid != 0 && user.decoding.coding_module; });
}

std::vector<uint32_t> ParticipantManager::ListParticipantsWithoutView() const {
  return ListWhere([](const Participant& user) { return !user.bound_view; });
}

// Users who have left but keep their entry are counted too; ListPresentParticipants tells who
// takes part.
int32_t ParticipantManager::CountRemoteParticipants() const {
  return static_cast<int32_t>(ListParticipants().size());
}

bool ParticipantManager::IsLowStreamTaken(int64_t pictures_sent) const {
  return !ListWhere([=](const Participant& user) {
            // Both are counts of pictures, not times. A sign of the user at 300 sets the end to
            // 450: the stream is taken at 449 and no longer at 450.
            return user.low_stream_until > pictures_sent;
          }).empty();
}

std::vector<uint32_t> ParticipantManager::TakeEmptyWindows(int64_t now_ms) {
  std::lock_guard<std::mutex> guard(lock_);
  std::vector<uint32_t> uids;
  for (const auto& [uid, participant] : participants_) {
    const bool is_empty =
        participant->bound_view && participant->enabled && participant->last_packet_ms == 0;
    if (uid == 0 || !is_empty || now_ms < participant->next_request_ms) continue;
    uids.push_back(uid);
    // Being listed counts as being asked, so the caller has to send the request. The old interval
    // is added before it doubles: a window bound at 1000 is due at 1250, 1500, 2000 and 3000, if
    // this is called at those times. AwaitPicture starts the row again.
    participant->next_request_ms = now_ms + participant->request_interval_ms;
    participant->request_interval_ms *= 2;
  }
  return uids;
}

template <typename Value>
int32_t ParticipantManager::Store(uint32_t uid, Value Participant::*field, Value value) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* const participant = Find(uid);
  if (!participant) return -1;
  participant->*field = value;
  return 0;
}

int32_t ParticipantManager::SetEnabled(uint32_t uid, bool enabled) {
  return Store(uid, &Participant::enabled, enabled);
}

int32_t ParticipantManager::SetUserRenderMode(uint32_t uid, int32_t mode) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* const participant = Find(uid);
  if (!participant) return -1;
  // Setting both keeps isNewViewBound from taking this for a new binding. BindUserView sets
  // render_mode alone, so there a changed mode does show.
  participant->render_mode = participant->mode_in_use = mode;
  return 0;
}

int32_t ParticipantManager::SetRotation(uint32_t uid, int32_t degrees) {
  return Store(uid, &Participant::rotation, degrees);
}

int32_t ParticipantManager::GetRotation(uint32_t uid) const {
  std::lock_guard<std::mutex> guard(lock_);
  const Participant* const participant = Find(uid);
  // A known user whose rotation has not been received yet gives -1, not 0.
  return participant ? participant->rotation : 0;
}

int32_t ParticipantManager::GetStreamType(uint32_t uid) const {
  std::lock_guard<std::mutex> guard(lock_);
  const Participant* const participant = Find(uid);
  return participant ? participant->stream_type : -1;
}

int32_t ParticipantManager::SetViewSize(uint32_t uid, int32_t width, int32_t height) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* const participant = Find(uid);
  if (!participant) return -1;
  participant->view_width = width;
  participant->view_height = height;
  return 0;
}

int32_t ParticipantManager::GetViewSize(uint32_t uid, int32_t* width, int32_t* height) const {
  std::lock_guard<std::mutex> guard(lock_);
  const Participant* const participant = Find(uid);
  if (!participant) return -1;
  *width = participant->view_width;
  *height = participant->view_height;
  return 0;
}

int32_t ParticipantManager::GetWantedStream(uint32_t uid, int32_t* repeats) const {
  std::lock_guard<std::mutex> guard(lock_);
  const Participant* const participant = Find(uid);
  *repeats = participant ? participant->wanted_stream_repeats : 0;
  return participant ? participant->wanted_stream : -1;
}

void ParticipantManager::SetWantedStream(uint32_t uid, int32_t stream) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* const participant = Find(uid);
  if (!participant) return;
  // Repeats count equal wishes in a row, the first included: wishes of 1, 1, 0 give 1, 2, 1.
  if (participant->wanted_stream == stream) {
    ++participant->wanted_stream_repeats;
    return;
  }
  participant->wanted_stream = stream;
  participant->wanted_stream_repeats = 1;
  kTrace.Warning("[MYDEBUG] set wanted stream %s for %u", stream ? "small" : "master", uid);
}

// The pixels are copied without the lock, here and below.
void ParticipantManager::SaveLastFrame(uint32_t uid, const I420VideoFrame& frame) {
  // A new frame each time, since CopyLastFrame may still be reading the old one without the lock.
  // If the copy fails, the earlier picture stays.
  const auto copy = std::make_shared<I420VideoFrame>();
  if (copy->CopyFrom(frame) != 0) return;
  std::lock_guard<std::mutex> guard(lock_);
  Participant* const participant = Find(uid);
  // Asked after the copy, because the user may have lost his window and decoder meanwhile; his
  // picture would then be kept for nobody.
  if (participant && (participant->bound_view || participant->decoding.coding_module)) {
    participant->last_frame = copy;
  }
}

void ParticipantManager::CopyLastFrame(uint32_t uid, I420VideoFrame* frame) const {
  std::shared_ptr<const I420VideoFrame> kept;
  {
    std::lock_guard<std::mutex> guard(lock_);
    const Participant* const participant = Find(uid);
    // Shares ownership, so the pixels outlive a SaveLastFrame or ForgetOldPictures that drops the
    // picture during the copy below. Without a picture the caller's frame is left as it was.
    if (participant) kept = participant->last_frame;
  }
  if (kept) frame->CopyFrom(*kept);
}

void ParticipantManager::SetLayoutType(int32_t type) {
  std::lock_guard<std::mutex> guard(lock_);
  layout_type_ = type;
}

int32_t ParticipantManager::GetLayoutType() const {
  std::lock_guard<std::mutex> guard(lock_);
  return layout_type_;
}

bool ParticipantManager::isNewViewBound(uint32_t uid) const {
  std::lock_guard<std::mutex> guard(lock_);
  const Participant* const participant = Find(uid);
  if (!participant) {
    kRendererTrace.Error("%s: cannot find participant %u",
                         "orvan::ParticipantManager::isNewViewBound", uid);
    return false;
  }
  // Compares what the render stream was started with to what is bound now. A cleared window
  // differs as well, for ClearView leaves view_in_use alone.
  return participant->view_in_use != participant->bound_view ||
         participant->mode_in_use != participant->render_mode;
}

std::optional<uint32_t> ParticipantManager::SwapViews(uint32_t uid1, uint32_t uid2) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* const first = Find(uid1);
  Participant* const second = Find(uid2);
  // Both users are checked before anything is swapped. Render modes and view sizes stay with their
  // users, and view_in_use stays too, so isNewViewBound can notice the exchange.
  if (!first) return uid1;
  if (!second) return uid2;
  std::swap(first->bound_view, second->bound_view);
  ForgetUnseenPicture(first);
  ForgetUnseenPicture(second);
  return std::nullopt;
}

std::vector<uint32_t> ParticipantManager::ReleaseResources(std::span<const uint32_t> uids) {
  Decodings leaving;
  {
    std::lock_guard<std::mutex> guard(lock_);
    for (const uint32_t uid : uids) {
      if (Participant* const participant = Find(uid)) {
        leaving.emplace_back(uid, TakeDecoding(participant));
        // Later leavers get higher numbers, also within one call; ForgetOldPictures sorts by them.
        participant->departure = ++departures_;
      }
    }
    // Follows the loop, so that those who have just left count as absent with the newest
    // departures.
    ForgetOldPictures();
  }
  return End(&leaving);
}

void ParticipantManager::ForgetOldPictures() {
  std::vector<Participant*> absent;
  for (const auto& [uid, participant] : participants_) {
    if (participant->last_frame && !participant->decoding.coding_module) {
      absent.push_back(participant.get());
    }
  }
  // The newest leavers come first. Who has no decoder but never left has departure 0 and comes
  // last, so his picture is the first to go.
  std::ranges::sort(absent, std::greater(), &Participant::departure);
  int64_t pixels = 0;
  for (Participant* const participant : absent) {
    // Tested before the picture's own pixels are added, so the one that crosses the limit is still
    // kept. Of pictures of 1920x1080, 2073600 pixels each, three stay and the fourth goes.
    const bool is_kept = pixels < kMostAbsentPixels;
    pixels += int64_t{participant->last_frame->Width()} * participant->last_frame->Height();
    if (!is_kept) participant->last_frame.reset();
  }
}

void ParticipantManager::PendingView(void* window, uint32_t uid) {
  if (!window) return;
  std::lock_guard<std::mutex> guard(pending_lock_);
  pending_.push_back({uid, window});
}

bool ParticipantManager::TakePendingView(uint32_t uid, void* window) {
  std::lock_guard<std::mutex> guard(pending_lock_);
  if (pending_.empty()) {
    kRendererTrace.Error("Empty pending queue! video is not going to render");
    return false;
  }
  // Older ones may never be bound.
  const auto announced = std::ranges::find_if(pending_, [=](const PendingEntry& entry) {
    return entry.uid == uid && entry.window == window;
  });
  if (announced == pending_.end()) {
    kRendererTrace.Error("Mismatched binding and pending commands! Video is not going to render");
    return false;
  }
  // One announcement serves one binding; binding the same window again needs another.
  pending_.erase(announced);
  return true;
}

void ParticipantManager::BindUserView(uint32_t uid, void* window, int32_t mode) {
  if (!window) {
    ClearView(uid);
    return;
  }
  // Has released pending_lock_ by the time lock_ is taken below. An unannounced window changes
  // nothing, not even the user's present binding.
  if (!TakePendingView(uid, window)) return;
  std::lock_guard<std::mutex> guard(lock_);
  // A window belongs to one user, so whoever else had it loses it. Their entries stay, which also
  // keeps this loop valid.
  for (const auto& [other, participant] : participants_) {
    if (other != uid && participant->bound_view == window) ClearView(participant.get());
  }
  Participant* participant = Find(uid);
  // The user may not have been heard of yet. His entry has no activity, so he isn't present, but
  // TakeEmptyWindows can already ask him for a picture.
  if (!participant) participant = Add(uid);
  participant->bound_view = window;
  participant->render_mode = mode == -1 ? 0 : mode;
  participant->AwaitPicture(TickTime::NowMs());
}

void ParticipantManager::ClearView(uint32_t uid) {
  std::lock_guard<std::mutex> guard(lock_);
  if (Participant* const participant = Find(uid)) {
    ClearView(participant);
  } else {
    VideoStatsRemoveUser(uid);
  }
}

void ParticipantManager::ForgetWindow(void* window) {
  std::lock_guard<std::mutex> guard(lock_);
  for (const auto& [uid, participant] : participants_) {
    if (participant->bound_view == window) ClearView(participant.get());
    // Should another window get the same address, it is a new one.
    if (participant->view_in_use == window) participant->view_in_use = nullptr;
  }
}

void ParticipantManager::ClearView(Participant* participant) {
  VideoStatsRemoveUser(participant->uid);
  participant->bound_view = nullptr;
  participant->render_mode = 0;
  ForgetUnseenPicture(participant);
}

void ParticipantManager::ClearUserViews() {
  // Takes lock_ itself, so it has to run before the guard below; std::mutex cannot be locked twice
  // by one thread. It spares uid 0, whose entry goes afterwards.
  SetVideoEngineAlive(false);
  std::lock_guard<std::mutex> guard(lock_);
  participants_.erase(0);
}

void ParticipantManager::SetVideoEngineAlive(bool alive) {
  if (alive) return;
  Table leaving;
  {
    std::lock_guard<std::mutex> guard(lock_);
    // A Held owns the lock, so none can point into the table at this moment, and the entries can
    // be taken apart later without it. The local user returns before the lock is released, so
    // nobody finds him missing.
    leaving.swap(participants_);
    if (auto local = leaving.extract(0)) participants_.insert(std::move(local));
  }
  {
    std::lock_guard<std::mutex> guard(pending_lock_);
    // Searched from the back: of several windows announced for the local user the latest is kept.
    // Announcements for remote users are dropped with them.
    const auto local = std::find_if(pending_.rbegin(), pending_.rend(),
                                    [](const PendingEntry& entry) { return entry.uid == 0; });
    std::deque<PendingEntry> kept;
    if (local != pending_.rend()) kept.push_back(*local);
    pending_.swap(kept);
  }
  Decodings decodings;
  for (const auto& [uid, participant] : leaving) {
    decodings.emplace_back(uid, std::move(participant->decoding));
    kTrace.Info("Delete participant %u", uid);
  }
  // Unlike in ReleaseResources, threads that did not end in time are not reported.
  End(&decodings);
}

}  // namespace OrvanRTC
