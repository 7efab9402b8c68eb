/*
 * Checks that releasing a graph reaches the target of a script inside it and leaves a plain
 * parameter as it was.
 */
#include <gtest/gtest.h>

#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/mirror/ScriptsInterpreter.h"

namespace krDrawBridge {
namespace {

TEST(ScriptsInterpreter, ReleasesTheTargetsOfAGraphAndNothingElse) {
  auto* script = new ScriptFragment;
  script->AddStdPipelineParameters();
  const AutoPtr<FragmentGraph> graph = new FragmentGraph;
  graph->AddFragment(script);
  const AutoPtr<ATarget> target = new ATarget(*drawing::device(), 2, 2, kFormatBGRA8, 1, 0);
  script->Input(Intern(u"final"))->AsTarget(target);
  EXPECT_TRUE(setParameterIfChanged(script, Intern(u"multiThreaded"), true));

  ScriptsInterpreter::releaseTarget(graph.Get());
  // The one reference left is the test's own AutoPtr.
  EXPECT_EQ(target->RefCount(), 1);
  // False means that the parameter still holds true, so nothing was written.
  EXPECT_FALSE(setParameterIfChanged(script, Intern(u"multiThreaded"), true));
}

}  // namespace
}  // namespace krDrawBridge
