#include <CGAL/Polygon_mesh_slicer.h>
#include <CGAL/Simple_cartesian.h>
#include <CGAL/Surface_mesh.h>

#include <BRepBuilderAPI_MakeFace.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <IntCurvesFace_Intersector.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <gp_Lin.hxx>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/editing/CurveEditor.h"
#include "modeldefn/curvenet/editing/RayPicking.h"
#include "modeldefn/curvenet/editing/SurfaceEditor.h"
#include "modeldefn/curvenet/meshtools/ProjectCurve.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"
#include "nq/PeerShapes.h"
#include "tools/Compare.h"

// What a user waits for while drawing and dragging.

namespace {

using namespace krModeling;
using namespace krModeling::test;

void compareInterpolation() {
  const kr::vector<Point> points = samplesOf(wave, 1000);
  const Handle(TColgp_HArray1OfPnt) peerPoints = new TColgp_HArray1OfPnt(1, points.size());
  for (int i = 0; i < points.size(); ++i)
    peerPoints->SetValue(i + 1, {points[i].x, points[i].y, points[i].z});
  nqCompactSpline curve;
  bench::compare(
      "1,000 points interpolated", 5, [&] { interpolatePoints(3, 3, 0, points, curve); },
      [&] { GeomAPI_Interpolate(peerPoints, false, 1e-7).Perform(); }, 30);
}

void compareRays() {
  const OwnedSurface surface = surfaceLike(hill, 3, 20, 20);
  CNetTopo::Topology topology;
  const CNetTopo::Face face = topology.allocFace(new krNQ::nqCompactSurface(surface));
  rayCnetIntersector ours(topology, Tolerances::defaultUnitLength());
  IntCurvesFace_Intersector peer(BRepBuilderAPI_MakeFace(shapes::peerOf(surface), 1e-7), 1e-3);
  const Vector dir{0.1, 0.2, -1};
  const auto origin = [](int i) { return Point(5 + 0.4 * i, 5 + 0.3 * i, 30); };
  Point hit;
  krLinear::Normal normal;
  if (!ours.init(origin(0), dir, face, hit, normal)) std::abort();
  bench::compare(
      "200 further rays at a face", 0.1,
      [&] {
        for (int i = 0; i < 200; ++i) ours.update(origin(i), dir, face, hit, normal);
      },
      [&] {
        for (int i = 0; i < 200; ++i)
          peer.Perform(gp_Lin({origin(i).x, origin(i).y, 30}, {dir.x, dir.y, dir.z}), 0, 1e9);
      });
}

// The peer cuts with whole planes, so the curve is a zigzag of strokes across the whole sheet. Both
// build their trees, as we must for every curve.
void compareProjection() {
  using Kernel = CGAL::Simple_cartesian<double>;
  using PeerMesh = CGAL::Surface_mesh<Kernel::Point_3>;
  constexpr int kSide = 708;
  const krGeom::CompactMesh sheet = krGeom::test::makeSheet(kSide);
  krGeom::MeshAdjTris adjacency;
  meshAdjTris(sheet, adjacency);
  PeerMesh peerMesh;
  for (const float* p = sheet.getVerticesRaw();
       int(peerMesh.num_vertices()) < sheet.getNumVertices(); p += 3)
    peerMesh.add_vertex({p[0], p[1], p[2]});
  for (int t = 0; t < sheet.getNumTriangles(); ++t) {
    const auto corner = [&](int k) {
      return PeerMesh::Vertex_index(sheet.getTrianglesRaw()[3 * t + k]);
    };
    peerMesh.add_face(corner(0), corner(1), corner(2));
  }
  for (const auto& [strokes, aim] : {std::pair(1, 0.5), std::pair(200, 1.0)}) {
    std::vector<float> zigzag;
    for (int k = 0; k <= strokes; ++k)
      zigzag.insert(zigzag.end(), {k % 2 ? kSide + 1.f : -2.f, 0.3f + 3.37f * k, 1});
    bench::compare(
        strokes == 1 ? "a stroke onto a million triangles" : "200 strokes, 280,000 points", aim,
        [&] {
          MeshProjectCurveData data{strokes + 1, zigzag.data(), &sheet, &adjacency,
                                    {0, 0, 1},   1e-3,          {},     {}};
          meshProjectCurve(data);
        },
        [&] {
          const CGAL::Polygon_mesh_slicer<PeerMesh, Kernel> slice(peerMesh);
          std::vector<std::vector<Kernel::Point_3>> lines;
          for (const float* p = zigzag.data(); p + 3 < &zigzag.back(); p += 3)
            slice({{p[0], p[1], 0}, {p[3], p[4], 0}, {p[0], p[1], 1}}, std::back_inserter(lines));
        },
        3);
  }
}

void timeDrag(const char* name, ObjectEditor&& editor) {
  constexpr int kSteps = 20000;
  const double param[] = {0.4, 0.6};
  Constraint* handle = editor.add_constraint(Constraint::kPositionAndTangent, param);
  editor.doExecute();
  const std::clock_t start = std::clock();
  for (int step = 0; step < kSteps; ++step) handle->pos[2] += 1e-4, editor.doExecute();
  std::printf("%-44s %10.3f us  at most 20\n", name,
              1e6 * double(std::clock() - start) / CLOCKS_PER_SEC / kSteps);
}

}  // namespace

int main() {
  compareInterpolation();
  compareRays();
  compareProjection();
  nqCompactSpline curve(curveLike(wave, 3, 97));
  timeDrag("a drag of a curve of 100 CVs", CurveEditor(curve, 0));
  krNQ::nqCompactSurface surface(surfaceLike(hill, 3, 17, 17));
  timeDrag("a drag of a surface of 20 x 20 CVs", SurfaceEditor(surface, 0));
}
