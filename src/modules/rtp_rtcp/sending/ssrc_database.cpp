/*
 * Draws random SSRCs and keeps the used ones in one set, which holders share through a weak
 * pointer, so the numbers are forgotten once the last holder lets go.
 */
#include "modules/rtp_rtcp/sending/ssrc_database.h"

#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleRtpRtcp};

}  // namespace

SSRCDatabase::SSRCDatabase() {
  kTrace.Memory("%s created", "OrvanRTC::SSRCDatabase::SSRCDatabase");
}

SSRCDatabase::~SSRCDatabase() {
  kTrace.Memory("%s deleted", "OrvanRTC::SSRCDatabase::~SSRCDatabase");
}

std::shared_ptr<SSRCDatabase> SSRCDatabase::Acquire() {
  struct Instance {
    std::mutex lock;
    std::weak_ptr<SSRCDatabase> database;
  };
  // Allocated and never deleted, so that the lock still exists for threads that run during static
  // destruction.
  static Instance& instance = *new Instance;
  std::lock_guard guard(instance.lock);
  std::shared_ptr<SSRCDatabase> database = instance.database.lock();
  if (!database) {
    database.reset(new SSRCDatabase);
    instance.database = database;
  }
  return database;
}

uint32_t SSRCDatabase::NewSSRC() {
  std::lock_guard guard(lock_);
  for (;;) {
    const uint32_t high = Random15();
    const uint32_t ssrc = (high << 16) + Random15();
    if (ssrc != 0 && used_.insert(ssrc).second) return ssrc;
  }
}

int32_t SSRCDatabase::ReserveSSRC(uint32_t ssrc) {
  std::lock_guard guard(lock_);
  // The set counts no holders: after two reservations of one number, a single release frees it.
  used_.insert(ssrc);
  return 0;
}

int32_t SSRCDatabase::ReleaseSSRC(uint32_t ssrc) {
  std::lock_guard guard(lock_);
  used_.erase(ssrc);
  return 0;
}

}  // namespace OrvanRTC
