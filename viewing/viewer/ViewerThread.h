#pragma once

#include "support/objects/Thread.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {

// Runs a viewer's frame loop.
class ViewerThread : public krSupport::Thread {
 public:
  explicit ViewerThread(Viewer& viewer) : Thread("Viewer Draw Thread"), m_viewer(viewer) {}

  bool getResult() const { return m_result; }  // after `join`

 protected:
  void run() override { m_result = m_viewer.run(); }

 private:
  Viewer& m_viewer;
  bool m_result = false;
};

}  // namespace krViewing
