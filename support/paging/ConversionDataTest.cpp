#include <gtest/gtest.h>

#include "support/paging/ConversionData.h"
#include "support/paging/DrawCacheMap.h"

namespace krSupport {
namespace {

using krString::IString;

TEST(ConversionData, AKeyIsPersistentOnlyIfAllItsDataHasIds) {
  krUtil::BitFieldAuto deleted(40);
  deleted[1] = deleted[3] = true;
  const kr::Reference conversion(new GeometryConversionData(true, false, deleted, {}));
  const kr::Reference named(new GeometryData), nameless(new GeometryData);
  named->setPersistId(u"A12");
  conversion->addGeometryData(*named);
  IString key = u"old", expected;
  EXPECT_TRUE(conversion->getCacheKey(key));
  EXPECT_EQ(key, u"M|A12|U|0101|");

  conversion->addGeometryData(*nameless);
  EXPECT_FALSE(conversion->getCacheKey(key));
  expected.format(u"M|A12|#%d|U|0101|", int(nameless->getSerial()));
  EXPECT_EQ(key, expected);

  const kr::Reference surfaces(new SurfaceData);
  EXPECT_FALSE(
      kr::Reference(new SurfaceConversionData(*surfaces, true, {}, deleted))->getCacheKey(key));
  expected.format(u"%p|F||0101", surfaces.get());
  EXPECT_EQ(key, expected);
}

TEST(DrawCacheMap, KeepsEntriesByKey) {
  const kr::Reference map(new DrawCacheMap);
  map->getCache(u"unknown").setValid(true);
  EXPECT_FALSE(map->exists(u"unknown") || map->getCache(u"other").isValid());

  map->createCache(u"a").appendPatchData({});
  map->createCache(u"b").appendPatchData({});
  EXPECT_EQ(map->createCache(u"a").patchCount(), 1);
  DetailCacheData replacement;
  replacement.setKey(u"b");
  map->registerCache(replacement);

  std::map<IString, int> seen;
  for (map->moveFirst(); !map->isLast();) {
    const DetailCacheData& entry = map->getNext();
    seen[entry.getKey()] += 10 + entry.patchCount();
  }
  EXPECT_EQ(seen, (std::map<IString, int>{{u"a", 11}, {u"b", 10}}));
}

}  // namespace
}  // namespace krSupport
