#include "modelbase/scene/scene_node.h"

#include <algorithm>
#include <typeinfo>

#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_node_initializer.h"
#include "modelbase/style/point_style.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {
namespace {

const surface_material* firstMaterial(const kr::Reference<const layered_shader>& shader) {
  return shader ? shader->getFirstShader() : nullptr;
}

}  // namespace

scene_node::scene_node() = default;
scene_node::scene_node(const scene_node&) = default;
scene_node& scene_node::operator=(const scene_node&) = default;
scene_node::~scene_node() = default;

void scene_node::getTypeName(krString::CString& name) const {
  demangle_cpp_typeid_name(name, typeid(*this).name());
}

krString::CString scene_node::getTypeName() const {
  krString::CString name;
  getTypeName(name);
  return name;
}

void scene_node::setEntity(persistent_entity* record) { m_entity = record; }
void scene_node::setName(const label* name) { m_name = name; }
void scene_node::setLODPtr() { m_lod = m_entity ? m_entity->getEntityLOD() : nullptr; }
void scene_node::clearLODPtr() { m_lod.reset(); }
void scene_node::setPointStyle(const point_style* style) { edit(m_pointStyle, {style}); }
void scene_node::setCurveStyle(const curve_style* style) { edit(m_curveStyle, {style}); }

// Whoever builds or refreshes the graph only follows an edit.
void scene_node::noteEdit() const {
  model* const owner = m_entity ? m_entity->getModel() : nullptr;
  const scene_graph* const graph = owner ? owner->sceneGraph.getGraph() : nullptr;
  if (graph && !graph->isRefreshing()) owner->savedStates.noteEdit();
}

void scene_node::setSurfaceStyle(bool front, const surface_side_style* style) {
  edit(side(front).style, {style});
}

void scene_node::setLayeredShader(bool front, const layered_shader* shader) {
  side(front).shader = shader;
}

const layered_shader* scene_node::getLayeredShader(bool front) const {
  const auto& [style, shader] = side(front);
  if (shader) return shader.get();
  return style ? style->getLayeredShader() : nullptr;
}

void scene_node::initialize() { scene_node_initializer().update(*this); }

void scene_node::setBoundingBox() {
  m_box = m_lod ? m_lod->getBoundingBox() : bounding_box();
  if (!m_box.isUnbounded() || !m_entity) return;
  if (const entity_spline_fit* fit = m_entity->getEntitySplineFit()) m_box = fit->getBoundingBox();
}

bool scene_node::dump(dump_file& file, int level) const {
  file.printf("%s%c scene_node %s (ptr = 0x%08p)\n", file.spaces(level), level == 0 ? '-' : ' ',
              getTypeName().asChar(), this);
  if (m_entity) m_entity->dump(file, level + 1);
  file.dumpPart(m_name.get(), level + 1, "name");
  file.printf("%s  layer index = %d layerOverride index = %d visible = %s\n",
              file.spaces(level + 1), m_layer, m_layerOverride, file.dump_bool(m_visible));
  file.dumpPart(m_pointStyle.get(), level + 1);
  file.dumpPart(m_curveStyle.get(), level + 1);
  file.dumpPart(m_front.style.get(), level + 1, "front style");
  file.dumpPart(m_back.style.get(), level + 1, "back style");
  file.dumpPart(m_front.shader.get(), level + 1, "front shader");
  file.dumpPart(m_back.shader.get(), level + 1, "back shader");
  return true;
}

void scene_node::standOver(const scene_node& child) const {
  m_height = std::max<short>(m_height, std::min(child.m_height, kMostLevels) + 1);
  m_numLeaves = std::min(m_numLeaves + std::max(child.m_numLeaves, 1), kMostLeaves + 1);
}

// ---- Writing

void scene_node::writeTPF(const scene_graph* graph, tpf_write_interface& out) const {
  if (out.context().isReferenceDefined(this)) return;
  m_height = 0;
  m_numLeaves = 0;
  out.startPacket(this);
  out.context().writeReference(graph, false);
  writeDataToTPF(graph, out);
  out.endPacket();
}

