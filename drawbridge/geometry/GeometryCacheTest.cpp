#include <gtest/gtest.h>

#include <map>
#include <random>

#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/geometry/GeometryCache.h"

namespace krDrawBridge {
namespace {

// Keys pass from list to list, lists have several, and any list may end at any time.
TEST(GeometryCache, AnEntryEndsWithItsListAndNoOther) {
  kr::Reference<SharedGeomList> lists[6];  // some outlive the cache
  const kr::Reference<GeometryCache> cache = new GeometryCache(*drawing::device());
  std::map<int, int> expected;  // from key to list
  const auto keyText = [](int key) {
    return IString(u"a key too long to lie in the string ") + char16_t(u'a' + key);
  };
  std::mt19937 random(1);
  for (int step = 0; step < 3000; ++step) {
    const int key = random() % 8, list = random() % 6;
    switch (random() % 4) {
      case 0:
        cache->remove(keyText(key));
        expected.erase(key);
        break;
      case 1:
        lists[list].reset();
        std::erase_if(expected, [&](const auto& entry) { return entry.second == list; });
        break;
      default:
        if (!lists[list]) lists[list] = new SharedGeomList;
        cache->add(keyText(key), false, lists[list]);
        expected[key] = list;
    }
    for (int i = 0; i < 8; ++i) {
      const auto found = expected.find(i);
      ASSERT_EQ(cache->find(keyText(i)), found == expected.end() ? nullptr : lists[found->second])
          << "step " << step << ", key " << i;
    }
  }
}

}  // namespace
}  // namespace krDrawBridge
