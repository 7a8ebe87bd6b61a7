// What happens in a call, and when: users who come and go, devices, windows, settings, ways.
#ifndef EXAMPLES_CALL_CHANGES_H_
#define EXAMPLES_CALL_CHANGES_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct CallChange {
  double seconds = 0;  // after the begin; 0: the call begins so
  uint32_t user = 0;
  std::string what;  // "presence", "source", "rate", ...; call_changes.cpp lists them
  std::string value;

  double Number() const;  // 0 for "off"
};

// From when until when a user takes part, in seconds of the call.
struct Stay {
  double from = 0, until = 0;
  double away_from = 0;  // when the stay before it has ended
  bool leaves = false;   // before the call ends
};

// By their time.
class CallChanges {
 public:
  explicit CallChanges(uint32_t users = 0) : users_(users) {}

  // Such as 5:2:off or 5:all:rtp. Answers what is wrong with it, or nothing.
  std::string Add(const std::string& text);
  // As if all had happened before the begin: what each has come to.
  CallChanges Settled() const;

  const std::vector<CallChange>& All() const { return changes_; }
  double Last() const { return changes_.empty() ? 0 : changes_.back().seconds; }
  // What each of a user's changes until then has come to.
  std::vector<CallChange> StateAt(double seconds, uint32_t user) const;
  // Empty where nothing was changed.
  std::string ValueAt(double seconds, uint32_t user, std::string_view what) const;
  std::vector<Stay> StaysOf(uint32_t user, double call_seconds) const;

 private:
  uint32_t users_;
  std::vector<CallChange> changes_;
};

#endif  // EXAMPLES_CALL_CHANGES_H_
