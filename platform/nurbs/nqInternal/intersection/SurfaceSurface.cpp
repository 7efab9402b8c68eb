#include "nqInternal/intersection/SurfaceSurface.h"

#include <algorithm>
#include <cmath>

#include "krNQ/Owned.h"
#include "nq/nq_curve.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nqInternal/intersection/CurveSurface.h"
#include "nqInternal/search/NearestPoint.h"

// Two surfaces meet in curves that reach an edge of one of them, and in loops:
//
//    +-------x-------+
//    |        \      |   x  found from the edge: it is a curve, and curves can be intersected with
//    |   __    \     |      surfaces
//    |  /  \    \    |
//    |  \__/     |   |   A loop has to be searched for. Within it, some normal of one surface is
//    +-----------x---+   parallel to one of the other.
//
// So pairs of patches are halved until the angle between the surfaces exceeds what both turn. Then
// they share no loop, no more than one curve passes the pair, and Newton's method leads to it from
// the middle. This is the loop detection of T. W. Sederberg and R. J. Meyers, "Loop detection in
// surface patch intersections", Computer Aided Geometric Design 5 (1988).
//
// From such a point, as from the edges, the Tracer follows the curve up to the next crease, and
// cross() goes on behind it. branches() puts the pieces together.
//
// Where the surfaces touch, or an edge lies on the other surface, their exact intersection is
// noise. Such edges (EdgeRun) and curves of contact are therefore followed first, and whatever else
// is found in their zone of tolerance is the same curve again; shadowed() tells.
//
// Edges cost one curve-surface intersection each; the search for loops a few looks for each pair of
// patches whose boxes meet, and more where the surfaces are nearly parallel; a curve a few steps
// for each span.

