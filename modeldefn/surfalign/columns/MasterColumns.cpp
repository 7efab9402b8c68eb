#include "modeldefn/surfalign/columns/MasterColumns.h"

#include "modeldefn/surfalign/columns/MasterPull.h"
#include "modeldefn/surfalign/columns/ModalColumns.h"
#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/curve/CurveAlign.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// Columns of slave and master belong together when they lie equally far along the polygons of the
// edge rows. What that leaves of an error is taken out by a pull to the master.

using namespace surfalign;

namespace {

// A place between the master's columns i and i + 1.
struct Between {
  int i;
  double fraction;
};

Between locate(std::span<const double> chords, double chord) {
  const int i =
      int(std::upper_bound(chords.begin() + 1, chords.end() - 1, chord) - chords.begin()) - 1;
  const double leg = chords[i + 1] - chords[i];
  return {i, leg > 0 ? (chord - chords[i]) / leg : 0};
}

Column mixed(const Column& a, const Column& b, double fraction) {
  Column column;
  for (size_t j = 0; j < column.size(); ++j) column[j] = mix(a[j], b[j], fraction);
  return column;
}

struct Pair {
  OwnedSurface strip;
  std::vector<double> masterChords, slaveChords;
};

std::optional<Pair> pairUp(int continuity, const nq_surface* master, const nq_surface* slave,
                           int masterEdge, const Interval& stretch) {
  if (continuity < 1 || continuity > 2 || !isSound(master) || !isSound(slave) ||
      slave->degv < continuity)
    return std::nullopt;
  OwnedSurface strip = masterStrip(master, masterEdge, stretch, slave);
  if (!strip || strip->degv + strip->nsv <= continuity) return std::nullopt;
  std::vector<double> masterChords = chordFractions(rowPoints(strip, 0));
  std::vector<double> slaveChords = chordFractions(rowPoints(slave, 0));
  if (masterChords.empty() || slaveChords.empty()) return std::nullopt;
  return Pair{std::move(strip), std::move(masterChords), std::move(slaveChords)};
}

// The slave's columns if it had the master's layout; empty when a corner has no tangent.
std::vector<Column> continuedColumns(const Pair& pair, const nq_surface* slave,
                                     const ArmLengths (&arms)[2]) {
  const ControlNet net(pair.strip), own(slave);
  std::vector<Derivatives> master;
  for (int i = 0; i < net.count(0); ++i)
    master.push_back(factorsOf(pair.strip, net, i).derivativesOf(columnOf(net, i)));
  const EndFactors first = factorsOf(slave, own, 0), last = factorsOf(slave, own, own.count(0) - 1);
  const auto start = Continuation::withArms(arms[0], master.front(), first);
  const auto end = Continuation::withArms(arms[1], master.back(), last);
  std::vector<Column> columns;
  for (size_t i = 0; start && end && i < master.size(); ++i)
    columns.push_back(mixed(start->columnFor(master[i], first), end->columnFor(master[i], last),
                            pair.masterChords[i]));
  return columns;
}

// The arms of the curves at the modes.
std::vector<ArmLengths> armsOf(const ModalColumns& columns) {
  std::vector<ArmLengths> arms;
  for (int k = 0; k < columns.size(); ++k) {
    const Column column = columns.column(k);
    arms.push_back({column.tangentLength(), column.curvatureLength()});
  }
  return arms;
}

// Turning the arms of control points makes those of the surface longer here and shorter there, and
// aligning again would add to that. So the points of a row slide along their arms until the
// surface's are as long as before.
void keepArms(const ModalColumns& columns, const krNQ::BandedFit& fit,
              const std::vector<ArmLengths>& before, int depth) {
  constexpr int kRounds = 5;  // each leaves a tenth of the misses or less
  const ControlNet& net = columns.net();
  std::vector<double> misses(before.size()), slides(before.size());
  std::vector<Vec> row(before.size());
  double least = HUGE_VAL;
  for (int round = 0; round <= kRounds; ++round) {
    const std::vector<ArmLengths> now = armsOf(columns);
    double largest = 0;
    for (size_t k = 0; k < before.size(); ++k) {
      misses[k] =
          depth == 1 ? before[k].tangent - now[k].tangent : before[k].curvature - now[k].curvature;
      largest = std::max(largest, std::abs(misses[k]));
    }
    if (!(largest < least)) {  // the arms turn too far within a span
      for (int k = 0; k < columns.size(); ++k) store(row[k], net.at(k, depth));
      return;
    }
    least = largest;
    if (round == kRounds || !fit.solve(misses.data(), 1, slides.data())) return;
    for (int k = 0; k < columns.size(); ++k) {
      row[k] = net.point(k, depth);
      // Where arms are short between long ones, a point's own may point the other way.
      const Vec arm = unit(columnOf(net, k).arm(1));
      const double sense = arm * columns.column(k).arm(1) < 0 ? -1 : 1;
      store(row[k] + sense * slides[k] * arm, net.at(k, depth));
    }
  }
}

}  // namespace

