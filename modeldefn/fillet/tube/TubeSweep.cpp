#include "modeldefn/fillet/tube/TubeSweep.h"

#include <array>
#include <vector>

#include "krNQ/SplineBasis.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// The surface follows from one spline, whose points are sections: nine numbers, where the circle's
// control points would be three each. These come on top only next to corners that need it. Least
// squares through samples at fixed places of every span; spans that miss the tolerance are halved.
// The ends have their exact sections and slopes, so that neighbouring tubes join smoothly.

namespace msf {
namespace {

constexpr int kSectionColumns = 9;
constexpr double kSlopeStep = 1e-4;  // for the corrections' slope, as a share of the range
// Uneven, since a curve with evenly spaced knots may meet the fit at all simple fractions.
constexpr double kSampleAt[] = {0.0443, 0.1731, 0.3379, 0.5377, 0.7093, 0.9419};
// The halvings of a span, and the share of the tolerance that a mitre may use up. A tube along a
// curve that stands still where a piece ends needs more than 6, and more than half.
constexpr int kMostHalvings = 16;
constexpr double kMitreShare = 0.85;

struct Span {
  Interval range;
  int halvings;
  std::vector<TubePath::Place> samples;
};

void putRow(const TubeSection& s, const std::vector<Vector>& corrections, double* row) {
  for (const Vector& V : {s.centre, s.X, s.Y}) store(V, row), row += 3;
  for (const Vector& V : corrections) store(V, row), row += 3;
}

// How far a section that is off by `error` lies from the tube, at most. What it slides along the
// tube or turns about it does no harm.
double distanceFrom(const TubePath::Place& place, const double* error) {
  const auto part = [&](int k, const Vector& out) { return pointOf(error, k) * out; };
  const double xx = part(1, place.outX), yy = part(2, place.outY);
  const double xy = part(1, place.outY) + part(2, place.outX);
  double corrections = 0;
  for (size_t i = 0; i < place.corrections.size(); ++i)
    corrections = std::max(corrections, pointOf(error, int(i) + 3).length());
  return std::hypot(part(0, place.outX), part(0, place.outY)) + std::abs(xx + yy) / 2 +
         std::hypot(xx - yy, xy) / 2 + corrections;
}

class Sweep {
 public:
  Sweep(const TubePath& path, const SweepRequest& request) : m_path(path), m_request(request) {}

  // False when it fails.
  bool run() {
    if (!setUp()) return false;
    for (;;) {
      if (!solve()) return false;
      const std::vector<bool> bad = spansThatMiss();
      if (std::ranges::find(bad, true) == bad.end()) return true;
      if (!halve(bad)) return false;
    }
  }

  krNQ::OwnedSurface surfaceWith(const nq_spline* circle) const {
    krNQ::OwnedSurface srf(nq_bld_srf_uv_bs(3, m_spline, circle));
    const double* section = m_points.data();
    for (nq_snd* row = srf->first; row; row = row->nu, section += m_columns) {
      const nq_cnd* onCircle = circle->first;
      int k = 3;
      for (nq_snd* node = row; node; node = node->nv, onCircle = onCircle->next, ++k)
        store(pointOf(section, 0) + onCircle->crd[0] * pointOf(section, 1) +
                  onCircle->crd[1] * pointOf(section, 2) +
                  (m_columns > kSectionColumns ? pointOf(section, k) : Vector()),
              node->crd);
    }
    nq_set_formuv(srf);
    nq_boxdel(srf);
    return srf;
  }

 private:
  bool setUp() {
    for (int end : {0, 1}) {
      const auto place = placeAt(end, m_request.range);
      if (!place) return false;
      m_ends[end] = *place;
      m_columns = kSectionColumns + 3 * int(place->corrections.size());
      if (place->corrections.empty()) continue;
      const auto inside = m_path.at(m_request.range.at(end ? 1 - kSlopeStep : kSlopeStep));
      if (!inside) return false;
      for (size_t i = 0; i < place->corrections.size(); ++i)
        m_correctionSlopes[end].push_back((inside->corrections[i] - place->corrections[i]) /
                                          (inside->t - place->t));
    }
    const int spans = std::max(m_request.spans, m_request.degree < 3 ? 2 : 1);
    for (int i = 0; i < spans; ++i)
      if (!addSpan({m_request.range.at(double(i) / spans), m_request.range.at((i + 1.0) / spans)},
                   0))
        return false;
    return true;
  }

