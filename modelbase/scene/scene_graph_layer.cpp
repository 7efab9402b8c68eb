/*
 * Fills, dumps and stores the entries of a graph's layer and category tables. A packet opens with
 * the graph and the entry's index; reading uses the two to find the entry in that graph and then
 * fills it in place. Nothing in a packet names its fields, so each writer and its reader must go
 * through them in the same order. A layer's later fields are grouped in chunks, and where a chunk
 * is absent the reader falls back on what the layer holds already or on a fixed value.
 */
#include "modelbase/scene/scene_graph_layer.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/tpf/packet_triples.h"

namespace krModelDefn {
namespace {

void dumpHeading(dump_file& file, int level, const char* kind, const char* role) {
  if (role)
    file.printf("%s  %s: %s\n", file.spaces(level), kind, role);
  else
    file.printf("%s  %s\n", file.spaces(level), kind);
}

// The packet of a table's entry says where it belongs, and defines no reference.
void startEntryPacket(tpf_write_interface& out, const std::type_info& type,
                      const scene_graph* graph, int index) {
  out.startPacket(type, nullptr);
  // Both readTPF methods read the graph first and then the index.
  out.context().writeReference(graph, false);
  out.context().writeInt(index);
}

}  // namespace

// ---- scene_graph_layer

void scene_graph_layer::initialize(const kr::Reference<label>& name,
                                   const kr::Reference<text>& description, bool visible,
                                   int number) {
  m_name = name;
  m_description = description;
  m_visible = visible;
  setNumber(number);
}

void scene_graph_layer::setNumber(int number) {
  // Zero counts as a number. A new layer initialized with -1 keeps m_hasNumber false, so dump and
  // writeTPF give no number for it.
  if (number < 0) return;
  m_number = number;
  m_hasNumber = true;
}

// Sets the plane only; mirroring is switched on by setSymmetric.
void scene_graph_layer::setSymmetricInfo(const krLinear::Point& point,
                                         const krLinear::Normal& direction) {
  m_symmetricPoint = point;
  m_symmetricDirection = direction;
}

// The caller provides room for four floats. A layer without a colour gives 1 1 1 1, so ask
// hasColour to tell the two apart.
void scene_graph_layer::getColour(float* rgba) const { std::ranges::copy(m_colour, rgba); }

void scene_graph_layer::setColour(const float* rgba) {
  std::copy_n(rgba, m_colour.size(), m_colour.begin());
  m_hasColour = true;
}

void scene_graph_layer::dump(dump_file& file, int level, const char* role) const {
  dumpHeading(file, level, "scene_graph_layer", role);
  file.dumpPart(m_name.get(), level + 1, "name");
  file.dumpPart(m_description.get(), level + 1, "description");
  file.printf("%s  visible = %s\n", file.spaces(level + 1), file.dump_bool(m_visible));
  // Used again for the UUID after spaces has been called for a deeper level, so the text it points
  // to must outlive later calls.
  const char* indent = file.spaces(level + 2);
  if (m_hasNumber) file.printf("%s  number = %d\n", indent, m_number);
  const auto [red, green, blue, alpha] = m_colour;
  if (m_hasColour) file.printf("%s  colour = %f %f %f %f\n", indent, red, green, blue, alpha);
  if (m_symmetric) {
    const krLinear::Point& p = m_symmetricPoint;
    const krLinear::Normal& n = m_symmetricDirection;
    file.printf("%s  symmetry on\n", indent);
    file.printf("%s  symmetric point = %f %f %f\n", file.spaces(level + 3), p.x, p.y, p.z);
    file.printf("%s  symmetric direction = %f %f %f\n", file.spaces(level + 3), n.x, n.y, n.z);
  }
  const unsigned* words = m_uuid.get();
  // Printed even when the UUID is not valid, whereas writeTPF leaves such a one out.
  file.printf("%s  UUID = %u %u %u %u\n", indent, words[0], words[1], words[2], words[3]);
}

void scene_graph_layer::writeTPF(tpf_write_interface& out, const scene_graph* graph,
                                 int index) const {
  ioWriteContext& context = out.context();
  // A flag and, only if it is true, the value, within a sub-packet that lasts until the lambda
  // returns. readOptional is its counterpart.
  const auto writeOptional = [&](bool present, auto writeValue) {
    const sub_packet group(out);
    context.writeBool(present);
    if (present) writeValue();
  };
  startEntryPacket(out, typeid(scene_graph_layer), graph, index);
  writeV1LabelToTPF(out, m_name);
  writeV1TextToTPF(out, m_description);
  context.writeBool(m_visible);
  // Three chunks follow: symmetry and colour, then the UUID, then the number. readAttributes
  // enters them in this order.
  context.startChunk();
  writeSymmetry(out);
  writeOptional(m_hasColour, [&] { context.writeFloats(m_colour.data(), 4); });
  context.startChunk();
  writeOptional(validUUID(), [&] { context.writeUInts(m_uuid.get(), 4); });
  context.startChunk();
  writeOptional(m_hasNumber, [&] { context.writeInt(m_number); });
  out.endPacket();
}

// Point and direction are written even when symmetry is off, so the plane survives and
// readSymmetry can read both without a condition.
void scene_graph_layer::writeSymmetry(tpf_write_interface& out) const {
  const sub_packet group(out);
  out.context().writeBool(m_symmetric);
  writeTriple(out, m_symmetricPoint);
  writeTriple(out, m_symmetricDirection);
}

void scene_graph_layer::readSymmetry(tpf_read_interface& in) {
  const sub_packet group(in);
  m_symmetric = in.context().readBool();
  m_symmetricPoint = readTriple<krLinear::Point>(in);
  m_symmetricDirection = readTriple<krLinear::Normal>(in);
}

void scene_graph_layer::readAttributes(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  // A false flag leaves the member as it was.
  const auto readOptional = [&](auto readValue) {
    const sub_packet group(in);
    if (context.readBool()) readValue();
  };
  m_name = readV1LabelFromTPF(in);
  m_description = readV1TextFromTPF(in);
  m_visible = context.readBool();
  // When there is no such chunk, symmetry and colour both keep their present values.
  if (enterChunk(in)) {
    readSymmetry(in);
    readOptional([&] {
      context.readFloats(m_colour.data(), 4);
      m_hasColour = true;
    });
  }
  if (enterChunk(in))
    readOptional([&] {
      unsigned words[4] = {};
      context.readUInts(words, 4);
      m_uuid.set(words);
    });
  // An absent chunk and a false flag differ: the first gives the layer number 0, the second leaves
  // it without a number. A negative number in the file is ignored by setNumber.
  if (enterChunk(in))
    readOptional([&] { setNumber(context.readInt()); });
  else
    setNumber(0);  // in older files every layer has this number
}

// Static because the layer to fill is known only once the graph and index have been read. The
// packet is invalid if there is no graph or the graph yields no layer for the index.
void scene_graph_layer::readTPF(tpf_read_interface& in) {
  scene_graph* graph = in.readReference<scene_graph>();
  const int index = in.context().readInt();
  if (scene_graph_layer* layer = graph ? graph->layerBeingRead(index) : nullptr)
    layer->readAttributes(in);
  else
    in.context().invalidPacket();
}

// ---- scene_graph_category

void scene_graph_category::initialize(const kr::Reference<label>& name,
                                      const kr::Reference<text>& description,
                                      const kr::vector<int>& layers) {
  m_name = name;
  m_description = description;
  m_layers = layers;
}

void scene_graph_category::dump(dump_file& file, int level, const char* role) const {
  dumpHeading(file, level, "scene_graph_category", role);
  file.dumpPart(m_name.get(), level + 1, "name");
  file.dumpPart(m_description.get(), level + 1, "description");
  file.printf("%s  ", file.spaces(level + 1));
  // The indices share one line, which stays blank for a category without layers.
  for (int layer : m_layers) file.printf("%d ", layer);
  file.printf("\n");
}

void scene_graph_category::writeTPF(tpf_write_interface& out, const scene_graph* graph,
                                    int index) const {
  startEntryPacket(out, typeid(scene_graph_category), graph, index);
  writeV1LabelToTPF(out, m_name);
  writeV1TextToTPF(out, m_description);
  out.context().writeInt(m_layers.size());
  // An empty list is just its count of 0; readTPF likewise skips the array then.
  if (!m_layers.isEmpty()) out.context().writeInts(m_layers.data(), m_layers.size());
  out.endPacket();
}

void scene_graph_category::readTPF(tpf_read_interface& in) {
  scene_graph* graph = in.readReference<scene_graph>();
  const int index = in.context().readInt();
  scene_graph_category* category = graph ? graph->categoryBeingRead(index) : nullptr;
  if (!category) return in.context().invalidPacket();
  category->m_name = readV1LabelFromTPF(in);
  category->m_description = readV1TextFromTPF(in);
  // A reference to the category's own vector, so the indices are read straight into the table's
  // entry.
  kr::vector<int>& layers = category->m_layers;
  // The vector needs its full size first, as readInts fills existing elements.
  layers.setSize(in.readCount());
  if (!layers.isEmpty()) in.context().readInts(layers.data(), layers.size());
}

}  // namespace krModelDefn
