#pragma once

#include <optional>

#include "modeldefn/surfalign/rows/AlignSlider.h"
#include "modeldefn/surfalign/rows/EndFactors.h"

// The lengths of a column's arms, and where its curvature point goes when the tangent point moves.

namespace surfalign {

using nqv::isSound;
// Whether there are options, their numbers are finite, and the laws are there that its modes ask
// for.
bool isSound(const zs_alignSlider* options);
void forgetRecordedArms(zs_alignSlider& options);
double lawAt(const nq_spline* law, double fraction);

// V turned by an angle from the unit vector a towards b, which is at right angles to it.
Vec turned(const Vec& V, const Vec& a, const Vec& b, double angle);

// The curvature point once the tangent point has come from `before` to its place in the column.
//
// The arm turns about the unit normal N and scales as the tangent arm did, and keeps its height.
// With `tilt` it is first tipped into the plane as that was. Nothing when an arm is degenerate.
std::optional<Vec> zs_align_rotate_and_scale_CV2(bool tilt, const Vec& N, const Column& column,
                                                 const Vec& before);
// The arm turns about the edge's direction; it stays when a tangent arm lies along that.
Vec zs_align_transport_CV2(const Vec& edgeDirection, const Column& column, const Vec& before);

// Gives the arms of the column at s, 0 to 1 along the edge, the lengths that the options ask for.
// The ends record their values there, so they come before the columns between them. With a unit
// normal N, only the curvature towards it is kept. A column without tangent stays as it is.
void zs_align_slider_adjust_end_CVs(zs_alignSlider& options, double s, const EndFactors& factors,
                                    int continuity, const std::optional<Vec>& N, Column& column);

struct ArmLengths {
  double tangent = 0, curvature = 0;
};

// The change of parameter with which a slave goes on where a master's curve starts, away from it.
struct Continuation {
  // The one that gives these arms; nothing when the master has no tangent.
  static std::optional<Continuation> withArms(const ArmLengths& arms, const Derivatives& master,
                                              const EndFactors& slave);
  Column columnFor(const Derivatives& master, const EndFactors& slave) const;

  double speed = 0, acceleration = 0;
};

}  // namespace surfalign

// The arms at both ends of the slave's edge if its speed across it had everywhere the ratio to the
// master's that it has at the known end. All 0 when that cannot be told; the curvature arms for G1.
void zs_align_get_slave_armLens_via_master(int continuity, int knownEnd, const nq_surface* slave,
                                           int edgeNo, const nq_surface* master, int masterEdgeNo,
                                           double t0, double t1, double* tanLen0, double* tanLen1,
                                           double* kLen0, double* kLen1);
