#pragma once

#include "support/application/RenderSWAALevel.h"

namespace krViewing {

enum DensityUnit : int { kPerInch, kPerCentimetre };

// The user's choices for a snapshot.
class SnapperSettings {
 public:
  void setDensity(DensityUnit unit, int pixels) { m_densityUnit = unit, m_density = pixels; }
  void getDensity(DensityUnit& unit, int& pixels) const {
    unit = m_densityUnit, pixels = m_density;
  }
  void setDrawSelectionHighlighting(bool on) { m_drawSelection = on; }
  bool getDrawSelectionHighlighting() const { return m_drawSelection; }
  // Whether saving exchanges red and blue, which the device delivers the other way round.
  void setSwizzle(bool on) { m_swizzle = on; }
  bool getSwizzle() const { return m_swizzle; }
  // The picture then holds light, as float TIFF and Radiance files always do: a grey of 128 is
  // saved as 55. For colours as they were chosen see PhotographicTonemapData.
  void setDisableToneMapping(bool on) { m_disableToneMapping = on; }
  bool getDisableToneMapping() const { return m_disableToneMapping; }
  void setSoftAntiAlias(krSupport::RenderSWAALevel level) { m_antiAliasing = level; }
  krSupport::RenderSWAALevel getSoftAntiAlias() const { return m_antiAliasing; }
  // Black at first, whatever the window shows. Tone mapping changes it, too: at first white is
  // saved as 233. With an alpha of 0 the picture is cut out: it looks as if it had been drawn there
  // when it is laid over a page of this colour, and nearly so on others. Black then stands for
  // white; for a black page give 0.004.
  void setBackgroundColor(double r, double g, double b, double a) {
    m_red = r, m_green = g, m_blue = b, m_alpha = a;
  }
  void getBackgroundColor(double* r, double* g, double* b, double* a) const {
    *r = m_red, *g = m_green, *b = m_blue, *a = m_alpha;
  }

 private:
  DensityUnit m_densityUnit = kPerInch;
  int m_density = 72;
  bool m_drawSelection = true;
  bool m_swizzle = true;
  bool m_disableToneMapping = false;
  krSupport::RenderSWAALevel m_antiAliasing = krSupport::kLowestSWAALevel;
  double m_red = 0, m_green = 0, m_blue = 0, m_alpha = 1;
};

}  // namespace krViewing
