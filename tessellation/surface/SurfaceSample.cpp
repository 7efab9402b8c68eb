/*
 * Evaluates a surface at a sample's parameters and links samples into sorted rows and columns.
 * Where the surface may have a crease, a sample carries one normal for each of the four quadrants
 * around it, built from derivatives of both sides. The row and column functions share one set of
 * link routines, which reach the links through the member pointers of a SampleChain.
 */
#include "tessellation/surface/SurfaceSample.h"

#include <utility>

#include "tessellation/EvalContext.h"

namespace krTess {

using krLinear::Vector;

namespace {

// A partial derivative that is smaller than this, beside the other one, marks a pole.
constexpr double kVanishingDerivativeTol = 1e-10;

// On the axis of a turned part, one derivative vanishes and so tells nothing of the normal. A
// little beside it does; -1 and 1 are the sides of smaller and larger parameters.
Vector normalBeside(const krNQ::nqCompactSurface& surface, krNQ::nqCompactSurfaceEval* context,
                    const krLinear::Point2& uv, const Vector& su, const Vector& sv, int sideU,
                    int sideV) {
  constexpr double kStep = 1e-6;  // of the domain
  const krLinear::Range2d domain = domainOf(surface);
  const krLinear::Point2 size = domain.size();
  // Multiplying by the size of the domain makes the two derivatives comparable however the
  // parameters are scaled.
  const double alongU = su.length() * size.x, alongV = sv.length() * size.y;
  krLinear::Point2 beside = uv;
  // If the derivative in v vanishes, the whole line in v collapses here, so the step has to go in
  // u. For a domain 100 wide it is 0.0001 long.
  if (alongV <= kVanishingDerivativeTol * alongU)
    beside.x += sideU * kStep * size.x;
  else if (alongU <= kVanishingDerivativeTol * alongV)
    beside.y += sideV * kStep * size.y;
  else
    return cross(su, sv);
  if (!domain.contains(beside)) return cross(su, sv);
  Vector u, v;
  surface.eval(context, beside.x, beside.y, nullptr, &u.x, &v.x);
  return cross(u, v);
}

// Walks on from the given sample and inserts the other before the first one that is not smaller. A
// sample that is already linked is left alone, so linking the same pair twice is harmless.
void linkSorted(const SampleChain& chain, SurfaceSample* from, SurfaceSample* sample) {
  const int axis = chain.axis;
  SurfaceSample* last = from;
  for (SurfaceSample* next; (next = last->*chain.next); last = next) {
    if (next == sample) return;
    if (sample->uv[axis] <= next->uv[axis]) return chain.insertBefore(sample, next);
  }
  // The sample may be part of another chain, which is then joined to this one.
  SurfaceSample* first = sample;
  // Goes back to the earliest sample of the other chain that still lies beyond our end. If ours
  // ends at 4 and theirs is 3, 5, 6, entered at 6, this stops at 5.
  while (first->*chain.previous && (first->*chain.previous)->uv[axis] > last->uv[axis])
    first = first->*chain.previous;
  SurfaceSample *theirs = first->*chain.previous, *ours = last->*chain.previous;
  // Of the two candidates before our end the nearer one becomes its predecessor. In the example 3
  // then leads to 4, and 4 to 5.
  if (theirs && (!ours || theirs->uv[axis] > ours->uv[axis])) {
    last->*chain.previous = theirs;
    theirs->*chain.next = last;
  }
  last->*chain.next = first;
  first->*chain.previous = last;
}

}  // namespace

// The successor must have a predecessor. Its old link is read twice and therefore replaced last.
void SampleChain::insertBefore(SurfaceSample* sample, SurfaceSample* successor) const {
  sample->*previous = successor->*previous;
  sample->*next = successor;
  successor->*previous->*next = sample;
  successor->*previous = sample;
}

// Needs a neighbour on both sides, so the ends of a chain cannot be taken out this way.
void SampleChain::remove(SurfaceSample* sample) const {
  sample->*previous->*next = sample->*next;
  sample->*next->*previous = sample->*previous;
  sample->*next = sample->*previous = nullptr;
}

// Parameters, point and normals keep their old values. The allocator sets the parameters after
// this, and the cleared flags mark the rest as not evaluated.
void SurfaceSample::reset() {
  m_flags = 0;
  state = kUnclassified;
  index = -1;
  setVisited(false);
  right = left = above = below = nullptr;
}

// The parameters are not copied, as the target already has its own and is found by them.
void SurfaceSample::copyFrom(const SurfaceSample& other) {
  point = other.point;
  normal = other.normal;
  m_flags = other.m_flags | kInitialized;
  state = other.state;
  index = other.index;
  visited = false;
  right = left = above = below = nullptr;
}

void SurfaceSample::set(const krNQ::nqCompactSurface& surface, krNQ::nqCompactSurfaceEval* context,
                        bool flipNormal, bool bothU, bool bothV) {
  const double sign = flipNormal ? -1 : 1;
  Vector su, sv, unit;
  // The tolerance is a global, so it is changed for this one call and put back at once.
  const double savedTol = std::exchange(NQ_tol_mach10, kVanishingDerivativeTol);
  surface.evalNormal(context, uv.x, uv.y, &point.x, &su.x, &sv.x, &unit.x);
  NQ_tol_mach10 = savedTol;
  normal = unit * sign;
  setInitialized();
  // Without a crease in either direction one normal serves all four quadrants, which saves the
  // second evaluation.
  if (!bothU && !bothV) {
    normalBelow = normalLeft = normalBelowLeft = normal;
    return;
  }
  Vector suLeft, svBelow;
  surface.eval_n(context, uv.x, uv.y, false, false, nullptr, &suLeft.x, &svBelow.x);
  const auto beside = [&](const Vector& u, const Vector& v, int sideU, int sideV) {
    return normalBeside(surface, context, uv, u, v, sideU, sideV) * sign;
  };
  // Each quadrant combines the derivatives of its own sides. The signs tell normalBeside which way
  // to step if one of them vanishes.
  normal = beside(su, sv, 1, 1);
  normalBelow = beside(su, svBelow, 1, -1);
  normalLeft = beside(suLeft, sv, -1, 1);
  normalBelowLeft = beside(suLeft, svBelow, -1, -1);
  if (bothU) setBothUNormals();
  if (bothV) setBothVNormals();
}

// Each direction is tested at the middle of the other, so that a corner sample gets only the flags
// of sides that are themselves poles.
void SurfaceSample::setPoles(const krNQ::nqCompactSurface& surface) {
  const krLinear::Point2 middle = domainOf(surface).mid();
  if (surface.atPole(uv.x, middle.y)) setUPole();
  if (surface.atPole(middle.x, uv.y)) setVPole();
}

void SurfaceSample::setSampleRight(SurfaceSample* sample) { linkSorted(kSampleRows, this, sample); }

void SurfaceSample::setSampleAbove(SurfaceSample* sample) {
  linkSorted(kSampleColumns, this, sample);
}

}  // namespace krTess
