/*
 * Runs the video side of one user: it puts numbered scenes before a simulated camera, screen or
 * window, carries the engine's packets, and judges the pictures that arrive. A scene follows from
 * its number, which can be read back from a received picture, so the viewer draws the original
 * again and needs no copy from the sender. One thread shows scenes, one sends queued packets, one
 * receives and one compares; two locks guard the queues between them and the engine's callbacks.
 * Enable comes first, then Begin, changes and Stop, and only after Stop the report and the files.
 */
#include "call_video.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

#include "picture_file.h"
#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"

namespace {

constexpr int kClipPictures = 45;     // three seconds
constexpr size_t kMostWaiting = 100;  // pictures that nobody has looked at
// Buffers kept for the next picture, so that not every one needs new memory.
constexpr size_t kSparePictures = 1;
// The time between two calls of checkRemoteUsers.
constexpr double kCareSeconds = 2;
constexpr int kScreenDevice = 2048;  // of setCaptureDevice

// The engine marks a window that is shared, with a pen whose middle lies on the outermost pixels.
void DrawFrame(Picture* picture) {
  constexpr int kLeftAndTop = 5, kRightAndBottom = 6;
  constexpr uint8_t kDarkGrey = 49;
  for (int y = 0; y < picture->height; ++y) {
    uint8_t* const row = &picture->y[static_cast<size_t>(y) * static_cast<size_t>(picture->width)];
    // Of 480 rows, 0 to 4 and 474 to 479 are filled completely; the others get 5 dark pixels on
    // the left and 6 on the right. Only the brightness is drawn, as nothing else is compared.
    const bool is_edge = y < kLeftAndTop || y >= picture->height - kRightAndBottom;
    std::fill_n(row, is_edge ? picture->width : kLeftAndTop, kDarkGrey);
    std::fill_n(row + picture->width - kRightAndBottom, kRightAndBottom, kDarkGrey);
  }
}

// Points into the picture's own memory, so the view is good only as long as the picture is neither
// changed nor destroyed.
PictureView ViewOf(const Picture& picture) {
  return {picture.width, picture.height, {picture.y.data(), picture.u.data(), picture.v.data()}};
}

}  // namespace

std::vector<uint32_t> CallVideo::Others() const {
  std::vector<uint32_t> others;
  for (int user = 1; user <= settings_.users; ++user) {
    if (static_cast<uint32_t>(user) != uid_) others.push_back(static_cast<uint32_t>(user));
  }
  return others;
}

// Has to run before the call starts. It chooses the source but does not start it, which Begin
// does.
bool CallVideo::Enable(OrvanRTC::ChatEngine* engine) {
  if (engine->EnableVideo() != 0) return false;
  engine_ = engine;
  video_ = engine->GetVideoEngine();
  if (SharesScreen(uid_)) {
    // Who shows the whole screen has no windows on it.
    if (SimScreen_Set(0, 0, settings_.width, settings_.height, 96) != 0) return false;
    video_->setCaptureDevice(kScreenDevice);
  } else {
    const SimCameraFormat format = {
        "I420", settings_.width, settings_.height, kScenePicturesPerSecond, 1, 1};
    camera_ = SimCamera_Plug("call-camera", "Camera of the call", "Camera", &format, 1);
    // Relies on the camera having been plugged in just before.
    video_->setCaptureDevice(video_->getCaptureDeviceCount() - 1);  // the one plugged in last
    if (camera_ <= 0 || !windows_.Open(Others(), settings_.width, settings_.height)) return false;
  }
  if (video_->setCodecResolution(settings_.width, settings_.height) != 0) return false;
  video_->setHostVideoTransport(this);
  registerVideoFrameObserver(this);
  return true;
}

