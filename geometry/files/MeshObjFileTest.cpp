/*
 * Checks OBJ files in both directions against literal texts. Most tests hand a text to read(),
 * which stores it as part.obj and loads it into the shared mesh, then look at the mesh or at the
 * reason for a refusal. The tests of writing compare what written() finds in the same file. As
 * read() overwrites that file, the order of calls within a test matters.
 */
#include <gtest/gtest.h>

#include "geometry/files/MeshObjFile.h"
#include "geometry/mesh/TestMeshes.h"
#include "krOS/TestFolder.h"

namespace krGeom {
namespace {

class MeshObjFile : public testing::Test {
 protected:
  std::string written() const { return krOS::readFile(m_file.getPath()); }
  bool read(const std::string& text) {
    krOS::writeFile(m_file.getPath(), text);
    return meshReadObj(m_mesh, m_file, &m_reason);
  }
  // The corners of all triangles in a row, counted from 0, while the texts count from 1.
  std::vector<int> triangles() const {
    const int* corners = m_mesh.getTrianglesRaw();
    return {corners, corners + 3 * m_mesh.getNumTriangles()};
  }

  // Must be declared before `m_file`, which takes its path from it.
  const krOS::TestFolder m_folder;
  const krOS::Filename m_file{m_folder.path(u"part.obj")};
  CompactMesh m_mesh;
  krUtil::Error m_reason;
};

TEST_F(MeshObjFile, ReadsTriangles) {
  // Four corners of a square, with mixed line ends, a tab, leading blanks and a continued line.
  // The faces of every case can refer to them.
  const std::string points = "v 0 0 0\nv 1 0 0\r\n  v\t1 1 0\nv 0 \\\n1 0\n";
  // In the fourth case -3 -2 -1 mean 2 3 4, as four points are known by then. After the fifth
  // point -1 means 5, which gives 4 when counted from 0. In the sixth case every face is dropped:
  // -5 becomes 0, and "x" ends the last one after a single corner.
  const struct {
    const char* text;
    std::vector<int> triangles;
  } cases[] = {
      {"f 1 2 3", {0, 1, 2}},
      {"f 1/7 2/7/9 3//1", {0, 1, 2}},
      {"f 1/ 2/ 3//\n", {0, 1, 2}},
      {"f -3 -2 -1\nv 5 5 5\nf -1 1 +2", {1, 2, 3, 4, 0, 1}},
      {"f 4 1 2\nv 0 0 1", {3, 0, 1}},
      {"f 1 2 0\nf 1 2 9\nf 1 2\nf\nf -5 1 2\nf 1 x 2 3", {}},
      {"f\t1 2 3\nf 1/1 \\\r\n 3 \\\n\\\n4\nf 1 2\\\n4", {0, 1, 2, 0, 2, 3, 0, 1, 3}},
      {"f 1 2 3 # a comment\n$ f 1 2 3\nvp 1\nl 1 2\ng x\no y\nusemtl m", {0, 1, 2}},
  };
  for (const auto& c : cases) {
    // Reading succeeds even when no face is left.
    EXPECT_TRUE(read(points + c.text)) << c.text;
    EXPECT_EQ(triangles(), c.triangles) << c.text;
  }
}

TEST_F(MeshObjFile, ReadsTextsOfOtherSystems) {
  // Begins with the UTF-8 byte order mark, and its lines end with a carriage return alone.
  EXPECT_TRUE(read("\xEF\xBB\xBFv 0 0 0\rv 1 0 0\rv 1 1 0\rf 1 2 3\r"));
  EXPECT_EQ(m_mesh.getNumVertices(), 3);
  EXPECT_EQ(triangles(), std::vector({0, 1, 2}));
}

TEST_F(MeshObjFile, ReadsIncompletePositions) {
  // Five lines give four positions, since the lone "v" is skipped. The 7 is one number too many
  // and is ignored, and "nan" is not taken as a number, which leaves all three coordinates at 0.
  EXPECT_TRUE(read("v 1 2\nv 1 x 3\n\t v 1.5 2e1 -.5 7\nv \nv nan 1 1\n"));
  ASSERT_EQ(m_mesh.getNumVertices(), 4);
  const MeshVertex expected[] = {{1, 2, 0}, {1, 0, 0}, {1.5, 20, -0.5}, {0, 0, 0}};
  for (int v = 0; v < 4; ++v) EXPECT_TRUE(m_mesh.getVertices()[v] == expected[v]) << v;
  // An empty text is no error and replaces the old vertices by none.
  EXPECT_TRUE(read(""));
  EXPECT_EQ(m_mesh.getNumVertices(), 0);
}

TEST_F(MeshObjFile, KeepsLargerFacesAsPolygons) {
  // Starts with triangles, so that the zero below shows that they were replaced.
  m_mesh = test::makeSheet(3);
  const test::MeshListener listener(m_mesh);
  ASSERT_TRUE(read("v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 2 2 0\nf 1 2 3 4\nf 3 5 4\n"));
  EXPECT_EQ(listener.type, MeshModification::kContentChanged);
  EXPECT_EQ(m_mesh.getNumTriangles(), 0);
  ASSERT_EQ(m_mesh.getNumPolys(), 2);
  EXPECT_EQ(m_mesh.getPolyLengths()[0], 4);
  // The second corner of the second face: 5 in the file, 4 in the mesh.
  EXPECT_EQ(m_mesh.getPolys().start(1)[1], 4);
  // The mesh is refused before the file is opened, so the text is still there for the half-edge
  // mesh to read.
  EXPECT_FALSE(meshWriteObj(m_mesh, m_file)) << "the faces would be lost";

  TopoMesh half;
  ASSERT_TRUE(meshReadObj(half, m_file));
  EXPECT_EQ(half.numFaces(), 2);
  // The third edge of the first face runs from 3 to 4 and the last one of the second face from 4
  // to 3, so they are twins.
  EXPECT_TRUE(half.firstFace().edge().next().next().twin());
  ASSERT_TRUE(meshWriteObj(half, m_file));
  EXPECT_EQ(written(), "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 2 2 0\nf 1 2 3 4 \nf 3 5 4 \n");
}

TEST_F(MeshObjFile, KeepsNationalCoordinatesInHalfEdgeMeshes) {
  // Floats near 3.5 million are 0.25 apart and those near 5.4 million 0.5, so the first two
  // numbers survive only if doubles are used all the way.
  const std::string text = "v 3.512345678e+06 5.412345123e+06 691500.125\n";
  krOS::writeFile(m_file.getPath(), text);
  TopoMesh half;
  ASSERT_TRUE(meshReadObj(half, m_file));
  EXPECT_EQ(half.firstVertex().point(), krLinear::Point(3512345.678, 5412345.123, 691500.125));
  ASSERT_TRUE(meshWriteObj(half, m_file));
  EXPECT_EQ(written(), text);
}

TEST_F(MeshObjFile, RefusesOtherFiles) {
  // Seven vertices serve as a mark: they must still be there after all the refusals.
  m_mesh.resizeVertexArray(7);
  for (const std::string& text :
       {std::string("v 1 2 3\n\0f", 10), std::string("solid x\nendsolid")}) {
    EXPECT_FALSE(read(text));
    EXPECT_STRNE(m_reason.message(), "");
  }
  TopoMesh half;
  // A folder in place of a file, and a path where nothing is.
  for (const krString::IString& file : {m_folder.path(), m_folder.path(u"missing")}) {
    EXPECT_FALSE(meshReadObj(m_mesh, file, &m_reason));
    EXPECT_STRNE(m_reason.message(), "");
    EXPECT_FALSE(meshReadObj(half, file));
  }
  EXPECT_EQ(m_mesh.getNumVertices(), 7);
}

TEST_F(MeshObjFile, WritesWhatTheMeshHas) {
  const MeshVertex points[] = {{0.5, 1e6, 1234567}, {0, 0, 0}, {1, 0, 0}};
  const MeshNormal normals[3] = {};
  const MeshUV uvs[3] = {};
  const struct {
    bool hasNormals, hasUVs;
    const char* text;
  } cases[] = {
      {false, false, "f 1  2  3 \n"},
      {true, false, "vn 0 0 0\nvn 0 0 0\nvn 0 0 0\nf 1//1 2//2 3//3\n"},
      {false, true, "vt 0 0\nvt 0 0\nvt 0 0\nf 1/1 2/2 3/3\n"},
      {true, true, "vn 0 0 0\nvn 0 0 0\nvn 0 0 0\nvt 0 0\nvt 0 0\nvt 0 0\nf 1/1/1 2/2/2 3/3/3\n"},
  };
  for (const auto& c : cases) {
    CompactMesh mesh(3, points, c.hasNormals ? normals : nullptr, c.hasUVs ? uvs : nullptr,
                     nullptr);
    mesh.copyTriangles(1, std::array{0, 1, 2}.data());
    ASSERT_TRUE(meshWriteObj(mesh, m_file));
    EXPECT_EQ(written(), std::string("v 0.5 1e+06 1.234567e+06\nv 0 0 0\nv 1 0 0\n") + c.text);
  }
  CompactMesh mesh(3, points, nullptr, nullptr, nullptr);
  mesh.copyTriangles(1, std::array{0, 1, 2}.data());
  // With STs alone the text must end like that of the mesh with UVs alone.
  mesh.allocSTArray();
  ASSERT_TRUE(meshWriteObj(mesh, m_file));
  EXPECT_TRUE(written().ends_with(cases[2].text));
}

TEST_F(MeshObjFile, WritesMaterials) {
  const CompactMesh mesh = test::makeSheet(2);
  kr::list<kr::Reference<MeshSubset>> subsets;
  // The second triangle comes first, which shows that materials are numbered by the order of the
  // subsets and not by that of the triangles.
  for (const int t : {1, 0}) subsets.append(new MeshSubset(1, &t, 1, &t));
  kr::list<krUtil::Color> colors;
  colors.append({1, 0.5, 0, 1});
  colors.append({0, 0, 1, 1});
  ASSERT_TRUE(meshWriteObj(mesh, subsets, colors, m_file));
  EXPECT_TRUE(written().starts_with("mtllib part.mtl\nv 0 0 0\n"));
  EXPECT_TRUE(
      written().ends_with("usemtl mat0\nf 1//1 4//4 3//3\nusemtl mat1\nf 1//1 2//2 4//4\n"));
  const std::string materials = krOS::readFile(m_folder.path(u"part.mtl"));
  EXPECT_TRUE(
      materials.starts_with("newmtl mat0\nNs 100.0\nd 1.0\nillum 2\nKd 1 0.5 0\n"
                            "Ka 1.0 1.0 1.0\nKs 1.0 1.0 1.0\nKe 0.0 0.0 0.0\n\n"));
  // Two materials of nine lines, counting the empty one at the end of each.
  EXPECT_EQ(std::ranges::count(materials, '\n'), 18);

  // A folder of this name keeps the material file from being opened. The OBJ file itself can be
  // written, yet the result must be false.
  krOS::Filename(m_folder.path(u"taken.mtl")).makeDir();  // where the materials would go
  EXPECT_FALSE(meshWriteObj(mesh, subsets, colors, m_folder.path(u"taken.obj")));
}

TEST_F(MeshObjFile, FailsOnFullDisks) {
  const krOS::SizeLimit limit(2);
  TopoMesh half;
  // The first file can be opened but not take the whole text, the second has no folder to be in.
  for (const krString::IString& file : {m_folder.path(u"a.obj"), m_folder.path(u"none/a.obj")}) {
    EXPECT_FALSE(meshWriteObj(test::makeSheet(2), file));
    // Gives the half-edge mesh something to write, as an empty file would fit within the limit.
    half.allocVertex({});
    EXPECT_FALSE(meshWriteObj(half, file));
  }
}

}  // namespace
}  // namespace krGeom
