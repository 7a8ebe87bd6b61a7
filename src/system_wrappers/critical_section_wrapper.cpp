/*
 * Builds the re-entrant lock on a recursive pthread mutex and hands it out through the factory as
 * the abstract type. The mutex counts nested entries, so it is free for others only after as many
 * Leave as Enter calls.
 */
#include "system_wrappers/critical_section_wrapper.h"

#include <pthread.h>

namespace OrvanRTC {
namespace {

class CriticalSectionPosix final : public CriticalSectionWrapper {
 public:
  CriticalSectionPosix() {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    // With a default mutex, a second Enter by its owner could block forever.
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&mutex_, &attributes);
    pthread_mutexattr_destroy(&attributes);
  }
  ~CriticalSectionPosix() override { pthread_mutex_destroy(&mutex_); }

  void Enter() override { pthread_mutex_lock(&mutex_); }
  bool TryEnter() override { return pthread_mutex_trylock(&mutex_) == 0; }
  void Leave() override { pthread_mutex_unlock(&mutex_); }

 private:
  pthread_mutex_t mutex_;
};

}  // namespace

std::unique_ptr<CriticalSectionWrapper> CriticalSectionWrapper::Create() {
  return std::make_unique<CriticalSectionPosix>();
}

}  // namespace OrvanRTC
