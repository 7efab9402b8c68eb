#include "modeldefn/curvenet/network/cnetGenerator.h"

#include <unordered_map>

#include "krNQ/functions.h"
#include "modeldefn/nqvalues/Geometry.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "nq/Ring.h"
#include "nq/nq_fit.h"
#include "nq/nq_topo.h"

namespace krModeling {
namespace {

using namespace nqv;
using CNetCrvTopo::Curve;
using CNetCrvTopo::Topology;
using CNetCrvTopo::Vertex;
using SplineHandle = krNQ::NQSharedHandle<nq_spline>;

Vertex* vertexAt(const Vec& point, Topology& topo) {
  return topo.createVertex(krLinear::Point::origin + point);
}

// ---- Offset strips

SplineHandle offsetOf(const nq_spline* curve, const Vec& direction, double distance) {
  constexpr int kSamples = 250;
  constexpr double kSmoothing = 0.1;  // a sketch, which should above all be calm
  double points[kSamples][3], *rows[kSamples];
  const Interval domain = domainOf(curve);
  for (int i = 0; i < kSamples; ++i) {
    const auto [point, tangent] = evaluate(curve, domain.at(i, kSamples - 1));
    rows[i] = points[i];
    store(point + distance * cross(tangent, direction).normalized(), rows[i]);
  }
  int status = 0;
  SplineHandle offset =
      nq_bs_fit_lsq_pts_dir(3, 3, kSamples, rows, nullptr, nullptr, 10 * usualTolerance(),
                            kSmoothing, curve->n + 1, nullptr, &status);
  if (offset) nq_set_form_bs(offset.get());
  return offset;
}

Curve* addWithEnds(const SplineHandle& spline, Topology& topo) {
  const Interval domain = domainOf(spline.get());
  Vertex* start = vertexAt(pointAt(spline.get(), domain.t0), topo);
  const bool closed = nq_get_form_bs(spline.get()) > 0;
  return topo.createCurve(spline, start,
                          closed ? start : vertexAt(pointAt(spline.get(), domain.t1), topo));
}

void addLine(Vertex* from, Vertex* to, Topology& topo) {
  double start[3], end[3];
  store(from->position.asVector(), start);
  store(to->position.asVector(), end);
  topo.createCurve(nq_bs_line_2pt(start, end, 3), from, to);
}

// ---- Knot lines

// The knot lines of one parameter of a surface.
struct KnotLines {
  kr::vector<double> values;
  int poles;  // bit 1: the first line is a point, bit 2: the last
  bool closed;

  KnotLines(const double* knots, int spans, int poles, int form) : poles(poles), closed(form > 0) {
    kr::vector<int> multiplicities;
    krNQ::get_knot_mult_array(knots, spans + 1, multiplicities, values);
  }
  int last() const { return values.size() - 1; }
  bool isPole(int i) const { return (i == 0 && poles & 1) || (i == last() && poles & 2); }
  bool repeatsFirst(int i) const { return closed && i == last(); }
};

// The vertex at knots i and j is number j * (knots in u) + i; poles and seams share theirs.
std::vector<Vertex*> evaluateTopologyVertices(const nq_surface* surface, const KnotLines& u,
                                              const KnotLines& v, Topology& topo) {
  const int width = u.values.size();
  std::vector<Vertex*> grid;
  for (int j = 0; j <= v.last(); ++j)
    for (int i = 0; i <= u.last(); ++i) {
      if (i > 0 && (v.isPole(j) || u.repeatsFirst(i)))
        grid.push_back(grid[j * width]);
      else if (j > 0 && (u.isPole(i) || v.repeatsFirst(j)))
        grid.push_back(grid[i]);
      else
        grid.push_back(vertexAt(pointAt(surface, u.values[i], v.values[j]), topo));
    }
  return grid;
}

// ---- Edges of shells

// Which ends of a shell's edges meet: a union-find. Edge k has the ends 2 k and 2 k + 1.
class EdgeEnds {
 public:
  explicit EdgeEnds(const nq_shell* shell) {
    for (const nq_face* face : nqi::Ring(shell->face))
      for (const nq_boundary* boundary : nqi::Ring(face->bnd)) addBoundary(boundary);
  }

  const std::vector<const nq_curve*>& curves() const { return m_curves; }  // null for a pole
  int groupOf(int end) {
    while (m_parent[end] != end) end = m_parent[end] = m_parent[m_parent[end]];
    return end;
  }

 private:
  void addBoundary(const nq_boundary* boundary) {
    std::vector<int> starts;
    for (const nq_tedge* edge : nqi::Ring(boundary->te)) starts.push_back(startOf(edge));
    for (size_t k = 0; k < starts.size(); ++k) join(starts[k] ^ 1, starts[(k + 1) % starts.size()]);
  }

