#pragma once

#include <functional>
#include <utility>

#include "kr/vector.h"
#include "krUtil/Finally.h"

namespace krModelDefn {

// What a model's new file calls the parts and pictures that the model calls otherwise. It has these
// names while it is written, and for good only when all files are in their places. So a saving that
// fails has nothing to take back.
class new_names {
 public:
  using Step = std::function<void()>;

  // `exchange` gives a part or picture its new name for the old one, and the next time that one
  // back; `tell` sends the change.
  void add(Step exchange, Step tell = nullptr) {
    m_names.append({std::move(exchange), std::move(tell)});
  }
  bool isEmpty() const { return m_names.isEmpty(); }

  // For a scope in which the model is written.
  auto inUse() const {
    exchange();
    return krUtil::Finally([this] { exchange(); });
  }
  void adopt() const { exchange(); }
  void tell() const {
    for (const new_name& name : m_names)
      if (name.tell) name.tell();
  }

 private:
  struct new_name {
    Step exchange, tell;
  };

  void exchange() const {
    for (const new_name& name : m_names) name.exchange();
  }

  kr::vector<new_name> m_names;
};

}  // namespace krModelDefn
