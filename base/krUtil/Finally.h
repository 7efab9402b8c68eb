#pragma once

#include <utility>

namespace krUtil {

// Calls a function at the end of the scope, also when an exception ends it. The function must not
// throw.
template <class Function>
class Finally {
 public:
  explicit Finally(Function function) : m_function(std::move(function)) {}
  Finally(const Finally&) = delete;
  Finally& operator=(const Finally&) = delete;
  ~Finally() { m_function(); }

 private:
  const Function m_function;
};

}  // namespace krUtil