namespace nqi {
namespace {

double sizeOf(const nq_mmbox& box) { return nq_v_dist(box.min, box.max, 3); }

double distanceFromChord(const double* A, const double* B, const double* P) {
  double D[3];
  nq_V_AmB(B, A, D, 3);
  const double length2 = nq_v_dot(D, D, 3);
  const double f = length2 > 0 ? std::clamp(nq_v_difdot(P, A, D, 3) / length2, 0.0, 1.0) : 0;
  nq_V_ApbB(A, f, D, D, 3);
  return nq_v_dist(P, D, 3);
}

template <class Places>
bool passesWithin(const Places& places, const double* P, double reach) {
  for (size_t i = 1; i < places.size(); ++i)
    if (distanceFromChord(places[i - 1].P, places[i].P, P) < reach) return true;
  return false;
}

// The place of a path, which is not empty, that is nearest to P.
Place nearestOf(const Tracer::Path& path, const double* P) {
  const std::vector<Place>& places = path.places;
  Place best =
      *std::ranges::min_element(places, {}, [P](const Place& x) { return nq_v_dist2(x.P, P, 3); });
  double least = nq_v_dist(best.P, P, 3);
  for (size_t i = 1; i < places.size(); ++i) {
    const Place &a = places[i - 1], &b = places[i];
    // The cubic lies within a quarter of its length from its chord.
    if (distanceFromChord(a.P, b.P, P) - 0.25 * nq_v_dist(a.P, b.P, 3) > least) continue;
    const Place on = Tracer::nearest(a, b, P);
    if (const double far = nq_v_dist(on.P, P, 3); far < least) best = on, least = far;
  }
  return best;
}

// Away from the ends, where the surfaces meet at the largest angle: the place is the most exact
// there, and other curves are far.
Place clearest(const std::vector<Place>& places) {
  const double length = lengthOf(places);
  size_t best = places.size() / 2;
  double at = 0;
  for (size_t i = 1; i < places.size(); ++i) {
    const double step = nq_v_dist(places[i - 1].P, places[i].P, 3);
    if (std::abs(at + 0.5 * step - 0.5 * length) < 0.25 * length &&
        places[i].sine > places[best].sine)
      best = i;
    at += step;
  }
  const Place &a = places[best - 1], &b = places[best];
  return Tracer::interpolate(a, b, 0.5, Tracer::length(a, b));
}

// An edge of a procedural offset as a spline.
struct OffsetEdge {
  const nq_ob* s;
  int dir;
  double bound;
};
int evalOffsetEdge(double t, void* data, double* P, double* T) {
  const OffsetEdge& edge = *static_cast<OffsetEdge*>(data);
  double S[2][3];
  const double u = edge.dir == 0 ? edge.bound : t, v = edge.dir == 0 ? t : edge.bound;
  nq_eval2_1(u, v, edge.s, P, S[0], S[1]);
  if (T) nq_V_copy(S[1 - edge.dir], T, 3);
  return 0;
}

// Whether the edge of an offset is too far from the other surface to be worth its fit.
bool liesApart(const Sheet& sheet, int dir, double bound, const Sheet& other, double tol) {
  if (sheet.offset() == 0) return false;
  const krNQ::OwnedSpline below(nq_bs_srf_u_v(dir, bound, sheet.base(), nullptr));
  const double reach = std::abs(sheet.offset()) + std::abs(other.offset());
  return !nq_box_Xover(nq_box(below), nq_box(other.base()), reach / 2 + tol, 3);
}

nq_spline* edgeOf(const Sheet& sheet, int dir, double bound, double tol) {
  if (sheet.offset() == 0) return nq_bs_srf_u_v(dir, bound, sheet.base(), nullptr);
  OffsetEdge edge{sheet.object(), dir, bound};
  int status = 0;
  return nq_bs_fit_pcrv(sheet.low(1 - dir), sheet.high(1 - dir), evalOffsetEdge, &edge, 0.1 * tol,
                        &status);
}

}  // namespace

SurfaceSurface::SurfaceSurface(const nq_ob* a, const nq_ob* b, double gap, double tol)
    : m_gap(gap > 0 ? gap : 0),
      m_tol(tol > 0 ? tol : NQ_tol_dist),
      m_sheets{Sheet(a, m_tol), Sheet(b, m_tol)},
      m_tracer(m_sheets[0], m_sheets[1], m_tol),
      m_grid(m_sheets[0]) {}

SurfaceSurface::Grid::Grid(const Sheet& sheet) {
  if (!sheet.valid()) return;
  for (int dir : {0, 1}) {
    lo[dir] = sheet.low(dir);
    n[dir] = std::clamp(int((sheet.high(dir) - lo[dir]) / sheet.span(dir)), 1, 500);
    size[dir] = (sheet.high(dir) - lo[dir]) / n[dir];
  }
  cells.resize(size_t(n[0]) * n[1]);
}

int SurfaceSurface::Grid::cell(int dir, double x) const {
  return int(std::clamp((x - lo[dir]) / size[dir], 0.0, n[dir] - 1.0));
}

void SurfaceSurface::Grid::add(int path, int run, const double* from, const double* to) {
  for (int i = cell(0, from[0]); i <= cell(0, to[0]); ++i)
    for (int j = cell(1, from[1]); j <= cell(1, to[1]); ++j)
      cells[size_t(i) * n[1] + j].push_back({path, run});
}

template <class F>
bool SurfaceSurface::Grid::any(const double* from, const double* to, F f) const {
  for (int i = cell(0, from[0]); i <= cell(0, to[0]); ++i)
    for (int j = cell(1, from[1]); j <= cell(1, to[1]); ++j)
      for (const auto& [path, run] : cells[size_t(i) * n[1] + j])
        if (f(path, run)) return true;
  return false;
}

// ---- Edges

void SurfaceSurface::intersectEdges() {
  for (int s : {0, 1})
    for (int dir : {0, 1})
      for (int end : {0, 1}) {
        if (m_sheets[s].pole(dir, end ? 1 : -1)) continue;
        intersectEdge({s, dir, end ? m_sheets[s].high(dir) : m_sheets[s].low(dir)});
      }
}

void SurfaceSurface::intersectEdge(const EdgeRun::Edge& line) {
  const auto [s, dir, bound] = line;
  Sheet& other = m_sheets[1 - s];
  if (liesApart(m_sheets[s], dir, bound, other, m_tol)) return;
  nq_spline* edge = edgeOf(m_sheets[s], dir, bound, m_tol);
  if (!edge) return;
  const Crossings found = meet(edge, other.base(), other.tree, m_tol, false, other.offset());
  for (const Crossing& hit : found.single) {
    Start start{};
    Place& x = start.x;
    x.uv[s][dir] = bound;
    x.uv[s][1 - dir] = hit.t;
    std::copy_n(hit.uv, 2, x.uv[1 - s]);
    double P[3];
    nq_eval1_0(hit.t, edge, P);
    start.cells = m_tracer.cellsAt(x);
    nq_V_copy(P, x.P, 3);
    const Place touch = x;
    // Where it only touches, Newton fails, or finds no angle, or runs away to another crossing.
    if (!m_tracer.settleOn(x, start.cells, s, dir) || x.sine < 1e-4 ||
        nq_v_dist(x.P, P, 3) > 100 * m_tol) {
      m_touches.push_back(touch);
      continue;
    }
    if (x.sine < Tracer::kSharp) m_touches.push_back(touch);
    // At a pole the parameters tell nothing; the curve is found from elsewhere.
    if (m_tracer.worstRim(x, start.cells).out > m_tracer.slack() || m_tracer.atPole(x)) continue;
    m_starts.push_back(start);
    if (m_sheets[s].closed(dir)) m_tracer.addSeamCrossing(x, s, dir);
  }
  for (const Stretch& along : found.along) m_runs.emplace_back(m_tracer, line, along);
  nq_delete(&edge);
}

// Where an edge touches the other surface, a curve may start along which both touch.
void SurfaceSurface::traceContact(const Place& x) {
  if (shadowed(x)) return;
  const Tracer::Path path = m_tracer.followContact(x);
  if (keepUnshadowed({path}))
    crossEnds(path);
  else
    m_futile += path.tries;
}

// The exact intersection where that is certain and stays with the edge, else the edge itself.
void SurfaceSurface::addRun(const EdgeRun& run) {
  if (std::ranges::all_of(run.samples(), [this](const Place& x) { return shadowed(x); })) return;
  if (run.touches() ? run.overlaps() : traceAlong(run)) return;
  // An edge that is only just within the tolerance may lie beside the true line of contact.
  if (run.touches() && run.meanGap() > 0.25 * m_tol)
    traceContact(run.samples()[run.samples().size() / 2]);
  keepUnshadowed(run.paths());
}

// True when a known curve of contact, which is the longer one, ends on the run.
bool SurfaceSurface::leavesContact(const EdgeRun& run) const {
  const auto onRun = [&](const Place& x) { return passesWithin(run.samples(), x.P, 4 * m_tol); };
  return std::ranges::any_of(m_paths, [&](const Tracer::Path& path) {
    return path.cells.contact && (onRun(path.places.front()) || onRun(path.places.back())) &&
           lengthOf(path.places) > lengthOf(run.samples());
  });
}

// Follows the exact intersection beside an edge, also outside the surfaces by half the tolerance.
// It counts only when it accompanies all of the run.
bool SurfaceSurface::traceAlong(const EdgeRun& run) {
  Place x = run.samples()[run.samples().size() / 2];
  Tracer::Cells cells = m_tracer.cellsAt(x);
  cells.beyond = 0.5 * m_tol;
  if (!m_tracer.complete(x, cells) || !m_tracer.settle(x, cells, x.P, x.T) ||
      m_tracer.worstRim(x, cells).out > m_tracer.slack())
    return false;
  const Tracer::Path path = m_tracer.follow(x, cells);
  if (path.givenUp || path.places.empty()) return false;
  for (const EdgeRun::Sample& sample : run.samples()) {
    const Place on = nearestOf(path, sample.P);
    if (nq_v_dist(on.P, sample.P, 3) > m_tol + 2 * sample.gap / sample.sine) return false;
  }
  if (keepUnshadowed({path})) crossEnds(path);
  return true;
}

// True when x belongs to a known curve along an edge or of contact: it lies next to it, or beside
// it with both surfaces staying together on the way.
bool SurfaceSurface::shadowed(const Place& x) const {
  return std::ranges::any_of(m_paths, [&](const Tracer::Path& path) {
    if (path.cells.beyond == 0 && !path.cells.contact) return false;
    const Place on = nearestOf(path, x.P);
    const double far = nq_v_dist(on.P, x.P, 3);
    if (far <= 2 * m_tol) return true;
    // Neither ahead of the path's end nor on a curve that leads straight away from it.
    return std::abs(nq_v_difdot(x.P, on.P, on.T, 3)) < 0.5 * far &&
           std::abs(nq_v_difdot(x.P, on.P, x.T, 3)) < 0.9 * far && joined(on, x);
  });
}

// True when the surfaces stay within the tolerance of each other between two common points.
bool SurfaceSurface::joined(const Place& x, const Place& y) const {
  for (double f : {0.5, 0.25, 0.75}) {
    double uv[2], foot[2], P[3];
    for (int dir : {0, 1}) {
      const double range = m_sheets[0].high(dir) - m_sheets[0].low(dir);
      double way = y.uv[0][dir] - x.uv[0][dir];
      if (m_sheets[0].closed(dir)) way = std::remainder(way, range);
      uv[dir] = x.uv[0][dir] + f * way;
      foot[dir] = (f < 0.5 ? x : y).uv[1][dir];
    }
    Sheet::Frame below;
    m_sheets[0].point(uv, m_sheets[0].whole(), P);
    // A way round leads along a curve, not across it.
    if (distanceFromChord(x.P, y.P, P) > 0.1 * nq_v_dist(x.P, y.P, 3) + m_tol) return false;
    m_sheets[1].foot(P, foot, below);
    // Both ends may be as far apart as the tolerance, and a little more lies between them.
    if (!(nq_v_dist(P, below.P, 3) <= 1.5 * m_tol)) return false;
  }
  return true;
}

// A curve through a corner starts on both edges. The two sides of a seam are two starts.
void SurfaceSurface::dropDoubles() {
  std::vector<Start> kept;
  for (const Start& start : m_starts) {
    const auto same = [&](const Start& other) {
      if (nq_v_dist(start.x.P, other.x.P, 3) > 2 * m_tracer.slack()) return false;
      for (int s : {0, 1})
        for (int dir : {0, 1})
          if (std::abs(start.x.uv[s][dir] - other.x.uv[s][dir]) > 1e-3 * m_sheets[s].span(dir))
            return false;
      return true;
    };
    if (std::ranges::none_of(kept, same)) kept.push_back(start);
  }
  m_starts = std::move(kept);
}

// ---- Patches

void SurfaceSurface::findNormals() {
  for (Sheet& sheet : m_sheets)
    for (int i = 0; i < sheet.tree.size(); ++i) sheet.tree.normals(i);
}

bool SurfaceSurface::near(int i, int j) const {
  return nq_box_Xover(&m_sheets[0].tree[i].box, &m_sheets[1].tree[j].box, 0.5 * m_gap, 3);
}

void SurfaceSurface::pairPatches() {
  if (valid()) collect(0, 0);
}

void SurfaceSurface::collect(int i, int j) {
  if (!near(i, j)) return;
  const PatchTree::Node &a = m_sheets[0].tree[i], &b = m_sheets[1].tree[j];
  if (a.points >= 0 && b.points >= 0) {
    m_pairs.push_back({i, j});
  } else if (b.points >= 0 || (a.points < 0 && sizeOf(a.box) >= sizeOf(b.box))) {
    collect(a.child, j);
    collect(a.child + 1, j);
  } else {
    collect(i, b.child);
    collect(i, b.child + 1);
  }
}

// True when a plane across one of the mean normals lies between the patches.
bool SurfaceSurface::apart(const PatchTree::Node& a, const PatchTree::Node& b) const {
  for (const double* N : {a.axis, b.axis}) {
    double low[2], high[2];
    for (int s : {0, 1}) m_sheets[s].tree.reach(s ? b : a, N, low[s], high[s]);
    if (low[0] > high[1] + m_gap || low[1] > high[0] + m_gap) return true;
  }
  return false;
}

bool SurfaceSurface::visited(const PatchTree::Node& a, const PatchTree::Node& b) const {
  const double lo[4] = {a.lo[0], a.lo[1], b.lo[0], b.lo[1]};
  const double hi[4] = {a.hi[0], a.hi[1], b.hi[0], b.hi[1]};
  return m_grid.any(a.lo, a.hi, [&](int i, int j) {
    const Tracer::Path& path = m_paths[i];
    const Tracer::Path::Run& run = path.runs[j];
    for (int c = 0; c < 4; ++c)
      if (run.lo[3 + c] > hi[c] || run.hi[3 + c] < lo[c]) return false;
    for (size_t k = run.first; k <= run.last; ++k) {
      const double* uv = &path.places[k].uv[0][0];
      if (uv[0] >= lo[0] && uv[0] <= hi[0] && uv[1] >= lo[1] && uv[1] <= hi[1] && uv[2] >= lo[2] &&
          uv[2] <= hi[2] && uv[3] >= lo[3] && uv[3] <= hi[3])
        return true;
    }
    return false;
  });
}

// A path that ends at a crease says nothing of what lies behind it.
bool SurfaceSurface::known(const Place& x, const Tracer::Cells& cells, bool inAnyCell) const {
  // Curves bulge between their places, by much less than a step.
  const double slack = 0.1 * m_tracer.longestStep() + 10 * m_tol;
  return m_grid.any(x.uv[0], x.uv[0], [&](int i, int j) {
    const Tracer::Path& path = m_paths[i];
    const Tracer::Path::Run& run = path.runs[j];
    for (int c = 0; c < 3; ++c)
      if (x.P[c] < run.lo[c] - slack || x.P[c] > run.hi[c] + slack) return false;
    const bool inItsCells = path.cells.of[0] == cells.of[0] && path.cells.of[1] == cells.of[1];
    if (!inAnyCell && !inItsCells) return false;
    for (size_t k = run.first; k < run.last; ++k) {
      // Next to a contact two curves run side by side in opposite directions. One along a crease
      // may run either way, by the sides on which the surfaces are taken.
      const bool along = cells.contact || !inItsCells || nq_v_dot(path.places[k].T, x.T, 3) > 0;
      if (along && m_tracer.between(path.places[k], path.places[k + 1], x)) return true;
    }
    return false;
  });
}

// Adds a path for the searches above. Between its places, and within what counts as the same, a
// curve may touch more cells of the grid than its places do.
void SurfaceSurface::keep(Tracer::Path path) {
  path.findRuns();
  for (size_t j = 0; j < path.runs.size(); ++j) {
    const Tracer::Path::Run& run = path.runs[j];
    double from[2], to[2];
    for (int dir : {0, 1}) {
      const double more = 0.1 * (run.hi[3 + dir] - run.lo[3 + dir]) + 0.1 * m_grid.size[dir];
      from[dir] = run.lo[3 + dir] - more;
      to[dir] = run.hi[3 + dir] + more;
    }
    m_grid.add(int(m_paths.size()), int(j), from, to);
  }
  m_paths.push_back(std::move(path));
}

// True when the surfaces touch along a curve nearby, from which they part: then they do not meet
// again so close to it.
bool SurfaceSurface::besideContact(const PatchTree::Node& a, const PatchTree::Node& b) const {
  const nq_mmbox& box = sizeOf(a.box) <= sizeOf(b.box) ? a.box : b.box;
  const double reach = sizeOf(box);
  double C[3];
  nq_V_mid(box.min, box.max, C, 3);
  for (const Tracer::Path& path : m_paths)
    if (path.cells.contact && passesWithin(path.places, C, reach)) return true;
  for (const EdgeRun& run : m_runs)
    if (run.touches() && passesWithin(run.samples(), C, reach)) return true;
  return false;
}

// True when the smaller patch lies on the other surface, as far as samples tell.
bool SurfaceSurface::coincide(const PatchTree::Node& a, const PatchTree::Node& b) const {
  const int s = sizeOf(a.box) <= sizeOf(b.box) ? 0 : 1;
  const PatchTree::Node &node = s ? b : a, &larger = s ? a : b;
  double uv[2] = {0.5 * (larger.lo[0] + larger.hi[0]), 0.5 * (larger.lo[1] + larger.hi[1])};
  const Sheet& other = m_sheets[1 - s];
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j) {
      double P[3], Q[3], N[3], d2;
      nq_eval2_0(node.lo[0] + i / 3.0 * (node.hi[0] - node.lo[0]),
                 node.lo[1] + j / 3.0 * (node.hi[1] - node.lo[1]), m_sheets[s].object(), P);
      searchNear(other.base(), P, 20, uv, &d2);
      nq_eval2_0normal(uv[0], uv[1], other.base(), 1, Q, N);
      nq_V_peq(other.offset(), N, Q, 3);
      if (nq_v_dist(P, Q, 3) > m_tol) return false;
    }
  return true;
}

