/*
 * Writes small movies with AviFile, reads them back with AviFrames and compares the pixels, then
 * feeds the reader movies that are built by hand, cut short or damaged. `writeMovie` makes two
 * frames from `sample`, so the value expected of a decoded pixel can be computed again. The
 * compressor is shared by the whole process, so movies here name the one they need, except for one
 * that checks that the last choice is kept.
 */
#include <gmock/gmock.h>

#include "support/images/AviFile.h"
#include "support/images/AviFormat.h"
#include "support/images/AviFrames.h"
#include "support/images/TestFullDisk.h"

namespace krSupport {
namespace {

using krString::IString;
using Record = ByteWriter<std::endian::little>;

constexpr int kWidth = 5, kHeight = 3;  // rows need padding
// The lower case relies on descriptions being matched in any case.
const IString kPlain = u"full frames (uncompressed)", kJpeg = u"Motion JPEG";

// At most 60 + 8 + 18 + 80 = 166, so it fits into a byte. Neighbouring pixels differ little, which
// keeps the loss by JPEG small.
int sample(int frame, int x, int y, int channel) {
  return 60 * frame + 2 * x + 9 * y + 40 * channel;
}

// The results of `addFrame` can be dropped, since `close` reports a frame that failed.
bool writeMovie(const IString& path, const IString& compressor, unsigned long quality = 10000,
                int framesPerSecond = 25) {
  AviFile movie;
  if (!movie.create(path, kWidth, kHeight, framesPerSecond, 2, compressor, quality)) return false;
  for (int frame = 0; frame < 2; ++frame) {
    unsigned char rgb[kWidth * kHeight * 3];
    // Byte 17 is channel 2 of pixel 5, which is x = 0 and y = 1. Row 0 is the bottom one.
    for (int k = 0; k < std::ssize(rgb); ++k)
      rgb[k] = sample(frame, k / 3 % kWidth, k / 3 / kWidth, k % 3);
    movie.addFrame(rgb);
  }
  return movie.close();
}

TEST(AviFile, FramesComeBackEitherWayUp) {
  const krOS::TestFolder folder;
  for (const auto& [compressor, tolerance] : {std::pair{kPlain, 0}, {kJpeg, 2}}) {
    AviFrames frames;
    ASSERT_TRUE(writeMovie(folder.path(u"a"), compressor) && frames.load(folder.path(u"a")));
    EXPECT_EQ(frames.getFrameCount(), 2u);
    EXPECT_FALSE(frames.set(2, false));
    // Frame 1 is decoded before frame 0, so neither may depend on the order.
    for (const int frame : {1, 0}) {
      const bool flip = frame == 0;
      ASSERT_TRUE(frames.set(frame, flip));
      const auto* bgra = static_cast<unsigned char*>(frames.frame().getPointer());
      for (int k = 0; k < kWidth * kHeight * 4; ++k) {
        // With `flip` the first row that comes out is the top one, y = 2.
        const int y = flip ? kHeight - 1 - k / 4 / kWidth : k / 4 / kWidth;
        // The decoded bytes are blue, green, red and alpha, so 2 - k % 4 finds the channel of
        // `sample`: k % 4 = 0 is blue, channel 2.
        const int expected = k % 4 == 3 ? 255 : sample(frame, k / 4 % kWidth, y, 2 - k % 4);
        ASSERT_NEAR(bgra[k], expected, tolerance) << k;
      }
    }
    expectFailureOnAFullDisk([&](const IString& path) { return writeMovie(path, compressor); });
  }
}

// The steps build on each other. The third has an empty name, so its quality of 7 is ignored and
// 300 stays. The last has an unknown name and a quality beyond 10000, which end as uncompressed
// and 0.
TEST(AviFile, TheChoiceOfCompressorLasts) {
  const struct {
    IString compressor;
    unsigned long quality, handlerAfter, qualityAfter;
  } steps[] = {{kJpeg, 5000, avi::kMotionJpeg, 5000},
               {kJpeg, 300, avi::kMotionJpeg, 300},
               {u"", 7, avi::kMotionJpeg, 300},
               {u"unknown", 10001, avi::kUncompressed, 0}};
  const krOS::TestFolder folder;
  std::vector<std::string> files;
  for (const auto& step : steps) {
    EXPECT_TRUE(writeMovie(folder.path(u"a"), step.compressor, step.quality));
    files.push_back(krOS::readFile(folder.path(u"a")));
    EXPECT_EQ(AviFile::getCompressorHandler(), step.handlerAfter);
    EXPECT_EQ(AviFile::getCompressorQuality(), step.qualityAfter);
  }
  // JPEG qualities 50 and 3 must show in the bytes, and the movie that keeps the choice must equal
  // the one before it.
  EXPECT_TRUE(files[0] != files[1] && files[1] == files[2]);
  // The answer is false, yet the values are stored, even a quality out of range.
  EXPECT_FALSE(AviFile::selectCompressionOption(0, 1, 10001, 1, 1));
  EXPECT_EQ(AviFile::getCompressorQuality(), 10001u);
}

// Sound, then a video stream of one pixel whose second frame is dropped.
std::string foreignMovie(int bitsPerPixel, std::uint32_t pixel) {
  // The sound comes first, so the video is stream 1 and its frames are "01db", not "00db".
  Record sound, video, frames, file;
  sound.text("strlstrh").sized(Record().text("auds").zeros(52)).text("strf").sized(Record().u16(1));
  video.text("strlstrh").sized(Record().text("vids").zeros(20).u32(25).u32(0).u32(2).zeros(20));
  Record format;
  // Height -1 puts the top row first. The 2 near the end is the number of colours used, though
  // three entries follow.
  format.u32(40).u32(1).u32(-1).u16(1).u16(bitsPerPixel).zeros(16).u32(2).u32(0);
  video.text("strf").sized(format.u32(0).u32(0x030201).u32(0));  // a palette of two, and one more
  frames.text("movi00wb").u32(1).u16(0);
  // The first frame lies in a list of its own inside the frames' list. The second has size 0 and
  // so repeats the first.
  frames.text("LIST").sized(Record().text("rec 01db").u32(4).u32(pixel)).text("01db").u32(0);
  const Record headers = Record().text("hdrlLIST").sized(sound).text("LIST").sized(video);
  file.text("RIFF").sized(Record().text("AVI LIST").sized(headers).text("LIST").sized(frames));
  return {file.data(), file.data() + file.size()};
}

TEST(AviFrames, DecodesEveryDepth) {
  // At 16 bits the fields 31, 2 and 1 become F8, 10 and 08 when shifted left by 3. At 8 bits,
  // index 1 is a palette entry, while index 2 lies beyond the two colours used and gets the grey
  // for such pixels. At 32 bits the alpha of 0x11 is kept.
  const struct {
    int bitsPerPixel;
    std::uint32_t stored, decoded;
  } cases[] = {{32, 0x11223344, 0x11223344},
               {16, 31 << 10 | 2 << 5 | 1, 0xFFF81008},
               {8, 1, 0xFF030201},
               {8, 2, 0xFF4F4F4F}};
  const krOS::TestFolder folder;
  for (const auto& c : cases) {
    krOS::writeFile(folder.path(u"a"), foreignMovie(c.bitsPerPixel, c.stored));
    AviFrames frames;
    // Frame 1 is the dropped one, so this also shows that it repeats frame 0.
    ASSERT_TRUE(frames.load(folder.path(u"a")) && frames.set(1, false)) << c.bitsPerPixel;
    EXPECT_EQ(avi::u32(static_cast<std::uint8_t*>(frames.frame().getPointer())), c.decoded);
  }
}

TEST(AviFrames, CutFilesAreRefusedAndDamagedOnesDoNoHarm) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a");
  AviFrames frames;
  // A rate of 1001 is one more than the reader accepts.
  ASSERT_TRUE(writeMovie(path, kPlain, 0, 1001));
  EXPECT_FALSE(frames.load(path));

  testing::internal::CaptureStderr();
  for (const IString& compressor : {kPlain, kJpeg}) {
    ASSERT_TRUE(writeMovie(path, compressor));
    const std::string whole = krOS::readFile(path);
    // Here `i` serves twice: i + 1 bytes are cut off the end, and then byte i of the whole file is
    // replaced.
    for (std::size_t i = 0; i < std::min<std::size_t>(whole.size(), 500); ++i) {
      krOS::writeFile(path, whole.substr(0, whole.size() - 1 - i));
      EXPECT_FALSE(frames.load(path) || frames.set(0, false)) << i;
      for (const char c : {'\0', '\x7F'}) {
        krOS::writeFile(path, std::string(whole).replace(i, 1, 1, c));
        if (frames.load(path)) frames.set(0, true);
        // A damaged width or height must not pass if it is out of proportion to the file, as the
        // frame buffer is sized by them. After a failed load both are 0.
        EXPECT_LT(std::int64_t(frames.width()) * frames.height(), 512 * std::ssize(whole));
      }
    }
  }
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::StartsWith("**** ERROR: unable to open movie file /"));
}

}  // namespace
}  // namespace krSupport
