/*
 * Keeps one window showing the newest pictures of its streams, with an optional bitmap over them.
 * Channels set a shared event for each new picture; the update thread wakes on it, waits for the
 * display's next tick, checks the device and the window's size, draws into the back buffer and
 * copies that to the window with GDI. Other threads change settings through atomics or under the
 * lock, then mark the drawing outdated and set the event. A lost device or a new size means a
 * newly built device, so the bitmap's pixels are also kept outside it.
 */
#include "modules/video_render/win/direct3d9_renderer.h"

#include <algorithm>
#include <cstring>

#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kUsualFrequency = 60;  // Hz
constexpr int64_t kRedrawMs = 240;       // for what others have drawn into the window
constexpr int64_t kLookMs = 120;         // for a new size, where no picture comes
// A window that changes its size is empty until it is drawn, and will probably change again.
constexpr int64_t kResizingMs = 300;
constexpr uint32_t kResizingWaitMs = 2;
constexpr uint32_t kOpaqueBlack = 0xFF000000;
constexpr DWORD kVertexFormat = D3DFVF_XYZ | D3DFVF_DIFFUSE | D3DFVF_TEX1;
constexpr DWORD kClipChildrenAndSiblings = 0x18;

// Whole milliseconds, rounded down: 60 Hz gives 1000 / 60 = 16 and 144 Hz gives 6. Above 1000 Hz
// the division gives 0, which is raised to 1.
int64_t DisplayTickMs() {
  DEVMODEW mode = {};
  const bool is_known =
      EnumDisplaySettingsW(nullptr, ENUM_CURRENT_SETTINGS, &mode) && mode.dmDisplayFrequency > 0;
  return std::max(
      1, 1000 / (is_known ? static_cast<int32_t>(mode.dmDisplayFrequency) : kUsualFrequency));
}

}  // namespace

VideoRenderDirect3D9::VideoRenderDirect3D9(HWND window, bool full_screen)
    : window_(window),
      full_screen_(full_screen),
      screen_update_event_(EventWrapper::Create()),
      drawing_size_(std::make_shared<std::atomic<RenderSize>>()) {
  if (full_screen_) GetWindowRect(window_, &window_rect_);
}

