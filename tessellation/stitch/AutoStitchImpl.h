#pragma once

#include <unordered_map>
#include <vector>

#include "geometry/curves/PolylineQueries.h"
#include "krUtil/Progress.h"
#include "nq/Ring.h"
#include "nq/nq_records.h"

// What the steps of stitching share. The records point at each other, so each list is complete
// before a later step takes addresses in it.
namespace krTess {

struct AutoStitchEdge;
struct AutoStitchFace;
struct AutoStitchFaceTwinEdge;

// The stretch along which one edge lies beside another. Ranges are parameters of their curves.
struct AutoStitchProjection {
  AutoStitchEdge *first = nullptr, *second = nullptr;
  double distanceTolerance = -1;
  krLinear::Range1d firstRange, secondRange;
  double area = -1;  // between the two
  double maxDistance = -1;
  bool reversed = false;  // they run against each other
  double length = -1;     // along the second
  double score = -1;      // the mean distance, from both sides added up

  double rank = -1;        // the lowest claims its edges first
  bool suitsFaces = true;  // they run against each other once the faces are turned

  // How much of each edge is covered, from 0 to 1.
  double firstFraction() const;
  double secondFraction() const;
};

// A stretch of an edge that a match has won.
struct EdgeClaim {
  const AutoStitchProjection* projection;
  bool onFirst;
  krLinear::Range1d range;
  AutoStitchFaceTwinEdge* side = nullptr;  // set by the orientation

  AutoStitchEdge& ownEdge() const { return onFirst ? *projection->first : *projection->second; }
  AutoStitchEdge& otherEdge() const { return onFirst ? *projection->second : *projection->first; }
};

// An open edge.
struct AutoStitchEdge {
  nq_tedge* tedge = nullptr;
  AutoStitchFace* face = nullptr;
  int index = -1;

  krGeom::Polyline polyline;
  krGeom::PolylineBBoxCache boxCache;
  double length = -1;

  double fineTolerance = -1;     // what its own size asks for
  double chordalTolerance = -1;  // of the polyline
  double matchTolerance = -1;    // points closer than this are one
  double gapTolerance = -1;      // the widest gap that makes sense at its size

  std::vector<EdgeClaim> claims;  // by rising parameter
  std::vector<nq_tedge*> pieces;  // what it has been divided into
};

// One face's side of a joint: an edge that had a twin already, or a claim.
struct AutoStitchFaceTwinEdge {
  nq_tedge* tedge = nullptr;
  EdgeClaim* claim = nullptr;
  AutoStitchFaceTwinEdge* partner = nullptr;  // null once the joint is given up
  AutoStitchFace* face = nullptr;
  bool ownsCurve = false;    // it holds the curve in space that serves both
  bool againstEdge = false;  // it runs against that curve
};

struct AutoStitchFace {
  nq_face* nqFace = nullptr;
  int index = -1;
  int setNumber = -1;
  bool reversed = false;    // against its surface, after the flip
  bool flip = false;        // it is to be turned over
  bool isTurned = false;    // against its neighbours, joined or not
  bool incomplete = false;  // not all of its boundary is joined
  double cost = -1;         // low for faces that fit their neighbours well
  std::vector<AutoStitchFaceTwinEdge> twinEdges;
};

struct AutoStitchImpl {
  nq_shell* shell = nullptr;
  double tolerance = -1;
  bool preserveSurfaceNormal = false;
  krUtil::Progress ownProgress;
  krUtil::Progress* progress = &ownProgress;

  std::vector<AutoStitchFace> faces;  // in the order of the shell
  std::unordered_map<const nq_face*, int> faceIndex;
  std::vector<AutoStitchEdge> edges;
  std::vector<AutoStitchProjection> matches;
  int numConnectedSets = 0;
  int numUntwinned = 0;

  AutoStitchFace& faceOf(const nq_tedge* edge) { return faces[faceIndex.at(edge->bnd->face)]; }
};

inline bool isOpen(const nq_tedge* edge) { return edge->crv && !edge->twin; }

template <class Visit>
void forEachEdge(const nq_face* face, const Visit& visit) {
  for (const nq_boundary* boundary : nqi::Ring(face->bnd))
    for (nq_tedge* edge : nqi::Ring(boundary->te)) visit(edge);
}

// Of the kernel's box; 0 for an object without one.
double boxDiagonal(const nq_ob* object);

// ---- The steps, in their order

// ShellPreparation.cpp
void prepareShell(nq_shell* shell);
// EdgeMatching.cpp: fill in the edges' tolerances and polylines; then the matches.
void tessellateEdges(AutoStitchImpl& stitcher, krUtil::Progress& progress);
void buildEdgeMatrix(AutoStitchImpl& stitcher, krUtil::Progress& progress);
// EdgeClaims.cpp: turns the matches into claims that do not overlap.
void matchEdges(AutoStitchImpl& stitcher);
// Orientation.cpp: numbers from 0 on for the faces that hang together by twins.
std::vector<int> findTwinnedSets(const AutoStitchImpl& stitcher);
// The joints, flips and sets; or the sets alone when nothing is open.
void orientFaces(AutoStitchImpl& stitcher);
void assignSetsWithoutMatching(AutoStitchImpl& stitcher);
// ShellUpdate.cpp
void applyToShell(AutoStitchImpl& stitcher);

}  // namespace krTess
