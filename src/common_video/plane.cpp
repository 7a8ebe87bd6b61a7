/*
 * Owns the memory of one plane; Allocate and Copy get theirs through Reserve, which puts in a
 * larger block when the present one is too small.
 */
#include "common_video/plane.h"

#include <cstring>
#include <utility>

#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {

Plane::~Plane() { aligned_free(buffer_); }

int Plane::Allocate(int32_t allocated_size, int32_t stride, int32_t plane_size) {
  if (allocated_size < 1 || stride < 1 || plane_size < 1) return -1;
  stride_ = stride;
  if (Reserve(allocated_size) != 0) return -1;
  plane_size_ = plane_size;
  return 0;
}

int Plane::Reserve(int32_t size) {
  constexpr size_t kAlignment = 64;
  if (size < 1) return -1;
  // A smaller request is met by the block at hand, so pointers from buffer() stay valid then.
  if (allocated_size_ >= size) return 0;
  uint8_t* grown = static_cast<uint8_t*>(AlignedMalloc(static_cast<size_t>(size), kAlignment));
  if (grown == nullptr) return -1;
  if (buffer_ != nullptr) {
    // Only the bytes in use move over. The old block is freed after the new one is secured, so a
    // failure loses nothing.
    std::memcpy(grown, buffer_, static_cast<size_t>(plane_size_));
    aligned_free(buffer_);
  }
  buffer_ = grown;
  allocated_size_ = size;
  return 0;
}

int Plane::Copy(int32_t size, int32_t stride, const uint8_t* source) {
  if (Reserve(size) != 0) return -1;
  std::memmove(buffer_, source, static_cast<size_t>(size));
  plane_size_ = size;
  stride_ = stride;
  return 0;
}

void Plane::Swap(Plane& other) {
  std::swap(buffer_, other.buffer_);
  std::swap(allocated_size_, other.allocated_size_);
  std::swap(plane_size_, other.plane_size_);
  std::swap(stride_, other.stride_);
}

}  // namespace OrvanRTC
