#pragma once

#include <cstdint>

#include "kr/unordered_map.h"
#include "krThread/Mutex.h"
#include "support/objects/Id.h"

namespace krScene {

class Node;

// Which node has which id; Node's static functions are the way to it. Holds no references.
// Callers lock ourRefsByIdLock.
class NodeRegistry {
 public:
  static NodeRegistry& instance();  // never destroyed: nodes may outlive static objects

  Node* find(const krString::IString& id) const;
  void add(const krString::IString& id, Node* node) { ourRefsById[id] = node; }
  void remove(const krString::IString& id);
  const kr::unordered_map<krString::IString, Node*>& all() const { return ourRefsById; }

  // The id itself if it is free, else the first free one with a higher copy number.
  krSupport::Id firstFree(krSupport::Id id);

  krThread::Mutex ourRefsByIdLock;

 private:
  // Copy numbers from `first` up to `end` that are known to be taken, so that the n-th copy of a
  // node doesn't try n numbers.
  struct Run {
    std::int64_t first = 0, end = 0;
  };

  kr::unordered_map<krString::IString, Node*> ourRefsById;
  kr::unordered_map<krString::IString, Run> m_takenRuns;  // by id without its copy number
};

}  // namespace krScene