// True when the curve through x passes beside the box for certain, if it turns there by no more
// than the angle with that sine.
bool SurfaceSurface::misses(const Place& x, const nq_mmbox& box, double sine) {
  const double size = sizeOf(box);
  double C[3];
  nq_V_mid(box.min, box.max, C, 3);
  return std::abs(nq_v_difdot(x.P, C, x.T, 3)) < 0.5 * size &&
         std::sqrt(distance2(box, x.P)) > size * sine / std::sqrt(1 - sine * sine);
}

void SurfaceSurface::look(int i, int j) {
  if (!complete() || !near(i, j)) return;
  if (++m_looks > mostLooks()) return;
  // Copies: halving moves the nodes.
  const PatchTree::Node a = m_sheets[0].tree.normals(i), b = m_sheets[1].tree.normals(j);
  // Cones near a right angle have an axis that tells nothing.
  if (a.angle < 1.2 && b.angle < 1.2 && apart(a, b)) return;
  const double sizes[2] = {sizeOf(a.box), sizeOf(b.box)};
  const double between = std::acos(std::min(1.0, std::abs(nq_v_dot(a.axis, b.axis, 3))));
  const double turn = a.angle + b.angle;
  // With a fifth to spare, since the cones are those of the control nets.
  if (turn < 0.8 * between && turn < 1) {
    if (visited(a, b)) return;
    Place x;
    for (int dir : {0, 1}) {
      x.uv[0][dir] = 0.5 * (a.lo[dir] + a.hi[dir]);
      x.uv[1][dir] = 0.5 * (b.lo[dir] + b.hi[dir]);
    }
    const Tracer::Cells cells = m_tracer.cellsAt(x);
    const bool settled = m_tracer.settleNear(x, cells);
    const Place unwrapped = x;
    for (int s : {0, 1}) m_sheets[s].wrap(x.uv[s]);
    const bool alongEdge = settled && shadowed(x);  // then also outside the surfaces
    if (alongEdge || (settled && m_tracer.worstRim(x, cells).out <= m_tracer.slack())) {
      if (!alongEdge && !m_tracer.atPole(x) && !known(x, cells) && !knownAcrossSeam(x, cells))
        trace(x, cells);
      const auto& uv = unwrapped.uv;
      bool inside = true;  // or nearly: then it is the one curve that can pass this pair
      for (int dir : {0, 1}) {
        const double wa = 0.1 * (a.hi[dir] - a.lo[dir]), wb = 0.1 * (b.hi[dir] - b.lo[dir]);
        inside = inside && uv[0][dir] > a.lo[dir] - wa && uv[0][dir] < a.hi[dir] + wa &&
                 uv[1][dir] > b.lo[dir] - wb && uv[1][dir] < b.hi[dir] + wb;
      }
      if (inside || misses(x, sizes[0] <= sizes[1] ? a.box : b.box, turn / between)) return;
    }
  } else {
    // Nearly parallel: both flat within the tolerance, or one lies on the other.
    const double smaller = std::min(sizes[0], sizes[1]);
    if (smaller * (turn + std::sin(between)) < m_tol) return;
    // Patches that turn less (35 degrees) cannot part and come back.
    if (turn < 0.6 && (besideContact(a, b) || (between < turn && coincide(a, b)))) return;
  }
  // A smaller loop is a touching point.
  if (std::max(sizes[0], sizes[1]) < 4 * m_tol || std::max(a.depth, b.depth) > 40) return;
  if (sizes[0] >= sizes[1]) {
    const int child = m_sheets[0].tree.children(i);
    look(child, j);
    look(child + 1, j);
  } else {
    const int child = m_sheets[1].tree.children(j);
    look(i, child);
    look(i, child + 1);
  }
}

