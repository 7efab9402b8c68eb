#include "platform/graphics/device/GlContext.h"

// clang-format off
#include <epoxy/gl.h>  // before EGL
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <xcb/xcb.h>
// clang-format on

#include <cstdlib>
#include <span>
#include <utility>

#include "krOS/BrokenPipe.h"
#include "krWindow/Window.h"
#include "krWindow/X11Reply.h"

namespace QVR::Devices {
namespace {

EGLDisplay openDisplay(EGLenum platform, void* native, const EGLAttrib* attributes = nullptr) {
  const EGLDisplay display = eglGetPlatformDisplay(platform, native, attributes);
  return display && eglInitialize(display, nullptr, nullptr) ? display : EGL_NO_DISPLAY;
}

EGLContext makeContext(EGLDisplay display) {
  if (!display || !eglBindAPI(EGL_OPENGL_API)) return EGL_NO_CONTEXT;
  const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION,
                               4,
                               EGL_CONTEXT_MINOR_VERSION,
                               5,
                               EGL_CONTEXT_OPENGL_PROFILE_MASK,
                               EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT,
                               EGL_NONE};
  return eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
}

// The configurations come plainest first; the window takes those of its own depth.
EGLSurface makeSurface(EGLDisplay display, unsigned long window) {
  const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT,
                           EGL_NONE};
  EGLConfig configurations[256];
  EGLint count = 0;
  eglChooseConfig(display, wanted, configurations, std::size(configurations), &count);
  for (const EGLConfig configuration : std::span(configurations, count))
    if (const EGLSurface surface = eglCreateWindowSurface(display, configuration, window, nullptr))
      return surface;
  return EGL_NO_SURFACE;
}

// Mesa's software driver takes up to 36 MB for the triangles of a part of a frame, and frees it
// after that. The C library would give it back to the kernel and get cleared pages for the next
// part, which takes longer than to draw dense meshes. It keeps twice the size of the largest block
// that was freed. Unlike mallopt, this leaves a host's own settings alone.
void keepFreedMemory() {
  constexpr std::size_t kLargest = (32 << 20) - (64 << 10);  // larger ones don't count
  void* volatile block = std::malloc(kLargest);              // untouched, so it takes no memory
  std::free(block);
}

}  // namespace

GlContext::GlContext(void* window) {
  keepFreedMemory();
  const char* displayName = nullptr;
  // This display is never closed. It also keeps the driver loaded, which loses memory each time it
  // is unloaded with the display of a window.
  const EGLDisplay withoutWindows = openDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY);
  if (krWindow::displayOf(window, displayName, mWindow)) {
    OpenOnWindow(displayName);
  } else {
    mDisplay = withoutWindows;
    mContext = makeContext(mDisplay);
  }
}

// A connection of its own, so that drawing and the window's thread never wait for each other.
void GlContext::OpenOnWindow(const char* displayName) {
  int screen = 0;
  mConnection = xcb_connect(displayName, &screen);
  if (!WindowExists()) return;
  const EGLAttrib attributes[] = {EGL_PLATFORM_XCB_SCREEN_EXT, screen, EGL_NONE};
  mDisplay = openDisplay(EGL_PLATFORM_XCB_EXT, mConnection, attributes);
  if (!mDisplay) {  // a driver that knows only Xlib opens the display itself
    xcb_disconnect(std::exchange(mConnection, nullptr));
    mDisplay = openDisplay(EGL_PLATFORM_X11_KHR, EGL_DEFAULT_DISPLAY);
  }
  if (mDisplay) mSurface = makeSurface(mDisplay, mWindow);
  if (mSurface) mContext = makeContext(mDisplay);
}

GlContext::~GlContext() {
  const krOS::BrokenPipeIgnored guard;
  if (mContext) eglDestroyContext(mDisplay, mContext);
  if (mSurface) eglDestroySurface(mDisplay, mSurface);
  if (!mConnection) return;  // other devices share the display
  if (mDisplay) eglTerminate(mDisplay);
  xcb_disconnect(mConnection);
}

// Mesa crashes when asked for a surface on a window that is gone, and loses memory drawing to one.
bool GlContext::WindowExists() const {
  return !mConnection ||
         krWindow::ask(mConnection, xcb_get_geometry, xcb_get_geometry_reply, mWindow);
}

bool GlContext::HasWindow() const { return mSurface && WindowExists(); }

bool GlContext::MakeCurrent() {
  return (HasWindow() && eglMakeCurrent(mDisplay, mSurface, mSurface, mContext)) ||
         eglMakeCurrent(mDisplay, EGL_NO_SURFACE, EGL_NO_SURFACE, mContext);
}

void GlContext::Release() {
  eglMakeCurrent(mDisplay, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

void GlContext::Present(unsigned texture, int width, int height) {
  const krOS::BrokenPipeIgnored guard;
  GLuint source = 0;
  glCreateFramebuffers(1, &source);
  glNamedFramebufferTexture(source, GL_COLOR_ATTACHMENT0, texture, 0);
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);  // only a bound one follows the size of the window
  glDrawBuffer(GL_BACK);
  glDisable(GL_SCISSOR_TEST);
  // A driver may learn of the window's new size only by a swap, and no other frame may follow.
  const bool resized = width != mShownWidth || height != mShownHeight;
  for (int swaps = resized ? 2 : 1; swaps > 0; --swaps) {
    glBlitNamedFramebuffer(source, 0, 0, 0, width, height, 0, height, width, 0, GL_COLOR_BUFFER_BIT,
                           GL_NEAREST);
    // The copy may have found the display gone; a swap then keeps Mesa busy for many seconds.
    if (mConnection && xcb_connection_has_error(mConnection)) break;
    eglSwapBuffers(mDisplay, mSurface);
  }
  glDeleteFramebuffers(1, &source);
  mShownWidth = width, mShownHeight = height;
}

}  // namespace QVR::Devices
