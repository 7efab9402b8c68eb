#include "qvr/raytracing/MultiWorld.h"

#include <algorithm>

namespace krQVR {

void MultiWorld::Remove(IWorld* world) {
  if (const auto found = std::ranges::find(m_worlds, world); found != m_worlds.end())
    m_worlds.erase(found);
}

int MultiWorld::Count() {
  int count = 0;
  for (IWorld* world : m_worlds) count += world->Count();
  return count;
}

IWorldIterator* MultiWorld::GetIterator(ESceneFilter filter) {
  return new MultiWorldIterator(*this, filter);
}

SBox3 MultiWorld::WorldBox(double time) {
  SBox3 box;
  for (IWorld* world : m_worlds) box.IncludeBox(world->WorldBox(time));
  return box;
}

void MultiWorld::Clear() {
  for (IWorld* world : m_worlds) world->Clear();
}

void MultiWorldIterator::MoveFirst(vec3<float> position) {
  m_position = position;
  m_nextWorld = 0;
  m_nodes.reset();
}

ISpatialNode* MultiWorldIterator::MoveNext() {
  for (;;) {
    if (ISpatialNode* const node = m_nodes ? m_nodes->MoveNext() : nullptr) return node;
    m_nodes.reset();
    if (m_nextWorld >= m_world->WorldCount()) return nullptr;
    m_nodes.reset(m_world->GetAt(m_nextWorld++)->GetIterator(m_filter));
    if (m_nodes) m_nodes->MoveFirst(m_position);
  }
}

}  // namespace krQVR
