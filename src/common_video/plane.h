// One image plane: a 64-byte aligned buffer that only grows.
#ifndef COMMON_VIDEO_PLANE_H_
#define COMMON_VIDEO_PLANE_H_

#include <cstdint>

namespace OrvanRTC {

class Plane {
 public:
  Plane() = default;
  ~Plane();
  Plane(const Plane&) = delete;
  Plane& operator=(const Plane&) = delete;

  // Sizes in bytes. All return 0, or -1 for a size below 1 or when memory is short. Allocate does
  // not clear the contents.
  int Allocate(int32_t allocated_size, int32_t stride, int32_t plane_size);
  int Reserve(int32_t size);
  int Copy(int32_t size, int32_t stride, const uint8_t* source);

  void Swap(Plane& other);
  void ResetSize() { plane_size_ = 0; }  // keeps the buffer

  const uint8_t* buffer() const { return buffer_; }
  uint8_t* buffer() { return buffer_; }
  int32_t allocated_size() const { return allocated_size_; }
  int32_t plane_size() const { return plane_size_; }
  int32_t stride() const { return stride_; }

 private:
  uint8_t* buffer_ = nullptr;
  int32_t allocated_size_ = 0;
  int32_t plane_size_ = 0;  // bytes in use
  int32_t stride_ = 0;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_PLANE_H_
