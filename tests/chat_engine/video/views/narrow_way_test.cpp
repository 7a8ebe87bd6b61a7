#include "chat_engine/video/views/narrow_way.h"

#include <gtest/gtest.h>

#include <string>

namespace OrvanRTC {
namespace {

// Looked at once a second: '-' little is lost, 'x' much, 'o' there is no large stream. The outcome
// has a '1' where small streams are asked for.
TEST(NarrowWay, TakesSmallStreamsForAWhile) {
  const auto times = [](const char* part, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += part;
    return text;
  };
  const struct {
    const char* name;
    std::string losses, outcome;
  } cases[] = {
      {"wide", "--x--x-ox--", "00000000000"},
      {"narrow", "--xx" + times("o", 60) + "----", "0001" + times("1", 59) + "00000"},
      {"still narrow: twice as long", "xx" + times("o", 60) + "xx" + times("o", 120) + "--",
       "01" + times("1", 59) + "001" + times("1", 119) + "000"},
      {"narrow again much later",
       "xx" + times("o", 60) + times("-", 70) + "xx" + times("o", 60) + "--",
       "01" + times("1", 59) + "0" + times("0", 70) + "01" + times("1", 59) + "000"},
  };
  for (const auto& one : cases) {
    NarrowWay way;
    std::string outcome;
    for (size_t i = 0; i < one.losses.size(); ++i) {
      const char loss = one.losses[i];
      way.Update(loss == 'o' ? std::nullopt : std::optional(loss == 'x' ? 30 : 10),
                 static_cast<int64_t>(1000 * i));
      outcome += way.IsNarrow() ? '1' : '0';
    }
    EXPECT_EQ(outcome, one.outcome) << one.name;
  }
}

}  // namespace
}  // namespace OrvanRTC
