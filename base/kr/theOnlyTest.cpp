/*
 * Checks that a plug-in and the program get one object for one type, even after the plug-in is
 * closed, and that equally named types of separate files get their own.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include "kr/theOnlySample.h"

namespace kr {
namespace {

struct Other {
  int value = 8;
};

TEST(TheOnly, IsSharedWithPluginsAndOutlivesThem) {
  void* const plugin = dlopen(SAMPLE_PLUGIN, RTLD_NOW | RTLD_LOCAL);
  ASSERT_TRUE(plugin) << dlerror();
  const auto inPlugin = reinterpret_cast<int* (*)()>(dlsym(plugin, "valueInPlugin"));
  int* const value = inPlugin();
  // The value stays readable since its object is never destroyed; the call above also pinned the
  // library with RTLD_NODELETE.
  dlclose(plugin);
  EXPECT_EQ(theOnly<Other>().value, 8);
  EXPECT_EQ(&theOnly<Shared>().value, value);
  EXPECT_EQ(*value, 7);
}

// What Clang makes of a type in the unnamed namespace of a file.
struct TypeOfFile : std::type_info {
  TypeOfFile() : type_info("N12_GLOBAL__N_18SettingsE") {}
};

TEST(TheOnly, IsNotSharedByFilesWhoseOwnTypesHaveOneName) {
  // Equal names make the type_index halves of the keys equal, so only the addresses keep these two
  // apart.
  const TypeOfFile first, second;
  const auto make = []() -> std::shared_ptr<void> { return std::make_shared<int>(); };
  void* const object = findOrMakeTheOnly(first, make);
  EXPECT_EQ(findOrMakeTheOnly(first, make), object);
  EXPECT_NE(findOrMakeTheOnly(second, make), object);
}

}  // namespace
}  // namespace kr
