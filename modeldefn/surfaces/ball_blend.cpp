/*
 * Fits a surface to the arcs along which a rolling ball spans the gap between two sides; u follows
 * the spine and v the arc from side 0 to side 1. fitBallBlend takes the first section parameters
 * from a cubic fit of the spine and leaves the rest to blend_skin. There skin() builds a patch
 * through the sections and halveStrayingSpans() adds sections where it is too far off, in turns.
 * They share m_parameters, the places of the sections, and m_spans, which skin() must set before
 * it makes a section. Failure at any stage comes out as an empty surface.
 */
#include "modeldefn/surfaces/ball_blend.h"

#include <array>
#include <vector>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/knots.h"
#include "nq/nq_fit.h"

// Skinning: arcs with the same knots are taken at the knots of a cubic fit of the spine, and their
// control points are interpolated by cubic splines. Spans in which the patch strays from the arcs
// between are halved until the tolerance holds. Each round is linear in the number of sections.
namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

// The arc's frame: x points to side 0, and y lies across the spine on the side of side 1, so the
// angle from x toward y is never negative.
ball_arc::ball_arc(const ball_position& ball) : centre(ball.centre), x(ball.toSide0) {
  const Vector across = cross(ball.tangent, x);
  y = across * ball.toSide1 < 0 ? -across : across;
  // The length of toSide1 is in both arguments and cancels out, so it needn't be a unit vector.
  // The result lies between 0 and pi and, unlike an arc cosine, stays accurate near both ends.
  angle = std::atan2(cross(x, ball.toSide1).length(), x * ball.toSide1);
}

namespace {

constexpr double kShareOfSections = 0.1;  // of the tolerance, for arcs without weights

class blend_skin {
 public:
  blend_skin(const surface_fitter& fitter, double radius,
             const std::function<ball_position(double)>& ballAt, std::vector<double> parameters)
      : m_ballAt(ballAt),
        m_radius(radius),
        m_tolerance(fitter.getFitTolerance()),
        m_rational(fitter.getToleranceTable()->getAllowRationalSurfaces() &&
                   fitter.getToleranceTable()->getAllowRationalBlends()),
        m_v(std::max(fitter.vDomain().min(), 0.0), std::min(fitter.vDomain().max(), 1.0), false),
        m_parameters(std::move(parameters)),
        m_touching(m_parameters.front(), m_parameters.back(), false) {
    // The sections that touch both sides set the range in which arcAt trusts the contacts it is
    // given. If none does, the range stays whole and the contacts are used as they come.
    std::vector<double> good;
    std::ranges::copy_if(m_parameters, std::back_inserter(good),
                         [&](double u) { return touches(m_ballAt(u)); });
    if (!good.empty()) m_touching.set(good.front(), good.back(), false);
  }

  krNQ::OwnedSurface fit() {
    constexpr size_t kMostSections = 4000;  // only a blend that is torn needs more
    constexpr int kMostRounds = 16;
    // Empty if the fitter's range misses the arc: for v in [2, 3] the bounds become 2 and 1.
    if (!is_range(m_v)) return {};
    for (int round = 0; round < kMostRounds && m_parameters.size() <= kMostSections; ++round) {
      const krNQ::nqCompactSurface patch = skin();
      // No spans means that a section could not be made or the interpolation failed, and more
      // sections are not tried.
      if (!patch.nU) break;
      if (!halveStrayingSpans(patch)) return krNQ::OwnedSurface(patch.toNQ());
    }
    return {};
  }

 private:
  // Whether both contacts lie, within a tenth of the radius, on the ball and beside the spine.
  bool touches(const ball_position& ball) const {
    const auto isContact = [&](const Vector& way) {
      return std::max(std::abs(way.length() - m_radius), std::abs(way * ball.tangent)) <=
             0.1 * m_radius;
    };
    return isContact(ball.toSide0) && isContact(ball.toSide1);
  }

  ball_arc arcAt(double u) const {
    ball_position ball = m_ballAt(u);
    // Beyond the last good contact, its two directions are carried on, turned by the change of the
    // spine's direction. The centre and the tangent still come from the ball at u.
    if (!m_touching.contains(u, 0)) {
      const ball_position last = m_ballAt(m_touching.clamp(u));
      krLinear::AffineMatrix turn = krLinear::AffineMatrix::Identity;
      turn.rotate(last.tangent, ball.tangent);
      ball.toSide0 = last.toSide0 * turn;
      ball.toSide1 = last.toSide1 * turn;
    }
    ball_arc arc(ball);
    arc.angle = std::max(arc.angle, 1e-6);  // keeps its control points apart
    return arc;
  }

