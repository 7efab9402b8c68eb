// clang-format off
#include <cstdio>  // jpeglib.h needs it
#include <jpeglib.h>
// clang-format on
#include <gtest/gtest.h>
#include <png.h>
#include <sys/resource.h>
#include <tiffio.h>
#include <unistd.h>

#include <bit>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

#include "krPicture/Picture.h"

namespace krPicture {
namespace {

// With 9 columns the HDR rows are wide enough to be coded in planes, and with 5 rows the last TIFF
// strip of two rows is only half full.
constexpr int kWidth = 9, kHeight = 5;

// A smooth picture, so that JPEG keeps it; lower right corner white, alpha rising downward.
Picture sample(bool isFloat) {
  // Floats are taken for light values and bytes for display values, so isFloat sets both flags.
  Picture picture{kWidth, kHeight, isFloat, isFloat, {}, {}};
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) {
      // The pixel at x = 4, y = 2 is 127, 127, 255, 155. Alpha goes from 55 in the top row to 255
      // in the bottom one.
      const int rgba[4] = {x * 255 / (kWidth - 1), y * 255 / (kHeight - 1), 255, 55 + 50 * y};
      for (int value : rgba) {
        if (isFloat)
          picture.floats.push_back(value / 255.f);
        else
          picture.bytes.push_back(static_cast<std::uint8_t>(value));
      }
    }
  return picture;
}

// In a JPEG file a camera notes how it was held.
void writeJpeg(const char* name, char orientation = 1) {
  const Picture picture = sample(false);
  jpeg_compress_struct jpeg;
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  std::FILE* file = std::fopen(name, "wb");
  jpeg_stdio_dest(&jpeg, file);
  jpeg.image_width = kWidth;
  jpeg.image_height = kHeight;
  jpeg.input_components = 4;
  // The library skips the fourth byte, so alpha is lost and the picture comes back opaque.
  jpeg.in_color_space = JCS_EXT_RGBX;
  // Takes the colour space set above into account and resets the sampling factors, so it has to
  // stand between the two.
  jpeg_set_defaults(&jpeg);
  // By default colour is stored at half the resolution. Red rises by about 32 from column to
  // column, and averaging neighbours would exceed the tolerance of 3.
  jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;
  jpeg_set_quality(&jpeg, 100, TRUE);
  jpeg_start_compress(&jpeg, TRUE);
  // After the mark comes a big-endian TIFF header whose directory starts at byte 8. It has one
  // entry: tag 0x112, type 3 (a 16-bit number), count 1, and the value, whose low byte is the
  // question mark that the next line replaces.
  char note[] = "Exif\0\0MM\0*\0\0\0\b\0\1\1\x12\0\3\0\0\0\1\0?\0\0\0\0\0";
  *std::ranges::find(note, '?') = orientation;
  // Markers have their place after the start of compression and before the first row.
  jpeg_write_marker(&jpeg, JPEG_APP0 + 1, reinterpret_cast<const JOCTET*>(note), sizeof note);
  for (int y = 0; y < kHeight; ++y) {
    auto* row = const_cast<JSAMPROW>(&picture.bytes[4 * kWidth * y]);
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  std::fclose(file);
}

// 32 bits mean floats, whatever the other fields say; `half` goes with 16 bits. For other samples
// `wholeFormat` is what the file states about them.
struct TiffKind {
  int bits;
  bool tiled = false, planes = false, half = false;
  int wholeFormat = SAMPLEFORMAT_UINT;
  int orientation = ORIENTATION_TOPLEFT;
};

void writeTiff(const char* name, TiffKind kind) {
  const Picture picture = sample(true);
  TIFF* tiff = TIFFOpen(name, "w");
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, kind.bits);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 4);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  TIFFSetField(tiff, TIFFTAG_ORIENTATION, kind.orientation);
  TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT,
               kind.bits == 32 || kind.half ? SAMPLEFORMAT_IEEEFP : kind.wholeFormat);
  // Unassociated alpha is not multiplied into the colours, just as in Picture.
  const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
  TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG,
               kind.planes ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
  // One tile of 16 x 16 covers the whole picture, while strips of two rows need three to cover
  // five rows.
  const int width = kind.tiled ? 16 : kWidth, height = kind.tiled ? 16 : 2;
  if (kind.tiled) {
    TIFFSetField(tiff, TIFFTAG_TILEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_TILELENGTH, height);
  } else {
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, height);
  }
  // Strips and tiles are numbered on from plane to plane: with three strips for each of four
  // planes the index runs from 0 to 11.
  int index = 0;
  for (int plane = 0; plane < (kind.planes ? 4 : 1); ++plane)
    for (int top = 0; top < kHeight; top += height) {
      std::vector<std::uint8_t> block;
      for (int y = top; y < top + height; ++y)
        for (int x = 0; x < width; ++x)
          for (int c = kind.planes ? plane : 0; c < (kind.planes ? plane + 1 : 4); ++c) {
            // Tiles have their full size in the file, so what lies outside the picture is filled
            // with zeros.
            const bool inside = x < kWidth && y < kHeight;
            // As a half, 1 becomes 0x3C00: the scaling turns the float's exponent from 127 into
            // 15, which gives the bits 0x07800000, and the shift drops 13 of them.
            const float value = inside ? picture.floats[4 * (kWidth * y + x) + c] : 0;
            // Scaled so, a float has the exponent of a half, and 13 more bits of fraction.
            const auto whole = static_cast<std::uint16_t>(
                kind.half ? std::bit_cast<std::uint32_t>(value * 0x1p-112f) >> 13
                          : std::lround(value * (kind.bits == 8 ? 255 : 65535)));
            // Takes the first bytes of the number. For 8 bits that is the low byte, as long as the
            // machine is little-endian.
            const auto* from = kind.bits == 32 ? reinterpret_cast<const std::uint8_t*>(&value)
                                               : reinterpret_cast<const std::uint8_t*>(&whole);
            block.insert(block.end(), from, from + kind.bits / 8);
          }
      // A tile is written whole, but the last strip ends with the picture: at 8 bits its block has
      // 72 bytes, of which 72 / 2 * 1 = 36 are written.
      if (kind.tiled)
        TIFFWriteEncodedTile(tiff, index++, block.data(), block.size());
      else
        TIFFWriteEncodedStrip(tiff, index++, block.data(),
                              block.size() / height * std::min(height, kHeight - top));
    }
  TIFFClose(tiff);
}

