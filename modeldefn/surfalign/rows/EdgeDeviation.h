#pragma once

#include "modeldefn/surfalign/Values.h"

// How far an edge of a surface is from a curve on its master, and whether two surfaces are laid out
// alike along an edge. Angles are those of a NormalGap, and 0 for continuity 0.

namespace surfalign {

// The largest sine between the normals of two surfaces along their joint. Which way they point as a
// whole depends on the parameters, but where they turn over on the way the joint is folded, which
// counts as a right angle. Only at a corner may they, where the sides of a surface run along nearly
// one line.
class NormalGap {
 public:
  void add(const Vec& a, const Vec& b) {
    m_sine = std::max(m_sine, cross(a, b).length());
    ++(a * b < 0 ? m_opposite : m_alike);
  }
  double sine() const {
    constexpr double kCorner = 0.02;  // of the samples
    return std::min(m_alike, m_opposite) > kCorner * (m_alike + m_opposite) ? 1 : m_sine;
  }

 private:
  double m_sine = 0;
  int m_alike = 0, m_opposite = 0;
};

}  // namespace surfalign

// Measures both ways against the first there is of: the whole contact curve *contact, the curve
// pcrv from t0 to t1, the master's edge from t0 to t1. The master is a surface or a face.
// The samples are twice the degree to a span, unless `leastSteps` asks for more.
void zs_srf_align_careful_fit_check(const nq_ob* master, const nq_surface* srf, int edgeNo,
                                    int continuity, int masterEdgeNo, const nq_curve* pcrv,
                                    double t0, double t1, nq_curve* const* contact, double* maxDist,
                                    double* maxAngle, int leastSteps = 0);
// The deviation from the curve on the master to the edge and, with `twoWay`, back.
void zs_srf_edge_master_deviation(int continuity, const nq_surface* srf, int edgeNo,
                                  const nq_surface* master, const nq_curve* pcrv, double t0,
                                  double t1, int twoWay, double* maxDist, double* maxAngle,
                                  int leastSteps = 0);
void zs_clamp_to_interval(double a, double b, double* t);  // a and b in any order

// 1 when both have the same degree and clamped knots along the edge, and weights without effect.
int zs_align_srf_edge_common_structure(const nq_surface* a, const nq_surface* b, int edgeNo);
// 1 when all control points of the edge have one weight.
int zs_srf_edge_weights_equal(const nq_surface* srf, int edgeNo);
int zs_srf_u_knots_equal(const nq_surface* a, const nq_surface* b);
int zs_srf_v_knots_equal(const nq_surface* a, const nq_surface* b);
