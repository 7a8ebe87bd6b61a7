/*
 * Turns each picture from the host into H.264: a main session codes it at full size and, while the
 * engine sends two streams, a second session codes a scaled-down copy. Encode settles the
 * picture's size first, then takes the main stream and the small one in turn through rate rules,
 * coding and delivery. CustomCodecModeFlag chooses who rules the main stream: control_, by what
 * receivers confirmed, or host_rate_, by the target rate. MoveRateClass, FollowSuggestion and
 * AcceptsSize share the ladder position in main_.settings and change the picture size together.
 * InitEncode must have succeeded before anything is coded.
 */
#include "modules/video_coding/codecs/avcodec/av_encoder.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "common_video/scaler.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/avcodec/stream_settings.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};

// A session starts with this value; in the custom mode each decision sets another before its
// picture is coded.
constexpr int32_t kSyncInterval = 6;
constexpr int32_t kSecondKeyFrameInterval = 6;
constexpr int32_t kNoKeyFrames = 1 << 30;  // but those that are requested
constexpr int32_t kSecondSpsId = 10;
constexpr int32_t kStrongestFecLevel = 1;
constexpr int32_t kSparingKbps = 12;      // of the small stream, on narrow ways
constexpr int32_t kLessSparingKbps = 30;  // for a while, once they have room for all its pictures
constexpr int32_t kFecLevelOfNarrowWays = 3;
constexpr int32_t kGoodQuantiser = 18;  // below it a larger picture would look better
constexpr int32_t kFairQuantiser = 31;
constexpr int32_t kCoarseQuantiser = 34;  // above it the encoder leaves pictures out
// Bounds how far the size in use may lie below the base of the ladder; MoveRateClass and
// FollowSuggestion both keep to it.
constexpr int32_t kMostStepsDown = 2;
constexpr int32_t kAnswerToMode = 450;

enum ResolutionSuggestion : int32_t { kSuggestSmaller = 1, kSuggestLarger = 2 };

// Drops the encoder's answer. SetTargetBitrate needs that answer and therefore calls
// h264enc_control itself.
void Control(h264enc_t* session, H264EncControl code, int32_t value) {
  h264enc_control(session, code, value, nullptr);
}

// Tells of whatever the session coded last: asked before Code it is the previous picture, asked
// afterwards the new one. EncodeMain relies on both.
PictureControl::CodedPicture LastPicture(h264enc_t* session) {
  const int type = h264enc_query(session, kH264QueryFrameType);
  return {h264enc_query(session, kH264QueryFrame), type == 1 || type == 2};
}

// An entry with a width or height of 0 counts as missing. Only the upper end is tested, so the
// index must not be negative.
bool HasEntry(const h264enc_settings_t& settings, int32_t index) {
  return index < static_cast<int32_t>(std::size(settings.i_ladder_width)) &&
         settings.i_ladder_width[index] > 0 && settings.i_ladder_height[index] > 0;
}

int32_t SpeedLevelFor(int32_t width, int32_t height) {
  return H264SpeedLevel(GetProfileMagicId(), width, height);
}

}  // namespace

// --- Life ---

int32_t AVEncoder::InitEncode(const VideoCodec* settings, int32_t, uint32_t) {
  // Checked before Release, so a call with bad settings leaves a running encoder as it was.
  if (!settings || settings->width == 0 || settings->height == 0 || settings->max_frame_rate == 0) {
    kTrace.Error("%s Bad parameters", "OrvanRTC::AVEncoder::InitEncode");
    return kVcmParameterError;
  }
  // This also clears initialised_, which is set again only at the very end: if the main session
  // can't be opened, Encode goes on refusing pictures.
  Release();
  width_ = settings->width;
  height_ = settings->height;
  const H264StreamSettings streams = MakeH264StreamSettings(*settings, CustomCodecModeFlag);
  main_.settings = streams.main;
  second_.settings = streams.second;

  h264enc_t* session = nullptr;
  const int result = h264enc_open(&session, &main_.settings);
  // Owned before the result is looked at, so whatever a failed open left in the pointer is closed
  // by the reset below.
  main_.session.reset(session);
  if (result != 0) {
    main_.session.reset();
    return kVcmError;
  }
  StartMain();

  // The second stream is optional: if it can't be opened, second_.session stays empty, Encode
  // skips the small stream and the main one works alone.
  if (h264enc_open(&session, &second_.settings) == 0) {
    Control(session, kH264SetBitrate, second_.settings.i_bitrate / 2);
    Control(session, kH264SetKeyframeInterval, kSecondKeyFrameInterval);
    Control(session, kH264SetSpsId, kSecondSpsId);
    Control(session, kH264SetSpeedLevel,
            SpeedLevelFor(second_.settings.i_width, second_.settings.i_height));
    second_.session.reset(session);
  } else {
    h264enc_close(session);
    kTrace.Warning("H264 Encoder : No second stream");
  }

  target_kbps_ = kStandardStartKbps;
  host_rate_ = HostRate(main_.settings.f_max_fps);
  slowness_ = 1;
  // The second stream's bitrate goes in as the most it may get, although its session has just been
  // started with half of that.
  control_.Start({width_, height_, main_.settings.f_max_fps, second_.settings.i_bitrate,
                  streams.second_share});
  initialised_ = true;
  return kVcmOk;
}

