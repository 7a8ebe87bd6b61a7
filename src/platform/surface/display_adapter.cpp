// The simulated display adapter behind the Direct3D calls, and the hands on it.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <mutex>

#include "platform/call_faults.h"
#include "platform/com_object.h"
#include "platform/com_pointer.h"
#include "platform/desktop/desktop_machine.h"
#include "platform/direct3d9.h"
#include "platform/sim_desktop.h"
#include "platform/sim_surface.h"
#include "platform/surface/rasteriser.h"

namespace OrvanRTC {
namespace {

using SteadyClock = std::chrono::steady_clock;

// Both CreateTexture and CreateDevice compare the unsigned sides with this before casting them to
// int, so a huge value cannot turn negative. A row of this width takes 65600 bytes with its
// padding.
constexpr UINT kMaxSide = 16384;

// One state shared by Direct3D, its devices and the SimSurface functions. The hardware level
// decides what CreateDevice grants: 2 gives hardware vertex processing, 1 a HAL device without it,
// 0 only the other device types and -1 no device.
struct Adapter {
  std::mutex lock;  // guards all but the faults
  int hardware = 2;
  int frequency = 60;
  // A count and not a flag: each device remembers the value at its making, so a loss strikes those
  // that exist and spares those made later.
  int losses = 0;
  // Until then CreateDevice refuses; afterwards a struck device reports D3DERR_DEVICENOTRESET
  // instead of D3DERR_DEVICELOST.
  SteadyClock::time_point lost_until;
  // Raised by CreateDevice and lowered by the destructor of Device; SimSurface_Reset refuses while
  // it is above zero.
  int devices = 0;
  CallFaults faults{"Direct3DCreate9",
                    "EnumDisplaySettingsW",
                    "IDirect3D9::CreateDevice",
                    "IDirect3D9::GetAdapterDisplayMode",
                    "IDirect3D9::GetDeviceCaps",
                    "IDirect3DDevice9::BeginScene",
                    "IDirect3DDevice9::Clear",
                    "IDirect3DDevice9::CreateTexture",
                    "IDirect3DDevice9::CreateVertexBuffer",
                    "IDirect3DDevice9::DrawPrimitive",
                    "IDirect3DDevice9::EndScene",
                    "IDirect3DDevice9::GetBackBuffer",
                    "IDirect3DDevice9::MultiplyTransform",
                    "IDirect3DDevice9::SetFVF",
                    "IDirect3DDevice9::SetRenderState",
                    "IDirect3DDevice9::SetSamplerState",
                    "IDirect3DDevice9::SetStreamSource",
                    "IDirect3DDevice9::SetTexture",
                    "IDirect3DDevice9::SetTransform",
                    "IDirect3DDevice9::TestCooperativeLevel",
                    "IDirect3DSurface9::GetDesc",
                    "IDirect3DSurface9::LockRect",
                    "IDirect3DTexture9::LockRect",
                    "IDirect3DTexture9::UnlockRect",
                    "IDirect3DVertexBuffer9::Lock",
                    "IDirect3DVertexBuffer9::Unlock"};
};

// Built on the first call, which the language makes thread-safe. It is not deleted, so a device
// released while the process ends still finds the lock and the count that its destructor touches.
Adapter& TheAdapter() {
  static Adapter* const adapter = new Adapter;  // lives as long as the process
  return *adapter;
}

// Asked before arguments are checked and before the adapter's lock is taken, so an ordered fault
// wins over other errors. The string must match one in the list above.
bool Fails(const char* call) { return TheAdapter().faults.Fails(call); }

// Lock hands out a pointer into bytes, not a copy, so what the caller writes is what the next
// DrawPrimitive reads. The vector keeps its size, so the pointer holds as long as the buffer
// lives.
class VertexBuffer final : public ComObject<IDirect3DVertexBuffer9> {
 public:
  explicit VertexBuffer(UINT length) : bytes(length) {}
  HRESULT Lock(UINT offset, UINT size, void** data, DWORD) override {
    if (Fails("IDirect3DVertexBuffer9::Lock")) return E_FAIL;
    // The offset is tested first, so that the subtraction cannot wrap below zero. With 96 bytes
    // and an offset of 24, a size of 72 passes and 73 does not.
    if (!data || offset > bytes.size() || size > bytes.size() - offset) return D3DERR_INVALIDCALL;
    *data = bytes.data() + offset;
    return S_OK;
  }
  HRESULT Unlock() override { return Fails("IDirect3DVertexBuffer9::Unlock") ? E_FAIL : S_OK; }