// ---- Curves

// True when x lies on a seam and is known from its other side.
bool SurfaceSurface::knownAcrossSeam(Place x, const Tracer::Cells& cells) const {
  for (int s : {0, 1})
    for (int dir : {0, 1}) {
      const Sheet& sheet = m_sheets[s];
      const double low = sheet.low(dir), high = sheet.high(dir), close = 1e-6 * (high - low);
      if (!sheet.closed(dir)) continue;
      const double at = x.uv[s][dir];
      if (at < low + close)
        x.uv[s][dir] = high;
      else if (at > high - close)
        x.uv[s][dir] = low;
      else
        continue;
      if (known(x, cells)) return true;
      x.uv[s][dir] = at;
    }
  return false;
}

// True when the surfaces part from the path by less than ten tolerances over their size: they lie
// on each other there, and what seems to be a curve is noise.
bool SurfaceSurface::flat(const Tracer::Path& path) const {
  double sine = 0;
  for (const Place& x : path.places) sine = std::max(sine, x.sine);
  return sine < Tracer::kSharp &&
         sine * std::min(m_sheets[0].size(), m_sheets[1].size()) < 10 * m_tol;
}

// True when x lies within the tolerance of where one of its cells ends.
bool SurfaceSurface::onRim(const Place& x, const Tracer::Cells& cells) const {
  for (int s : {0, 1}) {
    Sheet::Frame f;
    m_sheets[s].frame(x.uv[s], cells.of[s], f);
    for (int dir : {0, 1}) {
      const double inside =
          std::min(x.uv[s][dir] - cells.of[s].lo[dir], cells.of[s].hi[dir] - x.uv[s][dir]);
      if (inside * nq_v_len(f.S[dir], 3) <= m_tol) return true;
    }
  }
  return false;
}