bool CallVideo::Begin(double call_begin, double comes) {
  call_begin_ = call_begin;
  // Without a time to wait for, judging begins now, which for one who comes back is long after the
  // call's beginning.
  judged_from_ = settings_.judged_from > 0 ? call_begin + settings_.judged_from : SecondsNow();
  // The threads run before anything is filmed, so packets and pictures find somebody to take them
  // from the start.
  sender_ = std::thread([this] { SendQueued(); });
  receiver_ = std::thread([this] { Receive(); });
  looker_ = std::thread([this] { Look(); });
  if (!SharesScreen(uid_)) {
    for (const uint32_t user : Others()) {
      userManagerPendingView(0, windows_.Handle(user), user);  // each binding is announced
      userManagerBindUserView(user, windows_.Handle(user), 0, 0);
    }
    windows_.Watch(settings_.claps, call_begin, judged_from_);
  }
  // The source shows something before capturing starts, and not only when the thread has reached
  // its next scene.
  ShowScene(SceneNumber());
  scene_thread_ = std::thread([this] { ChangeScene(); });
  for (const CallChange& change : settings_.changes.StateAt(comes, uid_)) {
    // The source is left to the lines below, since it decides whether capturing starts at all.
    if (change.what != "source") Change(change);
  }
  const std::string source = settings_.changes.ValueAt(comes, uid_, "source");
  if (source == "off") return true;
  if (video_->startCapture(nullptr) != 0) return false;
  // Sharing a window is a change on top of a running capture, so it comes after the start.
  if (source == "window") Change({comes, uid_, "source", source});
  return true;
}

void CallVideo::Stop() {
  // Taken before the rest winds down, since Report divides the bytes by the time up to here.
  end_ = SecondsNow();
  shown_ = windows_.Stop();
  stop_ = true;
  video_->stopCapture();
  scene_thread_.join();
  {
    // stop_ is set without the locks. A thread that has just found it false but does not wait yet
    // would miss the notice; holding the locks here rules that out, as such a thread still holds
    // its own.
    std::scoped_lock guard(queue_lock_, received_lock_);
    queued_.notify_one();
    received_.notify_one();
  }
  // After this the engine hands over no more packets. What is still in the queue is dropped.
  video_->clearHostVideoTransport();
  sender_.join();
  network_.StopReceiving();
  receiver_.join();
  // The observer goes before the looker is joined, so no new pictures come while it works off
  // those that wait.
  registerVideoFrameObserver(nullptr);
  looker_.join();
}

// Sends directly, because after Stop no thread empties the queue any more. The receivers then stop
// rendering this user.
void CallVideo::TellThatLeft() {
  NetworkPacket packet;
  packet.kind = PacketKind::kLeft;
  packet.from = uid_;
  network_.SendWaiting(packet);
}

// Only the number's lowest 16 bits count, which receivers know.
void CallVideo::Draw(int64_t number, uint32_t user, bool is_window, Picture* picture) const {
  const Scene scene{settings_.width, settings_.height, settings_.film};
  is_window ? scene.DrawPage(number, picture) : scene.Draw(number, user, picture);
  if (settings_.claps.users > 0) {
    const auto begin = static_cast<int64_t>(call_begin_ * kScenePicturesPerSecond);
    // Works for a full number and for one cut to 16 bits. With begin 100000, picture 100030 reads
    // back as 34494; both give 30 after the mask, so viewer and sender draw the same strip.
    const double seconds = static_cast<double>((number - begin) & 0xFFFF) / kScenePicturesPerSecond;
    DrawStrip(settings_.claps.Flashes(user, seconds), picture);
  }
}

// Asks whether the user shares a window at any time in the call, not whether he does so now.
bool CallVideo::SharesWindow(uint32_t uid) const {
  return std::ranges::any_of(settings_.changes.All(), [uid](const CallChange& change) {
    return change.user == uid && change.value == "window";
  });
}

void CallVideo::ShowScene(int64_t number) {
  // Read once, because another thread can open or close the page while this scene is drawn.
  const int window = page_;
  Draw(number, uid_, window > 0, &scene_);
  if (SharesScreen(uid_) || window > 0) {
    SimWindow_Paint(window, 0, 0, scene_.width, scene_.height, ToPixels(scene_).data());
    return;
  }
  // The camera wants the three planes in one piece, so the colours are put behind the brightness:
  // for 640x360 that is 230400 bytes and twice 57600. The vector stays that long until the next
  // scene is drawn.
  std::vector<uint8_t>& bytes = scene_.y;  // the next scene has room there, too
  bytes.reserve(bytes.size() + 2 * scene_.u.size());
  for (const auto* plane : {&scene_.u, &scene_.v}) {
    bytes.insert(bytes.end(), plane->begin(), plane->end());
  }
  SimCamera_Show(camera_, bytes.data(), scene_.width, scene_.height);
}