  std::vector<uint8_t> bytes;
};

class Surface final : public ComObject<IDirect3DSurface9> {
 public:
  Surface(int width, int height, D3DFORMAT format, bool is_lockable)
      : pixels(width, height), format_(format), is_lockable_(is_lockable) {}
  HRESULT GetDesc(D3DSURFACE_DESC* description) override {
    if (Fails("IDirect3DSurface9::GetDesc")) return E_FAIL;
    *description = {format_, static_cast<UINT>(pixels.width), static_cast<UINT>(pixels.height)};
    return S_OK;
  }
  // The rectangle is ignored: the caller gets the first pixel of the whole surface and must step
  // from row to row by the pitch.
  HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT*, DWORD) override {
    if (Fails("IDirect3DSurface9::LockRect")) return E_FAIL;
    // Only a device made with D3DPRESENTFLAG_LOCKABLE_BACKBUFFER lets its back buffer be read this
    // way.
    if (!is_lockable_) return D3DERR_INVALIDCALL;
    *locked = {pixels.pitch, pixels.bytes.data()};
    return S_OK;
  }
  HRESULT UnlockRect() override { return S_OK; }

  PixelBuffer pixels;

 private:
  const D3DFORMAT format_;
  const bool is_lockable_;
};

class Texture final : public ComObject<IDirect3DTexture9> {
 public:
  Texture(int width, int height) : pixels(width, height) {}
  HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT*, DWORD flags) override {
    if (Fails("IDirect3DTexture9::LockRect")) return E_FAIL;
    if (level != 0) return D3DERR_INVALIDCALL;
    // The old picture is wiped, so a caller that discards and then leaves pixels unwritten sees
    // them as transparent black. Without the flag the old content stays.
    if (flags & D3DLOCK_DISCARD) std::fill(pixels.bytes.begin(), pixels.bytes.end(), 0);
    *locked = {pixels.pitch, pixels.bytes.data()};
    return S_OK;
  }
  HRESULT UnlockRect(UINT) override {
    return Fails("IDirect3DTexture9::UnlockRect") ? E_FAIL : S_OK;
  }

  PixelBuffer pixels;
};

// Made for calls from several threads; its user takes care that they don't meet in one drawing.
class Device final : public ComObject<IDirect3DDevice9> {
 public:
  Device(int width, int height, const D3DPRESENT_PARAMETERS& parameters, int losses)
      : back_buffer_(new Surface(width, height, parameters.BackBufferFormat,
                                 parameters.Flags & D3DPRESENTFLAG_LOCKABLE_BACKBUFFER)),
        losses_(losses) {}
  // Takes the lock itself, and the mutex is not recursive, so the last reference to a device must
  // not be released while the adapter's lock is held.
  ~Device() override {
    std::lock_guard guard(TheAdapter().lock);
    --TheAdapter().devices;
  }

  HRESULT TestCooperativeLevel() override {
    if (Fails("IDirect3DDevice9::TestCooperativeLevel")) return E_FAIL;
    Adapter& adapter = TheAdapter();
    std::lock_guard guard(adapter.lock);
    // The number of losses_ is fixed, so a device that has met a loss does not recover: its user
    // has to make a new one.
    if (adapter.losses == losses_) return S_OK;
    return SteadyClock::now() < adapter.lost_until ? D3DERR_DEVICELOST : D3DERR_DEVICENOTRESET;
  }

