// Describes real CAD parts by our entities, fits and tessellates them, and measures the meshes
// against the peer's own faces. Arguments: a part of a file's name, the fit tolerance as a share of
// a part's size, and the level of the fitter's messages.
#include <BRepMesh_IncrementalMesh.hxx>
#include <Extrema_ExtPS.hxx>
#include <cstdio>
#include <ctime>

#include "krOS/AppOutput.h"
#include "modeldefn/brepfit/PeerTopology.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestShells.h"

namespace {

using namespace krModelDefn;
using krTess::test::Meshes;

struct Faults {
  int faces = 0;
  int lost = 0;  // without a mesh, or with one of another area
  int insideOut = 0, openEdges = 0, invalidShells = 0;
};

// Judged by the largest triangle.
bool isInsideOut(const krGeom::CompactMesh& mesh, const TopoDS_Face& peer) {
  // Starts at zero, so the first triangle with any area replaces it.
  gp_Vec normal(0, 0, 0);
  gp_Pnt middle;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    gp_XYZ p[3];
    for (int k = 0; k < 3; ++k) {
      const auto [x, y, z] = mesh.getVertices()[mesh.getTriangles()[t][k]];
      p[k].SetCoord(x, y, z);
    }
    // The cross product is twice the triangle's area in length, which does not matter for
    // comparing, and points to the side given by the winding.
    const gp_Vec own = (p[1] - p[0]) ^ (p[2] - p[0]);
    if (own.Magnitude() > normal.Magnitude()) normal = own, middle = (p[0] + p[1] + p[2]) / 3;
  }
  const BRepAdaptor_Surface geometry(peer);
  const Extrema_ExtPS feet(middle, geometry, 1e-7, 1e-7);
  // The middle of the face's range is the first candidate, so there is a point to judge by even if
  // the search finds no foot.
  double u = (geometry.FirstUParameter() + geometry.LastUParameter()) / 2,
         v = (geometry.FirstVParameter() + geometry.LastVParameter()) / 2;
  double nearest = middle.SquareDistance(geometry.Value(u, v));
  for (int i = 1; feet.IsDone() && i <= feet.NbExt(); ++i)
    if (feet.SquareDistance(i) < nearest)
      nearest = feet.SquareDistance(i), feet.Point(i).Parameter(u, v);
  gp_Vec su, sv;
  geometry.D1(u, v, middle, su, sv);
  // On a reversed face the outer side is opposite to su ^ sv. A negative product is right there,
  // and true != true gives false: not inside out.
  return (normal * (su ^ sv) < 0) != (peer.Orientation() == TopAbs_REVERSED);
}

void judgeFace(const Meshes& pieces, const PeerTopology& part, int index, double deviation,
               Faults& faults) {
  const TopoDS_Face& peer = part.peerFace(index);
  GProp_GProps area, rim;
  BRepGProp::SurfaceProperties(peer, area, 1e-4);
  BRepGProp::LinearProperties(peer, rim);
  const krTess::test::Measures ours = krTess::test::measure(pieces);
  const auto differs = [&] {
    // Allows 3% of the area and a strip along the rim as wide as the deviation. An area of 100
    // with a rim of 40 and a deviation of 0.01 may be off by 3 + 0.4.
    return std::abs(ours.area - area.Mass()) > 0.03 * area.Mass() + deviation * rim.Mass();
  };
  if (differs()) {  // the peer's integration fails on some faces, where its mesh is right
    // The constructor does the meshing and stores the triangles in the face, where the next call,
    // by its last argument, picks them up.
    const BRepMesh_IncrementalMesh mesher(peer, deviation);
    BRepGProp::SurfaceProperties(peer, area, false, true);
  }
  const bool lost = pieces.empty() || ours.emptyMeshes || differs();
  // A lost face may have no pieces at all, so `lost` has to be tested before pieces[0] is used.
  // The other pieces are not looked at.
  const bool insideOut = !lost && isInsideOut(*pieces[0], peer);
  if (lost || insideOut)
    std::printf("  face %d on a %s is %s: area %g of %g in %zu pieces\n", index + 1,
                part.faces()[index]->getFaceGeometry()->getTypeName().asChar(),
                lost ? "lost" : "inside out", ours.area, area.Mass(), pieces.size());
  faults.lost += lost;
  faults.insideOut += insideOut;
}

Meshes tessellate(nq_shell* shell, double deviation) {
  if (!shell) return {};
  krTess::TesselateShell tessellator(shell, krTess::test::adaptive(deviation, 10));
  tessellator.compute();
  return krTess::test::faceMeshes(tessellator);
}