// 32 bits for each pixel with masks for all four channels, the bottom row first.
void writeBmp(const char* name) {
  const Picture picture = sample(false);
  // After the two letters come the file size, 122 + 180 = 302, the start of the pixels at 14 + 108
  // = 122, and an information header of 108 bytes. One plane and 32 bits share a number, 3
  // announces masks, and the last four numbers are those of red, green, blue and alpha. Red has
  // the lowest byte, so on a little-endian machine the sample's bytes fit as they are.
  const std::uint32_t header[] = {122 + 4 * kWidth * kHeight,
                                  0,
                                  122,
                                  108,
                                  kWidth,
                                  kHeight,
                                  1 | 32 << 16,
                                  3,
                                  0,
                                  0,
                                  0,
                                  0,
                                  0,
                                  0xFF,
                                  0xFF00,
                                  0xFF0000,
                                  0xFF000000};
  std::string file = "BM";
  file.append(reinterpret_cast<const char*>(header), sizeof header);
  // Letters and numbers make 2 + 68 = 70 bytes; zeros fill the rest of the header.
  file.resize(122);
  for (int y = kHeight - 1; y >= 0; --y)
    file.append(reinterpret_cast<const char*>(&picture.bytes[4 * kWidth * y]), 4 * kWidth);
  std::ofstream(name, std::ios::binary) << file;
}

