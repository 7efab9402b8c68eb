/*
 * Checks the usage text of a set of options, and what the manager's register does when two sets
 * share a name and a plug-in goes away. Both tests build sets from one small subclass, which opens
 * up the protected parts and needs no command.
 */
#include <gtest/gtest.h>

#include "modelbase/model/TestOutput.h"
#include "modelbase/translate/tovra_options.h"

namespace krModelDefn {
namespace {

struct Options : tovra_options {
  using tovra_options::tovra_options;
  using tovra_options::usage;
  void declareOptions() override {
    getOptions().addOption(u"zoom", 1, u"how near");
    getOptions().addOption(u"former", 0, u"gone", true);
    getOptions().addOption(u"axis", 1, u"which way");
  }
  kr::Reference<tovra_command> createCommand() override { return nullptr; }
};

TEST(tovra_options, ListsCurrentOptionsInOrder) {
  const TestOutput output;
  Options options("view");
  options.usage();
  EXPECT_EQ(output.text(), "");
  options.declareOptions();
  options.usage();
  EXPECT_TRUE(output.text().starts_with("\nOptions:\n") && output.has("zoom"));
  // Declared last but listed first, so the list does not follow the order of declaration.
  EXPECT_LT(output.text().find("axis"), output.text().find("zoom"));
  EXPECT_FALSE(output.has("former"));
}

TEST(tovra_option_manager, ForgetsTheSetsOfAPluginThatGoes) {
  tovra_option_manager& manager = tovra_option_manager::getInstance();
  const int before = manager.numOptions();
  // With one name for both, a lookup has to choose: the set added first wins while it is
  // registered.
  const kr::Reference<Options> first = new Options("twice"), lasting = new Options("twice");
  first->setMasterIndex(7);
  {
    krPlugin::Plugin plugin(u"/none");
    manager.addOptions(&plugin, first.get());
    manager.addOptions(lasting.get());
    manager.addOptions(&plugin, new Options("other"));
    EXPECT_EQ(manager.getOptions("twice"), first.get());
    EXPECT_EQ(manager.getOptionsMasterIndex(7), first.get());
  }
  // Three sets went in, and the two added for the plug-in left with it.
  EXPECT_EQ(manager.numOptions(), before + 1);
  EXPECT_EQ(manager.getOptions("twice"), lasting.get());
  EXPECT_FALSE(manager.areOptionsPresent("other") || manager.isOptionIndexPresent(7));
}

}  // namespace
}  // namespace krModelDefn
