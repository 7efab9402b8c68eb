/*
 * Writes small outlines, faces and meshes to a dump in a test folder and compares the text that
 * comes back. The fixture's `path` is shared by the writer and by `text()`, so each test reads
 * what it has just written.
 */
#include <gtest/gtest.h>

#include "krOS/TestFolder.h"
#include "tessellation/mesh/RegionExport.h"
#include "tessellation/mesh/TestRegions.h"
#include "tessellation/mesh/TextDumps.h"

namespace krTess::test {
namespace {

class TextDumps : public testing::Test {
 protected:
  std::string text() const { return krOS::readFile(path.getPath()); }

  const krOS::TestFolder folder;
  const krOS::Filename path = folder.path(u"dump.tt");
};

// The outline is closed: three corners give a size of 4, and the last vertex repeats the position
// of the first.
TEST_F(TextDumps, AnOutline) {
  FlatRegion flat;
  flat.polygon({{0, 0}, {1, 0}, {0, 0.5}});
  CurveData data;
  tessRegionToData(flat.region, data, true);
  write_kanvas_tt_curve_tess(nullptr, data);
  write_kanvas_tt_curve_tess(path, data);
  EXPECT_EQ(text(), R"(tesselation {
  type { "curve" }
  crv_line_strip {
    size { 4 }
    vertices {
      0.000000 0.000000 0.000000 3.000000
      1.000000 0.000000 0.000000 0.000000
      0.000000 0.500000 0.000000 1.000000
      0.000000 0.000000 0.000000 2.000000
    }
  }
}
)");
}

// The null face takes number 0, so the real one is written as 1. The triangle strip comes first in
// the data yet last in the text. The matrix doubles (1, 0, 0) to (2, 0, 0), while normals keep
// their length and (u, v) stays as it is.
TEST_F(TextDumps, AShellOfCompactFacesHasItsTrianglesLast) {
  const CompactFaceData face{
      {{SurfaceStripInfo::kTriangle, 0, 3}, {SurfaceStripInfo::kQuadStrip, 1, 1}},
      {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}},
      {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}},
      {{0, 0}, {3, 4}, {5, 6}}};
  writeDumpFile(path, [&](std::FILE* file) {
    write_kanvas_tt_face_tess(file, {nullptr, &face}, krLinear::AffineMatrix(2), false);
  });
  EXPECT_EQ(text(), R"(tesselation {
  type { "shell" }
  srf_quad_strip {
    face_num { 1 }
   normals { 0 }
    size { 1 }
    vertices {
      2.000000 0.000000 0.000000 3.000000 4.000000
    }
  }
  srf_triangles {
    face_num { 1 }
   normals { 1 }
    size { 3 }
    vertices {
      0.000000 0.000000 0.000000 0.000000 0.000000 1.000000 0.000000 0.000000
      2.000000 0.000000 0.000000 0.000000 0.000000 1.000000 3.000000 4.000000
      0.000000 2.000000 0.000000 0.000000 0.000000 1.000000 5.000000 6.000000
    }
  }
}
)");
}

TEST_F(TextDumps, AMeshNeedsNormalsAndUVs) {
  FlatRegion flat;
  flat.polygon({{0, 0}, {1, 0}, {0, 1}});
  krGeom::CompactMesh mesh;
  mesh.resizeVertexArray(3);
  write_kanvas_tt_compact_mesh(path, mesh);
  // This must come before the second write, which makes the file.
  EXPECT_FALSE(krOS::doesFileExist(path));

  tessRegionUVRectanglesToData(flat.region.get(), &mesh, false);
  write_kanvas_tt_compact_mesh(path, mesh);
  // The far end of the normal's line at corner (1, 0, 0), 0.1 along z.
  EXPECT_NE(text().find("      1.000000 0.000000 0.100000 1.000000\n"), std::string::npos);
  EXPECT_TRUE(
      text().ends_with("      0.000000 0.000000 0.000000 0.000000 0.000000\n  }\n  }\n  }\n"));
}

}  // namespace
}  // namespace krTess::test
