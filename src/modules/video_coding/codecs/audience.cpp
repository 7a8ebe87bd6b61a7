#include "modules/video_coding/codecs/audience.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

// Behind the best receiver. One on a bad line confirms few pictures, but some.
constexpr int64_t kLongestWithoutGoodMs = 2000;
constexpr int64_t kLongestSilenceMs = 1000;
// Between two confirmed pictures of one who begins to follow. A key picture alone says little.
constexpr int64_t kLongestFirstGapMs = 500;
// Who followed for so long had no lasting trouble before.
constexpr int64_t kSteadyMs = 8000;
// Between the key pictures that one receiver costs the others.
constexpr int64_t kFirstKeyIntervalMs = 1000;
constexpr int64_t kLongestKeyIntervalMs = 4000;
constexpr int64_t kLongestSilentKeyIntervalMs = 8000;  // who is heard of again gets one at once

}  // namespace

void Audience::Join(uint32_t uid, int64_t now_ms) {
  Member& member = members_[uid] = {};
  member.key_interval_ms = kFirstKeyIntervalMs;
  member.next_key_ms = now_ms + kFirstKeyIntervalMs;
}

void Audience::Clear() {
  members_.clear();
  newest_sent_.reset();
}

void Audience::OnSent(uint32_t number, int64_t now_ms, bool is_for_all) {
  newest_sent_ = number;
  if (is_for_all) newest_for_all_ = number;
  sent_ms_[number % sent_ms_.size()] = now_ms;
}

// Of those long ago: the oldest time that is known.
int64_t Audience::SentMs(uint32_t number) const {
  const bool known = *newest_sent_ - number < sent_ms_.size();
  return sent_ms_[(known ? number : *newest_sent_ + 1) % sent_ms_.size()];
}

bool Audience::OnReport(uint32_t uid, uint32_t start, std::span<const uint8_t> is_good,
                        int64_t now_ms) {
  Member& member = members_.at(uid);
  const uint32_t end = start + static_cast<uint32_t>(is_good.size());
  if (end == start || end == member.reported_end) return true;
  // Never sent, or before the numbers began anew.
  if (!newest_sent_ || end - 1 > *newest_sent_) return false;
  if (end < member.reported_end) member.good.reset();
  // Who didn't get those is not late with his report.
  if (end > member.reported_end && member.reported_end > newest_for_all_) return true;
  if (member.report_ms > 0 && now_ms - member.report_ms > kLongestKeyIntervalMs) {
    member.next_key_ms = now_ms;
  }
  member.reported_end = end;
  member.report_ms = now_ms;
  const uint32_t oldest = member.good ? std::max(start, *member.good + 1) : start;
  for (uint32_t number = end; number-- > oldest;) {
    if (!is_good[number - start]) continue;
    const int64_t sent_ms = SentMs(number);
    member.next_ones = member.good && number == *member.good + 1 ? member.next_ones + 1 : 0;
    if (member.good) member.good_gap_ms = sent_ms - member.good_ms;
    // Key pictures of a page may be seconds apart.
    if (member.next_ones > 1 && IsHeldUp()) member.good_gap_ms = 0;
    member.good = number;
    member.good_ms = sent_ms;
    break;
  }
  return true;
}

void Audience::ChooseWhoCounts(int64_t now_ms) {
  int64_t newest_good_ms = 0, newest_report_ms = 0;
  for (const auto& [uid, member] : members_) {
    if (member.share == Share::kNone) continue;
    newest_good_ms = std::max(newest_good_ms, member.good_ms);
    newest_report_ms = std::max(newest_report_ms, member.report_ms);
  }
  bool anybody_follows = false;
  for (auto& [uid, member] : members_) {
    member.reports = member.share != Share::kNone && member.report_ms > 0 &&
                     newest_report_ms - member.report_ms <= kLongestSilenceMs;
    const bool is_near = member.reports && member.good && member.share == Share::kAll &&
                         newest_good_ms - member.good_ms <= kLongestWithoutGoodMs;
    if (is_near && !member.follows && member.good_gap_ms <= kLongestFirstGapMs) {
      member.follows = true;
      member.follows_since_ms = now_ms;
    } else if (!is_near && member.follows) {
      member.follows = false;
      member.good_gap_ms = INT64_MAX;
      if (now_ms - member.follows_since_ms > kSteadyMs) {
        member.key_interval_ms = kFirstKeyIntervalMs;
        member.next_key_ms = now_ms;
      }
    }
    anybody_follows |= member.follows;
  }
  for (auto& [uid, member] : members_) {
    member.counts = anybody_follows ? member.follows : member.reports;
  }
}

bool Audience::IsHeldUp() const {
  const auto follows = [](const auto& entry) { return entry.second.follows; };
  const auto confirms_nothing = [](const auto& entry) {
    return entry.second.reports && !entry.second.good;
  };
  return std::ranges::none_of(members_, follows) && std::ranges::any_of(members_, confirms_nothing);
}

bool Audience::AnybodyCounts() const {
  return std::ranges::any_of(members_, [](const auto& entry) { return entry.second.counts; });
}

bool Audience::TakeKeyPicture(uint32_t uid, int64_t now_ms) {
  Member& member = members_.at(uid);
  if (now_ms < member.next_key_ms) return false;
  if (now_ms - member.next_key_ms > kLongestKeyIntervalMs) {
    member.key_interval_ms = kFirstKeyIntervalMs;
  }
  member.next_key_ms = now_ms + member.key_interval_ms;
  const int64_t heard_ms = std::max(member.report_ms, member.asked_ms);
  const bool is_silent = now_ms - heard_ms > kLongestSilenceMs;
  member.key_interval_ms = std::min(
      2 * member.key_interval_ms, is_silent ? kLongestSilentKeyIntervalMs : kLongestKeyIntervalMs);
  return true;
}

}  // namespace OrvanRTC
