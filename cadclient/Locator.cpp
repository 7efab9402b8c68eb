#include "cadclient/Locator.h"

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <string>

#include "krOS/Environment.h"
#include "krOS/File.h"
#include "krRegistry/Registry.h"
#include "krUtil/Error.h"

using krString::CString;
using krString::IString;

namespace tovraAPI {

const CString current = "7.0";

namespace {

std::optional<krRegistry> openKey(const IString& path) {
  try {
    return krRegistry(u"HKEY_LOCAL_MACHINE\\SOFTWARE\\" + path, true);
  } catch (const krUtil::Error&) {
    return std::nullopt;
  }
}

std::optional<krRegistry> openVersionKey(const CString& version) {
  return openKey(u"Tremvale\\Common\\Transfera\\" + IString(version, krString::kMultibyte));
}

// What the setup writes fits into 260 bytes. It may lack its terminator.
std::optional<IString> readText(const krRegistry& key, const char16_t* name) {
  krRegistryValue value;
  try {
    key.getValue(name, value);
  } catch (const krUtil::Error&) {
    return std::nullopt;
  }
  if (value.getDataSize() > 260) return std::nullopt;
  const std::string text(reinterpret_cast<const char*>(value.getDataPtr()), value.getDataSize());
  return IString(text.c_str(), krString::kMultibyte);
}

const char16_t* editionYear(const CString& version) {
  static constexpr struct {
    const char* version;
    const char16_t* year;
  } kEditions[] = {{"3.0", u"2009"}, {"3.1", u"2009"}, {"4.0", u"2010"},
                   {"5.0", u"2011"}, {"6.0", u"2012"}, {"7.0", u"2013"}};
  const auto found = std::ranges::find_if(
      kEditions, [&](const auto& edition) { return version == edition.version; });
  return found == std::end(kEditions) ? nullptr : found->year;
}

krOS::Filename registeredLocation(const CString& version) {
  auto key = openVersionKey(version);
  if (!key) key = openKey(u"Vindo\\Common\\Transfera\\2.0");
  const auto folder = key ? readText(*key, u"Location") : std::nullopt;
  return folder ? krOS::Filename(*folder, u"bin\\Tovra\\tovra.exe") : krOS::Filename();
}

IString registeredText(const CString& version, std::initializer_list<const char16_t*> names) {
  if (const auto key = openVersionKey(version))
    for (const char16_t* name : names)
      if (const auto text = readText(*key, name)) return *text;
  return {};
}

}  // namespace

// What lies in the common files wins over the registry. A variable that is not set would lead to
// the root of the disk, where anybody may have put a program.
krOS::Filename getTovraLocation(const CString& version) {
  static constexpr struct {
    const char16_t* variable;
    const char16_t* edition;
  } kFolders[] = {{u"COMMONPROGRAMFILES", u" (64-bit)"},
                  {u"COMMONPROGRAMFILES(X86)", u""},
                  {u"COMMONPROGRAMFILES", u""}};
  if (const char16_t* year = editionYear(version)) {
    for (const auto& [variable, edition] : kFolders) {
      IString path;
      krOS::GetEnv(variable, path);
      if (path.isEmpty()) continue;
      path += u"\\Tremvale Shared\\Transfera";
      path += year;
      path += edition;
      path += u"\\bin\\Tovra\\tovra.exe";
      krOS::FileStatus status;
      krOS::File::query(path, status);
      if (status.exists()) return path;
    }
  }
  return registeredLocation(version);
}

IString getTovraVersion(const CString& version) {
  return registeredText(version, {u"DisplayVersion", u"Version"});
}

IString getTovraInternalVersion(const CString& version) {
  return registeredText(version, {u"Version"});
}

}  // namespace tovraAPI
