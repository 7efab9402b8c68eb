#pragma once

#include <cstdio>
#include <memory>
#include <optional>

#include "krNQ/nqCompactSurfacePointProjector.h"
#include "tessellation/TessellationProperties.h"
#include "tessellation/boundary/ShellBoundaryTesselation.h"

namespace krTess {

class ShellTesselation;
class tessMeshRegion;

// One face of a shell: its surface, cut down to the box of the loops, and these loops, the outer
// one first. The shell's model owns it.
class ShellFaceTesselation : public kr::ReferenceCount {
 public:
  using Loops = kr::vector<kr::Reference<ShellBoundaryTesselation>>;

  ShellFaceTesselation(ShellTesselation& shell, const nq_face* face);

  void addBoundary(const kr::Reference<ShellBoundaryTesselation>& loop) { m_loops.append(loop); }
  int getNumBoundaries() const { return m_loops.size(); }
  ShellBoundaryTesselation& getBoundary(int i) const { return *m_loops[i]; }
  const Loops& getBoundaries() const { return m_loops; }
  // The inner loops whose curves may meet the box, by number. Known after buildBoundaries.
  const BoxTree& getHoleTree() const { return m_holeTree; }
  // Calls visit(ShellEdgeTesselation&), loop after loop.
  template <class Visit>
  void forEachEdge(const Visit& visit) const {
    for (const auto& loop : m_loops)
      for (const auto& edge : loop->getEdges()) visit(*edge);
  }

  // Loads the curves of all edges. The face is valid if its outer loop is after that.
  bool buildBoundaries();
  bool isValid() const { return m_valid; }
  // Samples the edges that have no samples, then checks and repairs the loops. The numbers are for
  // messages.
  void tessellateBoundaries(int faceIndex, int faceCount);

  // Against the polygons of the loops, valid or not.
  SurfaceSample::State classifyPoint(const krLinear::Point2& uv) const;
  boxBoundaryClassifyType classifyBox(const krLinear::Range2d& box) const;

  bool hasSurface() const { return m_surface.nU > 0; }  // not when it is missing or unusable
  const krNQ::nqCompactSurface& getSurface() const { return m_surface; }
  krNQ::nqCompactSurfaceEval* getEvalContext() const { return m_context.get(); }
  const krLinear::Range2d& getUVDomain() const { return m_uvDomain; }
  bool reversesNormals() const { return m_face->rev; }
  FaceSurface getFaceSurface() const {
    return {&m_surface, m_context.get(), m_uvDomain, reversesNormals()};
  }
  krLinear::Point evaluate(const krLinear::Point2& uv) const;
  void evaluateWithNormal(const krLinear::Point2& uv, krLinear::Point& point,
                          krLinear::Normal& normal) const;
  krLinear::Point2 projectPoint(const krLinear::Point& point);
  bool isPoleAtU(double u) const { return m_surface.atPole(u, m_uvDomain.mid().y); }
  bool isPoleAtV(double v) const { return m_surface.atPole(m_uvDomain.mid().x, v); }
  void clampToDomain(krLinear::Point2& uv) const { uv = clampedTo(m_uvDomain, uv); }

  // What its edges are sampled with: the shell's settings until it gets its own.
  const TessellationProperties& getProperties() const;
  void setProperties(const TessellationProperties& properties) { m_properties = properties; }

  const nq_face* getFace() const { return m_face; }
  ShellTesselation& getShell() const { return m_shell; }
  int getFaceIndex() const { return m_faceIndex; }
  void setFaceIndex(int index) { m_faceIndex = index; }
  // A half-edge mesh that a caller has built on the samples, borrowed; null without one. Samples
  // that neighbours add to the boundary then divide its edges too.
  tessMeshRegion* getRegion() const { return m_region; }
  void setRegion(tessMeshRegion* region) { m_region = region; }

  // For diagnosis.
  void dumpBoundaries(std::FILE* file, bool uv) const;
  void writeBoundaryCurves(std::FILE* file, bool uv) const;
  void writeFace(const char* path) const;

 private:
  ShellTesselation& m_shell;
  const nq_face* m_face;
  krNQ::nqCompactSurface m_surface;
  SurfaceContext m_context;
  krLinear::Range2d m_uvDomain;
  std::unique_ptr<krNQ::nqCompactSurfacePointProjector> m_projector;  // from its first use on
  Loops m_loops;
  tessMeshRegion* m_region = nullptr;
  BoxTree m_holeTree;
  std::optional<TessellationProperties> m_properties;
  bool m_valid = true;
  int m_faceIndex = -1;
};

}  // namespace krTess
