#pragma once

#include <vector>

#include "qvr/WorldWalk.h"

namespace krQVR {

// Several worlds as one, in the order in which they were added. It holds no nodes of its own, and
// doesn't count its members: their owner keeps them alive while they are in it.
class MultiWorld : public AWorld {
 public:
  virtual void Add(IWorld* world) { m_worlds.push_back(world); }  // a second time as well
  virtual void Remove(IWorld* world);                             // its first occurrence
  virtual void RemoveAll() { m_worlds.clear(); }
  int WorldCount() const { return int(m_worlds.size()); }
  IWorld* GetAt(int index) const { return m_worlds[index]; }

  int Count() override;
  IWorldIterator* GetIterator(ESceneFilter filter = kStoredOrder) override;
  SBox3 WorldBox(double time) override;
  void Clear() override;  // empties the members

  // None of these changes anything.
  bool Add(ISpatialNode*) override { return false; }
  bool Remove(ISpatialNode*) override { return false; }
  bool AddNode(ARenderNode*) override { return true; }
  bool RemoveNode(ARenderNode*) override { return true; }

 private:
  std::vector<IWorld*> m_worlds;
};

// The members are asked with the same filter: merged nodes are only met in drawing order.
class MultiWorldIterator : public IWorldIterator {
 public:
  explicit MultiWorldIterator(MultiWorld& world, ESceneFilter filter = kStoredOrder)
      : m_world(&world), m_filter(filter) {}

  void MoveFirst(vec3<float> position) override;
  ISpatialNode* MoveNext() override;
  void Delete() override { delete this; }

 private:
  MultiWorld* m_world;
  ESceneFilter m_filter;
  int m_nextWorld = 0;
  IteratorPtr m_nodes;  // of the world before that
  vec3<float> m_position;
};

}  // namespace krQVR
