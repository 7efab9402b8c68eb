/*
 * Checks that pictures survive being written, unloaded and copied, and that malformed slices are
 * refused. Most tests send an entity through TestPackets, which writes it and reads it back, and
 * then compare the bytes or the listing of the copy. Thread and decal descriptions go through the
 * same round trip on their channels.
 */
#include <gmock/gmock.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/material/decal_texture_channel.h"
#include "modelbase/material/thread_texture_channel.h"
#include "modelbase/model/TestModels.h"

namespace krModelDefn {
namespace {

using testing::HasSubstr;

// The second term makes slices differ from each other: i * 7 alone repeats every 256 bytes, so
// byte 4096 would be 0 like byte 0, but with i / 256 added it is 16. Swapped slices therefore show
// up in a comparison.
std::string bytesOfSize(int size) {
  std::string bytes(size, 0);
  for (int i = 0; i < size; ++i) bytes[i] = char(i * 7 + i / 256);
  return bytes;
}

TEST(file_texture, BytesSurviveFilesAndUnloading) {
  const krOS::TestFolder folder;
  const kr::Reference<model> m = new model;
  m->unload.open();
  // Nothing, a single byte, exactly one slice, one byte more than a slice, and four full slices
  // with 3616 bytes left over.
  for (const int size : {0, 1, 4096, 4097, 20000}) {
    const std::string bytes = bytesOfSize(size);
    const kr::Reference texture(newFileTexture(bytes));
    const auto read = TestPackets().copyOf(*texture);
    ASSERT_TRUE(read) << size;

    // The constructor unloads the texture into the open store of the model, which is why it is no
    // longer loaded on the next line while its size is still known.
    const file_texture_value_channel channel(u"dir/wood.png", read, m.get());
    EXPECT_FALSE(read->isLoaded());
    EXPECT_EQ(read->getNumBytes(), size);
    EXPECT_EQ(pictureOf(*m, channel), bytes);
    // No model is needed here, because the channel has a texture to take the bytes from.
    EXPECT_TRUE(channel.copyTexture(nullptr, folder.path(u"copy")));
    EXPECT_EQ(krOS::readFile(folder.path(u"copy")), bytes);
    // Copying had to load the bytes, and must have let go of them again.
    EXPECT_FALSE(read->isLoaded());
    EXPECT_EQ(channel.getExtension(), "png");
  }
}

TEST(file_texture, FailedCopyLeavesTheOldFile) {
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"wood.png"), "old");
  const kr::Reference texture(newFileTexture(bytesOfSize(100000)));
  {
    const FullDisk disk(1000);
    EXPECT_FALSE(texture->copyTexture(folder.path(u"wood.png")));
  }
  EXPECT_EQ(krOS::readFile(folder.path(u"wood.png")), "old");
}

TEST(file_texture, SlicesMustMakeUpTheContent) {
  // Writes the slices that it is told to, each as offset and length.
  struct Forged : file_texture_content {
    Forged(int announced, std::vector<std::pair<int, int>> slices)
        : file_texture_content(0, nullptr), announced(announced), slices(slices) {}
    void writeTPF(tpf_write_interface& out, bool) const override {
      // The kinds are spelled as 0 and 1 because the enum is local to file_texture.cpp. A negative
      // size leaves out the start chunk.
      if (announced >= 0) chunk(out, {0, announced}, 0);
      for (const auto& [offset, length] : slices)
        chunk(out, {1, announced, offset, length}, length);
      // Poses as an ordinary content packet, so the normal reader takes it. Its size is 8 in each
      // case, whatever the start chunk announced.
      out.startPacket(typeid(file_texture_content), this);
      emptySubPacket(out);
      out.context().startSubPacket();
      out.context().writeInt(8);
      out.context().endSubPacket();
      out.endPacket();
    }
    static void chunk(tpf_write_interface& out, std::initializer_list<int> values, int length) {
      out.context().startPacket("kr.tovra.base.model.style.file_texture_content_chunk", nullptr);
      for (int value : values) out.context().writeInt(value);
      // Takes the first letters of a string of 12, so a slice must not be longer than that; the
      // longest used below is 9.
      if (length) out.context().writeChars("abcdefghijkl", length);
      out.endPacket();
    }
    int announced;
    std::vector<std::pair<int, int>> slices;
  };
  const auto isRead = [](const Forged& content) {
    return bool(TestPackets().copyOf<file_texture_content>(content));
  };
  EXPECT_TRUE(isRead({8, {{0, 3}, {3, 5}}}));
  EXPECT_FALSE(isRead({-1, {{0, 8}}})) << "no start";
  EXPECT_FALSE(isRead({8, {{0, 3}}})) << "too few";
  // The second slice would bring the total to 12, beyond the 8 announced.
  EXPECT_FALSE(isRead({8, {{0, 3}, {3, 9}}})) << "too many";
  // The second slice says offset 0 where 4 is due.
  EXPECT_FALSE(isRead({8, {{0, 4}, {0, 4}}})) << "a gap";
  // The slice fits the announced size, but the content's own packet says 8. The buffer grows to 8
  // bytes, not to the size announced.
  EXPECT_FALSE(isRead({2000000000, {{0, 8}}})) << "another size";
}

TEST(file_texture_channel, ThreadAndDecalSurviveAFile) {
  thread_info thread;
  thread.setThreadType(eTaperedThread);
  thread.setPitch(1.5);
  thread.setLength(20);
  thread.setDirection({0, 0, 1});
  thread.setBasePoint({4, 5, 6});
  thread.setFullThreaded(true);
  texture_transform placing;
  placing.setCenter({1, 2});
  placing.setOffset({3, 4});
  placing.setRotate(30);
  placing.setWrap(wrap_none, wrap_clamp);
  thread_file_texture_value_channel screw(u"thread.png");
  ChangeLog log(screw);
  screw.setThreadInfo(thread);
  screw.setTransform(placing);
  screw.setExtension("tif");
  // One entry for each of the three setters, in the order of the calls.
  EXPECT_EQ(log.take(), "a5 a5 a0");
  EXPECT_EQ(listingOf(*TestPackets().copyOf(screw)), listingOf(screw));
  EXPECT_THAT(listingOf(screw), HasSubstr("base point = 4.000000 5.000000 6.000000"));

  decal_info decal;
  decal.setFilename(u"logo.png");
  decal.setPlane({{1, 2, 3}, {0, 2, 0}, {0, 0, 3}, false});
  decal.setWrapFace(true);
  decal_file_texture_colour_channel sticker(u"logo.png");
  for (const int numPoints : {0, 3, 8, 10}) {
    decal_info::Outline outline;
    for (int i = 0; i < numPoints; ++i) outline.append(krLinear::Point2(i, -i));
    decal.setBoundingBox(outline);
    sticker.setDecalInfo(decal);
    const auto copy = TestPackets().copyOf(sticker);
    EXPECT_EQ(copy->getDecalInfo().getBoundingBox().size(), std::min(numPoints, 8));
    // With 10 points the listings have to differ, since the original keeps all of them and the
    // copy has 8.
    EXPECT_EQ(listingOf(*copy) == listingOf(sticker), numPoints <= 8);
  }
}

}  // namespace
}  // namespace krModelDefn
