#pragma once

#include "viewing/orbitor/common/ids.h"

namespace Orbitor {

class TrackMenu;

// Does the work of one region of a TrackMenu, which owns it and hands it the input while that
// region is the active one. Positions are viewport pixels with y running up. An override calls the
// base handler first.
class RegionListener {
 public:
  explicit RegionListener(TrackMenu* menu) : m_menu(menu) {}
  virtual ~RegionListener() = default;

  virtual void OnMouseMove(int x, int y) {
    m_mouseX = x;
    m_mouseY = y;
    if (m_mouseDown) m_mouseDrag = true;
  }
  virtual void OnLeftMouseDown(int x, int y) {
    m_mouseX = m_mouseDownX = x;
    m_mouseY = m_mouseDownY = y;
    m_mouseDown = true;
    m_mouseDrag = false;
  }
  // Called only after a press.
  virtual void OnLeftMouseUp(int x, int y) {
    m_mouseX = x;
    m_mouseY = y;
    m_mouseDown = false;
  }
  virtual void OnKeyDown(KeyID) {}
  virtual void OnKeyUp(KeyID) {}
  // Called after the menu has drawn itself.
  virtual void OnDraw() {}
  // The time to take pictures and texts from the renderer, or to give them back.
  virtual void OnTrackMenuActivate(bool /*active*/) {}
  // Such a listener gets no release when a press moves on to another region.
  virtual bool IsWelcomeListener() { return false; }
  // No release and no frame will follow: it ends what it has begun, and begins nothing.
  virtual void Abort() { m_mouseDown = false; }

  bool IsMouseDown() const { return m_mouseDown; }
  // Whether the mouse has been dragged since the last press.
  bool IsMouseDrag() const { return m_mouseDrag; }

 protected:
  TrackMenu* m_menu;
  int m_mouseX = 0, m_mouseY = 0;
  int m_mouseDownX = 0, m_mouseDownY = 0;

 private:
  bool m_mouseDown = false, m_mouseDrag = false;
};

// For a region that does nothing.
class NullRegionListener : public RegionListener {
 public:
  using RegionListener::RegionListener;
};

}  // namespace Orbitor
