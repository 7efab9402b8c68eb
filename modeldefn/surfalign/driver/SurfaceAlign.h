#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

// Makes an edge of a slave surface meet a master, a surface or a face, with continuity 0 to 3. The
// rows of control points up to that depth move, and those that the options blend. The slave keeps
// its domain and is clamped. The continuity is at most its degree across the edge, and G3 needs at
// most 100 control points along it. The master is only read. Rows that would come no nearer to what
// is asked for stay in place, so that an alignment can be repeated.
//
//   passCode     -1; or -2 to use the master's control net only where it can be copied
//   careful      1 keeps the slave's knots, however near they let it come; more allows as many
//                rounds of adding knots, up to `fitCount` spans, until the tolerances are met
//   angleTol     the sine of the angle between the normals; 1 where the slave runs back over the
//                master or turns over on its way along the edge
//   ends         an EndCondition for each end of the edge; a 2 is handed back as 3
//   mode         an AlignMode. t0 and t1, on the master's edge or on uvCrv, meet the two ends
//   twoStage     1 or 2: in the modes with an edge or a curve, G0 comes first, and the next rows
//                then move only along `dir` (1) or along the slave's former normals (2)
//   armScale     see AlignJob
//   fraction     mixes in that much of the result of mode 3 (in mode 2) or 6 (in modes 0, 1, 5)
//   *contact     in: a curve to check the options' `fitSrf` against, which stays the caller's;
//                out: in modes 0 and 1 the curve in the master's parameter plane that the edge now
//                lies on, the caller's; else null
//   *maxDist, *maxAngle   measured on the result; 0 is returned whether they are small or not
//
// The last three may be null. Returns an AlignResult. After kInvalidInput nothing has changed and
// the deviations are -1, just as when the slave would be thrown many times its size out, which is
// kNoFit; after other failures the slave is as the stages before have left it.
int zs_srf_align_srf(const nq_ob* master, nq_surface* slave, int edgeNo, int continuity,
                     int passCode, int careful, int fitCount, double distTol, double angleTol,
                     int ends[2], int mode, int twoStage, const double* dir, int masterEdgeNo,
                     int armScale, const nq_curve* uvCrv, double t0, double t1,
                     zs_alignSlider* options, double fraction, nq_curve** contact, double* maxDist,
                     double* maxAngle);

// The slave continues the master's parameter lines behind a stretch of its edge, and keeps its own
// knots and the lengths of its arms at the ends. Continuity 0 does nothing. The two numbers without
// a name are not read.
int zs_srf_align_srf_master_CV(const nq_ob* master, nq_surface* slave, int edgeNo, int continuity,
                               double, double, int masterEdgeNo, double t0, double t1,
                               double* maxDist, double* maxAngle);

namespace surfalign {

// zs_srf_align_srf to a master's edge for callers without tolerances of their own: one round of
// fitting, with one condition for both ends.
struct EdgeToEdge {
  int edge, continuity;
  int masterEdge;
  Interval stretch;
  int mode = kToEdgeByParameter;
  int ends = kFollowParameterLine;
  int armScale = 1;
};
int alignEdgeToEdge(const nq_ob* master, nq_surface* slave, const EdgeToEdge& how,
                    zs_alignSlider& options, double* maxDist = nullptr, double* maxAngle = nullptr);

}  // namespace surfalign