  std::optional<TubePath::Place> placeAt(double fraction, Interval range) const {
    const auto place = m_path.at(range.at(fraction));
    return place && place->offTube < kMitreShare * m_request.tolerance ? place : std::nullopt;
  }

  bool addSpan(Interval range, int halvings) {
    Span span{range, halvings, {}};
    for (double f : kSampleAt) {
      const auto place = placeAt(f, range);
      if (!place) return false;
      span.samples.push_back(*place);
    }
    m_spans.push_back(std::move(span));
    return true;
  }

  void buildSpline() {
    m_spline.reset(nq_bld_bs_kn(m_columns, nullptr, nullptr, 0, m_request.degree,
                                int(m_spans.size()), 0, 0, 0));
    const nq_cnd* node = m_spline->first;
    for (const Span& span : m_spans) {
      *node->kn = span.range.t0;
      node = node->next;
    }
    *m_spline->end->kn = m_request.range.t1;
  }

  // Writes the end's section and the control point next to it, which gives the slope.
  void holdEnd(int end, double* point) {
    const TubePath::Place& place = m_ends[end];
    const double arm =
        (end ? -m_spans.back().range.length() : m_spans.front().range.length()) / m_request.degree;
    double* next = end ? point - m_columns : point + m_columns;
    putRow(place.section, place.corrections, point);
    putRow(place.slope, m_correctionSlopes[end], next);
    for (int i = 0; i < m_columns; ++i) next[i] = point[i] + arm * next[i];
  }

  bool solve() {
    buildSpline();
    m_parameters.clear();
    std::vector<double> rows;
    for (const Span& span : m_spans)
      for (const TubePath::Place& sample : span.samples) {
        m_parameters.push_back(sample.t);
        rows.resize(rows.size() + m_columns);
        putRow(sample.section, sample.corrections, &rows[rows.size() - m_columns]);
      }
    const krNQ::SplineBasis basis(m_spline);
    m_points.assign(size_t(basis.count()) * m_columns, 0);
    holdEnd(0, m_points.data());
    holdEnd(1, &m_points[m_points.size() - m_columns]);
    return krNQ::BandedFit(basis, m_parameters, {.heldAtStart = 2, .heldAtEnd = 2})
        .solve(rows.data(), m_columns, m_points.data());
  }

  std::vector<bool> spansThatMiss() const {
    const krNQ::BasisTable table(krNQ::SplineBasis(m_spline), m_parameters);
    std::vector<bool> bad;
    std::vector<double> error(m_columns);
    int i = 0;
    for (const Span& span : m_spans) {
      double worst = 0;
      for (const TubePath::Place& sample : span.samples) {
        putRow(sample.section, sample.corrections, error.data());
        const double* point = &m_points[size_t(table.first(i)) * m_columns];
        for (double value : table.values(i++))
          for (int k = 0; k < m_columns; ++k) error[k] -= value * *point++;
        worst = std::max(worst, distanceFrom(sample, error.data()) + sample.offTube);
      }
      bad.push_back(!(worst <= m_request.tolerance));
    }
    return bad;
  }

  bool halve(const std::vector<bool>& bad) {
    std::vector<Span> old = std::exchange(m_spans, {});
    for (size_t i = 0; i < old.size(); ++i) {
      const Interval range = old[i].range;
      const int halvings = old[i].halvings + 1;
      if (!bad[i])
        m_spans.push_back(std::move(old[i]));
      else if (halvings > kMostHalvings || !addSpan({range.t0, range.middle()}, halvings) ||
               !addSpan({range.middle(), range.t1}, halvings))
        return false;
    }
    return true;
  }

  const TubePath& m_path;
  SweepRequest m_request;
  TubePath::Place m_ends[2];
  std::vector<Vector> m_correctionSlopes[2];
  int m_columns = kSectionColumns;
  std::vector<Span> m_spans;
  std::vector<double> m_parameters, m_points;
  krNQ::OwnedSpline m_spline;
};

}  // namespace

krNQ::OwnedSurface sweepCircle(const TubePath& path, const nq_spline* circle,
                               const SweepRequest& request) {
  Sweep sweep(path, request);
  return sweep.run() ? sweep.surfaceWith(circle) : krNQ::OwnedSurface();
}

}  // namespace msf
