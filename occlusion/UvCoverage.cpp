// A uniform grid of about one cell for each triangle, so that a question costs O(1) on even meshes.
#include "occlusion/UvCoverage.h"

#include "krLinear/operations.h"

namespace krOcclusion {

using krLinear::Point2Flt;

namespace {

constexpr int kMostCellsASide = 64;  // a long thin triangle may be listed in all of them

}  // namespace

// Lists a triangle in the cells under its bounding box, widened by half a box at both ends. A
// centre whose box meets the triangle falls into one of these cells, so overlaps can do with a
// single cell. 2500 triangles make a grid of 50 by 50.
UvCoverage::UvCoverage(const krGeom::CompactMesh& mesh, const Point2Flt& halfSize)
    : m_mesh(mesh),
      m_halfSize(halfSize),
      m_range(mesh.getUVRange()),
      m_side(std::clamp(int(std::sqrt(mesh.getNumTriangles())), 1, kMostCellsASide)),
      m_cells(m_side * m_side) {
  // The cells stay empty, so overlaps answers no.
  if (!mesh.getUVs()) return;
  for (int triangle = 0; triangle < mesh.getNumTriangles(); ++triangle) {
    int first[2], last[2];
    for (int axis : {0, 1}) {
      const auto [low, high] = std::minmax(
          {corner(triangle, 0)[axis], corner(triangle, 1)[axis], corner(triangle, 2)[axis]});
      first[axis] = cellOf(low - halfSize[axis], axis);
      last[axis] = cellOf(high + halfSize[axis], axis);
    }
    for (int y = first[1]; y <= last[1]; ++y)
      for (int x = first[0]; x <= last[0]; ++x) m_cells[y * m_side + x].push_back(triangle);
  }
}

bool UvCoverage::overlaps(const Point2Flt& centre) const {
  return std::ranges::any_of(
      m_cells[cellOf(centre.y, 1) * m_side + cellOf(centre.x, 0)], [&](int triangle) {
        // The lists go by bounding boxes and hold too much; this test decides.
        return krLinear::triangleBoxOverlap(centre, m_halfSize, corner(triangle, 0),
                                            corner(triangle, 1), corner(triangle, 2));
      });
}

// Building and asking share this mapping. It does not decrease as the value grows, so the two
// agree even where values beyond the range are clamped to the border cells. A range without extent
// can give 0 / 0, which fails the comparison and lands in cell 0.
int UvCoverage::cellOf(float value, int axis) const {
  const double cell = (value - m_range.min[axis]) / m_range.size()[axis] * m_side;
  return cell > 0 ? int(std::min<double>(cell, m_side - 1)) : 0;
}

Point2Flt UvCoverage::corner(int triangle, int k) const {
  const krGeom::MeshUV uv = m_mesh.getUVs()[m_mesh.getTriangles()[triangle][k]];
  return {uv.u, uv.v};
}

}  // namespace krOcclusion
