/*
 * Runs a table of geometric operations over the faces of loaded CAD parts and prints one line of
 * counts and times for each. main wraps each face in a Subject and hands it, with a Tally, to the
 * functions in the table; those that work on single edges are called through forEdges. An
 * operation runs the kernel's call inside Tally::ours(), may run the same task inside
 * Tally::peer(), then measures the result outside the timers and reports it with Tally::count().
 * That order matters, because peer() and count() use the time left by the last ours().
 */
#include <BRepGProp.hxx>
#include <GeomAPI_IntCS.hxx>
#include <GeomAPI_IntSS.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomProjLib.hxx>
#include <Geom_Line.hxx>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <numeric>
#include <random>

#include "krNQ/nqCompactSurfacePointProjector.h"
#include "krNQ/shells.h"
#include "nq/Ring.h"
#include "nq/nq_fit.h"
#include "nq/nq_intersect.h"
#include "nqInternal/faces/AreaAndVolume.h"
#include "tools/RealParts.h"

// The kernel's operations on real CAD parts. For each: how many calls were tried, how many gave a
// wrong result as a success, how many said that they failed, the slowest call, and our processor
// time over the peer's. Results are measured with the peer's evaluation where it has the object.
//
// Arguments: a part of an operation's name, then a part of a file's name. With any, every bad case
// is listed. NO_PEER=1 leaves the peer's calls out.

namespace {

using real::Owned;

// The values index m_counts and the word table in Tally::count(), so their order must match both.
enum class Verdict { kRight, kWrong, kFailed };

// `done` is looked at first, so a caller may pass any `right` for a call that failed. refitCurve,
// for example, sets its gap to 0 when there is no curve, and that still counts as failed.
Verdict verdict(bool done, bool right) {
  return !done ? Verdict::kFailed : right ? Verdict::kRight : Verdict::kWrong;
}

template <class F>
double seconds(F work) {
  // A call shorter than one tick of the clock reads as 0, so single times of fast calls say little
  // and the sums say more.
  const std::clock_t start = std::clock();
  work();
  return double(std::clock() - start) / CLOCKS_PER_SEC;
}

// The counts of one operation.
class Tally {
 public:
  // Shared by all tallies. main sets both before the first operation runs.
  static inline bool sListsCases = false, sCallsPeer = true;

  explicit Tally(const char* name) : m_name(name) {}

  template <class F>
  void ours(F work) {
    // Kept for peer(), which adds it to the compared time, and for count(), which uses it to find
    // slow cases.
    m_last = seconds(work);
    m_slowest = std::max(m_slowest, m_last);
    m_all += m_last;
  }
  // The same task as in the last call of ours(). Slow ones are given to the peer only now and then.
  template <class F>
  void peer(F work, int every = 1) {
    // The counter is read before it is raised, so the first task is taken, then one in `every`:
    // with 20, tasks 0, 20, 40 and so on.
    if (!sCallsPeer || m_peerTasks++ % every) return;
    try {
      // Both sums grow only after the peer's work has returned. A task on which it throws enters
      // neither, so the ratio in print() compares the same tasks on both sides.
      m_peer += seconds(work);
      m_compared += m_last;
    } catch (const Standard_Failure&) {  // nothing to compare with
    }
  }

  // `measure` is whatever tells most about a bad case.
  void count(Verdict v, const std::string& where, double measure = 0) {
    ++m_counts[int(v)];
    // A right result gets past this line only if it took 0.2 s or more, which is why the word for
    // kRight below is "slow".
    if (!sListsCases || (v == Verdict::kRight && m_last < 0.2)) return;
    static constexpr const char* kWords[] = {"slow", "wrong", "failed"};
    std::printf("%s %s: %s, %g, %.3f s\n", m_name, where.c_str(), kWords[int(v)], measure, m_last);
    // Flushed at once, so that the list is complete up to the last case if a later call crashes or
    // hangs.
    std::fflush(stdout);
  }

  void print() const {
    std::printf("%-28s %7d %6d %6d %9.3f %9.3f", m_name, m_counts[0] + m_counts[1] + m_counts[2],
                m_counts[1], m_counts[2], m_slowest, m_all);
    // The ratio uses m_compared, not m_all, since the peer may have had only a sample of the
    // tasks. With no measurable peer time there is a dash in place of a division by zero.
    m_peer > 0 ? std::printf(" %9.3f\n", m_compared / m_peer) : std::printf("         -\n");
  }
  const char* name() const { return m_name; }

 private:
  const char* m_name;
  int m_counts[3] = {}, m_peerTasks = 0;
  double m_last = 0, m_slowest = 0, m_all = 0, m_compared = 0, m_peer = 0;
};

// One face of a part, as the operations get it.
struct Subject {
  // Only references are held, so the part must outlive the Subject. The face must be an element of
  // part.faces, and an edge given to name() one of face.edges, because their numbers come from
  // pointer differences.
  const real::Part& part;
  const real::Face& face;

