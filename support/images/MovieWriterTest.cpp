#include <gmock/gmock.h>

#include "support/application/TestAccount.h"
#include "support/images/AviFrames.h"
#include "support/images/MovieWriter.h"
#include "support/images/TiffFile.h"

namespace krSupport {
namespace {

using krString::IString;
using Bytes = std::vector<unsigned char>;

class Movie : public testing::Test {
 protected:
  Movie() { krOS::Filename(home.path(u"out")).makeDir(); }

  // Four frames of two pixels, one above the other, in two shots.
  void prepare(int type, bool split) {
    writer.setParameters(1, 2, 25, 4, 2, type, split, u"Full Frames (Uncompressed)", 0);
    for (const int frame : {3, 2, 1, 0}) {
      const Bytes topFirst = {100, 0, 255, 50, 1, 2, std::uint8_t(frame), 4};
      TiffFile file;
      file.setRGBA(topFirst.data(), 1, 2, false);
      EXPECT_TRUE(file.write(image(frame)) && writer.addImage(image(frame), frame, frame / 2));
    }
  }

  bool run(const IString& name = u"m") {
    bool good = writer.startMovie(home.path(u"out/" + name));
    for (int frame = 0; frame < 4; ++frame) good &= writer.saveFrame(frame);
    return writer.endMovie() && good;
  }

  IString image(int frame) const { return home.path(IString(char16_t(u'0' + frame))); }

  std::string filesIn(const IString& folder) const {
    std::string names;
    for (krOS::DirectoryIterator i(home.path(folder)); i.valid(); i.next())
      if (i.onFile()) names += krOS::Filename(i.getName()).basename().asUTF8() + std::string("|");
    return names;
  }