// Applies what a newly opened session has to be told, at the start and after each change of size.
// width_ and height_ must already be the new ones, as the speed level depends on them.
void AVEncoder::StartMain() {
  h264enc_t* const session = main_.session.get();
  Control(session, kH264SetSyncInterval, kSyncInterval);
  Control(session, kH264SetAltRateModel, 1);
  Control(session, kH264SetBitrate, main_.settings.i_bitrate);
  Control(session, kH264SetConstantBits, 0);
  Control(session, kH264SetSpeedLevel, SpeedLevelFor(width_, height_));
}

int32_t AVEncoder::Release() {
  initialised_ = false;
  main_.session.reset();
  second_.session.reset();
  carried_.reset();
  return ClearStreams();
}

// --- Pictures ---

int32_t AVEncoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo*,
                          const std::vector<VideoFrameType>& types) {
  counters_.OnCall();
  if (!initialised_) return kVcmUninitialized;
  if (frame.IsZeroSize()) return kVcmParameterError;
  if (!callback_) return kVcmUninitialized;
  if (!AcceptsSize(frame)) return kVcmError;

  key_frame_wanted_ |= !types.empty() && types.front() == kKeyFrame;
  // BeginMainPicture stands first so that it is called even when a key frame is wanted. Such a
  // wish brings in the main stream where the small one would have gone alone.
  const bool is_alone = !BeginMainPicture() && !key_frame_wanted_;
  const int32_t result = is_alone ? kVcmOk : EncodeMain(frame);
  // The small stream gets its turn even when the main picture failed or was withheld. If both
  // fail, the main stream's error is the one returned.
  if (!second_.session || !BcManager::IsDualStreamMode()) return result;
  const int32_t second_result = EncodeSecond(frame, is_alone);
  return result == 0 ? second_result : result;
}

// Pictures change their size only along the ladder, as it was asked for.
bool AVEncoder::AcceptsSize(const I420VideoFrame& frame) {
  // A new size is taken only if it is the ladder entry in use. With base 1 and one step down that
  // is entry 2; a picture of another new size is refused and changes nothing. Pictures of the old
  // size still pass until the host has switched.
  if (frame.Width() != width_ || frame.Height() != height_) {
    const h264enc_settings_t& settings = main_.settings;
    const int32_t index = settings.i_ladder_base + settings.i_ladder_steps_down;
    if (frame.Width() != settings.i_ladder_width[index] ||
        frame.Height() != settings.i_ladder_height[index]) {
      return false;
    }
    // Set before the encoder is reopened, which reads both. If reopening fails they stay, so the
    // next picture of this size skips this branch and tries again through the last line.
    width_ = frame.Width();
    height_ = frame.Height();
    control_.ChangeSize(width_, height_);
    return ReopenEncoder();
  }
  return main_.session || ReopenEncoder();
}

