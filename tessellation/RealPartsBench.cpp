// Tessellates real CAD parts at a coarse and a fine setting, beside an open kernel's mesher that
// gets the same NURBS faces. Both results are measured the same way. An argument chooses files by
// name.
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <Geom2d_Circle.hxx>
#include <Poly_Triangulation.hxx>
#include <cstdio>
#include <ctime>

#include "tessellation/TestMeasures.h"
#include "tessellation/TestShells.h"
#include "tools/RealParts.h"

namespace {

using namespace krTess;
using test::Meshes;

// What both meshers are asked for. A share of 5e-3 on a part of size 200 allows a deviation of 1.
struct Setting {
  const char* name;
  double deviationShare;  // of the part's size
  double degrees;         // over a whole triangle side; our tolerance is for half of one
  double ourFactor = 1;   // on the deviation, so that the true ones come out about equal
};

// What one mesher made of one part, or of all parts together. A deviation of 1 just uses up the
// tolerance, and more than 1 breaks it.
struct Result {
  test::Measures measures;
  double deviation = 0;  // over the one asked for
  double milliseconds = 0;
};

// `clock` counts the processor time of the process, so waiting is left out and work on several
// threads adds up.
template <class Work>
double processorMilliseconds(Work work) {
  const std::clock_t start = std::clock();
  work();
  return 1e3 * double(std::clock() - start) / CLOCKS_PER_SEC;
}

// The angle is halved to suit our tolerance: 60 degrees over a side become 30. The time covers
// setting up the tessellator, collecting the face meshes and destroying it.
Meshes ourMeshes(const real::Part& part, double deviation, double degrees, double& milliseconds) {
  TessellationProperties properties = test::adaptive(deviation, degrees / 2);
  properties.setGenerateStrips(false);
  Meshes meshes;
  milliseconds = processorMilliseconds([&] {
    TesselateShell tessellator(part.shell.get(), properties);
    tessellator.compute();
    meshes = test::faceMeshes(tessellator);
  });
  return meshes;
}

// Copies the peer's triangulation of a face into our mesh type, so that the same measures can be
// taken. A face without one gives an empty mesh, not null, which keeps the meshes in step with the
// part's faces.
kr::Reference<krGeom::CompactMesh> peerMesh(const real::Face& face) {
  const kr::Reference<krGeom::CompactMesh> mesh = new krGeom::CompactMesh;
  TopLoc_Location place;
  const Handle(Poly_Triangulation) source = BRep_Tool::Triangulation(face.peer, place);
  if (!source) return mesh;
  mesh->resizeVertexArray(source->NbNodes());
  mesh->allocUVArray();
  for (int i = 0; i < source->NbNodes(); ++i) {
    // The peer counts nodes, triangles and corners from 1, and its nodes are stored relative to
    // the face's location, so they are moved into place here.
    const gp_Pnt p = source->Node(i + 1).Transformed(place);
    const gp_Pnt2d uv = source->UVNode(i + 1).Translated(face.shift);
    mesh->getVertices()[i].set(p.X(), p.Y(), p.Z());
    mesh->getUVs()[i].set(uv.X(), uv.Y());
  }
  mesh->resizeTriangleArray(source->NbTriangles());
  for (int t = 0; t < source->NbTriangles(); ++t) {
    krGeom::MeshTriangle& corners = mesh->getTriangles()[t];
    for (int k = 0; k < 3; ++k) corners[k] = source->Triangle(t + 1)(k + 1) - 1;
    // Swapping two corners turns the triangle over: nodes 1, 2, 3 become 0, 1, 2 and on a reversed
    // face 1, 0, 2.
    if (face.face->rev) std::swap(corners[0], corners[1]);
  }
  return mesh;
}

Meshes peerMeshes(const real::Part& part, double deviation, double degrees, double& milliseconds) {
  TopoDS_Compound faces;
  BRep_Builder().MakeCompound(faces);
  // Shapes share their underlying data, so the triangulation made through the compound is found
  // again at each `face.peer`.
  for (const real::Face& face : part.faces) BRep_Builder().Add(faces, face.peer);
  // Drops what an earlier run left. The mesher may keep a triangulation that is already fine
  // enough, and the time would then mean nothing.
  BRepTools::Clean(faces);
  milliseconds = processorMilliseconds([&] {
    // The constructor does the meshing. The false makes the deviation an absolute length instead
    // of a share of each edge's size.
    const BRepMesh_IncrementalMesh mesher(faces, deviation, false, krLinear::toRadians(degrees));
  });
  Meshes meshes;
  for (const real::Face& face : part.faces) meshes.push_back(peerMesh(face));
  return meshes;
}

// A face whose edges are off by more than the deviation can't keep it, and is not asked to.
bool isExactEnough(const real::Face& face, double deviation) {
  return std::ranges::all_of(face.edges,
                             [=](const real::Edge& e) { return e.te->tol < deviation; });
}

// Only the mesher sees the factor; the result is judged by the deviation itself. For size 100,
// share 7e-5 and factor 0.8 it is asked for 0.0056 and measured against 0.007. The mesher must
// return one mesh for each face, in the order of `part.faces`.
Result run(decltype(ourMeshes) mesher, const real::Part& part, const Setting& setting,
           double factor) {
  const double deviation = setting.deviationShare * part.size;
  Result result;
  const Meshes meshes = mesher(part, factor * deviation, setting.degrees, result.milliseconds);
  result.measures = test::measure(meshes);
  // A part that isn't closed has a border of its own, whose edges are not to count as gaps.
  if (!part.closed) result.measures.openEdges = 0;
  for (std::size_t i = 0; i < meshes.size(); ++i) {
    // Leaves the face out of the deviation only; its area, triangles and open edges are measured
    // already.
    if (!isExactEnough(part.faces[i], deviation)) continue;
    const krNQ::nqCompactSurface surface(part.faces[i].face->srf);
    result.deviation =
        std::max(result.deviation, test::largestDeviation(*meshes[i], surface) / deviation);
  }
  return result;
}

// Area and volume are shown as differences from the reference: 101 against 100 prints +1.000%. A
// reference volume of 0 means there is none to compare with, and prints 0.
void printRow(const std::string& name, const char* who, const Result& r, double area,
              double volume) {
  const test::Measures& m = r.measures;
  std::printf("%-26s %-4s %5d %6d %9.2f %+8.3f%% %+8.3f%% %9d %9.1f\n", name.c_str(), who,
              m.emptyMeshes, m.openEdges, r.deviation, 100 * (m.area / area - 1),
              volume != 0 ? 100 * (m.volume / volume - 1) : 0, m.triangles, r.milliseconds);
  // Shows each row as soon as its part is done, even when the output goes to a file.
  std::fflush(stdout);
}

// Adds up counts, area and time but keeps the worst deviation. The volume is left out, because the
// rows for the total pass no reference volume.
void addTo(Result& sum, const Result& r) {
  sum.measures.emptyMeshes += r.measures.emptyMeshes;
  sum.measures.openEdges += r.measures.openEdges;
  sum.measures.triangles += r.measures.triangles;
  sum.measures.area += r.measures.area;
  sum.deviation = std::max(sum.deviation, r.deviation);
  sum.milliseconds += r.milliseconds;
}

// False when one of our faces is lost or an edge is open.
bool compare(const std::vector<real::Part>& parts, const Setting& setting, double aim) {
  std::printf("\n%s: deviation %g of the size, %g degrees\n%-31s %5s %6s %9s %9s %9s %9s %9s\n",
              setting.name, setting.deviationShare, setting.degrees, "", "lost", "open",
              "deviation", "area", "volume", "triangles", "ms");
  Result ourSum, peerSum;
  double area = 0;
  for (const real::Part& part : parts) {
    const Result ours = run(ourMeshes, part, setting, setting.ourFactor);
    const Result peer = run(peerMeshes, part, setting, 1);
    printRow(part.name, "ours", ours, part.area, part.volume);
    printRow("", "peer", peer, part.area, part.volume);
    addTo(ourSum, ours);
    addTo(peerSum, peer);
    area += part.area;
  }
  printRow("together", "ours", ourSum, area, 0);
  printRow("together", "peer", peerSum, area, 0);
  // Below 1 we are faster, and an aim of 0.5 asks for half the peer's time. Missing the aim is
  // printed but does not change the returned value.
  const double ratio = ourSum.milliseconds / peerSum.milliseconds;
  std::printf("%s: ratio %.2f  at most %.2f  %s\n", setting.name, ratio, aim,
              ratio <= aim ? "ok" : "MISSED");
  return ourSum.measures.emptyMeshes == 0 && ourSum.measures.openEdges == 0;
}

// Bicubic hills with nine round holes.
real::Part perforatedFace() {
  const krNQ::nqCompactSurface hills = test::hills(9);
  TColgp_Array2OfPnt poles(1, hills.getNumUCVs(), 1, hills.getNumVCVs());
  for (int i = 0; i < hills.getNumUCVs(); ++i) {
    for (int j = 0; j < hills.getNumVCVs(); ++j) {
      // The control points lie in one flat array, where a step in u skips `strideU` doubles and a
      // step in v `strideV`. The peer's arrays start at 1.
      const double* p = hills.cvs + i * hills.strideU + j * hills.strideV;
      poles(i + 1, j + 1) = gp_Pnt(100 * p[0], 100 * p[1], 100 * p[2]);
    }
  }
  // Wraps the knots in place without copying them. They serve for u and v alike, so the hills must
  // have the same knots both ways.
  const TColStd_Array1OfReal knots(*hills.knotsU, 1, hills.nU + 1);
  TColStd_Array1OfInteger multiplicities(1, hills.nU + 1);
  multiplicities.Init(1);
  // A multiplicity of 4, the degree plus one, clamps the surface at its ends. With 9 spans there
  // are 10 knots whose multiplicities add up to 4 + 8 + 4 = 16, which takes 16 - 4 = 12 poles in
  // that direction.
  multiplicities.ChangeFirst() = multiplicities.ChangeLast() = 4;
  const Handle(Geom_Surface) surface =
      new Geom_BSplineSurface(poles, knots, knots, multiplicities, multiplicities, 3, 3);
  BRepBuilderAPI_MakeFace face(surface, 1e-7);
  for (double u : {0.2, 0.5, 0.8}) {
    for (double v : {0.2, 0.5, 0.8}) {
      // The circle lies in the parameter plane, and the false makes it run clockwise, as the
      // border of a hole must. Centres 0.3 apart with a radius of 0.07 leave 0.16 between
      // neighbours.
      const Handle(Geom2d_Curve) hole = new Geom2d_Circle(gp_Ax2d({u, v}, {1, 0}), 0.07, false);
      face.Add(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(hole, surface)));
    }
  }
  // The edges of the holes were made from curves in the parameter plane and have no curve in space
  // until this adds one.
  BRepLib::BuildCurves3d(face.Face());
  return real::partOf(face.Face(), "nine holes");
}

}  // namespace

int main(int argc, char** argv) {
  nq_init();
  std::vector<real::Part> parts, perforated;
  // The argument may be any piece of the name, and one file may yield several parts.
  for (const std::string& path : real::paths())
    if (argc < 2 || real::nameOf(path).find(argv[1]) != std::string::npos)
      std::ranges::move(real::load(real::nameOf(path)), std::back_inserter(parts));
  perforated.push_back(perforatedFace());
  // Half of our coarse sum is one file, a terrain, of which we make three times as many triangles.
  bool sound = compare(parts, {"real parts, coarse", 5e-3, 60}, 0.5);
  // `&=` evaluates its right side in any case, so the later comparisons still run after one has
  // failed.
  sound &= compare(parts, {"real parts, fine", 5e-4, 30}, 0.3);
  sound &= compare(perforated, {"trimmed face", 7e-5, 30, 0.8}, 0.2);
  // The exit code tells of lost faces and open edges, not of speed or deviation.
  return sound ? 0 : 1;
}
