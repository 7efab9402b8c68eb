#pragma once

#include <array>
#include <vector>

#include "modeldefn/fillet/records/Records.h"

// The lengths of the fillet's edges along both sides from u0 to u1, as far as the header has
// sections there. Returns the shorter.
double zs_msf_d_u0_u1_filSrf(const zs_msf_header* header, double u0, double u1, double* d0,
                             double* d1);

namespace msf {

// The lengths along the contacts for many questions: the sections are summed up once.
class ContactLengths {
 public:
  explicit ContactLengths(const zs_msf_header* header);

  double between(int side, double u0, double u1) const;
  double shorterBetween(double u0, double u1) const;

 private:
  double upTo(int side, double u) const;

  std::vector<double> m_u;
  std::array<std::vector<double>, 2> m_lengths;  // from the first section on
};

}  // namespace msf
