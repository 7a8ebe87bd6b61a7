// Drawing textured triangles into a buffer of the display adapter. Only 32-bit formats exist.
#ifndef PLATFORM_DIRECT3D9_H_
#define PLATFORM_DIRECT3D9_H_

#include "platform/com.h"
#include "platform/gdi.h"

namespace OrvanRTC {

constexpr UINT D3D_SDK_VERSION = 32;
constexpr UINT D3DADAPTER_DEFAULT = 0;
constexpr HRESULT D3DERR_DEVICELOST = ResultCode(0x88760868);
constexpr HRESULT D3DERR_DEVICENOTRESET = ResultCode(0x88760869);
constexpr HRESULT D3DERR_NOTAVAILABLE = ResultCode(0x8876086A);
constexpr HRESULT D3DERR_INVALIDCALL = ResultCode(0x8876086C);

enum D3DDEVTYPE : int32_t { D3DDEVTYPE_HAL = 1, D3DDEVTYPE_REF = 2 };
enum D3DFORMAT : int32_t { D3DFMT_A8R8G8B8 = 21, D3DFMT_X8R8G8B8 = 22 };
enum D3DPOOL : int32_t { D3DPOOL_DEFAULT = 0, D3DPOOL_MANAGED = 1, D3DPOOL_SYSTEMMEM = 2 };
enum D3DSWAPEFFECT : int32_t { D3DSWAPEFFECT_DISCARD = 1 };
enum D3DRENDERSTATETYPE : int32_t {
  D3DRS_SRCBLEND = 19,
  D3DRS_DESTBLEND = 20,
  D3DRS_CULLMODE = 22,
  D3DRS_ALPHABLENDENABLE = 27,
  D3DRS_LIGHTING = 137,
};
constexpr DWORD D3DCULL_NONE = 1;
constexpr DWORD D3DBLEND_SRCALPHA = 5;
constexpr DWORD D3DBLEND_INVSRCALPHA = 6;
enum D3DSAMPLERSTATETYPE : int32_t {
  D3DSAMP_MAGFILTER = 5,
  D3DSAMP_MINFILTER = 6,
  D3DSAMP_MIPFILTER = 7,
};
constexpr DWORD D3DTEXF_LINEAR = 2;
enum D3DTRANSFORMSTATETYPE : int32_t { D3DTS_WORLD = 256 };
enum D3DPRIMITIVETYPE : int32_t { D3DPT_TRIANGLESTRIP = 5 };

constexpr DWORD D3DFVF_XYZ = 0x002;
constexpr DWORD D3DFVF_DIFFUSE = 0x040;
constexpr DWORD D3DFVF_TEX1 = 0x100;
constexpr DWORD D3DCREATE_FPU_PRESERVE = 0x02;
constexpr DWORD D3DCREATE_MULTITHREADED = 0x04;
constexpr DWORD D3DCREATE_SOFTWARE_VERTEXPROCESSING = 0x20;
constexpr DWORD D3DCREATE_HARDWARE_VERTEXPROCESSING = 0x40;
constexpr DWORD D3DCLEAR_TARGET = 1;
constexpr DWORD D3DCLEAR_ZBUFFER = 2;
constexpr DWORD D3DLOCK_READONLY = 0x10;
constexpr DWORD D3DLOCK_DISCARD = 0x2000;
constexpr DWORD D3DDEVCAPS_HWTRANSFORMANDLIGHT = 0x10000;
constexpr DWORD D3DPRESENTFLAG_LOCKABLE_BACKBUFFER = 1;
constexpr UINT D3DPRESENT_INTERVAL_IMMEDIATE = 0x80000000;

struct D3DPRESENT_PARAMETERS {
  UINT BackBufferWidth;
  UINT BackBufferHeight;
  D3DFORMAT BackBufferFormat;
  D3DSWAPEFFECT SwapEffect;
  HWND hDeviceWindow;
  BOOL Windowed;
  DWORD Flags;
  UINT PresentationInterval;
};
struct D3DDISPLAYMODE {
  UINT Width;
  UINT Height;
  UINT RefreshRate;
  D3DFORMAT Format;
};
struct D3DCAPS9 {
  DWORD DevCaps;
};
struct D3DMATRIX {
  float m[4][4];  // positions are row vectors in front of it
};
struct D3DLOCKED_RECT {
  int32_t Pitch;  // bytes a row
  void* pBits;
};
struct D3DSURFACE_DESC {
  D3DFORMAT Format;
  UINT Width;
  UINT Height;
};

class IDirect3DVertexBuffer9 : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x900);
  virtual HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) = 0;
  virtual HRESULT Unlock() = 0;
};

class IDirect3DSurface9 : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x901);
  virtual HRESULT GetDesc(D3DSURFACE_DESC* description) = 0;
  virtual HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) = 0;
  virtual HRESULT UnlockRect() = 0;
};

class IDirect3DTexture9 : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x902);
  virtual HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) = 0;
  virtual HRESULT UnlockRect(UINT level) = 0;
};

class IDirect3DDevice9 : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x903);
  virtual HRESULT TestCooperativeLevel() = 0;
  virtual HRESULT GetBackBuffer(UINT chain, UINT buffer, int32_t type,
                                IDirect3DSurface9** surface) = 0;
  virtual HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                                D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared) = 0;
  virtual HRESULT CreateVertexBuffer(UINT length, DWORD usage, DWORD format, D3DPOOL pool,
                                     IDirect3DVertexBuffer9** buffer, HANDLE* shared) = 0;
  virtual HRESULT BeginScene() = 0;
  virtual HRESULT EndScene() = 0;
  virtual HRESULT Clear(DWORD count, const RECT* parts, DWORD flags, DWORD colour, float depth,
                        DWORD stencil) = 0;
  virtual HRESULT SetTransform(D3DTRANSFORMSTATETYPE state, const D3DMATRIX* matrix) = 0;
  virtual HRESULT MultiplyTransform(D3DTRANSFORMSTATETYPE state, const D3DMATRIX* matrix) = 0;
  virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
  virtual HRESULT SetTexture(DWORD stage, IDirect3DTexture9* texture) = 0;
  virtual HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE type, DWORD value) = 0;
  virtual HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT first_vertex, UINT count) = 0;
  virtual HRESULT SetFVF(DWORD format) = 0;
  virtual HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset,
                                  UINT stride) = 0;
};

class IDirect3D9 : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x904);
  virtual HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) = 0;
  virtual HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* capabilities) = 0;
  virtual HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND window, DWORD flags,
                               D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) = 0;
};

PLATFORM_API IDirect3D9* Direct3DCreate9(UINT version);  // null for another version

}  // namespace OrvanRTC

#endif  // PLATFORM_DIRECT3D9_H_