  const TestAccount account;
  const krOS::TestFolder& home = account.home;
  MovieWriter writer;
};

TEST_F(Movie, FileNamesAreSafeAndDistinct) {
  const struct {
    int type;
    bool split;
    const char* files;
  } cases[] = {
      {0, false, "m.avi|"},
      {0, true, "m__.._x 2.avi|m__.._x.avi|"},
      {1, true, "m (_.._x)_00000.jpg|m (_.._x)_00001.jpg|m (_.._x)_00002.jpg|m (_.._x)_00003.jpg|"},
      {2, false, "m_00000.tiff|m_00001.tiff|m_00002.tiff|m_00003.tiff|"},
      {6, true,
       "m (_.._x 2)_00000.jpg|m (_.._x 2)_00001.jpg|m (_.._x)_00000.jpg|m (_.._x)_00001.jpg|"},
      {7, false, ""},
  };
  for (const auto& c : cases) {
    prepare(c.type, c.split);
    writer.setShotName(0, u"/../x");
    writer.setShotName(1, u"\\..\nx");
    EXPECT_EQ(run(), c.type != 7);
    EXPECT_EQ(filesIn(u"out"), c.files);
    writer.cleanupOutput();
    writer.cleanup();
    EXPECT_FALSE(krOS::doesFileExist(image(0)));
  }
}

TEST_F(Movie, AShotMayBeCalledByAWholeSentence) {
  for (const int type : {int(MovieWriter::kAvi), int(MovieWriter::kJpegFrames), 6})
    for (const IString& name : {IString(300, u'a'), IString(251, u'a'), IString(90, u'\u6728')}) {
      prepare(type, true);
      writer.setShotName(0, name);
      writer.setShotName(1, name + u"b");
      EXPECT_TRUE(run());
      EXPECT_EQ(std::ranges::count(filesIn(u"out"), '|'), type == MovieWriter::kAvi ? 2 : 4);
      writer.cleanupOutput();
      writer.cleanup();
    }
  prepare(MovieWriter::kAvi, true);
  for (const int shot : {0, 1}) writer.setShotName(shot, IString(22, u'a'));
  EXPECT_TRUE(run(IString(225, u'm')));  // it leaves them little room
  EXPECT_EQ(std::ranges::count(filesIn(u"out"), '|'), 2);
}

TEST_F(Movie, FadesAsItsFilesSay) {
  const std::pair<const char*, Bytes> cases[] = {
      // The bottom row first.
      {"", {1, 2, 0, 4, 100, 0, 255, 50}},
      {"0.5", {128, 128, 127, 129, 177, 127, 255, 152}},
      {"1 0 0.5\n0", {0, 127, 0, 255, 0, 127, 0, 255}},
      {"7 -1 nan 9", {0, 0, 255, 255, 0, 0, 255, 255}},
  };
  prepare(MovieWriter::kTiffFrames, false);
  writer.addFTB(home.path(u"fade"), 0);
  for (const auto& [text, expected] : cases) {
    krOS::writeFile(home.path(u"fade"), text);
    TiffFile file;
    ASSERT_TRUE(run() && file.read(home.path(u"out/m_00000.tiff")));
    const std::unique_ptr<unsigned char[]> pixels(file.getImageBuffer());
    EXPECT_EQ(Bytes(&pixels[0], &pixels[8]), expected) << text;
  }
}

TEST_F(Movie, EachShotsMovieGetsItsFramesUpright) {
  prepare(MovieWriter::kAvi, true);
  writer.addImage(u"", 2, 1);  // skipped
  AviFrames frames;
  ASSERT_TRUE(run() && frames.load(writer.getLastOutputFile()) && frames.set(0, true));
  EXPECT_EQ(frames.getFrameCount(), 1u);
  const auto* bgra = static_cast<unsigned char*>(frames.frame().getPointer());
  EXPECT_EQ(Bytes(bgra, bgra + 8), (Bytes{255, 205, 225, 255, 251, 251, 251, 255}));
}

// As a still does; the second frame has no clear place that tells the page.
TEST_F(Movie, WithoutAlphaItLaysCutOutsOverTheirPage) {
  prepare(MovieWriter::kAvi, false);
  const Bytes cutOuts[] = {{250, 0, 50, 51, 0, 0, 200, 0}, {250, 0, 50, 51, 9, 9, 9, 255}};
  const Bytes expected[] = {{170, 0, 50, 255, 200, 0, 0, 255}, {170, 0, 50, 255, 9, 9, 9, 255}};
  for (const int frame : {0, 1}) {
    TiffFile file;
    file.setRGBA(cutOuts[frame].data(), 1, 2, false);
    ASSERT_TRUE(file.write(image(frame)));
  }
  AviFrames frames;
  ASSERT_TRUE(run() && frames.load(writer.getLastOutputFile()));
  for (const int frame : {0, 1}) {
    ASSERT_TRUE(frames.set(frame, true));
    const auto* bgra = static_cast<unsigned char*>(frames.frame().getPointer());
    EXPECT_EQ(Bytes(bgra, bgra + 8), expected[frame]);
  }
}

TEST_F(Movie, RefusesWhatDoesNotFit) {
  prepare(MovieWriter::kAvi, false);
  EXPECT_FALSE(writer.addImage(u"x", 4, 0) || writer.addImage(u"x", 0, 2) ||
               writer.addFTB(u"x", -1));
  EXPECT_FALSE(writer.saveFrame(0));  // not started
  EXPECT_FALSE(writer.startMovie(home.path(u"missing/m")));
  ASSERT_TRUE(writer.startMovie(home.path(u"m")));

  const unsigned char pixels[8] = {};
  TiffFile file;
  file.setRGB(pixels, 1, 2, false);
  file.write(image(0));
  file.setRGBA(pixels, 1, 1, false);
  file.write(image(1));
  krOS::fileDelete(image(2));
  for (const int frame : {-1, 0, 1, 2, 3, 4}) EXPECT_EQ(writer.saveFrame(frame), frame == 3);
}

TEST_F(Movie, DiscardedOutputCanBeBroughtBack) {
  prepare(MovieWriter::kAvi, false);
  for (int twice = 0; twice < 2; ++twice) {
    ASSERT_TRUE(writer.startMovie(home.path(u"out/a b")) && writer.endMovie());
    writer.cleanupOutput();
  }
  EXPECT_EQ(filesIn(u".local/share/Trash"),
            "a b.2.avi|a b.avi|a b.2.avi.trashinfo|a b.avi.trashinfo|");
  EXPECT_THAT(krOS::readFile(home.path(u".local/share/Trash/info/a b.2.avi.trashinfo")),
              testing::HasSubstr("/out/a%20b.avi\nDeletionDate=2"));
}

TEST_F(Movie, GivenUpItLeavesTheFormerOne) {
  prepare(MovieWriter::kAvi, false);
  ASSERT_TRUE(run());
  writer.cleanup();
  const std::string former = krOS::readFile(home.path(u"out/m.avi"));
  prepare(MovieWriter::kAvi, false);
  ASSERT_TRUE(writer.startMovie(home.path(u"out/m")) && writer.saveFrame(0));
  writer.cleanupOutput();
  EXPECT_TRUE(AviFile().create(home.path(u"out/m.avi"), 1, 2, 25, 1, u"", 0));  // never closed
  EXPECT_EQ(filesIn(u"out"), "m.avi|");
  EXPECT_TRUE(krOS::readFile(home.path(u"out/m.avi")) == former);
}

}  // namespace
}  // namespace krSupport
