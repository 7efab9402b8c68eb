/*
 * Turns the sections of a header into two tables of running edge lengths, one per side, and
 * answers length questions from them by linear interpolation. The lengths are sums of straight
 * distances between neighbouring contact points. A header without sections leaves the tables
 * empty, and every length is then 0.
 */
#include "modeldefn/fillet/split/ContactLengths.h"

#include "modeldefn/fillet/Values.h"
#include "nq/nq_vector.h"

namespace msf {

ContactLengths::ContactLengths(const zs_msf_header* header) {
  if (!header || !header->xsections) return;
  for (const zs_msf_xsection* x : *header->xsections) {
    for (int side : {0, 1})
      m_lengths[side].push_back(m_u.empty()
                                    ? 0
                                    : m_lengths[side].back() +
                                          nq_v_dist(x->point(side), x->prev->point(side), 3));
    // Pushed only after both sides, because an empty m_u is what marks the first section above.
    m_u.push_back(x->u);
  }
}

double ContactLengths::upTo(int side, double u) const {
  // Index i is the first section beyond u. With sections at 0, 1, 3 and lengths 0, 2, 6, u = 2
  // gives i = 2 and 2 + 0.5 * 4 = 4.
  const size_t i = std::ranges::upper_bound(m_u, u) - m_u.begin();
  if (i == 0) return 0;
  if (i == m_u.size()) return m_lengths[side].back();
  const Interval step{m_lengths[side][i - 1], m_lengths[side][i]};
  return step.at((u - m_u[i - 1]) / (m_u[i] - m_u[i - 1]));
}

double ContactLengths::between(int side, double u0, double u1) const {
  return std::abs(upTo(side, u1) - upTo(side, u0));
}

double ContactLengths::shorterBetween(double u0, double u1) const {
  return std::min(between(0, u0, u1), between(1, u0, u1));
}

}  // namespace msf

double zs_msf_d_u0_u1_filSrf(const zs_msf_header* header, double u0, double u1, double* d0,
                             double* d1) {
  const msf::ContactLengths lengths(header);
  *d0 = lengths.between(0, u0, u1);
  *d1 = lengths.between(1, u0, u1);
  return std::min(*d0, *d1);
}
