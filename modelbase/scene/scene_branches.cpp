/*
 * Implements the scene nodes that have other nodes below them: groups, switches, references,
 * transforms and parts. An update goes down through the initializer, which returns the box of each
 * child, and the node makes its own box from these. Writing goes from the base class to the
 * derived one, each adding a packet of its own, and reading has to follow the same order. A switch
 * builds on the group and keeps a choice beside each item; transforms and parts build on the
 * reference and its single item.
 */
#include "modelbase/scene/scene_branches.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/fetch_next.h"
#include "modelbase/measure/tolerance_table.h"
#include "modelbase/product/product_definition.h"
#include "modelbase/scene/scene_node_allocator.h"
#include "modelbase/scene/scene_node_initializer.h"
#include "modelbase/tpf/tpf_interface.h"

// How the kinds pass a traversal is in scene_graph_traversal.cpp.

namespace krModelDefn {

// ---- scene_node_group

int scene_node_group::addItem(scene_node* item) {
  // A null item is refused with -1, so the other methods can use the items without testing them.
  if (!item) return -1;
  m_items.append(item);
  return m_items.size() - 1;
}

bool scene_node_group::refersTo(const scene_node* node) {
  return node == this || std::ranges::find(m_items, node) != m_items.end();
}

void scene_node_group::update(scene_node_initializer& run) {
  fetch_next(m_items, -1);
  setLODPtr();
  // Starts the box afresh; otherwise the extent from the last update would stay in it even after
  // items have moved or shrunk.
  getBoundingBox().setUnbounded();
  for (int i = 0; i < getNumItems(); ++i) {
    fetch_next(m_items, i);
    getBoundingBox().unite(run.update(*m_items[i]));
  }
}

bool scene_node_group::dump(dump_file& file, int level) const {
  dumpGroupHeader(file, level);
  dumpGroupContent(file, level + 1);
  return true;
}

void scene_node_group::dumpGroupContent(dump_file& file, int level) const {
  file.printf("%s  number of items = %d\n", file.spaces(level), getNumItems());
  for (const scene_node* item : m_items) item->dump(file, level);
}

void scene_node_group::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_node::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.context().writeInt(getNumItems());
  // The count comes first because readItems sizes its vector by it and then reads exactly that
  // many children.
  for (const scene_node* item : m_items) writeChild(graph, out, item);
}

kr::vector<scene_node*> scene_node_group::readItems(tpf_read_interface& in) {
  const sub_packet group(in);
  kr::vector<scene_node*> items(in.readCount());
  // A child that could not be read stays in the vector as null. Its position is needed by the
  // switch, which matches choices by index.
  for (scene_node*& item : items) item = readChild(in);
  return items;
}

bool scene_node_group::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_node::readDataFromTPF(in)) return false;
  // Drops the null items, since addItem refuses them. The qualified name keeps a derived class's
  // addItem out of this.
  for (scene_node* item : readItems(in)) scene_node_group::addItem(item);
  return true;
}

void scene_node_group::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newNodeGroup);
}

// ---- scene_node_switch

int scene_node_switch::addItem(scene_node* item) {
  const int index = scene_node_group::addItem(item);
  // Keeps m_choices as long as m_items, with the same index for both. A refused item must not get
  // a choice, or all later ones would be off by one.
  if (index >= 0) m_choices.append(Choice());
  return index;
}

int scene_node_switch::numEnabled() const {
  return int(std::ranges::count_if(m_choices, &Choice::enabled));
}

void scene_node_switch::setEnabled(int i, bool enabled) {
  edit(m_choices[i].enabled, enabled);
  // A choice set by hand is no longer the one found by useChoiceForValue, so that is forgotten.
  m_currentChoice = -1;
}

void scene_node_switch::setAllEnabled(bool enabled) {
  for (int i = 0; i < m_choices.size(); ++i) setEnabled(i, enabled);
}

void scene_node_switch::setValue(int i, double value) {
  edit(m_choices[i].value, value);
  m_currentChoice = -1;
}

bool scene_node_switch::useChoiceForValue(double value) {
  int chosen = -1;
  // Picks the smallest value that is greater than the given one, and the first of equals. With
  // values 10, 20 and 5, a given 7 picks the 10, a given 10 picks the 20, and 30 picks none, which
  // disables all items.
  for (int i = 0; i < m_choices.size(); ++i)
    if (getValue(i) > value && (chosen < 0 || getValue(i) < getValue(chosen))) chosen = i;
  // Has to be read before the loop, because setEnabled resets m_currentChoice to -1.
  const int last = m_currentChoice;
  for (int i = 0; i < m_choices.size(); ++i) setEnabled(i, i == chosen);
  m_currentChoice = chosen;
  // True if the choice differs from the last one found here. After a change by hand the last one
  // is -1, so finding any item then counts as a change.
  return last != chosen;
}

bool scene_node_switch::dump(dump_file& file, int level) const {
  dumpGroupHeader(file, level);
  file.printf("%s  Enabled/value pairs:\n", file.spaces(level + 1));
  for (const Choice& choice : m_choices)
    file.printf("%s  enabled = %s value = %f\n", file.spaces(level + 2),
                file.dump_bool(choice.enabled), choice.value);
  dumpGroupContent(file, level + 1);
  return true;
}

void scene_node_switch::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_node_group::writeDataToTPF(graph, out);
  const sub_packet group(out);
  // Follows the data of the group in a packet of its own, with one pair of enabled and value for
  // each item.
  out.context().writeInt(m_choices.size());
  for (const Choice& choice : m_choices) {
    out.context().writeBool(choice.enabled);
    out.context().writeDouble(choice.value);
  }
}

