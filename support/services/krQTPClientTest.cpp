/*
 * Runs the real client against `TestReports`, which keeps the names of the facade calls and the
 * last report. As the client is a singleton, the fixture uninitializes it after each test. The
 * tests follow a whole run, the grouping of values into states, a throwing facade and two threads
 * at once; the last one checks the named lock.
 */
#include <gmock/gmock.h>

#include <future>

#include "krRegistry/Registry.h"
#include "support/services/TestReports.h"
#include "support/services/krQTPClient.h"

namespace krSupport {
namespace {

using krString::IString;
using testing::ElementsAre;

class UsageClient : public testing::Test {
 protected:
  // The body runs before the members are destroyed, so `reports` is still there for the shutdown
  // calls.
  ~UsageClient() override { client.uninitialize(); }

  // The try block spans the whole function, so a missing key and a missing value both give 0.
  static unsigned long stampSize() try {
    krRegistryValue value;
    krRegistry(u"HKEY_CURRENT_USER\\SOFTWARE\\Tremvale\\Lumivist\\2027", true)
        .getValue(u"ZP4Runtime", value);
    return value.getDataSize();
  } catch (const krUtil::Error&) {
    return 0;
  }

  TestReports reports;
  krQTPClient& client = krQTPClient::instance();
};

TEST_F(UsageClient, ARunFromStartToEnd) {
  client.startWaypoint(kQTPScene);
  EXPECT_EQ(client.getBooleanAttribute(kQTPStereo), nullptr);

  client.initialize(7, u"headless", u"none", true);
  EXPECT_EQ(stampSize(), 8u);
  ASSERT_EQ(reports.last.states.size(), 5u);  // nobody has told of devices
  EXPECT_EQ(reports.last.states[3].attributes[0].value, ZRLAttribute::Value(IString(u"headless")));

  // Only the stamp is written again: the later "ask again 7" shows that window 8 was not taken.
  client.initialize(8, u"", u"", false);
  client.displayOptInDialog();
  // Belongs to kQTPShutdown. Without a value there the report would be empty and "TLV.SHUTDOWN"
  // would not be among the calls.
  client.getAccumulatedNumberAttribute(94)->addValue(1);
  client.uninitialize();
  client.displayOptInDialog();
  EXPECT_THAT(reports.calls, ElementsAre("COMMON.STARTUP", "ask 0", "TLV.STARTUP", "ask again 7",
                                         "TLV.SHUTDOWN", "COMMON.SHUTDOWN"));
}

TEST_F(UsageClient, SwitchedOffItLeavesNoTrace) {
  ApplicationSettings::instance().setDisableQTP(true);
  client.initialize(7, u"", u"", false);
  EXPECT_EQ(client.getAccumulatedNumberAttribute(94), nullptr);
  EXPECT_EQ(stampSize(), 0u);
  EXPECT_TRUE(reports.calls.empty());
}

TEST_F(UsageClient, ReportsWhatWasSetByStateAndThenForgetsIt) {
  client.initialize(0, u"", u"", false);
  client.startWaypoint(kQTPScene);
  // Even an empty text makes the attribute dirty, which is what brings the first state into the
  // report.
  client.getStringAttribute(49)->setString(u"");
  // Bits 31, 0 and 1 give 0x80000003, while 32 and -1 change nothing. Clearing bit 0 leaves the
  // 0x80000002 expected below.
  for (const int bit : {31, 32, -1, 0, 1}) client.getBitfieldAttribute(51)->setBit(bit);
  client.getBitfieldAttribute(51)->clearBit(0);
  for (const double value : {2, 3}) {
    client.getAverageNumberAttribute(52)->addValue(value);
    client.getAccumulatedNumberAttribute(56)->addValue(value);
  }
  krQTPAttrBoolean* const stereo = client.getBooleanAttribute(kQTPStereo);
  stereo->setValue(true);
  for (const int notBoolean : {-1, 1, 14, 49, 95})
    EXPECT_FALSE(client.getBooleanAttribute(notBoolean));
  for (const short waypoint : {-1, 1, 6}) client.startWaypoint(waypoint);
  client.submitWaypoint(kQTPScene);

  ASSERT_EQ(reports.last.states.size(), 2u);
  EXPECT_EQ(reports.last.states[0].attributes.at(0).key, u"TLV.SCENE.STATS.ENVIRONMENTS");
  EXPECT_EQ(reports.last.states[1].key, u"TLV.SCENE.RENDERING");
  std::vector<ZRLAttribute::Value> values;
  for (const ZRLAttribute& fact : reports.last.states[1].attributes) values.push_back(fact.value);
  EXPECT_EQ(values, (std::vector<ZRLAttribute::Value>{int(0x80000002), 2.5, 5.0, true}));

  reports.calls.clear();
  stereo->setValue(true);  // too late
  // Starting again resets the late value, so the submit finds nothing dirty and does not call the
  // facade.
  client.startWaypoint(kQTPScene);
  client.submitWaypoint(kQTPScene);
  EXPECT_TRUE(reports.calls.empty());
}

TEST_F(UsageClient, SurvivesAFacadeThatThrows) {
  reports.throws = true;
  testing::internal::CaptureStdout();
  client.initialize(0, u"", u"", false);
  const std::string rule = std::string(59, '=') + '\n';
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            rule + "Exception Raised in krQTPClientImpl::submitWaypoint\n" + rule);
  // The throw was caught inside `submitWaypoint`, so `initialize` went on to start kQTPShutdown.
  EXPECT_NE(client.getAccumulatedNumberAttribute(94), nullptr);
}

TEST_F(UsageClient, AnotherThreadMaySetWhileTheHostSubmits) {  // for the sanitizers
  client.initialize(0, u"", u"", false);
  // The lookup gives null between a submit and the next start, hence the check. The thread is
  // asked to stop and joined at the end of the test, before the fixture uninitializes the client.
  const std::jthread drawing([this](std::stop_token stop) {
    while (!stop.stop_requested())
      if (auto* styles = client.getStringAttribute(50)) styles->setString(u"longer than inline");
  });
  for (int i = 0; i < 500; ++i) {
    client.startWaypoint(kQTPScene);
    client.submitWaypoint(kQTPScene);
  }
}

TEST(ZRLNamedLock, OneNameIsOneMutex) {
  // Declared outside the block because the destructor of such a future waits for its task, which
  // can't finish while the locks are held.
  std::future<void> same;
  {
    const ZRLNamedLock lock(u""), again(u"");
    std::async([] { ZRLNamedLock other(u"other"); }).wait();
    // Needs a thread of its own: a deferred task would not run until waited for, and `wait_for`
    // would not report a timeout.
    same = std::async(std::launch::async, [] { ZRLNamedLock global(u"ZP4_GLOBAL_FILE_LOCK"); });
    EXPECT_EQ(same.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  }
  same.wait();
}

}  // namespace
}  // namespace krSupport
