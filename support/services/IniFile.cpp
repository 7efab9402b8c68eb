/*
 * Loads a text file into lines, looks up and changes values in memory, and writes all lines back
 * on `save`. Both `get` and `set` rely on `find`, which returns either the line of the key or the
 * place for a new one. Nothing reaches the disk before `save`.
 */
#include "support/services/IniFile.h"

#include <fstream>

#include "krOS/ProtectedWrite.h"

namespace krSupport {

using krString::CString;

namespace {

// Dropping "\r" too lets files with Windows line ends match. Text of blanks only gives an empty
// string.
std::string trimmed(const std::string& text) {
  constexpr const char* kBlanks = " \t\r";
  const std::size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

bool isSameName(const std::string& a, const std::string& b) {
  return CString(trimmed(a).c_str()).compareNoCase(trimmed(b).c_str()) == 0;
}

}  // namespace

IniFile::IniFile(const krString::IString& path) : m_path(path) {
  std::ifstream file(krOS::systemPath(path).asChar());
  for (std::string line; std::getline(file, line);) m_lines.push_back(line);
}

IniFile::Place IniFile::find(const std::string& section, const std::string& key) const {
  Place place;
  for (std::size_t i = 0; i < m_lines.size(); ++i) {
    const std::string line = trimmed(m_lines[i]);
    if (line.starts_with('[')) {
      if (place.hasSection) break;
      place.hasSection = isSameName(line, '[' + section + ']');
    } else if (const std::size_t sign = line.find('='); sign != std::string::npos) {
      if (place.hasSection && isSameName(line.substr(0, sign), key)) return {true, true, i};
    }
    if (!line.empty()) place.line = i + 1;
  }
  return place;
}

std::string IniFile::get(const std::string& section, const std::string& key) const {
  const Place place = find(section, key);
  if (!place.hasKey) return {};
  const std::string& line = m_lines[place.line];
  // Only the first "=" separates, so "a=b=c" yields "b=c" for a.
  return trimmed(line.substr(line.find('=') + 1));
}

// A replaced line takes the key as spelled by the caller. A missing section is added at the end of
// the file together with its key.
void IniFile::set(const std::string& section, const std::string& key, const std::string& value) {
  const Place place = find(section, key);
  const std::string line = key + '=' + value;
  if (place.hasKey)
    m_lines[place.line] = line;
  else if (place.hasSection)
    m_lines.insert(m_lines.begin() + place.line, line);
  else
    m_lines.insert(m_lines.end(), {'[' + section + ']', line});
}

bool IniFile::save() const {
  std::string text;
  for (const std::string& line : m_lines) text += line + '\n';
  return krOS::ProtectedWrite(m_path).write(text.data(), text.size());
}

}  // namespace krSupport