VideoRenderDirect3D9::~VideoRenderDirect3D9() {
  // No lock is needed: the thread holds a share of this object too, so the destructor runs when no
  // owner is left.
  CloseDevice();  // the thread may have ended in the middle of its work
  if (!full_screen_) return;
  SetWindowPos(window_, HWND_NOTOPMOST, window_rect_.left, window_rect_.top,
               window_rect_.right - window_rect_.left, window_rect_.bottom - window_rect_.top,
               SWP_FRAMECHANGED);
  // For RedrawWindow a null window is the desktop, so what lay under the full screen is painted
  // again too.
  for (const HWND redrawn : {window_, HWND{nullptr}}) {
    RedrawWindow(redrawn, nullptr, nullptr, RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
  }
}

int32_t VideoRenderDirect3D9::Init() {
  trace_.DebugInfo("VideoRenderDirect3D9::Init");
  // Both are set before the thread starts: it would end at its first pass if runs_ were still
  // false, and it reads tick_ms_ without a lock.
  runs_ = true;
  tick_ms_ = DisplayTickMs();
  screen_update_thread_ = ThreadWrapper::Create(
      [](void* renderer) {
        return static_cast<VideoRenderDirect3D9*>(renderer)->ScreenUpdateProcess();
      },
      std::shared_ptr<void>(shared_from_this()), kRealtimePriority, "");
  uint32_t thread_id = 0;
  if (!screen_update_thread_ || !screen_update_thread_->Start(thread_id)) {
    trace_.Error("Thread not created");
    screen_update_thread_.reset();
    return -1;
  }
  std::lock_guard<std::mutex> guard(lock_);
  // If this fails, the result is -1 but the thread goes on and tries to build the device at its
  // next passes.
  return device_ ? 0 : InitDevice();  // the thread may have been faster
}

void VideoRenderDirect3D9::Stop() {
  // Cleared before the event is set, so that the woken thread sees it, closes the device and ends.
  runs_ = false;
  screen_update_event_->Set();
  if (screen_update_thread_) screen_update_thread_->Stop();
  screen_update_thread_.reset();
}

void VideoRenderDirect3D9::SetRotation(int32_t degrees) {
  rotation_ = degrees;
  DrawAnew();
}

void VideoRenderDirect3D9::SetOverflowMode(int32_t mode) {
  overflow_mode_ = mode;
  DrawAnew();
}

void VideoRenderDirect3D9::DrawAnew() {
  // The flag comes before the event; the other way round the thread could wake, find nothing to do
  // and wait again.
  is_outdated_ = true;
  screen_update_event_->Set();
}

RenderSize VideoRenderDirect3D9::ClientSize() const {
  RECT client;
  if (!GetClientRect(window_, &client)) return {-1, -1};
  return {client.right - client.left, client.bottom - client.top};
}

// Leaves either a complete device or none: each failure goes through CloseDevice, and the thread
// takes a null device_ as the sign to try again.
int32_t VideoRenderDirect3D9::InitDevice() {
  const auto fail = [&](const char* reason) {
    trace_.Error("%s", reason);
    CloseDevice();
    return -1;
  };
  RenderSize size = ClientSize();
  if (size.width < 0) return fail("VideoRenderDirect3D9::InitDevice Could not get window size");
  if (full_screen_) size = {GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)};
  *drawing_size_ = size;
  if (!CreateDevice(size)) return fail("VideoRenderDirect3D9::InitDevice failed in InitializeD3D");

  bool is_set = true;
  const auto set_state = [&](D3DRENDERSTATETYPE state, DWORD value) {
    // After the first failure the remaining states are skipped, and one check below covers them
    // all.
    is_set = is_set && SUCCEEDED(device_->SetRenderState(state, value));
  };
  // Mirrored pictures have their edges swapped, which reverses the winding of the triangles; with
  // culling they would vanish.
  set_state(D3DRS_CULLMODE, D3DCULL_NONE);
  // The vertices carry a colour but no normals, so lighting would darken the pictures.
  set_state(D3DRS_LIGHTING, 0);
  set_state(D3DRS_ALPHABLENDENABLE, 1);
  set_state(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA);
  set_state(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
  for (const auto filter : {D3DSAMP_MINFILTER, D3DSAMP_MAGFILTER, D3DSAMP_MIPFILTER}) {
    is_set = is_set && SUCCEEDED(device_->SetSamplerState(0, filter, D3DTEXF_LINEAR));
  }
  if (!is_set) return fail("VideoRenderDirect3D9::InitDevice failed in InitializeD3D");
  if (FAILED(device_->CreateVertexBuffer(sizeof(PictureQuad), 0, kVertexFormat, D3DPOOL_DEFAULT,
                                         vertices_.Receive(), nullptr))) {
    return fail("Failed to create the vertex buffer.");
  }
  void* place = nullptr;
  if (FAILED(vertices_->Lock(0, sizeof(PictureQuad), &place, 0))) {
    return fail("Failed to lock the vertex buffer.");
  }
  const PictureQuad whole_target = QuadOf({});
  std::memcpy(place, &whole_target, sizeof(whole_target));
  vertices_->Unlock();
  // Channels let go of their textures with the old device; here each one moves its picture to the
  // new device.
  for (const auto& [id, channel] : channels_) channel->SetDevice(device_.get());
  FillBitmapTexture();
  // The new back buffer holds no picture yet, so the next pass must draw even if no stream has
  // sent anything.
  is_outdated_ = true;
  return 0;
}

bool VideoRenderDirect3D9::CreateDevice(const RenderSize& size) {
  if (IDirect3D9* const created = Direct3DCreate9(D3D_SDK_VERSION)) {
    *direct3d_.Receive() = created;
  } else {
    return false;
  }
  D3DCAPS9 capabilities = {};
  const bool has_hardware =
      SUCCEEDED(direct3d_->GetDeviceCaps(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, &capabilities)) &&
      (capabilities.DevCaps & D3DDEVCAPS_HWTRANSFORMANDLIGHT);
  const DWORD flags =
      (has_hardware ? D3DCREATE_HARDWARE_VERTEXPROCESSING : D3DCREATE_SOFTWARE_VERTEXPROCESSING) |
      D3DCREATE_MULTITHREADED | D3DCREATE_FPU_PRESERVE;
  D3DDISPLAYMODE mode;
  if (FAILED(direct3d_->GetAdapterDisplayMode(D3DADAPTER_DEFAULT, &mode))) return false;
  // The device is a windowed one even for the full screen. The back buffer must be lockable
  // because CopyToWindow reads it directly; Present is not used.
  D3DPRESENT_PARAMETERS parameters = {static_cast<UINT>(size.width),
                                      static_cast<UINT>(size.height),
                                      mode.Format,
                                      D3DSWAPEFFECT_DISCARD,
                                      window_,
                                      true,
                                      D3DPRESENTFLAG_LOCKABLE_BACKBUFFER,
                                      full_screen_ ? D3DPRESENT_INTERVAL_IMMEDIATE : 0};
  // The reference device draws in software and is slow, so it is tried only when the hardware
  // device can't be made.
  for (const auto type : {D3DDEVTYPE_HAL, D3DDEVTYPE_REF}) {
    if (SUCCEEDED(direct3d_->CreateDevice(D3DADAPTER_DEFAULT, type, window_, flags, &parameters,
                                          device_.Receive()))) {
      return true;
    }
  }
  return false;
}

// Lets go of all that was made from the device before the device itself, and of Direct3D last. The
// bitmap's pixels stay, for FillBitmapTexture to use with the next device.
void VideoRenderDirect3D9::CloseDevice() {
  trace_.DebugInfo("VideoRenderDirect3D9::CloseDevice");
  for (const auto& [id, channel] : channels_) channel->SetDevice(nullptr);
  bitmap_.texture.Release();
  vertices_.Release();
  device_.Release();
  direct3d_.Release();
}

// Builds everything anew instead of calling the device's own Reset, so there is one path for a
// first start, a new size and a lost device.
int32_t VideoRenderDirect3D9::ResetDevice() {
  trace_.DebugInfo("VideoRenderDirect3D9::ResetDevice");
  CloseDevice();
  if (InitDevice() == 0) return 0;
  trace_.Error("VideoRenderDirect3D9::ResetDevice failed to InitDevice");
  return -1;
}

// One pass of the thread: true asks for another, false ends it.
bool VideoRenderDirect3D9::ScreenUpdateProcess() {
  screen_update_event_->Wait(static_cast<uint32_t>(WaitMs()));
  // With a tick of 16, a picture shown at 1000 and a wake-up at 1005, 11 ms are left to sleep. The
  // sleep comes before the lock, so callers aren't held up by it, and it is cut to one tick should
  // the clock have gone back.
  const int64_t early_ms = shown_ms_ + tick_ms_ - TickTime::NowMs();
  if (early_ms > 0 && runs_ && !IsResizing()) {
    SleepMs(static_cast<uint32_t>(std::min(early_ms, tick_ms_)));
  }
  std::lock_guard<std::mutex> guard(lock_);
  // Asked again under the lock, since Stop may have come during the wait or the sleep.
  if (!runs_) {
    CloseDevice();
    return false;
  }
  // Stays false on each early return below, which makes WaitMs try again after one tick instead of
  // waiting longer.
  is_usable_ = false;
  if (!device_) {
    trace_.Error("d3dDevice not created.");
    if (ResetDevice() != 0) return true;
  }
  HRESULT state = device_->TestCooperativeLevel();
  // A full-screen drawing has the size of the screen, not of the client area, so it isn't
  // compared. A failed size query gives -1 and counts as a change; InitDevice then fails and
  // closes the device.
  if (state == S_OK && !full_screen_ && ClientSize() != drawing_size_->load()) {
    // Set before the reset, so that the short waits of a resize begin even if the reset fails.
    resized_ms_ = TickTime::NowMs();
    if (ResetDevice() != 0) return true;
    state = device_->TestCooperativeLevel();
  }
  if (state == S_OK) {
    is_usable_ = true;
    if (HasNews()) {
      // HasNews has cleared the flag and drawn channels no longer count as new, so a failure must
      // set it again or it would not be retried.
      if (!RenderAllChannels()) is_outdated_ = true;
    } else if (TickTime::NowMs() - shown_ms_ >= kRedrawMs) {
      CopyToWindow();
    }
  } else if (state == D3DERR_DEVICENOTRESET) {
    ResetDevice();
  }
  return true;
}

bool VideoRenderDirect3D9::IsResizing() const {
  return TickTime::NowMs() - resized_ms_ < kResizingMs;
}

// At most; what is new ends it.
int64_t VideoRenderDirect3D9::WaitMs() const {
  if (IsResizing()) return kResizingWaitMs;
  if (is_outdated_ || !is_usable_) return tick_ms_;
  // With the last copy at 1000, a wait begun at 1050 has 190 ms left and is cut to 120; at 1200 it
  // is 40; at 1300 the result is negative and becomes 1.
  return std::clamp<int64_t>(shown_ms_ + kRedrawMs - TickTime::NowMs(), 1, kLookMs);
}

bool VideoRenderDirect3D9::HasNews() {
  // When the last stream has ended, its last picture stays in the window.
  const bool has_content = !channels_.empty() || bitmap_.texture;
  // The exchange stands first so that the flag is cleared even without content; otherwise WaitMs
  // would keep the thread awake at every tick. It is cleared before drawing, so a request that
  // comes meanwhile sets it again and isn't lost.
  return (is_outdated_.exchange(false) && has_content) ||
         std::ranges::any_of(channels_,
                             [](const auto& entry) { return entry.second->HasNewPicture(); });
}

bool VideoRenderDirect3D9::RenderAllChannels() {
  bool is_complete = SUCCEEDED(
      device_->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kOpaqueBlack, 1.0f, 0));
  if (SUCCEEDED(device_->BeginScene())) {
    device_->SetStreamSource(0, vertices_.get(), 0, sizeof(PictureVertex));
    device_->SetFVF(kVertexFormat);
    const RenderSize client = ClientSize();
    // Read once, so that the matrix and the placement agree even if SetRotation comes during the
    // drawing.
    const int32_t rotation = rotation_;
    const D3DMATRIX identity = RotationMatrix(0);
    const D3DMATRIX turn = RotationMatrix(rotation);
    // From the back to the front: z-orders 0, 1 and 2 are drawn as 2, 1, 0. Of two equal ones the
    // stream added first is drawn later and lies on top.
    for (auto entry = z_order_.rbegin(); entry != z_order_.rend(); ++entry) {
      const std::shared_ptr<D3D9Channel>& channel = channels_.at(entry->second);
      // With &= the call is made even after a failure, so one bad stream doesn't keep the others
      // from being drawn. The channel's lock is taken inside the renderer's, and no code may take
      // them the other way round.
      is_complete &= channel->DrawPicture(
          [&](IDirect3DTexture9* texture, const RenderSize& size, const PictureEdges& edges) {
            device_->SetTransform(D3DTS_WORLD, &identity);
            device_->MultiplyTransform(D3DTS_WORLD, &turn);
            if (!Draw(texture, CentrePicture(size, client, edges, rotation, overflow_mode_))) {
              return false;
            }
            trace_.Stream("Frame has been rendered to the screen.");
            return true;
          });
    }
    // Last, because its transparent pixels are blended with the streams that are already there.
    if (bitmap_.texture) is_complete &= Draw(bitmap_.texture.get(), bitmap_.edges);
    // The device holds a reference to the texture that is set; this lets it go, so the owner's
    // release can free it.
    device_->SetTexture(0, nullptr);
    device_->EndScene();
  } else {
    is_complete = false;
  }
  // The copy comes first in the condition, so that even an incomplete drawing is shown.
  return CopyToWindow() && is_complete;
}

