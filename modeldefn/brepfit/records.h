#pragma once

#include <deque>
#include <vector>

#include "krOS/AppOutput.h"
#include "modeldefn/brepfit/brep_fitter.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/fit/surface_curve_projector.h"
#include "modeldefn/topology/face.h"

// What the stages of a brep_fitter work on: a mirror of the input's topology, in which an edge is
// fitted once for all its faces and can be cut without touching the input. The input's entities are
// borrowed from `faces`.
namespace krModelDefn {

class pcurve;
class surface_curve;

using spline_list = std::vector<kr::Reference<b_spline_curve>>;

namespace impl {

struct face_info;

// A bound that uses an edge.
struct edge_use {
  face_info* face;
  int boundIndex;
};

// An edge of the input, or a piece of one.
struct edge_info {
  const krModelDefn::edge* edge = nullptr;
  const surface_curve* surfaceCurve = nullptr;  // its geometry, if it is one
  kr::Reference<b_spline_curve> curve;          // from the edge's start to its end
  bool pointSized = false;
  bool isUnfitted = false;     // its curve can't be
  std::vector<edge_use> uses;  // a seam has the same bound twice
  nq_tedge* owner = nullptr;   // the first one built for it, which holds the curve in space

  bool isSeam() const {
    return uses.size() == 2 && uses[0].face == uses[1].face &&
           uses[0].boundIndex == uses[1].boundIndex;
  }
};

// One passage of a bound over an edge.
struct oriented_edge_info {
  edge_info* edgeInfo;
  const oriented_edge* orientedEdge;
  bool orientation;                             // against the edge, as the input's loop runs
  const krModelDefn::pcurve* pcurve = nullptr;  // on the face's surface
};

// A bound is walked so that the face lies to its left in the patch's (u, v).
struct face_bound_info {
  const face_bound* bound = nullptr;
  bool orientation = true;  // it is walked as the input's loop runs
  bool vertexLoop = false;
  krLinear::Point vertex;                         // of a vertex loop
  std::vector<oriented_edge_info> orientedEdges;  // in walking order, without point-sized ones

  // After the projection: the loop in (u, v), or the stretch of it between two sides of the domain.
  spline_list uvCurves;
  std::vector<int> uvEdgeIndex;  // for each the place in `orientedEdges`; -1 for a closing piece
  bool uvClosed = false;
  bool consumed = false;  // a boundary or a chain has taken it

  bool isOpen() const { return !uvClosed && !vertexLoop; }
};

struct face_info {
  const krModelDefn::face* face = nullptr;
  kr::Reference<krModelDefn::surface> part;  // of the face's surface, if only that is meant
  int faceIndex = -1;
  bool faceSense = true;  // the face's normal is Su x Sv of the patch
  std::vector<face_bound_info> bounds;
  const face_bound* outerBound = nullptr;  // the one that the input declares as such

  kr::Reference<surface_curve_projector> projector;  // until the face is built
  kr::Reference<b_spline_surface> surface;           // the patch
  std::vector<pole> poles;                           // of the patch
  // On a bounded surface: its bounds run the right way for sure.
  bool isOriented = false;
  double size = 0;  // the diagonal of the box around the bounds, or around the patch without any

  bool surfaceValid = true;
  bool invalidBoundary = false;  // a bound is no more than a point, or lacks the curve of an edge
  bool openLoop = false;         // a bound has a gap in space
  bool projectionFailed = false;
  bool strayed = false;  // a bound in (u, v) is far off the edges
  bool orientationProblem = false;
  bool endless = false;  // the bounds leave it open toward where the surface has no end
  int unpairedEdges = 0;

  const krModelDefn::surface* geometry() const {
    return part ? part.get() : face->getFaceGeometry();
  }
  bool isUsable() const { return surfaceValid && !invalidBoundary; }
  // All bounds are holes in the whole surface.
  bool keepsRim() const { return isOriented && !outerBound; }
};

// All that one fit makes.
struct fit_results {
  std::vector<kr::Reference<const face>>
      completeFaces;                // the input's, or copies with what it lacks
  std::deque<edge_info> edgeInfos;  // the input's in the order of first use, then the pieces
  kr::vector<kr::Reference<b_spline_curve>> edgeCurves;  // of the input's edges, before any cut
  std::deque<face_info> faceInfos;
  krNQ::NQSharedHandle<nq_shell> shell;
  kr::vector<int> faceOfNQFace;  // the face index for each face of the shell

  bool closedShellMarkedOpen = false;
  int openFaceBoundaries = 0, projectionFailedFaces = 0, badOuterBoundaryFaces = 0;
  int orientationProblemFaces = 0, unpairedEdges = 0, pointSizedEdges = 0, poleEdges = 0;
  int unassignedBoundaries = 0, badFaces = 0, badSurfaces = 0;
};

class brep_fitter_impl : public fit_results {
 public:
  brep_fitter_impl(const curve_fitter& curves, const surface_fitter& surfaces)
      : curveFitter(curves), surfaceFitter(surfaces) {}

  double getFitTolerance() const;
  double getPointTolerance() const;  // smaller edges count as points
  // The fit tolerance, but between `factor` and a thousandth of the face's size.
  double faceTolerance(const face_info& info, double factor) const;
  bool isShellMeantClosed() const { return shellGiven && !shellOpen; }
  void giveUp(edge_info& info);  // its curve can't be fitted

  const curve_fitter curveFitter;
  const surface_fitter surfaceFitter;
  kr::vector<kr::Reference<const face>> faces;
  bool shellGiven = false, shellOpen = false, closedShellOuter = false;
  // A curve-bounded surface was added: where its basis has a rim, its loops may run either way.
  bool boundedSurface = false;
  brep_fitter::result status = brep_fitter::fit_not_run;
};

// The first stage: makes the records and fits the edges' curves.
void buildFaceRecords(brep_fitter_impl& fitter);
// Marks a closed shell as open unless every edge is used twice.
void checkClosedShellTwins(brep_fitter_impl& fitter);

// Fits the stretch of a curve, in space or in (u, v), that the edge's vertices cut from `measured`,
// which has the same parameters. Null if it can't be fitted.
kr::Reference<b_spline_curve> fitEdgeStretch(const curve_fitter& quality, curve* basis,
                                             const edge_curve& measured);

// Whether the bound is walked along the edge's curve, not against it.
inline bool sameOrientation(const face_bound_info& bound, const oriented_edge_info& use) {
  return bound.orientation == use.orientation;
}
void turnBound(face_bound_info& bound);
// Points along an edge as its bound passes it, without its end. They are close enough to tell which
// way a winding outline runs round.
std::vector<krLinear::Point> pointsAlong(const face_bound_info& bound,
                                         const oriented_edge_info& use);

template <class... Arguments>
void report(const Arguments&... arguments) {
  krOS::AppOutput::getInstance().error(arguments...);
}
// The line that names an entity, if it has a number in its file.
inline void reportId(int level, const char* format, const entity* named) {
  if (named->getStepID()) report(level, format, named->getStepID());
}

}  // namespace impl
}  // namespace krModelDefn
