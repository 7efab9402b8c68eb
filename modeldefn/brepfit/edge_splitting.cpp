// Cuts edges where their curves in (u, v) would break: at kinks, at seams and at poles. A cut makes
// a second record, which every bound that uses the edge gets next to the first.
#include <set>

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/splines.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"

namespace krModelDefn::impl {
namespace {

using krLinear::Point;
using krNQ::nqCompactSpline;

// The edges that the face has now, each once: cuts add more.
std::vector<edge_info*> edgesOf(const face_info& info) {
  std::vector<edge_info*> edges;
  std::set<const edge_info*> seen;
  for (const face_bound_info& bound : info.bounds)
    for (const oriented_edge_info& use : bound.orientedEdges)
      if (use.edgeInfo->curve && seen.insert(use.edgeInfo).second) edges.push_back(use.edgeInfo);
  return edges;
}

void insertSplitEdge(face_bound_info& bound, const edge_info& first, edge_info& second) {
  std::vector<oriented_edge_info>& edges = bound.orientedEdges;
  for (auto use = edges.begin(); use != edges.end(); ++use) {
    if (use->edgeInfo != &first) continue;
    oriented_edge_info piece = *use;
    piece.edgeInfo = &second;
    use =
        sameOrientation(bound, piece) ? edges.insert(use + 1, piece) : edges.insert(use, piece) + 1;
  }
}

// The record of the part behind t; null, and nothing is cut, if a part would be below `least`.
edge_info* splitEdge(brep_fitter_impl& fitter, edge_info& record, double t, double least) {
  const auto [from, to] = record.curve->domain().getRange();
  if (!(from < t && t < to)) return nullptr;
  nqCompactSpline before = record.curve->getSpline(), behind = before;
  if (!krNQ::trim(before, from, t) || !krNQ::trim(behind, t, to)) return nullptr;
  if (diagonalOf(before) < least || diagonalOf(behind) < least) return nullptr;

  edge_info& second = fitter.edgeInfos.emplace_back(record);
  record.curve = curveOf(before);
  second.curve = curveOf(behind);
  const face_bound_info* previous = nullptr;  // the two uses of a seam follow each other
  for (const edge_use& use : record.uses) {
    face_bound_info& bound = use.face->bounds[use.boundIndex];
    if (std::exchange(previous, &bound) != &bound) insertSplitEdge(bound, record, second);
  }
  return &second;
}

bool isClosedEdgeCurve(const edge_info& record) {
  return record.curve->isDomainClosed() &&
         equivalent(record.edge->getEdgeStart()->eval(), record.edge->getEdgeEnd()->eval(),
                    krLinear::epsilonTol);
}

// A ring that starts too near to t for a cut starts there instead.
edge_info* splitEdgeOrRotate(brep_fitter_impl& fitter, edge_info& record, double t, double least) {
  if (edge_info* second = splitEdge(fitter, record, t, least)) return second;
  if (!isClosedEdgeCurve(record)) return nullptr;
  nqCompactSpline spline = record.curve->getSpline();
  bool rotated = false;
  rotateStartPointToParam(spline, t, rotated);
  if (rotated) record.curve = curveOf(spline);
  return nullptr;
}

// A cut right beside a knot would leave a span of next to no length.
double snappedToKnot(const b_spline_curve& edgeCurve, double t, double tolerance) {
  const nqCompactSpline& spline = edgeCurve.getSpline();
  const double knot = adjust_param_if_close_to_knot(spline.knots, spline.n + 1, t,
                                                    1e-6 * edgeCurve.getParametricLength());
  return distance(edgeCurve.evalPoint(knot), edgeCurve.evalPoint(t)) <= tolerance / 4 ? knot : t;
}

bool isG1AtKnot(const nqCompactSpline& spline, double t) {
  if (t <= spline.knots[0] || t >= spline.knots[spline.n]) return true;
  Point p;
  krLinear::Vector before, behind;
  spline.eval_n(nullptr, t, false, 1, &p.x, &before.x);
  spline.eval_n(nullptr, t, true, 1, &p.x, &behind.x);
  const double cosine45 = std::sqrt(0.5);
  return before * behind >= cosine45 * before.length() * behind.length();
}

void splitEdgeAtG1Discontinuities(brep_fitter_impl& fitter, edge_info* record) {
  const kr::Reference<b_spline_curve> whole = record->curve;
  if (whole->getSpans() == 1) return;
  kr::vector<double> knots;
  kr::vector<int> multiplicities;
  whole->getKnots(multiplicities, knots);
  for (int i = 0; i < knots.size(); ++i) {
    if (multiplicities[i] < whole->getDegree() || isG1AtKnot(whole->getSpline(), knots[i]))
      continue;
    report(1,
           "Warning: An edge in a face has a G1 discontinuity.  This is not allowed.\n"
           "    The edge is being split at parameter: %f\n",
           knots[i]);
    reportId(1, "    Edge ID #%d\n", record->edge);
    if (edge_info* rest = splitEdge(fitter, *record, knots[i], fitter.getFitTolerance()))
      record = rest;
  }
}

// Cuts the edges of one face.
class face_splitter {
 public:
  face_splitter(brep_fitter_impl& fitter, const face_info& info)
      : m_fitter(fitter),
        m_info(info),
        m_tolerance(fitter.faceTolerance(info, 1e-4)),
        m_leastPiece(std::min(m_tolerance, fitter.getFitTolerance())) {}