// Gives each test an empty folder of its own and removes it afterwards, also when an assertion
// ended the test early.
class PictureFiles : public testing::Test {
 protected:
  PictureFiles() {
    // mkdtemp writes the final name over the six X, so this must be an array that can be changed.
    char name[] = "/tmp/krPictureXXXXXX";
    folder = mkdtemp(name);
    // The umlaut makes the name pass through the conversion to UTF-8, and without an extension
    // only the content can tell the format.
    file = folder / u"b\u00fcld";
  }
  ~PictureFiles() override { std::filesystem::remove_all(folder); }

  std::filesystem::path folder, file;
};

// A way to write the sample and what must come back from it. The tolerance counts in the picture's
// own samples: steps of 255 for bytes, parts of 1 for floats.
struct Kind {
  const char* name;
  std::function<void(const char*)> write;
  bool isFloat, isLinear, hasAlpha;
  float tolerance;
};

// Blue is 1 in every pixel of the sample, so in the HDR file it is stored as 128, and the exponent
// it shares with red and green makes steps of 1/128 for all three. That is the tolerance there.
const Kind kinds[] = {
    {"PNG", [](auto name) { save(std::filesystem::path(name).u16string().c_str(), sample(false)); },
     false, false, true, 0},
    {"HDR", [](auto name) { save(std::filesystem::path(name).u16string().c_str(), sample(true)); },
     true, true, false, 1 / 128.f},
    {"JPEG", [](auto name) { writeJpeg(name); }, false, false, false, 3},
    {"BMP", writeBmp, false, false, true, 0},
    {"TIFF 8", [](auto name) { writeTiff(name, {8}); }, false, false, true, 0},
    {"TIFF 8 that leaves the kind of its samples open",
     [](auto name) { writeTiff(name, {.bits = 8, .wholeFormat = SAMPLEFORMAT_VOID}); }, false,
     false, true, 0},
    {"TIFF 16 tiled",
     [](auto name) {
       // 65535 is 257 * 255, so the sample's values are whole numbers at 16 bits as well, and just
       // the rounding of floats remains.
       writeTiff(name, {16, true});
     },
     true, false, true, 1e-6f},
    {"TIFF of halves", [](auto name) { writeTiff(name, {.bits = 16, .half = true}); }, true, true,
     true, 1e-3f},
    {"TIFF 32 in planes",
     [](auto name) {
       // Floats are stored bit by bit as they are, hence no tolerance.
       writeTiff(name, {32, false, true});
     },
     true, true, true, 0},
};

TEST_F(PictureFiles, EveryFormatGivesThePixelsBack) {
  for (const Kind& kind : kinds) {
    SCOPED_TRACE(kind.name);
    kind.write(file.c_str());
    Picture size, picture;
    ASSERT_TRUE(describe(file.u16string().c_str(), size));
    ASSERT_TRUE(load(file.u16string().c_str(), picture));
    EXPECT_TRUE(size.width == kWidth && size.height == kHeight && size.isFloat == kind.isFloat);
    EXPECT_TRUE(picture.width == kWidth && picture.height == kHeight);
    ASSERT_EQ(picture.isFloat, kind.isFloat);
    EXPECT_EQ(picture.isLinear, kind.isLinear);
    const Picture expected = sample(kind.isFloat);
    // Also shows that the vector not in use is empty. The sizes must agree before the loop goes
    // through both pictures by one index.
    ASSERT_EQ(picture.bytes.size(), expected.bytes.size());
    ASSERT_EQ(picture.floats.size(), expected.floats.size());
    for (std::size_t i = 0; i < 4 * kWidth * kHeight; ++i) {
      // Where the format has no alpha, the reader has to fill in full opacity.
      const bool opaque = i % 4 == 3 && !kind.hasAlpha;
      if (kind.isFloat)
        ASSERT_NEAR(picture.floats[i], opaque ? 1 : expected.floats[i], kind.tolerance) << i;
      else
        ASSERT_NEAR(picture.bytes[i], opaque ? 255 : expected.bytes[i], kind.tolerance) << i;
    }
  }
}

