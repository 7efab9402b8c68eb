/*
 * Aligns one edge of a slave surface to an edge of the master, to a curve on it or to the surface
 * itself. zs_srf_align_srf checks the input, packs it into an AlignJob and gives Driver the turned
 * copy. Driver runs the stages in order and changes its own job and the caller's options between
 * them, so their order matters. The main stage goes through zs_srf_align_srf_blend, which picks a
 * single pass or a mixture. The caller's slave is written only at the end, after the result has
 * been tested and measured.
 */
#include "modeldefn/surfalign/driver/SurfaceAlign.h"

#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/surfalign/columns/ArmTools.h"
#include "modeldefn/surfalign/columns/CrossDerivatives.h"
#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/driver/EdgeStage.h"
#include "modeldefn/surfalign/engine/ArmReach.h"
#include "modeldefn/surfalign/engine/Engine.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// All stages work on one copy of the slave that has the edge as its edge 0:
//
//   refit -> G0 stage -> main stage (one pass, or two that are mixed and a third) -> G3 -> measure

using namespace surfalign;

namespace {

constexpr double kNoFraction = 1e-5;  // and as near to 1 it is the whole
constexpr double kNoAngleDegrees = 0.01;
constexpr int kThirdOrderRounds = 4;  // the first does nearly all

// ---- The main stage

void zs_srf_blend_CVs(OwnedSurface& a, OwnedSurface& b, double weight) {
  int status = 0;
  // Points are mixed by index, so both surfaces must first get the same structure.
  nq_srf_compat(a.address(), b.address(), &status);
  setDomain(a, {}, {});
  std::vector<Vec> points = ControlNet(a).points();
  const std::vector<Vec> others = ControlNet(b).points();
  for (size_t i = 0; i < std::min(points.size(), others.size()); ++i)
    points[i] = mix(points[i], others[i], weight);
  ControlNet(a).setPoints(points);
  nq_boxdel(a);
}

// A mixture of two aligned surfaces is not aligned any more, but has the shape that is wanted.
int finishMixture(const AlignJob& job, AlignJob second, nq_surface* mixture) {
  const zs_alignSlider& asked = *job.options;
  zs_alignSlider plain{.kNFactor = asked.kNFactor,
                       .masterIsCallers = asked.masterIsCallers,
                       .quickEdgePass = job.mode == kToEdge,
                       .armLensLocked = asked.armLensLocked};
  // Modes other than kToEdge go on to the curve that `second` carries, which is the caller's or
  // the contact curve of the first pass.
  second.mode = job.mode == kToEdge ? kToEdge : kToCurve;
  second.careful = job.careful;
  second.armScale = 0;
  second.options = &plain;
  for (int& end : second.ends)
    if (end < kFollowBoundary || job.mode == kAlongDirection) end = kFreeEnd;
  // The contact curve of this last pass is dropped, and the caller keeps the one from the first
  // pass.
  OwnedCurve none;
  return zs_srf_align_srf_edge0(second, mixture, none);
}

int alignMixed(const AlignJob& job, double fraction, nq_surface* slave, OwnedCurve& contact) {
  AlignJob first = job;
  first.careful = 1;
  // Both passes start from the same slave, which changes only at the transfer below; a failure in
  // between leaves it alone.
  OwnedSurface a = copyOf(slave), b = copyOf(slave);
  if (const int failure = zs_srf_align_srf_edge0(first, a, contact)) return failure;

  AlignJob second = first;
  second.mode = job.mode == kToEdge ? kToEdgeByParameter : kToFittedCurve;
  // A job against the bare surface has no curve for the second pass to follow, so the first pass
  // has to run before it and supply its contact curve. `second` only borrows that curve.
  if (!job.toEdge() && !job.toCurve()) {
    if (!contact) return kNoMasterPoint;
    second.uvCurve = contact;
    second.curveRange = domainOf(contact.get());
    // The options are shared by the passes, so this holds for the second pass and the finishing
    // one. The next call of zs_srf_align_srf_blend sets it to 1 again.
    job.options->masterIsCallers = 0;
  }
  // Along a fixed direction a full fraction needs no mixture, and the second result is taken as it
  // is. In the other modes that get here, a fraction of 1 or more is mixed with weight 1 and
  // finished.
  const bool secondAlone = job.mode == kAlongDirection && fraction > 1 - kNoFraction;
  if (secondAlone) second.careful = job.careful;
  OwnedCurve none;
  if (const int failure = zs_srf_align_srf_edge0(second, b, none)) return failure;
  if (!secondAlone) {
    zs_srf_blend_CVs(a, b, std::min(fraction, 1.0));
    if (const int failure = finishMixture(job, second, a)) return failure;
  }
  nq_srf_transfer(secondAlone ? b : a, slave);
  return kAligned;
}

int zs_srf_align_srf_blend(AlignJob job, double fraction, nq_surface* slave, OwnedCurve& contact) {
  job.options->masterIsCallers = 1;
  // For kToEdge a fraction of 1 becomes one pass by parameter, 0.5 goes to alignMixed, and 0 stays
  // one pass in the mode asked for. kToCurve is handled in the same way with kToFittedCurve.
  if (fraction > 1 - kNoFraction && job.mode == kToEdge) job.mode = kToEdgeByParameter;
  if (fraction > 1 - kNoFraction && job.mode == kToCurve) job.mode = kToFittedCurve;
  if (fraction < kNoFraction || job.edgeByParameter() || job.mode == kToFittedCurve)
    return alignEdge0IfItGains(job, slave, contact);
  return alignMixed(job, fraction, slave, contact);
}

// ---- The driver

// Lends the options the surfaces of one call, and puts back what that switches off for a while.
class Driver {
 public:
  Driver(const AlignJob& job, int twoStage, double fraction, nq_surface* slave)
      : m_job(job),
        m_options(*job.options),
        m_twoStage(twoStage),
        m_fraction(fraction),
        m_slave(slave),
        m_blendOn(m_options.blendOn) {
    // The options belong to the caller and may still hold the state of an earlier call, so the
    // working fields are set anew here.
    m_options.mode = job.mode;
    m_options.fitSrfInUse = m_options.tanDirRule = 0;
    m_options.quickEdgePass = keepsOwnDirections();
    m_options.preAlignSrf = m_options.fitSrfCopy = nullptr;
  }
  // A copy would put the caller's options back a second time.
  Driver(const Driver&) = delete;
  Driver& operator=(const Driver&) = delete;
  ~Driver() {
    m_options.blendOn = m_blendOn;
    m_options.tanDirRule = 0;
    // These point to surfaces that this object owns and must not outlast it.
    m_options.preAlignSrf = m_options.fitSrfCopy = nullptr;
  }

