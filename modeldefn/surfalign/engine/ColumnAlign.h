#pragma once

#include "modeldefn/surfalign/engine/StationMap.h"

struct nq_spa_tr;

namespace surfalign {

// A partial of the master with a sign, or none.
enum MasterDirection : int { kNoDirection = -1, kPlusU = 0, kMinusU = 1, kPlusV = 2, kMinusV = 3 };

MasterDirection outwardAcross(int edge);
Vec partialAlong(MasterDirection direction, const MasterPoint& at);
Vec secondPartialAlong(MasterDirection direction, const MasterPoint& at);
// Tells on which side of the job's edge or curve a slave continues the master: 1 in this unit
// direction across it, -1 opposite to that. It is where the master isn't or, where that goes on to
// both sides, where the slave's arm points.
int sideOf(const AlignJob& job, const MasterPoint& at, const Vec& across, const Vec& arm);

// How the columns lie within the master's tangent planes. Pairs belong to the ends of the edge, and
// are interpolated between them.
struct ColumnPlan {
  MasterDirection direction = kNoDirection;  // of the tangent arms; without one the slave's own
  int side = 0;          // of own arms: 1 along normal x edgeDirection, -1 opposite, 0 as they come
  double armScale = 1;   // of that partial, if the job scales the arms
  double angle[2] = {};  // of a turn towards the edge's direction, in radians
  bool bendsSideways = false;
  double sideCurvature[2] = {};
};

// Tells where the first control points of the slave's cross curves must go. It borrows the job and
// the slave and changes neither; the options get the recorded arms.
class ColumnAligner {
 public:
  ColumnAligner(const AlignJob& job, const nq_surface* slave);
  ColumnAligner(const ColumnAligner&) = delete;
  ColumnAligner& operator=(const ColumnAligner&) = delete;
  ~ColumnAligner();

  // Completes the station at station.u and station.onEdge. An AlignResult.
  int zs_align_CV_column_to_master(const ColumnPlan& plan, Station& station);

  // The plan's side for the whole edge, found in its middle; 0 when there is nothing to meet.
  int sideOfEdge();

  const zs_stationMap& map() const { return m_map; }

 private:
  int carry(Station& station, MasterPoint& master);
  std::optional<CurvePoint> match(const Station& station, const Vec& point);
  std::optional<Vec> placeAlongDirection(const Vec& point);
  int alignAlongDirection(const MasterPoint& master, const EndFactors& factors,
                          Station& station) const;
  int aimTangent(const ColumnPlan& plan, const MasterPoint& master, const EndFactors& factors,
                 Station& station) const;
  std::optional<Vec> ownTangent(const ColumnPlan& plan, const Station& station) const;
  void turnAndBend(const ColumnPlan& plan, const MasterPoint& master, const EndFactors& factors,
                   Station& station) const;

  const AlignJob& m_job;
  const nq_surface* m_slave;
  int m_sign;             // of the master's normal
  double m_noLength;      // an arm up to this is that of a tip
  double m_middleLength;  // of the slave's arm there
  zs_stationMap m_map;
  OwnedSpline m_crossCurve;     // its storage serves all stations
  nq_spa_tr* m_tree = nullptr;  // of the master, for rays
};

}  // namespace surfalign
