/*
 * Turns a crash into saved statistics, a small text dump and a start of the separate crash sender.
 * SetAndSuppressUnhandledExceptionFilter registers doCustomerErrorReporting with the crash
 * signals, and that function runs the steps in order. The statistics come first and are kept even
 * where reporting is disabled. The dump is written before the sender starts, because the sender
 * gets only its path, among options built from the session, the product and the settings.
 */
#include "support/services/DZQUtil.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <cstring>
#include <ctime>
#include <fstream>
#include <iomanip>

#include "krOS/File.h"
#include "krOS/ProcessManager.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/Product.h"
#include "support/services/DZQSession.h"
#include "support/services/VPQSettings.h"
#include "support/services/krQTPClient.h"

namespace krSupport {

using krOS::Filename;
using krString::IString;
using Arguments = krOS::ProcessManager::Arguments;

namespace {

template <class... Values>
IString formatted(const char16_t* format, const Values&... values) {
  IString text;
  text.format(format, values...);
  return text;
}

IString universalTime() {
  const std::time_t now = std::time(nullptr);
  std::tm time{};
  char text[32] = "";
  std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", gmtime_r(&now, &time));
  return IString(text, krString::kUTF8);
}

// Module and offset, as addr2line takes them. The module's folder might name the user.
IString describeCall(void* address) {
  Dl_info module{};
  // An address that belongs to no loaded module is written as it is.
  if (!dladdr(address, &module) || !module.dli_fname) return formatted(u"%p", address);
  const Filename path{IString(module.dli_fname, krString::kMultibyte)};
  // An address 0x1234 bytes past the module's base gives "name+0x1234", which stays the same
  // wherever the module is loaded.
  const std::size_t offset = static_cast<char*>(address) - static_cast<char*>(module.dli_fbase);
  return formatted(u"%S+0x%llx %s", path.basename(), offset,
                   module.dli_sname ? module.dli_sname : "");
}

// Line by line, since the process may end before the last one.
void writeMiniDump(const CrashInfo* crash) {
  const IString& path = VPQSettings::instance().getMiniDumpFullPath();
  constexpr mode_t kOwnerOnly = 0600;
  // O_NOFOLLOW makes the open fail if the path itself is a symbolic link, so the dump cannot
  // overwrite the file that one points to.
  const krOS::Descriptor file(open(krOS::systemPath(path).asChar(),
                                   O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC,
                                   kOwnerOnly));
  if (!file) return;
  // The mode given to open applies only to a file that it creates.
  fchmod(file.get(), kOwnerOnly);  // it may have been there
  const auto writeLine = [&](const IString& text) {
    const IString line = text + u'\n';
    file.write(line.asUTF8(), std::strlen(line.asUTF8()));
  };
  writeLine(formatted(u"Product: %S", Product::instance().getFullNameFlavoured()));
  writeLine(formatted(u"Build: %S", Product::instance().getBuildId()));
  writeLine(formatted(u"Time: %S", universalTime()));
  // A report without a crash has only the three lines above.
  if (!crash) return;
  // This gives "SEGV" for SIGSEGV, and null for a number that it does not know.
  const char* name = sigabbrev_np(crash->signal);
  writeLine(formatted(u"Signal: %d (%s)", crash->signal, name ? name : "?"));
  writeLine(u"Call stack:");
  for (int i = 0; i < crash->depth; ++i)
    writeLine(formatted(u"  %S", describeCall(crash->callStack[i])));
}

IString escapedForXML(IString text) {
  // The ampersand has to go first, or the "&lt;" made from "<" would become "&amp;lt;".
  text.replace(u"&", u"&amp;").replace(u"<", u"&lt;").replace(u">", u"&gt;");
  return text.replace(u"\"", u"&quot;");
}

IString productInformation(const DZQSession& session) {
  const Product& product = Product::instance();
  const unsigned starts = session.sessionStartCount();
  // Clean closes are the starts less the crashes: 5 starts and 2 crashes give 3. With more crashes
  // than starts, min makes it 0 where the unsigned difference would wrap.
  return formatted(
      u"<ProductInformation name=\"%S\" build_version=\"%S\" registry_version=\"%S\" "
      u"uptime=\"%llu\" current_session_length=\"%u\" session_start_count=\"%u\" "
      u"session_clean_close_count=\"%u\" />",
      escapedForXML(product.getJustName()), escapedForXML(product.getBuildId()),
      escapedForXML(product.getProductVersion()), session.uptime(), session.currentSecconLength(),
      starts, starts - std::min(starts, session.crashCount()));
}

// The sender takes the language as a locale number.
int localeNumber(const IString& language) {
  constexpr std::pair<const char16_t*, int> kNumbers[] = {
      {u"cs-CZ", 1029}, {u"de-DE", 1031}, {u"es-ES", 3082}, {u"fr-FR", 1036}, {u"hu-HU", 1038},
      {u"it-IT", 1040}, {u"ja-JP", 1041}, {u"ko-KR", 1042}, {u"pl-PL", 1045}, {u"pt-BR", 1046},
      {u"ru-RU", 1049}, {u"zh-CN", 2052}, {u"zh-TW", 1028}};
  // Case does not matter, so "de-de" gives 1031 too. Other languages fall back to the number for
  // English.
  for (const auto& [locale, number] : kNumbers)
    if (language.compareNoCase(locale) == 0) return number;
  return 1033;  // en-US
}

// Words between white space; one in double quotes may hold blanks.
Arguments readOptionFile(const IString& path) {
  Arguments options;
  std::ifstream file(krOS::systemPath(path).asChar());
  // The escape character is set to a null instead of the usual backslash, so that backslashes in a
  // word are kept. A file that cannot be opened ends the loop at once and gives no options.
  for (std::string word; file >> std::quoted(word, '"', '\0');)
    options.append(IString(word.c_str(), krString::kMultibyte));
  return options;
}

Arguments buildOptions(const DZQSession& session, bool attachLogs) {
  const ApplicationSettings& settings = ApplicationSettings::instance();
  VPQSettings& paths = VPQSettings::instance();
  // The options from the file come first, and those added below follow them.
  Arguments options = readOptionFile(paths.getDZQOptionFilePath());
  const auto add = [&](const char16_t* option, const IString& value) {
    options.append(option);
    options.append(value);
  };
  add(u"/APPXML", productInformation(session));
  add(u"/VPQTOKEN", paths.getVPQConfigFilePath());
  add(u"/APPICON", settings.getApplicationPath());
  add(u"/APPICONID", u"101");
  add(u"/APPLOCALEID", formatted(u"%d", localeNumber(settings.getLanguage())));
  add(u"/DMP", paths.getMiniDumpFullPath());
  if (attachLogs && settings.getIsLogFileSet()) {
    // The loop takes the kinds of log as consecutive numbers, both ends included, and passes on
    // only logs that exist.
    for (int kind = settings.kErrorLog; kind <= settings.kScriptOutputLog; ++kind)
      if (const IString log = settings.getLogFile(kind); krOS::doesFileExist(log))
        add(u"/EXTRA", log);
  }
  add(u"/SAMPLEDESCALTPATH", Filename::join(paths.getDZQResDirPath(), u"exampleDesc.htm"));
  add(u"/CALUPTIME", formatted(u"%llu", session.calendarUptime()));
  add(u"/COUNT", formatted(u"%u", session.crashCount()));
  options.append(u"/OPENGL");
  add(u"/CADSETTINGSPATH", paths.getRegAppRoot() + u"\\DZQ\\Settings");
  return options;
}

void startSender(const Arguments& options) {
  const IString folder = ApplicationSettings::instance().getApplicationDirectory();
  if (folder.isEmpty()) return;  // a bare name would be looked for along PATH
  Arguments arguments{Filename::join(folder, u"crashsender")};
  arguments.append(options);
  krOS::ProcessManager& processes = krOS::ProcessManager::getInstance();
  // Sharing is a setting of the one process manager, so it is turned off for this start and then
  // put back as it was.
  const bool wasSharing = processes.isSharingStreams();
  processes.setSharingStreams(false);
  processes.startAsync(arguments, folder);
  processes.setSharingStreams(wasSharing);
}

}  // namespace

void DZQUtil::SetAndSuppressUnhandledExceptionFilter() {
  // The lambda captures nothing, as it has to become a plain function pointer. It runs on the
  // waiting thread and not in the signal handler, so it may allocate and lock.
  reportCrashesTo([](const CrashInfo& crash) { doCustomerErrorReporting(&crash, true); });
}

void DZQUtil::doCustomerErrorReporting(const CrashInfo* crash, bool attachLogs) try {
  DZQSession session;
  session.updateTimes();
  session.incrementCrashCount();
  // Saved before the steps that take longer or may fail, since the process ends after a limited
  // wait whether or not the report is finished.
  session.save();
  krQTPClient::instance().onCrash(session);

  const ApplicationSettings& settings = ApplicationSettings::instance();
  // Either check ends only the reporting; the crash has been counted by now.
  if (settings.isDZQDisabled()) return;
  if (!krOS::doesFileExist(settings.getErrorReportingDirectory())) return;
  writeMiniDump(crash);
  startSender(buildOptions(session, attachLogs));
} catch (...) {
  // There is nobody left to tell.
}

}  // namespace krSupport