  // An edge that an earlier alignment has put on the master is not disturbed by this one.
  void adoptFitSurface(int edge, nq_curve* const* contact) {
    if (!isSound(m_options.fitSrf) || (m_job.mode != kToEdge && m_job.mode != kToCurve) ||
        std::abs(m_fraction) >= kNoFraction || m_job.careful != 1)
      return;
    // The turned surface is kept in a member because the options may point to it until the driver
    // ends.
    const TurnedSurface& fit = m_fitSurface.emplace(m_options.fitSrf, edge);
    if (!zs_align_srf_edge_common_structure(m_slave, fit, 0)) return;
    EdgeGap gap;
    zs_srf_align_careful_fit_check(m_job.master, fit, 0, 0, m_job.masterEdge, m_job.uvCurve,
                                   m_job.edgeRange.t0, m_job.edgeRange.t1, contact, &gap.distance,
                                   &gap.angle);
    // Only the distance decides; the angle is measured but not asked about.
    m_options.fitSrfInUse = gap.distance < m_job.distTol;
    if (m_options.fitSrfInUse) m_options.fitSrfCopy = fit;
  }

  int run(bool thirdOrder, OwnedCurve& contact) {
    if (m_job.mode == kRefitThenToEdge || m_job.mode == kRefitOnly) {
      // kRefitOnly ends after this pass. kRefitThenToEdge goes on by parameter, since the refit
      // has already been done.
      const bool only = std::exchange(m_job.mode, kRefitOnly) == kRefitOnly;
      const int result = zs_srf_align_srf_edge0(m_job, m_slave, contact);
      if (result != kAligned || only) return result;
      m_job.mode = kToEdgeByParameter;
    }
    // Taken after a refit, so the later stages compare and blend with the refitted slave. When no
    // stage needs it, it stays empty.
    if (thirdOrder || m_twoStage == 2) m_before = copyOf(m_slave);
    m_options.preAlignSrf = m_before;
    if (m_twoStage)
      if (const int failure = placeEdge(contact)) return failure;

    // With a third order still to come, blending waits for addThirdOrder, which otherwise would
    // find the rows behind already moved.
    m_options.blendOn = thirdOrder ? 0 : m_blendOn;
    int result = zs_srf_align_srf_blend(m_job, m_fraction, m_slave, contact);
    // One more try with square arms; a second failure of this kind is returned.
    if (result == kAtRightAnglesToMaster) {
      m_options.tanDirRule = kSquareArms;
      result = zs_srf_align_srf_blend(m_job, m_fraction, m_slave, contact);
    }
    // After a failure only the contact curve may be missing, or the slave has stayed where it was.
    const bool isThere = result == kAligned || measureEdge(m_job, m_slave).within(m_job);
    if (thirdOrder && isThere) addThirdOrder();
    return result;
  }

