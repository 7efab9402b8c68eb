#pragma once

#include "krInput/Input.h"
#include "viewing/orbitor/bar/NavigationBar.h"
#include "viewing/orbitor/cube/Gyrobox.h"

namespace krViewing {

// Home is one of the host's bookmarks, so the host is asked to go there.
class Gyrobox : public Orbitor::Gyrobox {
 public:
  void GoToHomeView() override {
    krInput::MessageEvent::send("BOOKMARK_HOME", "(True,False,)", true);
  }
};

class LumivistNavigationBar : public Orbitor::NavigationBar {};

}  // namespace krViewing
