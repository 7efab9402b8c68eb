#pragma once

#include <cstdio>

#include "tessellation/boundary/BoundaryUVPointGroup.h"
#include "tessellation/boundary/ShellEdgeTesselation.h"
#include "tessellation/surface/SurfaceQuad.h"

namespace krTess {

// One boundary loop of a face: its edges, and the polygon that their samples make in (u, v). The
// polygon and what is derived from it are built when asked for, and again after an edge changes.
// Its face owns it.
class ShellBoundaryTesselation : public kr::ReferenceCount {
 public:
  ShellBoundaryTesselation(ShellFaceTesselation& face, const nq_boundary* boundary)
      : m_face(face), m_boundary(boundary) {}

  ShellFaceTesselation& getFace() const { return m_face; }
  const nq_boundary* getBoundary() const { return m_boundary; }

  void addEdge(const kr::Reference<ShellEdgeTesselation>& edge);
  const kr::vector<kr::Reference<ShellEdgeTesselation>>& getEdges() const { return m_edges; }
  // Loads the curves of the edges. Without an active one the loop is not valid.
  void tessellateEdges();
  void sampleEdges();
  // Drops all samples, those of its edges too.
  void clear();
  void invalidate();  // the caches, not the loop

  // Not once a check has failed. Such a loop is still used if it has a polygon.
  bool isValid() const { return m_valid; }
  void markInvalid() { m_valid = false; }
  bool checkArea();  // marks a loop that has as good as none

  // The samples of the active edges, each edge's last one left out, and the first one again.
  const kr::vector<BoundarySample>& getPoints();
  bool hasPolygon() { return getPoints().size() > 3; }
  // The polygon runs clockwise and is the outer one, or counter-clockwise and is a hole.
  bool runsBackwards();
  // With `wrap` the first sample is found at the end. -1 for a stranger.
  int indexOfSample(const BoundaryUVPoint* sample, bool wrap);
  const kr::vector<krLinear::Point2>& getUVs();
  const krLinear::Range2d& getUVBox();
  const BoundaryUVPointGroup& getPointGroup();

  // Against the area that the polygon encloses, whichever way it runs.
  boxBoundaryClassifyType classifyBox(const krLinear::Range2d& box);
  krGeom::pointPolygonRelation classifyPoint(const krLinear::Point2& uv);

  // Divides the segment that ends at `next`, and the twin's too, at a point of their chord. An end
  // of the segment that is there already is returned instead. Null, without a change, when the edge
  // is not imprintable or the twin has no room.
  BoundaryUVPoint* insertSampleAtUV(krLinear::Point2 uv, BoundaryUVPoint* next);
  // Flags the half-edges, where there are some, that run from one sample to the next.
  void markBoundaryEdges();

  // For diagnosis: the kernel's records of the curves; the polygon as text.
  void writeCurves(std::FILE* file, bool uv) const;
  void dump(std::FILE* file, bool uv);

 private:
  static constexpr int kRunLength = 8;

  void rebuildPoints();
  BoundaryUVPoint* moveOnto(BoundaryUVPoint* sample, const krLinear::Point2& uv);
  bool insertTwinSample(BoundaryUVPoint& source, BoundaryUVPoint* start, double startWeight);
  void insertAfter(BoundaryUVPoint* previous, BoundaryUVPoint* sample);

  ShellFaceTesselation& m_face;
  const nq_boundary* m_boundary;
  kr::vector<kr::Reference<ShellEdgeTesselation>> m_edges;
  bool m_valid = true;

  kr::vector<BoundarySample> m_points;
  kr::vector<krLinear::Point2> m_uvs;
  krLinear::Range2d m_uvBox;  // current with the group
  BoundaryUVPointGroup m_pointGroup{kRunLength};
  bool m_pointsCurrent = false, m_uvsCurrent = false, m_groupCurrent = false;
  krRTB::SignalClient m_client;
};

}  // namespace krTess
