/*
 * Checks that a network survives a round trip through its file and that a damaged file is refused
 * without a trace in the interface. The first test writes, reads and writes again, then builds
 * surfaces from what was read; the second cuts the file at each length and flips bits.
 */
#include <random>

#include "krOS/TestFolder.h"
#include "modeldefn/curvenet/surfacing/TestSketches.h"

namespace krModeling::sketches {
namespace {

TEST(NetworkFile, ASplitFaceComesBack) {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"network"), again = folder.path(u"again");
  const OwnedSurface contact = surfaceLike(plane);
  CNetInterface written = interfaceOf(triangle()[0], flat), read;
  written.FaceList()[0]->Segment(1)->ContactSurface(contact);
  written.FaceList()[0]->Segment(1)->Continuity(1);
  written.MakeG1Edges();
  written.FindAndSplitNSidedFaces();
  ASSERT_TRUE(written.WriteTestfile(path.asUTF8()));
  EXPECT_FALSE(written.WriteTestfile(folder.path(u"no/folder").asUTF8()));

  ASSERT_TRUE(read.ReadTestfile(path.asUTF8()));
  ASSERT_TRUE(read.WriteTestfile(again.asUTF8()));
  // Equal bytes are possible because ids follow the order of naming; addresses differ between the
  // two interfaces.
  EXPECT_EQ(krOS::readFile(again), krOS::readFile(path));
  read.MakeG1Edges();
  testing::internal::CaptureStdout();
  read.DumpNetwork("split");
  EXPECT_NE(testing::internal::GetCapturedStdout().find("with 3 edges 6 segments"),
            std::string::npos);

  const OwnedNetwork network(read.BuildNetwork());
  read = {};  // the faces keep the contact surface
  EXPECT_EQ(surface(*network), 0);
  int tangent = 0;
  forEachSide(*network, [&](CNetFace& f, int side) { tangent += f.Edge(side)->FinalContinuity(); });
  // Three inner curves, each seen from two faces, make 6, and the two halves of the side with the
  // contact surface make 8.
  EXPECT_EQ(tangent, 8);
}

TEST(NetworkFile, DamagedFilesChangeNothing) {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"network");
  CNetInterface written = interfaceOf(square()[0], flat);
  for (const CNetVertexInfo* vertex : written.VertexList())
    for (nq_spline* spline : vertex->SplineList()) nq_bs_rem_kn_red(spline, 1e-6);
  ASSERT_TRUE(written.WriteTestfile(path.asUTF8()));
  const std::string whole = krOS::readFile(path);

  const auto reads = [&](const std::string& bytes) {
    krOS::writeFile(path, bytes);
    CNetInterface read;
    if (!read.ReadTestfile(path.asUTF8())) {
      EXPECT_TRUE(read.VertexList().isEmpty() && read.DistTolerance() == 0.01);
      return false;
    }
    read.MakeG1Edges();
    const OwnedNetwork network(read.BuildNetwork());
    return true;
  };
  std::mt19937 random(1);
  for (size_t i = 0; i < whole.size(); ++i) {
    EXPECT_FALSE(reads(whole.substr(0, i))) << i;
    std::string changed = whole;
    changed[i] ^= 1 << random() % 8;
    // The result is not checked, since a flipped bit in a coordinate can leave a sound file. What
    // is accepted must still build.
    reads(changed);
  }
  std::string vertexAsSpline = whole;  // the first vertex lists its own id
  // Two tolerances take 16 bytes and the vertex count 4, so the first vertex's id is at 20. Its
  // position takes 24 bytes from 24 on and its spline count 4 from 48 on, which puts the first
  // spline id at 52.
  vertexAsSpline[52] = whole[20];
  EXPECT_FALSE(reads(vertexAsSpline));
}

}  // namespace
}  // namespace krModeling::sketches
