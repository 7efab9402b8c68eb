#pragma once

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/Values.h"

// Least squares of a spline's control points to samples.

// n rows of dim zeros in one block, and a pointer to each row. Freeing clears both pointers.
void zs_alloc_lsq_pt_array(int dim, int n, double*** rows, double** block);
void zs_dealloc_lsq_pt_array(int dim, int n, double*** rows, double** block);

namespace surfalign {

// Which control points a fit leaves where they are.
enum EndHold : int {
  kHoldGivenEnds = -1,  // the end points that are given, and the given end directions
  kHoldEnds = 0,
  kHoldEndsAndStartArm = 1,
  kHoldEndsAndEndArm = 2,
  kHoldEndsAndArms = 3
};

// Whether the samples' parameters first take one step towards their foot points on the curve.
enum Correction : int {
  kKeepParameters = 0,
  kCorrectIfSupple = 1,  // a curve in space above degree 2 with more than 4 spans, at offset 0
  kCorrectParameters = 2
};

// Weight of the first derivative that keeps a fit calm where samples are few, and is hardly felt
// where they are many.
inline constexpr double kLightSmoothing = 0.02;

// Points as the rows that a fit reads.
class PointRows {
 public:
  explicit PointRows(std::span<const Vec> points);
  PointRows(const PointRows&) = delete;
  PointRows& operator=(const PointRows&) = delete;

  int size() const { return int(m_rows.size()); }
  const double* const* data() const { return m_rows.data(); }

 private:
  std::vector<double> m_numbers;
  std::vector<const double*> m_rows;
};

struct PointFitOptions {
  EndHold hold = kHoldGivenEnds;  // these are the first and the last point
  double smoothing = 0;
  Correction correction = kKeepParameters;
  Vec endDirections[2] = {};  // 0: free
};

// zs_bs_lsq_fit_to_pts for points as values; true unless it fails.
bool fitToPoints(nq_spline* bs, std::span<const Vec> points, std::span<double> parameters,
                 const PointFitOptions& options);

// The terms that zs_bs_lsq_fit_to_pts solves with, for callers that fit many curves alike.
krNQ::BandedFitOptions fitOptions(const krNQ::SplineBasis& basis, int samples, EndHold hold,
                                  double weight1, double weight2 = 0);

// Whether a curve has freedom enough for its samples' parameters to be moved.
inline bool isSupple(const nq_spline* bs) { return bs->deg > 2 && bs->n > 4; }

// One Newton step of every inner parameter. False, and none is changed, unless they stay in order.
bool correctParameters(const nq_spline* bs, int n, int offset, const double* const* rows,
                       double* params);

}  // namespace surfalign

// Fits the control points of bs, which has dimension dim, to n samples at rising parameters. Every
// row and end vector is read from `offset` on. Tangent rows and end vectors may be null; the fit
// leans towards the former, and the latter count with kHoldGivenEnds. The weights smooth the first
// and second derivative. 0 when done or when all points are held, 1 on failure.
int zs_bs_lsq_fit_to_pts(nq_spline* bs, int n, int dim, int offset, const double* const* rows,
                         const double* const* tangentRows, double* params, int endHold,
                         const double* startPt, const double* startTan, const double* endPt,
                         const double* endTan, double weight1, double weight2, int reparam);
