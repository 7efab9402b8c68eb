#include "krRegistry/Hive.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdlib>
#include <string_view>

#include "krOS/Environment.h"
#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"
#include "krOS/lockFile.h"

namespace krRegistryStore {

using krOS::Descriptor;
using krOS::Filename;
using krString::CString;
using krString::IString;

namespace {

// A hive is a text file. Its lines are made of fields with tabs between them:
//   kr registry 1
//   K <path>, then for this key C <class> if it has one, and V <type> <name> <data>
//   E
constexpr std::string_view kFirstLine = "kr registry 1";
constexpr int kMostBytes = 1 << 30;  // of a file
constexpr char kEscaped[] = "\t\n\r\\";
constexpr char kLetters[] = "tnr\\";

// For the lock. Many writers on a slow disk need less: then the one that has it was stopped.
constexpr std::chrono::seconds kLongestWait(5);

CString escaped(std::string_view text) {
  CString result;
  for (const char c : text) {
    const char* const special = c ? std::strchr(kEscaped, c) : nullptr;
    if (special) result += '\\';
    result += special ? kLetters[special - kEscaped] : c;
  }
  return result;
}

bool unescape(std::string_view text, IString& out) {
  CString result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '\\') {
      const char* const letter =
          ++i < text.size() && text[i] ? std::strchr(kLetters, text[i]) : nullptr;
      if (!letter) return false;
      c = kEscaped[letter - kLetters];
    }
    result += c;
  }
  bool valid;
  out.assign(result, krString::kUTF8, &valid);
  return valid;
}

CString hexadecimal(const krRegistryValue& value) {
  CString text;
  for (unsigned long i = 0; i < value.getDataSize(); ++i) {
    constexpr char kDigits[] = "0123456789abcdef";
    text += kDigits[value.getDataPtr()[i] >> 4];
    text += kDigits[value.getDataPtr()[i] & 15];
  }
  return text;
}

template <class T>
bool parseNumber(std::string_view text, T& number, int base = 10) {
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number, base);
  return error == std::errc() && stop == end;
}

bool parseData(std::string_view text, krRegistryValue& value) {
  if (value.isText()) {
    IString data;
    if (!unescape(text, data)) return false;
    value.setData(data);
    return true;
  }
  if (value.isNumber()) {
    unsigned int number;
    if (!parseNumber(text, number)) return false;
    value.setData(number);
    return true;
  }
  kr::vector<unsigned char> bytes(static_cast<int>(text.size() / 2));
  for (int i = 0; i < bytes.size(); ++i)
    if (!parseNumber(text.substr(2 * i, 2), bytes[i], 16)) return false;
  value.setData(bytes.data(), bytes.size());
  return text.size() % 2 == 0;
}

std::string_view nextPart(std::string_view& text, char separator) {
  const std::size_t end = std::min(text.find(separator), text.size());
  const std::string_view part = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return part;
}

char16_t lower(char16_t c) { return c >= u'A' && c <= u'Z' ? c + 32 : c; }

// For a user without a home: it goes with the process.
const IString& temporaryFolder() {
  static const IString& folder =
      *new IString(krOS::createTmpFilename(u"settings", u"kr").getPath());
  [[maybe_unused]] static const int atEnd =
      std::atexit([] { krOS::File(temporaryFolder()).deleteSelf(0); });
  return folder;
}

// "$XDG_CONFIG_HOME/qdBase/registry".
IString folder() {
  IString base;
  if (!krOS::GetEnv(u"XDG_CONFIG_HOME", base) || !Filename(base).isAbsolute()) {
    if (!krOS::GetEnv(u"HOME", base) || !Filename(base).isAbsolute())
      if (const passwd* const user = getpwuid(getuid()))
        base.assign(user->pw_dir, krString::kMultibyte);
    base = Filename(base).isAbsolute() ? Filename::join(base, u".config") : temporaryFolder();
  }
  return Filename::join(base, u"qdBase", u"registry");
}

// Whether the file gives this very text back: not with a NUL or half a surrogate pair in it.
bool isStorable(const IString& text) {
  bool whole;
  text.asUTF8(&whole);
  return whole && text.find(u'\0') == IString::npos;
}

bool hasStorableNames(const IString& path, const Key& key) {
  return isStorable(path) && isStorable(key.className) &&
         std::all_of(key.values.begin(), key.values.end(),
                     [](const auto& named) { return isStorable(named.first); });
}

}  // namespace

bool NameLess::operator()(const IString& a, const IString& b) const {
  const krString::View<char16_t> x = a, y = b;
  return std::lexicographical_compare(x.begin(), x.end(), y.begin(), y.end(),
                                      [](char16_t c, char16_t d) { return lower(c) < lower(d); });
}

Hive::Hive(const IString& name) : m_file(Filename::join(folder(), name)) {}

