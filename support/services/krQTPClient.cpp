/*
 * Reports usage over the run of the application. `initialize` brings the facade up, submits the
 * start-up facts and leaves kQTPShutdown started; `uninitialize` or `onCrash` submits that and
 * takes the facade down. In between, `find` hands out attributes of started waypoints only, and
 * submitting a waypoint gathers its dirty attributes into states, resets them and passes the
 * report on. The process-wide flag gates starting and submitting, so it has to be set before the
 * first start and cleared after the last submit.
 */
#include "support/services/krQTPClient.h"

#include <array>
#include <cstdio>
#include <ctime>
#include <memory>
#include <string>

#include "krRegistry/Registry.h"
#include "krUtil/Error.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/Product.h"
#include "support/application/SystemInformation.h"
#include "support/services/DZQSession.h"
#include "support/services/VPQSettings.h"
#include "support/services/ZRLInitialized.h"

namespace krSupport {
namespace {

constexpr int kEnglish = 1033;

// A waypoint's number is both its slot in `m_started` and its place in sQTPItems, so it must pass
// this check before it is used as an index.
bool isWaypoint(int index) { return index >= 0 && index < kQTPWaypointCount; }
// Two steps up, from attribute to state to waypoint. It holds for attributes only, so callers
// first check that the item has an entry in `m_attributes`.
int waypointOf(int attribute) { return sQTPItems[sQTPItems[attribute].parent].parent; }

// Reporting must never take the application down.
template <class Step>
void attempt(const char* name, Step step) {
  // An exception ends the step where it stands, and the caller carries on with its next statement.
  try {
    step();
  } catch (...) {
    const std::string rule(59, '=');
    std::printf("%s\nException Raised in krQTPClientImpl::%s\n%s\n", rule.c_str(), name,
                rule.c_str());
  }
}

ZRLFacade::Setup facadeSetup() {
  const VPQSettings& settings = VPQSettings::instance();
  const VPQSettings::ProductMode mode = settings.getProductMode();
  // The cast relies on both enums giving these two modes the same numbers. Other modes are
  // reported as a release.
  const bool isKnown = mode == VPQSettings::kBeta || mode == VPQSettings::kPreview;
  return {settings.getVPQConfigFilePath(), settings.getQTPMapFilePath(), kEnglish,
          isKnown ? ZP4_MODE(mode) : kZP4Release};
}

}  // namespace

// The attributes are made once and only reset, because another thread may be about to set one
// while its waypoint is submitted.
class krQTPClientImpl : public krQTPClient {
 public:
  krQTPClientImpl();
  ~krQTPClientImpl() override;

  void initialize(int parentWindow, const IString& presentationMode, const IString& plugIns,
                  bool useHiddenOwner) override;
  void uninitialize() override;
  void displayOptInDialog() override;
  void onCrash(DZQSession& session) override;
  void startWaypoint(short waypoint) override;
  void submitWaypoint(short waypoint) override;

  krQTPAttrString* getStringAttribute(int index) override { return find<krQTPAttrString>(index); }
  krQTPAttrNumber* getNumberAttribute(int index) override { return find<krQTPAttrNumber>(index); }
  krQTPAttrBoolean* getBooleanAttribute(int index) override {
    return find<krQTPAttrBoolean>(index);
  }
  krQTPAttrBitfield* getBitfieldAttribute(int index) override {
    return find<krQTPAttrBitfield>(index);
  }
  krQTPAttrAccumulatedNumber* getAccumulatedNumberAttribute(int index) override {
    return find<krQTPAttrAccumulatedNumber>(index);
  }
  krQTPAttrAverageNumber* getAverageNumberAttribute(int index) override {
    return find<krQTPAttrAverageNumber>(index);
  }

 private:
  template <class Attribute>
  Attribute* find(int index) {
    // Covers the look at `m_started`, which the host's thread may be changing at this moment.
    const std::lock_guard lock(krQTPAttrBase::mutex());
    if (index < 0 || index >= kQTPItemCount || !m_attributes[index]) return nullptr;
    if (!m_started[waypointOf(index)]) return nullptr;
    // Null when the attribute is of another class. An average attribute is also found as an
    // accumulated one, since its class derives from that.
    return dynamic_cast<Attribute*>(m_attributes[index].get());
  }

  static void writeRuntimeStamp();
  static void shutDownFacade();
  void collectStartupData(const IString& presentationMode, const IString& plugIns);
  ZRLWaypoint takeReport(short waypoint);

