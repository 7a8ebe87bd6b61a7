// Triangles on the simulated display adapter.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "platform/com_pointer.h"
#include "platform/desktop.h"
#include "platform/direct3d9.h"
#include "platform/sim_desktop.h"
#include "platform/sim_surface.h"

namespace OrvanRTC {
namespace {

// Goes into the vertex buffer byte for byte: 12 bytes of place, 4 of colour and 8 of texture
// coordinates make the stride of 24. The order must match the format 0x142, which is XYZ, diffuse
// colour and one texture.
struct Vertex {
  float x, y, z;
  uint32_t colour;
  float u, v;
};

class SurfaceTest : public testing::Test {
 protected:
  void SetUp() override {
    window_ = SimWindow_Open("drawn", 0, 0, 200, 200);
    *direct3d_.Receive() = Direct3DCreate9(D3D_SDK_VERSION);
    D3DPRESENT_PARAMETERS parameters = {200,
                                        200,
                                        D3DFMT_X8R8G8B8,
                                        D3DSWAPEFFECT_DISCARD,
                                        Window(),
                                        true,
                                        D3DPRESENTFLAG_LOCKABLE_BACKBUFFER,
                                        0};
    ASSERT_EQ(
        direct3d_->CreateDevice(0, D3DDEVTYPE_HAL, Window(), 0, &parameters, device_.Receive()),
        S_OK);
    // Room for four vertices of 24 bytes. The buffer stays bound for the whole test; Draw only
    // changes what is in it.
    device_->CreateVertexBuffer(96, 0, 0x142, D3DPOOL_DEFAULT, vertices_.Receive(), nullptr);
    device_->SetStreamSource(0, vertices_.get(), 0, 24);
    device_->SetFVF(0x142);
  }
  void TearDown() override {
    // Has to come before the reset, which answers -1 as long as a device exists.
    device_.Release();
    SimWindow_Close(window_);
    EXPECT_EQ(SimSurface_Reset(), 0);
  }
  HWND Window() const { return reinterpret_cast<HWND>(static_cast<intptr_t>(window_)); }

  // Replaces the four vertices and draws them as a strip: triangle one is corners 0, 1, 2 and
  // triangle two is 1, 2, 3, so they share the edge from 1 to 2. Without a texture the colour of
  // the vertices is all there is.
  void Draw(const Vertex (&quad)[4], IDirect3DTexture9* texture) {
    void* place;
    vertices_->Lock(0, 96, &place, 0);
    std::memcpy(place, quad, 96);
    vertices_->Unlock();
    device_->SetTexture(0, texture);
    ASSERT_EQ(device_->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2), S_OK);
  }
  ComPointer<IDirect3DTexture9> MakeTexture(int width, int height) {
    ComPointer<IDirect3DTexture9> texture;
    device_->CreateTexture(static_cast<UINT>(width), static_cast<UINT>(height), 1, 0,
                           D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.Receive(), nullptr);
    D3DLOCKED_RECT locked;
    texture->LockRect(0, &locked, nullptr, 0);
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Opaque, and different between neighbours, so that a shift by one pixel is noticed: (1,
        // 0) holds 0x9E37 and (0, 1) holds 0x26F5 below the alpha byte.
        Row(locked, y)[x] = 0xFF000000u | static_cast<uint32_t>(x * 40503 + y * 9973) % 0xFFFFFF;
      }
    }
    texture->UnlockRect(0);
    return texture;
  }
  // Pitch counts bytes and may be more than the width needs, so the step is made on a byte pointer
  // before the cast.
  static uint32_t* Row(const D3DLOCKED_RECT& locked, int y) {
    return reinterpret_cast<uint32_t*>(static_cast<uint8_t*>(locked.pBits) + locked.Pitch * y);
  }
  // Copies the back buffer without gaps, so pixel (x, y) is at y * 200 + x. Locking it works
  // because SetUp asks for a lockable one.
  std::vector<uint32_t> Pixels() {
    ComPointer<IDirect3DSurface9> target;
    device_->GetBackBuffer(0, 0, 0, target.Receive());
    D3DLOCKED_RECT locked;
    target->LockRect(&locked, nullptr, 0);
    std::vector<uint32_t> pixels;
    for (int y = 0; y < 200; ++y) pixels.insert(pixels.end(), Row(locked, y), Row(locked, y) + 200);
    return pixels;
  }

  int window_ = 0;
  ComPointer<IDirect3D9> direct3d_;
  ComPointer<IDirect3DDevice9> device_;
  ComPointer<IDirect3DVertexBuffer9> vertices_;
};