  nqCompactSpline exactSection(const ball_arc& arc) const {
    // The interior knots are double, so m_spans arcs give 2 * m_spans - 1 intervals and 2 *
    // m_spans + 1 control points: two arcs have 3 and 5.
    nqCompactSpline section(2 * m_spans - 1, 2, 0, 3, true);
    const double half = arc.angle * m_v.size() / (2 * m_spans);  // of a span
    for (int i = 0; i < section.getNumCVs(); ++i) {
      // Even control points lie on the circle. Odd ones lie where the tangents at the span's ends
      // meet, radius / cos(half) from the centre, with the weight cos(half). For a quarter circle
      // in one span, half is 45 degrees, the weight 0.707 and the distance 1.414 radii.
      const double weight = i % 2 ? std::cos(half) : 1;
      const Point p =
          arc.centre + arc.directionAt(arc.angle * m_v.min() + i * half) * (m_radius / weight);
      nq_V_copy(&p.x, section.cvs + 4 * i, 3);
      section.cvs[4 * i + 3] = weight;
    }
    create_knot_array(full_knot_vector(section.knots, 2, section.n), PiecewiseBezierKnots, 2);
    return section;
  }

  nqCompactSpline polynomialSection(const ball_arc& arc) const {
    nq_arc_place place;
    NQI_setArcPlacement(&place, &arc.centre.x, &arc.x.x, &arc.y.x);
    nq_arc_prec precision;
    NQI_setArcPrecisionByNumSpans(&precision, m_spans);
    return nqCompactSpline(krNQ::OwnedSpline(NQI_createArc(
        &place, &precision, m_radius, arc.angle * m_v.min(), arc.angle * m_v.max(), 2, 0)));
  }

  // The arc as a spline, without spans where it has no plane.
  nqCompactSpline sectionOf(const ball_arc& arc) const {
    // The empty spline becomes an empty row, by which endSlope and interpolateRows notice the
    // failure.
    if (!arc.x.isValid() || !arc.y.isValid()) return {};
    nqCompactSpline section = m_rational ? exactSection(arc) : polynomialSection(arc);
    // Gives each section the same v range, so that one knot vector can serve them all.
    krNQ::reparameterise(section, m_v.min(), m_v.max());
    return section;
  }

  // All control points of a section, times their weights, as one point of many dimensions.
  std::vector<double> rowOf(const ball_arc& arc) const {
    const nqCompactSpline section = sectionOf(arc);
    std::vector<double> row(section.cvs, section.cvs + section.getNumCVs() * section.cvSize);
    // Rational sections can only be interpolated with their weights multiplied in: (1, 2, 3) with
    // weight 0.5 becomes (0.5, 1, 1.5, 0.5). skin() divides them out again.
    for (size_t i = 0; m_rational && i < row.size(); i += 4)
      nq_V_aA(row[i + 3], &row[i], &row[i], 3);
    return row;
  }

  // The derivative of the row at an end of the spine, from three values toward the next section.
  std::vector<double> endSlope(double end, double next) const {
    // Negative at the far end of the spine, where next lies before end; the formula below then
    // still gives the derivative by growing u.
    const double step = 1e-3 * (next - end);
    std::vector<double> slope = rowOf(arcAt(end));
    const std::vector<double> near = rowOf(arcAt(end + step)), far = rowOf(arcAt(end + 2 * step));
    if (near.size() != slope.size() || far.size() != slope.size()) return {};
    // One-sided, yet exact for parabolas: for t * t at 0 with a step of 1 it gives (4 * 1 - 4) / 2
    // = 0.
    for (size_t i = 0; i < slope.size(); ++i)
      slope[i] = (4 * (near[i] - slope[i]) - (far[i] - slope[i])) / (2 * step);
    return slope;
  }

  nqCompactSpline interpolateRows(const std::vector<ball_arc>& arcs) const {
    // Needs at least two parameters, which fitBallBlend sees to.
    const std::vector<double> first = endSlope(m_parameters[0], m_parameters[1]);
    const std::vector<double> last = endSlope(m_parameters.back(), m_parameters.end()[-2]);
    if (first.empty() || last.size() != first.size()) return {};
    const krNQ::Owned<nq_cpl> rows(nq_bld_cpl(nullptr, nullptr, 0, int(first.size())));
    for (size_t i = 0; i < arcs.size(); ++i) {
      const std::vector<double> row = rowOf(arcs[i]);
      if (row.size() != first.size()) return {};
      nq_cpl_app_pt(rows, row.data());
      // Each row keeps its own spine parameter, so that u on the patch means the same as u for
      // m_ballAt.
      rows->last->t = m_parameters[i];
    }
    constexpr int kGivenSlope = 2, kOwnParameters = 3;
    int error = 0;
    return nqCompactSpline(krNQ::OwnedSpline(nq_bs_cub_intp_cpl(
        rows, first.data(), kGivenSlope, last.data(), kGivenSlope, kOwnParameters, &error)));
  }