  // There is one back buffer, whatever index is asked for. The caller gets a reference of its own
  // and must release it.
  HRESULT GetBackBuffer(UINT, UINT, int32_t, IDirect3DSurface9** surface) override {
    if (Fails("IDirect3DDevice9::GetBackBuffer")) return E_FAIL;
    *surface = back_buffer_.get();
    (*surface)->AddRef();
    return S_OK;
  }
  HRESULT CreateTexture(UINT width, UINT height, UINT, DWORD, D3DFORMAT, D3DPOOL,
                        IDirect3DTexture9** texture, HANDLE*) override {
    if (Fails("IDirect3DDevice9::CreateTexture")) return E_FAIL;
    // A side of 0 has to be refused here, because the sampling clamps texel numbers to the range
    // from 0 to size - 1.
    if (width == 0 || height == 0 || width > kMaxSide || height > kMaxSide) {
      return D3DERR_INVALIDCALL;
    }
    // The temporary pointer drops its hold at the end of the statement, which leaves the caller
    // with the reference that QueryInterface added.
    return ComPointer<Texture>(new Texture(static_cast<int>(width), static_cast<int>(height)))
        ->QueryInterface(IDirect3DTexture9::kId, reinterpret_cast<void**>(texture));
  }
  HRESULT CreateVertexBuffer(UINT length, DWORD, DWORD, D3DPOOL, IDirect3DVertexBuffer9** buffer,
                             HANDLE*) override {
    if (Fails("IDirect3DDevice9::CreateVertexBuffer")) return E_FAIL;
    return ComPointer<VertexBuffer>(new VertexBuffer(length))
        ->QueryInterface(IDirect3DVertexBuffer9::kId, reinterpret_cast<void**>(buffer));
  }
  HRESULT BeginScene() override { return Fails("IDirect3DDevice9::BeginScene") ? E_FAIL : S_OK; }
  HRESULT EndScene() override { return Fails("IDirect3DDevice9::EndScene") ? E_FAIL : S_OK; }
  HRESULT Clear(DWORD, const RECT*, DWORD flags, DWORD colour, float, DWORD) override {
    if (Fails("IDirect3DDevice9::Clear")) return E_FAIL;
    // A lost device reports success and paints nothing, as DrawPrimitive does too; the loss is
    // learned from TestCooperativeLevel.
    if (!(flags & D3DCLEAR_TARGET) || IsLost()) return S_OK;
    PixelBuffer& target = back_buffer_->pixels;
    // Goes row by row because the padding behind each row is no part of the picture. The colour is
    // stored as it is, alpha included, without blending.
    for (int y = 0; y < target.height; ++y) std::fill_n(target.Row(y), target.width, colour);
    return S_OK;
  }

  // The kind of transform is not looked at: there is a single matrix, and the last one set holds.
  HRESULT SetTransform(D3DTRANSFORMSTATETYPE, const D3DMATRIX* matrix) override {
    if (Fails("IDirect3DDevice9::SetTransform")) return E_FAIL;
    world_ = *matrix;
    return S_OK;
  }
  // The new matrix goes on the left, so it acts on a vertex before the old one. With an old
  // scaling by 2 and a new shift by 1, a vertex at 0 moves to 1 and then to 2.
  HRESULT MultiplyTransform(D3DTRANSFORMSTATETYPE, const D3DMATRIX* matrix) override {
    if (Fails("IDirect3DDevice9::MultiplyTransform")) return E_FAIL;
    // Collected apart, since world_ is still being read until the last element is done.
    D3DMATRIX product = {};
    for (int row = 0; row < 4; ++row) {
      for (int column = 0; column < 4; ++column) {
        for (int k = 0; k < 4; ++k) {
          product.m[row][column] += matrix->m[row][k] * world_.m[k][column];
        }
      }
    }
    world_ = product;
    return S_OK;
  }
  // Blending, filters and the rest are as the engine sets them; other values do not exist here.
  HRESULT SetRenderState(D3DRENDERSTATETYPE, DWORD) override {
    return Fails("IDirect3DDevice9::SetRenderState") ? E_FAIL : S_OK;
  }
  HRESULT SetSamplerState(DWORD, D3DSAMPLERSTATETYPE, DWORD) override {
    return Fails("IDirect3DDevice9::SetSamplerState") ? E_FAIL : S_OK;
  }
  HRESULT SetTexture(DWORD, IDirect3DTexture9* texture) override {
    if (Fails("IDirect3DDevice9::SetTexture")) return E_FAIL;
    // The pointer holds a reference, so the caller may release its own while the texture is set.
    // The cast requires a texture made by CreateTexture; null unsets it, and DrawPrimitive then
    // paints the bare colour.
    texture_ = ComPointer<Texture>(static_cast<Texture*>(texture));
    return S_OK;
  }
  HRESULT SetFVF(DWORD format) override {
    if (Fails("IDirect3DDevice9::SetFVF")) return E_FAIL;
    // The one layout known: 12 bytes of position, 4 of colour and 8 of texture coordinates, which
    // makes the 24 bytes of Vertex.
    return format == (D3DFVF_XYZ | D3DFVF_DIFFUSE | D3DFVF_TEX1) ? S_OK : D3DERR_INVALIDCALL;
  }
  HRESULT SetStreamSource(UINT, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) override {
    if (Fails("IDirect3DDevice9::SetStreamSource")) return E_FAIL;
    if (offset != 0 || stride != sizeof(Vertex)) return D3DERR_INVALIDCALL;
    vertices_ = ComPointer<VertexBuffer>(static_cast<VertexBuffer*>(buffer));
    return S_OK;
  }

  HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT first_vertex, UINT count) override {
    if (Fails("IDirect3DDevice9::DrawPrimitive")) return E_FAIL;
    // Two triangles in a strip need four vertices, so the buffer must hold at least 96 bytes. A
    // buffer has to be set before its size is asked for.
    if (type != D3DPT_TRIANGLESTRIP || first_vertex != 0 || count != 2 || !vertices_ ||
        vertices_->bytes.size() < 4 * sizeof(Vertex)) {
      return D3DERR_INVALIDCALL;
    }
    if (IsLost()) return S_OK;
    Vertex given[4];
    // Copied out, because the buffer holds plain bytes and not Vertex objects.
    std::memcpy(given, vertices_->bytes.data(), sizeof(given));
    PixelBuffer& target = back_buffer_->pixels;
    DrawnVertex drawn[4];
    for (int i = 0; i < 4; ++i) {
      // A row vector times the matrix, whose last row is the shift. No fourth coordinate is worked
      // out, so there is no perspective division.
      const auto turned = [&](int column) {
        return given[i].x * world_.m[0][column] + given[i].y * world_.m[1][column] +
               given[i].z * world_.m[2][column] + world_.m[3][column];
      };
      // To a 1/4096 of a pixel, so that edges which mean the same are the same.
      const auto pixel = [](double place) { return std::round(place * 4096) / 4096; };
      // Turns the range from -1 to 1 into pixels, with y upside down because rows count from the
      // top. On a target 640 wide, x of -1, 0 and 1 becomes 0, 320 and 640.
      drawn[i] = {pixel((turned(0) + 1.0) / 2 * target.width),
                  pixel((1.0 - turned(1)) / 2 * target.height), given[i].u, given[i].v};
    }
    // The colour of the first vertex goes for the whole strip; those of the other three are not
    // read.
    DrawStrip(&target, texture_ ? &texture_->pixels : nullptr, drawn, given[0].colour);
    return S_OK;
  }

 private:
  struct Vertex {
    float x, y, z;
    uint32_t colour;
    float u, v;
  };
  static_assert(sizeof(Vertex) == 24);

  // Takes the adapter's lock, so it must not be called by code that holds it.
  bool IsLost() const {
    std::lock_guard guard(TheAdapter().lock);
    return TheAdapter().losses != losses_;
  }

  const ComPointer<Surface> back_buffer_;
  const int losses_;  // of the adapter when this was made
  ComPointer<Texture> texture_;
  ComPointer<VertexBuffer> vertices_;
  D3DMATRIX world_ = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
};

class Direct3D final : public ComObject<IDirect3D9> {
 public:
  HRESULT GetAdapterDisplayMode(UINT, D3DDISPLAYMODE* mode) override {
    if (Fails("IDirect3D9::GetAdapterDisplayMode")) return E_FAIL;
    *mode = {static_cast<UINT>(GetSystemMetrics(SM_CXSCREEN)),
             static_cast<UINT>(GetSystemMetrics(SM_CYSCREEN)), 60, D3DFMT_X8R8G8B8};
    return S_OK;
  }
  HRESULT GetDeviceCaps(UINT, D3DDEVTYPE type, D3DCAPS9* capabilities) override {
    if (Fails("IDirect3D9::GetDeviceCaps")) return E_FAIL;
    std::lock_guard guard(TheAdapter().lock);
    // Only the HAL type depends on the hardware here; for other types the call succeeds even at
    // level -1.
    if (type == D3DDEVTYPE_HAL && TheAdapter().hardware < 1) return D3DERR_NOTAVAILABLE;
    capabilities->DevCaps = TheAdapter().hardware == 2 ? D3DDEVCAPS_HWTRANSFORMANDLIGHT : 0;
    return S_OK;
  }
  HRESULT CreateDevice(UINT, D3DDEVTYPE type, HWND window, DWORD flags,
                       D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) override {
    if (Fails("IDirect3D9::CreateDevice")) return E_FAIL;
    if (!IsWindow(window)) return D3DERR_INVALIDCALL;
    // A side of 0 becomes 1, so the back buffer has at least one pixel. The caller's parameters
    // are not changed.
    const UINT width = std::max(parameters->BackBufferWidth, 1u);
    const UINT height = std::max(parameters->BackBufferHeight, 1u);
    if (width > kMaxSide || height > kMaxSide) return D3DERR_INVALIDCALL;
    Adapter& adapter = TheAdapter();
    // Held until the device has taken over the count of losses, so that SimSurface_Lose cannot
    // come between the check and the making.
    std::lock_guard guard(adapter.lock);
    if (SteadyClock::now() < adapter.lost_until) return D3DERR_DEVICELOST;
    if (adapter.hardware < (type == D3DDEVTYPE_HAL ? 1 : 0)) return D3DERR_NOTAVAILABLE;
    if (flags & D3DCREATE_HARDWARE_VERTEXPROCESSING && adapter.hardware < 2) {
      return D3DERR_INVALIDCALL;
    }
    ++adapter.devices;
    auto* const made =
        new Device(static_cast<int>(width), static_cast<int>(height), *parameters, adapter.losses);
    // This is the caller's reference; the device goes away when it and any others are released.
    made->AddRef();
    *device = made;
    return S_OK;
  }
};

}  // namespace

