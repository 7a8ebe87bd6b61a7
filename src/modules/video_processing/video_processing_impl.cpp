// The processing module: each part under one lock, with the checks that they share.
#include <cstddef>
#include <mutex>

#include "modules/video_processing/brightness_detection.h"
#include "modules/video_processing/deflickering.h"
#include "modules/video_processing/denoising.h"
#include "modules/video_processing/frame_preprocessor.h"
#include "modules/video_processing/video_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

// Puts the deflickering, denoising, brightness and preprocessing parts behind one mutex, so calls
// from several threads run one after another. Inputs are checked here because the parts rely on
// it, for instance by dividing by the number of sampled pixels. Callers first fill the statistics
// with GetFrameStats, which needs no module, and pass them on with the same frame. A frame
// corrected by Deflickering has its statistics cleared, so they must be taken again before
// DetectBrightness will accept them.
class VideoProcessingModuleImpl final : public VideoProcessingModule {
 public:
  explicit VideoProcessingModuleImpl(int32_t id) { ChangeId(id); }
  ~VideoProcessingModuleImpl() override { trace_.Memory("Destroyed"); }

  int32_t ChangeId(int32_t id) override {
    std::lock_guard<std::mutex> guard(lock_);
    // Both tracers carry the same id, but messages of the preprocessor appear under the video
    // engine.
    trace_ = Tracer(kModuleVideoProcessing, id);
    preprocessor_trace_ = Tracer(kModuleVideoEngine, id);
    return 0;
  }
  int32_t TimeUntilNextProcess() override { return -1; }
  int32_t Process() override { return -1; }

  void Reset() override {
    std::lock_guard<std::mutex> guard(lock_);
    deflickering_.Reset();
    denoising_.Reset();
    brightness_.Reset();
    // This also drops the target size and turns content analysis off, so callers must set them
    // again. The ids for tracing stay.
    preprocessor_.Reset();
  }

  int32_t Deflickering(I420VideoFrame* frame, FrameStats* stats) override {
    std::lock_guard<std::mutex> guard(lock_);
    if (frame->IsZeroSize()) return Refuse("Null frame pointer", kVideoProcessingGeneralError);
    if (frame->Height() < 2) return Refuse("Invalid frame size", kVideoProcessingGeneralError);
    // AddMean divides by num_pixels, so statistics that were cleared or not filled must stop here.
    if (!ValidFrameStats(*stats)) {
      return Refuse("Invalid frame stats", kVideoProcessingGeneralError);
    }
    return deflickering_.ProcessFrame(trace_, frame, stats);
  }

  int32_t Denoising(I420VideoFrame* frame) override {
    std::lock_guard<std::mutex> guard(lock_);
    // A refusal is negative, which keeps it apart from a count of 0 replaced samples.
    if (frame->IsZeroSize()) return Refuse("zero size frame", kVideoProcessingGeneralError);
    return denoising_.ProcessFrame(frame);
  }

  int32_t DetectBrightness(const I420VideoFrame& frame, const FrameStats& stats) override {
    std::lock_guard<std::mutex> guard(lock_);
    // Refusals are -3 here but -1 in the two methods above; values from 0 up are warnings.
    if (frame.IsZeroSize()) return Refuse("Null frame pointer", kVideoProcessingParameterError);
    if (!ValidFrameStats(stats)) {
      return Refuse("Invalid frame stats", kVideoProcessingParameterError);
    }
    return brightness_.ProcessFrame(frame, stats);
  }

