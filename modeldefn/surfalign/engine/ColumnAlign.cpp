#include "modeldefn/surfalign/engine/ColumnAlign.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/LineSearch.h"
#include "nq/nq_intersect.h"

// The column is carried to its point on the master, its tangent arm is laid into the tangent plane,
// and the curvature point, which follows the arm, is raised to the master's normal curvature.

namespace surfalign {
namespace {

int normalSignOf(const nq_ob* master) {
  nq_face* face;
  nq_surface* surface;
  return zs_srfobj_face_and_srf(master, &face, &surface);
}

// Some ten times what the coordinates of a surface are rounded by.
double roundingOf(const nq_surface* surface) {
  constexpr double kRounding = 1e-14;
  double largest = 0;
  for (const Vec& point : ControlNet(surface).points()) largest = std::max(largest, point.length());
  return kRounding * largest;
}

// The share of a steep arm that must be left across the edge when it is projected. What is left of
// it with less bends the slave like a crease, or runs along the edge: with 0.001, 23 of 200 random
// slaves that stand at 70 to 110 degrees on their master bend more sharply.
constexpr double kLeastReach = 0.1;
// As a share of the arm in the middle. An arm that leaves the edge by less, as at the corners of
// many slaves, doesn't tell to which side the slave leans. That is rounding; from 0.02 on, real
// arms count as such, and slaves whose sides run into the edge fold.
constexpr double kNoReach = 1e-3;

double touchingDistance(const AlignJob& job) { return std::max(job.distTol / 2, NQ_tol_dist); }

// The master's own cross curve, mirrored at the edge and scaled.
Column mirroredColumn(const MasterPoint& master, int edge, double scale, const EndFactors& factors,
                      double curvatureFactor) {
  const Vec first = partialAlong(outwardAcross(edge), master);
  const Vec second = secondPartialAlong(outwardAcross(edge), master);
  const Vec bend = across(second, unit(first));
  const Vec mirrored = curvatureFactor * bend - (second - bend);
  return factors.pointsFor({master.P, scale * first, scale * scale * mirrored});
}

// Whether there is more of the master beside one of its points, in this unit direction.
bool goesOn(const AlignJob& job, const MasterPoint& at, const Vec& way) {
  const std::optional<Vec> step = at.stepFor(2 * touchingDistance(job) * way);
  if (!step) return true;
  Vec place = at.uv + *step;
  for (int dir : {0, 1}) {
    const Interval domain = domainOf(job.surface, dir);
    if (domain.clamp(place[dir]) == place[dir]) continue;
    // Files may say of a closed surface that it is open.
    if (!(dir == 0 ? nq_q_srf_clsd_u : nq_q_srf_clsd_v)(job.surface)) return false;
    place[dir] -= std::floor(domain.fractionOf(place[dir])) * domain.length();
  }
  nq_face* face;
  nq_surface* surface;
  zs_srfobj_face_and_srf(job.master, &face, &surface);
  return !face || zs_msf_f_uv_act(face, Triple(place), NQ_tol_dist);
}

}  // namespace

int sideOf(const AlignJob& job, const MasterPoint& at, const Vec& across, const Vec& arm) {
  if (job.toEdge()) return partialAlong(outwardAcross(job.masterEdge), at) * across < 0 ? -1 : 1;
  if (const int open = int(goesOn(job, at, -across)) - int(goesOn(job, at, across))) return open;
  return unit(arm) * across < -NQ_tol_mach10 ? -1 : 1;
}

MasterDirection outwardAcross(int edge) {
  constexpr MasterDirection kOutward[] = {kMinusV, kPlusU, kPlusV, kMinusU};
  return kOutward[edge];
}

Vec partialAlong(MasterDirection direction, const MasterPoint& at) {
  const Vec& partial = direction <= kMinusU ? at.Su : at.Sv;
  return direction == kMinusU || direction == kMinusV ? -partial : partial;
}

Vec secondPartialAlong(MasterDirection direction, const MasterPoint& at) {
  return direction <= kMinusU ? at.Suu : at.Svv;
}

ColumnAligner::ColumnAligner(const AlignJob& job, const nq_surface* slave)
    : m_job(job),
      m_slave(slave),
      m_sign(normalSignOf(job.master)),
      m_noLength(std::max(roundingOf(slave), NQ_tol_mach10)),
      m_middleLength(firstColumnOf(OwnedSpline(nq_bs_srf_u(0.5, slave, nullptr))).tangentLength()),
      m_map(job, slave) {}

ColumnAligner::~ColumnAligner() { nq_spa_tr_del(m_tree); }

int ColumnAligner::zs_align_CV_column_to_master(const ColumnPlan& plan, Station& station) {
  MasterPoint master;
  if (const int failure = carry(station, master)) return failure;
  const EndFactors factors(m_crossCurve.get());
  station.evenSpeed = factors.k21 / factors.k11;
  if (m_job.mode == kAlongDirection) return alignAlongDirection(master, factors, station);
  // At the tip of a three-sided slave there is nothing to turn.
  Column& column = station.column;
  if (!m_job.scalesArms() && !(column.tangentLength() > m_noLength)) {
    column[1] = column[0];  // what is left of the arm would give the surface a normal
    return kAligned;
  }
  if (const int failure = aimTangent(plan, master, factors, station)) return failure;
  turnAndBend(plan, master, factors, station);
  zs_align_slider_adjust_end_CVs(*m_job.options, station.u, factors, m_job.columnDepth(),
                                 plan.bendsSideways ? std::nullopt : std::optional(master.N),
                                 column);
  return kAligned;
}

int ColumnAligner::sideOfEdge() {
  Station middle;
  middle.u = middle.onEdge = 0.5;
  MasterPoint master;
  if (carry(middle, master) != kAligned) return 0;
  return sideOf(m_job, master, cross(middle.normal, middle.edgeDirection), middle.column.arm(1));
}

// Moves the slave's column to its point on the master; along a direction, that is left to do.
int ColumnAligner::carry(Station& station, MasterPoint& master) {
  m_crossCurve.reset(nq_bs_srf_u(station.u, m_slave, m_crossCurve.release()));
  Column& column = station.column = firstColumnOf(m_crossCurve);
  station.leg = (column[3] - column[2]).length();

  const std::optional<CurvePoint> place = match(station, column[0]);
  if (!place) return kNoMasterPoint;
  master = MasterPoint(m_job.surface, place->point, m_sign);
  station.uv = master.uv;
  station.normal = master.N;
  if (m_job.mode == kAlongDirection) return kAligned;

  const Vec move = master.P - column[0];
  if (m_job.toEdge() || m_job.toCurve()) {
    station.edgeDirection = unit(master.tangentFor(place->derivative));
  } else {
    if (!(across(move, master.N).length() < touchingDistance(m_job))) return kNoMasterPoint;
    station.edgeDirection = unit(across(evaluate(m_slave, station.u, 0, 1).Su, master.N));
  }
  column.translate(move);
  return kAligned;
}

std::optional<CurvePoint> ColumnAligner::match(const Station& station, const Vec& point) {
  if (m_job.toEdge() || m_job.toCurve())
    return m_map.find(m_job.edgeByParameter() ? station.onEdge : station.u);
  const std::optional<Vec> place = m_job.mode == kAlongDirection
                                       ? placeAlongDirection(point)
                                       : closestPlace(m_job.surface, point);
  if (!place) return std::nullopt;
  return CurvePoint{*place, {}};
}

// Behind a first stage that has put the edge on an edge or a curve, that is where it stays.
std::optional<Vec> ColumnAligner::placeAlongDirection(const Vec& point) {
  Triple P(point), D(m_job.direction), uv;
  bool found = false;
  const int firstMode = m_job.options->mode;
  if (firstMode == kAlongDirection) {
    krNQ::Owned<nq_ob> spare;
    nq_csx* hits = nullptr;
    const double bound = touchingDistance(m_job);
    found = nq_x_ray_srf_eps(P, D, m_job.surface, 1, bound, &m_tree, spare.address(), &hits) == 0 &&
            zs_hits_pick_nearest(hits, bound, uv);
    nq_db_csxdl_eps(&hits);
  } else if (firstMode >= kToEdge && firstMode <= kRefitThenToEdge) {
    found = !zs_srf_edge_closest_to_line(P, D, m_job.surface, m_job.masterEdge, m_job.edgeRange.t0,
                                         m_job.edgeRange.t1, uv);
  } else if (firstMode == kToCurve || firstMode == kToFittedCurve) {
    found = !zs_pcrv_closest_to_line(P, D, m_job.surface, m_job.uvCurve, m_job.curveRange.t0,
                                     m_job.curveRange.t1, uv);
  }
  return found ? std::optional(Vec(uv.xyz)) : std::nullopt;
}

int ColumnAligner::alignAlongDirection(const MasterPoint& master, const EndFactors& factors,
                                       Station& station) const {
  const Vec &D = m_job.direction, &N = master.N;
  if (!(std::abs(D * N) >= NQ_tol_mach10)) return kNoMasterPoint;
  const auto toHeight = [&](const Vec& V, double height) { return (height - V * N) / (D * N) * D; };
  const Vec alongEdge = evaluate(m_slave, station.u, 0, 1).Su;
  station.edgeDirection = unit(alongEdge + toHeight(alongEdge, 0));

  Column& column = station.column;
  column.translate(((master.P - column[0]) * D) * D);
  column[1] += toHeight(column.arm(1), 0);
  if (m_job.continuity < 2) return kAligned;
  const double curvature = m_job.options->kNFactor * master.curvatureAlong(column.arm(1));
  column[2] += toHeight(column.arm(2), factors.heightFor(curvature, column.arm(1)));
  return kAligned;
}

int ColumnAligner::aimTangent(const ColumnPlan& plan, const MasterPoint& master,
                              const EndFactors& factors, Station& station) const {
  Column& column = station.column;
  if (m_job.scalesArms()) {
    column =
        mirroredColumn(master, m_job.masterEdge, plan.armScale, factors, m_job.options->kNFactor);
    return kAligned;
  }

  std::optional<Vec> arm;
  if (plan.direction != kNoDirection)
    arm = column.tangentLength() * unit(partialAlong(plan.direction, master));
  else
    arm = ownTangent(plan, station);
  if (!arm) return kAtRightAnglesToMaster;
  const Vec before = std::exchange(column[1], column[0] + *arm);
  if (m_job.continuity < 2) return kAligned;

  const std::optional<Vec> curvaturePoint =
      m_job.options->tanDirRule == 0
          ? zs_align_rotate_and_scale_CV2(true, master.N, column, before)
          : zs_align_transport_CV2(station.edgeDirection, column, before);
  if (!curvaturePoint) return kNoFit;
  column[2] = *curvaturePoint;
  return kAligned;
}

// Nothing when the slave stands upright there or leans to the wrong side. Then all arms had better
// be at right angles to the edge.
std::optional<Vec> ColumnAligner::ownTangent(const ColumnPlan& plan, const Station& station) const {
  const Vec square = cross(station.normal, station.edgeDirection);
  const double length = station.column.tangentLength();
  if (const int rule = m_job.options->tanDirRule) return (rule < 0 ? length : -length) * square;
  Vec arm = station.column.arm(1);
  const bool leans = across(arm, station.edgeDirection).length() > kNoReach * m_middleLength;
  if (m_job.mode == kToNearest) {
    const double reach = std::abs(arm * square), rise = std::abs(arm * station.normal);
    if (leans && reach < std::min(rise, kLeastReach * length)) return std::nullopt;
    arm = across(arm, station.normal);
  } else {
    const Vec own = normalAt(m_slave, station.u, 0);
    if (!(std::abs(own * station.normal) >= NQ_tol_mach10)) return std::nullopt;
    arm = length * unit(arm - (arm * station.normal) / (own * station.normal) * own);
  }
  if (plan.side * (arm * square) >= 0) return arm;
  return leans ? std::nullopt : std::optional(arm - 2.0 * (arm * square) * square);
}

void ColumnAligner::turnAndBend(const ColumnPlan& plan, const MasterPoint& master,
                                const EndFactors& factors, Station& station) const {
  Column& column = station.column;
  const auto sideOf = [&](const Vec& arm) {
    return unit(across(station.edgeDirection, unit(arm)));
  };
  const double angle = std::lerp(plan.angle[0], plan.angle[1], station.u);
  const Vec tangent = unit(column.arm(1)), side = sideOf(tangent);
  for (int depth = 1; angle != 0 && depth <= 2; ++depth)
    column[depth] = column[0] + turned(column.arm(depth), tangent, side, angle);
  if (m_job.continuity < 2) return;

  const zs_alignSlider& options = *m_job.options;
  const Vec arm = column.arm(1);
  const double bend = options.kNFactor * master.curvatureAlong(arm);
  const double sideBend =
      plan.bendsSideways
          ? options.kSideFactor * std::lerp(plan.sideCurvature[0], plan.sideCurvature[1], station.u)
          : 0;
  station.curvature = std::hypot(bend, sideBend);

  const auto bendTowards = [&](const Vec& direction, double curvature) {
    column[2] += (factors.heightFor(curvature, arm) - column.arm(2) * direction) * direction;
  };
  bendTowards(master.N, bend);
  if (plan.bendsSideways) bendTowards(sideOf(arm), sideBend);
}

}  // namespace surfalign
