#include "modeldefn/curvenet/editing/CurveEditor.h"

#include <map>

#include "krNQ/functions.h"
#include "modeldefn/curvenet/editing/ConstraintSolver.h"
#include "modeldefn/curvenet/editing/CurveStretch.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {
namespace {

using nqv::Vec;
using Leaders = std::vector<Constraint*>;  // by rising parameter

// The stretch is one polynomial through them, which swings more and more with their number.
constexpr size_t kMostLeaders = 8;

Leaders leadersOf(const kr::list<Constraint*>& constraints) {
  std::map<double, Constraint*> byParameter;
  for (Constraint* constraint : constraints)
    if (byParameter.size() < kMostLeaders) byParameter.emplace(constraint->param[0], constraint);
  Leaders leaders;
  for (const auto& [t, constraint] : byParameter) leaders.push_back(constraint);
  return leaders;
}

// The parameters stay when two targets coincide, since the two would come to share one. Constraints
// that are one with a leader go with it: hardly apart they would throw the curve far away.
void spaceByChords(const Leaders& leaders, const kr::list<Constraint*>& constraints) {
  std::vector<double> way{0};
  for (size_t k = 1; k < leaders.size(); ++k) {
    const double chord = nq_v_dist(leaders[k - 1]->pos, leaders[k]->pos, 3);
    if (!(chord > NQ_tol_dist)) return;
    way.push_back(way.back() + chord);
  }
  const nqv::Interval range{leaders.front()->param[0], leaders.back()->param[0]};
  std::map<Constraint*, double> slides;
  for (size_t k = 1; k + 1 < leaders.size(); ++k)
    for (Constraint* constraint : constraints)
      if (constraint->param[0] == leaders[k]->param[0] && constraint->has_target_of(*leaders[k]))
        slides[constraint] = range.at(way[k] / way.back());
  for (const auto& [constraint, t] : slides) {
    const double param[] = {t, 0};
    constraint->set_param(param);
  }
}

bool spanAll(const Leaders& leaders, const kr::list<Constraint*>& constraints) {
  return std::ranges::all_of(constraints, [&](const Constraint* c) {
    return c->param[0] >= leaders.front()->param[0] && c->param[0] <= leaders.back()->param[0];
  });
}

bool stretch(nq_spline* curve, const Leaders& leaders, bool rigid) {
  double from[kMostLeaders][3], to[kMostLeaders][3], t[kMostLeaders];
  for (size_t k = 0; k < leaders.size(); ++k) {
    t[k] = leaders[k]->param[0];
    nqv::store(nqv::pointAt(curve, t[k]), from[k]);
    std::copy_n(leaders[k]->pos, 3, to[k]);
  }
  return curveStretch(curve, int(leaders.size()), from, to, t, rigid, false);
}

// Whether the stretch has thrown some place much farther than any target is away. Its polynomial
// does that when constraints lie close together beside a wide gap or a free end.
bool swings(const nq_spline* given, const nq_spline* stretched, const Leaders& leaders) {
  constexpr double kMostSwing = 4;  // even rows of eight come to 1.7
  const nqv::Interval domain = nqv::domainOf(given);
  std::vector<double> places{domain.t0, domain.t1};
  double farthest = 0;
  for (const Constraint* leader : leaders) {
    places.push_back(leader->param[0]);
    const Vec gap = Vec(leader->pos) - nqv::pointAt(given, places.back());
    farthest = std::max(farthest, gap.length());
  }
  std::ranges::sort(places);
  return std::ranges::any_of(nqv::divideSpans(places, 4), [&](double t) {
    const Vec move = nqv::pointAt(stretched, t) - nqv::pointAt(given, t);
    return move.length() > kMostSwing * farthest;
  });
}

}  // namespace

CurveEditor::CurveEditor(krNQ::nqCompactSpline& curve, int flags)
    : ObjectEditor(flags), m_curve(curve) {
  KR_CHECK(curve.dim <= 3);
  if (isOn(kQuintic)) krNQ::raiseDegree(curve, 5);
}

void CurveEditor::update_constraint_dir(Constraint* constraint, const double* dir, double scale) {
  const Vec derivative = scale * Vec(dir), tangent = nqv::unit(derivative);
  constraint->set_dir(&tangent.x);
  constraint->set_magn(derivative.length());
}

void CurveEditor::get_constraint_affected_cvs(Constraint* constraint, int* first, int* last) {
  if (!isOn(kAffectsAll)) return constraint->get_affected_cvs(first, last);
  *first = 0;
  *last = m_curve.getNumCVs() - 1;
}

void CurveEditor::revert_savedPositions() {
  if (!m_saved) return;
  m_curve = *m_saved;
  geometry_changed();
}

bool CurveEditor::preProcessGeom() {
  if (!isOn(kPreProcess)) return false;
  const Leaders leaders = leadersOf(get_constraint_list());
  if (isOn(kChordSpacing) && leaders.size() > 2) {
    spaceByChords(leaders, get_constraint_list());
    cleanup_solver();
  }
  if (!isOn(kStretch)) return true;
  const krNQ::OwnedSpline given(m_curve.toNQ()), work(nq_bs_copy(given));
  // Beyond the leaders the polynomial runs away, and the solver would bring back only the
  // constrained points.
  if (nq_get_form_bs(work) == 0 && !spanAll(leaders, get_constraint_list())) return false;
  const bool rigid = isOn(kRigidStretch) && leaders.size() == 2;
  if (!stretch(work, leaders, rigid)) return false;
  if (rigid || !swings(given, work, leaders)) {
    replace_input_geom(work);
  } else {  // left to the solver, which needs control points near each target
    for (const Constraint* leader : leaders)
      nq_bs_add_kn(leader->param[0], std::max(given->deg - 2, 1), given);
    replace_input_geom(given);
  }
  return true;
}

bool CurveEditor::set_solver_equivalences() { return solver()->set_curve_equivalences(); }

Constraint* CurveEditor::new_constraint(Constraint::Type type, const double* param) {
  return new CurveConstraint(m_curve.toNQ(), type, param);
}

void CurveEditor::replace_input_geom(nq_ob* geom) {
  auto* spline = static_cast<nq_spline*>(geom);
  if (spline->form != 0 && spline->form != 2) nq_set_form_bs(spline);
  m_curve.fromNQ(spline);
}

void CurveEditor::renew_constraint_geom() {
  const krNQ::NQSharedHandle<nq_spline> copy(m_curve.toNQ());
  for (Constraint* constraint : get_constraint_list())
    static_cast<CurveConstraint*>(constraint)->curve = copy;
}

}  // namespace krModeling