IDirect3D9* Direct3DCreate9(UINT version) {
  if (Fails("Direct3DCreate9") || version != D3D_SDK_VERSION) return nullptr;
  auto* const direct3d = new Direct3D;
  direct3d->AddRef();
  return direct3d;
}

BOOL EnumDisplaySettingsW(const WCHAR*, DWORD number, DEVMODEW* mode) {
  // Only the current mode can be asked for, so a loop over mode numbers from 0 ends at once.
  if (Fails("EnumDisplaySettingsW") || number != ENUM_CURRENT_SETTINGS) return 0;
  std::lock_guard guard(TheAdapter().lock);
  // A negative frequency stands for a failing call, while 0 is handed on as a value.
  if (TheAdapter().frequency < 0) return 0;
  mode->dmDisplayFrequency = static_cast<DWORD>(TheAdapter().frequency);
  return 1;
}

BOOL SetWindowPos(HWND window, HWND, int x, int y, int width, int height, UINT) {
  // The handle is the window's number in the shape of a pointer. Order and flags are not looked
  // at, so place and size are both passed on in each call.
  return SimWindow_Place(static_cast<int>(reinterpret_cast<intptr_t>(window)), x, y, width,
                         height) == 0;
}

// Windows keep what was drawn into them, so there is nothing to draw again.
BOOL RedrawWindow(HWND window, const RECT*, HGDIOBJ, UINT) { return !window || IsWindow(window); }

}  // namespace OrvanRTC

using OrvanRTC::DesktopMachine;
using OrvanRTC::TheAdapter;

// Returns the number of drawings when the wait ends, even if it is still below what was asked for,
// so the caller must compare. An unknown or vanished window and a negative time give -1.
int SimSurface_Await(int window, int pictures, int timeout_ms) {
  DesktopMachine& desktop = DesktopMachine::Get();
  std::unique_lock guard(desktop.lock);
  const OrvanRTC::Window* found = desktop.Find(window);
  if (!found || timeout_ms < 0) return -1;
  desktop.drawn.wait_for(guard, std::chrono::milliseconds(timeout_ms), [&] {
    // Looked up anew at each check, because the wait gives up the lock and the window may be gone
    // by then.
    found = desktop.Find(window);
    return !found || found->drawings >= pictures;
  });
  return found ? found->drawings : -1;
}

// With 0 the devices that exist are lost all the same, but new ones can be made at once. A later
// call replaces the time still running, even with a shorter one.
int SimSurface_Lose(int ms) {
  if (ms < 0) return -1;
  std::lock_guard guard(TheAdapter().lock);
  ++TheAdapter().losses;
  TheAdapter().lost_until = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
  return 0;
}

// Counts for later calls of GetDeviceCaps and CreateDevice; devices that exist keep working.
int SimSurface_SetHardware(int level) {
  if (level < -1 || level > 2) return -1;
  std::lock_guard guard(TheAdapter().lock);
  TheAdapter().hardware = level;
  return 0;
}

int SimSurface_SetFrequency(int hertz) {
  if (hertz < -1) return -1;
  std::lock_guard guard(TheAdapter().lock);
  TheAdapter().frequency = hertz;
  return 0;
}

// Does without the adapter's lock, which does not cover the faults.
int SimSurface_Fail(const char* call, int times) { return TheAdapter().faults.Set(call, times); }

int SimSurface_Reset(void) {
  std::lock_guard guard(TheAdapter().lock);
  // The count of losses is not set back below. That does no harm, since no device is left to
  // compare with it and a new one takes the present value.
  if (TheAdapter().devices > 0) return -1;
  TheAdapter().hardware = 2;
  TheAdapter().frequency = 60;
  TheAdapter().lost_until = {};
  TheAdapter().faults.Clear();
  return 0;
}