// The engine films or captures by itself; here the world before the camera goes on.
void CallVideo::ChangeScene() {
  double next_care = 0;
  while (!stop_) {
    // A machine that is too slow for each picture leaves some out.
    const int64_t next = SceneNumber() + 1;
    std::this_thread::sleep_for(std::chrono::duration<double>(
        static_cast<double>(next) / kScenePicturesPerSecond - SecondsNow()));
    ShowScene(next);
    if (SecondsNow() < next_care) continue;
    video_->checkRemoteUsers();
    next_care = SecondsNow() + kCareSeconds;
  }
  // Added once, when the thread ends, so the sum is complete only after Stop has joined it.
  host_seconds_ += ThreadSeconds();
}

// Called by Begin for the state at arrival and then by the thread that makes changes. Kinds that
// are not named here, such as "mic", have no effect.
void CallVideo::Change(const CallChange& change) {
  if (change.what == "source") SetSource(change.value);
  // The engine takes codec and packets as one number, so a change of either looks up both.
  if (change.what == "codec" || change.what == "packets") SetCodec(change.seconds);
  if (change.what == "windows") windows_.MakeAll(change.value == "large");
  if (change.what == "cap") {
    // A cap of 500 is handed over as 500000.
    video_->setMaxVideoBitrate(static_cast<int32_t>(1000 * change.Number()));
  }
  if (change.what == "fps") video_->setCodecRates(0, static_cast<int32_t>(change.Number()));
}

void CallVideo::SetSource(const std::string& source) {
  const int page = page_;
  if (source == "window") {
    // The page is already open, and a second one would leave the first without an owner.
    if (page > 0) return;
    // From here on the scene thread paints the page instead of feeding the camera.
    page_ = SimWindow_Open("Page", 0, 0, settings_.width, settings_.height);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // until something stands there
    engine_->setIntParameter("che.video.start_screen_capture", page_);
    return;
  }
  if (source == "off") video_->stopCapture();  // ends a share, too
  if (page > 0) engine_->setBoolParameter("che.video.stop_screen_capture", true);
  // Only needed after "off"; otherwise the camera is still capturing.
  if (source == "camera" && !video_->isCapturing()) video_->startCapture(nullptr);
  // Set back before the window closes, so that the next scenes go to the camera again.
  page_ = 0;
  if (page > 0) SimWindow_Close(page);
}

// What was never changed stays as the packets have it.
void CallVideo::SetCodec(double seconds) {
  constexpr int32_t kOwnPackets = 6;
  const std::string codec = settings_.changes.ValueAt(seconds, uid_, "codec");
  const std::string packets = settings_.changes.ValueAt(seconds, uid_, "packets");
  // codec_ is the kind last seen in an outgoing packet: 1 and 3 are VP8, 1 and 2 are RTP. Any
  // asked-for name other than "VP8" counts as H.264.
  const bool is_vp8 = codec.empty() ? codec_ == 1 || codec_ == 3 : codec == "VP8";
  const bool is_own = packets.empty() ? codec_ != 1 && codec_ != 2 : packets == "own";
  // The engine's number is 0 for VP8 or 1 for H.264, plus 6 for its own packets. If codec_ is 3
  // and only the codec changes, to H.264, the result is 7.
  video_->setCodec((is_vp8 ? 0 : 1) + (is_own ? kOwnPackets : 0));
}

int32_t CallVideo::SendVideoPacket(const OrvanRTC::VideoPacketInfo* info) {
  NetworkPacket packet;
  if (info->length > sizeof(packet.data)) return -1;
  packet.kind = PacketKind::kPicture;
  packet.from = uid_;
  // This also copies a pointer into the engine's memory, which means nothing to the receiver;
  // Receive replaces it with its own.
  packet.video = *info;
  packet.length = info->length;
  memcpy(packet.data, info->data, info->length);
  codec_ = info->codec;
  if (SecondsNow() >= judged_from_) {
    bytes_sent_ += info->length;
    // A picture takes several packets, so it counts when its number differs from the one before:
    // 7, 7, 7, 8 are two pictures. Stream 1 adds to the bytes but not to the pictures.
    if (info->stream != 1 && last_picture_.exchange(info->frame_number) != info->frame_number) {
      ++pictures_sent_;
    }
  }
  if (trace_) {
    char text[120];
    snprintf(text, sizeof(text), "host: frame %u of stream %d, kind %d, packet %d of %d: %u bytes",
             info->frame_number, info->stream, info->frame_kind, info->packet_index + 1,
             info->packet_count, info->length);
    trace_->AddTraceText(1, 0, 0, text);
  }
  // Queued rather than sent, so that a network without room does not hold up the engine's thread.
  Queue(packet);
  return 0;
}

