#include <gtest/gtest.h>

#include "support/application/Progress.h"

namespace krSupport {
namespace {

TEST(Progress, ADescriptionMayShowThePercentage) {
  const kr::Reference progress(new Progress);
  progress->setProgress(0.25);
  for (const bool isFormat : {true, false}) {
    progress->setProgressDescription(u"%.0f%%", isFormat);
    EXPECT_EQ(progress->getProgressDescription(), isFormat ? u"25%" : u"%.0f%%");
  }
}

}  // namespace
}  // namespace krSupport