  // The end at which the boundary enters the edge.
  int startOf(const nq_tedge* edge) {
    const nq_curve* curve = nq_edge_of_te(edge);
    const nq_ob* key = curve ? static_cast<const nq_ob*>(curve) : edge;
    const auto [entry, isNew] = m_firstEnd.emplace(key, int(m_parent.size()));
    const int first = entry->second;
    if (isNew) {
      m_curves.push_back(curve);
      m_parent.insert(m_parent.end(), {first, curve ? first + 1 : first});
    }
    return first + (edge->rev != 0);
  }

  void join(int a, int b) {
    const int group = groupOf(b);
    m_parent[groupOf(a)] = group;
  }

  std::unordered_map<const nq_ob*, int> m_firstEnd;
  std::vector<const nq_curve*> m_curves;
  std::vector<int> m_parent;
};

}  // namespace

bool cnetGenerator::offsetCurveNet(const krNQ::nqCompactSpline& curve, bool, const Vec& direction,
                                   double distance, Topology& topo) {
  const SplineHandle spline = curve.toNQ();
  if (!isSound(spline.get()) || !isFinite(distance * direction)) return false;
  const SplineHandle offset = offsetOf(spline.get(), direction, distance);
  if (!offset) return false;
  const Curve *near = addWithEnds(spline, topo), *far = addWithEnds(offset, topo);
  for (int end : {0, 1}) addLine(near->refs[end]->vertex, far->refs[end]->vertex, topo);
  return true;
}

bool cnetGenerator::surfaceCurveTopology(const krNQ::nqCompactSurface& surface, Topology& topo) {
  const OwnedSurface kernel(surface.toNQ());
  if (!isSound(kernel.get())) return false;
  surface.determineSingularities();
  const KnotLines u(surface.knotsU, surface.nU, surface.poleU, surface.formU);
  const KnotLines v(surface.knotsV, surface.nV, surface.poleV, surface.formV);
  if (u.last() < 1 || v.last() < 1) return false;

  const std::vector<Vertex*> grid = evaluateTopologyVertices(kernel, u, v, topo);
  const auto vertex = [&](int i, int j) { return grid[j * u.values.size() + i]; };
  for (int j = 0; j <= v.last(); ++j) {
    if (v.isPole(j)) continue;
    Curve* curve = topo.createCurve(nq_bs_srf_v(v.values[j], kernel, nullptr));
    for (int i = 0; i <= u.last(); ++i) topo.createVertexRef(curve, vertex(i, j), u.values[i]);
  }
  for (int i = 0; i <= u.last(); ++i) {
    if (u.isPole(i)) continue;
    Curve* curve = topo.createCurve(nq_bs_srf_u(u.values[i], kernel, nullptr));
    for (int j = 0; j <= v.last(); ++j) topo.createVertexRef(curve, vertex(i, j), v.values[j]);
  }
  return true;
}

bool cnetGenerator::shellCurveTopology(const krNQ::NQSharedHandle<nq_shell>& shell,
                                       Topology& topo) {
  if (!shell) return false;
  EdgeEnds ends(shell.get());
  std::vector<Vertex*> vertices(2 * ends.curves().size());
  bool added = false;
  for (int k = 0; k < int(ends.curves().size()); ++k) {
    const SplineHandle spline = nq_bs_from_bsl(nq_bs_crv(ends.curves()[k]));
    if (!spline) continue;
    Vertex* at[2];
    for (int end : {0, 1}) {
      Vertex*& vertex = vertices[ends.groupOf(2 * k + end)];
      if (!vertex) vertex = vertexAt(pointAt(spline.get(), domainOf(spline.get()).at(end)), topo);
      at[end] = vertex;
    }
    topo.createCurve(spline, at[0], at[1]);
    added = true;
  }
  return added;
}

bool cnetGenerator::sweepProfileAlongRail(const kr::vector<krNQ::nqCompactSpline>& profiles,
                                          const krNQ::nqCompactSpline& rail, Topology& topo) {
  const OwnedCurve path(nq_crv_bs(rail.toNQ()));
  OwnedCurve profile(nq_bld_crv(3));
  if (!path || profiles.isEmpty()) return false;
  for (const krNQ::nqCompactSpline& piece : profiles)
    if (nq_crv_app_bs(profile, piece.toNQ()) != 0) return false;

  int status = 0;
  const krNQ::NQSharedHandle<nq_shell> shell =
      nq_sh_ribs_2rail(path, nullptr, 1, profile.address(), &status);
  if (status != 0 || !shell) return false;
  if (nq_count(shell.get()) != 1) return shellCurveTopology(shell, topo);
  return surfaceCurveTopology(krNQ::nqCompactSurface(shell->face->srf), topo);
}

}  // namespace krModeling
