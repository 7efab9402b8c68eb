#include <dlfcn.h>
#include <gtest/gtest.h>

#include "kr/theOnlySample.h"

namespace kr {
namespace {

struct Other {
  int value = 8;
};

TEST(TheOnly, IsSharedWithPluginsAndOutlivesThem) {
  void* const plugin = dlopen("libtheOnlySample.so", RTLD_NOW | RTLD_LOCAL);
  ASSERT_TRUE(plugin) << dlerror();
  const auto inPlugin = reinterpret_cast<int* (*)()>(dlsym(plugin, "valueInPlugin"));
  int* const value = inPlugin();
  dlclose(plugin);
  EXPECT_EQ(theOnly<Other>().value, 8);
  EXPECT_EQ(&theOnly<Shared>().value, value);
  EXPECT_EQ(*value, 7);
}

}  // namespace
}  // namespace kr
