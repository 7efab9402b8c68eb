#pragma once

#include <source_location>
#include <sstream>
#include <string>

#include "tdxHub/Hub.h"

namespace Tandema {

// One of the hub's trace levels. While it is disabled nothing is formatted.
class TraceLevel {
 public:
  TraceLevel(const char* category, const char* source)
      : m_source(source), m_level(TdxTrace_registerLevel(category, source)) {}

  bool isEnabled() const { return TdxTrace_isEnabled(m_level); }

  // The first piece of a line, which brings the caller's place along.
  struct Lead {
    Lead(const char* text, std::source_location place = std::source_location::current())
        : text(text), line(int(place.line())) {}
    const char* text;
    int line;
  };

  // Prints the pieces as one line.
  template <class... Pieces>
  void operator()(Lead lead, const Pieces&... pieces) const {
    if (!isEnabled()) return;
    std::ostringstream text;
    text.imbue(std::locale::classic());
    ((text << lead.text) << ... << pieces) << '\n';
    TdxTrace_print(m_source, lead.line, text.str().c_str());
  }

 private:
  friend class TraceScope;

  const char* m_source;
  TdxHandle m_level;
};

class TraceScope {
 public:
  TraceScope(const TraceLevel& level, const char* prefix, TraceLevel::Lead name) {
    if (!level.isEnabled()) return;
    const std::string text = std::string(prefix) + name.text;
    m_scope = TdxTrace_entering(level.m_level, text.c_str(), level.m_source, name.line);
  }
  ~TraceScope() { TdxTrace_exiting(m_scope); }
  TraceScope(const TraceScope&) = delete;
  void operator=(const TraceScope&) = delete;

 private:
  TdxHandle m_scope = 0;
};

// Of OneClickInterAppHandler: its operations, and the whole texts that come and go.
inline const TraceLevel trace("TdxOneClickInterAppHandler", "tdxOneClickInterAppHandler.impl");
inline const TraceLevel traceContent("TdxOneClickInterAppHandlerMessages",
                                     "tdxOneClickInterAppHandler.impl");

struct HandlerScope : TraceScope {
  explicit HandlerScope(TraceLevel::Lead operation)
      : TraceScope(trace, "Tandema::OneClickInterAppHandler::", operation) {}
};

}  // namespace Tandema
