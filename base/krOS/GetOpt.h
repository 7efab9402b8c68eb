#pragma once

#include "kr/vector.h"
#include "krString/IString.h"
#include "krUtil/Error.h"

namespace krOS {

// Options of a command line: each begins with "-" and takes a fixed number of arguments.
class GetOpt {
 public:
  struct Option {
    krString::IString name;  // without the "-"
    int arguments;
    krString::IString usage;
    bool deprecated;
  };
  struct Result {
    int option;
    kr::vector<krString::IString> arguments;
  };

  void addOption(const krString::IString& name, int arguments, const krString::IString& usage,
                 bool deprecated = false);
  int getNumOptions() const { return m_options.size(); }
  void getSortedOptions(kr::vector<int>& indices) const;  // by name
  const Option& getOption(int i) const { return m_options[i]; }
  static bool isOptionDeprecated(const Option& option) { return option.deprecated; }
  // With `line`, a whole line of a listing that names the option too.
  static krString::IString getOptionUsage(const Option& option, bool line);

  // Code 1: an unknown option, or arguments are missing; the options before it are kept.
  krUtil::Error parse(const kr::vector<krString::IString>& arguments);
  // Steps through the options that parse() found, from the first; null behind the last.
  const Result* getCurrentResult() const {
    return m_current < m_results.size() ? &m_results[m_current] : nullptr;
  }
  void nextResult() { m_current += m_current < m_results.size(); }
  static const krString::IString& getResultArg(const Result* result, int i);  // "" when absent

 private:
  kr::vector<Option> m_options;
  kr::vector<Result> m_results;
  int m_current = 0;
};

}  // namespace krOS
