#pragma once

#include "modeldefn/surfalign/rows/AlignSlider.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"

// One alignment of a slave's edge 0, as its stages hand it to each other. Their slave is clamped
// and has the unit square as its domain, and the driver has checked all input.
//
// The words of this folder:
// - The master stays as it is; the slave is bent until it continues the master across its edge 0.
// - A row of control points runs along the edge, u; row 0 is the edge.
// - A column runs from the edge into the slave, v. An arm goes from its point on the edge to one of
//   the next three: the first gives the tangent, the second the curvature.
// - A station is the column that one place of the edge should have. The fit makes rows through all.

namespace surfalign {

// Which point of the master a point of the slave's edge goes to.
enum AlignMode : int {
  kToNearest = 0,
  kAlongDirection = 1,
  kToEdge = 2,             // of the master's edge, the one in the plane of the cross curve
  kToEdgeByParameter = 3,  // the one at the same fraction of the parameter
  kRefitThenToEdge = 4,    // the same, after the slave has been rebuilt on the edge's knots
  kToCurve = 5,            // as kToEdge, on a curve in the master's parameter plane
  kToFittedCurve = 6,      // the slave's edge row is fitted to that curve first
  kRefitOnly = 7
};

// What the slave's side at an end of the edge follows.
enum EndCondition : int {
  kFreeEnd = 0,
  kFollowParameterLine = 1,
  kFollowBoundary = 2,      // of the master's face
  kFollowBoundaryFully = 3  // what the driver makes of kFollowBoundary
};

enum AlignResult : int {
  kAligned = 0,
  kInvalidInput = 1,
  kNoFit = 2,          // or a curvature arm could not be turned
  kNoMasterPoint = 3,  // or, of a slave that is aligned all the same, no contact curve
  kAtRightAnglesToMaster = 4
};

constexpr int kSquareArms = 2;  // a `tanDirRule`

struct AlignJob {
  const nq_ob* master = nullptr;        // a surface or a face
  const nq_surface* surface = nullptr;  // the master's
  int continuity = 0;                   // at most 2
  bool thirdOrder = false;              // follows, and needs room for the fourth point
  bool firstQuickStageOnly = false;
  int careful = 1;   // rounds of fitting; a single one adds no knots
  int fitCount = 0;  // the most spans that they make
  double distTol = 0, angleTol = 0;
  std::array<int, 2> ends{};
  int mode = kToEdge;
  Vec direction;  // unit
  int masterEdge = 0;
  Interval edgeRange;  // t0 meets the start of the slave's edge
  int armScale = 0;    // 1: the arms are proportional to the master's; 2: unless in mode kToEdge
  const nq_curve* uvCurve = nullptr;
  Interval curveRange;
  zs_alignSlider* options = nullptr;

  bool toEdge() const { return mode == kToEdge || edgeByParameter(); }
  bool edgeByParameter() const {
    return mode == kToEdgeByParameter || mode == kRefitThenToEdge || mode == kRefitOnly;
  }
  bool toCurve() const { return mode == kToCurve || mode == kToFittedCurve; }
  bool scalesArms() const {
    return toEdge() && (armScale == 1 || (armScale == 2 && mode != kToEdge));
  }
  // Even G0 carries the tangent points along, which gives the fit its normals.
  int columnDepth() const { return std::max(continuity, 1); }
};

// The aligned cross curve at one parameter of the slave's edge.
struct Station {
  double u = 0;
  double onEdge = 0;  // the fraction of the master's edge that it goes to by parameter
  Column column;
  Vec uv, normal;        // of the master
  Vec edgeDirection;     // unit, in its tangent plane
  double curvature = 0;  // to which the arms are bent
  double evenSpeed = 0;  // the second arm over the first where the speed across the edge is even
  double leg = 0;        // of the slave's own column, from the third point to the fourth
};

// How far an edge is from its master: the distance, and the sine of the angle between the normals.
struct EdgeGap {
  double distance = 0, angle = 0;

  bool within(const AlignJob& job) const {
    return distance < job.distTol && (job.continuity == 0 || angle < job.angleTol);
  }
};

}  // namespace surfalign