// Receivers go on with the numbers that they know. After a failure the next picture tries again.
bool AVEncoder::ReopenEncoder() {
  // The state has to be read before the old session is closed. On a retry there is no old session,
  // and carried_ still holds what the first attempt saved; that is why it can be used below
  // without a test.
  if (h264enc_t* const old = main_.session.get()) {
    carried_ = {.bitrate_fast = h264enc_query(old, kH264QueryBitrateFast),
                .bitrate_slow = h264enc_query(old, kH264QueryBitrateSlow),
                .frame = h264enc_query(old, kH264QueryFrame),
                .frame_num = h264enc_query(old, kH264QueryFrameNum),
                .input = h264enc_query(old, kH264QueryInput)};
    main_.settings.i_carried_word = h264enc_query(old, kH264QueryCarriedWord);
    main_.settings.i_resolution_suggestion = 0;
    main_.session.reset();
  }
  h264enc_t* session = nullptr;
  const int result = h264enc_open_sized(&session, &main_.settings, width_, height_);
  main_.session.reset(session);
  if (result != 0) {
    main_.session.reset();
    return false;
  }
  // Picture numbers go on from the old session: if it stood at 120, the new one is set to 120 as
  // well instead of counting from its own start.
  Control(session, kH264RestoreBitrateFast, carried_->bitrate_fast);
  Control(session, kH264RestoreBitrateSlow, carried_->bitrate_slow);
  Control(session, kH264RestoreFrame, carried_->frame);
  Control(session, kH264RestoreFrameNum, carried_->frame_num);
  Control(session, kH264RestoreInput, carried_->input);
  StartMain();
  return true;
}

int32_t AVEncoder::EncodeMain(const I420VideoFrame& frame) {
  h264enc_t* const session = main_.session.get();
  MoveRateClass();

  std::optional<PictureControl::Decision> decision;
  if (CustomCodecModeFlag) {
    // Remembered before Decide, because Decide reads the receivers' reports and may be what makes
    // the connection. The frame rate is restarted only on that change, not for each connected
    // picture.
    const bool was_connected = pictures_.IsConnected();
    decision = control_.Decide(LastPicture(session), key_frame_wanted_, TickTime::NowMs());
    if (!was_connected && pictures_.IsConnected()) RestartFrameRate();
    if (!decision) {
      was_withheld_ = true;
      counters_.OnWithheld();
      return kVcmOk;
    }
    if (std::exchange(was_withheld_, false)) {
      // The encoder would take it for a camera that brings little.
      Control(session, kH264SetMaxFps, static_cast<int32_t>(main_.settings.f_max_fps));
    }
    Control(session, kH264SetSyncInterval, decision->adaptive_length + 1);
    // Has to come before the picture is coded, so that the encoder knows what it may predict from.
    // The list is a temporary that lives until this call returns.
    h264enc_control(session, kH264Acknowledge, 0, control_.ListConfirmations().data());
    if (decision->key_frame) Control(session, kH264RequestKeyFrame, 1);
    Control(session, kH264SetBitrate, decision->encoder_kbps);
    Control(session, kH264SetAltRateModelOff, pictures_.IsConnected());
  } else {
    // The standard mode has no reports to go by; the target rate and the time decide whether a
    // picture may go out.
    if (!host_rate_.Allows(TickTime::NowMs(), target_kbps_)) {
      counters_.OnWithheld();
      return kVcmOk;
    }
    Control(session, kH264SetTargetFps, static_cast<int32_t>(100 * main_.settings.f_max_fps));
    Control(session, kH264SetBitrate, KbpsForCamera());
    if (key_frame_wanted_ || host_rate_.KeyPicturePays()) Control(session, kH264RequestKeyFrame, 1);
  }
  // Stands behind both returns for withheld pictures; cleared any earlier, the wish would be lost
  // with them.
  key_frame_wanted_ = false;

  const uint8_t* data = nullptr;
  const int32_t size = Code(main_, decision ? detail_.Limit(frame) : frame, &data);
  if (size < 0) return kVcmError;
  // Reached only if coding succeeded. After a failure the confirmations stay and are given to the
  // encoder again with the next picture.
  pictures_.ForgetConfirmations();
  // Not an error: the encoder chose to leave the picture out, so there is nothing to deliver.
  if (size == 0) {
    counters_.OnWithheld();
    return kVcmOk;
  }
  PacketPlan packets;
  if (decision) {
    // Asked anew, as the answer given to Decide above was about the picture before this one.
    const PictureControl::CodedPicture picture = LastPicture(session);
    pictures_.OnCoded(picture, TickTime::NowMs(),
                      h264enc_query(session, kH264QueryAnyAcknowledged) != 0);
    ReportCoded(picture, *decision);
    FollowQuantiser(h264enc_query(session, kH264QuerySliceQp));
    packets = PlanMainStream(picture, static_cast<size_t>(size));
  } else {
    counters_.OnDelivered({.target_rate_kbps = target_kbps_});
    packets = host_rate_.OnSent(static_cast<size_t>(size), LastPicture(session).key_frame);
  }
  FollowSuggestion();
  return Deliver(main_, frame, {data, static_cast<size_t>(size)}, packets);
}

