#pragma once

#include <cstdint>

#include "viewing/display/Display.h"

namespace krViewing {

struct RenderResult {
  std::uint64_t value = 0;
};

// The base for a host's own off-screen display: a resolution and the name of an output file, with
// no window, device or frame loop. To have pictures drawn, use a Viewer and its Snapper.
class Renderer : public Display {
 public:
  Renderer() : Display(true) {}

  void setOutputFileSpec(const IString& spec) { m_outputFileSpec = spec; }
  const IString& getOutputFileSpec() const { return m_outputFileSpec; }
  void setXRes(int pixels) { m_xResolution = pixels; }
  int getXRes() const { return m_xResolution; }
  void setYRes(int pixels) { m_yResolution = pixels; }
  int getYRes() const { return m_yResolution; }
  const RenderResult& getRenderResult() const { return m_result; }

  void getPositionAndSize(int& x, int& y, int& width, int& height) const override {
    x = y = 0;
    getWindowSize(width, height);
  }
  void getWindowSize(int& width, int& height) const override {
    width = m_xResolution;
    height = m_yResolution;
  }

  bool initialize(krInput::EventDispatcher*) override { return false; }
  void realize() override {}
  bool step() override { return false; }
  void cleanup() override {}
  bool isDone() const override { return false; }
  void reset() override {}
  void printModel(const IString&) const override {}
  void setDefaultImagePath(const IString&) override {}
  void dispatchLoop() {}
  void render() {}

  virtual void disableImageCachePruning() {}
  virtual int enableImageCachePruning() { return -1; }
  using Display::getCamera;
  virtual kr::Reference<Camera> getCamera() const { return nullptr; }

 protected:
  bool renderFrame(double) override { return false; }
  void makeCurrent() override {}

 private:
  IString m_outputFileSpec;
  RenderResult m_result;
  int m_xResolution = 512, m_yResolution = 512;
};

}  // namespace krViewing
