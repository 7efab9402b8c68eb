// Crossings are searched through three levels of boxes: loops, runs of samples, segments.
#include "tessellation/boundary/BoundaryChecks.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "nq/nq_topo.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

using krLinear::epsilonTol;
using krLinear::Point2;
using Loop = ShellBoundaryTesselation;
using Loops = ShellFaceTesselation::Loops;

namespace {

// Each pass quarters how far a chord lies from its curve. What still crosses after these is taken
// to cross in truth.
constexpr int kCrossingPasses = 4, kEnclosurePasses = 5;

// Segments are named by the sample at which they start.
using Segments = std::vector<BoundaryUVPoint*>;

void refine(const Segments& segments) {
  // With their ends as they are now: a seam's twin, which is refined along, may be listed too.
  std::vector<std::pair<BoundaryUVPoint*, BoundaryUVPoint*>> chords;
  for (BoundaryUVPoint* start : segments)
    chords.emplace_back(start, start->getOwner()->sampleAfter(start));
  // A chord can be listed twice, or be split already through its twin. Its start then has another
  // successor than the recorded end, and it is left alone, so one pass doesn't refine it again.
  for (const auto& [start, end] : chords)
    if (ShellEdgeTesselation* edge = start->getOwner(); edge->sampleAfter(start) == end)
      edge->refineBetween(*start, *end);
}

// Appends the start samples of both segments for each crossing pair, so that refine() works on
// either side. A segment that crosses several others is listed several times.
void intersectRuns(const BoundaryUVPointGroup& groupA, int runA, const BoundaryUVPointGroup& groupB,
                   int runB, Segments& found) {
  const kr::vector<BoundarySample>&a = groupA.getSamples(), &b = groupB.getSamples();
  const int firstB = groupB.getRunFirst(runB), lastB = groupB.getRunLast(runB);
  for (int i = groupA.getRunFirst(runA), lastA = groupA.getRunLast(runA); i < lastA; ++i) {
    const Point2 &a0 = a[i]->uv(), &a1 = a[i + 1]->uv();
    const krLinear::Range2d box = boxAround(a0, a1);
    if (!boxesMeet(box, groupB.getRunBox(runB), epsilonTol)) continue;
    // Within one loop a pair is tested once, and neighbours are left out because they share a
    // sample: for segment 3 the search starts at 5.
    for (int j = &a == &b ? std::max(firstB, i + 2) : firstB; j < lastB; ++j) {
      const Point2 &b0 = b[j]->uv(), &b1 = b[j + 1]->uv();
      // The last segment of a closed loop ends in the sample where segment 0 starts. That contact
      // is no crossing.
      if (a[i] == b[j + 1] || !boxesMeet(box, boxAround(b0, b1), epsilonTol)) continue;
      double t;
      Point2 point;
      bool single;
      if (doLineSegmentsIntersect(a0, a1, b0, b1, t, point, single, epsilonTol))
        found.insert(found.end(), {a[i].get(), b[j].get()});
    }
  }
}

// The two loops may be the same.
Segments crossingSegments(Loop& loopA, Loop& loopB) {
  Segments found;
  if (!boxesMeet(loopA.getUVBox(), loopB.getUVBox(), epsilonTol)) return found;
  const BoundaryUVPointGroup &a = loopA.getPointGroup(), &b = loopB.getPointGroup();
  for (int i = 0; i < a.getNumRuns(); ++i) {
    const krLinear::Range2d& own = a.getRunBox(i);
    if (!boxesMeet(own, loopB.getUVBox(), epsilonTol)) continue;
    b.anyRun([&](const krLinear::Range2d& box) { return boxesMeet(own, box, epsilonTol); },
             [&](int j) {
               // In a loop tested against itself, runs 2 and 5 are compared when i is 2 and
               // skipped when i is 5. Equal indices stay in, since a run can cross itself.
               if (&a != &b || j >= i) intersectRuns(a, i, b, j, found);
               // Not a hit for the search, which thus goes on to the other runs that meet this
               // box.
               return false;
             });
  }
  return found;
}

Segments allSegments(Loop& loop) {
  Segments segments;
  // The last sample only ends a segment: five samples make four segments.
  for (int i = 0; i < loop.getPoints().size() - 1; ++i)
    segments.push_back(loop.getPoints()[i].get());
  return segments;
}

// One or two chords lie on each other, and those of a thin crescent may have changed sides.
bool hasCollapsed(Loop& loop) {
  if (!loop.hasPolygon()) return true;
  // The product is negative when the sign of the area contradicts the direction of the boundary. A
  // zero area doesn't count here; checkBoundaries() tests for that at its end.
  return loop.runsBackwards() &&
         nq_get_bnd_dir(loop.getBoundary()) * polygonArea(loop.getUVs()) < 0;
}

// Searches and refines in turn, and returns true as soon as a search finds nothing. A chord
// refined in each pass lies at 1/64 of its first distance when the fourth search sees it.
bool refineUntilApart(Loop& a, Loop& b) {
  for (int pass = 0; pass < kCrossingPasses; ++pass) {
    Segments segments = crossingSegments(a, b);
    if (segments.empty()) {
      // Two different loops are done once nothing crosses. A single loop may have collapsed
      // without a crossing; no segment stands out then, so all of them are refined.
      if (&a != &b || !hasCollapsed(a)) return true;
      segments = allSegments(a);
    }
    refine(segments);
  }
  return false;
}

// Needs at least one sample. Squared distances are enough for comparing, and of equally near
// segments the first wins.
BoundaryUVPoint* nearestSegment(Loop& loop, const Point2& uv) {
  const kr::vector<BoundarySample>& points = loop.getPoints();
  BoundaryUVPoint* nearest = points[0].get();
  double least = std::numeric_limits<double>::infinity();
  for (int i = 0; i + 1 < points.size(); ++i) {
    const krLinear::ParamLine chord(krLinear::Point(points[i]->uv()),
                                    krLinear::Point(points[i + 1]->uv()));
    const double gap = distance2(chord.projectBounded(uv, 0, 1), krLinear::Point(uv));
    if (gap < least) least = gap, nearest = points[i].get();
  }
  return nearest;
}

// A hole near a curved outline may lie between the curve and its chord.
bool innerBoundariesInside(const Loops& loops) {
  Loop& outer = *loops[0];
  // A hole counts as outside only if this holds for all its samples. One that lies partly inside
  // is left to the later test for crossings between loops.
  const auto isOutside = [&outer](const BoundarySample& sample) {
    return outer.classifyPoint(sample->uv()) == krGeom::kOutsidePolygon;
  };
  for (int pass = 0; pass < kEnclosurePasses; ++pass) {
    Segments segments;
    for (int i = 1; i < loops.size(); ++i)
      if (loops[i]->isValid() && std::ranges::all_of(loops[i]->getPoints(), isOutside))
        segments.push_back(nearestSegment(outer, loops[i]->getUVBox().mid()));
    if (segments.empty()) return true;
    // Only the outer loop is refined, near the middle of each stray hole's box. Two holes may name
    // the same segment; refine() copes with that.
    refine(segments);
  }
  return false;
}

std::vector<int> laterLoopsNear(const ShellFaceTesselation& face, int loop) {
  std::vector<int> near;
  face.getHoleTree().forEachMeeting(face.getBoundary(loop).getUVBox(), [&](int other) {
    if (other > loop) near.push_back(other);
  });
  // Sorted so that the order of checks and reports doesn't depend on how the tree is walked.
  std::ranges::sort(near);
  return near;
}

}  // namespace

