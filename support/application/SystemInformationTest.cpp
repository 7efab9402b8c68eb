/*
 * Checks how a display device is chosen and kept, how requirements are judged, and what is read
 * from the system's files. Tests of SystemInformation hold a TestAccount, which drops the
 * singletons and sets environment and registry apart, so that each begins without a stored device.
 * The file tests read below a temporary root that they fill themselves.
 */
#include <gtest/gtest.h>

#include "support/application/MachineFacts.h"
#include "support/application/ShellHelper.h"
#include "support/application/TestAccount.h"

namespace krSupport {
namespace {

using krString::IString;

TEST(SystemInformation, TheEnvironmentGoesBeforeThePreference) {
  // "gl" matches no device, so the preference 9 holds. 12 is no known preference and is written as
  // 0, which ends at the default.
  const struct {
    int preference;
    const char* variable;
    const char16_t* label;
  } cases[] = {{0, nullptr, u"DirectX 11"},
               {111, nullptr, u"DirectX 11 Software"},
               {9, "gl", u"DirectX 9"},
               {9, "GL", u"OpenGL"},
               {12, nullptr, u"DirectX 11"}};
  for (const auto& c : cases) {
    // Made anew for each case, or the device stored by one would stay for the next.
    TestAccount account;
    account.setVariable("LUMIVIST_DEVICE_API", c.variable);
    if (c.preference) SystemInformation::setDisplayDevicePrefValue(c.preference);
    SystemInformation& system = SystemInformation::instance();
    EXPECT_EQ(system.getDisplayDeviceLabel(), u"DirectX");
    system.getDisplayDevice(true);
    EXPECT_EQ(system.getDisplayDeviceLabel(), c.label) << c.preference;
  }
}

TEST(SystemInformation, AStoredDeviceYieldsOnlyToForce) {
  const TestAccount account;
  SystemInformation& system = SystemInformation::instance();
  // No force is needed while nothing is stored.
  EXPECT_TRUE(system.setDisplayDevice(u"VirtualDeviceDx11SW", false));
  EXPECT_EQ(system.getConfigurationValue(u"displaydevice"), u"VirtualDeviceDx11");
  EXPECT_FALSE(system.isDisplayDeviceDx1x(true));
  EXPECT_FALSE(system.setDisplayDevice(u"VirtualDeviceGL", false));
  // Force overrides a stored device, but not the check of the name.
  EXPECT_FALSE(system.setDisplayDevice(u"Other", true));
  EXPECT_TRUE(system.setDisplayDevice(u"VirtualDeviceGL", true));
  EXPECT_TRUE(system.isDisplayDeviceOpenGL(false));
  // The software device had set this to 3.
  EXPECT_EQ(system.getDisplayDeviceType(), 1);

  for (const bool on : {true, false}) {
    system.setConfigSwitch(u"LinearizeInput", on);
    EXPECT_EQ(system.isConfigSwitch(u"LinearizeInput"), on);
  }
}

TEST(SystemInformation, ChecksTheMachineAgainstRequirements) {
  const TestAccount account;
  SystemInformation& system = SystemInformation::instance();
  // Spaces and capitals in a key don't matter, and the last two items are malformed, so the huge
  // figure for ram stands.
  system.setMinimumRequirements(u"vp=vp50| FP = fp50 |vram=1|ram=2000000000|ram|ram=1=2");
  EXPECT_EQ(system.getMinimumFragmentProfile(), u"fp50");
  // Only system memory falls short; the profiles are still unknown and don't count.
  EXPECT_EQ(system.checkMinimumRequirementStatus(), 8);
  system.setVertexProfileSupport(true);
  EXPECT_FALSE(system.isSystemProfileSet());
  system.setFragmentProfileSupport(false);
  EXPECT_TRUE(system.isSystemProfileSet());
  // The lower ram figure clears 8, and the higher vram figure adds 4 to the 2 of the missing
  // fragment profile.
  system.setMinimumRequirements(u"vram=2000000000|ram=1");
  EXPECT_EQ(system.checkMinimumRequirementStatus(), 2 + 4);
}

TEST(MachineFacts, ComeFromTheSystemsFiles) {
  const krOS::TestFolder folder;
  const IString path = folder.path();
  const char* root = path.asMultibyte();
  // The folder is still empty, so missing files must give zeros.
  EXPECT_EQ(machine::screenSize(root).width, 0);
  EXPECT_EQ(machine::processMemory(root).residentKB, 0u);

  const std::pair<const char16_t*, const char*> files[] = {
      {u"sys/class/drm/card0-DP-1/status", "disconnected\n"},
      {u"sys/class/drm/card0-DP-1/modes", "640x480\n"},
      {u"sys/class/drm/card0-DP-2/status", "connected\n"},
      {u"sys/class/drm/card0-DP-2/modes", "2560x1440\n1920x1080\n"},
      {u"etc/os-release", "NAME=x\nPRETTY_NAME=\"Some System 12\"\n"},
      {u"proc/cpuinfo",
       "model name\t: A 1\nphysical id\t: 0\n\nmodel name\t: A 1\nphysical id\t: 0\n\n"
       "model name\t: B: 2\nphysical id\t: 1\n"}};
  for (const auto& [name, text] : files) {
    ShellHelper::CreateFolders(krOS::Filename(folder.path(name)).dirname().getPath());
    krOS::writeFile(folder.path(name), text);
  }
  // The disconnected screen is passed over, and the first mode of the other counts.
  EXPECT_EQ(machine::screenSize(root).height, 1440);
  EXPECT_EQ(machine::systemName(root), u"Some System 12");
  // Two entries share physical id 0 and count once. The colon within "B: 2" must survive.
  EXPECT_EQ(machine::processorNames(root), u"A 1 | B: 2");
  EXPECT_GT(machine::processMemory().residentKB, 1000u);
}

}  // namespace
}  // namespace krSupport
