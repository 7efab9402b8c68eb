/*
 * Keeps the usage statistics of one release in a singleton record that all DZQSession objects
 * share. The record holds the figures as loaded from the file next to the current ones, and each
 * update computes current as loaded plus this process's share. Repeated updates therefore do not
 * add up. Nothing reaches the file before save, and the times stand still between calls of
 * updateTimes.
 */
#include "support/services/DZQSession.h"

#include <unistd.h>

#include <charconv>
#include <ctime>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

#include "krOS/Filename.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/Product.h"
#include "support/services/IniFile.h"

namespace krSupport {

using krString::IString;

namespace {

// A tick is 100 ns, so a second has ten million.
constexpr std::uint64_t kTicksPerSecond = 10'000'000;

struct Statistics {
  std::uint64_t uptime = 0, calendarUptime = 0;
  unsigned crashCount = 0, sessionStartCount = 0;
};

struct Record : Singleton<Record> {
  Record();

  IString path;  // empty for a user without a data folder
  std::string section, buildId;
  Statistics loaded, current;
  unsigned sessionSeconds = 0;
};

Record::Record() {
  const IString folder = ApplicationSettings::instance().getAppDataDirectory();
  if (!folder.isEmpty()) path = krOS::Filename::join(folder, u"DZQ.INI");
  const Product& product = Product::instance();
  const IString& revision = product.getModelYearRevision();
  section = product.getModelYear().asUTF8();
  // Model year "2027" with revision "R2" uses the section "2027 R2"; without a revision it is just
  // "2027".
  if (!revision.isEmpty()) section += std::string(" ") + revision.asUTF8();
  buildId = product.getBuildId().asUTF8();

  const IniFile file(path);
  if (file.get(section, "BuildId") != buildId) return;  // a new build starts afresh
  const auto read = [&](const char* key, auto& number) {
    const std::string text = file.get(section, key);
    // from_chars leaves the number alone when the text is empty, malformed or too large, so such a
    // value counts as 0.
    std::from_chars(text.data(), text.data() + text.size(), number);
  };
  read("Uptime", loaded.uptime);
  read("CalendarUptime", loaded.calendarUptime);
  read("CrashCount", loaded.crashCount);
  read("SessionStartCount", loaded.sessionStartCount);
  // A process that saves without any update thus writes back what it read.
  current = loaded;
}

Record& record() { return Record::instance(); }

std::optional<std::uint64_t> ticksOf(clockid_t clock) {
  timespec time;
  if (clock_gettime(clock, &time) != 0) return std::nullopt;
  return time.tv_sec * kTicksPerSecond + time.tv_nsec / 100;
}

// On CLOCK_BOOTTIME, which nobody can set. It is the 20th field after the program's name, and that
// may hold blanks and brackets.
std::optional<std::uint64_t> processStartTicks() {
  std::string line;
  std::getline(std::ifstream("/proc/self/stat"), line);
  // The text now begins after the last closing bracket, so the loop skips 19 fields and the next
  // one read is the 20th. An unreadable file leaves no fields, and the result is empty.
  std::istringstream fields(line.substr(line.rfind(')') + 1));
  std::string skipped;
  for (int i = 1; i < 20; ++i) fields >> skipped;
  std::uint64_t start = 0;
  if (!(fields >> start)) return std::nullopt;
  // Multiplying first keeps fractions of a second: at 100 clock ticks a second, 250 become
  // 25,000,000 and not 20,000,000.
  return start * kTicksPerSecond / sysconf(_SC_CLK_TCK);
}

}  // namespace

DZQSession::DZQSession() { record(); }
// Updates that were not saved are lost. After it the counts start from the file again, so one
// process can then count a second time.
void DZQSession::destruct() { Record::destruct(); }

void DZQSession::startSession() {
  // Adding to the loaded count, and not to the current one, is what makes a second call harmless.
  record().current.sessionStartCount = record().loaded.sessionStartCount + 1;
}

void DZQSession::incrementCrashCount() {
  record().current.crashCount = record().loaded.crashCount + 1;
}

void DZQSession::updateTimes() {
  const auto start = processStartTicks(), now = ticksOf(CLOCK_BOOTTIME);
  const auto processorTime = ticksOf(CLOCK_PROCESS_CPUTIME_ID);
  // All three clocks are read before anything is changed, so a failure leaves the earlier figures
  // complete.
  if (!start || !now || !processorTime) return;
  // The numbers are unsigned, and a start later than now would otherwise wrap to an enormous age.
  const std::uint64_t age = *now > *start ? *now - *start : 0;
  Record& r = record();
  r.current.uptime = r.loaded.uptime + *processorTime;
  r.current.calendarUptime = r.loaded.calendarUptime + age;
  r.sessionSeconds = unsigned(age / kTicksPerSecond);
}

void DZQSession::save() {
  const Record& r = record();
  // Without a data folder the statistics live only as long as the record.
  if (r.path.isEmpty()) return;
  IniFile file(r.path);
  file.set(r.section, "BuildId", r.buildId);
  file.set(r.section, "Uptime", std::to_string(r.current.uptime));
  file.set(r.section, "CalendarUptime", std::to_string(r.current.calendarUptime));
  file.set(r.section, "CrashCount", std::to_string(r.current.crashCount));
  file.set(r.section, "SessionStartCount", std::to_string(r.current.sessionStartCount));
  file.save();
}

unsigned DZQSession::crashCount() const { return record().current.crashCount; }
unsigned DZQSession::sessionStartCount() const { return record().current.sessionStartCount; }
std::uint64_t DZQSession::uptime() const { return record().current.uptime; }
std::uint64_t DZQSession::calendarUptime() const { return record().current.calendarUptime; }
unsigned DZQSession::currentSecconLength() const { return record().sessionSeconds; }

}  // namespace krSupport