  void EnableTemporalDecimation(bool enable) override {
    std::lock_guard<std::mutex> guard(lock_);
    preprocessor_.EnableTemporalDecimation(enable);
  }
  int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate) override {
    std::lock_guard<std::mutex> guard(lock_);
    return preprocessor_.SetTargetResolution(width, height, frame_rate);
  }
  int32_t SetTargetFrameRate(uint32_t frame_rate) override {
    std::lock_guard<std::mutex> guard(lock_);
    return preprocessor_.SetTargetFrameRate(frame_rate);
  }
  int32_t SetMaxFrameRate(uint32_t frame_rate) override {
    std::lock_guard<std::mutex> guard(lock_);
    return preprocessor_.SetMaxFrameRate(frame_rate);
  }
  uint32_t DecimatedFrameRate() override {
    std::lock_guard<std::mutex> guard(lock_);
    return preprocessor_.DecimatedFrameRate();
  }
  uint32_t DecimatedWidth() const override {
    std::lock_guard<std::mutex> guard(lock_);
    // The target is 0 or a checked positive number, so the cast keeps its value.
    return static_cast<uint32_t>(preprocessor_.DecimatedWidth());
  }
  uint32_t DecimatedHeight() const override {
    std::lock_guard<std::mutex> guard(lock_);
    return static_cast<uint32_t>(preprocessor_.DecimatedHeight());
  }
  void SetResampleMode(int32_t mode) override {
    std::lock_guard<std::mutex> guard(lock_);
    preprocessor_.SetResampleMode(mode);
  }
  int32_t PreprocessFrame(const I420VideoFrame& frame, I420VideoFrame** processed) override {
    std::lock_guard<std::mutex> guard(lock_);
    // The lock covers the call alone. A frame returned in *processed still belongs to the
    // preprocessor, which writes into it the next time it scales.
    return preprocessor_.PreprocessFrame(preprocessor_trace_, frame, processed);
  }
  const VideoContentMetrics* ContentMetrics() const override {
    std::lock_guard<std::mutex> guard(lock_);
    // The pointer outlives the lock: a later analysis changes the metrics behind it, and Reset
    // clears them.
    return preprocessor_.ContentMetrics();
  }
  void EnableContentAnalysis(bool enable) override {
    std::lock_guard<std::mutex> guard(lock_);
    preprocessor_.EnableContentAnalysis(enable);
  }

 private:
  // Called with the lock held, as it reads trace_. It must not lock again, since std::mutex is not
  // recursive.
  int32_t Refuse(const char* reason, int32_t result) const {
    trace_.Error("%s", reason);
    return result;
  }

  // Mutable so that const getters can lock it. Public methods must not call each other while
  // holding it.
  mutable std::mutex lock_;  // guards all that follows
  Tracer trace_{kModuleVideoProcessing};
  Tracer preprocessor_trace_{kModuleVideoEngine};
  // The word class is needed because the methods Deflickering and Denoising hide the types of the
  // same name in this scope.
  class Deflickering deflickering_;
  class Denoising denoising_;
  BrightnessDetection brightness_;
  FramePreprocessor preprocessor_;
};

}  // namespace

VideoProcessingModule* VideoProcessingModule::Create(int32_t id) {
  // A temporary tracer reports this, as the module does not exist yet. The caller owns the result
  // and gives it back through Destroy.
  Tracer(kModuleVideoProcessing, id).Memory("Created");
  return new VideoProcessingModuleImpl(id);
}

void VideoProcessingModule::Destroy(VideoProcessingModule* module) { delete module; }

int32_t VideoProcessingModule::GetFrameStats(FrameStats* stats, const I420VideoFrame& frame) {
  // Refused before anything is written, so the caller's statistics keep their old contents.
  if (frame.IsZeroSize()) {
    Tracer(kModuleVideoProcessing).Error("zero size frame");
    return kVideoProcessingParameterError;
  }
  const int64_t pixels = int64_t{frame.Width()} * frame.Height();
  // A limit itself belongs to the coarser step: 640 x 480 takes every eighth pixel of every eighth
  // row.
  const uint8_t shift = pixels < 176 * 144   ? 0
                        : pixels < 352 * 288 ? 1
                        : pixels < 640 * 480 ? 2
                                             : 3;
  *stats = {};
  stats->subsampling_width = stats->subsampling_height = shift;
  for (int y = 0; y < frame.Height(); y += 1 << shift) {
    const uint8_t* row = frame.Buffer(kYPlane) + ptrdiff_t{y} * frame.Stride(kYPlane);
    for (int x = 0; x < frame.Width(); x += 1 << shift) {
      ++stats->hist[row[x]];
      stats->sum += row[x];
    }
  }
  // Each step up quarters the count: 307200 >> 6 = 4800 for 640 x 480, which is 80 x 60. A shift
  // above 0 needs at least 176 * 144 pixels, so the count is not 0 and the division below holds.
  stats->num_pixels = static_cast<uint32_t>(pixels >> (2 * shift));
  stats->mean = stats->sum / stats->num_pixels;
  return kVideoProcessingOk;
}

}  // namespace OrvanRTC