int32_t AVEncoder::EncodeSecond(const I420VideoFrame& frame, bool is_alone) {
  if (!TakeSmallStreamTurn()) return kVcmOk;
  Scaler scaler;
  scaler.Set(frame.Width(), frame.Height(), second_.settings.i_width, second_.settings.i_height,
             kVideoI420, kVideoI420, kScaleBox);
  if (scaler.Scale(frame, &second_picture_) != 0) return kVcmError;
  // Whoever has room for all pictures again hasn't for the usual ones, with a key picture in six.
  // Where everybody takes this stream, the others would see it coarse for as long.
  const bool few_keys =
      small_stream_is_sparing_ || (!is_alone && receivers_.WasSmallStreamTooMuch());
  // The first case that fits wins: 12 kbps while the stream is sparing, 30 while it merely has few
  // key pictures, otherwise its share of the call's rate.
  const int32_t kbps = small_stream_is_sparing_ ? kSparingKbps
                       : few_keys               ? kLessSparingKbps
                                                : control_.SecondKbps();
  Control(second_.session.get(), kH264SetBitrate, kbps);
  // The flag counts as 0 or 1, so the interval is 6 normally and 5 after a lost key picture. With
  // few keys the interval is practically endless, and key pictures come only by the request below.
  Control(second_.session.get(), kH264SetKeyframeInterval,
          few_keys ? kNoKeyFrames : kSecondKeyFrameInterval - small_key_was_lost_);
  if (small_stream_begins_ || (few_keys && TakeSmallKeyTurn())) {
    Control(second_.session.get(), kH264RequestKeyFrame, 1);
  }

  const uint8_t* data = nullptr;
  const int32_t size = Code(second_, second_picture_, &data);
  if (size <= 0) return size < 0 ? kVcmError : kVcmOk;
  // When the small stream goes alone, EncodeMain hasn't run and nobody has reported a rate for
  // this picture, so its own rate stands as the total.
  if (is_alone) {
    BcManager::GetInstance()->SetTotalRate(kbps);
    counters_.OnDelivered({.quantiser = h264enc_query(second_.session.get(), kH264QuerySliceQp),
                           .target_rate_kbps = kbps,
                           .has_left = false});
  }
  // Without its key picture nothing is seen until the next one.
  const bool key_frame = LastPicture(second_.session.get()).key_frame;
  // Several senders often begin at once, and their key pictures would go on meeting on a narrow
  // way. Whoever has lost one asks, and the next one comes a picture sooner.
  if (key_frame) small_key_was_lost_ = receivers_.TakeSmallStreamRequest();
  // Only key pictures get protection, and not even those while the small stream floods the way.
  const int32_t fec_level = !key_frame || small_stream_floods_ ? 0
                            : few_keys                         ? kFecLevelOfNarrowWays
                                                               : kStrongestFecLevel;
  return Deliver(second_, frame, {data, static_cast<size_t>(size)},
                 PlanSmallStream(static_cast<size_t>(size), key_frame, fec_level,
                                 key_frame && (few_keys || small_key_was_lost_)));
}

// The image only points at the planes of `picture`, which must therefore stay unchanged until the
// encoder returns. A negative result is a failure, 0 a picture left out, anything above the size
// in bytes.
int32_t AVEncoder::Code(const Stream& stream, const I420VideoFrame& picture, const uint8_t** data) {
  h264enc_image_t image = {};
  for (const PlaneType plane : {kYPlane, kUPlane, kVPlane}) {
    image.plane[plane] = picture.Buffer(plane);
    image.i_stride[plane] = picture.Stride(plane);
  }
  image.i_width = picture.Width();
  image.i_height = picture.Height();
  const int64_t start_ms = TickTime::NowMs();
  const int32_t size = h264enc_encode(stream.session.get(), image, data);
  counters_.OnEncodeTime(TickTime::NowMs() - start_ms);
  return size;
}

