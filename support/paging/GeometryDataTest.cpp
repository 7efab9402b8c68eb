#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "krOS/TestFolder.h"
#include "support/paging/AttributeFile.h"
#include "support/paging/GeometryData.h"

namespace krSupport {
namespace {

using krGeom::CompactMesh;

TEST(GeometryData, CountsAndMeasuresWhatWasBuiltByHand) {
  const kr::Reference<GeometryData> data = new GeometryData;
  const kr::Reference<CompactMesh> sheet = new CompactMesh(krGeom::test::makeSheet(3));
  EXPECT_EQ(data->addCompactMesh(new CompactMesh), 0);
  EXPECT_EQ(data->addCompactMesh(sheet), 1);
  EXPECT_EQ(data->addCompactMesh(sheet), -1);
  const double points[] = {1, 1, 1, 5, 1, 1, 1, 6, 1, 1, 1, 7};
  data->createMesh(points, 3);
  data->addVertex(points + 9);
  data->addStripInfo(StripInfo::kPolygon, 0, 4);
  data->addStripInfo(StripInfo::kLineStrip, 0, 2);
  data->addStripInfo(StripInfo::kClosedLineStrip, 1, 3);
  data->addStripInfo(StripInfo::kNoPrimitive, 0, 4);

  const CompactMesh& last = *data->getCompactMesh(2);
  EXPECT_EQ(std::vector(last.getLineStripPoints(),
                        last.getLineStripPoints() + last.getNumLineStripPoints()),
            (std::vector{0, 1, 1, 2, 3, 1}));
  EXPECT_EQ(last.getLineStripLengths()[1], 4);

  const auto countsIn = [&](GeometryData::LoadState state) {
    data->setLoadState(state);
    return std::tuple(data->getMeshCount(), data->getPolygonCount(), data->getVertexCount());
  };
  EXPECT_EQ(countsIn(GeometryData::kLoaded), std::tuple(3, 9, 13));
  EXPECT_EQ(countsIn(GeometryData::kLoadRequested), std::tuple(0, 0, 0));
  EXPECT_EQ(countsIn(GeometryData::kUnloaded), std::tuple(3, 9, 13));
  BoundingBox box;
  data->getBoundingBox(box);
  EXPECT_EQ(box, BoundingBox({0, 0, 0}, {5, 6, 7}));
}

TEST(GeometryData, AnothersMeshesAreAnotherContent) {
  const kr::Reference<GeometryData> data = new GeometryData;
  const auto before = data->getSerial();
  *data = *kr::Reference<GeometryData>(new GeometryData);
  EXPECT_NE(data->getSerial(), before);
}

// A mesh of 4 vertices with a channel of 3 components, and an empty mesh.
class AttributeFile : public testing::Test {
 protected:
  AttributeFile() {
    data->addCompactMesh(mesh);
    data->addCompactMesh(new CompactMesh);
    std::iota(mesh->allocAttributes("shade", 3)->asFloat(), values() + 12, 1.0f);
  }
  float* values() { return mesh->allocAttributes("shade", 3)->asFloat(); }

  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"shade");
  const kr::Reference<CompactMesh> mesh = new CompactMesh(krGeom::test::makeSheet(2));
  const kr::Reference<GeometryData> data = new GeometryData;
};

TEST_F(AttributeFile, AChannelComesBack) {
  EXPECT_FALSE(data->saveAttribute("other", path));
  EXPECT_FALSE(krOS::doesFileExist(path));
  EXPECT_FALSE((krOS::SizeLimit(9), data->saveAttribute("shade", path)));
  EXPECT_FALSE(data->reloadAttribute("shade"));

  ASSERT_TRUE(data->saveAttribute("shade", path));
  const std::string file = krOS::readFile(path);
  EXPECT_EQ(file.size(), 4u + 8 + 48 + 8);
  EXPECT_EQ(file.substr(0, 12), std::string("\2\0\0\0\3\0\0\0\4\0\0\0", 12));
  mesh->deleteAttributes("shade");
  EXPECT_TRUE(data->reloadSavedAttributes());
  EXPECT_EQ(values()[11], 12);
}

TEST_F(AttributeFile, WhatIsCutOrDoesNotFitIsRefused) {
  ASSERT_TRUE(data->saveAttribute("shade", path));
  const std::string whole = krOS::readFile(path);
  mesh->allocAttributes("shade", 4);
  EXPECT_FALSE(data->reloadAttribute("shade"));

  const auto refuses = [&](const std::string& file) {
    krOS::writeFile(path, file);
    mesh->deleteAttributes("shade");
    return !data->reloadAttribute("shade");
  };
  for (std::size_t size = 0; size < whole.size(); ++size) {
    EXPECT_TRUE(refuses(whole.substr(0, size))) << size;
    EXPECT_EQ(mesh->getAttributes("shade") != nullptr, size >= 60) << size;
  }
  for (const int place : {0, 3, 4, 7, 8, 11}) {  // low and high bytes of the three counts
    std::string mutated = whole + std::string(1000, 0);
    mutated[place] = 5;
    EXPECT_TRUE(refuses(mutated)) << place;
  }
}

}  // namespace
}  // namespace krSupport