bool VideoRenderDirect3D9::Draw(IDirect3DTexture9* texture, const PictureEdges& edges) {
  void* place = nullptr;
  // One buffer serves all pictures in turn. Locking without flags waits until an earlier draw no
  // longer needs it, so overwriting it doesn't disturb that draw.
  if (FAILED(vertices_->Lock(0, sizeof(PictureQuad), &place, 0))) return false;
  const PictureQuad quad = QuadOf(edges);
  std::memcpy(place, &quad, sizeof(quad));
  vertices_->Unlock();
  return SUCCEEDED(device_->SetTexture(0, texture)) &&
         SUCCEEDED(device_->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2));
}

// What fails shows nothing new this time.
bool VideoRenderDirect3D9::CopyToWindow() {
  // Noted even if the copy fails, so that failures are paced like successes and don't make the
  // thread spin.
  shown_ms_ = TickTime::NowMs();
  ComPointer<IDirect3DSurface9> drawing;
  D3DSURFACE_DESC description;
  D3DLOCKED_RECT locked;
  if (FAILED(device_->GetBackBuffer(0, 0, 0, drawing.Receive())) ||
      FAILED(drawing->GetDesc(&description)) ||
      FAILED(drawing->LockRect(&locked, nullptr, D3DLOCK_READONLY))) {
    return false;
  }
  const DWORD width = description.Width;
  const DWORD height = description.Height;
  BITMAPINFO info = {};
  info.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
  // Rows may be padded, so the row length in pixels comes from the pitch: 4096 bytes give 1024
  // pixels, of which a drawing 1000 wide shows the first 1000.
  info.bmiHeader.biWidth = locked.Pitch / 4;
  info.bmiHeader.biHeight = -static_cast<LONG>(height);  // the top row comes first
  info.bmiHeader.biPlanes = 1;
  info.bmiHeader.biBitCount = 32;
  info.bmiHeader.biCompression = BI_RGB;
  const HDC context = GetDCEx(window_, nullptr, kClipChildrenAndSiblings);
  const bool is_shown = context && SetDIBitsToDevice(context, 0, 0, width, height, 0, 0, 0, height,
                                                     locked.pBits, &info, DIB_RGB_COLORS) != 0;
  if (context) ReleaseDC(window_, context);
  // Only after the copy, since GDI reads straight from the locked memory.
  drawing->UnlockRect();
  return is_shown;
}