// The middle 100 by 100 pixels in white with an alpha of 128. The corners go bottom left, top
// left, bottom right, top right; v grows downwards while y grows upwards.
constexpr Vertex kHalf[4] = {{-0.5f, -0.5f, 0, 0x80FFFFFF, 0, 1},
                             {-0.5f, 0.5f, 0, 0x80FFFFFF, 0, 0},
                             {0.5f, -0.5f, 0, 0x80FFFFFF, 1, 1},
                             {0.5f, 0.5f, 0, 0x80FFFFFF, 1, 0}};
// Covers the target exactly and leaves the texture's colours alone, as every vertex is opaque
// white.
constexpr Vertex kWhole[4] = {
    {-1, -1, 0, ~0u, 0, 1}, {-1, 1, 0, ~0u, 0, 0}, {1, -1, 0, ~0u, 1, 1}, {1, 1, 0, ~0u, 1, 0}};

TEST_F(SurfaceTest, TurnedQuadIsBlendedOnce) {
  device_->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFFFF0000, 1, 0);
  const float s = std::sqrt(0.5f);
  // An eighth of a turn around the centre. The corners of the square then lie 70.7 pixels from the
  // centre, straight above, below and beside it.
  const D3DMATRIX turn = {{{s, s, 0, 0}, {-s, s, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  device_->SetTransform(D3DTS_WORLD, &turn);
  Draw(kHalf, nullptr);
  const std::vector<uint32_t> pixels = Pixels();
  // Pixel (100, 40) is 60 above the centre: inside the turned square, but outside the upright one,
  // which begins at row 50. White at half strength lifts green from 0 to 128, while red stays 255.
  EXPECT_NEAR(pixels[40 * 200 + 100] >> 8 & 255, 128, 1);
  EXPECT_EQ(pixels[40 * 200 + 100] >> 16 & 255, 255u);
  // Pixel (145, 55) is the reverse case: inside the upright square, but outside the turned one, as
  // 45 + 45 is more than 70.7.
  EXPECT_EQ(pixels[55 * 200 + 145] & 0xFFFFFF, 0xFF0000u);
  for (const uint32_t pixel : pixels) {  // also along the edge that the triangles share
    // Blue is 0 where nothing was drawn and 128 where white was blended once. A pixel drawn by
    // both triangles would have about 192.
    ASSERT_TRUE((pixel & 255) == 0 || std::abs(static_cast<int>(pixel & 255) - 128) <= 1);
  }
}

TEST_F(SurfaceTest, PicturesOfTheTargetsSizeStayAsTheyAre) {
  const ComPointer<IDirect3DTexture9> texture = MakeTexture(200, 200);
  // One texel falls on each pixel, so filtering must not mix in any neighbours; the comparison is
  // exact.
  Draw(kWhole, texture.get());
  D3DLOCKED_RECT locked;
  texture->LockRect(0, &locked, nullptr, 0);
  const std::vector<uint32_t> pixels = Pixels();
  for (int y = 0; y < 200; ++y) {
    for (int x = 0; x < 200; ++x)
      ASSERT_EQ(pixels[y * 200 + x], Row(locked, y)[x]) << x << ' ' << y;
  }
}

// Upright pictures have a faster way, which must not show: a turn by a hair takes the other one.
TEST_F(SurfaceTest, BothWaysOfDrawingAgree) {
  // Neither size divides 200, so the pixels fall between texels and both ways have to interpolate.
  const ComPointer<IDirect3DTexture9> texture = MakeTexture(37, 23);
  Draw(kWhole, texture.get());
  const std::vector<uint32_t> upright = Pixels();
  Vertex turned[4] = {kWhole[0], kWhole[1], kWhole[2], kWhole[3]};
  // Moves the picture by less than a thousandth of a texel: too little to be seen in the colours,
  // enough that the quad no longer counts as upright.
  turned[3].u = 1.00001f;
  Draw(turned, texture.get());
  const std::vector<uint32_t> other = Pixels();
  for (size_t i = 0; i < upright.size(); ++i) {
    for (int shift = 0; shift < 32; shift += 8) {
      ASSERT_NEAR(upright[i] >> shift & 255, other[i] >> shift & 255, 2) << i;
    }
  }
}

TEST_F(SurfaceTest, LostDevicesWantANewOne) {
  EXPECT_EQ(device_->TestCooperativeLevel(), S_OK);
  SimSurface_Lose(50);
  EXPECT_EQ(device_->TestCooperativeLevel(), D3DERR_DEVICELOST);
  EXPECT_EQ(SimSurface_Reset(), -1) << "a device exists";
  // The loss ends by itself after a while. The device then isn't usable again, but asks to be
  // reset.
  while (device_->TestCooperativeLevel() == D3DERR_DEVICELOST) {
  }
  EXPECT_EQ(device_->TestCooperativeLevel(), D3DERR_DEVICENOTRESET);
}

}  // namespace
}  // namespace OrvanRTC