  void splitFaceAtSeam(int coordinate) {
    const double value = domainOf(*m_info.surface, coordinate).min();
    const krNQ::OwnedCurve seam(
        nq_crv_bs(nq_bs_srf_u_v(coordinate, value, m_info.projector->getKernelSurface(), nullptr)));
    if (!seam) return;
    for (edge_info* record : edgesOf(m_info)) splitEdgeAtSeam(seam, record);
  }

  void splitFaceAtPoint(const Point& p) {
    for (edge_info* record : edgesOf(m_info)) {
      const b_spline_curve& edgeCurve = *record->curve;
      const krLinear::Range3d box = boxOf(edgeCurve.getSpline());
      if (!box.contains(p, m_tolerance)) continue;
      const double t = edgeCurve.project(p);
      if (distance(edgeCurve.evalPoint(t), p) <= reachOf(*record))
        splitEdge(m_fitter, *record, snappedToKnot(edgeCurve, t, m_leastPiece), m_leastPiece);
    }
  }

 private:
  // How near an edge passes what cuts it. A ring around a pole that is hardly wider than the
  // tolerance would be near the pole and the seam all round.
  double reachOf(const edge_info& record) const {
    const double width = distance(startOf(*record.curve), middleOf(*record.curve));
    const bool isNarrow = 2 * m_leastPiece < width && width < 10 * m_tolerance;
    return isNarrow && isClosedEdgeCurve(record) ? width / 20 : m_tolerance;
  }

  // An edge that hovers above the surface passes the seam at that height. Each chord of a polyline
  // has a height of its own, so only spans that come near the seam count.
  double heightAtSeam(const nq_curve* seam, const b_spline_curve& edgeCurve, double farOff) const {
    const nqCompactSpline& spline = edgeCurve.getSpline();
    double height = 0;
    for (int i = 0; i < spline.n; ++i) {
      const auto at = [&](double share) {
        return edgeCurve.evalPoint(std::lerp(spline.knots[i], spline.knots[i + 1], share));
      };
      const Point middle = at(0.5);
      const double reach = std::max(distance(at(0), middle), distance(at(1), middle)) + farOff;
      if (distanceToCurve(middle, seam) > reach) continue;
      for (double share : {0.2, 0.5, 0.8}) {
        const Point p = at(share);
        double u, v;
        if (m_info.surface->project(p, u, v))
          height = std::max(height, distance(p, m_info.surface->evalPoint(u, v)));
      }
    }
    return height;
  }

  static double distanceToCurve(const Point& p, const nq_curve* curve) {
    Point foot;
    double t;
    if (!nq_cls_pt_crv(curve, &p.x, &t)) return HUGE_VAL;
    krNQ::evaluate(curve, t, foot);
    return distance(p, foot);
  }