int32_t CallVideo::SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) {
  NetworkPacket packet;
  if (length > sizeof(packet.data)) return 0;
  packet.kind = PacketKind::kMessage;
  packet.from = uid_;
  packet.to = uid;
  packet.length = length;
  memcpy(packet.data, data, length);
  Queue(packet);
  // The length tells the engine that the message was taken; one that is too long gives 0.
  return static_cast<int32_t>(length);
}

// The engine would rather have the other stream of this user, who has to know.
void CallVideo::OnStreamSwitched(uint32_t uid, int32_t stream) {
  NetworkPacket packet;
  packet.kind = PacketKind::kStreamWish;
  packet.from = uid_;
  packet.to = uid;
  packet.video.stream = stream;
  packet.length = 0;
  Queue(packet);
}

void CallVideo::Queue(const NetworkPacket& packet) {
  std::lock_guard<std::mutex> guard(queue_lock_);
  queue_.push_back(packet);
  queued_.notify_one();
}

void CallVideo::SendQueued() {
  std::unique_lock<std::mutex> guard(queue_lock_);
  while (true) {
    queued_.wait(guard, [this] { return stop_ || !queue_.empty(); });
    // Checked before the queue is looked at, so packets that still wait at the end are not sent.
    if (stop_) break;
    // A copy, so that the lock can be given back during a send that may take long.
    const NetworkPacket packet = queue_.front();
    queue_.pop_front();
    guard.unlock();
    network_.SendWaiting(packet);
    guard.lock();
  }
  host_seconds_ += ThreadSeconds();
}

// Reads on until the end, or the network would wait for room here.
void CallVideo::Receive() {
  NetworkPacket packet;
  while (network_.Receive(&packet)) {
    if (packet.kind == PacketKind::kLeft) {
      engine_->setIntParameter("che.video.peer.stop_render", static_cast<int32_t>(packet.from));
    } else if (packet.kind == PacketKind::kMessage) {
      video_->receiveNetMessage(packet.from, packet.data, packet.length);
    } else if (packet.kind == PacketKind::kStreamWish) {
      video_->setRemoteLowStreamRequest(packet.from, packet.video.stream);
    } else {
      // The pointer that came along belongs to the sender's process; the bytes are in this packet.
      packet.video.data = packet.data;
      video_->receiveNetPacket(packet.from, &packet.video);
    }
  }
}

// On a thread of each user's own, which must not be held up.
bool CallVideo::OnRenderVideoFrame(uint32_t uid, OrvanRTC::VideoFrameInfo* frame) {
  // Earlier pictures are of use only to the trace.
  if (SecondsNow() < judged_from_ && !trace_) return true;
  const double begin = ThreadSeconds();
  std::unique_lock<std::mutex> guard(received_lock_);
  // When the looker falls behind, new pictures are dropped, so memory stays bounded and the engine
  // does not wait.
  if (to_look_at_.size() >= kMostWaiting) return true;
  Picture picture;
  if (!looked_at_.empty()) {
    picture = std::move(looked_at_.back());
    looked_at_.pop_back();
  }
  // Copying a whole picture takes a while, and the other users' threads and the looker need the
  // lock meanwhile.
  guard.unlock();
  CopyPicture(*frame, &picture);
  guard.lock();
  to_look_at_.push_back({uid, std::move(picture)});
  received_.notify_one();
  host_seconds_ += ThreadSeconds() - begin;
  return true;
}