  const nq_surface* surface() const { return face.face->srf; }
  std::string name() const { return part.name + " face " + std::to_string(&face - &part.faces[0]); }
  std::string name(const real::Edge& e) const {
    return name() + " edge " + std::to_string(&e - &face.edges[0]);
  }
  // As users set it: relative to the part, and above the gaps that the edge has anyway.
  double tol(const real::Edge& e) const { return std::max(1e-5 * part.size, 3 * e.te->tol); }
  // Without an edge there is no gap to allow for, so this is ten times tighter, with NQ_tol_dist
  // as the floor for small parts. A size of 100 gives 1e-4 here, if that is above the floor, and
  // at least 1e-3 for an edge.
  double tol() const { return std::max(1e-6 * part.size, NQ_tol_dist); }
  // Takes fractions from 0 to 1 of the surface's domain. nq_domain gives both lower bounds first
  // and then both upper ones, hence the pairs 0, 2 and 1, 3.
  gp_Pnt2d at(double f, double g) const {
    double d[4];
    nq_domain(surface(), d);
    return {std::lerp(d[0], d[2], f), std::lerp(d[1], d[3], g)};
  }
  // Evaluated on the peer's surface, so that an error in the kernel's own evaluation can't hide in
  // a check of its results.
  gp_Pnt image(const gp_Pnt2d& uv) const { return real::imageOf(*face.surface, uv); }
};

gp_Pnt pointOf(const nq_ob* curve, double t) {
  // Zeroed because uvOf() passes curves in the parameter plane, for which the third coordinate
  // need not be written.
  double P[3] = {};
  nq_eval1_0(t, curve, P);
  return {P[0], P[1], P[2]};
}
gp_Pnt2d uvOf(const nq_ob* curve, double t) {
  const gp_Pnt P = pointOf(curve, t);
  return {P.X(), P.Y()};
}
gp_Vec normalOf(const nq_surface* s, const gp_Pnt2d& uv, int* status = nullptr) {
  double P[3], N[3];
  const int result = nq_eval2_0normal(uv.X(), uv.Y(), s, 1, P, N);
  if (status) *status = result;
  return {N[0], N[1], N[2]};
}

// The largest f(t) at uneven places of a curve's interval.
template <class F>
double worstAlong(const nq_ob* curve, F f, int samples = 97) {
  // The result is never below 0. Some callers use this only as a walk along the curve: sines() and
  // coverage() collect their values inside f.
  double d[2], worst = 0;
  nq_domain(curve, d);
  for (int i = 0; i < samples; ++i) {
    // The shift of 0.37 keeps the samples off both ends and off the middle. With 97 samples the
    // first is at 0.0038 of the interval and the last at 0.9935.
    const double x = f(std::lerp(d[0], d[1], (i + 0.37) / samples));
    if (!(x <= worst)) worst = x;
  }
  return worst;
}

// ---- Curves

void insertKnots(const Subject& s, const real::Edge& e, Tally& tally) {
  // Insertion changes the spline itself, so it works on a copy: the part's own curve serves the
  // operations that follow.
  const Owned<nq_spline> copy(nq_copy(e.te->crv->first));
  const auto peer = Handle(Geom_BSplineCurve)::DownCast(e.curve->Copy());
  // The same places in the same order for both sides. 1e-4 makes a very short span at the start,
  // and 0.4999 one beside the knot just put at 0.5.
  const auto forKnots = [&](auto insert) {
    for (double f : {1e-4, 0.9, 0.5, 0.4999})
      insert(std::lerp(e.curve->FirstParameter(), e.curve->LastParameter(), f));
  };
  tally.ours([&] { forKnots([&](double t) { nq_bs_add_kn(t, 1, copy.get()); }); });
  tally.peer([&] { forKnots([&](double t) { peer->InsertKnot(t); }); });
  // A new knot must not change the shape, so the bound is far tighter than for a fit: 1e-7 for a
  // part of size 100.
  const double moved = worstAlong(
      copy.get(), [&](double t) { return pointOf(copy.get(), t).Distance(e.curve->Value(t)); });
  tally.count(verdict(true, moved < 1e-9 * s.part.size), s.name(e), moved);
}

void fitCurve(const Subject& s, const real::Edge& e, Tally& tally) {
  // Gives the fitter the point and the first derivative at t. It captures nothing, so that it can
  // serve as a plain function pointer, and the curve comes in through the user pointer.
  const auto evaluate = [](double t, void* curve, double* P, double* T) {
    return nq_eval1_1(t, static_cast<nq_curve*>(curve), P, T);
  };
  Owned<nq_spline> fit;
  int status = 0;
  tally.ours([&] {
    fit.reset(nq_bs_fit_pcrv(e.curve->FirstParameter(), e.curve->LastParameter(), evaluate,
                             e.te->crv, s.tol(), &status));
  });
  if (status == 8) return;  // shorter than the kernel's tolerance
  // Compares both curves at the same t, so a fit that has the right shape but other parameters
  // counts as wrong.
  const auto gapAt = [&](double t) { return pointOf(fit.get(), t).Distance(e.curve->Value(t)); };
  const double gap = fit ? worstAlong(fit.get(), gapAt) / s.tol() : 0;
  tally.count(verdict(status == 0, gap < 2), s.name(e), gap);
}

void refitCurve(const Subject& s, const real::Edge& e, Tally& tally) {
  // Ten times looser than for the other fits. The gap below is in units of this tolerance, as the
  // limit of 2 is.
  const double tol = 10 * s.tol();
  Owned<nq_spline> fit;
  tally.ours([&] { fit.reset(nq_bs_refit_simple_kn(e.te->crv->first, 3, tol, nullptr)); });
  const auto gapAt = [&](double t) { return pointOf(fit.get(), t).Distance(e.curve->Value(t)); };
  const double gap = fit ? worstAlong(fit.get(), gapAt) / tol : 0;
  tally.count(verdict(bool(fit), gap < 2), s.name(e), gap);
}

// ---- Curves on surfaces

void pushForward(const Subject& s, const real::Edge& e, Tally& tally) {
  nq_spline* made = nullptr;
  tally.ours([&] {
    rma_pushforward(s.surface(), e.te->pcrv, e.uv->FirstParameter(), e.uv->LastParameter(), s.tol(),
                    10, &made);
  });
  // The call hands its curve over through a raw pointer. Owned takes it here, outside the timer,
  // and frees it on return.
  const Owned<nq_spline> curve(made);
  const auto gapAt = [&](double t) { return pointOf(made, t).Distance(s.image(e.uv->Value(t))); };
  const double gap = made ? worstAlong(made, gapAt) / s.tol() : 0;
  tally.count(verdict(made, gap < 2), s.name(e), gap);
}

void pullBack(const Subject& s, const real::Edge& e, Tally& tally) {
  nq_pullback data;
  rma_pullback_record_init(&data, s.surface());
  // The edge's curve is asked for by function, since te->crv may be null here: forEdges runs this
  // for both sides of an edge.
  data.crv = nq_edge_of_te(e.te);
  data.tol = s.tol(e);
  const double t0 = e.curve->FirstParameter(), t1 = e.curve->LastParameter();
  nq_spline* made = nullptr;
  int status = 0;
  tally.ours([&] {
    rma_pullback_guts(&data, t0, nullptr, nullptr, t1, nullptr, nullptr, 10, &made, 0, &status);
  });
  tally.peer(
      [&] {
        // A copy, because Curve2d takes its tolerance by reference and may change it, while
        // data.tol is still needed for the check.
        double tol = data.tol;
        GeomProjLib::Curve2d(e.curve, t0, t1, s.face.surface, tol);
      },
      20);
  const Owned<nq_spline> uv(made);
  double d[4];
  nq_domain(s.surface(), d);
  const auto gapAt = [&](double t) {
    // In a closed direction the parameter is brought back into the domain by whole periods. In a
    // domain from 0 to 6, a 7 becomes 1 and a -1 becomes 5. An open direction is left alone. The
    // peer counts coordinates from 1, hence dir + 1.
    gp_Pnt2d at = uvOf(made, t);
    for (int dir : {0, 1})  // it may run on beyond a seam
      if (const double period = d[2 + dir] - d[dir]; (dir ? data.srf->formv : data.srf->formu) > 0)
        at.ChangeCoord().ChangeCoord(dir + 1) -=
            period * std::floor((at.Coord(dir + 1) - d[dir]) / period);
    return s.image(at).Distance(e.curve->Value(t));
  };
  const double gap = made ? worstAlong(made, gapAt) / data.tol : 0;
  tally.count(verdict(made && status == 0, gap < 2), s.name(e), gap);
}

// An edge lies on its own surface: the hits are its ends.
void meetOwnSurface(const Subject& s, const real::Edge& e, Tally& tally) {
  // Leaves out edges whose middle is within ten tolerances of their start, as their two ends are
  // too close together for this test.
  if (e.curve->StartPoint().Distance(e.curve->Value(
          std::midpoint(e.curve->FirstParameter(), e.curve->LastParameter()))) < 10 * s.tol(e))
    return;
  nq_csxh h{};
  h.crv = nq_edge_of_te(e.te);
  h.srf = s.face.face->srf;
  h.eps = s.tol(e);
  int status = 0;
  tally.ours([&] { status = nq_x_crv_srf_eps(&h); });
  // The count is tested first, so that `first` and `next` are there to be read. The hits must also
  // come in the order of the curve, its start before its end.
  const bool ends = h.n == 2 &&
                    pointOf(h.crv, h.first->t).Distance(e.curve->StartPoint()) < h.eps &&
                    pointOf(h.crv, h.first->next->t).Distance(e.curve->EndPoint()) < h.eps;
  tally.count(verdict(status == 0, ends), s.name(e), h.n);
  nq_db_csxdl_eps(&h.first);
}

// ---- Surfaces

// The normal at a pole is the one next to it.
void poleNormals(const Subject& s, Tally& tally) {
  for (int edge : {0, 1, 2, 3})
    for (double along : {0.1, 0.5, 0.83}) {
      if (!nq_q_srf_sing(s.surface(), edge)) continue;
      // A point beside the given edge of the domain, `by` of its width inside. Edges 0 and 2 are
      // the low and high end of v, 3 and 1 those of u. Edge 1 with `by` 0.003 and `along` 0.5
      // gives s.at(0.997, 0.5).
      const auto inside = [&](double by) {
        const double across = edge == 1 || edge == 2 ? 1 - by : by;
        return edge % 2 ? s.at(across, along) : s.at(along, across);
      };
      int status = 0;
      gp_Vec N;
      tally.ours([&] { N = normalOf(s.surface(), inside(0), &status); });
      // The neighbour is 0.3 % of the domain away, where the surface may already have turned a
      // little, hence the 5 degrees allowed below.
      const double degrees = status ? 0 : N.Angle(normalOf(s.surface(), inside(3e-3))) * 180 / M_PI;
      tally.count(verdict(status == 0, degrees < 5), s.name(), degrees);
    }
}

void offsetWithPole(const Subject& s, Tally& tally) {
  if (!s.surface()->poleu && !s.surface()->polev) return;
  const nq_mmbox* box = nq_box(s.surface());
  // The distance is a hundredth of the box's diagonal and the tolerance a tenth of that: a
  // diagonal of 50 gives 0.5 and 0.05.
  const double by = 0.01 * nq_v_dist(box->min, box->max, 3), tol = 0.1 * by;
  Owned<nq_surface> offset;
  int error = 0;
  tally.ours([&] { offset.reset(nq_srf_offset(s.surface(), by, tol, 0, &error)); });
  double gap = 0;
  for (int i = 0; offset && i < 49; ++i) {
    // The integer division i / 7 is meant: it is the row of a 7 by 7 grid and i % 7 the column.
    // For i = 10 that is row 1, column 3, at fractions 0.2 and 0.514.
    const gp_Pnt2d uv = s.at((i / 7 + 0.4) / 7, (i % 7 + 0.6) / 7);
    double P[3];
    nq_eval2_0(uv.X(), uv.Y(), offset.get(), P);
    // The offset is evaluated at the same uv as the surface, so it must keep the surface's
    // parameters as well as the distance.
    const gp_Pnt expected = s.image(uv).Translated(by * normalOf(s.surface(), uv));
    gap = std::max(gap, expected.Distance({P[0], P[1], P[2]}) / tol);
  }
  tally.count(verdict(offset && error == 0, gap < 2), s.name(), gap);
}

// Lines through known points of the surface, the first ones on its rim, at 3 to 90 degrees.
void castRays(const Subject& s, Tally& tally) {
  // Seeded with the face's number, so a face gets the same rays in each run, whatever the
  // arguments select. The division by 2 to the 32nd maps the generator's range to 0 up to, but not
  // including, 1.
  std::mt19937 random(unsigned(&s.face - &s.part.faces[0]));
  const auto uniform = [&] { return random() / 4294967296.0; };
  const double eps = 10 * s.tol();
  // One tree for all rays of the face: each call gets what the one before left in it. It may be
  // deleted only after the loop.
  nq_spa_tr* tree = nullptr;
  for (int i = 0; i < 8; ++i) {
    // Ray 0 goes through the upper end of u and ray 1 through the lower end of v.
    const double f = i == 0 ? 1 : uniform(), g = i == 1 ? 0 : uniform();
    const gp_Pnt2d uv = s.at(f, g);
    const gp_Pnt target = s.image(uv);
    const gp_Vec N = normalOf(s.surface(), uv);
    // Without a proper normal there is no angle to aim by, so the ray is left out and not counted.
    if (N.Magnitude() < 0.5) continue;
    // Even on a logarithmic scale, from 0.05 to 1.5 radians, so that grazing rays are common: half
    // of them are below 0.27, about 16 degrees.
    const double angle = 0.05 * std::pow(30, uniform());
    const gp_Vec across =
        gp_Vec(gp_Ax2(target, N).XDirection()).Rotated({target, N}, 7 * uniform());
    const gp_Vec D = std::sin(angle) * N + std::cos(angle) * across;
    // Starts one part size before the target. D has unit length, so the known hit must have a t
    // equal to the part's size, which is what the check below relies on.
    const gp_Pnt O = target.Translated(-s.part.size * D);
    nq_csx* hits = nullptr;
    int status = 0;
    tally.ours([&] {
      status = nq_x_ray_srf_eps(O.XYZ().GetData(), D.XYZ().GetData(), s.surface(), 0, eps, &tree,
                                nullptr, &hits);
    });
    tally.peer([&] { GeomAPI_IntCS(new Geom_Line(O, D), s.face.surface); }, 20);
    // Stays infinite when there is no hit, which makes the case wrong. Other hits of the same line
    // don't matter, as only the best one is kept.
    double nearest = HUGE_VAL;
    for (const nq_csx* hit : nqi::Ring(hits))
      nearest = std::min(nearest, (std::abs(hit->t - s.part.size) + hit->d) / eps);
    char text[99];
    std::snprintf(text, sizeof text, " at %.4f %.4f, angle %.3f", f, g, angle);
    tally.count(verdict(status == 0, nearest < 1), s.name() + text, nearest);
    nq_db_csxdl_eps(&hits);
  }
  nq_spa_tr_del(tree);
}

// A row of points above the surface: no foot may be farther than the one they were made from.
void projectPoints(const Subject& s, Tally& tally) {
  constexpr int kPoints = 100;
  const double height = 1e-3 * s.part.size;
  std::vector<gp_Pnt> points;
  for (int i = 0; i < kPoints; ++i) {
    const gp_Pnt2d uv = s.at((i + 0.5) / kPoints, 0.5 + 0.4 * std::sin(0.07 * i));
    points.push_back(s.image(uv).Translated(height * normalOf(s.surface(), uv)));
  }
  const krNQ::nqCompactSurface compact(s.surface());
  double uv[kPoints][2], worst = 0;
  bool found = true;
  // Making the projector is part of the time, while the compact surface is made beforehand and is
  // not.
  tally.ours([&] {
    krNQ::nqCompactSurfacePointProjector projector(compact);
    for (int i = 0; i < kPoints; ++i)
      found &= projector.project({points[i].X(), points[i].Y(), points[i].Z()}, uv[i][0], uv[i][1]);
  });
  tally.peer(
      [&] {
        GeomAPI_ProjectPointOnSurf projector(points[0], s.face.surface);
        for (const gp_Pnt& P : points) projector.Perform(P);
      },
      20);
  // Only the excess over the known height counts. A foot on a nearer part of the surface gives a
  // negative value and is right.
  for (int i = 0; found && i < kPoints; ++i)
    worst = std::max(worst, s.image({uv[i][0], uv[i][1]}).Distance(points[i]) - height);
  tally.count(verdict(found, worst < NQ_tol_dist), s.name(), worst);
}

// ---- Neighbours

// The sines of the angle between two faces along their edge: the least and the greatest.
std::pair<double, double> sines(const real::Edge& e) {
  // The edge must have a twin. `least` is collected inside the lambda while worstAlong() returns
  // the greatest.
  double least = 1;
  const auto sineAt = [&](double t) {
    const auto normal = [t](const nq_tedge* side) {
      // On a reversed side the curve in the parameter plane runs the other way, so the edge's
      // point at t = 2 is at -2 there.
      return normalOf(side->bnd->face->srf, uvOf(side->pcrv, side->rev ? -t : t));
    };
    // The sine is near 0 for normals that are opposite as well as for equal ones, so the faces'
    // orientations don't matter.
    const double sine = normal(e.te).CrossMagnitude(normal(e.te->twin));
    least = std::min(least, sine);
    return sine;
  };
  const double most = worstAlong(nq_edge_of_te(e.te), sineAt, 15);
  return {least, most};
}

double distanceFrom(const nq_surface* s, const gp_Pnt& P) {
  double uv[2] = {}, Q[3];
  rma_clspt_srf(s, P.XYZ().GetData(), 0, uv);
  nq_eval2_0(uv[0], uv[1], s, Q);
  return P.Distance({Q[0], Q[1], Q[2]});
}

// Walks over a surface from uv, in steps of a vector, until it or the other one ends. True when
// they stay within the tolerance of each other on the way.
bool stayTogether(const Subject& s, gp_Pnt2d uv, const gp_Vec& step, const nq_surface* other,
                  double tol) {
  // The limit ends walks that reach no border. They count as not staying together.
  for (int i = 0; i < 1000; ++i) {
    // The search on the surface starts from the current place, so that it goes on from there. Its
    // result becomes the next place.
    double foot[2] = {uv.X(), uv.Y()}, there[2], Q[3], N[3];
    const gp_Pnt from = s.image(uv);
    rma_clspt_srf(s.surface(), from.Translated(step).XYZ().GetData(), 20, foot);
    uv = {foot[0], foot[1]};
    const gp_Pnt P = s.image(uv);
    rma_clspt_srf(other, P.XYZ().GetData(), 0, there);
    nq_eval2_0normal(there[0], there[1], other, 1, Q, N);
    const gp_Vec gap(P, {Q[0], Q[1], Q[2]});
    // The part of the gap along the other surface's normal tells that the two have parted. This
    // must come before the next test, which takes a wide gap for a border.
    if (std::abs(gap * gp_Vec(N[0], N[1], N[2])) > tol) return false;
    // A wide gap that is not along the normal means that the other surface has ended. A step that
    // got less than half its length means that this one has.
    if (gap.Magnitude() > 2 * tol || P.Distance(from) < 0.5 * step.Magnitude()) return true;
  }
  return false;
}

// True when two surfaces have an area in common beside a point of an edge: then no curve is due.
// They bend alike there, or the area is so narrow that they have no room to part.
bool overlap(const Subject& s, const real::Edge& e, const nq_surface* other, double tol) {
  double d[4];
  nq_domain(s.surface(), d);
  const gp_Pnt2d uv = e.uv->Value(std::midpoint(e.uv->FirstParameter(), e.uv->LastParameter()));
  gp_Pnt P;
  gp_Vec Su, Sv;
  s.face.surface->D1(uv.X(), uv.Y(), P, Su, Sv);
  double L[3], T[3];
  nq_eval1_1(std::midpoint(e.curve->FirstParameter(), e.curve->LastParameter()),
             nq_edge_of_te(e.te), L, T);
  // The unit vector in the tangent plane at right angles to the edge. Its sign doesn't matter,
  // since both sides are tried.
  const gp_Vec across = normalOf(s.surface(), uv).Crossed({T[0], T[1], T[2]}).Normalized();
  const bool neverPart = stayTogether(s, uv, tol * across, other, tol) &&
                         stayTogether(s, uv, -tol * across, other, tol);
  for (double by : {-3 * tol, 3 * tol}) {
    double foot[2] = {uv.X(), uv.Y()};
    rma_clspt_srf(s.surface(), P.Translated(by * across).XYZ().GetData(), 20, foot);
    const gp_Pnt Q = s.image({foot[0], foot[1]});
    // A foot nearer than 2 tol means that this surface ends at the edge on this side, and one too
    // far from the other surface that nothing is shared here.
    if (Q.Distance(P) < 2 * tol || distanceFrom(other, Q) > tol) continue;
    if (neverPart) return true;
    double there[2], k[2][2];
    rma_clspt_srf(other, Q.XYZ().GetData(), 0, there);
    nq_curva_srf(foot[0], foot[1], s.surface(), &k[0][0], &k[0][1]);
    nq_curva_srf(there[0], there[1], other, &k[1][0], &k[1][1]);
    // Absolute values, because the sign depends on which way each surface's normal points.
    const double mine = std::abs(k[0][0] + k[0][1]), theirs = std::abs(k[1][0] + k[1][1]);
    // The last term lets two almost flat surfaces match. In a part of size 100, 0.10 and 0.11 are
    // alike, as 0.01 is below 0.021, while 0.10 and 0.15 are not.
    if (std::abs(mine - theirs) <= 0.1 * (mine + theirs) + 1e-3 / s.part.size) return true;
  }
  return false;
}

// How far the three curves of the segments are apart.
double disagreement(const nq_Hsegs& h, const real::Face& a, const real::Face& b) {
  // Each segment has a curve in space and one in each surface's parameters, compared at equal t.
  // uv0 belongs to the first surface given to the intersection and uv1 to the second. Without
  // segments the result is 0.
  double worst = 0;
  for (const nq_xseg* x : nqi::Ring(h.first))
    worst = std::max(worst, worstAlong(x->crv, [&](double t) {
                       const gp_Pnt P = pointOf(x->crv, t);
                       return std::max(P.Distance(real::imageOf(*a.surface, uvOf(x->uv0, t))),
                                       P.Distance(real::imageOf(*b.surface, uvOf(x->uv1, t))));
                     }));
  return worst;
}

// The share of an edge's points that have exactly one curve within `reach`.
double coverage(const nq_Hsegs& h, const nq_curve* edge, double reach) {
  constexpr int kSamples = 20;
  int covered = 0;
  const auto count = [&](double t) {
    const gp_Pnt P = pointOf(edge, t);
    // `near` counts segments within reach. `inner` counts those that pass close by with their
    // nearest point strictly inside, so two segments that merely join here don't count as a
    // double.
    int near = 0, inner = 0;
    for (const nq_xseg* x : nqi::Ring(h.first)) {
      double at, d[2];
      rma_clspt_crv(x->crv, P.XYZ().GetData(), 0, &at);
      nq_domain(x->crv, d);
      const double gap = pointOf(x->crv, at).Distance(P);
      near += gap <= reach;
      inner += gap <= 2 * h.tol && at > d[0] && at < d[1];
    }
    return covered += near > 0 && inner < 2;
  };
  // Used only for its walk along the edge; the sum is in `covered`. All 20 points give exactly 1,
  // which the caller tests for, and one miss gives 0.95.
  worstAlong(edge, count, kSamples);
  return double(covered) / kSamples;
}

// Two faces with a common edge: their surfaces intersect in it.
void intersectNeighbours(const Subject& s, bool smooth, Tally& tally) {
  // Only faces after this one in the part are looked at, so each pair of neighbours is met once.
  // Faces that share several edges are intersected once for all of them.
  std::map<const real::Face*, std::vector<const real::Edge*>> shared;
  for (const real::Edge& e : s.face.edges)
    for (const real::Face* f = &s.face + 1; f != &s.part.faces.back() + 1; ++f)
      if (e.te->twin && e.te->twin->bnd->face == f->face) shared[f].push_back(&e);
  for (const auto& [other, edges] : shared) {
    // The loosest tolerance and the smallest angle of all the shared edges apply to the pair.
    double tol = 0, leastSine = 1;
    for (const real::Edge* e : edges) {
      tol = std::max(tol, s.tol(*e));
      leastSine = std::min(leastSine, sines(*e).first);
    }
    // A sine of 0.05 is about 3 degrees. Each pair goes to exactly one of the two operations, and
    // a single smooth edge makes it a smooth one.
    if ((leastSine < 0.05) != smooth) continue;
    nq_Hsegs h{s.face.face->srf, other->face->srf, 0, tol, 0, nullptr};
    int status = 0;
    tally.ours([&] { status = nq_xss_3cvs(&h); });
    tally.peer([&] { GeomAPI_IntSS(s.face.surface, other->surface, tol); }, 10);

    // Within the tolerance of both surfaces there is the more room, the smaller their angle is.
    const double reach = 2 * tol / std::max(leastSine, 0.05),
                 apart = disagreement(h, s.face, *other);
    // The lowest share among the edges that count. For a tol of 0.01 the reach above is 0.02 at a
    // right angle and 0.4 at a sine of 0.05 or less.
    double covered = 1;
    for (const real::Edge* e : edges) {
      const nq_curve* curve = nq_edge_of_te(e->te);
      const double share = coverage(h, curve, reach);
      // Edges shorter than 20 tolerances are not held against the result.
      if (share == 1 || nq_len_crv(curve, tol) < 20 * tol) continue;
      if (!smooth || !overlap(s, *e, other->face->srf, tol)) covered = std::min(covered, share);
    }
    char text[99];
    std::snprintf(text, sizeof text, "/%d, tol %.3g, %d curves, apart %.2g tol, sine %.2g",
                  int(other - &s.part.faces[0]), tol, h.n, apart / tol, leastSine);
    tally.count(verdict(status == 0, covered == 1 && apart < 2 * tol), s.name() + text, covered);
    // Frees the segments only; h itself is a local made anew for each neighbour.
    nq_db_Hsegs_contents(&h);
  }
}
void sharpNeighbours(const Subject& s, Tally& tally) { intersectNeighbours(s, false, tally); }
void smoothNeighbours(const Subject& s, Tally& tally) { intersectNeighbours(s, true, tally); }

// ---- Faces

void checkFace(const Subject& s, Tally& tally) {
  krNQ::nqCheckInfo info;
  int findings = 0;
  tally.ours([&] { findings = krNQ::nq_check(s.face.face, &info); });
  // The first finding's code is the measure in the list. It is read only when there is one.
  tally.count(verdict(true, findings == 0), s.name(), findings ? info.findings[0].code : 0);
}

void measureArea(const Subject& s, Tally& tally) {
  double area = 0;
  tally.ours([&] { area = nqi::faceArea(s.face.face); });
  tally.peer(
      [&] {
        GProp_GProps properties;
        BRepGProp::SurfaceProperties(s.face.peer, properties, 1e-6);
      },
      10);
  // A thousandth of the area, plus for each edge a strip as wide as its tolerance. An area of 200
  // with one edge of length 30 and tolerance 0.001 gives 0.2 + 0.03. Edges without a curve in
  // space add nothing.
  double allowed = 1e-3 * std::abs(s.face.area);
  for (const real::Edge& e : s.face.edges)
    if (e.curve) allowed += e.te->tol * nq_len_crv(nq_edge_of_te(e.te), e.te->tol);
  tally.count(verdict(true, std::abs(area - std::abs(s.face.area)) <= allowed), s.name(),
              area / s.face.area);
}

// A line u = const through an inner point divides the face, and the areas add up.
void splitFace(const Subject& s, Tally& tally) {
  double inner[2], d[4];
  int error = 0;
  if (!nq_uv_f_act(s.face.face, 0.13, inner, &error)) return;
  nq_domain(s.surface(), d);
  // In an open direction the line runs a tenth of the domain beyond both ends, so that it crosses
  // the whole face: 0 to 5 becomes -0.5 to 5.5. In a closed one it stops at the seam.
  const double more = s.surface()->formv > 0 ? 0 : 0.1 * (d[3] - d[1]);
  const double A[2] = {inner[0], d[1] - more}, B[2] = {inner[0], d[3] + more};
  const Owned<nq_curve> line(nq_crv_line_2pt(A, B, 2));
  // The split changes the face, so a copy is divided, in a shell of its own. The shell owns the
  // resulting faces and frees them on return.
  const Owned<nq_shell> shell(nq_sh_face(nq_face_copy(s.face.face)));
  shell->face->sh = shell.get();
  // Both areas come from the same function, so this tests the split and not the area itself.
  const double before = nqi::faceArea(shell->face);
  int status = 0, added = 0, errors[2] = {};
  tally.ours([&] {
    status = nq_f_split_t(shell->face, nullptr, line.get(), 0, s.tol(), 0, &added, &errors[0],
                          &errors[1]);
  });
  double after = 0;
  for (const nq_face* face : nqi::Ring(shell->face)) after += nqi::faceArea(face);
  // A success that added no face is wrong, even though the area is then unchanged.
  tally.count(verdict(status >= 0 && !errors[0] && !errors[1],
                      added > 0 && std::abs(after - before) <= 0.01 * before),
              s.name(), added ? after / before : 0);
}

// ---- All

using Operation = void (*)(const Subject&, Tally&);

// Each curve in space once, or with kBothSides once for each of its faces.
template <void (*operation)(const Subject&, const real::Edge&, Tally&), bool kBothSides>
void forEdges(const Subject& s, Tally& tally) {
  // The operation is a template argument, so each use is a plain function that fits the table in
  // main beside the operations on whole faces.
  for (const real::Edge& e : s.face.edges)
    if (kBothSides ? bool(e.curve) : e.te->crv != nullptr) operation(s, e, tally);
}

}  // namespace

