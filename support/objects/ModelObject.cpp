/*
 * Lets objects share one stored text for each model id, and keeps lists of distinct ids that are
 * searched from the front. Setting an id looks its text up under a lock; reading it only follows a
 * pointer.
 */
#include "support/objects/ModelObject.h"

#include <algorithm>
#include <mutex>

#include "kr/unordered_map.h"

namespace krSupport {

using krString::IString;

namespace {

// A process sees few models, so their ids stay for ever.
const IString& sharedText(const IString& text) {
  // Neither is ever destroyed, so objects that outlive static ones keep valid ids.
  static std::mutex& mutex = *new std::mutex;
  static auto& texts = *new kr::unordered_set<IString>;
  const std::lock_guard lock(mutex);
  return *texts.insert(text).first;
}

}  // namespace

void ModelObject::setModelId(const Id& id) {
  // An unchanged id skips the lock, and an empty one is stored as null.
  if (id.getFullId() != getModelId()) m_modelId = id.isEmpty() ? nullptr : &sharedText(id);
}

bool ModelObjectList::addModelId(const Id& id) {
  if (hasModelId(id)) return false;
  m_modelIds.append(id);
  return true;
}

bool ModelObjectList::removeModelId(const Id& id) {
  const auto place = std::find(m_modelIds.begin(), m_modelIds.end(), id);
  if (place == m_modelIds.end()) return false;
  m_modelIds.erase(place);
  return true;
}

bool ModelObjectList::hasModelId(const Id& id) const {
  return std::find(m_modelIds.begin(), m_modelIds.end(), id) != m_modelIds.end();
}

Id ModelObjectList::getModelId(int index) const {
  return index >= 0 && index < m_modelIds.size() ? m_modelIds[index] : Id();
}

}  // namespace krSupport