  krNQ::nqCompactSurface skin() {
    std::vector<ball_arc> arcs;
    for (double u : m_parameters) arcs.push_back(arcAt(u));
    // One number of spans, fixed by the widest arc, serves all sections; otherwise their rows
    // would differ in length.
    const double widest = m_v.size() * std::ranges::max(arcs, {}, &ball_arc::angle).angle;
    // An infinite or undefined angle must not reach the conversion to int.
    if (!std::isfinite(widest)) return {};
    // With weights, a span covers at most a quarter circle: 200 degrees give int(2.22) + 1 = 3
    // spans. Without weights, the count follows from the sections' share of the tolerance.
    m_spans = m_rational
                  ? int(widest / (std::numbers::pi / 2)) + 1
                  : NQI_numSpansNeededForArc(kShareOfSections * m_tolerance, 2, m_radius, widest);
    const nqCompactSpline rows = interpolateRows(arcs), section = sectionOf(arcs.front());
    if (!rows.n) return {};

    krNQ::nqCompactSurface patch(rows.n, section.n, rows.deg, section.deg, 0, 0, 3, m_rational);
    // The first knot lies deg places before the pointer, so both sides step back to copy the whole
    // vector.
    std::copy_n(rows.knots - rows.deg, rows.getNumKnots(), patch.knotsU - patch.degU);
    std::copy_n(section.knots - section.deg, section.getNumKnots(), patch.knotsV - patch.degV);
    // One control point of rows holds a full line of the patch's control points, so reading
    // straight on fills the net line by line.
    const double* from = rows.cvs;
    for (int i = 0; i < patch.getNumUCVs(); ++i)
      for (int j = 0; j < patch.getNumVCVs(); ++j, from += patch.cvSize) {
        double* to = patch.cvs + size_t(i) * patch.strideU + j * patch.strideV;
        nq_V_aA(m_rational ? 1 / from[3] : 1, from, to, 3);
        if (m_rational) to[3] = from[3];
      }
    return patch;
  }

  // Compares the patch with the true arc at both edges and three places between. The negated test
  // makes an undefined distance count as straying.
  bool strays(const krNQ::nqCompactSurface& patch, double u) const {
    const nqCompactSpline section = sectionOf(arcAt(u));
    for (int quarters = 0; quarters <= 4; ++quarters) {
      const double v = m_v.min() + m_v.size() * quarters / 4;
      Point wanted, there;
      section.eval(v, &wanted.x);
      patch.eval(u, v, &there.x);
      // Half, since the worst place lies between the samples.
      if (!(distance(wanted, there) <= m_tolerance / 2)) return true;
    }
    return false;
  }

  bool halveStrayingSpans(const krNQ::nqCompactSurface& patch) {
    // Only midpoints are added, whichever sample strayed: from 0, 1, 2 with a bad first span comes
    // 0, 0.5, 1, 2.
    std::vector<double> finer{m_parameters.front()};
    for (size_t i = 1; i < m_parameters.size(); ++i) {
      const auto at = [&](double share) {
        return std::lerp(m_parameters[i - 1], m_parameters[i], share);
      };
      // Uneven shares, which a wave along the spine doesn't pass between.
      if (std::ranges::any_of(std::array{0.5, 0.19, 0.36, 0.67, 0.83},
                              [&](double share) { return strays(patch, at(share)); }))
        finer.push_back(at(0.5));
      finer.push_back(m_parameters[i]);
    }
    m_parameters.swap(finer);
    // After the swap finer holds the old list, so this is true if a section was added.
    return m_parameters.size() > finer.size();
  }

  // Only a reference, so the caller's function has to outlive this object.
  const std::function<ball_position(double)>& m_ballAt;
  const double m_radius, m_tolerance;
  const bool m_rational;
  // The part of the arc to be covered, 0 at side 0 and 1 at side 1.
  const parametric_domain m_v;
  // Must stay declared before m_touching, whose initialiser reads its first and last value.
  std::vector<double> m_parameters;  // of the sections
  parametric_domain m_touching;      // from the first to the last section that touches both sides
  int m_spans = 1;                   // of each section
};

}  // namespace

krNQ::OwnedSurface fitBallBlend(const surface_fitter& fitter, curve* spine, double radius,
                                const std::function<ball_position(double u)>& ballAt) {
  if (!fitter.hasRanges()) return {};
  const kr::Reference table = new tolerance_table;
  // The spine is followed ten times as closely as the blend. Only the knots of this fit and
  // whether it closes are used, not its points.
  table->setFitTolerance(0.1 * fitter.getFitTolerance());
  table->setAllowRationalCurves(false);
  curve_fitter ofSpine(table.get());
  ofSpine.setDegree(3);
  const nqCompactSpline cubic(fitProfile(ofSpine, spine, fitter.uDomain()).shape);
  if (!cubic.n) return {};
  kr::vector<double> knots;
  kr::vector<int> multiplicities;
  krNQ::getKnotMults(cubic, knots, multiplicities);
  // Two knots are the least that skinning can work with, as the end slopes look toward a
  // neighbour.
  if (knots.size() < 2) return {};
  krNQ::OwnedSurface patch = blend_skin(fitter, radius, ballAt, {knots.begin(), knots.end()}).fit();
  // skin() makes its patch open; it is marked closed only if the fitted stretch closes and the
  // spine's domain does too, since a part of a closed spine is open.
  if (patch) patch->formu = cubic.form > 0 && spine->isDomainClosed();
  return patch;
}

}  // namespace krModelDefn
