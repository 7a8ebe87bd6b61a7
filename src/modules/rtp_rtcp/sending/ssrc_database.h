// The SSRCs that senders of this process use, so that each new one is unique among them.
#ifndef MODULES_RTP_RTCP_SENDING_SSRC_DATABASE_H_
#define MODULES_RTP_RTCP_SENDING_SSRC_DATABASE_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>

namespace OrvanRTC {

// Exists while somebody holds it.
class SSRCDatabase {
 public:
  static std::shared_ptr<SSRCDatabase> Acquire();
  ~SSRCDatabase();

  uint32_t NewSSRC();  // never 0; bits 15 and 31 are clear
  int32_t ReserveSSRC(uint32_t ssrc);
  int32_t ReleaseSSRC(uint32_t ssrc);

 private:
  SSRCDatabase();

  std::mutex lock_;
  std::set<uint32_t> used_;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SENDING_SSRC_DATABASE_H_
