/*
 * Tests the mesh text format and, beneath it, the reader and writer of plain text. Files go into a
 * TestFolder, and a SizeLimit makes writes fail as on a full disk. The first two tests look at the
 * mesh or the file rather than at what the functions return.
 */
#include <gtest/gtest.h>

#include <cfloat>

#include "geometry/files/MeshTextFile.h"
#include "geometry/files/TextFile.h"
#include "geometry/mesh/TestMeshes.h"
#include "krOS/TestFolder.h"

namespace krGeom {
namespace {

// One square. Its last z has ten digits, as many as the writer gives, so writing it again can
// match this text exactly.
constexpr char kSquare[] = "4 1\n0 0 0\n1 0 0\n1 1 0\n0 1 0.3333333333\n4 0 1 2 3\n";

TEST(MeshTextFile, RoundTrips) {
  const krOS::TestFolder folder;
  const krOS::Filename file(folder.path(u"mesh"));
  krOS::writeFile(file.getPath(), kSquare);
  TopoMesh half;
  meshRead(half, file);
  EXPECT_EQ(half.numVertices(), 4);
  EXPECT_EQ(half.numFaces(), 1);
  meshWrite(half, file);
  EXPECT_EQ(krOS::readFile(file.getPath()), kSquare);
  // Reading adds to the mesh: the file still holds one square, so the second read brings the faces
  // to two.
  meshRead(half, file);
  EXPECT_EQ(half.numFaces(), 2);

  CompactMesh mesh;
  const test::MeshListener listener(mesh);
  meshRead(mesh, file);
  EXPECT_EQ(listener.count, 1);
  ASSERT_EQ(mesh.getNumTriangles(), 2);
  EXPECT_EQ(mesh.getTriangles()[1][1], 2);
  // 0.3333333333 is kept as a float, and that float written with ten digits is the 0.3333333433
  // expected below.
  EXPECT_EQ(mesh.getVertices()[3].z, 1 / 3.f);
  meshWrite(mesh, file);
  EXPECT_EQ(krOS::readFile(file.getPath()),
            "4 2\n0 0 0\n1 0 0\n1 1 0\n0 1 0.3333333433\n3 0 1 2\n3 0 2 3\n");
}

TEST(MeshTextFile, BrokenFilesChangeNothing) {
  const krOS::TestFolder folder;
  const krOS::Filename file(folder.path(u"mesh"));
  CompactMesh mesh;
  mesh.resizeVertexArray(7);
  TopoMesh half;
  meshRead(mesh, file);
  std::string text = kSquare;
  const auto expectRefused = [&](const std::string& broken) {
    krOS::writeFile(file.getPath(), broken);
    meshRead(mesh, file);
    meshRead(half, file);
    EXPECT_EQ(mesh.getNumVertices(), 7) << broken;
    EXPECT_EQ(half.numVertices(), 0) << broken;
  };
  // Each of these cuts lacks at least the last corner. Without just the final line end the text
  // would still be whole, so the loop stops short of that.
  for (std::size_t length = 0; length + 2 < text.size(); ++length) {
    expectRefused(text.substr(0, length));
  }
  // In turn: a negative count, a corner beyond the single point, a negative corner, a NaN, counts
  // far larger than what follows, a polygon of two corners, and no number at all.
  for (const char* broken : {"-1 0", "1 1 0 0 0 3 0 0 1", "1 1 0 0 0 3 0 0 -1", "1 0 0 0 nan",
                             "2000000000 2000000000 0 0 0", "1 1 0 0 0 2 0 0", "x"}) {
    expectRefused(broken);
  }
}

TEST(MeshTextFile, FullDiskIsAFailure) {
  CompactMesh mesh;
  mesh.resizeVertexArray(3);
  TopoMesh half;
  const krOS::TestFolder folder;
  const krOS::SizeLimit limit(2);
  EXPECT_FALSE(meshWrite(mesh, folder.path(u"a")));
  // Even an empty mesh writes "0 0" and a line end, four bytes, which is over the limit of two.
  EXPECT_FALSE(meshWrite(half, folder.path(u"a")));
  EXPECT_FALSE(meshRead(mesh, krOS::Filename(u"/no/such/file")));
}

TEST(TextReader, Numbers) {
  TextReader reader(std::string("+1.5 -2e3 .5 1e-999 1e999 inf -nan 7/8x\r\n\nlast"));
  double x = 0;
  for (const double expected : {1.5, -2000.0, 0.5, 0.0}) {
    EXPECT_TRUE(reader.readDouble(x));
    EXPECT_EQ(x, expected);
  }
  std::string_view word;
  for (const char* expected : {"1e999", "inf", "-nan"}) {
    EXPECT_FALSE(reader.readDouble(x));
    EXPECT_TRUE(reader.readWord(word));
    EXPECT_EQ(word, expected);
  }
  int i;
  EXPECT_TRUE(reader.readInt(i) && reader.readChar('/') && reader.readInt(i));
  EXPECT_EQ(i, 8);
  EXPECT_FALSE(reader.readInt(i));
  EXPECT_TRUE(reader.readWord(word));
  // What is left of the line is "\r", which counts as a blank, and readWord() does not cross the
  // line end.
  EXPECT_FALSE(reader.readWord(word));
  EXPECT_TRUE(reader.nextLine());
  EXPECT_EQ(reader.readLine(), "");
  EXPECT_EQ(reader.readLine(), "last");
  EXPECT_TRUE(reader.atEnd());
}

TEST(TextWriter, TellsOfFailures) {
  TextWriter nowhere(krOS::Filename(u"/no/such/folder/file"));
  EXPECT_FALSE(nowhere.close());
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"a"), "old");
  const krOS::SizeLimit limit(3);
  TextWriter full(folder.path(u"a"));
  full << "text";
  EXPECT_FALSE(full.close());
  EXPECT_EQ(krOS::readFile(folder.path(u"a")), "old");
}

}  // namespace
}  // namespace krGeom
