#pragma once

#include "geometry/plane/PointInPolygon.h"
#include "kr/vector.h"
#include "krLinear/Range.h"
#include "tessellation/boundary/BoundaryUVPoint.h"
#include "tessellation/plane/BoxTree.h"

namespace krTess {

// Cuts the closed sample list of a loop into short runs with their (u, v) boxes, so that queries
// can skip most of it. A run shares its last sample with the next one.
//
// The list is borrowed. Samples may be inserted on its segments; any other change needs a `build`.
class BoundaryUVPointGroup {
 public:
  explicit BoundaryUVPointGroup(int runLength) : m_runLength(runLength) {}  // at least 2

  void build(const kr::vector<BoundarySample>& samples);

  const kr::vector<BoundarySample>& getSamples() const { return *m_samples; }
  int getRunLength() const { return m_runLength; }
  int getNumRuns() const { return m_runs.size(); }
  const krLinear::Range2d& getRunBox(int run) const { return m_runs[run].box; }
  // Positions in the list as it is now.
  int getRunFirst(int run) const { return run == 0 ? 0 : getRunLast(run - 1); }
  int getRunLast(int run) const;

  // Whether visit(run) returns true for any run whose box passes the test. That has to hold for
  // every box around one for which it holds.
  template <class TestBox, class Visit>
  bool anyRun(const TestBox& testBox, const Visit& visit) const {
    for (int run = 0; run < getNumRuns(); ++run) {
      if (run % kBlockLength == 0 && !testBox(m_blocks[run / kBlockLength])) {
        run += kBlockLength - 1;
        continue;
      }
      if (testBox(getRunBox(run)) && visit(run)) return true;
    }
    return false;
  }
  // Whether test(a, b) holds for the (u, v) ends of any segment of the run.
  template <class Test>
  bool anySegment(int run, const Test& test) const {
    for (int i = getRunFirst(run), last = getRunLast(run); i < last; ++i)
      if (test(getSamples()[i]->uv(), getSamples()[i + 1]->uv())) return true;
    return false;
  }

 private:
  struct Run {
    krLinear::Range2d box;
    const BoundaryUVPoint* lastSample;
    mutable int lastIndex;  // no greater than the true one
  };

  static constexpr int kBlockLength = 32;

  kr::vector<Run> m_runs;
  kr::vector<krLinear::Range2d> m_blocks;  // around so many runs each
  int m_runLength;
  const kr::vector<BoundarySample>* m_samples = nullptr;
};

// On the boundary is what lies within tol of a segment.
krGeom::pointPolygonRelation isPointInPolygon(const krLinear::Point2& p,
                                              const BoundaryUVPointGroup& loop, double tol);
// Quicker: on the boundary is only what lies within tol of it in u.
krGeom::pointPolygonRelation isPointInButNotOnPolygon(const krLinear::Point2& p,
                                                      const BoundaryUVPointGroup& loop, double tol);

}  // namespace krTess
