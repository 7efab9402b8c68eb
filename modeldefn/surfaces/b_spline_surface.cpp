/*
 * Wraps a krNQ patch as a surface entity that can be evaluated, searched, fitted, printed and
 * edited. Methods that read m_patch directly first call update() or getSurface(), so that a
 * derived class can compute its patch on demand. The form, the knot type and the search tree are
 * found at the first request and kept, until replaceSurface drops them. The free functions that
 * edit work on a copy of the patch and hand it to replaceSurface, so listeners hear of the change.
 */
#include "modeldefn/surfaces/b_spline_surface.h"

#include "krNQ/functions.h"
#include "modelbase/entity/dump_file.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/fit/surface_fitter.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSurface;

namespace {

// Keeps only a distance limit of its own and sends each search to the surface. It therefore shares
// the surface's tree and follows a replacement of the patch.
class b_spline_surface_point_projector : public surface_point_projector {
 public:
  explicit b_spline_surface_point_projector(const b_spline_surface* target)
      : surface_point_projector(target), m_patch(*target) {}

  bool project(const Point& p, double& u, double& v) override {
    return m_patch.projectWithin(m_maxDistance, p, u, v);
  }

 private:
  const b_spline_surface& m_patch;
};

}  // namespace

b_spline_surface::b_spline_surface(const nqCompactSurface& patch, b_spline_surface_form form,
                                   knot_type knots, logical selfIntersect)
    : m_patch(patch), m_form(form), m_knotType(knots), m_selfIntersect(selfIntersect) {
  adjustClosePoles();
}

void b_spline_surface::replaceSurface(const nqCompactSurface& patch) {
  // A copy, since m_patch is about to be overwritten. The message holds bare pointers to this copy
  // and to m_patch, so a listener that wants the old patch later must copy it.
  const nqCompactSurface before = getSurface();
  // The tree was built for the old patch, and the next projection makes a new one.
  m_projector.reset();
  m_patch = patch;
  m_form = UnspecifiedSurfaceForm;
  m_knotType = UnspecifiedKnotType;
  // Before the message, so that listeners see the patch with its poles already adjusted.
  adjustClosePoles();
  b_spline_surface_modification change(this, before, m_patch);
  sendMessage(change);
}

void b_spline_surface::adjustClosePoles() {
  // The limit grows with the model: with a diagonal of 100, it is 1e-5.
  krNQ::adjustSrfEdgeAlmostPoles(m_patch, 1e-7 * box_diagonal(m_patch));  // single precision
}

b_spline_surface_form b_spline_surface::getSurfaceForm() const {
  update();
  // The result replaces the unspecified value, so later calls return it at once, until the patch
  // is replaced.
  if (m_form == UnspecifiedSurfaceForm) m_form = determine_spline_form(m_patch);
  return m_form;
}

knot_type b_spline_surface::getKnotType() const {
  update();
  if (m_knotType == UnspecifiedKnotType) m_knotType = determine_knot_type(m_patch);
  return m_knotType;
}

void b_spline_surface::getUKnots(kr::vector<double>& knots) const {
  const auto all = uKnotsOf(getSurface());
  krNQ::get_knot_array(all.data(), int(all.size()), knots);
}

void b_spline_surface::getVKnots(kr::vector<double>& knots) const {
  const auto all = vKnotsOf(getSurface());
  krNQ::get_knot_array(all.data(), int(all.size()), knots);
}

void b_spline_surface::getUKnots(kr::vector<int>& multiplicities,
                                 kr::vector<double>& values) const {
  const auto all = uKnotsOf(getSurface());
  // Splits the knots into distinct values and their counts: 0 0 0 1 1 1 becomes 0 1 with 3 3.
  krNQ::get_knot_mult_array(all.data(), int(all.size()), multiplicities, values);
}

void b_spline_surface::getVKnots(kr::vector<int>& multiplicities,
                                 kr::vector<double>& values) const {
  const auto all = vKnotsOf(getSurface());
  krNQ::get_knot_mult_array(all.data(), int(all.size()), multiplicities, values);
}

int b_spline_surface::onDomainEdge(double u, double v, double tolerance) const {
  const auto sideOf = [&](double t, const parametric_domain& domain, int least, int greatest) {
    // A place outside the domain counts as on the nearer side: on [0, 2], -0.5 gives the least
    // side. That side is tested first, so a domain shorter than the tolerance never gives both.
    if (t <= domain.min() + tolerance) return least;
    return t >= domain.max() - tolerance ? greatest : 0;
  };
  return sideOf(u, uDomain(), kLeastU, kGreatestU) | sideOf(v, vDomain(), kLeastV, kGreatestV);
}

void b_spline_surface::getUDomain(parametric_domain& domain) const {
  double start, end;
  getSurface().getUDomain(start, end);
  // Closed covers both values above 0, the merely closed 1 and the periodic 2.
  domain.set(start, end, m_patch.formU > 0);
}

void b_spline_surface::getVDomain(parametric_domain& domain) const {
  double start, end;
  getSurface().getVDomain(start, end);
  domain.set(start, end, m_patch.formV > 0);
}

bool b_spline_surface::valid(krString::CString* message) const {
  const auto refuse = [&](const char* reason) {
    // The caller may pass null if only the answer matters.
    if (message) *message = reason;
    return false;
  };
  if (getUSpans() < 1 || getVSpans() < 1)
    return refuse("b-spline surface has 0 spans in U or V.\n");
  constexpr double kNoLength = 1e-10;
  if (getUParametricLength() < kNoLength || getVParametricLength() < kNoLength)
    return refuse("b-spline surface has degenerate U or V domain.\n");
  return true;
}