 private:
  bool keepsOwnDirections() const {
    if (m_job.mode != kToEdge || m_twoStage || m_job.armScale == 1 || m_fraction >= kNoFraction)
      return false;
    for (int end : {0, 1})
      if (m_job.ends[end] != kFreeEnd ||
          (m_options.endAngleOn[end] && std::abs(m_options.endAngle[end]) >= kNoAngleDegrees))
        return false;
    return m_job.continuity > 0 && m_options.tanArmMode == 0 &&
           (m_job.continuity == 1 || m_options.kArmMode == 0);
  }

  int placeEdge(OwnedCurve& contact) {
    // Copied before m_job.mode changes, so the position stage still runs in the caller's mode,
    // while the main stage moves along the direction or to the nearest place.
    AlignJob position = m_job;
    position.continuity = 0;
    m_options.blendOn = 0;
    m_job.mode = m_twoStage == 1 ? kAlongDirection : kToNearest;
    // The fraction is used up here. With 0.5 the position stage is mixed half and half, and the
    // main stage gets 0 and so runs as a single pass.
    return zs_srf_align_srf_blend(position, std::exchange(m_fraction, 0), m_slave, contact);
  }

  void addThirdOrder() {
    // The third leg is restored also where the third order is then left out, so that a second
    // alignment finds the same row.
    const bool movesFreely = m_job.mode != kAlongDirection && !m_twoStage;
    if (movesFreely && !hasFarEdgeInFourthRow(m_slave)) restoreThirdLeg(m_before, m_slave);
    // The state to go back to, taken after the third leg is restored so that the restored row
    // survives a rejected third order.
    const OwnedSurface secondOrder = copyOf(m_slave);
    if (!movesFreely)
      zs_srf_align_srf_G3(m_job.master, m_slave, 0, m_job.mode, m_twoStage, kKeepingItsDistance, 0,
                          m_before, Triple(m_job.direction));
    else if (!hasFarEdgeInFourthRow(m_slave) || hasRoomForThirdOrder(m_job, m_slave))
      relaxThirdOrder();
    // The turn may get sharper, but not below 0 or, if it was already lower, below its former
    // value: from 0.8 down to 0.1 passes, from -0.2 to -0.3 does not. The third-order miss must
    // also fall by over a tenth, say from 0.01 to below 0.009.
    if (isThrownOut(m_before, m_slave, 3) ||
        sharpestTurn(m_slave) < std::min(sharpestTurn(secondOrder), 0.0) ||
        !isGain(contactMiss(3, m_job.surface, secondOrder), contactMiss(3, m_job.surface, m_slave),
                kLeastMiss))
      nq_srf_transfer(secondOrder, m_slave);
    m_options.blendOn = m_blendOn;
    if (!m_blendOn) return;
    // The result is built in m_before, which holds the old rows behind the edge, and then moved to
    // the slave. m_before is no use as the former state after that.
    blendInto(m_before, m_slave, 3, m_options);
    nq_srf_transfer(m_before, m_slave);
  }

