// The system's desktops, of which one has the screen, and the one that a thread works on.
#ifndef MODULES_DESKTOP_CAPTURE_WIN_DESKTOP_H_
#define MODULES_DESKTOP_CAPTURE_WIN_DESKTOP_H_

#include <memory>
#include <optional>
#include <string>

#include "platform/desktop.h"

namespace OrvanRTC {

class Desktop {
 public:
  // Null, with the reason logged, when the system does not say.
  static std::unique_ptr<Desktop> GetInputDesktop();
  static std::unique_ptr<Desktop> GetThreadDesktop();

  ~Desktop();
  Desktop(const Desktop&) = delete;
  Desktop& operator=(const Desktop&) = delete;

  // False also when one of them can't be asked.
  bool IsSame(const Desktop& other) const;
  // Makes it that of the calling thread.
  bool SetThreadDesktop() const;

 private:
  Desktop(HDESK handle, bool owned) : handle_(handle), owned_(owned) {}
  std::optional<std::u16string> GetName() const;

  const HDESK handle_;
  const bool owned_;
};

// Moves a thread from desktop to desktop and at the end back to where it began.
class ScopedThreadDesktop {
 public:
  ScopedThreadDesktop() : initial_(Desktop::GetThreadDesktop()) {}
  ~ScopedThreadDesktop() { Revert(); }
  ScopedThreadDesktop(const ScopedThreadDesktop&) = delete;
  ScopedThreadDesktop& operator=(const ScopedThreadDesktop&) = delete;

  bool IsSame(const Desktop& desktop) const;
  bool SetThreadDesktop(std::unique_ptr<Desktop> desktop);
  void Revert();

 private:
  std::unique_ptr<Desktop> initial_;
  std::unique_ptr<Desktop> assigned_;
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_WIN_DESKTOP_H_
