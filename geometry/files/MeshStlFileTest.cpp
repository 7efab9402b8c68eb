/*
 * Checks that STL files give back the triangles and joined vertices they were made from, and that
 * damaged ones are refused. Texts come from the writer or are spelt out, while binary files are
 * put together by binary(). Both kinds pass through read(), which stores them as part.stl and
 * loads them into the shared mesh.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "geometry/files/MeshStlFile.h"
#include "geometry/mesh/TestMeshes.h"
#include "krOS/TestFolder.h"

namespace krGeom {
namespace {

class MeshStlFile : public testing::Test {
 protected:
  std::string written() const { return krOS::readFile(m_file.getPath()); }
  bool read(const std::string& data) {
    krOS::writeFile(m_file.getPath(), data);
    return meshReadSTL(m_mesh, m_file, &m_reason);
  }
  // The seven vertices are a mark that a refused file must leave in place, and it must also give a
  // reason.
  void expectRefused(const std::string& data) {
    m_mesh.resizeVertexArray(7);
    EXPECT_FALSE(read(data)) << data;
    EXPECT_STRNE(m_reason.message(), "");
    EXPECT_EQ(m_mesh.getNumVertices(), 7);
  }
  // The count is passed on its own so that it can contradict the facets, which take nine floats
  // each. The header begins with "solid" to look like a text. The letters in place of normals and
  // end bytes must have no effect.
  static std::string binary(std::uint32_t count, const std::vector<float>& facets) {
    std::string data = "solid text, it seems";
    data.resize(84);
    std::memcpy(&data[80], &count, 4);
    for (std::size_t i = 0; i < facets.size(); i += 9) {
      data.append(12, 'n');
      data.append(reinterpret_cast<const char*>(&facets[i]), 36);
      data.append(2, 'a');
    }
    return data;
  }

  const krOS::TestFolder m_folder;
  const krOS::Filename m_file{m_folder.path(u"part.stl")};
  CompactMesh m_mesh;
  krUtil::Error m_reason;
};

TEST_F(MeshStlFile, TextRoundTrips) {
  CompactMesh sheet = test::makeSheet(2);
  // Vertex 1 now lies on vertex 0, so the four vertices come back as three, while both triangles
  // remain.
  sheet.getVertices()[1].x = 0;  // the first triangle has no area
  ASSERT_TRUE(meshWriteAsciiSTL(sheet, m_file));
  const std::string text = written();
  EXPECT_TRUE(
      text.starts_with("solid part.stl\n  facet normal 0 0 1\n    outer loop\n"
                       "    vertex 0 0 0\n    vertex 0 0 0\n    vertex 1 1 0\n"
                       "    endloop\n  endfacet\n"));
  EXPECT_TRUE(text.ends_with("  endfacet\nendsolid part.stl\n"));
  const test::MeshListener listener(m_mesh);
  ASSERT_TRUE(read(text));
  EXPECT_EQ(listener.type, MeshModification::kContentChanged);
  EXPECT_EQ(m_mesh.getNumTriangles(), 2);
  EXPECT_EQ(m_mesh.getNumVertices(), 3);

  // Cuts the text at many places. The last cuts tried still fall within "endsolid", because a text
  // that has this word in full is complete even without the name behind it.
  for (std::size_t length = 0; length + 10 < text.size(); length += 3) {
    expectRefused(text.substr(0, length));
  }
  // The limit is a temporary that lasts until the end of the whole expression, so it holds during
  // the writing. The inner brackets keep the macro from taking the comma as its own.
  EXPECT_FALSE((krOS::SizeLimit(9), meshWriteAsciiSTL(sheet, m_file)));
  EXPECT_FALSE(meshWriteBinarySTL(sheet, m_file));
}

// A fine mesh far from the origin.
TEST_F(MeshStlFile, TextKeepsEachFloat) {
  CompactMesh sheet = test::makeSheet(9);
  for (int v = 0; v < sheet.getNumVertices(); ++v) {
    MeshVertex& p = sheet.getVertices()[v];
    // Floats near 100000 are 1/128 apart, so steps of 1/64 are still distinct, but six digits
    // would make them all 100000.
    p = {100000 + p.x / 64, 0.1f * p.y, p.z};
  }
  ASSERT_TRUE(meshWriteAsciiSTL(sheet, m_file));
  ASSERT_TRUE(read(written()));
  ASSERT_EQ(m_mesh.getNumVertices(), sheet.getNumVertices());
  // Compares places and not vertex numbers, as joining may number the vertices differently.
  for (int i = 0; i < 3 * sheet.getNumTriangles(); ++i) {
    ASSERT_EQ(m_mesh.getVertices()[m_mesh.getTrianglesRaw()[i]],
              sheet.getVertices()[sheet.getTrianglesRaw()[i]]);
  }
}

TEST_F(MeshStlFile, ReadsAllSolidsOfAText) {
  ASSERT_TRUE(meshWriteAsciiSTL(test::makeSheet(2), m_file));
  const std::string solid = written();
  // Words behind the last solid are ignored.
  ASSERT_TRUE(read(solid + "\n" + solid + "some words"));
  EXPECT_EQ(m_mesh.getNumTriangles(), 4);
  // The first solid is whole, but the broken second one spoils the file.
  expectRefused(solid + solid.substr(0, solid.size() / 2));
}

TEST_F(MeshStlFile, ReadsBinary) {
  const float nan = std::nanf("");
  // The triangles share (0, 0, 0) and (1, 1, 0), so six corners make four vertices. The one with
  // the nan stays as a vertex of its own.
  const std::vector<float> facets = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 0, 0, 1, 1, 0, 0, nan, 0};
  const std::string data = binary(2, facets);
  ASSERT_TRUE(read(data));
  EXPECT_EQ(m_mesh.getNumTriangles(), 2);
  EXPECT_EQ(m_mesh.getNumVertices(), 4);
  EXPECT_EQ(m_mesh.getTriangles()[0][0], m_mesh.getTriangles()[1][0]);
  EXPECT_TRUE(read(binary(0, {})));
  EXPECT_EQ(m_mesh.getNumTriangles(), 0);

  // With one byte too many the size no longer fits the count. The file is then tried as a text,
  // where no facet follows the first line.
  expectRefused(data + 'x');
  expectRefused(binary(1u << 31, {}));  // 50 times that is 0 in 32 bits
  for (std::size_t length = 0; length < data.size(); length += 7) {
    expectRefused(data.substr(0, length));
  }
}

// Large files are read in parts.
TEST_F(MeshStlFile, JoinsWhatLiesInDifferentParts) {
  // The ball must have more than 524288 triangles, the size of a part in readBinary(), or nothing
  // would be joined across parts.
  const CompactMesh ball = test::makeBall(370);
  std::vector<float> facets;
  for (int i = 0; i < 3 * ball.getNumTriangles(); ++i) {
    const MeshVertex& p = ball.getVertices()[ball.getTrianglesRaw()[i]];
    facets.insert(facets.end(), {p.x, p.y, p.z});
  }
  ASSERT_TRUE(read(binary(ball.getNumTriangles(), facets)));
  ASSERT_EQ(m_mesh.getNumTriangles(), ball.getNumTriangles());
  // A vertex left double at the border of two parts would make this number too large.
  EXPECT_EQ(m_mesh.getNumVertices(), ball.getNumVertices());
  for (int i = 0; i < 3 * ball.getNumTriangles(); ++i) {
    ASSERT_EQ(m_mesh.getVertices()[m_mesh.getTrianglesRaw()[i]],
              ball.getVertices()[ball.getTrianglesRaw()[i]]);
  }
}

TEST_F(MeshStlFile, NeedsNoNormals) {
  // The normal is skipped as three words, so spellings of nan that are no numbers do no harm.
  EXPECT_TRUE(
      read("solid\nfacet normal nan -nan(ind) 1.#QNAN\nouter loop\nvertex 0 0 0\nvertex 1 0 0\n"
           "vertex 0 1 0\nendloop\nendfacet\nendsolid"));
  EXPECT_EQ(m_mesh.getNumTriangles(), 1);
}

TEST_F(MeshStlFile, ReadsWordsInCapitals) {
  EXPECT_TRUE(
      read("SOLID PART\nFACET NORMAL 0.0E+00 0.0E+00 1.0E+00\nOUTER LOOP\nVERTEX 0 0 0\n"
           "VERTEX 1.5E+01 0 0\nVERTEX 0 1 0\nENDLOOP\nENDFACET\nENDSOLID PART"));
  ASSERT_EQ(m_mesh.getNumTriangles(), 1);
  EXPECT_EQ(m_mesh.getVertices()[1].x, 15);
}

TEST_F(MeshStlFile, KnowsItsWords) {
  EXPECT_TRUE(read("solid\nendsolid"));
  EXPECT_EQ(m_mesh.getNumVertices(), 0);
  // Keywords in mixed case, with a letter too many, or behind an empty first line are all refused.
  for (const char* text : {"Solid\nendsolid", "solids\nendsolid", "\nsolid\nendsolid",
                           "solid\nFacet\nendsolid", "solid\nendsolids"}) {
    expectRefused(text);
  }
  EXPECT_FALSE(meshReadSTL(m_mesh, m_folder.path(u"missing"), &m_reason));
  // The reason comes from the text reader, as openBinary() tells no more than that the file is not
  // binary.
  EXPECT_STREQ(m_reason.message(), "No such file or directory");
}

}  // namespace
}  // namespace krGeom