bool SurfaceSurface::isNew(const Tracer::Path& path) const {
  if (path.places.empty() || flat(path)) return false;
  // From a pole, and along a seam or a crease, one may come to a curve that was found before.
  const Place x = clearest(path.places);
  return !known(x, path.cells, onRim(x, path.cells)) && !knownAcrossSeam(x, path.cells);
}

// The parts of a path that are no known curves again. One that goes on from the end of such a curve
// begins in its shadow, so a few tolerances of that do not count.
std::vector<Tracer::Path> SurfaceSurface::unshadowed(const Tracer::Path& path) const {
  const std::vector<Place>& places = path.places;
  if (places.size() < 2) return {};
  const auto hidden = [&](size_t i) {
    const Place &a = places[i], &b = places[i + 1];
    return std::ranges::all_of(std::array{0.5, 0.1, 0.9}, [&](double f) {
      return shadowed(Tracer::interpolate(a, b, f, Tracer::length(a, b)));
    });
  };
  std::vector<Tracer::Path> parts;
  size_t first = 0;  // of the part at hand
  const auto close = [&](size_t last) {
    if (last > first) parts.push_back({{&places[first], &places[last] + 1}, path.cells});
  };
  for (size_t i = 0, end = places.size() - 1; i < end; ++i) {
    const size_t from = i;
    double length = 0;
    for (; i < end && hidden(i); ++i) length += nq_v_dist(places[i].P, places[i + 1].P, 3);
    if (length <= 4 * m_tol && i - from < end) continue;
    close(from);
    first = i;
  }
  close(places.size() - 1);
  if (parts.size() == 1 && parts[0].places.size() == places.size()) parts[0].closed = path.closed;
  return parts;
}