// Red rises with the stored column, green with the stored row.
TEST_F(PictureFiles, PicturesStandUprightHoweverTheCameraWasHeld) {
  // Tells for each orientation whether the sides are swapped, and whether red and green fall
  // instead of rise along the upright picture's axes.
  const struct {
    int orientation;
    bool liesOnSide, redFalls, greenFalls;
  } cases[] = {{1, false, false, false}, {2, false, true, false}, {3, false, true, true},
               {4, false, false, true},  {5, true, false, false}, {6, true, false, true},
               {7, true, true, true},    {8, true, true, false}};
  for (const auto& c : cases)
    for (const int kind : {0, 8, 16}) {  // JPEG, or bits of a TIFF sample
      if (kind)
        writeTiff(file.c_str(), {.bits = kind, .orientation = c.orientation});
      else
        writeJpeg(file.c_str(), static_cast<char>(c.orientation));
      Picture size, picture;
      ASSERT_TRUE(describe(file.u16string().c_str(), size));
      ASSERT_TRUE(load(file.u16string().c_str(), picture));
      // From 5 on, the stored 9 x 5 picture stands 5 wide and 9 high.
      const int width = c.liesOnSide ? kHeight : kWidth, height = c.liesOnSide ? kWidth : kHeight;
      ASSERT_TRUE(size.width == width && size.height == height && picture.width == width);
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
          // Brings both sample types to 0 ... 1, so that one comparison serves the JPEG and both
          // TIFF files.
          const auto at = [&](int channel) {
            const int i = 4 * (y * width + x) + channel;
            return picture.isFloat ? picture.floats[i] : picture.bytes[i] / 255.f;
          };
          // Red belongs to the stored column, which runs down the upright picture when the sides
          // are swapped. For orientation 6, red is y / 8 and green 1 - x / 4.
          const float red = float(c.liesOnSide ? y : x) / (kWidth - 1);
          const float green = float(c.liesOnSide ? x : y) / (kHeight - 1);
          // 0.02 is about 5 steps of 255, which leaves room for the losses of JPEG.
          ASSERT_NEAR(at(0), c.redFalls ? 1 - red : red, 0.02) << c.orientation << ' ' << kind;
          ASSERT_NEAR(at(1), c.greenFalls ? 1 - green : green, 0.02) << c.orientation;
        }
    }
}

TEST_F(PictureFiles, DisplayValuesAreSavedAsTheLightTheyStandFor) {
  // Not linear, so writeHdr has to convert: a display value of 0.5 stands for a light of about
  // 0.214.
  Picture picture{1, 1, true, false, {}, {0.5f, 0.5f, 0.5f, 1}};
  ASSERT_TRUE(save(file.u16string().c_str(), picture));
  ASSERT_TRUE(load(file.u16string().c_str(), picture));
  // The file stores this value in steps of 1/1024, so the tolerance is about two steps.
  EXPECT_NEAR(picture.floats[0], 0.214f, 0.002f);
}

TEST_F(PictureFiles, CutFilesAreRefused) {
  for (const Kind& kind : kinds) {
    kind.write(file.c_str());
    Picture picture;
    // Tries every shorter length, from one byte less down to the empty file. Shrinking the same
    // file step by step saves writing it anew.
    for (auto size = std::filesystem::file_size(file); size-- > 0;) {
      std::filesystem::resize_file(file, size);
      ASSERT_FALSE(load(file.u16string().c_str(), picture)) << kind.name << " cut at " << size;
      // The size is often known before the damage shows, so this checks that a failed load clears
      // it again.
      ASSERT_EQ(picture.width, 0);
    }
  }
}

