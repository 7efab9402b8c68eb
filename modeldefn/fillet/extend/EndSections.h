#pragma once

#include <optional>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Header.h"

// Cross-sections beyond the end of a rail, where no ball touches both sides. They are those of a
// straight piece that goes on from the fillet, with their ends drawn onto the sides.

// The point of a symmetric fillet's rail that is nearest to P: 1, with its surface and (u, v). Or
// 0 and null, with the nearest point on the tangent before or behind the rail.
int zs_msf_pt_to_cenRail_wall(const double* P, const zs_msf_header* header, double* proj,
                              zs_msf_multiSrf_srf** entry, double* uv);

namespace msf {

struct WallPoint {
  zs_msf_multiSrf_srf* entry = nullptr;
  double uv[2] = {};
};

// The foot of P on a side, when that is nearer than max_dist.
std::optional<WallPoint> footOnWall(const zs_msf_header* header, int wall, const Vector& P,
                                    double max_dist);

// How far a strip that starts along a side may be from it after such a length. A foot beyond that
// lies on another part of the side.
double departureOver(double length, const zs_msf_header* header);

// Borrows the header and the piece, which continues the fillet at its start (0) or end (1).
class EndSections {
 public:
  // The limits are the u at which the piece's edges leave side 0 and side 1.
  EndSections(const zs_msf_header* header, const nq_surface* piece, int end, double limit0,
              double limit1)
      : m_header(header), m_piece(piece), m_end(end), m_limits{limit0, limit1} {}

  // A section of the extension at u. Beyond both limits it is the last section that touches, moved
  // straight on. Null when the piece has too many points across.
  OwnedSection zs_msf_xtd_xse_at_u(double u) const;

 private:
  bool touches(int wall, double u) const;
  OwnedSection sectionOfPiece(double u) const;
  OwnedSection beyondBothWalls(double u) const;
  void zs_msf_xse_end_to_wall(zs_msf_xsection* x, int wall) const;

  const zs_msf_header* m_header;
  const nq_surface* m_piece;
  int m_end;
  double m_limits[2];
};

}  // namespace msf
