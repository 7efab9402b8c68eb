#include <gtest/gtest.h>

#include <memory>

#include "krAbsent/VectorPlayer.h"

namespace {

using namespace QVR::Objects;
using QVR::VXPlayer::IVFxPlayer;

std::unique_ptr<IVFxPlayer> makePlayer() {
  return std::unique_ptr<IVFxPlayer>(
      ObjModel::Factory().CreateAs<IVFxPlayer>(Intern(u"VFxPlayerGL")));
}

TEST(VectorPlayer, EachKeepsItsVariablesAndLetsTheViewerRest) {
  krAbsent::registerPlayer();
  const auto player = makePlayer(), other = makePlayer();
  ASSERT_TRUE(player);
  auto& movie = *player->Movie();
  const char* const names[] = {"a", "b"};
  movie.SetDouble("zoom", 2.5);
  movie.SetStrings("names", names, 2);
  EXPECT_EQ(movie.GetDouble("zoom"), 2.5);
  EXPECT_STREQ(movie.GetString("names"), "a,b");
  EXPECT_EQ(other->Movie()->GetDouble("zoom"), 0);
  EXPECT_STREQ(other->Movie()->GetString("names"), "");

  movie.setLookingForIdle(true);
  EXPECT_TRUE(movie.getLookingForIdle() && movie.getAreWeIdle());
}

}  // namespace