// The paths are pieces of one curve. False when nothing of them is new.
bool SurfaceSurface::keepUnshadowed(const std::vector<Tracer::Path>& paths) {
  std::vector<Tracer::Path> parts;
  for (const Tracer::Path& path : paths) {
    m_givenUp |= path.givenUp;
    std::ranges::move(unshadowed(path), std::back_inserter(parts));
  }
  // Ordinary curves cast no shadow, so what others leave of one may have been found before.
  std::erase_if(parts, [this](const Tracer::Path& part) {
    return part.cells.beyond == 0 && !part.cells.contact && !isNew(part);
  });
  for (Tracer::Path& part : parts) keep(std::move(part));
  return !parts.empty();
}

void SurfaceSurface::trace(const Place& x, Tracer::Cells cells) {
  const Tracer::Path path = m_tracer.follow(x, cells);
  const bool fresh = isNew(path);
  // Where fitted surfaces are meant to touch they dip into each other here and there.
  const auto shallow = [](const Place& on) { return on.sine < Tracer::kSharp; };
  // A dip that is too flat to be a curve shows that as well as any.
  const bool dips = fresh || (!path.places.empty() && flat(path));
  if (dips && !cells.contact && std::ranges::all_of(path.places, shallow))
    traceContact(path.places[path.places.size() / 2]);
  // Of one that runs along a known edge up to an axis, and on behind it, the rest may be new.
  const bool ordinary = cells.beyond == 0 && !cells.contact;
  if ((fresh || (ordinary && !path.places.empty() && !flat(path))) && keepUnshadowed({path}))
    crossEnds(path);
  else
    m_futile += path.tries;
}