void scene_node::writeChild(const scene_graph* graph, tpf_write_interface& out,
                            const scene_node* child) const {
  if (child) {
    child->writeTPF(graph, out);
    standOver(*child);
  }
  out.context().writeReference(child, false);
}

void scene_node::writeDataToTPF(const scene_graph*, tpf_write_interface& out) const {
  const sub_packet group(out);
  ioWriteContext& context = out.context();
  m_box.writeDataToTPF(out);
  context.writeInt(m_layer >= 0);  // the format has room for several layers
  if (m_layer >= 0) context.writeInt(m_layer);
  context.writeInt(m_reserved);
  if (m_entity) m_entity->writeTPF(out);
  context.writeReference(m_entity.get(), false);
  writeStyles(out);
  context.startChunk();
  out.writePart(m_name.get());
  context.startChunk();
  context.writeBool(m_visible);
  context.startChunk();
  context.writeInt(m_layerOverride);
  context.startChunk();
  out.writePart(m_front.shader.get());
  out.writePart(m_back.shader.get());
}

void scene_node::writeStyles(tpf_write_interface& out) const {
  out.writePart(m_pointStyle.get());
  out.writePart(m_curveStyle.get());
  out.writePart(m_front.style.get());
  out.writePart(m_back.style.get());
  out.writePart(firstMaterial(m_front.shader));  // for older readers
  out.writePart(firstMaterial(m_back.shader));
}

// ---- Reading

scene_node_allocator* scene_node::readAllocator(tpf_read_interface& in) {
  scene_graph* graph = in.readReference<scene_graph>();
  if (!graph) in.context().invalidPacket();
  return graph ? graph->getNodeAllocator() : nullptr;
}

void scene_node::readPacket(tpf_read_interface& in) {
  in.define<scene_node>(this);
  readDataFromTPF(in);
}

// Children lie ahead of their parents in the file, so only the node itself could close a ring.
scene_node* scene_node::readChild(tpf_read_interface& in) {
  scene_node* child = in.readReference<scene_node>();
  if (!child || child == this) return nullptr;
  standOver(*child);
  return child;
}

bool scene_node::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  ioReadContext& context = in.context();
  m_box.readDataFromTPF(in);
  const int numLayers = in.readCount();
  m_layer = numLayers > 0 ? context.readInt() : -1;
  for (int i = 1; i < numLayers; ++i) context.readInt();
  m_reserved = context.readInt();
  m_entity = in.readReference<persistent_entity>();
  readStyles(in);
  surface_material* frontMaterial = in.readReference<surface_material>();
  surface_material* backMaterial = in.readReference<surface_material>();
  if (enterChunk(in)) m_name = in.readReference<label>();
  if (enterChunk(in)) m_visible = context.readBool();
  if (enterChunk(in)) m_layerOverride = context.readInt();
  if (enterChunk(in)) {
    m_front.shader = in.readReference<layered_shader>();
    m_back.shader = in.readReference<layered_shader>();
  }
  if (!m_front.shader && frontMaterial) m_front.shader = new layered_shader({frontMaterial});
  if (!m_back.shader && backMaterial) m_back.shader = new layered_shader({backMaterial});
  return true;
}

void scene_node::readStyles(tpf_read_interface& in) {
  m_pointStyle = in.readReference<point_style>();
  m_curveStyle = in.readReference<curve_style>();
  m_front.style = in.readReference<surface_side_style>();
  m_back.style = in.readReference<surface_side_style>();
}

// ---- scene_leaf

void scene_leaf::update(scene_node_initializer&) {
  setLODPtr();
  setBoundingBox();
}

void scene_leaf::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_node::writeDataToTPF(graph, out);
  emptySubPacket(out);
}

bool scene_leaf::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_node::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

}  // namespace krModelDefn
