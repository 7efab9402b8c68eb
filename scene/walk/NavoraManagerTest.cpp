/*
 * Tests the navigation mesh from scene nodes to a walker's steps. The fixture builds a small
 * house, creates path data in a folder of its own and moves a navigator that carries the
 * constraint. Further tests cover failures and their messages, the displays below the draw root,
 * and which triangles the input producer hands on. Lengths are in units of the scene, 100 to a
 * metre, and the generous tolerances allow for the raster of the generated surface.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include "Navo/TestScene.h"
#include "krOS/TestFolder.h"
#include "scene/lod/LodGroup.h"
#include "scene/walk/LumivistInputProducer.h"
#include "scene/walk/NavoraManager.h"
#include "support/application/ApplicationSettings.h"
#include "support/navigation/GroundPlaneNavigator.h"

namespace krScene {
namespace {

using krLinear::Point;
using krLinear::PointFlt;
using krSupport::GeometryData;

// Uses the display class as a mesh builder. The node is held by its own reference and so outlives
// the builder.
kr::Reference<MeshGeometry> meshOf(const Navo::TestScene& scene) {
  const kr::Reference<NavMeshVisGeometry> builder = new NavMeshVisGeometry;
  for (std::size_t i = 0; i < scene.corners.size(); i += 3)
    builder->pushTriangle(scene.corners[i], scene.corners[i + 1], scene.corners[i + 2]);
  builder->end();
  return builder->getNode();
}

// In centimetres. A room under a low ceiling for y < 0, with a wall across it at x = 300; beside it
// ten steps of 18 by 28 lead from x = 0 up to a landing.
kr::Reference<MeshGeometry> house() {
  Navo::TestScene scene;
  scene.addBox({-800, -600, -20}, {1800, 1200, 20});
  scene.addRectangle({-800, -600, 230}, {1800, 0, 0}, {0, 600, 0});
  scene.addBox({300, -600, 0}, {10, 600, 220});
  // Step i starts at x = 28 i and z = 18 i, and its length shrinks to match, so that all end at x
  // = 700. The last one starts at 252 with its top at 180 and forms the landing.
  for (int i = 0; i < 10; ++i) scene.addBox({28.f * i, 200, 18.f * i}, {700 - 28.f * i, 200, 18});
  const kr::Reference<MeshGeometry> house = meshOf(scene);
  GeometryData::Meshes& patches = house->getGeometryData()->compactMeshes();
  krGeom::CompactMesh& mesh = *patches[0];
  // A triangle with an index out of range and, below, a null patch go into the house on purpose:
  // creation has to succeed in spite of them.
  mesh.resizeTriangleArray(mesh.getNumTriangles() + 1);
  mesh.getTriangles()[mesh.getNumTriangles() - 1] = {{0, 1, 1 << 28}};  // no such vertex
  patches.append(nullptr);
  return house;
}

class NavoraManagerTest : public testing::Test {
 protected:
  NavoraManagerTest() {
    // Must precede the first creation, which writes its file into this directory.
    krSupport::ApplicationSettings::instance().setWorkingDirectory(m_folder.path());
    m_walker.setNavigationConstraint(new NavoraNavigationConstraint);
  }
  ~NavoraManagerTest() override {
    // Manager and settings are singletons; without this the next test would start with the mesh
    // and directory of this one.
    NavoraManager::destruct();
    krSupport::ApplicationSettings::destruct();
  }

  static NavoraManager& manager() { return NavoraManager::instance(); }

  bool create() {
    // The temporary reference lasts until the call is over, and by then the manager's list holds
    // its own.
    manager().addGeometry(house().get());
    return manager().createNavigationMesh();
  }

  void place(const Point& eye) {
    // With the constraint on, the jump to the new place would be treated as a step and stopped at
    // walls.
    manager().enable(false);
    m_walker.moveAbsoluteXYZ(eye.x, eye.y, eye.z);
    manager().enable(true);
  }

  Point walk(const krLinear::Vector& way) {
    // A hundred small steps, like those of a real navigator: a way of 1200 makes steps of 12.
    for (int i = 0; i < 100; ++i) m_walker.moveRelativeXYZ(way.x / 100, way.y / 100, way.z / 100);
    return m_walker.getViewPosition();
  }

  const krOS::TestFolder m_folder;
  krSupport::GroundPlaneNavigator m_walker;
};

TEST_F(NavoraManagerTest, AWalkerIsStoppedByWallsAndClimbsAStairAlsoAfterLoading) {
  ASSERT_TRUE(create());
  for (const bool loaded : {false, true}) {
    if (loaded) {
      // The new manager has no mesh, so the second round can only walk on what comes from the
      // file.
      NavoraManager::destruct();
      ASSERT_TRUE(manager().loadNavigationMesh(m_folder.path(u"LumivistSector.PathData")));
    }
    // Both positions that the constraint accepts: the eye at the walker's height and the eye on
    // the floor.
    for (const double eyeHeight : {170, 0}) {
      place({-500, -300, eyeHeight});
      // The wall stands at x = 300 and the radius is 20, so the walker must halt at about 280 or a
      // little before.
      EXPECT_NEAR(walk({1200, 0, 0}).x, 270, 15) << eyeHeight;
      EXPECT_NEAR(walk({-2000, 0, 0}).x, -760, 25) << "the floor's edge";
    }

    place({-28, 300, 170});
    // From 28 before the first step, 280 forward leads to x = 252, where the landing begins. The
    // eye rises by its 180, from 170 to 350. The narrow tolerance shows that the stair doesn't
    // hold the walker back at all.
    EXPECT_NEAR(walk({280, 0, 180}).z, 350, 1e-6);
    EXPECT_NEAR(walk({200, 0, 0}).x, 452, 1e-6);
    // The landing ends at y = 400, and the drop beside it is too deep for a step.
    EXPECT_NEAR(walk({0, 900, 0}).y, 360, 25) << "the landing's edge";
    // At x = 200 the stair is eight steps or 144 high, more than the 40 that the walker can climb,
    // so its side at y = 200 acts as a wall.
    place({200, 50, 170});
    EXPECT_NEAR(walk({0, 300, 0}).y, 170, 15) << "the stair's side";
  }
  // Far more than half a height above the highest surface, at 230, so the walker is free and
  // passes over the wall.
  place({-500, -300, 900});
  EXPECT_NEAR(walk({1200, 0, 0}).x, 700, 1e-6) << "flying";
}

// Another program may put its own file there at any time. Of this one nothing is ever left.
TEST_F(NavoraManagerTest, ANewWalkDoesNotComeFromTheSharedFile) {
  const krString::CString file = m_folder.path(u"LumivistSector.PathData").asUTF8();
  // What is written to this name vanishes although the write succeeds. The walk below can
  // therefore work only if the mesh comes from memory.
  ASSERT_EQ(symlink("/dev/null", file.asChar()), 0);
  ASSERT_TRUE(create());
  place({-500, -300, 170});
  EXPECT_NEAR(walk({1200, 0, 0}).x, 270, 15);
}

TEST_F(NavoraManagerTest, FailuresLeaveNoSurfaceAndSayWhy) {
  // The straight line between these points crosses the wall at x = 300, so a mesh would not let it
  // reach the end.
  const Point from(0, -300, 0), to(600, -300, 0);
  Point reached(1, 2, 3);
  EXPECT_TRUE(manager().canGo(from, to, reached));
  // No load was tried yet, so the odd starting values have to survive.
  EXPECT_EQ(reached, Point(1, 2, 3));

  ASSERT_TRUE(create());
  // The first creation used up the geometry. The second has none and returns early, after clearing
  // the old mesh but without a new message; hence the success message below.
  EXPECT_FALSE(manager().createNavigationMesh());
  EXPECT_FALSE(manager().hasPathData());
  EXPECT_THAT(manager().getStatusMessage().asUTF8(),
              testing::MatchesRegex("Path data generation successful: [1-9][0-9]+ vertices\\."));

  ASSERT_TRUE(create());
  krOS::writeFile(m_folder.path(u"other"), "no path data");
  EXPECT_FALSE(manager().loadNavigationMesh(m_folder.path(u"other")));
  EXPECT_EQ(manager().getStatusMessage(), u"Path data load failed. Status = 7");
  // After a failed load the walker is free and gets to the end, wall or not.
  manager().canGo(from, to, reached);
  EXPECT_EQ(reached, to);

  // A node without triangles does get as far as the generator, and its failure is reported as one
  // of generation, not of loading.
  manager().addGeometry(new Group);
  EXPECT_FALSE(manager().createNavigationMesh());
  EXPECT_EQ(manager().getStatusMessage(), u"Mesh generation failed. Status = 3");
}

TEST_F(NavoraManagerTest, DisplaysComeAndGoWithTheSurface) {
  const kr::Reference<Group> root = new Group;
  manager().setDrawRoot(root.get());
  manager().displayWalkzoneMesh(true);
  // There is no mesh to draw yet; the wish is remembered and fulfilled by the creation that
  // follows.
  EXPECT_EQ(root->childCount(), 0);
  ASSERT_TRUE(create());
  manager().displayGraphMesh(true);
  ASSERT_EQ(root->childCount(), 2);

  // Fetched only now, because the request for the graph replaced the walk zone's node as well. The
  // walk zone is made first and so is child 0.
  const kr::Reference<Node> zone = root->getChild(0);
  EXPECT_FALSE(zone->hasProperty(Node::kSelectable));
  EXPECT_EQ(zone->getBaseMaterial()->getParameterByName(u"specularColor")->getValueAsString(),
            u"1.0 0.8 0.2 0");
  const krSupport::BoundingBox box = zone->updateBoundingBox(false);
  // The floor reaches to x = 1000 and y = 600, and the surface stops about 25 short of that. The
  // height of 230 is the upper side of the ceiling.
  EXPECT_LT(distance(box.max, Point(975, 575, 230)), 15);

  // The manager starts disabled, so this is no change and the display stays. The switch on and off
  // below is one, and hides it.
  manager().enable(false);
  EXPECT_TRUE(zone->getIsVisible());
  manager().enable(true);
  manager().enable(false);
  EXPECT_FALSE(zone->getIsVisible());
  manager().clearPathData();
  EXPECT_EQ(root->childCount(), 0);
}

struct Recorder : Navo::ClientInputConsumer {
  void pushTriangle(const PointFlt& a, const PointFlt&, const PointFlt&,
                    const krLinear::VectorFlt& normal) override {
    // One corner is enough to tell the triangles apart. They all lie flat, and the scene's
    // matrices only shift or scale them evenly, so the normal must stay straight up.
    firstCorners.push_back(a);
    EXPECT_EQ(normal, krLinear::VectorFlt(0, 0, 1));
  }
  std::vector<PointFlt> firstCorners;
};

// Gives one triangle, as a strip.
struct StripLoader : krSupport::GeometryDataLoader {
  bool loadGeometry(kr::Reference<GeometryData> data) override {
    const double corners[] = {9, 0, 0, 10, 0, 0, 9, 1, 0};
    data->createMesh(corners, 3);
    // A strip of three vertices from index 0 is a single triangle.
    data->addStripInfo(krSupport::StripInfo::kTriangleStrip, 0, 3);
    data->createTriStrips();
    return true;
  }
  bool loadSpline(kr::Reference<krSupport::SurfaceData>) override { return false; }
};

TEST(LumivistInputProducer, FeedsWhatIsShownWhereItIsDrawn) {
  const auto triangleAt = [](float x) {
    Navo::TestScene scene;
    scene.corners = {{x, 0, 0}, {x + 1, 0, 0}, {x, 1, 0}};
    return meshOf(scene);
  };
  const kr::Reference<Group> scene = new Group, root = new Group, moved = new Group,
                             hidden = new Group;
  const kr::Reference<LodGroup> levels = new LodGroup;
  const kr::Reference<MeshGeometry> deleted = triangleAt(5), paged = new MeshGeometry;
  // This matrix and the one of root lie above the nodes that are added. They have to count
  // nevertheless, or the triangles would be fed in the wrong place.
  scene->setMatrix(krLinear::AffineMatrix().translate(0, 0, 7));
  scene->insertChild(root);
  root->setMatrix(krLinear::AffineMatrix(2));
  moved->setMatrix(krLinear::AffineMatrix().translate(0, 10, 0));
  moved->insertChild(triangleAt(1));
  moved->getChild(0)->setMatrix(krLinear::AffineMatrix().translate(100, 0, 0));
  hidden->insertChild(triangleAt(2));
  hidden->setIsAlternateVisible(false);
  levels->insertChild(triangleAt(3));
  levels->insertChild(triangleAt(4));
  deleted->setIsDeleted(true);
  for (const auto& child : std::vector<kr::Reference<Node>>{moved, hidden, levels, deleted, paged})
    root->insertChild(child);
  // Serves the mesh named paged, which has no data of its own yet.
  krSupport::GeometryDataManager::instance().addGeometryDataLoader(new StripLoader);

  LumivistInputProducer producer;
  for (const kr::Reference<Node>& part : root->getChildren()) producer.addNode(part);
  Recorder recorder;
  producer.produce(recorder);
  // Innermost matrix first: x = 1 + 100 = 101 and y = 10, doubled to 202 and 20, then raised by 7.
  // Of the two levels only the first gives its triangle, 3 becoming 6, and the loaded strip turns
  // 9 into 18. The hidden and the deleted node add nothing.
  EXPECT_THAT(recorder.firstCorners,
              testing::ElementsAre(PointFlt(202, 20, 7), PointFlt(6, 0, 7), PointFlt(18, 0, 7)));
  EXPECT_EQ(producer.triangleCount(), 3);
  // Data that was loaded just for the run is given up again afterwards.
  EXPECT_EQ(paged->getGeometryData()->getLoadState(), GeometryData::kUnloaded);
  // Removes the loader along with its manager, so that it doesn't serve other tests.
  krSupport::GeometryDataManager::destruct();
}

}  // namespace
}  // namespace krScene