  // Each round starts from what the one before has turned and evened out.
  void relaxThirdOrder() {
    for (int round = 0; round < kThirdOrderRounds; ++round) {
      const OwnedSurface former = copyOf(m_slave);
      if (zs_srf_align_srf_G3(m_job.master, m_slave, 0, m_job.mode, 0, kKeepingItsDistance, 0,
                              nullptr, nullptr) != 0)
        return;
      evenOutThirdOrder(m_job.surface, m_slave);
      // A round that does not take more than a tenth off the miss is undone and ends the loop.
      if (!isGain(contactMiss(3, m_job.surface, former), contactMiss(3, m_job.surface, m_slave),
                  kLeastMiss)) {
        nq_srf_transfer(former, m_slave);
        return;
      }
    }
  }

  // The driver's own copy; its mode moves on from stage to stage.
  AlignJob m_job;
  zs_alignSlider& m_options;
  int m_twoStage;
  // Set to 0 once placeEdge has used it.
  double m_fraction;
  nq_surface* m_slave;
  int m_blendOn;
  OwnedSurface m_before;
  std::optional<TurnedSurface> m_fitSurface;
};

// Whether a slave that was tangent has got a crease instead, and no curvature for it.
bool isSpoilt(const AlignJob& job, const nq_surface* before, const nq_surface* aligned) {
  // A slave that was not within tolerance before cannot be spoilt. For curvature jobs a real gain
  // in curvature outweighs the crease.
  return measureEdge(job, before).within(job) &&
         (job.continuity == 1 || !isGain(contactMiss(2, job.surface, before),
                                         contactMiss(2, job.surface, aligned), kLeastMiss));
}

// ---- Input

// Cuts the stretch back to the domain; false when nothing is left.
bool limit(Interval& stretch, const Interval& domain) {
  if (!std::isfinite(stretch.length())) return false;
  // Clamping each end keeps a backward stretch backward: 1.2 to 0.5 in a domain from 0 to 1
  // becomes 1 to 0.5. A stretch from 1.5 to 2 shrinks to nothing and is refused.
  stretch = {domain.clamp(stretch.t0), domain.clamp(stretch.t1)};
  return std::abs(stretch.length()) > NQ_tol_knot;
}

bool settle(AlignJob& job, int twoStage) {
  // The sum is finite only if both tolerances are, so one test covers them.
  if (!isSound(job.surface) || !isSound(job.options) || !std::isfinite(job.distTol + job.angleTol))
    return false;
  // Written as a negation so that a length that is not a number is refused too.
  if ((job.mode == kAlongDirection || twoStage == 1) && !(job.direction.length() > 0)) return false;
  if (job.toEdge())
    return isEdge(job.masterEdge) &&
           limit(job.edgeRange, domainOf(job.surface, directionOf(job.masterEdge)));
  return !job.toCurve() || (job.uvCurve && limit(job.curveRange, domainOf(job.uvCurve)));
}

}  // namespace