int main(int argc, char** argv) {
  Tally::sListsCases = argc > 1;
  Tally::sCallsPeer = !std::getenv("NO_PEER");
  const std::string only = argc > 1 ? argv[1] : "", onlyFile = argc > 2 ? argv[2] : "";
  // These names are printed and also matched against the first argument, with upper and lower case
  // told apart.
  std::vector<std::pair<Tally, Operation>> operations = {
      {Tally("knot insertion"), forEdges<insertKnots, false>},
      {Tally("procedural fit"), forEdges<fitCurve, false>},
      {Tally("refit with simple knots"), forEdges<refitCurve, false>},
      {Tally("push-forward"), forEdges<pushForward, true>},
      {Tally("pull-back"), forEdges<pullBack, true>},
      {Tally("edge on its surface"), forEdges<meetOwnSurface, true>},
      {Tally("normal at a pole"), poleNormals},
      {Tally("offset with a pole"), offsetWithPole},
      {Tally("ray"), castRays},
      {Tally("projector, 100 points"), projectPoints},
      {Tally("neighbours, sharp edge"), sharpNeighbours},
      {Tally("neighbours, smooth edge"), smoothNeighbours},
      {Tally("check"), checkFace},
      {Tally("area"), measureArea},
      {Tally("split"), splitFace},
  };
  // Done before any file is read, so operations that were not chosen cost nothing and have no line
  // in the table.
  std::erase_if(operations,
                [&](const auto& x) { return !std::strstr(x.first.name(), only.c_str()); });

  for (const std::string& path : real::paths()) {
    if (real::nameOf(path).find(onlyFile) == std::string::npos) continue;
    for (const real::Part& part : real::load(real::nameOf(path)))
      for (const real::Face& face : part.faces)
        for (auto& [tally, operation] : operations) operation({part, face}, tally);
  }
  // The column widths must be kept the same as in Tally::print().
  std::printf("%-28s %7s %6s %6s %9s %9s %9s\n", "", "tried", "wrong", "failed", "slowest s",
              "all s", "ours/peer");
  for (const auto& [tally, operation] : operations) tally.print();
}
