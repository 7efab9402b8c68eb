#include "modelbase/scene/scene_leaves.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/light/light.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_node_allocator.h"
#include "modelbase/scene/scene_node_initializer.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/tpf/packet_triples.h"

// How the kinds pass a traversal is in scene_graph_traversal.cpp.

namespace krModelDefn {
namespace {

// Meshes, surfaces and shells end in a flag that the format keeps but nobody reads.
void writeUnusedFlag(tpf_write_interface& out) {
  out.context().startChunk();
  out.context().writeBool(true);
}

// Older files don't say how many meshes an unloaded detail has.
int countMeshes(mesh_detail& detail) {
  if (detail.getNumMeshes() < 0 && !detail.isLoaded() && detail.load()) detail.throwAway();
  return detail.getNumMeshes();
}

}  // namespace

// ---- scene_light

scene_light::scene_light() = default;
scene_light::scene_light(const scene_light&) = default;
scene_light& scene_light::operator=(const scene_light&) = default;
scene_light::~scene_light() = default;

kr::Reference<light> scene_light::get() const { return m_light; }

void scene_light::set(const kr::Reference<light>& source) {
  m_light = source;
  const label* const name = source ? source->getName() : nullptr;
  if (name && (!getName() || !name->asIString().isEmpty())) setName(new label(name->asIString()));
}

bool scene_light::dump(dump_file& file, int level) const {
  scene_leaf::dump(file, level);
  file.dumpPart(m_light.get(), level);
  if (!m_light) file.printf("%s  Light not set.\n", file.spaces(level + 1));
  return true;
}

void scene_light::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.writePart(m_light.get());
}

bool scene_light::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_leaf::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_light = in.readReference<light>();
  return true;
}

void scene_light::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newLight); }

// ---- scene_point

void scene_point::setPoint(const krLinear::Point& point) {
  edit(m_point, point);
  m_isSet = true;
}

bool scene_point::dump(dump_file& file, int level) const {
  scene_leaf::dump(file, level);
  if (m_isSet)
    file.printf("%s  Point (%f %f %f)\n", file.spaces(level + 1), m_point.x, m_point.y, m_point.z);
  else
    file.printf("%s  Point not set.\n", file.spaces(level + 1));
  return true;
}

void scene_point::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.context().writeBool(m_isSet);
  if (m_isSet) writeTriple(out, m_point);
}

bool scene_point::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_leaf::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  if (in.context().readBool()) setPoint(readTriple<krLinear::Point>(in));
  return true;
}

void scene_point::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newPoint); }

// ---- The kinds without values of their own

void scene_curve::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  emptySubPacket(out);
}

void scene_null::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  emptySubPacket(out);
}

void scene_mesh::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  writeUnusedFlag(out);
}

void scene_surface::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  writeUnusedFlag(out);
}

void scene_curve::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newCurve); }
void scene_null::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newNull); }
void scene_mesh::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newMesh); }

void scene_surface::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newSurface);
}

// ---- scene_shell

scene_shell::scene_shell() = default;
scene_shell::scene_shell(const scene_shell&) = default;
scene_shell& scene_shell::operator=(const scene_shell&) = default;
scene_shell::~scene_shell() = default;

int scene_shell::numFaces() {
  if (m_numFaces == 0) updateNumFaces();
  return m_numFaces;
}

void scene_shell::setNumFaces(int count) {
  m_numFaces = std::max(count, 0);
  m_frontStyles.clear();
  m_backStyles.clear();
  dropFaceOverrides();
}

void scene_shell::updateNumFaces() {
  m_numFaces = 0;
  if (!getEntity()) return;
  if (const entity_spline_fit* fit = getEntity()->getEntitySplineFit()) {
    m_numFaces = std::max(fit->getNumFaces(), 0);
    return;
  }
  entity_lod* lod = getEntity()->getEntityLOD();
  mesh_levels* levels = lod ? lod->getMeshLevels() : nullptr;
  if (levels && levels->getNumDetails() > 0)
    m_numFaces = std::max(countMeshes(*levels->getDetail(0)), 0);
}

const surface_side_style* scene_shell::getFaceStyle(int face, bool front) const {
  const int place = 2 * face + !front;
  const bool isOverridden = face >= 0 && place < m_faceOverrides.size() && m_faceOverrides[place];
  return isOverridden ? m_faceOverrides[place].get() : getOwnFaceStyle(face, front);
}

void scene_shell::overrideFaceStyle(int face, bool front, const surface_side_style* style) {
  KR_CHECK(face >= 0);
  if (2 * face + 1 >= m_faceOverrides.size())
    m_faceOverrides.setSize(2 * std::max(numFaces(), face + 1));
  m_faceOverrides[2 * face + !front] = style;
}

void scene_shell::dropFaceOverrides() { m_faceOverrides.clear(); }

