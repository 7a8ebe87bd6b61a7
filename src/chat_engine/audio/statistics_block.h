// The process's figures (ChatEngineStats), written by capture, playout and host threads.
#ifndef CHAT_ENGINE_AUDIO_STATISTICS_BLOCK_H_
#define CHAT_ENGINE_AUDIO_STATISTICS_BLOCK_H_

#include <chat_engine/chat_engine.h>

#include <cstdint>

namespace OrvanRTC {

using StatisticsField = int32_t ChatEngineStats::*;

// Relaxed atomics: each word is whole, a copy may mix words of different moments.
void SetStatistic(StatisticsField field, int32_t value);
void AddToStatistic(StatisticsField field, int32_t value);
void CopyStatistics(ChatEngineStats* out);

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_STATISTICS_BLOCK_H_
