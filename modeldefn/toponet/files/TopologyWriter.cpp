// The packets of a topology. A packet that is started inside another comes before it in the file,
// so records come first, then bulletins, transactions, states, their manager and the topology.
// Every tracked field defines a reference number, by which bulletins name it.
#include "io/WriteContext.h"
#include "krLinear/packets.h"
#include "krString/packets.h"
#include "modeldefn/toponet/files/PacketTypes.h"
#include "modeldefn/toponet/files/TopologyFile.h"

namespace krModeling::CNetTopo {
namespace {

// Writes only a reference number, keyed by address: the pointer must be the very one under which
// the object's packet or field is defined.
void use(WriteInterface& out, const void* object) {
  out.getWriteContext().writeReference(object, false);
}

// Pointers go out as references, so linked records don't nest. The last branch has no test: a new
// type needs a branch above it, or it's taken for a surface handle.
template <class T>
void writeValue(WriteInterface& out, const T& value) {
  ioWriteContext& context = out.getWriteContext();
  if constexpr (std::is_pointer_v<T>)
    use(out, value);
  else if constexpr (std::is_same_v<T, bool>)
    context.writeBool(value);
  else if constexpr (std::is_same_v<T, int>)
    context.writeInt(value);
  else if constexpr (std::is_same_v<T, double>)
    context.writeDouble(value);
  else if constexpr (std::is_same_v<T, krLinear::Point>)
    krLinear::writePoint(context, value);
  else if constexpr (std::is_same_v<T, SplineRef>)
    out.nqWriter().writeNQCompactSplineHandle(value);
  else
    out.nqWriter().writeNQCompactSurfaceHandle(value);
}

// A value in a group of its own.
template <class T>
void writeGroup(WriteInterface& out, const T& value) {
  const SubPacket group(out.getWriteContext());
  writeValue(out, value);
}

// The number belongs to the field's own address, by which EditBulletin names m_field. The owner
// tells the reader whose field it is; the fields of a list have none and pass null.
template <class T>
void writeField(WriteInterface& out, const void* owner, const TrackedField<T>& field) {
  const SubPacket group(out.getWriteContext());
  out.getWriteContext().writeReference(&field, true);
  use(out, owner);
  writeValue(out, field);
}

void writeAttributes(ioWriteContext& context, const Attributes::Map& attributes) {
  const SubPacket group(context);
  context.writeInt(attributes.size());
  for (auto it = attributes.begin(); it != attributes.end(); ++it) {
    krString::writeCString(context, it.key());
    krOS::writeUuid(context, it.value());
  }
}

// The packet is keyed by the record's address, the one that pointers in other records are written
// from.
template <class T>
void writeRecord(WriteInterface& out, const T* record) {
  static const std::string name = packetName(kPacketWord<T>);
  ioWriteContext& context = out.getWriteContext();
  context.startPacket(name.c_str(), record);
  writeAttributes(context, record->attributes());
  context.startSubPacket();
  writeField(out, record, record->next);
  writeField(out, record, record->prev);
  context.writeInt(T::kType);
  context.endSubPacket();
  context.startSubPacket();
  forEachOwnField(*record, [&](const auto& field) { writeField(out, record, field); });
  context.endSubPacket();
  context.endPacket();
}

template <class T>
void writeList(WriteInterface& out, const EntityList<T>& list) {
  const SubPacket group(out.getWriteContext());
  writeField(out, nullptr, list.count);
  writeField(out, nullptr, list.first);
}

void writeTransaction(WriteInterface& out, const Transaction& transaction) {
  ioWriteContext& context = out.getWriteContext();
  context.startPacket(packetName("transaction").c_str(), &transaction);
  use(out, transaction.target());
  context.startSubPacket();
  int count = 0;
  // A life bulletin writes a packet and a reference for each record, so bulletins can't simply be
  // counted: an edit and a creation of three records must give 4.
  for (const auto& bulletin : transaction.bulletins()) count += bulletin->numPackets();
  context.writeInt(count);
  for (const auto& bulletin : transaction.bulletins()) bulletin->writePF(out);
  context.endSubPacket();
  context.endPacket();
}

}  // namespace

template <class T>
void EditBulletin<T>::writePF(WriteInterface& out) const {
  static const std::string name = packetName(kPacketWord<T>, "Edit");
  ioWriteContext& context = out.getWriteContext();
  context.startPacket(name.c_str(), this);
  writeGroup(out, isApplied());
  context.startSubPacket();
  use(out, m_field);
  writeValue(out, m_value);
  context.endSubPacket();
  context.endPacket();
  // Lands in the packet that is still open around this one, so a bulletin must be written from
  // inside its transaction's group.
  use(out, this);
}

void AttributeBulletin::writePF(WriteInterface& out) const {
  ioWriteContext& context = out.getWriteContext();
  context.startPacket(packetName("attribute", "Edit").c_str(), this);
  writeGroup(out, isApplied());
  use(out, m_attributes);
  krString::writeCString(context, m_name);
  krOS::writeUuid(context, m_value);
  context.endPacket();
  use(out, this);
}

// A packet for each record, known by the address of its place here.
template <class T, bool kDeletes>
void LifeBulletin<T, kDeletes>::writePF(WriteInterface& out) const {
  static const std::string name = packetName(kPacketWord<T>, kDeletes ? "Delete" : "Create");
  ioWriteContext& context = out.getWriteContext();
  // The loop variable must stay a reference: &record is then a place in m_records, different for
  // each record. A copy would give a local's address, and the record's own address already stands
  // for the record's packet.
  for (T* const& record : m_records) {
    // The walk in Topology::writePF reaches only what hangs on the topology now, so records kept
    // by the bulletin are written here, ahead of the packet that refers to them.
    if (ownsRecords()) writeRecord(out, record);
    context.startPacket(name.c_str(), &record);
    writeGroup(out, isApplied());
    context.startSubPacket();
    use(out, record);
    use(out, m_list);
    context.endSubPacket();
    context.endPacket();
    use(out, &record);
  }
}

// writePF has its body only here, so each value or record type used with a bulletin needs its
// line, or the program won't link.
template class EditBulletin<VertexData*>;
template class EditBulletin<EdgeData*>;
template class EditBulletin<CoedgeData*>;
template class EditBulletin<LoopData*>;
template class EditBulletin<FaceData*>;
template class EditBulletin<bool>;
template class EditBulletin<int>;
template class EditBulletin<double>;
template class EditBulletin<krLinear::Point>;
template class EditBulletin<SplineRef>;
template class EditBulletin<SurfaceRef>;
template class LifeBulletin<VertexData, false>;
template class LifeBulletin<VertexData, true>;
template class LifeBulletin<EdgeData, false>;
template class LifeBulletin<EdgeData, true>;
template class LifeBulletin<CoedgeData, false>;
template class LifeBulletin<CoedgeData, true>;
template class LifeBulletin<LoopData, false>;
template class LifeBulletin<LoopData, true>;
template class LifeBulletin<FaceData, false>;
template class LifeBulletin<FaceData, true>;

void StateImpl::writePF(WriteInterface& out) const {
  ioWriteContext& context = out.getWriteContext();
  context.startPacket(packetName("state").c_str(), this);
  writeGroup(out, getTag());
  use(out, m_parent);
  // Used before it's defined, as the manager's packet comes after its states.
  use(out, m_manager);
  context.startSubPacket();
  context.writeInt(int(m_transactions.size()));
  for (const auto& transaction : m_transactions) {
    writeTransaction(out, *transaction);
    use(out, transaction.get());
  }
  context.endSubPacket();
  context.endPacket();
}

// Breadth-first order puts a parent before its children, so m_parent refers to a state already
// written.
void StateManager::writePF(WriteInterface& out) const {
  for (const StateImpl* state : breadthFirst()) state->writePF(out);
  ioWriteContext& context = out.getWriteContext();
  context.startPacket(packetName("stateManager").c_str(), this);
  use(out, m_root);
  use(out, m_current);
  context.writeInt(m_nextTag);
  context.startSubPacket();
  context.writeInt(m_freeTags.size());
  for (int tag : m_freeTags) context.writeInt(tag);
  context.endSubPacket();
  context.endPacket();
}

// Coedges are written with their edge and loops with their face, so walks over three lists reach
// all five kinds of record.
void Topology::writePF(WriteInterface& out) const {
  for (Vertex vertex = firstVertex(); vertex; vertex = next(vertex))
    writeRecord(out, vertex.data());
  for (Edge edge = firstEdge(); edge; edge = next(edge)) {
    writeRecord(out, edge.data());
    for (EdgeCoedgeIterator it(edge); it.valid(); it.next()) writeRecord(out, it.coedge().data());
  }
  for (Face face = firstFace(); face; face = next(face)) {
    writeRecord(out, face.data());
    for (FaceLoopIterator it(face); it.valid(); it.next()) writeRecord(out, it.loop().data());
  }
  m_history.writePF(out);

  ioWriteContext& context = out.getWriteContext();
  context.startPacket(packetName("topology").c_str(), this);
  context.startSubPacket();
  context.startSubPacket();
  // Gives each list its number ahead of the lists' contents. Life bulletins, written earlier with
  // the history, have already used these numbers through m_list.
  std::apply([&](const auto&... lists) { (context.writeReference(&lists, true), ...); }, m_lists);
  context.endSubPacket();
  std::apply([&](const auto&... lists) { (writeList(out, lists), ...); }, m_lists);
  writeGroup(out, &m_history);
  context.endSubPacket();
  context.endPacket();
}

// The type goes first because a number alone doesn't tell it. The topology must be written before,
// as readAccepted gives null for what no accepted topology holds.
void WriteInterface::writeEntity(Entity entity) {
  const SubPacket group(getWriteContext());
  getWriteContext().writeInt(entity.getType());
  use(*this, entity);
}

// The cast gives the address under which StateImpl::writePF starts its packet; a pointer to the
// State base may differ from it.
void WriteInterface::writeStateHandle(kr::Reference<State> state) {
  use(*this, static_cast<StateImpl*>(state.get()));
}

}  // namespace krModeling::CNetTopo