Descriptor Hive::lock() const {
  const Filename registry = Filename(m_file).dirname(), product = registry.dirname();
  for (const Filename& step : {product.dirname(), product, registry})
    mkdir(krOS::systemPath(step.getPath()).asChar(), 0700);
  Descriptor file(m_file + u".lock", O_RDWR | O_CREAT);
  if (file && !krOS::lockFile(file, kLongestWait)) file.close();
  return file;
}

Result Hive::load() {
  m_keys.clear();
  create(IString());
  const Descriptor file(m_file, O_RDONLY);
  struct stat info;
  if (!file) return errno == ENOENT ? kDone : kRefused;
  if (fstat(file.get(), &info) != 0 || info.st_size > kMostBytes) return kDamaged;
  kr::vector<char> bytes(static_cast<int>(info.st_size));
  if (file.read(bytes.data(), bytes.size()) != bytes.size()) return kDamaged;

  std::string_view text(bytes.data(), bytes.size());
  if (text.empty() || text.back() != '\n' || nextPart(text, '\n') != kFirstLine) return kDamaged;
  Key* key = nullptr;
  while (!text.empty()) {
    std::string_view line = nextPart(text, '\n');
    const std::string_view kind = nextPart(line, '\t');
    if (kind == "E") return line.empty() && text.empty() ? kDone : kDamaged;
    IString name;
    int type;
    if (kind == "K") {
      if (!unescape(line, name) || !(key = create(name))) return kDamaged;
    } else if (kind == "C") {
      if (!key || !unescape(line, key->className)) return kDamaged;
    } else if (kind == "V") {
      if (!key || !parseNumber(nextPart(line, '\t'), type) || type < krRegistryValue::kBinary ||
          type > krRegistryValue::kString || !unescape(nextPart(line, '\t'), name))
        return kDamaged;
      krRegistryValue value(name, static_cast<krRegistryValue::ValueType>(type));
      if (!parseData(line, value)) return kDamaged;
      key->values[name] = value;
    } else {
      return kDamaged;
    }
  }
  return kDamaged;  // the end is missing
}

Result Hive::store() const {
  CString text(kFirstLine);
  text += '\n';
  for (const auto& entry : m_keys) {
    if (!hasStorableNames(entry.first, entry.second)) return kRefused;
    text += "K\t" + escaped(entry.first.asUTF8()) + '\n';
    if (!entry.second.className.isEmpty())
      text += "C\t" + escaped(entry.second.className.asUTF8()) + '\n';
    for (const auto& named : entry.second.values) {
      const krRegistryValue& value = named.second;
      CString line, data;
      if (value.isText()) {
        IString content;
        value.getData(content);
        data = escaped(content.asUTF8());
      } else if (value.isNumber()) {
        unsigned int number;
        value.getData(number);
        data.format("%u", number);
      } else {
        data = hexadecimal(value);
      }
      line.format("V\t%d\t%s\t%s\n", value.getType(), escaped(named.first.asUTF8()), data);
      text += line;
    }
  }
  text += "E\n";
  if (text.length() > kMostBytes) return kRefused;  // nobody could read it again

  return krOS::ProtectedWrite(m_file).write(text.asChar(), text.length(), 0600) ? kDone : kRefused;
}

Key* Hive::find(const IString& path) {
  const auto place = m_keys.find(path);
  return place == m_keys.end() ? nullptr : &place.value();
}

// Each step costs the path that leads to it, so a file with one long path would take minutes.
Key* Hive::create(const IString& path) {
  constexpr int kMostSteps = 512;
  const krString::View<char16_t> text = path;
  if (std::count(text.begin(), text.end(), u'\\') >= kMostSteps) return nullptr;
  Key* const key = &m_keys[path];
  unsigned end = path.rfind(u'\\');
  for (IString above; end != IString::npos; end = above.rfind(u'\\')) {
    above = path.substr(0, end);
    if (find(above)) break;  // and so those above it
    m_keys[above];
  }
  return key;
}

Result Hive::erase(const IString& path) {
  if (!find(path)) return kNotFound;
  if (path.isEmpty() || !subkeys(path).isEmpty()) return kRefused;
  m_keys.eraseMatching(path);
  return kDone;
}

kr::vector<IString> Hive::subkeys(const IString& path) const {
  kr::vector<IString> names;
  const IString prefix = path.isEmpty() ? path : path + u'\\';
  const NameLess less;
  for (auto at = m_keys.lowerBound(prefix); at != m_keys.end(); ++at) {
    const IString& key = at->first;
    if (less(prefix, key.substr(0, prefix.length()))) break;  // what follows lies elsewhere
    const IString name = key.substr(prefix.length());
    if (!name.isEmpty() && name.find(u'\\') == IString::npos) names.append(name);
  }
  return names;
}

}  // namespace krRegistryStore
