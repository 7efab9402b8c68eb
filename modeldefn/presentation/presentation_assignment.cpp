/*
 * Implements the layers, categories, groups and styles that are assigned to entities. Setters
 * store the new value first and then announce the change, so that listeners read the new state;
 * input that is refused changes and announces nothing. Surface styles are held for each side
 * separately, though one usage may serve both, and setting as well as merging goes through the
 * same function to keep that case right. The dumps write the head, then the fields, then the
 * members.
 */
#include "modeldefn/presentation/presentation_assignment.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/material/layered_shader.h"

namespace krModelDefn {

void presentation_layer_assignment::addItem(entity* item) {
  // Refusing layers keeps layers from ever containing one another. A null item isn't recognised as
  // a layer and goes on to the collection.
  if (!dynamic_cast<presentation_layer_assignment*>(item)) addItemToCollection(item);
}

void presentation_layer_assignment::setVisible(bool visible) {
  m_visible = visible;
  sendChange(appearance_changed);
}

void presentation_layer_assignment::setNumber(int number) {
  // Negative means that there is no number, as with the initial -1. So a number can be changed
  // later, but not taken away.
  if (number < 0) return;
  m_number = number;
  sendChange(layer_number_changed);
}

void presentation_layer_assignment::setUUID(const unsigned int* words) {
  // Filled in apart from the member, so that invalid words leave the former UUID untouched.
  krOS::Uuid uuid;
  if (!uuid.set(words) || !uuid.valid()) return;
  m_uuid = uuid;
  sendChange(appearance_changed);
}

void presentation_layer_assignment::setSymmetric(bool symmetric) {
  m_symmetric = symmetric;
  sendChange(appearance_changed);
}

// Only stores the point and direction, as given; whether the layer mirrors is up to setSymmetric.
void presentation_layer_assignment::setSymmetricInfo(const krLinear::Point& point,
                                                     const krLinear::Normal& direction) {
  m_symmetricPoint = point;
  m_symmetricDirection = direction;
  sendChange(appearance_changed);
}

// Writes four floats, for which the caller must have room. Before any colour is set they are all
// 1, so hasColour tells a chosen white from none.
void presentation_layer_assignment::getColour(float* rgba) const {
  std::ranges::copy(m_colour, rgba);
}

void presentation_layer_assignment::setColour(const float* rgba) {
  m_hasColour = true;
  std::copy_n(rgba, m_colour.size(), m_colour.begin());
  sendChange(appearance_changed);
}

bool presentation_layer_assignment::dump(dump_file& file, int level, const char* name) const {
  // If the head returns false, nothing more is written.
  if (!dump_named_entity_ptr_collection_head(file, level, name)) return false;
  file.dumpPart(getDescription(), level + 1, "description");
  const char* const indent = file.spaces(level + 2);
  file.printf("%s  visible = %s\n", indent, file.dump_bool(m_visible));
  if (hasNumber()) file.printf("%s  number = %d\n", indent, m_number);
  if (m_hasColour)
    file.printf("%s  colour = %f %f %f %f\n", indent, m_colour[0], m_colour[1], m_colour[2],
                m_colour[3]);
  if (m_symmetric) {
    const krLinear::Point& p = m_symmetricPoint;
    const krLinear::Normal& n = m_symmetricDirection;
    file.printf("%s  symmetry on\n", indent);
    file.printf("%s  symmetric point = <%f, %f, %f>\n", indent, p.x, p.y, p.z);
    file.printf("%s  symmetric direction = <%f, %f, %f>\n", indent, n.x, n.y, n.z);
  }
  const unsigned* const words = m_uuid.get();
  file.printf("%s  UUID = %u %u %u %u\n", indent, words[0], words[1], words[2], words[3]);
  dump_named_entity_ptr_collection_items(file, level + 1);
  return true;
}

// Layers hold no layers, so there is no longer way round.
bool acyclic_presentation_layer_assignment(const presentation_layer_assignment* layer,
                                           const entity* candidate) {
  // Only the layer itself is refused; a null candidate is accepted.
  return !candidate || candidate != layer;
}

bool presentation_category_assignment::dump(dump_file& file, int level, const char* name) const {
  if (!dump_named_entity_ptr_collection_head(file, level, name)) return false;
  file.dumpPart(getDescription(), level + 1, "description");
  dump_named_entity_ptr_collection_items(file, level + 1);
  return true;
}

bool applied_group_assignment::dump(dump_file& file, int level, const char* name) const {
  if (!dump_representation_item_ptr_collection_head(file, level, name)) return false;
  file.dumpPart(getDescription(), level + 1, "description");
  dump_representation_item_ptr_collection_items(file, level);
  return true;
}

// Looks at the front only: a style set just for the back gives null, as does a gap anywhere
// between usage and shader.
surface_material* presentation_style_assignment::getSurfaceMaterial() const {
  surface_side_style* const style = m_front ? m_front->getStyle() : nullptr;
  layered_shader* const shader = style ? style->getLayeredShader() : nullptr;
  return shader ? shader->getFirstShader() : nullptr;
}

void presentation_style_assignment::setPointStyle(const kr::Reference<point_style>& style) {
  assignAppearance(*this, m_point, style);
}

void presentation_style_assignment::setCurveStyle(const kr::Reference<curve_style>& style) {
  assignAppearance(*this, m_curve, style);
}

// A usage of both sides is heard once.
void presentation_style_assignment::holdSides(kr::Reference<surface_style_usage> front,
                                              kr::Reference<surface_style_usage> back) {
  m_front.set(*this, front);
  m_back.hold(back);
  // The front already listens to a usage that serves both sides. Connecting the back as well would
  // pass on each of its changes twice.
  if (back != front) m_back.connect(*this);
}

void presentation_style_assignment::setSurfaceStyle(
    const kr::Reference<surface_style_usage>& usage) {
  // Null counts as both sides, and so clears both. A usage for the negative side replaces the
  // back, while the front is handed back in as it was.
  const surface_side side = usage ? usage->getSide() : surface_side::both;
  const auto serves = [side](surface_side wanted) {
    return side == wanted || side == surface_side::both;
  };
  holdSides(serves(surface_side::positive) ? usage : m_front.reference(),
            serves(surface_side::negative) ? usage : m_back.reference());
  sendEntityAttributeAssignment(usage.get());
  sendChange(appearance_changed);
}

// Chooses for each kind, and for each side, the newer style if there is one. If the old assignment
// has 0.1 on both sides and the newer one only 0.2 on the back, the result has 0.1 in front and
// 0.2 behind. Neither source is changed, so others may go on sharing them.
kr::Reference<presentation_style_assignment> presentation_style_assignment::mergedWith(
    const presentation_style_assignment& newer) const {
  const auto either = [](const auto& first, const auto& second) {
    // Passes on the reference, so the merged assignment shares the style objects with its sources:
    // a later edit of such a style shows in both.
    return (first ? first : second).reference();
  };
  const kr::Reference merged = new presentation_style_assignment;
  merged->m_point.set(*merged, either(newer.m_point, m_point));
  merged->m_curve.set(*merged, either(newer.m_curve, m_curve));
  // The sides may come from different sources or still be one usage; holdSides tells these cases
  // apart.
  merged->holdSides(either(newer.m_front, m_front), either(newer.m_back, m_back));
  return merged;
}

bool presentation_style_assignment::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_point.get(), level + 1);
  file.dumpPart(m_curve.get(), level + 1);
  // A usage that serves both sides is passed to the dump under both names.
  file.dumpPart(m_front.get(), level + 1, "front surface style");
  file.dumpPart(m_back.get(), level + 1, "back surface style");
  return true;
}

bool presentation_style_by_context::dump(dump_file& file, int level, const char* name) const {
  if (!presentation_style_assignment::dump(file, level, name)) return false;
  file.printf("%s  num contexts = %d\n", file.spaces(level + 1), getNumContextItems());
  for (presentation_style_by_context_iterator at(this); at.valid(); at.next())
    file.dumpPart(at.getItem(), level + 1);
  return true;
}

}  // namespace krModelDefn