void SurfaceSurface::crossEnds(const Tracer::Path& path) {
  if (path.closed) return;
  cross(path.places.front(), path.cells);
  cross(path.places.back(), path.cells);
}

// Goes on behind a crease, or behind creases of both surfaces that meet there. A curve of contact
// also goes on behind a seam, where its start would lie in its own shadow.
void SurfaceSurface::cross(const Place& end, const Tracer::Cells& cells) {
  struct Rim {
    int s, dir, way;
    double at;
  };
  std::vector<Rim> rims;
  for (int s : {0, 1})
    for (int dir : {0, 1})
      for (int way : {-1, 1}) {
        const double at = way > 0 ? cells.of[s].hi[dir] : cells.of[s].lo[dir];
        const double close = cells.contact ? m_tracer.slack() * std::abs(end.d[s][dir]) : 0;
        if (std::abs(end.uv[s][dir] - at) <= close + 1e-9 * m_sheets[s].span(dir))
          rims.push_back({s, dir, way, at});
      }
  const auto stepOver = [&](const Rim& rim, Place& x, Tracer::Cells& next) {
    const auto [s, dir, way, at] = rim;
    const Sheet& sheet = m_sheets[s];
    x.uv[s][dir] = at;
    if (sheet.nextCell(next.of[s], dir, way)) return true;
    if (!cells.contact || !sheet.closed(dir)) return false;
    x.uv[s][dir] = way > 0 ? sheet.low(dir) : sheet.high(dir);
    next.of[s] = sheet.cellAt(x.uv[s]);
    return true;
  };
  for (int crossed = 1; crossed < 1 << rims.size(); ++crossed) {
    Place x = end;
    Tracer::Cells next = cells;
    bool exists = true;
    for (size_t i = 0; i < rims.size() && exists; ++i)
      if (crossed >> i & 1) exists = stepOver(rims[i], x, next);
    if (exists && m_tracer.complete(x, next) && !known(x, next)) trace(x, next);
  }
}