// Any answer will do, as long as nothing outside the file or the picture is touched.
TEST_F(PictureFiles, DamagedFilesDoNoHarm) {
  // The fixed seed damages the same bytes in every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const Kind& kind : kinds) {
    kind.write(file.c_str());
    std::ifstream stream(file, std::ios::binary);
    const std::string content(std::istreambuf_iterator<char>(stream), {});
    for (int i = 0; i < 300; ++i) {
      std::string damaged = content;
      // Even rounds hit the first 64 bytes, where headers lie, and odd ones any part of the file.
      const std::size_t near = i % 2 ? damaged.size() : std::min<std::size_t>(damaged.size(), 64);
      for (int k = 0; k < 3; ++k) damaged[random() % near] = static_cast<char>(random());
      std::filesystem::remove(file);  // overwriting one would wait for the disk
      std::ofstream(file, std::ios::binary) << damaged;
      Picture picture;
      load(file.u16string().c_str(), picture);
    }
  }
}

// 4 kB that begin like a 16-bit picture of 30 million pixels.
void writeLargePngHeader(const char* name) {
  // Without handlers of its own the writer uses those of the library.
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  std::FILE* file = std::fopen(name, "wb");
  png_init_io(png, file);
  png_set_IHDR(png, info, 5000, 6000, 16, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_write_info(png, info);
  // Writes just the length and the name of the chunk; the 4000 bytes that it promises don't
  // follow.
  png_write_chunk_start(png, reinterpret_cast<png_const_bytep>("IDAT"), 4000);
  png_destroy_write_struct(&png, &info);
  std::fclose(file);
  // Zeros fill the file up. As floats, the promised picture would take 5000 * 6000 * 16 bytes, or
  // 480 MB.
  std::filesystem::resize_file(name, 4096);
}

// A square of one colour, of which each row takes one bit.
void writeWhiteFax(const char* name, int size) {
  TIFF* tiff = TIFFOpen(name, "w");
  for (const int tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_IMAGELENGTH}) TIFFSetField(tiff, tag, size);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
  // In this coding a single 1 bit says that a row is like the one above, and the first row is
  // compared with a white one. For 32768 rows that makes 4096 bytes, which stand for 2^30 pixels.
  std::string rows(size / 8, '\xFF');
  // Goes around the encoder, as the bytes are finished codes.
  TIFFWriteRawStrip(tiff, 0, rows.data(), rows.size());
  TIFFClose(tiff);
}

TEST_F(PictureFiles, ClaimsTakeNoMemory) {
  // On Linux this is in kilobytes. The peak can't fall again, so one comparison at the end covers
  // all the files in between.
  const auto peakKilobytes = [] {
    rusage usage;
    return getrusage(RUSAGE_SELF, &usage), usage.ru_maxrss;
  };
  const long before = peakKilobytes();
  Picture picture;
  // First a picture of 8192 x 8192 in a few bytes, then a single pixel inside a tile of 16384 x
  // 16384, whose samples alone would take 512 MB. The second shows that a small picture may still
  // ask for much memory.
  for (const bool tiled : {false, true}) {
    TIFF* tiff = TIFFOpen(file.c_str(), "w");
    for (const int tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_IMAGELENGTH})
      TIFFSetField(tiff, tag, tiled ? 1 : 8192);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 16);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_ZSTD);
    for (const int tag : {TIFFTAG_TILEWIDTH, TIFFTAG_TILELENGTH})
      if (tiled) TIFFSetField(tiff, tag, 16384);
    char junk[8] = {};
    (tiled ? TIFFWriteRawTile : TIFFWriteRawStrip)(tiff, 0, junk, sizeof junk);
    TIFFClose(tiff);
    EXPECT_FALSE(load(file.u16string().c_str(), picture));
  }
  writeLargePngHeader(file.c_str());
  EXPECT_FALSE(load(file.u16string().c_str(), picture));
  save(file.u16string().c_str(), sample(false));
  constexpr int kSecondChunk = 33;
  // The signature has 8 bytes and the first chunk 25, so the next one starts at 33. It now claims
  // to be a text of 0x40000019 bytes, slightly over 1 GB. Opened this way, the stream keeps the
  // rest of the file.
  std::fstream(file).seekp(kSecondChunk).write("\x40\0\0\x19tEXt", 8);
  EXPECT_FALSE(load(file.u16string().c_str(), picture));
  writeWhiteFax(file.c_str(), 32768);
  EXPECT_FALSE(load(file.u16string().c_str(), picture));
  std::ofstream(file) << "a film";
  // Makes the file 1 GB long without writing that much. Reading stops after the first 64 kB,
  // because no reader knows its beginning.
  std::filesystem::resize_file(file, 1 << 30);
  EXPECT_FALSE(load(file.u16string().c_str(), picture));
  // Here the second try, with no limit on the size, must stop early as well.
  EXPECT_FALSE(describe(file.u16string().c_str(), picture));
  EXPECT_LT(peakKilobytes() - before, 100'000);
}

