#include "modeldefn/brepfit/records.h"

#include <unordered_map>
#include <unordered_set>

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/polygons.h"
#include "modeldefn/curves/surface_curve.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "nq/nq_curve.h"

namespace krModelDefn::impl {
namespace {

kr::Reference<b_spline_curve> inSpace(const kr::Reference<b_spline_curve>& fitted) {
  if (fitted->dim() != 2) return fitted;
  const krNQ::OwnedSpline lifted(fitted->getSpline().toNQ());
  nq_bs_dim_up(lifted, 0);
  return curveOf(krNQ::nqCompactSpline(lifted));
}

// Null if the ends are one point.
kr::Reference<b_spline_curve> straightCurve(const edge& input) {
  const krLinear::Point start = input.getEdgeStart()->eval(), end = input.getEdgeEnd()->eval();
  if (distance(start, end) <= NQ_tol_dist) return nullptr;
  return curveOf(krNQ::nqCompactSpline(krNQ::OwnedSpline(nq_bs_line_2pt(&start.x, &end.x, 3))));
}

class record_builder {
 public:
  explicit record_builder(brep_fitter_impl& fitter) : m_fitter(fitter) {}

  void addFace(const kr::Reference<const face>& input, int index) {
    if (!m_faces.insert(input.get()).second) return;
    face_info& info = m_fitter.faceInfos.emplace_back();
    info.face = m_fitter.completeFaces.emplace_back(m_polygons.completed(input)).get();
    info.faceIndex = index;
    info.faceSense = has_surface_sense(*info.face);
    info.bounds.reserve(info.face->getNumBoundaries());
    for (const auto& bound : info.face->getBoundaries()) addBound(info, bound.get());
  }

 private:
  void addBound(face_info& info, const face_bound* input) {
    face_bound_info& bound = info.bounds.emplace_back();
    bound.bound = input;
    if (dynamic_cast<const face_outer_bound*>(input)) info.outerBound = input;
    if (const auto* edges = dynamic_cast<const edge_loop*>(input->getBoundary())) {
      bound.orientedEdges.reserve(edges->getNumEdges());
      for (const auto& use : edges->getEdgeList()) addEdgeUse(info, use.get());
      if (input->getOrientation() != info.faceSense) turnBound(bound);
    } else if (const auto* tip = dynamic_cast<const vertex_loop*>(input->getBoundary())) {
      bound.vertexLoop = true;
      bound.vertex = tip->getLoopVertex()->eval();
    }
  }

  void addEdgeUse(face_info& info, const oriented_edge* input) {
    bool orientation = true;
    const edge* element = input;
    while (const auto* wrapper = dynamic_cast<const oriented_edge*>(element)) {
      orientation = orientation == wrapper->getOrientation();
      element = wrapper->getEdgeElement();
    }
    edge_info& record = fitEdge(element);
    record.uses.push_back({&info, int(info.bounds.size()) - 1});
    const surface* geometry = info.face->getFaceGeometry();
    info.bounds.back().orientedEdges.push_back(
        {&record, input, orientation,
         record.surfaceCurve ? record.surfaceCurve->findPCurve(geometry) : nullptr});
  }

  edge_info& fitEdge(const edge* input) {
    edge_info*& known = m_edges[input];
    if (known) return *known;
    known = &m_fitter.edgeInfos.emplace_back();
    known->edge = input;
    const auto* onCurve = dynamic_cast<const edge_curve*>(input);
    if (!onCurve || !onCurve->getEdgeGeometry()) {
      known->curve = straightCurve(*input);
      return *known;
    }

    known->surfaceCurve = dynamic_cast<const surface_curve*>(onCurve->getEdgeGeometry());
    if (!known->surfaceCurve) {
      fitCurve(*known, *onCurve);
    } else if (curve* curve3d = known->surfaceCurve->getCurve3D()) {
      // The edge's own parameters may be those of a pcurve.
      fitCurve(*known, edge_curve(onCurve->getEdgeStart(), onCurve->getEdgeEnd(), curve3d,
                                  onCurve->getSameSense()));
    }
    return *known;
  }

