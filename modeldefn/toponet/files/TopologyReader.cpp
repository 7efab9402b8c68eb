/*
 * Rebuilds a topology and its history from packets, and hands it over only once it has been
 * checked. Packets fill a Draft: transactions claim bulletins, states claim transactions, and
 * links to what may come later are noted as uses. The topology's packet closes the draft: it
 * resolves the uses, checks tree, tags and flags, then steps through the whole history. After that
 * accept() passes topology and states to ReadInterface, and a new draft can begin.
 */
#include "modeldefn/toponet/files/TopologyReader.h"

#include <cstring>

#include "io/MemberPacketType.h"
#include "krLinear/packets.h"
#include "krString/packets.h"
#include "modeldefn/toponet/core/Invariants.h"
#include "modeldefn/toponet/files/PacketTypes.h"

namespace krModeling::CNetTopo {
namespace {

// Marks of records, beside the one that findBrokenInvariant uses.
constexpr std::uint8_t kAlive = 2, kCreated = 4;

void visitRecord(Entity entity, auto visit) {
  if (entity.asVertex()) visit(entity.as<VertexData>());
  if (entity.asEdge()) visit(entity.as<EdgeData>());
  if (entity.asCoedge()) visit(entity.as<CoedgeData>());
  if (entity.asLoop()) visit(entity.as<LoopData>());
  if (entity.asFace()) visit(entity.as<FaceData>());
}

}  // namespace

TopologyReader::TopologyReader(ReadInterface& owner, krNQ::ReadInterface& nqReader)
    : m_owner(owner), m_context(owner.getReadContext()), m_nqReader(nqReader) {}

TopologyReader::~TopologyReader() = default;

// Follows no link.
TopologyReader::Draft::~Draft() {
  // Null after accept(), when there is nothing to free. Otherwise links may be missing or wrong,
  // so the root and the counts are cleared before the topology goes, and `records` tells what to
  // free.
  if (!topology) return;
  topology->m_history.m_root = nullptr;
  std::apply([](auto&... lists) { ((lists.count = 0), ...); }, topology->m_lists);
  for (Entity record : records)
    visitRecord(record, [&]<class T>(T* r) { std::get<EntityList<T>>(topology->m_lists).free(r); });
}

// The order is part of what TopologyFileTest pins. Each pack is expanded as a whole, so the Create
// packets of all five kinds come before the first Delete packet.
template <class... Records>
void TopologyReader::registerRecordTypes(ioPacketRegistry& registry, TopologyReader* reader) {
  using R = TopologyReader;
  const auto add = [&](const char* word, const char* suffix, void (R::*read)()) {
    registry.supportedType(new ioMemberPacketType(packetName(word, suffix).c_str(), reader, read));
  };
  const auto addEdits = [&]<class... Values>() {
    (add(kPacketWord<Values>, "Edit", &R::readEdit<Values>), ...);
  };
  add("topology", "", &R::readTopology);
  (add(kPacketWord<Records>, "", &R::readRecord<Records>), ...);
  add("stateManager", "", &R::readStateManager);
  add("state", "", &R::readState);
  add("transaction", "", &R::readTransaction);
  (add(kPacketWord<Records>, "Create", &R::readLife<Records, false>), ...);
  (add(kPacketWord<Records>, "Delete", &R::readLife<Records, true>), ...);
  // The lambda has no argument from which Values could be deduced, so its operator is called by
  // name. Records*... stands for the edits of links: VertexData* is registered as vertexEdit.
  addEdits.template
  operator()<Records*..., bool, int, double, krLinear::Point, SplineRef, SurfaceRef>();
  add("attribute", "Edit", &R::readAttributeEdit);
}

void TopologyReader::registerTypes(ioPacketRegistry& registry, TopologyReader* reader) {
  registerRecordTypes<VertexData, EdgeData, CoedgeData, LoopData, FaceData>(registry, reader);
}

// ---- References

TopologyReader::Draft& TopologyReader::draft() {
  if (!m_draft) {
    // Made by the first packet that needs it. While it exists isComplete() is false, so a file
    // that ends before the topology's packet is refused.
    m_draft = std::make_unique<Draft>();
    m_draft->topology->m_history.clear();
  }
  return *m_draft;
}

// The caller runs on after a failed condition. Code that would then use a bad value must return or
// test good() itself, as readCount and readTransaction do.
void TopologyReader::require(bool condition) {
  if (!condition) m_context.invalidPacket();
}

void TopologyReader::define(int number, const std::type_info& type, void* address,
                            std::uint8_t* marks) {
  // Numbers are unique in the whole file, and 0 stands for null. A definition without a type is
  // one that the lookup has just made. The stamp m_numAccepted is 0 for the first topology and 1
  // for the second, which keeps links from crossing between them.
  Definition& definition = m_definitions[number];
  require(number != 0 && !definition.type);
  definition = {&type, address, marks, m_numAccepted};
}

template <class T>
void TopologyReader::definePacket(T* object, std::uint8_t* marks) {
  define(m_context.getPacketReference(), typeid(T), object, marks);
  m_context.definePacketReference(object);
}

// A record counts as its attributes too.
const TopologyReader::Definition* TopologyReader::find(int number,
                                                       const std::type_info& type) const {
  const auto place = m_definitions.find(number);
  if (place == m_definitions.end()) return nullptr;
  const std::type_info& found = *place.value().type;
  if (found == type) return &place.value();
  const bool isRecord = found == typeid(VertexData) || found == typeid(EdgeData) ||
                        found == typeid(CoedgeData) || found == typeid(LoopData) ||
                        found == typeid(FaceData);
  // The record's address is handed out unchanged, so the Attributes part must lie at the start of
  // each record type.
  return isRecord && type == typeid(Attributes) ? &place.value() : nullptr;
}

// An object of the draft that must have been read already.
template <class T>
T* TopologyReader::readEarlier() {
  const Definition* found = find(m_context.readReference(), typeid(T));
  const bool isOurs = found && found->draft == m_numAccepted;
  require(isOurs);
  return isOurs ? static_cast<T*>(found->address) : nullptr;
}

// What a bulletin changes, whose marks are asked for, must not be null.
void TopologyReader::readUse(const std::type_info& type, void* slot, std::uint8_t** marksSlot) {
  // Only notes the number and the slot; resolveUses fills it in, so a record's `next` may come
  // later in the file. Until then neither slot may move, whatever container it is in. Number 0
  // leaves the slot as it was, so it must start out null.
  const int number = m_context.readReference();
  require(number != 0 || !marksSlot);
  if (number != 0) draft().uses.push_back({number, &type, slot, marksSlot});
}

bool TopologyReader::resolveUses() {
  for (const Use& use : m_draft->uses) {
    const Definition* found = find(use.number, *use.type);
    // The copy below bypasses the type system, so the exact type is compared first: a slot gets an
    // address of its own type or the draft is refused.
    if (!found || found->draft != m_numAccepted) return false;
    std::memcpy(use.slot, &found->address, sizeof(void*));
    if (use.marksSlot) *use.marksSlot = found->marks;
  }
  return true;
}

int TopologyReader::readCount() {
  const int count = m_context.readInt();
  // With 10 bytes left a count of 11 is refused and read as 0, so a damaged number can't drive a
  // long loop.
  require(count >= 0 && count <= m_context.bytesLeft());
  return m_context.good() ? count : 0;
}

// ---- Packets

template <class T>
void TopologyReader::readValue(T& value) {
  if constexpr (std::is_pointer_v<T>)
    readUse(typeid(std::remove_pointer_t<T>), &value);
  else if constexpr (std::is_same_v<T, bool>)
    m_context.readBool(value);
  else if constexpr (std::is_same_v<T, int>)
    m_context.readInt(value);
  else if constexpr (std::is_same_v<T, double>)
    m_context.readDouble(value);
  else if constexpr (std::is_same_v<T, krLinear::Point>)
    krLinear::readPoint(m_context, value);
  else if constexpr (std::is_same_v<T, SplineRef>)
    m_nqReader.readNQCompactSplineHandle(value);
  else
    m_nqReader.readNQCompactSurfaceHandle(value);
}

template <class T>
void TopologyReader::readField(TrackedField<T>& field, int owner, std::uint8_t* marks) {
  const SubPacket group(m_context);
  // The address serves as that of a Field<T>, so that part must lie at the start of the tracked
  // field. The marks are those of the owning record, through which an edit of any of its fields
  // leads back to it. Fields of a list have none.
  define(m_context.readReference(), typeid(Field<T>), &field, marks);
  // Each field repeats its owner: the record's packet number, or 0 for the count and first of a
  // list.
  require(m_context.readReference() == owner);
  readValue(field);
}

template <class T>
void TopologyReader::readRecord() {
  T* record = std::get<EntityList<T>>(draft().topology->m_lists).allocate();
  // Noted before anything else is read, so ~Draft frees the record even if the rest of the packet
  // is bad.
  m_draft->records.push_back(EntityHandle(record));
  definePacket(record, &record->marks);

  m_context.startSubPacket();
  for (int left = readCount(); left > 0 && m_context.good(); --left) {
    krString::CString name;
    krOS::Uuid value;
    krString::readCString(m_context, name);
    krOS::readUuid(m_context, value);
    record->store(name, value);
  }
  m_context.endSubPacket();

  const auto read = [&](auto& field) {
    readField(field, m_context.getPacketReference(), &record->marks);
  };
  m_context.startSubPacket();
  read(record->next);
  read(record->prev);
  // The kind is stored beside the packet's name, and the two must agree.
  require(m_context.readInt() == T::kType);
  m_context.endSubPacket();
  const SubPacket group(m_context);
  forEachOwnField(*record, read);
}

// Takes the bulletin over.
TopologyReader::Change& TopologyReader::startBulletin(Bulletin* bulletin) {
  Change& change = draft().changes[bulletin];
  // Owned from here on, whatever fails below. When a transaction claims the bulletin this becomes
  // null, but the entry stays under the same key, where the checks find its kind and marks.
  change.unclaimed.reset(bulletin);
  // Defined as a Bulletin, not as the derived type, because that is what readTransaction asks for.
  definePacket(bulletin);
  const SubPacket group(m_context);
  m_context.readBool(bulletin->m_applied);
  return change;
}

template <class T>
void TopologyReader::readEdit() {
  auto* edit = new EditBulletin<T>(nullptr, T());
  Change& change = startBulletin(edit);
  const SubPacket group(m_context);
  readUse(typeid(Field<T>), &edit->m_field, &change.marks);
  // A pointer is noted as a use without marks: it may be null, and only the owner of the edited
  // field has to be alive, not the record that the value points to.
  readValue(edit->m_value);
}

template <class T, bool kDeletes>
void TopologyReader::readLife() {
  auto* life = new LifeBulletin<T, kDeletes>(&std::get<EntityList<T>>(draft().topology->m_lists));
  Change& change = startBulletin(life);
  change.kind = kDeletes ? Change::kDeletes : Change::kCreates;
  // Makes the slot whose address readUse keeps, so it has to come first, and no other may be added
  // before the uses are resolved.
  life->add(nullptr);
  const SubPacket group(m_context);
  readUse(typeid(T), &life->m_records[0], &change.marks);
  readUse(typeid(EntityList<T>), &life->m_list);
}

void TopologyReader::readAttributeEdit() {
  auto* edit = new AttributeBulletin(nullptr, {}, {});
  Change& change = startBulletin(edit);
  readUse(typeid(Attributes), &edit->m_attributes, &change.marks);
  krString::readCString(m_context, edit->m_name);
  krOS::readUuid(m_context, edit->m_value);
}

void TopologyReader::readTransaction() {
  auto* transaction = new Transaction;
  draft().unclaimedTransactions[transaction].reset(transaction);
  definePacket(transaction);
  readValue(transaction->m_target);
  const SubPacket group(m_context);
  for (int left = readCount(); left > 0; --left) {
    const auto place = m_draft->changes.find(readEarlier<Bulletin>());
    // A bulletin claimed before has a null `unclaimed`, so none gets into two transactions. The
    // count lets isOneTree notice one that is in none.
    if (place == m_draft->changes.end() || !place->second.unclaimed) return require(false);
    transaction->add(std::move(place->second.unclaimed));
    ++m_draft->numClaimedBulletins;
  }
}

void TopologyReader::readState() {
  m_context.startSubPacket();
  StateImpl* state = draft().states.emplace_back(new StateImpl(m_context.readInt())).get();
  m_context.endSubPacket();
  definePacket(state);
  readValue(state->m_parent);
  readValue(state->m_manager);
  const SubPacket group(m_context);
  for (int left = readCount(); left > 0; --left) {
    // Taking the entry out makes a second claim fail, so a transaction belongs to one state. Its
    // packet must come before the state's, whereas the parent is a use and may come later.
    auto claimed = m_draft->unclaimedTransactions.extract(readEarlier<Transaction>());
    if (!claimed) return require(false);
    state->m_transactions.push_back(std::move(claimed.mapped()));
  }
}

void TopologyReader::readStateManager() {
  StateManager& history = draft().topology->m_history;
  definePacket(&history);
  history.m_root = readEarlier<StateImpl>();
  history.m_current = readEarlier<StateImpl>();
  history.m_nextTag = m_context.readInt();
  history.m_freeTags.clear();
  const SubPacket group(m_context);
  for (int left = readCount(); left > 0; --left) history.m_freeTags.append(m_context.readInt());
}

void TopologyReader::readTopology() {
  Topology& topology = *draft().topology;
  definePacket(&topology);
  const auto forEachList = [&](auto read) {
    std::apply([&](auto&... lists) { (read(lists), ...); }, topology.m_lists);
  };
  m_context.startSubPacket();
  m_context.startSubPacket();
  // The lists get their numbers only here, after the Create and Delete packets have named them,
  // which is why readLife notes its list as a use.
  forEachList([&](auto& list) { define(m_context.readReference(), typeid(list), &list); });
  m_context.endSubPacket();
  forEachList([&](auto& list) {
    const SubPacket group(m_context);
    readField(list.count, 0, nullptr);
    readField(list.first, 0, nullptr);
  });
  m_context.startSubPacket();
  // The result isn't needed: the call demands that this draft's history has been read, which gives
  // the checks below a root and a present.
  readEarlier<StateManager>();
  m_context.endSubPacket();
  m_context.endSubPacket();

  // The order matters, as each check leans on those before it. isOneTree needs the resolved
  // parents and targets, and finds the open transaction for hasSoundFlags, which follows parents
  // up to the root and would not end in a cycle. areAllStatesSound then moves by the flags set
  // there.
  require(m_context.good() && resolveUses() && isOneTree() && hasSoundTags() && hasSoundFlags() &&
          areAllStatesSound());
  if (m_context.good()) accept();
}

// ---- Checks

// Whether the transactions form one tree; also finds the open one.
bool TopologyReader::isOneTree() {
  StateManager& history = m_draft->topology->m_history;
  if (!m_draft->unclaimedTransactions.empty() || !history.m_root || history.m_root->m_parent ||
      m_draft->numClaimedBulletins != m_draft->changes.size())
    return false;
  std::set<const StateImpl*> targets;
  for (const auto& state : m_draft->states) {
    if (state->m_manager != &history) return false;
    for (const auto& transaction : state->m_transactions) {
      const StateImpl* target = transaction->m_target;
      // Only the last transaction of the present state may lack a target. All others must lead to
      // a child that names this state as its parent, and that no other transaction leads to.
      if (!target && state.get() == history.m_current &&
          transaction == state->m_transactions.back())
        history.m_open = transaction.get();
      else if (!target || target->m_parent != state.get() || !targets.insert(target).second)
        return false;
    }
  }
  // The walk can't loop, since each target was met once and the root is none. A cycle apart from
  // the root makes it come up short: if a and b lead to each other, it finds 1 state of 3.
  return history.breadthFirst().size() == m_draft->states.size();
}

// Each tag that was ever given out is in use or free.
bool TopologyReader::hasSoundTags() const {
  const StateManager& history = m_draft->topology->m_history;
  kr::vector<int> tags = history.m_freeTags;
  for (const auto& state : m_draft->states) tags.append(state->getTag());
  // Sorted, the tags must be 0, 1, 2 and so on without gap or repeat. States 0, 1 and 3 with 2
  // free pass when the next tag is 4; a second 1 in place of the 2 fails at index 2.
  std::ranges::sort(tags);
  for (int i = 0; i < tags.size(); ++i)
    if (tags[i] != i) return false;
  return tags.size() == history.m_nextTag;
}

// Bulletins are applied exactly between the root and the present, which transactions learn here.
bool TopologyReader::hasSoundFlags() {
  const StateManager& history = m_draft->topology->m_history;
  for (const auto& state : m_draft->states)
    for (const auto& transaction : state->m_transactions)
      transaction->m_applied = transaction.get() == history.m_open;
  // If a has the children b and c, and c is the present, this marks the ways into c and a, but not
  // the one into b. The flags read with the bulletins must then agree.
  for (const StateImpl* state = history.m_current; state->m_parent; state = state->m_parent)
    (*state->incoming())->m_applied = true;
  for (const auto& state : m_draft->states)
    for (const auto& transaction : state->m_transactions)
      for (const auto& bulletin : transaction->bulletins())
        if (bulletin->isApplied() != transaction->m_applied) return false;
  return true;
}

// Marks the records that no bulletin creates. None is created twice, so each has one owner in each
// state.
bool TopologyReader::markRecordsOfRoot() {
  for (const auto& [bulletin, change] : m_draft->changes) {
    if (change.kind != Change::kCreates) continue;
    // Never null here: readUse refuses number 0 for a created record, and resolveUses has set the
    // marks.
    if (*change.marks & kCreated) return false;
    *change.marks |= kCreated;
  }
  for (Entity record : m_draft->records)
    visitRecord(record, [&](auto* r) {
      if (!(r->marks & kCreated)) r->marks |= kAlive, ++m_draft->numAlive;
    });
  return true;
}

// False when the transaction changes a record that pruning could free before it.
bool TopologyReader::advanceMarks(const Transaction& transaction) {
  // Three passes make the order within a transaction irrelevant: an edit may stand before the
  // creation of its record, or after its deletion, as long as both are in the same transaction.
  for (Change::Kind kind : {Change::kCreates, Change::kEdits, Change::kDeletes})
    for (const auto& bulletin : transaction.bulletins()) {
      const Change& change = m_draft->changes[bulletin.get()];
      // Edits of a list's count or first have no marks, as no record owns them.
      if (change.kind != kind || !change.marks) continue;
      if (kind == Change::kCreates) *change.marks |= kAlive, ++m_draft->numAlive;
      if (!(*change.marks & kAlive)) return false;
      if (kind == Change::kDeletes) *change.marks &= ~kAlive, --m_draft->numAlive;
    }
  return true;
}

void TopologyReader::retreatMarks(const Transaction& transaction) {
  for (const auto& bulletin : transaction.bulletins()) {
    const Change& change = m_draft->changes[bulletin.get()];
    // Only right after advanceMarks has succeeded. Flipping undoes both kinds: a creation had set
    // the mark, a deletion had cleared it. For a record created and deleted in one transaction the
    // two flips cancel out, and so do the changes of the count.
    if (change.kind == Change::kEdits) continue;
    *change.marks ^= kAlive;
    m_draft->numAlive += change.kind == Change::kDeletes ? 1 : -1;
  }
}

// The invariants hold, and the lists have exactly the records that are alive.
bool TopologyReader::isSoundState() const {
  const Topology& topology = *m_draft->topology;
  // Comes first, because the walk below relies on the links and counts of the lists.
  if (findBrokenInvariant(topology)) return false;
  int numListed = 0;
  const auto areAlive = [&](const auto& list) {
    numListed += list.count;
    for (auto* record = list.first; record; record = topology.after(record))
      if (!(record->marks & kAlive)) return false;
    return true;
  };
  return std::apply([&](const auto&... lists) { return (areAlive(lists) && ...); },
                    topology.m_lists) &&
         numListed == m_draft->numAlive;
}

// Depth first through the tree and back to the present. Nothing is freed meanwhile, so whatever the
// bulletins say, they swap values with fields of the right type.
bool TopologyReader::areAllStatesSound() {
  StateManager& history = m_draft->topology->m_history;
  StateImpl* present = history.m_current;
  // The open edits lie on top of the present state, so they must come off before the history can
  // move, and go on again last.
  if (history.m_open) history.m_open->revert();
  history.moveTo(history.m_root);
  // Open edits lead from the present to no state, which is null.
  const auto isSound = [&](const StateImpl* state) {
    // When only the present is kept, other states skip the full check. Their transactions are
    // still applied and their marks followed, as the present is reached through them.
    return (m_keepsOnlyPresent && state && state != present) || isSoundState();
  };
  if (!markRecordsOfRoot() || !isSound(history.m_root)) return false;

  std::vector<Transaction*> steps;  // each is met twice: to go down it, then to come back
  const auto addSteps = [&](const StateImpl* state) {
    for (const auto& transaction : state->m_transactions) steps.push_back(transaction.get());
  };
  // A stack of its own instead of recursion, so a long history can't exhaust the call stack. With
  // ta and tb leading from the root to two leaves, tb is applied, its state checked, and tb
  // reverted and dropped; then ta has its turn from the root again.
  for (addSteps(history.m_root); !steps.empty();) {
    Transaction& step = *steps.back();
    if (step.m_applied) {
      step.revert();
      retreatMarks(step);
      steps.pop_back();
    } else {
      step.apply();
      // The marks must follow the step before the check, which compares the lists with them. A
      // failure leaves marks and fields halfway, which is fine as the draft is never accepted
      // then.
      if (!advanceMarks(step) || !isSound(step.m_target)) return false;
      if (step.m_target) addSteps(step.m_target);
    }
  }
  history.moveTo(present);
  if (history.m_open) history.m_open->apply();
  return true;
}

void TopologyReader::accept() {
  // The marks served the checks alone, so the records leave with none.
  for (Entity record : m_draft->records) visitRecord(record, [](auto* r) { r->marks = 0; });
  for (auto& state : m_draft->states) state.release();  // they are the history's
  Topology* topology = m_draft->topology.release();
  m_draft.reset();
  // From now on the definitions of this topology carry an older stamp: readEarlier refuses them,
  // so the next draft can't link into it.
  ++m_numAccepted;
  // addState takes a reference to each state before the topology is handed over.
  for (StateImpl* state : topology->m_history.breadthFirst()) m_owner.addState(state);
  m_owner.finalize(topology);
}

// ---- ReadInterface

ReadInterface::ReadInterface(ioReadContext& context, krNQ::ReadInterface& nqReader)
    : ioClientReadContext(context), m_reader(new TopologyReader(*this, nqReader)) {}

// The oldest states go first: their transactions are dropped, where the youngest's would be merged.
ReadInterface::~ReadInterface() {
  // accept() stored the states breadth first, so going forward releases parents before their
  // children. The vector's own destructor is not relied on for that order.
  for (auto it = m_states.begin(); it != m_states.end(); ++it)
    for (kr::Reference<State>& state : it.value()) state.reset();
}

bool ReadInterface::isComplete() const { return !m_reader->hasDraft(); }

void ReadInterface::addState(kr::Reference<State> state) { m_states[nullptr].append(state); }

void ReadInterface::finalize(Topology* topology) {
  // The states waited under null for their topology. That key is removed, so getStateMap() has no
  // null topology, and read() can take ownership of each key.
  m_states[topology].swap(m_states[nullptr]);
  m_states.eraseMatching(nullptr);
}

Entity ReadInterface::readEntity() {
  // The kind comes first and picks the type that the reference must have. For an unknown kind no
  // reference is read, and the entity is null.
  const SubPacket group(getReadContext());
  switch (getReadContext().readInt()) {
    case kVertexType:
      return Vertex(m_reader->readAccepted<VertexData>());
    case kEdgeType:
      return Edge(m_reader->readAccepted<EdgeData>());
    case kCoedgeType:
      return Coedge(m_reader->readAccepted<CoedgeData>());
    case kLoopType:
      return Loop(m_reader->readAccepted<LoopData>());
    case kFaceType:
      return Face(m_reader->readAccepted<FaceData>());
    default:
      return {};
  }
}

kr::Reference<State> ReadInterface::readStateHandle() {
  return m_reader->readAccepted<StateImpl>();
}

void ReadInterface::registerTypes(ioPacketRegistry& registry, ReadInterface* reader) {
  TopologyReader::registerTypes(registry, reader ? reader->m_reader.get() : nullptr);
}

void registerTypes(ioPacketRegistry& registry, ReadInterface* reader) {
  ReadInterface::registerTypes(registry, reader);
}

}  // namespace krModeling::CNetTopo
