#pragma once

struct xcb_connection_t;

namespace QVR::Devices {

// An OpenGL 4.5 context through EGL. With a window that lies on a display, its default framebuffer
// is that window; otherwise it has none. The window may go away first.
class GlContext {
 public:
  explicit GlContext(void* window);
  ~GlContext();  // with all that is in it; it must not be current
  GlContext(const GlContext&) = delete;
  void operator=(const GlContext&) = delete;

  bool IsOpen() const { return mContext; }
  bool MakeCurrent();  // false while it is current on another thread
  void Release();

  bool HasWindow() const;  // asks the display, since either may be gone
  // Copies a texture, top row first, to the window and shows it. The context is current.
  // It leaves the window bound and the scissor off.
  void Present(unsigned texture, int width, int height);

 private:
  void OpenOnWindow(const char* displayName);
  bool WindowExists() const;

  xcb_connection_t* mConnection = nullptr;
  unsigned long mWindow = 0;
  void *mDisplay = nullptr, *mSurface = nullptr, *mContext = nullptr;
  int mShownWidth = 0, mShownHeight = 0;
};

}  // namespace QVR::Devices