  void fitCurve(edge_info& info, const edge_curve& input) {
    if (std::abs(input.evalParam2() - input.evalParam1()) <= NQ_tol_knot) {
      info.pointSized = true;
      return;
    }
    const auto fitted = fitEdgeStretch(m_fitter.curveFitter, input.getEdgeGeometry(), input);
    if (fitted)
      info.curve = inSpace(fitted);
    else
      m_fitter.giveUp(info);
  }

  brep_fitter_impl& m_fitter;
  polygon_faces m_polygons;
  std::unordered_set<const face*> m_faces;
  std::unordered_map<const edge*, edge_info*> m_edges;
};

}  // namespace

double brep_fitter_impl::getFitTolerance() const {
  const tolerance_table* table = curveFitter.getToleranceTable();
  return (table ? *table : defaultToleranceTable()).getFitTolerance();
}

// A dropped edge leaves a gap of its length, which must be well within what the fit may miss. Real
// parts come out alike from a fiftieth to a half of that; at twice it they lose faces.
double brep_fitter_impl::getPointTolerance() const { return getFitTolerance() / 10; }

double brep_fitter_impl::faceTolerance(const face_info& info, double factor) const {
  constexpr double kLeast = 1e-6;  // the least fit tolerance of a table
  return std::max({std::min(getFitTolerance(), info.size / 1000), info.size * factor, kLeast});
}

void brep_fitter_impl::giveUp(edge_info& info) {
  info.isUnfitted = true;
  status = brep_fitter::fit_edge_failed;
  report("Error: The curve of an edge can't be fitted.  The faces at this edge are missing.\n");
  reportId(0, "    Edge ID: #%d\n", info.edge);
}

void buildFaceRecords(brep_fitter_impl& fitter) {
  record_builder builder(fitter);
  for (int i = 0; i < fitter.faces.size(); ++i) builder.addFace(fitter.faces[i], i);
}

void checkClosedShellTwins(brep_fitter_impl& fitter) {
  if (!fitter.isShellMeantClosed()) return;
  for (const face_info& info : fitter.faceInfos)
    for (const face_bound_info& bound : info.bounds)
      for (const oriented_edge_info& use : bound.orientedEdges) {
        if (use.edgeInfo->uses.size() == 2) continue;
        fitter.closedShellMarkedOpen = true;
        report(
            "Warning: An input CLOSED_SHELL is not properly defined.  It contains an edge\n"
            "    which is not used by two oriented edges in the shell.  This is not valid\n"
            "    in a properly closed shell.  Marking its form as open.\n");
        if (info.face->getStepID())
          report("    Face ID: #%d Oriented edge ID: #%d Edge ID: #%d\n", info.face->getStepID(),
                 use.orientedEdge->getStepID(), use.edgeInfo->edge->getStepID());
        return;
      }
}

kr::Reference<b_spline_curve> fitEdgeStretch(const curve_fitter& quality, curve* basis,
                                             const edge_curve& measured) {
  const trimmed_curve stretch(basis, measured.evalParam1(), measured.evalParam2(),
                              measured.getSameSense());
  curve_fitter fitter(quality);
  return fitter.fitCurve(&stretch) ? fitter.getSingleCurve() : nullptr;
}

std::vector<krLinear::Point> pointsAlong(const face_bound_info& bound,
                                         const oriented_edge_info& use) {
  constexpr int kLeast = 8, kLeastInSpan = 2;
  std::vector<krLinear::Point> points;
  if (!use.edgeInfo->curve) return points;
  const krNQ::nqCompactSpline& spline = use.edgeInfo->curve->getSpline();
  const int perSpan = std::max(kLeastInSpan, (kLeast + spline.n - 1) / spline.n);
  for (int i = 0; i <= spline.n * perSpan; ++i) {
    const int span = std::min(i / perSpan, spline.n - 1);
    const double share = double(i - span * perSpan) / perSpan;
    spline.eval(std::lerp(spline.knots[span], spline.knots[span + 1], share),
                &points.emplace_back().x);
  }
  if (!sameOrientation(bound, use)) std::ranges::reverse(points);
  points.pop_back();
  return points;
}

void turnBound(face_bound_info& bound) {
  bound.orientation = !bound.orientation;
  std::ranges::reverse(bound.orientedEdges);
}

}  // namespace krModelDefn::impl