// An item that is missing takes its choice along, so that the others keep theirs.
bool scene_node_switch::readDataFromTPF(tpf_read_interface& in) {
  // Bypasses the reading of the group, which would drop missing items before their choices could
  // be matched.
  if (!scene_node::readDataFromTPF(in)) return false;
  const kr::vector<scene_node*> items = readItems(in);
  const sub_packet group(in);
  const int numChoices = in.readCount();
  // If the second of three items is missing, its choice is still read and then dropped, so the
  // third gets the third choice and not the second. Items beyond the number of choices written get
  // a default one.
  for (int i = 0; i < items.size(); ++i) {
    Choice choice;
    if (i < numChoices) {
      choice.enabled = in.context().readBool();
      choice.value = in.context().readDouble();
    }
    // The back is the choice that addItem has just appended for this item.
    if (addItem(items[i]) >= 0) m_choices.back() = choice;
  }
  return true;
}

void scene_node_switch::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newNodeSwitch);
}

// ---- scene_node_reference

bool scene_node_reference::refersTo(const scene_node* node) {
  // Passes the question on to the item, so a chain of references is followed down.
  return node == this || (m_item && m_item->refersTo(node));
}

void scene_node_reference::update(scene_node_initializer& run) {
  clearLODPtr();
  // Without an item the box is left as it is.
  if (m_item) getBoundingBox() = run.update(*m_item);
}

bool scene_node_reference::dump(dump_file& file, int level) const {
  dumpReferenceHeader(file, level);
  dumpReferenceContent(file, level + 1);
  return true;
}

void scene_node_reference::dumpReferenceContent(dump_file& file, int level) const {
  if (m_item) m_item->dump(file, level);
}

void scene_node_reference::writeDataToTPF(const scene_graph* graph,
                                          tpf_write_interface& out) const {
  scene_node::writeDataToTPF(graph, out);
  const sub_packet group(out);
  writeChild(graph, out, m_item);
}

bool scene_node_reference::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_node::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_item = readChild(in);
  return true;
}

void scene_node_reference::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newNodeReference);
}

// ---- scene_node_transform

scene_node_transform::scene_node_transform() {
  m_transform.setDim(3);
  m_transform.setIsPlacement();
  m_transform.setIdentity();
}

void scene_node_transform::setTransform(const transformation_matrix& transform) {
  // Only a different matrix counts as an edit, but the whole transform is copied in any case, as
  // it holds more than the matrix.
  if (transform.getMatrix() != m_transform.getMatrix()) noteEdit();
  m_transform = transform;
}

void scene_node_transform::update(scene_node_initializer& run) {
  // Sets the box anew from the item, so that the matrix is applied once per update and does not
  // pile up. An item from 0 to 1 in x, moved by 5, gives 5 to 6 each time. Without an item the old
  // box would be moved again at each update, hence the test.
  scene_node_reference::update(run);
  if (getItem() && !m_transform.isIdentity())
    getBoundingBox() = getBoundingBox() * m_transform.getMatrix();
}

bool scene_node_transform::dump(dump_file& file, int level) const {
  dumpReferenceHeader(file, level);
  m_transform.dump(file, level + 1);
  dumpReferenceContent(file, level + 1);
  return true;
}

void scene_node_transform::writeDataToTPF(const scene_graph* graph,
                                          tpf_write_interface& out) const {
  scene_node_reference::writeDataToTPF(graph, out);
  const sub_packet group(out);
  m_transform.writeDataToTPF(out);
}

bool scene_node_transform::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_node_reference::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  return m_transform.readDataFromTPF(in);
}

void scene_node_transform::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newNodeTransform);
}

// ---- scene_node_part

scene_node_part::scene_node_part() = default;
// The special members are defaulted here, where the headers of the tolerance table and the product
// definition are included.
scene_node_part::scene_node_part(const scene_node_part&) = default;
scene_node_part& scene_node_part::operator=(const scene_node_part&) = default;
scene_node_part::~scene_node_part() = default;

void scene_node_part::update(scene_node_initializer& run) {
  clearLODPtr();
  // Does not call the update of the reference, because the item has to be updated within the unit
  // of this part.
  if (getItem()) getBoundingBox() = run.updateWithin(m_unitMagnitude, *getItem());
}

bool scene_node_part::dump(dump_file& file, int level) const {
  dumpReferenceHeader(file, level);
  file.printf("%s  unit magnitude = %f\n", file.spaces(level + 1), m_unitMagnitude);
  file.dumpPart(m_tolerances.get(), level + 1);
  file.dumpPart(m_product.get(), level + 1);
  dumpReferenceContent(file, level + 1);
  return true;
}

void scene_node_part::writeDataToTPF(const scene_graph* graph, tpf_write_interface& out) const {
  scene_node_reference::writeDataToTPF(graph, out);
  const sub_packet group(out);
  out.context().writeDouble(m_unitMagnitude);
  // Each of the two objects starts a chunk of its own, which the reader enters before reading it.
  // The order of magnitude, tolerances and product must be the same on both sides.
  out.context().startChunk();
  out.writePart(m_tolerances.get());
  out.context().startChunk();
  out.writePart(m_product.get());
}

bool scene_node_part::readDataFromTPF(tpf_read_interface& in) {
  if (!scene_node_reference::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_unitMagnitude = in.context().readDouble();
  // If a chunk cannot be entered, the member keeps its value and reading still succeeds.
  if (enterChunk(in)) m_tolerances = in.readReference<tolerance_table>();
  if (enterChunk(in)) m_product = in.readReference<product_definition>();
  return true;
}

void scene_node_part::readTPF(tpf_read_interface& in) {
  readNode(in, &scene_node_allocator::newNodePart);
}

}  // namespace krModelDefn
