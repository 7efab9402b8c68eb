/*
 * Runs the stitching of a shell from start to end. `perform` settles the tolerance, prepares the
 * shell and records its faces and open edges. Then it either only numbers the connected sets or
 * sends one AutoStitchImpl through edge tessellation, matching, orientation and the update of the
 * shell. Each step reads what earlier ones left in that struct, so their order is fixed. The
 * getters read the same struct after the run.
 */
#include "tessellation/stitch/AutoStitch.h"

#include <algorithm>

#include "krNQ/shells.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/stitch/AutoStitchImpl.h"

namespace krTess {
namespace {

constexpr double kDefaultToleranceShare = 0.005;  // of the shell's diagonal

// Has to run before the edge records, because faceOf looks faces up in faceIndex and throws for
// one that is not there. The list may still move while it grows, so nothing may keep an address in
// it until the loop is done.
void makeFaceRecords(AutoStitchImpl& stitcher) {
  for (nq_face* face : nqi::Ring(stitcher.shell->face)) {
    AutoStitchFace& record = stitcher.faces.emplace_back();
    record.nqFace = face;
    record.index = int(stitcher.faces.size()) - 1;
    record.reversed = face->rev != 0;
    stitcher.faceIndex[face] = record.index;
  }
}

// False, and no records, unless there are two edges that could be joined.
bool makeEdgeRecords(AutoStitchImpl& stitcher) {
  std::vector<nq_tedge*> open;
  for (const AutoStitchFace& face : stitcher.faces)
    forEachEdge(face.nqFace, [&](nq_tedge* edge) {
      if (isOpen(edge)) open.push_back(edge);
    });
  // A single open edge has no partner to join. The edge list then stays empty, which is why
  // getNumOpenEdges reports 0 for it.
  if (open.size() < 2) return false;
  // Sized once to its final length, so that later pointers to the records stay valid.
  stitcher.edges.resize(open.size());
  for (int i = 0; AutoStitchEdge & record : stitcher.edges) {
    record.tedge = open[i];
    record.face = &stitcher.faceOf(open[i]);
    record.index = i++;
  }
  return true;
}

void joinOpenEdges(AutoStitchImpl& stitcher) {
  const krOS::AppOutputStatusTab indent(0);
  const int numFaces = int(stitcher.faces.size());
  krUtil::Progress phase;
  PhaseTimer timer(2);
  stitcher.progress->subPhase(0.2, phase);
  tessellateEdges(stitcher, phase);
  timer.report("tessellation of %d edges on %d faces: %s\n", int(stitcher.edges.size()), numFaces);

  stitcher.progress->subPhase(0.8, phase);
  buildEdgeMatrix(stitcher, phase);

  PhaseTimer laterTimer(2);
  matchEdges(stitcher);
  laterTimer.report("edge/edge match: %s\n");
  orientFaces(stitcher);
  laterTimer.report("orientation of %d faces in %d connected set%s: %s\n", numFaces,
                    stitcher.numConnectedSets,
                    krOS::AppOutputStream::plural(stitcher.numConnectedSets));
  applyToShell(stitcher);
  laterTimer.report("applying autostitch details to shell: %s\n");
}

}  // namespace

AutoStitch::AutoStitch(nq_shell* shell, double tolerance)
    : m_impl(std::make_unique<AutoStitchImpl>()) {
  m_impl->shell = shell;
  m_impl->tolerance = tolerance;
  krNQ::nqCleanupShell(shell);
}

AutoStitch::~AutoStitch() = default;

void AutoStitch::setProgress(krUtil::Progress& progress) { m_impl->progress = &progress; }
void AutoStitch::setPreserveSurfaceNormal(bool preserve) {
  m_impl->preserveSurfaceNormal = preserve;
}
bool AutoStitch::isPreserveSurfaceNormal() const { return m_impl->preserveSurfaceNormal; }

void AutoStitch::perform() {
  AutoStitchImpl& stitcher = *m_impl;
  // Face records left by an earlier run mark the work as done, so a second call returns at once.
  const bool performed = !stitcher.faces.empty();
  if (!stitcher.shell || performed) return;
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  // Written as a negation so that NaN takes the default as well as negative values, while 0 is
  // kept. A box of 1 by 1 by 1 has a diagonal of 1.732 and gives a tolerance of 0.00866.
  if (!(stitcher.tolerance >= 0))
    stitcher.tolerance = kDefaultToleranceShare * boxDiagonal(stitcher.shell);
  output(2, "tolerance: %f\n", stitcher.tolerance);

  prepareShell(stitcher.shell);
  makeFaceRecords(stitcher);
  if (!makeEdgeRecords(stitcher)) return assignSetsWithoutMatching(stitcher);
  joinOpenEdges(stitcher);
  if (stitcher.numUntwinned == 0) return;
  output(
      "Autostitch: %d edges which were candidates for being twinned were not\n"
      "   due to problems in their orientation.  You may want to consider altering\n"
      "   the geometry to create a more water tight shell.\n",
      stitcher.numUntwinned);
}

int AutoStitch::getNumOpenEdges() const { return int(m_impl->edges.size()); }
int AutoStitch::getNumTwinnedEdges() const {
  // Counts edges, not joints: two edges joined to each other count as 2, and an edge with several
  // claims counts once.
  return int(std::ranges::count_if(
      m_impl->edges, [](const AutoStitchEdge& edge) { return !edge.claims.empty(); }));
}
int AutoStitch::getNumUntwinnedEdges() const { return m_impl->numUntwinned; }
int AutoStitch::getNumFaces() const { return int(m_impl->faces.size()); }
int AutoStitch::getNumConnectedSets() const { return m_impl->numConnectedSets; }
// Throws std::out_of_range for a number beyond the faces, and so for any number before `perform`.
int AutoStitch::getSetNum(int face) const { return m_impl->faces.at(face).setNumber; }

}  // namespace krTess