void CallVideo::Look() {
  Picture original, resized;  // used again for each picture
  std::unique_lock<std::mutex> guard(received_lock_);
  while (true) {
    received_.wait(guard, [this] { return stop_ || !to_look_at_.empty(); });
    // Stopping alone does not end the loop: pictures that already wait are still judged.
    if (to_look_at_.empty()) break;
    Received received = std::move(to_look_at_.front());
    to_look_at_.pop_front();
    guard.unlock();
    const auto& [uid, picture] = received;
    const int number = ReadPictureNumber(picture);
    // For a moment after a change the former source is still seen: the nearer one counts.
    double difference = 1e9, enlarged_difference = 1e9;
    for (const bool is_window : {false, true}) {
      // The page is compared only for users who share a window at some time, which spares the
      // others a second drawing.
      if (is_window && !SharesWindow(uid)) continue;
      Draw(number, uid, is_window, &original);
      // What was captured from a screen has been through its pixels, so the original takes the
      // same way before the two are compared.
      if (is_window || SharesScreen(uid)) original = AsOnScreen(original);
      if (is_window) DrawFrame(&original);
      double same_size = LumaDifference(picture, original), enlarged = same_size;
      // A 320x180 picture of a 640x360 scene is judged twice: against the scene made small, which
      // shows the loss in coding, and made large against the full scene, which also shows the
      // detail lost with the size.
      if (picture.width != original.width || picture.height != original.height) {
        Resize(ViewOf(original), picture.width, picture.height, &resized);
        same_size = LumaDifference(picture, resized);
        Resize(ViewOf(picture), original.width, original.height, &resized);
        enlarged = LumaDifference(original, resized);
      }
      if (same_size > difference) continue;
      difference = same_size;
      enlarged_difference = enlarged;
    }
    Seen& seen = seen_[uid];
    if (SecondsNow() >= judged_from_) {
      ++seen.figures.pictures;
      seen.figures.width = picture.width;
      seen.figures.height = picture.height;
      // These are sums; Report divides them by the number of pictures.
      seen.figures.difference += difference;
      seen.figures.enlarged_difference += enlarged_difference;
      seen.figures.greatest_difference = std::max(seen.figures.greatest_difference, difference);
    }
    if (trace_) {
      char text[120];
      snprintf(text, sizeof(text), "host: picture %d of user %u, %d x %d: %.1f dB", number, uid,
               picture.width, picture.height, Psnr(difference));
      trace_->AddTraceText(1, 0, 0, text);
    }
    // User 1 alone keeps a clip, and only of user 2.
    if (uid_ == 1 && uid == 2) {
      if (!seen.clip) seen.clip = std::make_unique<ClipFile>(SeenName(uid) + ".y4m", 15);
      if (seen.clip->pictures() < kClipPictures) seen.clip->Add(picture);
    }
    // Keeps the newest picture without copying it. The buffer of the one before goes back as the
    // spare.
    std::swap(seen.last, received.picture);
    guard.lock();
    if (looked_at_.size() < kSparePictures) looked_at_.push_back(std::move(received.picture));
  }
  host_seconds_ += ThreadSeconds();
}

std::string CallVideo::SeenName(uint32_t uid) const {
  return folder_ + "/seen-" + std::to_string(uid_) + "-" + std::to_string(uid);
}

bool CallVideo::WriteFiles() {
  // Who shares the screen has opened no windows, so there is nothing to write and that is no
  // failure.
  bool written =
      SharesScreen(uid_) || windows_.WritePng(folder_ + "/window-" + std::to_string(uid_) + ".png");
  for (const auto& [uid, seen] : seen_) {
    // With &= the call is made even after a failure, so one bad file does not keep the others from
    // being written.
    written &= WritePng(SeenName(uid) + ".png", seen.last);
    if (seen.clip) written &= seen.clip->Close();
  }
  return written;
}

// Needs Stop to have run, which sets end_ and shown_ and joins the threads that add to the sums.
VideoReport CallVideo::Report() const {
  static constexpr const char* kCodecs[] = {"none", "VP8 (RTP)", "H.264 (RTP)", "VP8", "H.264"};
  VideoReport report{};
  snprintf(report.codec, sizeof(report.codec), "%s", kCodecs[std::clamp(codec_.load(), 0, 4)]);
  report.pictures_sent = pictures_sent_;
  // 250000 bytes in 10 s are 200 kbit/s.
  report.kbit_per_second = 8 * static_cast<double>(bytes_sent_) / 1000 / (end_ - judged_from_);
  report.host_seconds = host_seconds_ + windows_.processor_seconds();
  for (const auto& [uid, seen] : seen_) {
    if (uid < 1 || uid > kMostCallUsers) continue;
    report.seen[uid - 1] = seen.figures;
    // With a trace, pictures from before the judged time make an entry that has a count of 0;
    // dividing by at least 1 keeps its mean at 0.
    report.seen[uid - 1].difference /= std::max(seen.figures.pictures, 1);
    report.seen[uid - 1].enlarged_difference /= std::max(seen.figures.pictures, 1);
  }
  // Has to come after the loop above, which overwrites the whole entry, shown included.
  for (const auto& [uid, shown] : shown_) report.seen[uid - 1].shown = shown;
  return report;
}
