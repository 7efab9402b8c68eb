#pragma once

#include "krGeom/CompactMesh.h"
#include "krNQ/nqCompactSpline.h"
#include "tessellation/ResultRecords.h"
#include "tessellation/Tesselator.h"

namespace krTess {

// Turns a curve, which it copies, into a line strip whose uvs are (parameter, 0).
class TesselateCurve : public Tesselator {
 public:
  TesselateCurve(const krNQ::nqCompactSpline& curve, const TessellationProperties& properties);
  ~TesselateCurve() override;

  // Appends one strip to the mesh. False when tessellation is off or the curve is empty.
  bool compute() override;

  const krNQ::nqCompactSpline& getCurve() const { return m_curve; }
  kr::Reference<krGeom::CompactMesh> getMesh() const { return m_mesh; }
  // The mesh as it is at the first call.
  const CurveData& getCurveData();
  // From now on it is for the caller to delete that data.
  void releaseCurveData() { m_ownsData = false; }

 private:
  bool sample(kr::vector<krLinear::Point>& points, kr::vector<double>& parameters) const;

  krNQ::nqCompactSpline m_curve;
  CurveData* m_data = nullptr;
  bool m_ownsData = true;
  kr::Reference<krGeom::CompactMesh> m_mesh;
};

}  // namespace krTess
