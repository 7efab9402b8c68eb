#include "krOS/GetOpt.h"

#include <algorithm>

namespace krOS {

using krString::IString;

void GetOpt::addOption(const IString& name, int arguments, const IString& usage, bool deprecated) {
  m_options.append({name, arguments, usage, deprecated});
}

void GetOpt::getSortedOptions(kr::vector<int>& indices) const {
  indices.clear();
  for (int i = 0; i < m_options.size(); ++i) indices.append(i);
  std::stable_sort(indices.begin(), indices.end(),
                   [this](int a, int b) { return m_options[a].name < m_options[b].name; });
}

IString GetOpt::getOptionUsage(const Option& option, bool line) {
  IString text = option.usage;
  if (line) text.format("  -%-20S %S\n", option.name, option.usage);
  return text;
}

krUtil::Error GetOpt::parse(const kr::vector<IString>& arguments) {
  m_results.clear();
  m_current = 0;
  for (int i = 0; i < arguments.size();) {
    const IString& word = arguments[i++];
    const auto option =
        std::find_if(m_options.begin(), m_options.end(), [&](const Option& candidate) {
          return word[0] == u'-' && word.substr(1) == candidate.name;
        });
    if (option == m_options.end()) return krUtil::Error(1, "unknown option: %S", word);
    if (option->arguments > arguments.size() - i)
      return krUtil::Error(1, "arguments are missing: %S", word);
    Result result{static_cast<int>(option - m_options.begin()), {}};
    for (int k = 0; k < option->arguments; ++k) result.arguments.append(arguments[i++]);
    m_results.append(std::move(result));
  }
  return krUtil::Error();
}

const IString& GetOpt::getResultArg(const Result* result, int i) {
  static const IString& none = *new IString;
  return result && i >= 0 && i < result->arguments.size() ? result->arguments[i] : none;
}

}  // namespace krOS