// The order matters: loops that cross themselves are marked first, and the later steps pass over
// them. Holes are brought inside before loops are compared in pairs, and areas are judged last, on
// the refined samples.
void checkBoundaries(const ShellFaceTesselation& face, int faceNumber, int faceCount) {
  const Loops& loops = face.getBoundaries();
  if (loops.isEmpty()) return;
  const auto report = [=](const char* problem) {
    krOS::AppOutput::getInstance().error(1, "Face %d of %d: %s\n", faceNumber, faceCount, problem);
  };

  for (const auto& loop : loops) {
    if (!loop->isValid() || refineUntilApart(*loop, *loop)) continue;
    loop->markInvalid();
    report("A boundary self intersects and is being marked invalid.");
  }

  // This is only reported; no loop is marked invalid for it.
  if (loops[0]->isValid() && !innerBoundariesInside(loops))
    report("Inner tessellated boundary is outside tessellated outer boundary.");

  for (int i = 0; i < loops.size(); ++i) {
    for (int j : laterLoopsNear(face, i)) {
      // Validity is asked anew for each pair, before any costly refinement. If loops 1 and 2
      // cross, loop 1 is not compared with loop 3 any more.
      if (!loops[i]->isValid() || !loops[j]->isValid() || refineUntilApart(*loops[i], *loops[j]))
        continue;
      loops[i]->markInvalid();
      loops[j]->markInvalid();
      report("Two boundaries intersect and are being marked invalid.");
    }
  }

  int firstWithoutArea = -1;
  // Runs through to loop 0 without stopping, so checkArea() is called on each valid loop and the
  // lowest index remains. With loops 1 and 3 lacking area there is one report, for loop 1; with 0
  // and 2, only the outer one is reported.
  for (int i = loops.size() - 1; i >= 0; --i)
    if (loops[i]->isValid() && !loops[i]->checkArea()) firstWithoutArea = i;
  if (firstWithoutArea == 0) report("Outer boundary has zero area.  Marking face invalid.");
  if (firstWithoutArea > 0) report("An inner boundary has zero area.  Ignoring that boundary.");
}

}  // namespace krTess
