// BrixtelObjectManager of QVR/Brixtel.h, which carries a world's nodes over to the ray tracer.
#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "QVR/SchemeLights.h"
#include "zbq/mesh.h"

namespace QVR::Brixtel {
namespace {

using Devices::AVertexFormat;
using Devices::SimpleMesh;
using Graphics::ARenderNode;
using Objects::AutoPtr;

// Never destroyed, since static objects may hold managers.
std::vector<BrixtelObjectManager*>& sManagers = *new std::vector<BrixtelObjectManager*>;

// Wraps the values so that they can hang on a node. They are const because SetNodeAttributes
// replaces the whole object instead of changing it.
class AttachedNodeAttributes : public Objects::ARefCounted {
 public:
  explicit AttachedNodeAttributes(const NodeAttributes& values) : values(values) {}
  const NodeAttributes values;
};

Objects::UString* attributesName() {
  static Objects::UString* const name = Objects::Intern(u"QVR.Brixtel.NodeAttributes");
  return name;
}

zbq::Mat4f toMat4f(const mat4<float>& matrix) {
  zbq::Mat4f result;
  // Both matrices must hold 16 floats in the same order, as the bytes are copied unchanged.
  std::memcpy(result.m, matrix.m, sizeof result.m);
  return result;
}

// What a traced mesh reads from. The buffers stay, whatever the mesh gets instead.
struct Buffers {
  AutoPtr<Devices::AVertexBuffer> vertices;
  AutoPtr<Devices::AIndexBuffer> indices;
  std::vector<std::uint32_t> ownIndices;  // of a mesh without any
};

// The source points straight into the buffers of the mesh, and nothing is copied here except
// made-up indices. The mesh must have a vertex buffer, which tracedOnce checks first.
std::shared_ptr<const zbq::Mesh> traced(const SimpleMesh& mesh) {
  const auto buffers = std::make_shared<Buffers>();
  buffers->vertices = mesh.VertexBuffer();
  buffers->indices = mesh.IndexBuffer();
  const Devices::AVertexBuffer& vertices = *mesh.VertexBuffer();
  const AVertexFormat& format = *vertices.Format();
  const auto field = [&](Devices::EVertexFieldUsage usage, int set, int floats) {
    const int i = format.Find(AVertexFormat::Key(usage, set));
    // The type of a field is its number of floats less one, so three floats are type 2. A field
    // that is missing or has another size gives empty data, and the mesh is made without it.
    if (i < 0 || format.FieldType(i) != floats - 1) return zbq::VertexData();
    // Offsets count floats, so offset 3 is 12 bytes into the vertex.
    return zbq::VertexData{vertices.Data() + format.At(i).offset * sizeof(float),
                           static_cast<std::size_t>(vertices.Stride())};
  };
  zbq::MeshSource source;
  source.vertexCount = vertices.VertexCount();
  source.positions = field(Devices::kUsagePosition, 0, 3);
  source.normals = field(Devices::kUsageNormal, 0, 3);
  source.uv = field(Devices::kUsageCoordinates, 0, 2);
  source.uv1 = field(Devices::kUsageCoordinates, 1, 2);
  source.colors = field(Devices::kUsageColor, 0, 4);
  if (const Devices::AIndexBuffer* indices = mesh.IndexBuffer()) {
    source.indices = indices->Data();
    source.indexSize = indices->IndexSize();
    source.indexCount = indices->IndexCount();
  } else {
    // Without indices each three vertices in a row make a triangle, which the numbers 0, 1, 2 and
    // so on express. The index size keeps its default here, which has to suit 32-bit numbers.
    for (std::uint32_t i = 0; i < source.vertexCount; ++i) buffers->ownIndices.push_back(i);
    // Taken only after the list is full, since growing may move its memory.
    source.indices = buffers->ownIndices.data();
    source.indexCount = source.vertexCount;
  }
  // Ties the buffers to the traced mesh, without which the pointers above could outlive the memory
  // they point into.
  source.owner = buffers;
  return zbq::Mesh::create(std::move(source));
}

// The same traced mesh for all who use a mesh, until its buffers are written to.
std::shared_ptr<const zbq::Mesh> tracedOnce(Devices::IRenderGeom* geometry) {
  struct Entry {
    // Weak, so that this table doesn't keep a mesh alive that no entity uses any more.
    std::weak_ptr<const zbq::Mesh> traced;
    // Only compared, never followed. As long as the traced mesh lives it holds its buffers, so no
    // other buffer can turn up at these addresses and be taken for them.
    const void *vertices, *indices;
    unsigned vertexVersion, indexVersion;
  };
  static std::unordered_map<const SimpleMesh*, Entry> meshes;

  const auto* mesh = dynamic_cast<const SimpleMesh*>(geometry);
  // Anything but a triangle list with vertices gives null, and the entity then has no mesh.
  if (!mesh || mesh->PrimitiveType() != Objects::kTriangleList || !mesh->VertexBuffer())
    return nullptr;
  const Devices::AVertexBuffer* vertices = mesh->VertexBuffer();
  const Devices::AIndexBuffer* indices = mesh->IndexBuffer();
  const unsigned indexVersion = indices ? indices->Version() : 0;
  if (const auto found = meshes.find(mesh); found != meshes.end()) {
    const Entry& e = found->second;
    // The versions catch a write to the same buffers, and the pointers catch a change to other
    // ones.
    if (auto known = e.traced.lock(); known && e.vertices == vertices && e.indices == indices &&
                                      e.vertexVersion == vertices->Version() &&
                                      e.indexVersion == indexVersion)
      return known;
  }
  static std::size_t enough = 64;
  if (meshes.size() > enough) {
    std::erase_if(meshes, [](const auto& entry) { return entry.second.traced.expired(); });
    // Dead entries are cleared only when the table outgrows this limit, which then moves with its
    // size: if 20 of 65 entries survive, the next clearing comes after 104. This keeps the cost of
    // each new mesh low.
    enough = 2 * meshes.size() + 64;
  }
  const auto made = traced(*mesh);
  meshes[mesh] = {made, vertices, indices, vertices->Version(), indexVersion};
  return made;
}

// The materials of an effect that have a shader, the top layer's first.
template <class Use>
void forEachMaterial(Devices::EffectInstance* effect, const Use& use) {
  const auto* palette = Objects::Singleton<BrixtelPalette>::Instance();
  // A material registered for the effect itself wins over its layers, and even one without a
  // shader yet keeps them from being visited. A null effect has neither, so nothing is visited.
  if (const auto* material = palette->MaterialInterface(effect)) {
    if (material->hasValidHandle()) use(*material);
  } else if (const auto* layered = dynamic_cast<Devices::LayeredEffectInstance*>(effect)) {
    for (int i = layered->LayerCount(); i-- > 0;) forEachMaterial(layered->Layer(i), use);
  }
}

unsigned visibility(const NodeAttributes& attributes) {
  // The camera bit is always set; a node is kept from the camera by its hidden flag, which Collect
  // looks at.
  return zbq::Entity::kToCamera |
         (attributes.TransmissionVisibility() ? zbq::Entity::kToShadow : 0) |
         (attributes.OcclusionVisibility() ? zbq::Entity::kToOcclusion : 0) |
         (attributes.ReflectionVisibility() ? zbq::Entity::kToReflection : 0) |
         (attributes.GlobalIlluminationVisibility() ? zbq::Entity::kToIndirect : 0);
}

// Visits the nodes that an iterator gives, and those in cells, and gives it back.
template <class Visit>
void forEachNode(Objects::IWorldIterator* nodes, const Visit& visit) {
  if (!nodes) return;
  while (Objects::ISpatialNode* spatial = nodes->MoveNext())
    if (spatial->IsCell())
      forEachNode(spatial->GetIterator(), visit);
    else
      visit(static_cast<ARenderNode&>(*spatial));
  // The iterator is used up here, so the caller must not touch it afterwards. Iterators of cells
  // are given back by the inner calls.
  nodes->Delete();
}

}  // namespace

// Brings all managers up to date before a picture is traced. The light round has to start first,
// or lightsOf would answer from the last one. SyncChanges then reads noted nodes into parts and
// entities, and UpdateLooks gives these their materials and lights, so new parts have both within
// the same call.
void RenderDevice::Update() {
  startLightUpdate();
  for (BrixtelObjectManager* manager : sManagers) {
    manager->SyncChanges();
    manager->UpdateLooks();
  }
}

void Attributes::GetNodeAttributes(ARenderNode* node, NodeAttributes& attributes) {
  const auto* attached =
      node ? static_cast<AttachedNodeAttributes*>(node->GetAttachmentVoidData(attributesName()))
           : nullptr;
  attributes = attached ? attached->values : NodeAttributes();
}

void Attributes::SetNodeAttributes(ARenderNode* node, Graphics::IObjectManager* manager,
                                   const NodeAttributes& attributes) {
  if (!node) return;
  // Without a manager the new values wait until something else causes the node to be read.
  node->AddRefCountedAttachment(attributesName(), new AttachedNodeAttributes(attributes));
  if (!manager) return;
  Graphics::IChangePacket* packet = node->NewChangePacket();
  // Adds to the changes already in the packet, which must not be lost.
  packet->Changes(packet->Changes() | Graphics::kChangeOther);
  manager->ChangeNode(packet);
}

// Being in the list is what lets RenderDevice::Update reach the manager; the destructor takes it
// out again.
BrixtelObjectManager::BrixtelObjectManager(int) { sManagers.push_back(this); }

BrixtelObjectManager::~BrixtelObjectManager() {
  // Takes the entities out of the world's group, which may live on after the manager.
  World(nullptr);
  std::erase(sManagers, this);
}

void BrixtelObjectManager::World(Objects::IWorld* world) {
  zbq::Edit root(m_root);
  for (auto& [node, record] : m_records) DropParts(record.parts, 0);
  // Ended by hand, because m_root is about to be replaced and the edit would otherwise last until
  // the end of the method.
  root.end();
  // The three containers refer to nodes of the old world and to each other, so they have to be
  // emptied together.
  m_records.clear();
  m_above.clear();
  m_noted.clear();
  const auto* tracedWorld = dynamic_cast<const BrixtelWorld*>(world);
  m_root = tracedWorld ? tracedWorld->Root() : zbq::GroupHandle();
  // The nodes are only noted here; SyncChanges reads them once there is a context.
  if (m_root.valid()) forEachNode(world->GetIterator(), [&](ARenderNode& node) { AddNode(&node); });
}

bool BrixtelObjectManager::AddNode(ARenderNode* node) {
  if (!node || !m_root.valid() || node->Flags() & Graphics::kNodeConsolidated) return false;
  // A node that already has a record keeps it and isn't noted again.
  if (!m_records.try_emplace(node, Record{node, {}, {}}).second) return false;
  m_noted.emplace_back(node);
  return true;
}

bool BrixtelObjectManager::RemoveNode(ARenderNode* node) {
  const auto found = m_records.find(node);
  if (found == m_records.end()) return false;
  DropParts(found->second.parts, 0);
  // Nodes below are no longer tied to this record, so a later change to one of them gives it a
  // record of its own. This must happen before the record with the list is erased.
  for (const ARenderNode* below : found->second.below) m_above.erase(below);
  m_records.erase(found);
  return true;
}

void BrixtelObjectManager::ChangeNode(Graphics::IChangePacket* packet) {
  // Releases the packet on every way out, including the early return.
  const AutoPtr<Graphics::IChangePacket> hold(packet);
  ARenderNode* node = packet ? packet->Node() : nullptr;
  if (!node) return;
  // A record covers a node with all that is below it, so a change below means reading the top node
  // again. This needs each node in m_above to lead to a record that exists, which is why the two
  // are always changed together.
  if (const auto above = m_above.find(node); above != m_above.end())
    m_noted.push_back(m_records.at(above->second).node);
  else if (m_records.contains(node))
    m_noted.emplace_back(node);
  else
    AddNode(node);
}

// Nodes that have nothing to show yet stay noted for the next time. They are read in the order in
// which they came, so that each run of a program traces the same picture.
void BrixtelObjectManager::SyncChanges() {
  // Without a context no node can be realized, so the notes wait.
  if (m_noted.empty() || !m_context) return;
  std::unordered_set<const ARenderNode*> known;
  // Keeps the first note of each node, which preserves the order, and saves reading a node twice.
  std::erase_if(m_noted, [&](const auto& node) { return !known.insert(node.Get()).second; });
  const zbq::Edit root(m_root);
  std::erase_if(m_noted, [&](const auto& node) {
    const auto found = m_records.find(node.Get());
    // A note goes when its node has been removed or was read completely. Nothing called from here
    // may add to m_noted, as that would disturb the list while it is being walked.
    return found == m_records.end() || Read(found->second);
  });
}

// False while something below the node isn't ready.
bool BrixtelObjectManager::Read(Record& record) {
  // The former parts are kept so that their entities can be used again by position. If a node had
  // three parts and now has two, these take over the first two entities and DropParts removes the
  // third.
  std::vector<Part> former = std::move(record.parts);
  for (const ARenderNode* below : record.below) m_above.erase(below);
  record.parts.clear();
  record.below.clear();
  const bool ready = Collect(*record.node, {}, nullptr, true, record);
  for (std::size_t i = 0; i < record.parts.size(); ++i) {
    Part& part = record.parts[i];
    if (i < former.size()) {
      part.entity = former[i].entity;
    } else {
      part.entity = zbq::Device().createEntity();
      zbq::Edit(m_root)->add(part.entity);
    }
    NodeAttributes attributes;
    Attributes::GetNodeAttributes(part.node, attributes);
    // Starts from what the entity has, so that the materials and lights from UpdateLooks survive a
    // new reading. If a part now differs in them, UpdateLooks finds that out afterwards.
    zbq::Entity::Data data = part.entity->data();
    data.mesh = tracedOnce(part.item->RenderGeometry());
    data.transform = toMat4f(part.matrix);
    data.visibility = visibility(attributes);
    data.occlusionDistance = attributes.OcclusionMaxDistance();
    zbq::Edit(part.entity)->set(std::move(data));
  }
  DropParts(former, record.parts.size());
  return ready;
}

// What is below a hidden node is noted too, or a change there would make it a node of its own.
bool BrixtelObjectManager::Collect(ARenderNode& node, const mat4<float>& above,
                                   Devices::GraphicScheme* scheme, bool shows, Record& record) {
  // Once a node is hidden, all that is below it is too, whatever its own flags say.
  shows = shows && !(node.Flags() & Graphics::kNodeHidden);
  const AutoPtr<Graphics::TraversalState> state(Graphics::TraversalState::NewTraversalState());
  Objects::IWorldIterator* children = nullptr;
  if (shows) node.RealizeNode(*m_context, *state, &children);
  // The node's own matrix comes first, as vectors are rows, and leads by way of the matrix above
  // into the world.
  const mat4<float> matrix =
      node.WorldMatrix() ? node.WorldMatrix()->mMatrix.mMatrix * above : above;
  const Graphics::CacheContainer* items =
      shows && node.Attributes()
          ? node.Attributes()->GetCacheContainer(Graphics::AttributeLODList::BaseDataID(),
                                                 Graphics::AttributeLODList::UnstylizedID(), 14)
          : nullptr;
  const int count = items ? items->Count() : 0;
  // The scheme stored is the one from above. UpdateLooks asks the node for its own one first, so a
  // local scheme that is set later is found without a new reading.
  for (int i = 0; i < count; ++i) record.parts.push_back({items->At(i), &node, matrix, scheme, {}});

  // A hidden node has nothing to wait for, and one with children depends on them. Any other node
  // is ready when its items are built.
  bool ready = !shows || node.HasChildren() || node.Flags() & Graphics::kNodeItemsBuilt;
  // Comes after the node's own parts were stored, so it matters only for the children.
  if (node.LocalGraphicScheme()) scheme = node.LocalGraphicScheme();
  forEachNode(children ? children : node.GetIterator(), [&](ARenderNode& child) {
    // A child with a record of its own would be traced twice, once through each record.
    RemoveNode(&child);  // a change may have come before the group was read
    record.below.push_back(&child);
    // Points to the top node of the record, not to the parent, so ChangeNode gets there in one
    // step however deep the child lies.
    m_above[&child] = record.node;
    // Collect has to stand before ready, or the first child that isn't ready would keep the others
    // from being read.
    ready = Collect(child, matrix, scheme, shows, record) && ready;
  });
  return ready;
}

void BrixtelObjectManager::DropParts(std::vector<Part>& parts, std::size_t first) {
  // Only takes the entities from the group; the list itself stays as it is, for the caller to
  // clear or drop.
  for (std::size_t i = first; i < parts.size(); ++i) zbq::Edit(m_root)->remove(parts[i].entity);
}

// Materials get their shaders, and schemes their lights, without a word to the manager.
void BrixtelObjectManager::UpdateLooks() {
  for (auto& [node, record] : m_records)
    for (Part& part : record.parts) {
      Devices::EffectInstance* effect = part.item->EffectInst();
      Devices::GraphicScheme* own = part.node->LocalGraphicScheme();
      const auto& lights = lightsOf(own ? own : part.scheme);
      const zbq::Entity::Data& data = part.entity->data();
      std::size_t known = 0;
      // Comparing pointers is enough, since lightsOf gives a new one only when the groups differ.
      bool changed = lights != data.lights;
      // The first walk only compares, so that entities that look the same aren't edited in every
      // frame.
      forEachMaterial(effect, [&](const BrixtelShaderInterface::AMaterial& material) {
        // The order matters: the size is checked before known is used as an index, and once
        // something has changed the list isn't read at all, so known may run past its end.
        changed = changed || known == data.materials.size() ||
                  material.getActiveShader() != data.materials[known] ||
                  material.cuts() != data.cuts || material.sides() != data.sides;
        ++known;
      });
      // Also catches an effect that has fewer materials than before, which no comparison above
      // would notice.
      if (!changed && known == data.materials.size()) continue;
      // A copy, because data refers to what the entity holds now. Mesh, transform and visibility
      // are carried over unchanged.
      zbq::Entity::Data look = data;
      look.materials.clear();
      forEachMaterial(effect, [&](const auto& material) {
        look.materials.push_back(material.getActiveShader());
        look.cuts = material.cuts();  // these two are the same for all layers of an object
        look.sides = material.sides();
      });
      look.lights = lights;
      zbq::Edit(part.entity)->set(std::move(look));
    }
}

}  // namespace QVR::Brixtel
