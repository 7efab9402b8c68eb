#include "modeldefn/curvenet/meshtools/ScoreCurve.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/topo/FaceTriangles.h"
#include "geometry/topo/MeshCut.h"
#include "geometry/topo/MeshFromTopo.h"
#include "geometry/topo/SplitTopoMesh.h"
#include "krGeom/PolygonTriangles.h"
#include "krLinear/operations.h"
#include "modeldefn/curvenet/meshtools/ProjectCurve.h"
#include "tessellation/TesselateCurve.h"

namespace krModeling {
namespace {

using krGeom::MeshCurveTopology;
using krGeom::TopoMeshFace;
using Chains = std::deque<std::deque<krGeom::MeshCoord>>;

// The curve is followed as closely as its points are snapped to the mesh; gaps ten times as wide
// are closed. The lengths are for meshes of at least kFullSize; smaller ones get the same shares.
constexpr double kChordalDeviation = 0.01, kCurveTolerance = 0.01, kProjectionTolerance = 0.1;
constexpr double kFullSize = 100;
// The projection snaps only against rounding: a chain that skips a triangle or doubles back would
// get free ends, and all of it would be trimmed away.
constexpr double kSnapShare = 0.001;

// Cuts a quad along the diagonal from its first corner, unless it is hollow there or has a corner
// on a straight side.
bool cutQuad(krGeom::TopoMesh& mesh, TopoMeshFace face) {
  if (face.numVertices() != 4) return false;
  kr::vector<krLinear::Point> corners;
  const krGeom::TopoMeshEdge first = face.edge();
  for (krGeom::TopoMeshEdge e = first; corners.size() < 4; e = e.next()) {
    corners.append(e.firstVertex().point());
  }
  return krGeom::fanCorner(corners) == 0 &&
         mesh.subdivideFace(face, first.firstVertex(), first.next().secondVertex());
}

// False when a face is left that can't be cut.
bool triangulate(krGeom::TopoMesh& mesh) {
  bool all = true;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) {
    if (!face.isTriangle() && !cutQuad(mesh, face)) cutIntoTriangles(mesh, face);
    all = all && face.isTriangle();
  }
  return all;
}

double toleranceScale(const krGeom::TopoMesh& mesh) {
  krLinear::Point min, max;
  meshBoundingBox(mesh, &min.x, &max.x);
  return std::min(distance(min, max) / kFullSize, 1.0);
}

Chains project(const krGeom::TopoMesh& mesh, const krNQ::nqCompactSpline& curve,
               const krLinear::Normal& direction, double scale) {
  krTess::TessellationProperties properties(krTess::TessellationProperties::kTessellationOn);
  properties.setIsAdaptive(true);
  properties.setChordalDeviation(scale * kChordalDeviation);
  krTess::TesselateCurve tessellator(curve, properties);
  if (!tessellator.compute()) return {};
  const kr::Reference<krGeom::CompactMesh> polyline = tessellator.getMesh();
  const kr::Reference<krGeom::CompactMesh> triangles = meshConvertRep(mesh);
  krGeom::MeshAdjTris adjacency;
  meshAdjTris(*triangles, adjacency);

  MeshProjectCurveData data;
  data.numPoints = polyline->getNumVertices();
  data.points = polyline->getVerticesRaw();
  data.mesh = triangles.get();
  data.adjacency = &adjacency;
  data.direction = direction;
  data.tolerance = scale * kProjectionTolerance;
  data.snapShare = kSnapShare;
  meshProjectCurve(data);
  return std::move(data.meshCoords);
}

// The chains' triangles are the mesh's faces in their order.
bool imprint(krGeom::TopoMesh& mesh, const Chains& chains, double tolerance) {
  std::vector<TopoMeshFace> faces;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) faces.push_back(face);
  MeshCurveTopology::Curves curves;
  for (const auto& chain : chains) {
    std::deque<krGeom::TopoMeshCoord> onFaces;
    for (const krGeom::MeshCoord& coord : chain) onFaces.push_back({coord, faces[coord.triangle]});
    MeshCurveTopology::convert(curves, onFaces, tolerance);
  }
  MeshCurveTopology topology(mesh, curves, tolerance);
  topology.trimInteriorEndPoints();
  return !topology.getIPoints().isEmpty() && meshScore(mesh, topology, nullptr);
}

}  // namespace

bool TopoMeshScoreCurve::operator()(const krNQ::nqCompactSpline& curve,
                                    const krLinear::Normal& normal) {
  const double scale = toleranceScale(*m_mesh);
  const bool scored =
      triangulate(*m_mesh) &&
      imprint(*m_mesh, project(*m_mesh, curve, -normal, scale), scale * kCurveTolerance);
  kr::vector<krGeom::TopoMeshVertex> added;
  splitTopoMesh(*m_mesh, added);
  return scored;
}

}  // namespace krModeling
