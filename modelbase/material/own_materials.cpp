/*
 * Keeps a model's materials under unique names and decides for a newcomer whether it is shared,
 * copied or merged into one that is already here. takeOver() serves imports, adopt() serves
 * materials that turn up in use. Copies come from a material_copier and are entered in m_copies
 * under the label of their original; withCopies() applies that map to lists and shaders. New
 * entries come in through add(), which sets this model's home, or through addShared(), which
 * leaves the home alone.
 */
#include "modelbase/material/own_materials.h"

#include "modelbase/material/layered_shader.h"
#include "modelbase/material/material_copier.h"
#include "modelbase/material/material_home.h"
#include "modelbase/texture/file_channels.h"

namespace krModelDefn {

using krString::IString;

namespace {

std::shared_ptr<const model> homeOf(const surface_material& material) {
  const material_home* const home = material.getHome();
  return home ? home->getModel() : nullptr;
}

}  // namespace

own_materials::own_materials(model& owner) : m_owner(owner) {}
own_materials::~own_materials() = default;

IString own_materials::nameOf(const surface_material& material) {
  return material.getName() ? material.getName()->asIString() : IString();
}

void own_materials::add(surface_material* material) {
  // One home serves all of them, so a single call in modelEnds() reaches every material that holds
  // it.
  if (!m_home) m_home = std::make_shared<material_home>(m_owner);
  material->setHome(m_home);
  addShared(material);
}

void own_materials::addShared(surface_material* material) {
  m_copies.eraseMatching(material->getName());  // it stands for itself
  m_materials.put(nameOf(*material), material);
  m_owner.savedStates.follow(*material);  // the model hears only of those that are shown
}

void own_materials::erase(const IString& name) { m_materials.erase(name); }

bool own_materials::takeOver(surface_material& original, bool replace) {
  const std::shared_ptr<const model> home = homeOf(original);
  // This copier serves one material only. Parts that two materials share stay shared only through
  // takeOverAll(), which uses one copier for all.
  material_copier copier(home.get(), m_owner);
  return takeOver(original, copier, replace);
}

int own_materials::takeOverAll(const model& other, bool replace) {
  material_copier copier(&other, m_owner);
  int count = 0;
  for (int i = 0; i < other.style.getNumMaterials(); ++i)
    count += takeOver(*other.style.getSurfaceMaterial(i), copier, replace);
  return count;
}

bool own_materials::takeOver(surface_material& original, material_copier& copier, bool replace) {
  surface_material* const own = find(nameOf(original));
  // Nothing to do for a material that is here already, nor for a taken name that must not be
  // replaced; the latter answers false.
  if (own == &original || (own && !replace)) return replace;
  const kr::Reference<surface_material> copy = copier.copy(original);
  surface_material* const given = copy ? copy.get() : &original;
  // Shaders may still have an earlier copy that was removed as unused.
  const auto earlier = copy ? m_copies.find(original.getName()) : m_copies.end();
  // The one that stays is that of the same name here, else the earlier copy, else the newcomer.
  // The first two remain the same objects, so shaders that hold them show the new content.
  kr::Reference<surface_material> taken = own ? own : given;
  if (!own && earlier != m_copies.end()) taken = earlier.value();
  if (taken != given) taken->copyContentFrom(given);
  if (!own) {
    // copyContentFrom() leaves the asset out, so an earlier copy needs it set here.
    taken->setAsset(original.getAsset());
    copy ? add(taken.get()) : addShared(taken.get());
  }
  if (copy) m_copies[original.getName()] = taken;
  return true;
}

void own_materials::adopt(surface_material& shown) {
  const label* const given = shown.getName();
  if (!given || find(given->asIString()) == &shown || m_copies.contains(given)) return;
  const IString name = freeNameLike(given->asIString());
  const std::shared_ptr<const model> home = homeOf(shown);
  if (!home || home.get() == &m_owner) {  // the host's own one, which he may go on editing
    if (name != given->asIString()) shown.rename(new label(name));
    return add(&shown);
  }
  bool hasPictures = false;
  forEachFileChannel(shown, [&](auto&) { hasPictures = true; });
  // A material whose name is taken is copied even without pictures, as renaming it would change it
  // for the other model too.
  if (!hasPictures && name == given->asIString()) return addShared(&shown);
  // copy() would not do here: it answers null without pictures, and it keeps the name.
  const kr::Reference own = material_copier(home.get(), m_owner).copyUnder(new label(name), shown);
  add(own.get());
  m_copies[given] = own;
}

IString own_materials::freeNameLike(const IString& name) {
  if (!find(name)) return name;
  // The count starts at 1 and is raised before use, so the first clash on "red" gives "red_2". If
  // "red_3" is taken by then, the next one gets "red_4". Numbers go on rising even after a
  // material is erased.
  int& number = m_lastNumbers.insert(name, 1).first.value();
  IString numbered;
  do numbered = label::append_(name, ++number);
  while (find(numbered));
  return numbered;
}

own_materials::Materials own_materials::withCopies(Materials materials) const {
  for (kr::Reference<surface_material>& material : materials) {
    // Null is never a key of the map, so null and unnamed materials stay as they are.
    const auto copy = m_copies.find(material ? material->getName() : nullptr);
    if (copy != m_copies.end()) material = copy.value();
  }
  return materials;
}

kr::Reference<layered_shader> own_materials::withCopies(const layered_shader& shader) const {
  Materials materials;
  // Without copies the loop ends at once, and two empty lists compare equal, which gives null.
  for (int i = 0; i < shader.getNumShaders() && hasCopies(); ++i)
    materials.append(const_cast<surface_material*>(shader.getShader(i)));
  const Materials own = withCopies(materials);
  return own == materials ? nullptr : new layered_shader(own);
}

void own_materials::modelEnds() {
  if (m_home) m_home->modelEnds();
}

}  // namespace krModelDefn