std::shared_ptr<D3D9Channel> VideoRenderDirect3D9::AddChannel(uint32_t stream_id, int32_t z_order,
                                                              const PictureEdges& edges) {
  // Replaces a stream of the same id. It stands before the guard because RemoveChannel takes the
  // same lock, which isn't recursive.
  RemoveChannel(stream_id);
  const auto channel =
      std::make_shared<D3D9Channel>(drawing_size_, screen_update_event_, z_order, edges);
  std::lock_guard<std::mutex> guard(lock_);
  channel->SetDevice(device_.get());
  // Both maps change under one lock: RenderAllChannels looks up each id of z_order_ with at(),
  // which throws if the channel is missing.
  channels_[stream_id] = channel;
  z_order_.emplace(z_order, stream_id);
  DrawAnew();
  return channel;
}

int32_t VideoRenderDirect3D9::RemoveChannel(uint32_t stream_id) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto found = channels_.find(stream_id);
  if (found == channels_.end()) return -1;
  // A caller may still hold the channel, so it must let go of the device here; later pictures then
  // only wait in it.
  found->second->SetDevice(nullptr);
  channels_.erase(found);
  std::erase_if(z_order_, [&](const auto& entry) { return entry.second == stream_id; });
  DrawAnew();
  return 0;
}