  static bool curveLiesOnCurve(const nq_curve* seam, const b_spline_curve& edgeCurve, double from,
                               double to, double tolerance) {
    return std::ranges::all_of(std::array{0.5, 0.25, 0.75, 0.0, 1.0}, [&](double share) {
      return distanceToCurve(edgeCurve.evalPoint(std::lerp(from, to, share)), seam) <= tolerance;
    });
  }

  void splitEdgeAtSeam(nq_curve* seam, edge_info* record) {
    const kr::Reference<b_spline_curve> whole = record->curve;
    const krNQ::OwnedCurve crossing(nq_crv_bs(whole->getSpline().toNQ()));
    const double farOff = m_info.size / 100;  // no edge that belongs to the face hovers higher
    if (!crossing || !nq_box_Xover(nq_box(seam), nq_box(crossing), farOff + m_tolerance, 3)) return;
    const double height = heightAtSeam(seam, *whole, farOff);
    const auto [from, to] = whole->domain().getRange();
    if (curveLiesOnCurve(seam, *whole, from, to, m_leastPiece + height)) return;

    const double reach = reachOf(*record), beside = std::min(m_leastPiece, reach) + height;
    nq_ccxh* hits = nq_bld_ccxh_eps(seam, crossing, reach + 1.5 * height, 0);
    nq_x_crv_crv_eps(hits);
    nq_clean_Hcc_eps1(hits);
    nq_clean_Hcc_eps2(hits);
    nq_improve_Hcc(hits);
    std::set<double> cuts;
    for (const nq_ccx* hit : nqi::Ring(hits ? hits->first : nullptr))
      cuts.insert(snappedToKnot(*whole, hit->t2, m_leastPiece));
    nq_db_ccxh_eps(hits);

    // An edge that leaves the seam at a tangent seems to meet it a little way on: at most 4.5 % of
    // the radius, since the tolerance is at most a thousandth of the face.
    const auto isOnlyLeaving = [&](double end, double t) {
      const double stretch = distance(whole->evalPoint(end), whole->evalPoint(t));
      return m_leastPiece < stretch && stretch < m_info.size / 20 &&
             curveLiesOnCurve(seam, *whole, end, t, beside);
    };
    std::erase_if(cuts, [&](double t) { return isOnlyLeaving(from, t) || isOnlyLeaving(to, t); });

    // Only a ring with a single crossing can avoid a cut by starting there.
    const auto split = cuts.size() == 1 ? splitEdgeOrRotate : splitEdge;
    for (double t : cuts)
      if (edge_info* rest = split(m_fitter, *record, t, m_leastPiece)) record = rest;
  }

  brep_fitter_impl& m_fitter;
  const face_info& m_info;
  const double m_tolerance, m_leastPiece;
};

}  // namespace

void splitFaceAtG1Discontinuities(brep_fitter_impl& fitter, face_info& info) {
  for (edge_info* record : edgesOf(info)) splitEdgeAtG1Discontinuities(fitter, record);
}

void splitFaceAtSeamsAndPoles(brep_fitter_impl& fitter, face_info& info) {
  const b_spline_surface& patch = *info.surface;
  if (!patch.isUClosed() && !patch.isVClosed()) return;
  const auto hasPoles = [&](int coordinate) {
    return std::ranges::any_of(
        info.poles, [=](const pole& tip) { return tip.isSide && tip.coordinate == coordinate; });
  };
  if (hasPoles(0) && hasPoles(1)) return;

  // Poles first: a seam ends in them, and a cut that is there already is not made again.
  face_splitter splitter(fitter, info);
  for (const pole& tip : info.poles) splitter.splitFaceAtPoint(tip.position);
  for (int coordinate : {0, 1})
    if (domainOf(patch, coordinate).isClosed() && !hasPoles(coordinate))
      splitter.splitFaceAtSeam(coordinate);
}

}  // namespace krModelDefn::impl