void SurfaceSurface::follow() {
  if (!valid()) return;
  // Of two edges that run side by side the nearer one is the curve.
  std::ranges::stable_sort(m_runs, {}, &EdgeRun::meanGap);
  // One that climbs from a curve of contact only crosses the zone of tolerance around that.
  std::vector<const EdgeRun*> climbing;
  for (const EdgeRun& run : m_runs) run.climbs() ? climbing.push_back(&run) : addRun(run);
  for (const Place& x : m_touches) traceContact(x);
  for (const EdgeRun* run : climbing)
    if (!leavesContact(*run)) addRun(*run);
  for (const Start& start : m_starts)
    if (!known(start.x, start.cells) && !shadowed(start.x)) trace(start.x, start.cells);
  for (const auto& [i, j] : m_pairs) look(i, j);
}

// True when a path that ends at one place goes on at the other: on the far side of a seam, behind a
// crease or across a pole.
bool SurfaceSurface::adjoin(const Tracer::Path& first, const Tracer::Path& second) const {
  const Place &end = first.places.back(), &start = second.places.front();
  // A curve of contact is no more exact than the tolerance.
  const double reach = first.cells.contact && second.cells.contact ? m_tol : 4 * m_tracer.slack();
  if (end.sine == 0 || start.sine == 0 || nq_v_dist(end.P, start.P, 3) > reach) return false;
  for (int s : {0, 1}) {
    const Sheet& sheet = m_sheets[s];
    Sheet::Frame f[2];
    sheet.frame(end.uv[s], sheet.whole(), f[0]);
    sheet.frame(start.uv[s], sheet.whole(), f[1]);
    for (int dir : {0, 1}) {
      double jump = end.uv[s][dir] - start.uv[s][dir];
      if (sheet.closed(dir)) jump = std::remainder(jump, sheet.high(dir) - sheet.low(dir));
      // Where one of them hardly moves with its parameter, a long jump is none in space.
      const double pace = std::min(nq_v_len(f[0].S[dir], 3), nq_v_len(f[1].S[dir], 3));
      if (std::abs(jump) * pace > m_tol + 4 * m_tracer.slack()) return false;
    }
  }
  return true;
}

std::vector<SurfaceSurface::Branch> SurfaceSurface::branches() const {
  // Where a curve passes a crease of both surfaces at once, it also touches the cells on the one
  // side of the one and the other side of the other.
  std::vector<const Tracer::Path*> paths;
  for (const Tracer::Path& path : m_paths)
    if (lengthOf(path.places) > 4 * m_tracer.slack()) paths.push_back(&path);
  const int n = int(paths.size());
  std::vector<int> next(n, -1), previous(n, -1);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n && !paths[i]->closed; ++j) {
      if (paths[j]->closed || previous[j] >= 0) continue;
      if (!adjoin(*paths[i], *paths[j])) continue;
      next[i] = j;
      previous[j] = i;
      break;
    }
  std::vector<Branch> all;
  std::vector<bool> used(n);
  const auto chain = [&](int i) {
    Branch branch{{}, paths[i]->closed || previous[i] >= 0};
    for (; i >= 0 && !used[i]; i = next[i]) {
      used[i] = true;
      branch.pieces.push_back(paths[i]);
    }
    all.push_back(std::move(branch));
  };
  for (int i = 0; i < n; ++i)
    if (previous[i] < 0) chain(i);
  for (int i = 0; i < n; ++i)
    if (!used[i]) chain(i);
  return all;
}

}  // namespace nqi
