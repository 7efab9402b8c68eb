#pragma once

#include "viewing/camera/ViewState.h"

namespace krViewing {

// The view state of a NativeRenderer. It has nothing to pass on, since the renderer reads the
// settings for each frame. A copy begins as a new one does.
class QVRViewState : public ViewState {
 public:
  QVRViewState() = default;
  QVRViewState(const QVRViewState&) : ViewState() {}
  QVRViewState& operator=(const QVRViewState&) = default;

 protected:
  ~QVRViewState() override = default;
};

}  // namespace krViewing