const surface_side_style* scene_shell::getOwnFaceStyle(int face, bool front) const {
  const FaceStyles& styles = front ? m_frontStyles : m_backStyles;
  return face >= 0 && face < styles.size() ? styles[face].get() : nullptr;
}

void scene_shell::setFaceStyle(int face, bool front, const surface_side_style* style) {
  KR_CHECK(face >= 0);
  FaceStyles& styles = front ? m_frontStyles : m_backStyles;
  if (face >= styles.size()) styles.setSize(std::max(numFaces(), face + 1));
  edit(styles[face], {style});
}

void scene_shell::update(scene_node_initializer& run) {
  updateNumFaces();
  scene_leaf::update(run);
}

bool scene_shell::dump(dump_file& file, int level) const {
  scene_leaf::dump(file, level);
  file.printf("%s  outer = %s\n", file.spaces(level + 1), file.dump_bool(m_isOuter));
  file.printf("%s  num faces = %d\n", file.spaces(level + 1), m_numFaces);
  const int numStyled = std::min(m_numFaces, std::max(m_frontStyles.size(), m_backStyles.size()));
  krString::CString role;
  for (int face = 0; face < numStyled; ++face)
    for (const bool front : {true, false}) {
      role.format(front ? "face %3d front" : "face %3d back", face);
      file.dumpPart(getFaceStyle(face, front), level + 1, role.asChar());
    }
  return true;
}

void scene_shell::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.context().writeBool(m_isOuter);
  out.context().writeInt(m_numFaces);
  for (const FaceStyles* styles : {&m_frontStyles, &m_backStyles}) {
    out.context().writeInt(styles->size());
    for (const auto& style : *styles) out.writePart(style.get());
  }
  writeUnusedFlag(out);
}

bool scene_shell::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_leaf::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_isOuter = in.context().readBool();
  setNumFaces(in.context().readInt());
  for (FaceStyles* styles : {&m_frontStyles, &m_backStyles}) {
    styles->setSize(in.readCount());
    for (auto& style : *styles) style = in.readReference<surface_side_style>();
  }
  return true;
}

void scene_shell::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newShell); }

// ---- scene_brep

void scene_brep::addShell(scene_shell* shell) {
  if (shell) m_shells.insert(shell->getOuter() ? m_shells.begin() : m_shells.end(), shell);
}

bool scene_brep::refersTo(const scene_node* node) {
  return node == this || std::find(m_shells.begin(), m_shells.end(), node) != m_shells.end();
}

void scene_brep::update(scene_node_initializer& run) {
  setLODPtr();
  getBoundingBox().setUnbounded();
  for (scene_shell* shell : m_shells) getBoundingBox().unite(run.update(*shell));
}

bool scene_brep::dump(dump_file& file, int level) const {
  scene_leaf::dump(file, level);
  file.printf("%s  num shells = %d\n", file.spaces(level + 1), numShells());
  for (const scene_shell* shell : m_shells) shell->dump(file, level + 1);
  return true;
}

void scene_brep::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.context().writeInt(numShells());
  for (const scene_shell* shell : m_shells) writeChild(graph, out, shell);
}

bool scene_brep::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_leaf::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  for (int left = in.readCount(); left > 0; --left)
    if (auto* shell = in.readReference<scene_shell, scene_node>()) m_shells.append(shell);
  return true;
}

void scene_brep::readTPF(tpf_read_interface& in) { readNode(in, &scene_node_allocator::newBrep); }

// ---- scene_external_model

scene_external_model::scene_external_model() = default;
scene_external_model::scene_external_model(const scene_external_model&) = default;
scene_external_model& scene_external_model::operator=(const scene_external_model&) = default;
scene_external_model::~scene_external_model() = default;

const scene_graph* scene_external_model::getExternalGraph() {
  model* external = m_shape ? m_shape->getModel() : nullptr;
  if (!external) return nullptr;
  if (!external->sceneGraph.getGraph()) external->sceneGraph.required(true);
  return external->sceneGraph.getGraph();
}

// The other graph keeps its own boxes up to date.
void scene_external_model::update(scene_node_initializer& run) {
  if (m_shape) run.noteExternalShape(*m_shape);
  const scene_graph* graph = getExternalGraph();
  const scene_node* root = graph ? graph->getRootNode() : nullptr;
  getBoundingBox() = root ? run.toEnclosingUnit(root->getBoundingBox(), graph->getUnitMagnitude())
                          : bounding_box();
}

bool scene_external_model::dump(dump_file& file, int level) const {
  scene_leaf::dump(file, level);
  file.dumpPart(m_shape.get(), level + 1);
  return true;
}

void scene_external_model::writeDataToTPF(const scene_graph* graph,
                                          tpf_write_interface& out) const {
  scene_leaf::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.writePart(m_shape.get());
}

bool scene_external_model::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_leaf::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_shape = in.readReference<external_shape>();
  return true;
}

void scene_external_model::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newExternalModel);
}

}  // namespace krModelDefn