  ZRLFacade::Window m_parentWindow = 0;
  std::array<std::unique_ptr<krQTPAttrBase>, kQTPItemCount> m_attributes;  // null for other items
  // True from `startWaypoint` until `takeReport`, and guarded by the attributes' mutex.
  std::array<bool, kQTPWaypointCount> m_started{};
};

krQTPClientImpl::krQTPClientImpl() {
  for (const QTPItemInfo& item : sQTPItems)
    m_attributes[item.index].reset(krQTPAttrBase::Create(item.kind, item.index));
}

// Names the attributes whose waypoint is still started, whether or not they were set.
krQTPClientImpl::~krQTPClientImpl() {
  for (const auto& attribute : m_attributes)
    if (attribute && m_started[waypointOf(attribute->getIndex())])
      std::printf("Unsubmitted QTP Attr: %p\n", static_cast<void*>(attribute.get()));
}

void krQTPClientImpl::initialize(int parentWindow, const IString& presentationMode,
                                 const IString& plugIns, bool useHiddenOwner) {
  const ApplicationSettings& settings = ApplicationSettings::instance();
  if (settings.isQTPDisabled()) return;
  writeRuntimeStamp();
  // A repeated call has renewed the stamp but changes nothing else: the first parent window stays.
  if (ZRLIsInitialized()) return;

  ZRLFacade& facade = ZRLFacade::get();
  facade.Initialize(ZRLWaypoint::Create(u"COMMON.STARTUP"), facadeSetup());
  // Must come before `startWaypoint` below, which returns at once while the flag is false.
  ZRLSetInitialized(true);
  const IString resources = settings.findFileInSearchPath(kResourceSearchPath, u"QTP/ZP4Res.dll");
  if (!resources.isEmpty()) facade.UpdateLanguage(kEnglish, resources);

  // Going through unsigned keeps a handle with its top bit set from being sign-extended if the
  // window type is wider than int.
  m_parentWindow = unsigned(parentWindow);
  if (m_parentWindow != 0) {
    const ZRLFacade::Window owner = useHiddenOwner ? 0 : m_parentWindow;  // dialogs need none
    facade.DisplayOptInDialog(owner, true);
    facade.CheckPrevCloseStatus(owner, Product::instance().getFullNameFlavoured());
  }

  startWaypoint(kQTPStartup);
  // Guarded on its own: if a query throws halfway, the facts set so far are still submitted and
  // kQTPShutdown is still started.
  attempt("collectStartupData", [&] { collectStartupData(presentationMode, plugIns); });
  submitWaypoint(kQTPStartup);
  // Stays started for the rest of the run, so that its attributes can be set until the facade goes
  // down.
  startWaypoint(kQTPShutdown);
}

// Seconds since 1970 as the local clock shows them.
void krQTPClientImpl::writeRuntimeStamp() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // The offset is in seconds east of UTC, so one hour ahead adds 3600. The sum is cut to 32 bits
  // and then widened, which makes the stored value eight bytes long with the upper half zero.
  const std::uint64_t stamp = std::uint32_t(now + local.tm_gmtoff);
  try {
    krRegistry registry(u"HKEY_CURRENT_USER");
    registry.createKey(VPQSettings::instance().getRegAppRoot(), false, IString());
    krRegistryValue value(u"ZP4Runtime", krRegistryValue::kBinary,
                          reinterpret_cast<const unsigned char*>(&stamp), sizeof stamp);
    registry.setValue(value.getName(), value);
  } catch (const krUtil::Error&) {
    // The application runs as well without the stamp.
  }
}

void krQTPClientImpl::collectStartupData(const IString& presentationMode, const IString& plugIns) {
  // The lookup may give null, for instance when the waypoint did not start; the fact is then left
  // out.
  const auto setText = [this](QTPItem item, const IString& text) {
    if (auto* attribute = getStringAttribute(item)) attribute->setString(text);
  };
  const Product& product = Product::instance();
  SystemInformation& system = SystemInformation::instance();
  setText(kQTPBuild, product.getBuildId());
  setText(kQTPProductName, product.getFullNameFlavoured());
  setText(kQTPLanguage, ApplicationSettings::instance().getLanguage());
  setText(kQTPPresentationMode, presentationMode);
  setText(kQTPDisplayDevice, system.getDisplayDevice(true));
  if (auto* memory = getNumberAttribute(kQTPMemorySize))
    memory->setValue(system.getSystemMemorySizeInMB());
  setText(kQTPVideoProcessor, system.getVideoProcessorName());
  setText(kQTPProcessor, system.getProcessorName());
  setText(kQTPOperatingSystem, system.getOSName());
  if (auto* flag = getBooleanAttribute(kQTP3GBSwitch)) flag->setValue(system.get3GBSwitch());
  setText(kQTPPlugIns, plugIns);
}

