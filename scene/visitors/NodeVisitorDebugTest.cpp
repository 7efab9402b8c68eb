/*
 * Checks the text that NodeVisitorDebug prints and the nodes that LeafNodeCollector gathers. The
 * dump is caught in memory and its addresses are replaced, so that whole blocks can be compared
 * literally. One graph with many kinds of node serves both visitors.
 */
#include <gmock/gmock.h>

#include <cstdlib>
#include <regex>

#include "scene/TestScene.h"
#include "scene/geometry/CircleGeometry.h"
#include "scene/geometry/DecalLocator.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/geometry/RpcGeometry.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/light/Light.h"
#include "scene/lod/LodGroup.h"
#include "scene/node/Import.h"
#include "scene/visitors/LeafNodeCollector.h"
#include "scene/visitors/NodeVisitorDebug.h"

namespace krScene::test {
namespace {

using testing::HasSubstr;

// With "@" for every address.
std::string dumpOf(Node& root) {
  char* buffer;
  std::size_t size;
  // The stream allocates the buffer itself. Pointer and size are valid only after a flush or
  // close, so fclose has to come before the buffer is read.
  std::FILE* file = open_memstream(&buffer, &size);
  NodeVisitorDebug visitor;
  visitor.setOutputFile(file);
  root.accept(visitor);
  std::fclose(file);
  // Addresses differ from run to run. The pattern takes exactly 16 upper-case digits after "0x",
  // so a change in how pointers are printed shows up as a failed comparison.
  const std::string text = std::regex_replace(buffer, std::regex("0x[0-9A-F]{16}"), "@");
  // The buffer of open_memstream belongs to the caller; the text is a copy by now.
  std::free(buffer);
  return text;
}

// The import, the level group and its mesh lie one below the other, at depths 1 to 3. The other
// nine nodes are direct children of the root, with the light as the last.
Ref<Group> oneOfEachKind() {
  const auto levels = make<LodGroup>();
  levels->insertChild(makeMesh());
  const Ref<Import> import = new Import(u"car.tpf");
  import->insertChild(levels);
  return groupOf({import, make<Geometry>(), make<LineGeometry>(), make<PointGeometry>(),
                  make<CircleGeometry>(), make<ImageGeometry>(), make<TextGeometry>(),
                  make<RpcGeometry>(), make<DecalLocator>(), make<Light>()});
}

TEST(NodeVisitorDebug, PrintsABlockIndentedByDepth) {
  const auto leaf = make(u"leaf");
  const auto root = groupOf({leaf});
  leaf->setProperty(Node::kUnderlay, true);
  // The matrix is set after this, so kDirtyMatrix is the one flag left to print.
  clean(*root);
  leaf->setMatrix(shift(1.5));
  // The dump starts at the leaf, yet its lines are indented by two spaces: the depth comes from
  // the node's parents, not from where the traversal began. The shift of 1.5 appears in the fourth
  // row of the matrix.
  EXPECT_EQ(dumpOf(*leaf),
            "  Node [leaf : @], label=leaf, orig=@, vis=1, msh=N, mask=1, parents: 1 (@, ) "
            "Dirty: kDirtyMatrix, \n"
            "  World Type: kUnderlay, \n"
            "  Select Property: isSelectable,  notSelected,  isViewSelectable,  \n"
            "  Visible Property: isVisible,  isAlternateVisible,  notDeleted,  notRemoved,  \n"
            "  \t\t 1.000000 0.000000 0.000000 \n"
            "  \t\t 0.000000 1.000000 0.000000 \n"
            "  \t\t 0.000000 0.000000 1.000000 \n"
            "  \t\t 1.500000 0.000000 0.000000 \n"
            "  \t Boounding Box - NOT BOUNDED\n");
}

TEST(NodeVisitorDebug, EveryKindHasItsOwnBlockWithAllValuesFilledIn) {
  const std::string text = dumpOf(*oneOfEachKind());
  // The spaces in the names add to the two in the pattern: 2 for depth 1, 4 for the LodGroup, 6
  // for its mesh. The leading line break rules out a match at a deeper indentation.
  for (const std::string kind :
       {"Import", "  LodGroup", "    MeshGeometry", "Geometry", "LineGeometry", "PointGeometry",
        "CircleGeometry", "ImageGeometry", "TextGeometry", "RpcGeometry", "DecalLocator", "Light"})
    EXPECT_THAT(text, HasSubstr("\n  " + kind + " [NO NAME : @], "));
  EXPECT_THAT(text, HasSubstr("Number of levels: = 1 (0: 3 vertices, 1 primitives)\n"));
  // A percent sign left in the text would be a format specifier without its value.
  EXPECT_EQ(text.find('%'), std::string::npos);
}

TEST(LeafNodeCollector, StopsAtLevelsOfDetailAndTakesLightsOnlyIfAsked) {
  const auto root = oneOfEachKind();
  LeafNodeCollector collector;
  collector.includeLights(true);
  root->accept(collector);
  // Ten are the LodGroup, the eight geometry and decal nodes beside the import, and the light. The
  // mesh below the LodGroup is not counted.
  EXPECT_EQ(collector.leafNodes().size(), 10);
  EXPECT_STREQ(collector.leafNodes()[0]->getNodeType(), "LodGroup");
  // Besides the collected nodes, reset drops the wish for lights, hence nine the next time.
  collector.reset();
  root->accept(collector);
  EXPECT_EQ(collector.leafNodes().size(), 9);
}

}  // namespace
}  // namespace krScene::test
