#pragma once

#include <string>
#include <vector>

#include "krString/IString.h"

namespace krSupport {

// A text of "[section]" lines, each followed by "key=value" lines. Names match in any case. Lines
// that aren't set stay as they are.
class IniFile {
 public:
  explicit IniFile(const krString::IString& path);  // empty if the file can't be read

  std::string get(const std::string& section, const std::string& key) const;  // or empty
  void set(const std::string& section, const std::string& key, const std::string& value);
  bool save() const;  // replaces the file as a whole, or not at all

 private:
  struct Place {
    bool hasSection = false, hasKey = false;
    std::size_t line = 0;  // of the key, or where it belongs
  };

  Place find(const std::string& section, const std::string& key) const;

  krString::IString m_path;
  std::vector<std::string> m_lines;
};

}  // namespace krSupport