void krQTPClientImpl::uninitialize() {
  if (ZRLIsInitialized()) {
    submitWaypoint(kQTPShutdown);
    shutDownFacade();
  }
  // From here on `displayOptInDialog` does nothing, until another `initialize` brings a window.
  m_parentWindow = 0;
}

// The shutdown facts go out before the crash is told, while the facade is still up. An
// `uninitialize` that follows finds the flag cleared and submits nothing a second time.
void krQTPClientImpl::onCrash(DZQSession& session) {
  if (!ZRLIsInitialized()) return;
  submitWaypoint(kQTPShutdown);
  ZRLFacade::get().OnCrash(ZRLWaypoint::Create(u"COMMON.CRASH"), session.crashCount(),
                           session.uptime(), session.calendarUptime());
  shutDownFacade();
}

void krQTPClientImpl::shutDownFacade() {
  ZRLFacade::get().Uninitialize(ZRLWaypoint::Create(u"COMMON.SHUTDOWN"));
  ZRLSetInitialized(false);
}

void krQTPClientImpl::displayOptInDialog() {
  if (m_parentWindow != 0) ZRLFacade::get().DisplayOptInDialog(m_parentWindow, false);
}

void krQTPClientImpl::startWaypoint(short waypoint) {
  if (!ZRLIsInitialized() || !isWaypoint(waypoint)) return;
  attempt("startWaypoint", [&] {
    const std::lock_guard lock(krQTPAttrBase::mutex());
    // `exchange` returns the former state. A waypoint that was already started leaves here, before
    // the reset that would wipe its values.
    if (std::exchange(m_started[waypoint], true)) return;
    for (const auto& attribute : m_attributes)  // of what was set too late for the last report
      if (attribute && waypointOf(attribute->getIndex()) == waypoint) attribute->reset();
  });
}

void krQTPClientImpl::submitWaypoint(short waypoint) {
  if (!ZRLIsInitialized() || !isWaypoint(waypoint)) return;
  attempt("submitWaypoint", [&] {
    // `takeReport` gives its lock back on return, so threads that set attributes need not wait for
    // the facade.
    const ZRLWaypoint report = takeReport(waypoint);
    // A waypoint with nothing set is ended all the same, but no report goes out.
    if (!report.states.empty()) ZRLFacade::get().WaypointReached(report);
  });
}

// Ends the waypoint. The attributes of a state follow each other in the vocabulary.
ZRLWaypoint krQTPClientImpl::takeReport(short waypoint) {
  const std::lock_guard lock(krQTPAttrBase::mutex());
  ZRLWaypoint report = ZRLWaypoint::Create(sQTPItems[waypoint].key);
  // A waypoint that was not started yields a report without states, which `submitWaypoint` drops.
  if (!std::exchange(m_started[waypoint], false)) return report;
  for (const QTPItemInfo& item : sQTPItems) {
    krQTPAttrBase* attribute = m_attributes[item.index].get();
    if (!attribute || waypointOf(item.index) != waypoint || !attribute->isDirty()) continue;
    const char16_t* state = sQTPItems[item.parent].key;
    // A state is added when its first dirty attribute turns up, so states without any stay out.
    // Only the last state is compared: if a state's attributes were scattered over the vocabulary,
    // it would appear more than once.
    if (report.states.empty() || report.states.back().key != state)
      report.states.push_back(ZRLState::Create(state));
    report.states.back().attributes.push_back(attribute->getAttribute(item.key));
    // Under the same lock as the read, so that a value set by another thread falls either into
    // this report or after it, and is never wiped unread in between.
    attribute->reset();
  }
  return report;
}

namespace {

struct TheClient : Singleton<TheClient> {
  krQTPClientImpl client;
};

}  // namespace

krQTPClient& krQTPClient::instance() { return TheClient::instance().client; }
void krQTPClient::destruct() { TheClient::destruct(); }

}  // namespace krSupport
