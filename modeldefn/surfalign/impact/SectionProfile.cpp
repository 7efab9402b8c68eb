/*
 * Turns surfaces and faces into the polylines in which parallel planes cut them. The constructor
 * keeps each usable sheet with its box in frame coordinates, and at() uses the box to skip sheets
 * the plane misses. For the others it intersects the sheet with a finite square, trims the result
 * if there is a face, then adds the edges lying in the plane. Curves become chords by repeated
 * halving. The borrowed objects must outlive the profile.
 */
#include "modeldefn/surfalign/impact/SectionProfile.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "nq/Ring.h"
#include "nq/nq_intersect.h"
#include "nq/nq_topo.h"

namespace surfalign {
namespace {

// A curve becomes ten chords, each halved up to five times while its middle is off.
constexpr int kChords = 10, kMostHalvings = 5;

// Appends the points behind the polyline's last one, which is that at the start of the range.
void appendChords(const nq_curve* curve, const Interval& range, double tolerance, int depth,
                  Polyline& polyline) {
  // The start is not evaluated again but taken from the polyline, so the first half must be
  // appended before the second. Five halvings of ten chords give at most 320 chords.
  const Vec start = polyline.back(), end = pointAt(curve, range.t1);
  const double middle = range.at(0.5);
  // A chord whose ends nearly coincide has no usable direction for the distance test, so it is not
  // halved.
  if (depth < kMostHalvings && (end - start).length2() >= NQ_tol_mach10 &&
      across(pointAt(curve, middle) - start, unit(end - start)).length() >= tolerance) {
    appendChords(curve, {range.t0, middle}, tolerance, depth + 1, polyline);
    appendChords(curve, {middle, range.t1}, tolerance, depth + 1, polyline);
  } else {
    polyline.push_back(end);
  }
}

Polyline polylineOf(const nq_curve* curve, double tolerance) {
  const Interval domain = domainOf(curve);
  Polyline polyline{pointAt(curve, domain.t0)};
  for (int i = 0; i < kChords; ++i)
    appendChords(curve, {domain.at(i, kChords), domain.at(i + 1, kChords)}, tolerance, 0, polyline);
  return polyline;
}

std::vector<Vec> polygonOf(const nq_curve* curve) {
  std::vector<Vec> polygon;
  for (const nq_spline* piece : nqi::Ring(curve ? curve->first : nullptr))
    for (const Vec& point : controlPoints(piece)) polygon.push_back(point);
  return polygon;
}

}  // namespace

SectionProfile::SectionProfile(std::span<const nq_ob* const> objects, const SectionFrame& frame,
                               double tolerance)
    : m_frame(frame), m_tolerance(tolerance) {
  const Vec far(HUGE_VAL, HUGE_VAL, HUGE_VAL);
  for (const nq_ob* object : objects) {
    // The box starts inside out, so the first control point sets both corners.
    Sheet sheet{nullptr, nullptr, far, -far};
    zs_srfobj_face_and_srf(object, &sheet.face, &sheet.surface);
    if (!isSound(sheet.surface)) continue;
    for (const Vec& point : ControlNet(sheet.surface).points()) {
      const Vec place = frame.coordinatesOf(point);
      for (int c = 0; c < 3; ++c) {
        sheet.low[c] = std::min(sheet.low[c], place[c]);
        sheet.high[c] = std::max(sheet.high[c], place[c]);
      }
    }
    m_sheets.push_back(sheet);
  }
}

std::vector<Polyline> SectionProfile::at(double offset) const {
  std::vector<Polyline> profile;
  for (const Sheet& sheet : m_sheets) {
    // The margin lets a flat sheet that lies in the plane, where low.z equals high.z, through to
    // addEdgesInPlane().
    if (offset < sheet.low.z - m_tolerance || offset > sheet.high.z + m_tolerance) continue;
    addCrossings(sheet, offset, profile);
    addEdgesInPlane(sheet, offset, profile);
  }
  return profile;
}

// A square well beyond the sheet on every side.
OwnedSurface SectionProfile::cuttingPlane(const Sheet& sheet, double offset) const {
  // A sheet of size 4, 2, 1 with tolerance 0.01 gets half = 14.1, though it reaches only 2 from
  // the middle along a. The tolerance term keeps the square from collapsing when the sheet is
  // tiny.
  const Vec middle = mix(sheet.low, sheet.high, 0.5), size = sheet.high - sheet.low;
  const double half = 2 * (size.x + size.y + size.z) + 10 * m_tolerance;
  OwnedSurface plane(nq_get_bi_Bez(1, 1, false, false, 3));
  const ControlNet net(plane);
  for (int i : {0, 1})
    for (int j : {0, 1})
      store(m_frame.pointAt({middle.x + (2 * j - 1) * half, middle.y + (2 * i - 1) * half, offset}),
            net.at(i, j));
  setDomain(plane, {0, 2 * half}, {0, 2 * half});
  reclassify(plane);
  return plane;
}

void SectionProfile::addCrossings(const Sheet& sheet, double offset,
                                  std::vector<Polyline>& profile) const {
  // A curve is no longer than its control polygon, so what this drops is surely shorter than the
  // tolerance.
  const auto isLong = [&](const nq_curve* curve) {
    return polygonLength(polygonOf(curve)) >= m_tolerance;
  };
  const OwnedSurface plane = cuttingPlane(sheet, offset);
  nq_Hsegs crossings{sheet.surface, plane, 0, m_tolerance / 2, 0, nullptr};
  nq_xss_3cvs(&crossings);
  for (const nq_xseg* crossing : nqi::Ring(crossings.first)) {
    if (!isLong(crossing->crv)) continue;
    if (!sheet.face) {
      profile.push_back(polylineOf(crossing->crv, m_tolerance));
      continue;
    }
    int status = 0;
    nq_tedge* inside =
        nq_pcrv_or_crv_to_tedls(sheet.face, crossing->uv0, false, m_tolerance, &status);
    for (const nq_tedge* piece : nqi::Ring(inside))
      if (isLong(nq_edge_of_te(piece)))
        profile.push_back(polylineOf(nq_edge_of_te(piece), m_tolerance));
    // The polylines hold points of their own, so the trimmed pieces can go.
    nq_db_tedl(&inside);
  }
  nq_db_Hsegs_contents(&crossings);
}

void SectionProfile::addEdgesInPlane(const Sheet& sheet, double offset,
                                     std::vector<Polyline>& profile) const {
  const auto height = [&](const Vec& point) { return m_frame.coordinatesOf(point).z - offset; };
  const auto inPlane = [&](const Vec& point) { return std::abs(height(point)) <= m_tolerance; };
  const auto add = [&](const nq_curve* edge) {
    // The control points stand for the whole edge: one of them farther off than the tolerance
    // rules it out.
    if (!edge || !std::ranges::all_of(polygonOf(edge), inPlane)) return;
    // A point 0.004 above the plane moves down by 0.004, so the edge ends up at the same offset as
    // the plane.
    for (Vec& point : profile.emplace_back(polylineOf(edge, m_tolerance)))
      point -= height(point) * m_frame.normal;
  };
  if (sheet.face) {
    for (const nq_boundary* loop : nqi::Ring(sheet.face->bnd))
      for (const nq_tedge* edge : nqi::Ring(loop->te)) add(nq_edge_of_te(edge));
  } else {
    // The curve made for an edge of a bare surface lives until add() has taken its points.
    for (int edge = 0; edge < 4; ++edge) add(OwnedCurve(nq_crv_srf_e(sheet.surface, edge)));
  }
}

}  // namespace surfalign
