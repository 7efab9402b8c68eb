#pragma once

#include "nq/nq_records.h"

// What the user asks of the shape of an aligned curve end or surface edge, and what the stages of
// one alignment tell each other; so calls at the same time need a record each. It owns nothing.
// Pairs hold the start and the end of the edge. An arm leads from the point on the edge to the
// tangent's control point, or to the curvature's.
struct zs_alignSlider {
  nq_surface* fitSrf = nullptr;  // the caller's surface to take the aligned rows from

  int tanArmMode = 0;               // 0 none, 1 tanArmLen, 2 tanArmLens
  nq_spline* tanArmLens = nullptr;  // lengths along the edge, a spline of one dimension
  double tanArmLen[2] = {1, 1};
  int tanArmLenIsAbs = 1;  // tanArmLen holds lengths, not factors of the present arms
  int tanArmApplyAbs = 0;  // the value between the ends is a length, not a factor

  int kArmMode = 0;  // 0 none, 1 keep the curvature, 2 kArmLen, 3 kArmLens
  nq_spline* kArmLens = nullptr;
  double kArmLen[2] = {1, 1};
  int kArmLenIsAbs = 1;
  int kArmApplyAbs = 0;

  double kNFactor = 1;     // on the master's normal curvature
  double kSideFactor = 1;  // on the sideways curvature
  int endAngleOn[2] = {};
  double endAngle[2] = {};  // degrees
  int endSideOn[2] = {};
  double endSideFactor[2] = {};  // on the sideways curvature at an end

  int blendOn = 0;        // the rows behind the aligned ones follow them
  int blendRows = 0;      // so many of them,
  int blendKeepRows = 0;  // or else all but so many
  double blendPower = 0;  // exponent of the fall-off

  // Recorded by the shaping of the arms.
  int endDone[2] = {};
  double tanFactorAt[2] = {1, 1};
  double tanLenAt[2] = {1, 1};
  double kFactorAt[2] = {1, 1};
  double kLenAt[2] = {1, 1};

  // Between the stages.
  int fitSrfInUse = 0;                // fitSrf passed its check, and fitSrfCopy is used
  int masterIsCallers = 1;            // 0 once a pass uses a master found by an earlier one
  int contactByFit = 1;               // the contact curve is fitted, not pulled back or intersected
  int mode = 2;                       // of the running alignment
  nq_surface* preAlignSrf = nullptr;  // the driver's copy of the slave as it came
  nq_surface* fitSrfCopy = nullptr;   // the driver's copy of fitSrf
  int quickEdgePass = 0;
  int armLensLocked = 0;  // no correction of the arms' lengths afterwards
  // The tangent arm: 0 projected into the master's tangent plane, -1 and 1 the two senses of
  // normal x edge direction, 2 the one of these that continues the master.
  int tanDirRule = 0;
};

// Sets all defaults. The driver's two surfaces stay.
inline void zs_align_init_alignSlider(zs_alignSlider* slider) {
  *slider = {.preAlignSrf = slider->preAlignSrf, .fitSrfCopy = slider->fitSrfCopy};
}