int zs_srf_align_srf(const nq_ob* master, nq_surface* slave, int edgeNo, int continuity,
                     int passCode, int careful, int fitCount, double distTol, double angleTol,
                     int ends[2], int mode, int twoStage, const double* dir, int masterEdgeNo,
                     int armScale, const nq_curve* uvCrv, double t0, double t1,
                     zs_alignSlider* options, double fraction, nq_curve** contact, double* maxDist,
                     double* maxAngle) {
  const auto report = [&](const EdgeGap& gap) {
    if (maxDist) *maxDist = gap.distance;
    if (maxAngle) *maxAngle = gap.angle;
  };
  // Early returns leave both measures at -1, which no real gap has.
  report({-1, -1});
  if (!isSound(slave) || !isEdge(edgeNo) || continuity < 0 || continuity > 3 || !ends ||
      (passCode != -1 && passCode != -2) || !std::isfinite(fraction))
    return kInvalidInput;
  // Each order needs one more row across the edge. A slave of degree 2 that is asked for order 3
  // gets 2, and the third-order stage is then not run at all.
  continuity = std::min(continuity, directionOf(edgeNo) == 0 ? slave->degv : slave->degu);
  // The engine's job stops at order 2, and Driver adds the third. t0 and t1 fill both ranges, of
  // which settle checks the one that the mode uses.
  AlignJob job{.master = master,
               .surface = surfaceOf(master),
               .continuity = std::min(continuity, 2),
               .thirdOrder = continuity == 3,
               .firstQuickStageOnly = passCode == -2,
               .careful = std::max(careful, 1),
               .fitCount = fitCount,
               .distTol = distTol,
               .angleTol = angleTol,
               .ends = {ends[0], ends[1]},
               .mode = mode,
               .direction = unit(vectorOr0(dir)),
               .masterEdge = masterEdgeNo,
               .edgeRange = {t0, t1},
               .armScale = armScale,
               .uvCurve = uvCrv,
               .curveRange = {t0, t1},
               .options = options};
  const bool hasTwoStages = continuity > 0 && (twoStage == 1 || twoStage == 2) &&
                            (mode == kToEdge || mode == kToEdgeByParameter || job.toCurve());
  if (!hasTwoStages) twoStage = 0;
  if (!settle(job, twoStage)) return kInvalidInput;
  // Changes the caller's array, not this job, which has copied its ends already. A later call with
  // the same array starts with the full condition.
  std::replace(ends, ends + 2, kFollowBoundary, kFollowBoundaryFully);

  TurnedSurface turned(slave, edgeNo);
  OwnedCurve found;
  Driver driver(job, twoStage, fraction, turned);
  // The caller's contact curve may be read here, so it is set to null only after the run.
  driver.adoptFitSurface(edgeNo, contact);
  const int result = driver.run(continuity == 3, found);
  if (contact) *contact = nullptr;
  // Arms that the caller gives may lead far out, or back over the master.
  const bool givesArms = options->tanArmMode != 0 || options->kArmMode != 0;
  // Leaves the caller's slave unchanged, the contact null and both measures at -1.
  if (!isSound(turned.get()) || (!givesArms && isThrownOut(slave, turned, continuity)))
    return kNoFit;
  constexpr double kCrease = 0.3;  // a sine
  EdgeGap gap = measureEdge(job, turned);
  if (job.continuity > 0 && !givesArms && gap.angle > kCrease)
    if (TurnedSurface former(slave, edgeNo); isSpoilt(job, former, turned)) {
      gap = measureEdge(job, former);
      std::swap(turned, former);
    }
  report(gap);
  // Reached also when the run reports a failure, since the slave may still have got a usable
  // position.
  turned.moveInto(slave);
  if (contact) *contact = found.release();
  return result;
}

int surfalign::alignEdgeToEdge(const nq_ob* master, nq_surface* slave, const EdgeToEdge& how,
                               zs_alignSlider& options, double* maxDist, double* maxAngle) {
  constexpr int kFitCount = 100;
  constexpr double kOneDegree = 0.01745;
  int ends[2] = {how.ends, how.ends};
  return zs_srf_align_srf(master, slave, how.edge, how.continuity, -1, 1, kFitCount,
                          10 * usualTolerance(), kOneDegree, ends, how.mode, 0, nullptr,
                          how.masterEdge, how.armScale, nullptr, how.stretch.t0, how.stretch.t1,
                          &options, 0, nullptr, maxDist, maxAngle);
}

int zs_srf_align_srf_master_CV(const nq_ob* master, nq_surface* slave, int edgeNo, int continuity,
                               double, double, int masterEdgeNo, double t0, double t1,
                               double* maxDist, double* maxAngle) {
  if (continuity == 0) return kAligned;
  zs_alignSlider options{.tanArmMode = 1, .kArmMode = 2};
  for (int end : {0, 1}) {
    // The arms are measured before anything moves and handed in as the wanted lengths, so that the
    // slave keeps its own reach at both ends.
    options.tanArmLen[end] = zs_srf_align_srf_get_tan_CV_armLen(slave, edgeNo, end);
    if (continuity > 1) options.kArmLen[end] = zs_srf_align_srf_get_k_CV_armLen(slave, edgeNo, end);
  }
  return alignEdgeToEdge(master, slave, {edgeNo, continuity, masterEdgeNo, {t0, t1}}, options,
                         maxDist, maxAngle);
}
