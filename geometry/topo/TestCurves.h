#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <memory>
#include <set>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/topo/MeshConvertRep.h"
#include "geometry/topo/MeshCurveTopology.h"

// Curves on a plane sheet.
namespace krGeom::test {

inline TopoMeshCoord coordAt(const TopoMesh& sheet, double x, double y) {
  TopoMeshCoord coord;
  for (TopoMeshFace f = sheet.firstFace(); f; f = f.next()) {
    if (!coord.setFromPoint(f, {x, y, 0})) continue;
    if (coord.w[0] > -1e-9 && coord.w[1] > -1e-9 && coord.w[2] > -1e-9) return coord;
  }
  return {};
}

// A straight line with a point on every mesh edge it crosses.
inline std::deque<TopoMeshCoord> drawLine(const TopoMesh& sheet, double x0, double y0, double x1,
                                          double y1) {
  std::set<double> places = {0, 1};
  const auto addCrossings = [&](double from, double to) {  // where this coordinate is whole
    for (double k = std::ceil(std::min(from, to)); k <= std::max(from, to) && from != to; ++k) {
      places.insert((k - from) / (to - from));
    }
  };
  addCrossings(x0, x1);
  addCrossings(y0, y1);
  addCrossings(x0 - y0, x1 - y1);  // the diagonals
  std::deque<TopoMeshCoord> chain;
  for (const double t : places) {
    chain.push_back(coordAt(sheet, x0 + t * (x1 - x0), y0 + t * (y1 - y0)));
  }
  return chain;
}

// A sheet of 5 by 5 vertices as a CompactMesh and as a TopoMesh, with curves.
class SheetTest : public testing::Test {
 protected:
  static constexpr double kTol = 1e-6;

  SheetTest() : m_sheet(makeSheet(5)) {
    meshAdjTris(m_sheet, m_adjacency);
    reset();
  }
  void reset() {  // the TopoMesh, without curves
    m_curves.clear();
    BitVector triangles(m_sheet.getNumTriangles());
    for (int t = 0; t < triangles.size(); ++t) triangles.setBit(t);
    m_convert = std::make_unique<MeshConvertRep>(m_sheet, triangles, BitVector(), m_adjacency);
    m_mesh = &m_convert->extract();
  }
  void draw(double x0, double y0, double x1, double y1) {
    MeshCurveTopology::convert(m_curves, drawLine(*m_mesh, x0, y0, x1, y1), kTol);
  }

  CompactMesh m_sheet;
  MeshAdjTris m_adjacency;
  std::unique_ptr<MeshConvertRep> m_convert;
  TopoMesh* m_mesh;
  MeshCurveTopology::Curves m_curves;
};

}  // namespace krGeom::test