void b_spline_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                            Vector& suv, Vector& svv) const {
  // The kernel writes three numbers from each x on, so the point and vector types must keep x, y
  // and z next to each other.
  getSurface().eval(u, v, &p.x, &su.x, &sv.x, &suu.x, &suv.x, &svv.x);
}

void b_spline_surface::eval(double u, double v, Point& p, Normal& n) const {
  Vector normal;
  getSurface().evalNormal(u, v, &p.x, &normal.x);
  // Only the normal heeds the orientation; the derivatives stay those of the patch.
  n = oriented(normal);
}

void b_spline_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  getSurface().eval(u, v, &p.x, &su.x, &sv.x);
}

void b_spline_surface::eval(double u, double v, Point& p) const { getSurface().eval(u, v, &p.x); }

int b_spline_surface::isSingular(double u, double v, double tolerance) const {
  // Has to run before poleU and poleV are read.
  getSurface().determineSingularities();
  // Shifting poleV by two puts the poles on the bits of side, so they can be matched with
  // onDomainEdge. A pole at the greatest v has poleV 2, and 2 << 2 is kGreatestV, 8; at a corner
  // whose sides are 9, 9 & 8 leaves that 8.
  const int poles = m_patch.poleU | m_patch.poleV << 2;
  return poles ? poles & onDomainEdge(u, v, tolerance) : 0;
}

bool b_spline_surface::projectWithin(double maxDistance, const Point& p, double& u,
                                     double& v) const {
  update();
  if (!m_projector) m_projector = std::make_unique<krNQ::nqCompactSurfacePointProjector>(m_patch);
  // Set for each search, since projectors with different limits share this one tree.
  m_projector->setMaxDistance(maxDistance);
  // Gives both a value even if the search writes none, as may happen on an empty surface.
  u = v = 0;
  const bool found = m_projector->project(p, u, v);
  constexpr double kAtKnot = 1e-8;  // what the search leaves uncertain
  // A result within 1e-8 of a knot becomes that knot exactly, so callers can compare it with
  // domain ends. nU spans have nU + 1 knots, hence the count.
  u = adjust_param_if_close_to_knot(m_patch.knotsU, m_patch.nU + 1, u, kAtKnot);
  v = adjust_param_if_close_to_knot(m_patch.knotsV, m_patch.nV + 1, v, kAtKnot);
  return found;
}

kr::Reference<surface_point_projector> b_spline_surface::createPointProjector() const {
  return new b_spline_surface_point_projector(this);
}

bool b_spline_surface::fitSurface(surface_fitter& fitter) const {
  // A surface without spans has nothing to copy. The call of getUSpans also brings m_patch up to
  // date for the next line.
  if (!getUSpans() || !fitter.allows(getUDegree(), getVDegree(), isRational())) return false;
  // A copy, because the fitter may change what it is given, for instance raise its degree, and
  // this surface must stay as it is.
  const kr::Reference copy = new b_spline_surface(m_patch, m_form, m_knotType, m_selfIntersect);
  // The constructor doesn't take the orientation, and without this the normals of a turned surface
  // would flip.
  copy->setOrientation(getOrientation());
  fitter.addSurface(copy, true);
  return true;
}

bool b_spline_surface::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_surface::dump(file, level, name)) return false;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  degree (u,v) = (%d, %d)\n", indent, getUDegree(), getVDegree());
  file.printf("%s  surface form = %s\n", indent, dump_b_spline_surface_form(getSurfaceForm()));
  file.printf("%s  knot type = %s\n", indent, dump_knot_type(getKnotType()));
  file.printf("%s  isPeriodic (u,v) = %s %s\n", indent, file.dump_bool(isUPeriodic()),
              file.dump_bool(isVPeriodic()));
  file.printf("%s  isSelfIntersect = %s\n", indent, file.dump_logical(m_selfIntersect));
  dump_kernel_text(file, level + 1, [this](auto line) { m_patch.print(line); });
  return true;
}

kr::Reference<b_spline_surface> create_b_spline_surface(const nqCompactSurface& patch,
                                                        b_spline_surface_form form,
                                                        logical selfIntersect) {
  return new b_spline_surface(patch, form, UnspecifiedKnotType, selfIntersect);
}

void raise_degree(b_spline_surface* edited, int uDegree, int vDegree) {
  // Leaves before the copy, so that listeners get no message when nothing would change.
  if (edited->getUDegree() >= uDegree && edited->getVDegree() >= vDegree) return;
  nqCompactSurface patch = edited->getSurface();
  krNQ::raiseDegree(patch, uDegree, vDegree);
  edited->replaceSurface(patch);
}

void reparameterise(b_spline_surface* edited, double u0, double u1, double v0, double v1) {
  nqCompactSurface patch = edited->getSurface();
  krNQ::reparameterise(patch, u0, u1, v0, v1);
  // Goes the whole way of a replacement, since the search tree knows only the old parameters.
  edited->replaceSurface(patch);
}

double box_diagonal(const nqCompactSurface& patch) {
  Point low, high;
  patch.getBoundingBox(&low.x, &high.x);
  return (high - low).length();
}

}  // namespace krModelDefn
