#pragma once

#include "modeldefn/surfalign/engine/StationMap.h"

struct nq_spa_tr;

namespace surfalign {

// A partial of the master with a sign, or none.
enum MasterDirection : int { kNoDirection = -1, kPlusU = 0, kMinusU = 1, kPlusV = 2, kMinusV = 3 };

MasterDirection outwardAcross(int edge);
Vec partialAlong(MasterDirection direction, const MasterPoint& at);
Vec secondPartialAlong(MasterDirection direction, const MasterPoint& at);

// How the columns lie within the master's tangent planes. Pairs belong to the ends of the edge, and
// are interpolated between them.
struct ColumnPlan {
  MasterDirection direction = kNoDirection;  // of the tangent arms; without one the slave's own
  double armScale = 1;                       // of that partial, if the job scales the arms
  double angle[2] = {};                      // of a turn towards the edge's direction, in radians
  bool bendsSideways = false;
  double sideCurvature[2] = {};
};

// Tells where the first control points of the slave's cross curves must go. It borrows the job and
// the slave and changes neither; the options get the recorded arms and the chosen `tanDirRule`.
class ColumnAligner {
 public:
  ColumnAligner(const AlignJob& job, const nq_surface* slave);
  ColumnAligner(const ColumnAligner&) = delete;
  ColumnAligner& operator=(const ColumnAligner&) = delete;
  ~ColumnAligner();

  // Completes the station at station.u and station.onEdge. An AlignResult.
  int zs_align_CV_column_to_master(const ColumnPlan& plan, Station& station);

  const zs_stationMap& map() const { return m_map; }

 private:
  std::optional<CurvePoint> match(const Station& station, const Vec& point);
  std::optional<Vec> placeAlongDirection(const Vec& point);
  int alignAlongDirection(const MasterPoint& master, const EndFactors& factors,
                          Station& station) const;
  int aimTangent(const ColumnPlan& plan, const MasterPoint& master, const EndFactors& factors,
                 Station& station) const;
  std::optional<Vec> ownTangent(const Station& station) const;
  void turnAndBend(const ColumnPlan& plan, const MasterPoint& master, const EndFactors& factors,
                   Station& station) const;

  const AlignJob& m_job;
  const nq_surface* m_slave;
  int m_sign;         // of the master's normal
  double m_noLength;  // an arm up to this is that of a tip
  zs_stationMap m_map;
  OwnedSpline m_crossCurve;     // its storage serves all stations
  nq_spa_tr* m_tree = nullptr;  // of the master, for rays
};

}  // namespace surfalign
