#pragma once

#include <memory>

#include "krString/IString.h"
#include "modelbase/entity/logical.h"

namespace krModelDefn {

class entity;

// A listing of entities with numbered lines, for debugging. An entity is listed where it is first
// met; later it is one line that points back there, also after the file was opened anew.
class dump_file {
 public:
  dump_file();
  ~dump_file();
  dump_file(const dump_file&) = delete;
  dump_file& operator=(const dump_file&) = delete;

  bool open(const krString::IString& path);  // ">" is standard output
  void close();
  bool ok() const;

  void header() const;

  // Formats are those of krString::formatTo. A line may be written in several calls.
  template <class... Arguments>
  void printf(const char* format, const Arguments&... arguments) const {
    krString::CString text;
    text.format(format, arguments...);
    print(text, format);
  }
  const char* spaces(int level) const;  // valid as long as this object

  // The entity's own dump; nothing for null.
  void dumpPart(const entity* part, int level, const char* name = nullptr);

  // The line on which the entity was listed. -1 the first time, and then it is the line at hand.
  int writtenEntity(const entity* listed) const;

  static const char* dump_bool(bool value) { return value ? "true" : "false"; }
  static const char* dump_logical(logical value) {
    return value.isUnknown() ? "unknown" : dump_bool(value.isTrue());
  }

  bool shouldOutputTessellation() const { return m_outputTessellation; }
  void setOutputTessellation(bool output) { m_outputTessellation = output; }

 private:
  struct state;

  void print(const krString::CString& text, const char* format) const;

  bool m_outputTessellation = false;
  const std::unique_ptr<state> m_state;
};

}  // namespace krModelDefn
