/*
 * Checks which packet types each kind of partition knows. namesIn() writes a partition without any
 * packets as text and collects the type names found in the file. The test then compares their
 * number and looks for one sample name in each, so a type added to the wrong partition changes a
 * count.
 */
#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

// The library's names, as a partition of that type lists them.
std::set<std::string> namesIn(tpf_file_type type) {
  // Writes nothing, so the names found come from the partition's list of types and not from
  // packets.
  struct nothing : entity {
    void writeTPF(tpf_write_interface&, bool) const override {}
  } empty;
  // Makes the file a text, which can be split into words; otherwise it would be binary.
  const TestVariable readable("TOVRA_TPF_ASCII");
  const krOS::TestFolder folder;
  const kr::Reference<tpf> file = new tpf(folder.path(u"file"), tpfWriteMode);
  file->open();
  file->writeEntityToPartition(type, &empty);
  file->close();
  std::set<std::string> names;
  std::istringstream words(krOS::readFile(file->getFilename()));
  for (std::string word; words >> word;)
    if (word.starts_with("kr.tovra.") || word.starts_with("kr.components.tovra."))
      names.insert(word);
  return names;
}

TEST(PacketTypes, EachPartitionKnowsItsOwn) {
  // The numbers follow the registration and change with it: 2 for levels of detail are tovra_mesh
  // and mesh_data.
  const struct {
    tpf_file_type type;
    std::size_t count;
    const char* oneOfThem;
  } cases[] = {{tpfModelPartition, 105, "kr.tovra.base.model.lights.spot_light"},
               {tpfLevelOfDetailPartition, 2, "kr.tovra.base.mesh.tovra_mesh"},
               {tpfSplineFitPartition, 10, "kr.components.tovra.nurbs.shell"},
               {tpfFileTexturePartition, 2, "kr.tovra.base.model.style.file_texture_content_chunk"},
               {tpfBitmapTexturePartition, 2, "kr.components.tovra.bitmap.data"},
               {tpfDynamicHeaderPartition, 1, "kr.tovra.tpf_dynamic_header"}};
  for (const auto& c : cases) {
    const std::set<std::string> names = namesIn(c.type);
    EXPECT_EQ(names.size(), c.count) << c.oneOfThem;
    EXPECT_TRUE(names.contains(c.oneOfThem)) << c.oneOfThem;
  }
  EXPECT_TRUE(namesIn(tpfUnloadFilePartition).empty());
}

}  // namespace
}  // namespace krModelDefn
