#pragma once

#include <vector>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// The cross-sections as a fit sees them: each is one long vector of its control points, with what
// the side surfaces ask of the fillet at its contacts.

namespace msf {

// Values of `side_flags`: the sides that a section lies on. One with none takes no part in a fit.
enum : int { kNoSide = -1, kSide0 = 0, kSide1 = 1, kBothSides = 2 };

// A place across the fillet. Its point and its derivative across are sums of control points.
class Probe {
 public:
  static Probe atSide(int side, int points);
  static Probe onProfile(const nq_spline* profile, double w);

  Vector point(const double* section) const { return sum(m_point, section); }
  Vector across(const double* section) const { return sum(m_across, section); }
  bool isControlPoint(int k) const { return m_point[k] == 1; }

 private:
  Vector sum(const double* weights, const double* section) const {
    Vector result;
    for (int k = m_first; k <= m_last; ++k) result += weights[k] * pointOf(section, k);
    return result;
  }

  int m_first = 0, m_last = 0;  // the points that count
  double m_point[kMostSectionPoints] = {}, m_across[kMostSectionPoints] = {};
};

struct FitSections {
  int nd = 0;                    // numbers in a section vector
  std::vector<double*> vectors;  // borrowed from the sections
  std::vector<double> u;         // rising; fits move the inner ones to suit their spline
  std::vector<int> side_flags;
  std::vector<int> misfits;           // rising; left out of the fit, but still measured
  std::vector<Vector> normals[2];     // unit, or zero where there is none
  std::vector<double> curvatures[2];  // across the rail; empty unless that side is G2
  std::vector<double> free_shares;    // how much their distances away from the sides count
  // Where the sides are met, and other places across that the fillet must not stray from. One that
  // follows side 0 alone has its far side in place of side 1. A tube that cuts its surface has no
  // line that matters more than others; from three it cannot stray elsewhere.
  std::vector<Probe> probes;
  bool profile_mode = false;  // only side 0 lies on a surface
  bool meets_normals = true;  // see meetsNormals
  bool dev_normal = false;    // a contact may slide on its surface

  int size() const { return int(u.size()); }
  bool liesOn(int i, int side) const {
    return side_flags[i] == side || side_flags[i] == kBothSides;
  }
  // Whether control point k of section i is the contact with that side, and so moves in its plane.
  bool slidesOn(int i, int side, int k) const {
    return meets_normals && liesOn(i, side) && !(side && profile_mode) &&
           probes[side].isControlPoint(k);
  }
};

// The sections of a header, whose degree must be known. With `verifyNormals`, those are left out
// whose neighbours show that the fillet cannot have their normal.
FitSections gatherSections(const zs_msf_header* header, bool verifyNormals);

// Every n-th section and the last, of which only the positions count.
FitSections sketchOf(const FitSections& all, int n);

// Whether the sections have their sides' normals at all: tubes that cut their surface do not.
bool meetsNormals(const zs_msf_header* header);

}  // namespace msf
