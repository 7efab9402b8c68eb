/*
 * Finds layered shaders by their present materials through an index that lookups fill.
 * m_numIndexed tells how many positions it covers; add() leaves it alone, and the next lookup
 * catches up. When a shader reports a change of its own list, the whole index is dropped and later
 * rebuilt.
 */
#include "modelbase/material/shader_table.h"

#include "modelbase/material/layered_shader.h"

namespace krModelDefn {
namespace {

unsigned addToHash(unsigned hash, const surface_material* material) {
  return kr::combineHashes(hash, kr::hash<const surface_material*>()(material));
}

// Has to combine the addresses just as the lookup by a list does, also starting from 0, or equal
// lists would miss each other.
unsigned hashOf(const layered_shader& shader) {
  unsigned hash = 0;
  for (int i = 0; i < shader.getNumShaders(); ++i) hash = addToHash(hash, shader.getShader(i));
  return hash;
}

}  // namespace

layered_shader* shader_table::add(const kr::Reference<layered_shader>& shader) {
  m_shaders.append(shader);
  follow(*shader);
  return shader.get();
}

void shader_table::replace(int position, const kr::Reference<layered_shader>& shader) {
  // The old shader is still followed, so a change to it costs a rebuild of the index and nothing
  // more.
  m_replaced.append(m_shaders[position]);
  m_shaders[position] = shader;
  follow(*shader);
  // indexNewOnes() never goes back. With 5 positions indexed, position 2 must be entered now,
  // while position 7 is left to the next lookup. The entries of the old shader remain.
  if (position < m_numIndexed) addToIndex(position);
}

void shader_table::follow(layered_shader& shader) {
  using krRTB::MemberFunction;
  // Both signals are needed: insertShader() and eraseShader() send an appearance change,
  // replaceShader() a value change.
  shader.valueSignal.addCallback(
      new MemberFunction(this, &shader_table::shaderModified<value_modification>), m_client);
  shader.appearanceSignal.addCallback(
      new MemberFunction(this, &shader_table::shaderModified<appearance_modification>), m_client);
}

// A change that starts at the shader is one of its list of materials.
template <class Change>
void shader_table::shaderModified(Change& change) {
  if (!change.isRoot()) return;
  // The count and both maps must be reset together, as the count says which positions the maps
  // hold.
  m_numIndexed = 0;
  m_byMaterials.clear();
  m_byName.clear();
}

void shader_table::indexNewOnes() const {
  for (; m_numIndexed < size(); ++m_numIndexed) addToIndex(m_numIndexed);
}

void shader_table::addToIndex(int position) const {
  const layered_shader& shader = *m_shaders[position];
  m_byMaterials.emplace(hashOf(shader), position);
  for (int i = 0; i < shader.getNumShaders(); ++i)
    m_byName.emplace(shader.getShader(i)->getName(), position);
}

layered_shader* shader_table::find(const layered_shader& equal) const {
  return find(hashOf(equal), &equal);
}

layered_shader* shader_table::find(const Materials& materials) const {
  unsigned hash = 0;
  for (const auto& material : materials) hash = addToHash(hash, material.get());
  return find(hash, materials);
}

template <class Wanted>
layered_shader* shader_table::find(unsigned hash, const Wanted& wanted) const {
  indexNewOnes();
  // The size stands for "none found". Entries of one hash come in no fixed order, so all are
  // looked at for the lowest position. Among 7, 3 and 5, where 3 no longer fits, the answer goes
  // from 7 to 5.
  int first = size();
  for (auto [at, end] = m_byMaterials.equal_range(hash); at != end; ++at)
    if (at->second < first && m_shaders[at->second]->isEqual(wanted)) first = at->second;
  return first < size() ? m_shaders[first].get() : nullptr;
}

// A position comes up more than once if its shader has several entries under that name, and the
// order is not fixed.
kr::vector<int> shader_table::findUsersOf(const label* material) const {
  indexNewOnes();
  kr::vector<int> positions;
  for (auto [at, end] = m_byName.equal_range(material); at != end; ++at)
    positions.append(at->second);
  return positions;
}

}  // namespace krModelDefn
