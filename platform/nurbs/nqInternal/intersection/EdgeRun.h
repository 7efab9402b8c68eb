#pragma once

#include <vector>

#include "nqInternal/intersection/CurveSurface.h"
#include "nqInternal/intersection/Tracer.h"

namespace nqi {

// A part of one surface's edge that lies on the other surface within the tolerance, as between the
// neighbouring faces of a part.
//
// Where such surfaces are tangent, or nearly so, their exact intersection is noise: it may be
// empty, or wander far from the edge. The edge itself is then the curve that callers are after, and
// it needs no more than the foot of each of its points. Borrows the tracer, which must outlive it.
class EdgeRun {
 public:
  // The line of one sheet on which parameter `dir` is `bound`.
  struct Edge {
    int sheet, dir;
    double bound;
  };
  struct Sample : Place {  // T follows the edge
    double gap;
  };

  EdgeRun(const Tracer& tracer, const Edge& edge, const Stretch& along);

  const std::vector<Sample>& samples() const { return m_samples; }  // from end to end
  double meanGap() const;
  // True when the surfaces are tangent, or nearly so, anywhere on the way.
  bool touches() const;
  // True when they go on together from the edge: it is the rim of an area that both have, and that
  // gives no curve.
  bool overlaps() const;
  // True when the edge rises from a tangent point as fast as the surfaces part, like the side of a
  // fillet from the face on which that ends.
  bool climbs() const;
  // The edge as an intersection curve: several paths where it passes a seam of the other surface.
  std::vector<Tracer::Path> paths() const;

 private:
  const Sheet& own() const { return m_tracer->sheet(m_edge.sheet); }
  const Sheet& other() const { return m_tracer->sheet(1 - m_edge.sheet); }
  double parameter(const Place& x) const { return x.uv[m_edge.sheet][1 - m_edge.dir]; }
  const double* foot(const Place& x) const { return x.uv[1 - m_edge.sheet]; }

  Sample at(double t, const double* start, const double* like) const;
  Sample at(double t, const Place& before) const;
  void snapToRims(Sample& x, const Sheet::Frame& f, const double* like) const;
  void pullIn(Sample& end, int way) const;
  bool overlapsAt(const Sample& x) const;
  bool fits(const Place& a, const Place& b) const;
  void extend(std::vector<Tracer::Path>& paths, double t, int depth, int& steps) const;

  const Tracer* m_tracer;
  Edge m_edge;
  Tracer::Cells m_cells;  // both whole domains
  std::vector<Sample> m_samples;
};

}  // namespace nqi
