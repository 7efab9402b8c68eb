#pragma once

#include <cstdio>

#include "krRTB/Signal.h"
#include "tessellation/boundary/BoundaryUVPoint.h"
#include "tessellation/boundary/ShellEdge.h"

namespace krTess {

class ShellBoundaryTesselation;
class ShellFaceTesselation;

// The corner at which an edge starts. Corners that are one vertex of the shell are united, and all
// samples there move to their mean.
class ShellVertexJoin {
 public:
  void unite(ShellVertexJoin& other);
  void add(const krLinear::Point& point);  // when all uniting is done
  krLinear::Point mean();

 private:
  ShellVertexJoin& representative();

  ShellVertexJoin* m_mergedInto = nullptr;
  krLinear::Vector m_sum;
  int m_count = 0;
};

// The samples of one trimmed edge, in the direction of its loop. The two sides of an edge between
// faces are sampled and refined together: each sample has a twin. Its loop owns it.
class ShellEdgeTesselation : public kr::ReferenceCount {
 public:
  ShellEdgeTesselation(ShellBoundaryTesselation& boundary, const nq_tedge* edge)
      : m_boundary(boundary), m_edge(edge), m_reversed(edge->rev) {}

  void setTwin(ShellEdgeTesselation* twin) { m_twin = twin; }
  // Loads the curves. The edge becomes inactive if that fails, or if it is tiny.
  void createShellEdge();
  // Samples an active edge that has no samples.
  void tesselate();
  // Side 1 takes its vertices from the twin, which has been filled as side 0.
  void fillSamples(const EdgeSamples& samples, int side);
  void clearSamples();

  // Puts a sample on the curve midway between two neighbours, if there is room.
  void refineBetween(const BoundaryUVPoint& a, const BoundaryUVPoint& b);
  // By its parameter, which must lie between those of the ends.
  void insertSample(BoundaryUVPoint* sample);
  // A sample that is not inserted yet, with the face's normal at uv.
  BoundarySample createImprintSample(double parameter, tessMeshVertex* vertex,
                                     const krLinear::Point2& uv);
  // Without the signal: for the loop, which edits its own list as well.
  void insertAfter(const BoundaryUVPoint* previous, BoundaryUVPoint* sample);
  void moveFirstSample(const krLinear::Point& point);
  void moveLastSample(const krLinear::Point& point);

  const kr::vector<BoundarySample>& getSamples() const { return m_samples; }
  BoundaryUVPoint* getSample(int i) const { return m_samples[i].get(); }
  BoundaryUVPoint* getFirstSample() const { return m_samples.front().get(); }
  BoundaryUVPoint* getLastSample() const { return m_samples.back().get(); }
  int indexOfSample(const BoundaryUVPoint* sample) const;  // or -1
  BoundaryUVPoint* sampleAfter(const BoundaryUVPoint* sample) const {
    return getSample(indexOfSample(sample) + 1);
  }

  ShellBoundaryTesselation& getBoundary() const { return m_boundary; }
  ShellFaceTesselation& getFace() const;
  ShellEdgeTesselation* getTwin() const { return m_twin; }  // may be null
  const nq_tedge* getEdge() const { return m_edge; }
  bool isActive() const { return m_active; }
  bool isOnPole() const { return m_onPole; }
  bool isAPoint() const { return m_onPole || m_tiny; }  // its ends are one vertex
  bool isSeam() const { return m_twin && &m_twin->m_boundary == &m_boundary; }
  bool isReversed() const { return m_reversed; }
  bool isOppositeToTwin() const { return m_reversed != m_twin->m_reversed; }
  bool isImprintable() const { return m_imprintable; }
  void setImprintable(bool imprintable) { m_imprintable = imprintable; }

  // For diagnosis: the kernel's record of the curve in (u, v) or in space; the samples as text.
  void writeCurve(std::FILE* file, bool uv) const;
  void dump(std::FILE* file) const;

  ShellVertexJoin startJoin;
  ShellVertexJoin* endJoin = nullptr;  // that of the next edge
  krRTB::SignalVoid changed;           // the samples have

 private:
  void createTwinnedEdges();
  void ignoreIfTiny();

  ShellBoundaryTesselation& m_boundary;
  const nq_tedge* m_edge;
  ShellEdgeTesselation* m_twin = nullptr;
  kr::vector<BoundarySample> m_samples;
  kr::Reference<ShellEdge> m_shellEdge;
  const bool m_reversed;
  bool m_onPole = false, m_tiny = false, m_active = true, m_imprintable = true;
};

}  // namespace krTess
