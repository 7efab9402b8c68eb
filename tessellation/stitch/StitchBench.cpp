// Stitching against Open CASCADE's sewing: a grid of loose squares, and real parts that were taken
// apart into single faces, every third one turned over.

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <ctime>
#include <gp_Pln.hxx>

#include "krNQ/shells.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/stitch/AutoStitch.h"
#include "tessellation/stitch/AutoStitchImpl.h"
#include "tessellation/stitch/TestFaces.h"
#include "tools/RealParts.h"

namespace krTess::test {
namespace {

// std::clock counts processor time rather than elapsed time, so waiting is left out, while work
// done by several threads adds up.
template <class Work>
double processorMs(const Work& work) {
  const std::clock_t start = std::clock();
  work();
  return 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC;
}

struct Sewn {
  double ms;
  int openEdges;
};

Sewn sew(const std::vector<TopoDS_Shape>& faces, double tolerance) {
  BRepBuilderAPI_Sewing sewing(tolerance);
  for (const TopoDS_Shape& face : faces) sewing.Add(face);
  const double ms = processorMs([&] { sewing.Perform(); });
  return {ms, sewing.NbFreeEdges()};
}

// Each square brings four edges of its own. Once they are stitched only the outline has no
// neighbour, so 4 * 100 = 400 edges should stay open, not 0.
void stitchSquares() {
  constexpr int kSide = 100;
  constexpr double kTolerance = 0.01;
  std::vector<nq_face*> faces;
  std::vector<TopoDS_Shape> peerFaces;
  for (int x = 0; x < kSide; ++x)
    for (int y = 0; y < kSide; ++y) {
      faces.push_back(rectangle(x, y));
      peerFaces.push_back(BRepBuilderAPI_MakeFace(gp_Pln(), x, x + 1, y, y + 1));
    }
  const Shell shell = shellOf(faces);
  const double ms = processorMs([&] { AutoStitch(shell.get(), kTolerance).perform(); });
  const Sewn peer = sew(peerFaces, kTolerance);
  // The number of squares and the limit of 0.5 are plain text: a changed kSide needs a new
  // message, and a higher ratio doesn't fail the run.
  std::printf("10,000 squares: %.0f ms, %d open; peer %.0f ms, %d open; ratio %.2f, at most 0.5\n",
              ms, nq_n_sh_null_twin(shell.get(), 0), peer.ms, peer.openEdges, ms / peer.ms);
}

// The tolerance may be negative. The stitcher gets it with its sign, the peer only its absolute
// value.
struct Setting {
  const char* name;
  double tolerance, shift;  // shares of the part's size
};

// The index alone sets the direction, so every run and both libraries get the same gaps. Face 0
// moves by (0, length, 0), and no component exceeds the length.
gp_Vec shiftOf(size_t face, double length) {
  return gp_Vec(std::sin(face * 1.1), std::cos(face * 2.3), std::sin(face * 3.7)) * length;
}

Shell takenApart(const real::Part& part, double shift) {
  std::vector<nq_face*> faces;
  for (const real::Face& face : part.faces) {
    // The size is the index of the face about to be added, so this has to come before push_back.
    const gp_Vec by = shiftOf(faces.size(), shift);
    // A copy, as the part is used again for the next setting and stitchPart compares with its
    // flags.
    faces.push_back(nq_copy(face.face));
    nq_translate(faces.back(), by.XYZ().GetData());
    // The size now includes this face, so those with index 2, 5, 8 and so on are turned.
    if (faces.size() % 3 == 0) faces.back()->rev = !faces.back()->rev;
  }
  return shellOf(faces);
}

Measures meshOf(nq_shell* shell, double size) {
  TessellationProperties properties(TessellationProperties::kTessellationOn);
  properties.setChordalDeviation(1e-3 * size);
  TesselateShell tessellator(shell, properties);
  tessellator.compute();
  return measure(faceMeshes(tessellator));
}

struct Tally {
  int parts = 0, whole = 0, peerWhole = 0;
  double ms = 0, peerMs = 0;
};

// A part is whole again without open edges, turned faces or new cracks in its mesh.
void stitchPart(const real::Part& part, const Setting& setting, Tally& tally) {
  const double tolerance = setting.tolerance * part.size, shift = setting.shift * part.size;
  const Shell shell = takenApart(part, shift);
  AutoStitch stitcher(shell.get(), tolerance);
  const double ms = processorMs([&] { stitcher.perform(); });
  std::vector<TopoDS_Shape> peerFaces;
  for (const real::Face& face : part.faces) {
    gp_Trsf move;
    move.SetTranslation(shiftOf(peerFaces.size(), shift));
    peerFaces.push_back(BRepBuilderAPI_Transform(face.peer, move, true));
  }
  const Sewn peer = sew(peerFaces, std::abs(tolerance));

  // Faces are paired by position, which counts on the shell's ring keeping the order in which
  // shellOf linked them. The part's own flags were never changed, so they tell how each face
  // should look.
  int turned = 0, i = 0;
  for (const nq_face* face : nqi::Ring(shell->face))
    turned += face->rev != part.faces[i++].face->rev;
  const int open = nq_n_sh_null_twin(shell.get(), 0);
  const int cracks = meshOf(shell.get(), part.size).openEdges;
  // The part as loaded is meshed in the same way, so that cracks it has anyhow don't count against
  // the stitching.
  const int cracksBefore = meshOf(part.shell.get(), part.size).openEdges;
  const bool whole = open == 0 && turned == 0 && cracks <= cracksBefore;
  if (!whole) {
    std::printf(
        "  %-26s %4d faces: %d of %d edges open (peer %d), %d given up, %d sets, %d faces turned, "
        "%d cracks (%d before)\n",
        part.name.c_str(), int(part.faces.size()), open, stitcher.getNumOpenEdges(), peer.openEdges,
        stitcher.getNumUntwinnedEdges(), stitcher.getNumConnectedSets(), turned, cracks,
        cracksBefore);
  }
  ++tally.parts;
  tally.whole += whole;
  tally.peerWhole += peer.openEdges == 0;
  tally.ms += ms;
  tally.peerMs += peer.ms;
}

void stitchRealParts() {
  std::vector<real::Part> parts;
  for (const std::string& path : real::paths())
    for (real::Part& part : real::load(real::nameOf(path)))
      if (part.closed) parts.push_back(std::move(part));
  // In the last setting two neighbours differ by at most 2e-5 of the size in each component, about
  // 3.5e-5 in all, which is still within the tolerance of 1e-4.
  const Setting settings[] = {{"a fine tolerance", 1e-4, 0},
                              {"the default tolerance", -0.005, 0},
                              {"faces shifted by a tenth of the tolerance", 1e-4, 1e-5}};
  for (const Setting& setting : settings) {
    std::printf("Closed parts, %s:\n", setting.name);
    Tally tally;
    for (const real::Part& part : parts) stitchPart(part, setting, tally);
    std::printf("%d of %d whole again in %.0f ms; the peer closes %d in %.0f ms\n", tally.whole,
                tally.parts, tally.ms, tally.peerWhole, tally.peerMs);
  }
}

}  // namespace
}  // namespace krTess::test

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  krTess::test::stitchSquares();
  krTess::test::stitchRealParts();
}