TEST_F(PictureFiles, RunsInBmpFiles) {
  // 3 x 2 pixels of a palette of two colours: bottom row three times entry 1, top row single
  // entries 0, 1, 0.
  const std::uint32_t header[] = {0, 0, 62, 40, 3, 2,        1 | 8 << 16, 1,
                                  0, 0, 0,  2,  0, 0x102030, 0xFFFFFF};
  // Two letters and 15 numbers make 62 bytes, the place where the header says that the pixels
  // begin. The palette fills the last 8 of them.
  std::string content = "BM";
  content.append(reinterpret_cast<const char*>(header), sizeof header);
  // Pairs of count and entry: 3 times 1, then 0, 0 ends the row. 0, 3 announces three single
  // entries, 0, 1 and 0, with a zero that makes their number even. 0, 1 ends the picture.
  content.append("\x03\x01\x00\x00\x00\x03\x00\x01\x00\x00\x00\x01", 12);
  std::ofstream(file, std::ios::binary) << content;
  Picture picture;
  ASSERT_TRUE(load(file.u16string().c_str(), picture));
  // The row stored last comes first here. Entry 0 is 0x102030, thus 16, 32, 48, and alpha is 255
  // throughout.
  const std::vector<std::uint8_t> expected = {16,  32,  48,  255, 255, 255, 255, 255,
                                              16,  32,  48,  255, 255, 255, 255, 255,
                                              255, 255, 255, 255, 255, 255, 255, 255};
  EXPECT_EQ(picture.bytes, expected);
}

TEST_F(PictureFiles, MissingFilesAndEmptyPictures) {
  Picture picture;
  EXPECT_FALSE(load(u"/nowhere/picture.png", picture));
  EXPECT_FALSE(load(nullptr, picture));
  // A picture without pixels has no samples to save, so this fails before any file is touched.
  EXPECT_FALSE(save(file.u16string().c_str(), picture));
  EXPECT_FALSE(save(u"/nowhere/picture.png", sample(false)));
}

TEST_F(PictureFiles, AFullDiskLeavesTheOldPicture) {
  const std::u16string name = file.u16string();
  for (const bool isFloat : {false, true}) {
    // The old file must be written before the limit is in force.
    ASSERT_TRUE(save(name.c_str(), {1, 1, false, false, {1, 2, 3, 4}, {}}));
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // A write beyond the limit would otherwise end the process by this signal; ignored, it lets
    // the write return an error.
    std::signal(SIGXFSZ, SIG_IGN);
    // Lowers the soft limit and keeps the hard one, so that the old value can be set again. Both
    // files are longer than 60 bytes: the HDR one has 45 bytes of text and 5 rows of 44.
    const rlimit small{60, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_FALSE(save(name.c_str(), sample(isFloat)));
    // Comes before the next assertion, which may leave the test, so that the limit doesn't stay
    // for the tests that follow.
    setrlimit(RLIMIT_FSIZE, &usual);
    Picture kept;
    ASSERT_TRUE(load(name.c_str(), kept)) << isFloat;
    EXPECT_EQ(kept.bytes, (std::vector<std::uint8_t>{1, 2, 3, 4}));
  }
}

}  // namespace
}  // namespace krPicture
