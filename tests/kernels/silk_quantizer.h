/*
 * Lists one kernel, the quantizer of a subframe, and draws a whole state for each call. First
 * comes the description of the subframe, then the paths with their past, then the output buffers
 * with room or history in front. The paths and the buffers lie in memory of the run, so whatever
 * the kernel leaves in them is compared, not only the pulses.
 */
#include <algorithm>

#include "modules/audio_coding/codecs/silk/nsq_paths.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  subject.Add("quantize_subframe", InitNsq, &NsqTable::quantize_subframe, kCpuSse41,
              [](auto quantize_subframe, KernelRun& run) {
                // Twice the longest lag drawn below, so that filter taps around the lag still read
                // within the block.
                constexpr int kHistory = 480;
                const int loud = run.Number(4000, 200000);
                // Initialisers in braces are evaluated from first to last, so the draws keep their
                // order. The arrays have their largest size whatever is drawn: with lpc_order 10,
                // six more random numbers follow those in use, and a form that lets them count
                // differs from the plain one.
                const NsqSubframe subframe = {.input_Q10 = run.Random<int32_t>(80, -loud, loud),
                                              .length = 40 * run.Number(1, 2),
                                              .paths = 2 * run.Number(1, 2),
                                              .delay = run.Number(12, kNsqMaxDelay),
                                              .voiced = run.Number(0, 3) != 0,
                                              .lag = run.Number(40, 240),
                                              .prediction_Q12 = run.Random<int16_t>(16, -750, 750),
                                              .lpc_order = run.Number(0, 1) == 0 ? 10 : 16,
                                              .ltp_Q14 = run.Random<int16_t>(5, -3000, 3000),
                                              .shaping_Q13 = run.Random<int16_t>(16, -1500, 1500),
                                              .shaping_order = 2 * run.Number(6, 8),
                                              .warping_Q16 = 15728 * run.Number(0, 1),
                                              .harmonic_Q14 = {2000, 4000},
                                              .tilt_Q14 = -6000,
                                              .lf_shaping_Q14 = *run.Random<int32_t>(1),
                                              .gain_Q16 = 65536 * run.Number(1, 500),
                                              .lambda_Q10 = run.Number(900, 1400),
                                              .offset_Q10 = 100};
                const auto* past =
                    run.Random<int32_t>((kNsqMaxDelay + 16) * kNsqPaths, -1 << 21, 1 << 21);
                auto* paths = run.Room<NsqPaths>(1);
                *paths = {};
                for (int i = 0; i < kNsqMaxDelay; ++i) {
                  // A row for each step of time, with one number for each path.
                  std::copy_n(past + kNsqPaths * i, kNsqPaths, paths->synthesis_Q14[i]);
                }
                for (int k = 0; k < kNsqPaths; ++k) paths->seed[k] = paths->initial_seed[k] = k;
                // The first two pointers stand behind room for kNsqMaxDelay numbers, because
                // decisions come late: with a delay of 12 the first ones belong 12 places before
                // this subframe. The 80 is the longest subframe.
                const NsqOutput out = {
                    .pulses = run.Room<int8_t>(kNsqMaxDelay + 80) + kNsqMaxDelay,
                    .output = run.Room<int16_t>(kNsqMaxDelay + 80) + kNsqMaxDelay,
                    .shaping_Q10 = run.Random<int32_t>(kHistory + 80, -1 << 19, 1 << 19) + kHistory,
                    .ltp_Q16 = run.Random<int32_t>(kHistory + 80, -1 << 19, 1 << 19) + kHistory};
                run.Call(quantize_subframe, subframe, out, paths);
              });
}

}  // namespace
}  // namespace OrvanRTC
