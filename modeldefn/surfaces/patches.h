#pragma once

#include "krNQ/Owned.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/fit/surface_fitter.h"

// The steps that the fits of several surfaces have in common. The fitter must have a table.
namespace krModelDefn {

// A kernel object made for a fit; null after a failure.
template <class T>
struct kernel_fit {
  krNQ::Owned<T> shape;
  bool exact = false;
};

// Adds a copy. False for null.
bool addPatch(surface_fitter& fitter, const nq_surface* patch, bool exact);
// False also if the fitter asks for a lower degree or forbids the patch's weights.
bool addPatchAsAllowed(surface_fitter& fitter, const nq_surface* patch, bool exact);

// ---- Surfaces made of curves

// For the curves that a patch is built from: without weights if the patch may have none.
curve_fitter curveFitterFor(const surface_fitter& fitter);
// The range of a curve, as far as the curve reaches, as one clamped spline in space with the
// curve's parameters.
kernel_fit<nq_spline> fitProfile(curve_fitter fitter, curve* profile,
                                 const parametric_domain& range);

// The profile turned through the fitter's u domain, in degrees; v is the profile's parameter. It
// uses up half of the tolerance unless weights are allowed.
kernel_fit<nq_surface> revolve(const surface_fitter& fitter, const kernel_fit<nq_spline>& profile,
                               const krLinear::Point& origin, const krLinear::Vector& axis);
// Revolves the range of a curve that the fitter's v domain names.
kernel_fit<nq_surface> revolve(const surface_fitter& fitter, curve* profile,
                               const krLinear::Point& origin, const krLinear::Vector& axis);

// ---- Surfaces made of other surfaces

// The one patch that the basis gives for these ranges. It may cover more or less than they do.
kernel_fit<nq_surface> fitBasis(surface_fitter fitter, const surface* basis,
                                const parametric_domain& u, const parametric_domain& v);
// Cuts a patch of `basis` to what it has of the ranges; null if that is nothing. In a closed
// direction it goes on past its ends.
void trim(krNQ::OwnedSurface& patch, const surface& basis, const parametric_domain& u,
          const parametric_domain& v);

// Whether su x sv of a patch is opposed to the normal of the surface that it was fitted to.
bool runsAgainst(const krNQ::nqCompactSurface& patch, const surface& fitted);

// The least and the greatest parameters.
std::pair<krLinear::Point2, krLinear::Point2> cornersOf(const nq_surface* patch);
// Gives these two corners new parameters; a direction in which they fall is reversed. False if
// they are equal in one.
bool moveCorners(nq_surface* patch, const krLinear::Point2& first, const krLinear::Point2& last);

}  // namespace krModelDefn