// What the receivers and the sending half of the engine learn of a picture in the custom mode.
void AVEncoder::ReportCoded(const PictureControl::CodedPicture& picture,
                            const PictureControl::Decision& decision) {
  const std::shared_ptr<BcManager>& own = BcManager::GetInstance();
  const auto number = static_cast<uint32_t>(picture.number);
  const int32_t quantiser = h264enc_query(main_.session.get(), kH264QuerySliceQp);
  receivers_.ReportEncoded(number, quantiser);
  own->SetTotalRate(decision.total_kbps);
  // Read back instead of using the decision's figure, so that the counters and the observer get
  // the rate the back channel really holds.
  const int32_t total_kbps = own->GetTotalRate();
  counters_.OnDelivered({.round_trip_ms = pictures_.MinRoundTripMs(),
                         .loss_percent = pictures_.LossPercent(),
                         .quantiser = quantiser,
                         .target_rate_kbps = total_kbps,
                         .fec_level = receivers_.FecMode() == 0 ? decision.fec_level : 0,
                         .max_bandwidth_kbps = receivers_.MaxVideoBandwidth()});
  if (observer_) observer_->OnSendBitrate(total_kbps);
  own->SetCurrentFrameNumber(number);
  own->SetFrameFecLevel(decision.fec_level, pictures_.IsConnected(), receivers_.FecIntervalMs());
}

// Must follow the coding of this very picture, as its number and type are asked from the session.
// The stream is told by its address, so pass main_ or second_ itself, never a copy.
int32_t AVEncoder::Deliver(const Stream& stream, const I420VideoFrame& frame,
                           std::span<const uint8_t> data, const PacketPlan& packets) {
  const PictureControl::CodedPicture picture = LastPicture(stream.session.get());
  const bool second = &stream == &second_;
  EncodedImage image;
  image.encoded_width = static_cast<uint32_t>(second ? second_picture_.Width() : frame.Width());
  image.encoded_height = static_cast<uint32_t>(second ? second_picture_.Height() : frame.Height());
  image.timestamp = frame.Timestamp();
  image.capture_time_ms = frame.RenderTimeMs();
  image.frame_type = picture.key_frame ? kKeyFrame : kDeltaFrame;
  image.data = data;
  image.complete_frame = true;
  image.packets = packets;
  return callback_->Encoded(image, nullptr, nullptr, picture.number, second ? 1 : 0);
}

// --- Picture sizes ---

// A camera may be slower than it was asked to be, as in the dark. The encoder goes on counting on
// the highest frame rate, as it drops what comes faster than it expects; each picture gets more.
int32_t AVEncoder::KbpsForCamera() {
  constexpr double kWorthAChange = 0.05;  // after which the encoder estimates anew
  // At 30 pictures a second and a measured interval of 50 ms this is 30 * 50 / 1000 = 1.5, so a
  // target of 200 kbps becomes 300. The floor of 1 keeps a camera that is faster than asked from
  // lowering the rate, and slowness_ from becoming a divisor of 0.
  const double slowness = std::max(main_.settings.f_max_fps * host_rate_.IntervalMs() / 1000, 1.0);
  // From 1.5 to 1.55 is a change of about 3 percent and is ignored; 1.6 would be taken over.
  if (std::abs(slowness / slowness_ - 1) > kWorthAChange) slowness_ = slowness;
  return static_cast<int32_t>(std::round(target_kbps_ * slowness_));
}

// The encoder takes few pictures for a slow camera, also when it got few as nobody saw them.
void AVEncoder::RestartFrameRate() {
  const float most = main_.settings.f_max_fps;
  // The two settings differ in unit: for 30 pictures a second the first gets 30, the second 3000.
  Control(main_.session.get(), kH264SetMaxFps, static_cast<int32_t>(most));
  Control(main_.session.get(), kH264SetTargetFps, static_cast<int32_t>(100 * most));
}

// What it leaves out of coarse pictures it takes back slowly, long after they are fair again.
void AVEncoder::FollowQuantiser(int32_t quantiser) {
  // Two thresholds keep this from flapping. For quantisers 36, 33 and 31 the flag is set at 36,
  // nothing happens at 33, and the frame rate is restarted once at 31.
  if (quantiser > kCoarseQuantiser) leaves_out_ = true;
  if (!leaves_out_ || quantiser > kFairQuantiser) return;
  leaves_out_ = false;
  RestartFrameRate();
}