// The shared pointer keeps the channel alive after the lock is released, even if the stream is
// removed meanwhile.
std::shared_ptr<D3D9Channel> VideoRenderDirect3D9::FindChannel(uint32_t stream_id) const {
  std::lock_guard<std::mutex> guard(lock_);
  const auto found = channels_.find(stream_id);
  if (found != channels_.end()) return found->second;
  trace_.Error("Direct3D render failed to find channel");
  return nullptr;
}

int32_t VideoRenderDirect3D9::GetChannelSettings(uint32_t stream_id, int32_t* z_order,
                                                 PictureEdges* edges) const {
  const std::shared_ptr<D3D9Channel> channel = FindChannel(stream_id);
  if (!channel) return -1;
  *z_order = channel->Settings(edges);
  return 0;
}

int32_t VideoRenderDirect3D9::ConfigureRenderer(uint32_t stream_id, int32_t z_order,
                                                const PictureEdges& edges) {
  const std::shared_ptr<D3D9Channel> channel = FindChannel(stream_id);
  if (!channel) return -1;
  channel->Configure(z_order, edges);
  DrawAnew();
  return 0;
}

int32_t VideoRenderDirect3D9::SetBitmap(HBITMAP bitmap, const uint32_t* colour_key,
                                        const PictureEdges& edges) {
  const auto fail = [&](const char* reason) {
    trace_.Error("%s", reason);
    return -1;
  };
  if (!bitmap) {
    std::lock_guard<std::mutex> guard(lock_);
    bitmap_ = {};
    DrawAnew();
    trace_.DebugInfo("Remove bitmap.");
    return 0;
  }
  // Unlike a stream's edges, these can't mirror: left 0.75 with right 0.25 is refused, and so is
  // an empty span.
  const auto lies_inside = [](float low, float high) {
    return low >= 0 && low < high && high <= 1;
  };
  if (!lies_inside(edges.left, edges.right) || !lies_inside(edges.top, edges.bottom)) {
    return fail("Direct3D SetBitmap invalid parameter");
  }
  BITMAP description = {};
  if (GetObjectW(bitmap, sizeof(description), &description) == 0) {
    return fail("Direct3D failed to GetDIBits in SetBitmap");
  }
  const int32_t depth = description.bmBitsPixel;
  if (depth != 24 && depth != 32) {
    return fail("Direct3D failed to SetBitmap invalid bit depth");
  }
  const int32_t width = description.bmWidth;
  const int32_t height = std::abs(description.bmHeight);
  // GDI pads rows to 4 bytes: 5 pixels of 24 bits take 15 bytes, and (15 + 3) & ~3 makes 16.
  const size_t row_bytes =
      (static_cast<size_t>(width) * static_cast<size_t>(depth / 8) + 3) & ~size_t{3};
  std::vector<uint8_t> rows(row_bytes * static_cast<size_t>(height));  // from the bottom
  BITMAPINFO info = {};
  info.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
  info.bmiHeader.biWidth = width;
  info.bmiHeader.biHeight = height;
  info.bmiHeader.biPlanes = 1;
  info.bmiHeader.biBitCount = static_cast<WORD>(depth);
  info.bmiHeader.biCompression = BI_RGB;
  const HDC context = GetDC(nullptr);
  const int copied = context ? GetDIBits(context, bitmap, 0, static_cast<UINT>(height), rows.data(),
                                         &info, DIB_RGB_COLORS)
                             : 0;
  if (context) ReleaseDC(nullptr, context);
  if (copied != height) return fail("Direct3D failed to GetDIBits in SetBitmap");

  Bitmap made = {{width, height}, {}, edges, {}};
  made.pixels.reserve(static_cast<size_t>(width) * static_cast<size_t>(height));
  // The rows came from the bottom up, so the last one is the picture's top row and goes first.
  for (int32_t y = height - 1; y >= 0; --y) {
    const uint8_t* pixel = rows.data() + static_cast<size_t>(y) * row_bytes;
    for (int32_t x = 0; x < width; ++x, pixel += depth / 8) {
      // The bytes are blue, green, red, which gives 0xRRGGBB. The colour key is compared in that
      // order without its top byte, and where a key is given, it replaces the bitmap's own alpha.
      const uint32_t colour = static_cast<uint32_t>(pixel[0] | pixel[1] << 8 | pixel[2] << 16);
      const uint32_t own_alpha = depth == 32 ? uint32_t{pixel[3]} << 24 : 0xFF000000;
      const uint32_t alpha = !colour_key                          ? own_alpha
                             : colour == (*colour_key & 0xFFFFFF) ? 0
                                                                  : 0xFF000000;
      made.pixels.push_back(colour | alpha);
    }
  }
  // Reading and converting are done by now, so the thread is held up only for the exchange.
  std::lock_guard<std::mutex> guard(lock_);
  bitmap_ = std::move(made);
  DrawAnew();
  // Without a device the pixels just wait; InitDevice makes the texture later.
  return device_ ? FillBitmapTexture() : 0;
}

int32_t VideoRenderDirect3D9::FillBitmapTexture() {
  if (bitmap_.pixels.empty()) return 0;
  bitmap_.texture = MakeTexture(device_.get(), bitmap_.size, bitmap_.pixels.data());
  if (bitmap_.texture) return 0;
  trace_.Error("Texture for rendering not initialized.");
  return -1;
}

}  // namespace OrvanRTC
