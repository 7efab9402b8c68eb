// Ids, labels and class names of nodes.
#include <cstdio>
#include <map>
#include <mutex>
#include <typeindex>

#include "scene/node/Group.h"
#include "scene/node/Node.h"
#include "scene/node/NodeRegistry.h"
#include "scene/node/keepAlive.h"

namespace krScene {

using krString::IString;
using krSupport::Id;

namespace {

void reportNode(const kr::Thing* thing) {
  const auto* node = dynamic_cast<const Node*>(thing);
  if (!node) return;
  const kr::vector<Group*> parents = node->getParents();
  std::printf("Node ID: %s, LABEL: %s, Parent ID: %s\n", node->getId().asUTF8(),
              node->getLabel().asUTF8(),
              parents.isEmpty() ? "<none>" : parents[0]->getId().asUTF8());
}

[[maybe_unused]] const bool kReporterRegistered =
    (kr::Thing::registerInfoCallback(reportNode), true);

}  // namespace

// Never destroyed, like all exported constants of the library: nodes may outlive static objects.
const Id& Node::theSceneGraphRootId = *new Id(u"TikoSceneGraphRoot");
const Id& Node::theOrthoGraphRootId = *new Id(u"TikoOrthoGraphRoot");
const Id& Node::theBackplateGraphRootId = *new Id(u"TikoBackplateGraphRoot");
const IString& Node::theOriginalCopyId = *new IString(u"00");

void Node::setId(const Id& id) {
  if (id == m_id) return;
  Id newId = id;  // the argument may belong to the node that loses it
  NodeRegistry& registry = NodeRegistry::instance();
  const krThread::Lock lock(registry.ourRefsByIdLock);
  clearUniqueId();
  if (newId.isEmpty()) return;
  m_id = std::move(newId);
  while (Node* holder = registry.add(m_id, this)) holder->clearUniqueId();
}

void Node::clearUniqueId() {
  if (m_id.isEmpty()) return;
  NodeRegistry& registry = NodeRegistry::instance();
  const krThread::Lock lock(registry.ourRefsByIdLock);
  registry.remove(m_id);
  m_id.clear();
}

kr::Reference<Node> Node::getNodeById(const IString& id) {
  if (id.isEmpty()) return nullptr;
  NodeRegistry& registry = NodeRegistry::instance();
  const krThread::Lock lock(registry.ourRefsByIdLock);
  return keepAlive(registry.find(id));
}

int Node::getNodesById(const kr::vector<IString>& ids, kr::vector<kr::Reference<Node>>& nodes) {
  nodes.clear();
  nodes.reserve(ids.size());
  const krThread::Lock lock(NodeRegistry::instance().ourRefsByIdLock);
  for (const IString& id : ids)
    if (auto node = getNodeById(id)) nodes.append(std::move(node));
  return nodes.size();
}

Id Node::generateUniqueId(const IString& base) {
  NodeRegistry& registry = NodeRegistry::instance();
  const krThread::Lock lock(registry.ourRefsByIdLock);
  return registry.firstFree(base);
}

void Node::copyOurRefsByIds(kr::unordered_map<IString, Node*>& nodes) {
  NodeRegistry& registry = NodeRegistry::instance();
  const krThread::Lock lock(registry.ourRefsByIdLock);
  registry.copyTo(nodes);
}

void Node::setLabel(const IString& label) {
  if (label == getLabel()) return;
  m_label = label;
  setProperty(kOriginalLabel, false);
}

IString Node::getLabel() const {
  if (!m_label.isEmpty()) return m_label.get();
  if (m_original && !m_original->hasDefaultLabel()) return m_original->getLabel();
  return getLabelFromId(m_id);
}

// Bases look like "car.tpf:wheel", or "car.tpf:fileroot" for the top node of a file.
IString Node::getShortBaseId(const Id& id) {
  const IString base = id.getBaseId();
  const unsigned fileRoot = base.find(u":fileroot");
  if (fileRoot != IString::npos) return base.substr(0, fileRoot);
  const unsigned dot = base.find(u'.');
  const unsigned colon = dot == IString::npos ? IString::npos : base.find(u':', dot);
  return colon == IString::npos ? base : base.substr(colon + 1);
}

const char* Node::getNodeType() const {
  static std::mutex mutex;
  static auto& names = *new std::map<std::type_index, krString::CString>;
  const std::lock_guard lock(mutex);
  krString::CString& name = names[typeid(*this)];
  if (name.isEmpty()) {
    getTypeName(name);
    const unsigned colon = name.rfind(':');
    if (colon != name.npos) name.erase(0, colon + 1);
  }
  return name.asChar();
}

}  // namespace krScene
