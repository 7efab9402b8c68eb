#pragma once

#include "kr/vector.h"
#include "tessellation/boundary/ShellFaceTesselation.h"

namespace krTess {

// A sample of the quad tree or one of the boundary.
struct LinePoint {
  LinePoint() = default;
  LinePoint(const SurfaceSample* of) : sample(of) {}
  LinePoint(const BoundaryUVPoint* of) : boundarySample(of) {}

  const krLinear::Point2& uv() const { return sample ? sample->uv : boundarySample->uv(); }
  int getIndex() const { return sample ? sample->index : boundarySample->getIndex(); }

  const SurfaceSample* sample = nullptr;
  const BoundaryUVPoint* boundarySample = nullptr;
};

struct ImprintedLine {
  LinePoint start, end;
};

// Turns the grid of a classified quad tree, as far as it lies in the face, into lines that the
// triangulation is to keep: so triangles stay within the leaves, for which the tolerances hold.
// Lines that meet the boundary end at a sample nearby, or at a new one that the neighbouring face
// gets as well. Tree and face are borrowed, and the lines point into both.
class tessImprintQuads {
 public:
  void init(SurfaceQuad* root, ShellFaceTesselation* face);  // the root may be null
  int compute(int faceIndex);                                // returns its argument
  const kr::vector<ImprintedLine>& getLines() const { return m_lines; }

 private:
  SurfaceQuad* m_root = nullptr;
  ShellFaceTesselation* m_face = nullptr;
  kr::vector<ImprintedLine> m_lines;
};

}  // namespace krTess