// The base of the ladder is the size whose rates the link has; steps down lead from there to the
// size in use.
void AVEncoder::MoveRateClass() {
  h264enc_t* const session = main_.session.get();
  h264enc_settings_t& settings = main_.settings;
  const int32_t fast = h264enc_query(session, kH264QueryBitrateFast);
  const int32_t slow = h264enc_query(session, kH264QueryBitrateSlow);
  int32_t& base = settings.i_ladder_base;
  int32_t& steps_down = settings.i_ladder_steps_down;
  // Both estimates must be above the upper rate to move up, and both below the lower one to move
  // down, so a short swing of the fast one isn't enough. A fine quantiser also counts, but only at
  // the base size itself.
  if (std::min(fast, slow) > settings.i_ladder_upper_rate[base] ||
      (steps_down == 0 && h264enc_query(session, kH264QuerySmoothedQp) < kGoodQuantiser)) {
    Control(session, kH264SuggestResolution, kSuggestLarger);
    // Entry 0 is the largest. Base and steps move against each other, so their sum, the size in
    // use, stays: base 2 with no step becomes base 1 with one step, still entry 2. Only the rates
    // to compare with change.
    if (base > 0 && steps_down < kMostStepsDown) {
      --base;
      ++steps_down;
    }
  } else if (std::max(fast, slow) < settings.i_ladder_lower_rate[base]) {
    Control(session, kH264SuggestResolution, kSuggestSmaller);
    if (steps_down > 0 && HasEntry(settings, base + 1)) {
      ++base;
      --steps_down;
    }
  }
}

void AVEncoder::FollowSuggestion() {
  const int32_t suggestion = h264enc_query(main_.session.get(), kH264QueryResolutionSuggestion);
  // Without an observer there is nobody to ask for another size.
  if (!observer_ || (suggestion != kSuggestSmaller && suggestion != kSuggestLarger)) return;
  h264enc_settings_t& settings = main_.settings;
  const int32_t index = settings.i_ladder_base + settings.i_ladder_steps_down;
  if (width_ != settings.i_ladder_width[index] || height_ != settings.i_ladder_height[index]) {
    return;  // the last change is still under way
  }
  const int32_t step = suggestion == kSuggestSmaller ? 1 : -1;
  const int32_t steps_down = settings.i_ladder_steps_down + step;
  // A step up from the base would make steps_down -1 and is refused: MoveRateClass has to move the
  // base first.
  if (steps_down < 0 || steps_down > kMostStepsDown || !HasEntry(settings, index + step)) return;
  // The host answers 0 when it agrees. Only then does the ladder move, and AcceptsSize lets the
  // new size in once such pictures arrive.
  if (observer_->onRequestVideoFrameResize(settings.i_ladder_width[index + step],
                                           settings.i_ladder_height[index + step]) == 0) {
    settings.i_ladder_steps_down = steps_down;
  }
}

// --- Settings ---

int32_t AVEncoder::SetTargetBitrate(int32_t frame_rate) {
  // The value is a frame rate, whatever the name says. The session is tested rather than
  // initialised_, as it is also missing after a failed change of size.
  if (!main_.session) return kVcmUninitialized;
  if (h264enc_control(main_.session.get(), kH264SetMaxFps, frame_rate, nullptr) < 0) {
    return kVcmParameterError;
  }
  const auto most = static_cast<float>(std::max(frame_rate, 1));
  // The exchange stores the new rate and yields the old one: 15 to 30 restarts the frame rate, 30
  // to 15 doesn't.
  const bool faster = most > std::exchange(main_.settings.f_max_fps, most);  // for other sizes, too
  if (faster) RestartFrameRate();
  return kVcmOk;
}

int32_t AVEncoder::setMaxBitrate(int32_t kbps) {
  kTrace.Info("AVEncoder setMaxBitrate");
  if (!initialised_) return kVcmUninitialized;
  receivers_.SetMaxBitrate(kbps);
  // Zero or less brings back the standard start rate, while the receivers' side gets the value as
  // it came.
  target_kbps_ = kbps > 0 ? kbps : kStandardStartKbps;
  return kVcmOk;
}

int32_t AVEncoder::SetSendFecLevel(int32_t level) {
  kTrace.Info("SetSendFecLevel: %d", level);
  if (!initialised_) return kVcmUninitialized;
  receivers_.SetSendFecLevel(level);
  return kVcmOk;
}

int32_t AVEncoder::SetFecMode(int32_t mode, int32_t interval_ms) {
  kTrace.Info("SetFecMode: %d, interval %d", mode, interval_ms);
  if (!initialised_) return kVcmUninitialized;
  receivers_.SetFecMode(mode, interval_ms);
  return kVcmOk;
}

// The answer is the same for each mode, so it doesn't tell whether the mode was changed.
int32_t AVEncoder::SetEncoderMode(int32_t mode) {
  ChangeMode(mode);
  return kAnswerToMode;
}

int32_t AVEncoder::StartYuvTestInput(const char* path) {
  kTrace.Error("no video from file %s with H.264", path);
  return kVcmOk;
}

}  // namespace OrvanRTC
