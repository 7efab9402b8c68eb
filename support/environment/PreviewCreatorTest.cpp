#include <gtest/gtest.h>

#include "krOS/TestFolder.h"
#include "krPicture/Picture.h"
#include "support/environment/PreviewCreator.h"
#include "support/environment/TestSky.h"

namespace krSupport {
namespace {

TEST(PreviewCreator, FitsThePictureUprightIntoTheBox) {
  const struct {
    const char16_t* name;
    int width, height;
    unsigned box;
    int previewWidth, previewHeight;  // 0: none
  } cases[] = {{u"a.HDR", 64, 32, 20, 20, 10}, {u"b.hdr", 32, 64, 200, 100, 200},
               {u"c.hdr", 1, 90, 20, 1, 20},   {u"d.hdr", 8, 4, 0, 0, 0},
               {u"e.hdr", 8, 4, ~0u, 0, 0},    {u"f.pic", 8, 4, 20, 0, 0}};
  const krOS::TestFolder folder;
  const krString::IString target = folder.path(u"preview.tif");
  EXPECT_FALSE(PreviewCreator().createPreview(folder.path(u"missing.hdr"), target, 9, 9));
  for (const auto& c : cases) {
    ASSERT_TRUE(saveSky(folder.path(c.name), c.width, c.height, kLatLongLayout));
    ASSERT_EQ(PreviewCreator().createPreview(folder.path(c.name), target, c.box, c.box),
              c.previewWidth > 0);
    if (c.previewWidth == 0) continue;
    krPicture::Picture preview;
    ASSERT_TRUE(krPicture::load(target.asWChar(), preview));
    EXPECT_EQ(preview.width, c.previewWidth);
    EXPECT_EQ(preview.height, c.previewHeight);
    EXPECT_EQ(preview.bytes[2], 255);  // the blue at the top is 2
    EXPECT_LT(preview.bytes.end()[-2], 10);
  }
}

}  // namespace
}  // namespace krSupport
