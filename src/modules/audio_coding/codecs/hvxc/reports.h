// What the codec says on the standard streams. A host or a test that wants silence, or the texts
// themselves, sets a sink.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_REPORTS_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_REPORTS_H_

namespace OrvanRTC {

enum class HvxcStream { kOutput, kError };

// Receives every text in place of the standard streams; may be called on any codec thread. Null
// restores the streams.
using HvxcTextSink = void (*)(HvxcStream stream, const char* text);
void HvxcSetTextSink(HvxcTextSink sink);

// An error report and a warning, both one line on the standard error stream.
[[gnu::format(printf, 2, 3)]] void HvxcReportError(int code, const char* format, ...);
[[gnu::format(printf, 1, 2)]] void HvxcReportWarning(const char* format, ...);

// A diagnostic of one of the stages, written as it stands.
[[gnu::format(printf, 2, 3)]] void HvxcPrint(HvxcStream stream, const char* format, ...);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_REPORTS_H_