Faults run(const TopoDS_Shape& body, const std::string& name, double toleranceShare,
           bool withSeams) {
  Bnd_Box box;
  BRepBndLib::Add(body, box);
  // The size is the diagonal of the bounding box. For 500, the deviation of the meshes is 0.1, and
  // the default share of 1e-5 gives a fit tolerance of 0.005.
  const double size = std::sqrt(box.SquareExtent()), deviation = 2e-4 * size;
  const PeerTopology part(body, withSeams);
  // Always judged on the description with seam edges, so both runs of a body treat it alike.
  const bool closed = is_closed_region(PeerTopology(body).faces()) == 1;
  const kr::Reference<brep_fitter> fitter = fitterWithTolerance(toleranceShare * size);
  if (closed)
    fitter->add(kr::Reference(new closed_shell(part.faces())).get(), true);
  else
    fitter->add(kr::Reference(new open_shell(part.faces())).get());
  // Counts processor time, not elapsed time, and covers the fit without the tessellation.
  const std::clock_t start = std::clock();
  const bool valid = fitter->fitShell() && fitter->getShellFitValid();
  const double milliseconds = 1e3 * double(std::clock() - start) / CLOCKS_PER_SEC;

  const Meshes meshes = tessellate(fitter->getShell().get(), deviation);
  kr::vector<int> mapping;
  fitter->getFaceMapping(mapping);
  std::vector<Meshes> pieces(part.faces().size());
  // One face may be fitted in several pieces: a mapping of 0, 1, 1 gives face 1 two meshes. This
  // relies on the meshes coming one for each fitted face, in the order of the mapping.
  for (int i = 0; i < mapping.size(); ++i) pieces[mapping[i]].push_back(meshes[i]);
  const krTess::test::Measures all = krTess::test::measure(meshes);
  // An open shell has open edges by nature, so they count as faults only on a closed one.
  // judgeFace() adds the other two counts.
  Faults faults{.faces = part.faces().size(),
                .openEdges = closed ? all.openEdges : 0,
                .invalidShells = !valid};
  for (int i = 0; i < faults.faces; ++i) judgeFace(pieces[i], part, i, deviation, faults);

  GProp_GProps volume;
  // Only a closed body encloses a volume. The table shows the relative error, so 1001 against 1000
  // is +0.100%; open bodies show 0, without a division by their empty volume.
  if (closed) BRepGProp::VolumeProperties(body, volume, 1e-5);
  std::printf("%-26s %6d %6d %5d %7d %6d %6s %+8.3f%% %8.1f\n", name.c_str(), faults.faces,
              mapping.size(), faults.lost, faults.insideOut, faults.openEdges, valid ? "yes" : "NO",
              closed ? 100 * (all.volume / volume.Mass() - 1) : 0, milliseconds);
  // Each row is out before the next body starts, and stays even if that one ends the program.
  std::fflush(stdout);
  return faults;
}

}  // namespace

int main(int argc, char** argv) {
  nq_init();
  // atof() gives 0 for text that is no number, and with it a tolerance of 0.
  const double toleranceShare = argc > 2 ? std::atof(argv[2]) : 1e-5;
  if (argc > 3) {
    krOS::AppOutput::getInstance().open(u"-");
    krOS::AppOutput::getInstance().setLevel(std::atoi(argv[3]));
  }
  std::printf("%-26s %6s %6s %5s %7s %6s %6s %9s %8s\n", "", "faces", "pieces", "lost", "turned",
              "open", "valid", "volume", "fit, ms");
  Faults sum;
  for (const std::string& path : real::paths()) {
    const std::string name = real::nameOf(path);
    // An empty first argument is part of every name, so the later ones can be given without
    // choosing a part.
    if (argc > 1 && name.find(argv[1]) == std::string::npos) continue;
    int index = 0;
    for (const TopoDS_Shape& body : real::bodies(real::read(name))) {
      const std::string number = "#" + std::to_string(index++);
      // The second row carries no name and belongs to the body above it.
      for (bool withSeams : {true, false}) {
        const Faults faults = run(body, withSeams ? name + number : "  without seam edges",
                                  toleranceShare, withSeams);
        // Both runs go into the sums, so each face of a body counts twice.
        sum.faces += faults.faces, sum.lost += faults.lost, sum.insideOut += faults.insideOut;
        sum.openEdges += faults.openEdges, sum.invalidShells += faults.invalidShells;
      }
    }
  }
  std::printf("%d faces: %d lost, %d inside out, %d open edges, %d shells not valid\n", sum.faces,
              sum.lost, sum.insideOut, sum.openEdges, sum.invalidShells);
  // Only lost faces and those inside out make the program fail. Open edges and shells that are not
  // valid are just reported.
  return sum.lost || sum.insideOut;
}