int zs_align_to_master_CV_columns(int continuity, int method, const nq_surface* master,
                                  nq_surface* slave, int masterEdgeNo, double t0, double t1,
                                  double tanLen0, double kLen0, double tanLen1, double kLen1,
                                  const zs_alignSlider* options) {
  if ((method != kCopyColumns && method != kColumnsByChord) || !options) return -1;
  if (continuity < 2) kLen0 = kLen1 = 0;
  if (!std::isfinite(tanLen0 + kLen0 + tanLen1 + kLen1)) return -1;
  const std::optional<Pair> pair = pairUp(continuity, master, slave, masterEdgeNo, {t0, t1});
  if (!pair || (method == kCopyColumns && !sameLayout(pair->strip, slave, continuity))) return -1;
  const auto columns = continuedColumns(*pair, slave, {{tanLen0, kLen0}, {tanLen1, kLen1}});
  if (columns.empty()) return -1;

  const ControlNet net(slave);
  for (int k = 0; k < net.count(0); ++k) {
    if (method == kCopyColumns) {
      setColumn(net, k, columns[k], continuity);
      continue;
    }
    const auto [i, fraction] = locate(pair->masterChords, pair->slaveChords[k]);
    Column column = mixed(columns[i], columns[i + 1], fraction);
    column.translate(net.point(k, 0) - column[0]);
    setColumn(net, k, column, continuity);
  }
  nq_boxdel(slave);
  zs_align_pull_CVs_to_masterSrf(slave, pair->strip, continuity, kThoroughRounds, options);
  return 0;
}

int zs_align_slave_hull_to_master_hull(int continuity, const nq_surface* master, nq_surface* slave,
                                       int masterEdgeNo, double t0, double t1,
                                       const zs_alignSlider* options) {
  const std::optional<Pair> pair = pairUp(continuity, master, slave, masterEdgeNo, {t0, t1});
  if (!pair || !options) return -1;
  const ControlNet net(slave), hull(pair->strip);
  const ModalColumns columns(slave);
  const std::vector<ArmLengths> arms = armsOf(columns);
  zs_alignSlider plain;
  for (int k = 0; k < net.count(0); ++k) {
    const auto [i, fraction] = locate(pair->masterChords, pair->slaveChords[k]);
    Column start = mixed(columnOf(hull, i), columnOf(hull, i + 1), fraction);
    start.translate(net.point(k, 0) - start[0]);
    const OwnedSpline guide = weightedRow(pair->strip, 3, i), column = weightedRow(slave, 3, k);
    setControlPoints(guide, start);
    int sense = kChooseSense;
    zs_crv_align_crv(column, 0, guide, domainOf(guide).t0, continuity, kContinueMaster, &sense,
                     &plain);
    setColumn(net, k, firstColumnOf(column), continuity);
  }
  const krNQ::BandedFit fit(krNQ::SplineBasis(slave, 0), columns.modes());
  for (int depth = 1; depth <= continuity; ++depth) keepArms(columns, fit, arms, depth);
  nq_boxdel(slave);
  zs_align_pull_CVs_to_masterSrf(slave, pair->strip, continuity, kThoroughRounds, options);
  return 0;
}
