/*
 * Carries objects between memory and the packets of one partition. On both sides a registry maps a
 * class to its packet type, and until one is set each lookup gives null. When writing, startPacket
 * looks the type up and passes it to the context with the address that is to be defined. When
 * reading, bind enters an object under a number with its root type and runs the actions that
 * whenBound put off for it; find compares that root before a pointer is cast.
 */
#include "modelbase/tpf/tpf_interface.h"

#include "image/ImagePackets.h"
#include "krGeom/packets.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_packet_registry.h"

namespace krModelDefn {

tpf_interface::tpf_interface(tpf* file, bool isReader) : m_file(file), m_isReader(isReader) {}
tpf_interface::~tpf_interface() = default;

bool tpf_interface::isModelPartition() const { return m_file->isModelPartition(); }
bool tpf_interface::isLevelOfDetailPartition() const { return m_file->isLevelOfDetailPartition(); }
bool tpf_interface::isSplineFitPartition() const { return m_file->isSplineFitPartition(); }
bool tpf_interface::isFileTexturePartition() const { return m_file->isFileTexturePartition(); }
bool tpf_interface::isBitmapTextureDataPartition() const {
  return m_file->isBitmapTextureDataPartition();
}

const tpf_packet_base* tpf_interface::getPacketType(const std::type_info& type) const {
  return m_registry ? m_registry->getPacketType(type) : nullptr;
}

const char* tpf_interface::getPacketName(const std::type_info& type) const {
  const tpf_packet_base* const packetType = getPacketType(type);
  return packetType ? packetType->getName() : nullptr;
}

tpf_write_interface::tpf_write_interface(tpf* file, ioWriteContext* context)
    : tpf_interface(file, false), m_context(context) {}
// Both members point to one object: m_context owns it, and m_hash gives no_edit access to its hash
// functions.
tpf_write_interface::tpf_write_interface(tpf* file, ioHashContext* context)
    : tpf_interface(file, false), m_context(context), m_hash(context) {}
tpf_write_interface::~tpf_write_interface() = default;

// The registry gets null for its input and so can't reach the context. It is useRegistry that
// brings the two together.
tpf_packet_registry* tpf_write_interface::createRegistry(tpf_file_type type) {
  m_ownRegistry = std::make_unique<tpf_packet_registry>(nullptr, type);
  return m_registry = m_ownRegistry.get();
}

void tpf_write_interface::useRegistry(tpf_packet_registry* registry) {
  m_registry = registry;
  m_context->associateRegistry(registry);
}

void tpf_write_interface::startPacket(const entity* written, bool define) {
  // typeid looks at the object itself, so a label passed as an entity gets the packet type of
  // label.
  startPacket(typeid(*written), define ? written : nullptr);
}

void tpf_write_interface::startPacket(const std::type_info& type, const void* defined) {
  const tpf_packet_base* const packetType = getPacketType(type);
  if (!packetType) getTPF()->fail(tpfInternalError);
  m_context->startPacket(packetType, defined);
}

int tpf_write_interface::writePart(const entity* part) {
  // The part's packet must lie ahead of the reference, because a reader gets null for a number
  // whose packet it hasn't met. For null only the reference is written.
  if (part) part->writeTPF(*this, true);
  return writeReference(part);
}

void tpf_write_interface::writePassing(bool flag) {
  const no_edit all(*this);
  m_context->writeBool(flag);
}

// The mesh library defines its meshes in the context only. This gives them a typed binding too.
class tpf_read_interface::mesh_binder : public ioClientReadContext {
 public:
  explicit mesh_binder(tpf_read_interface& in) : ioClientReadContext(in.context()), m_in(in) {}

  void prePacketRead() override { m_before = lastMesh(); }
  void postPacketRead() override {
    // A changed last mesh means that this packet held one. It is bound here, while
    // getPacketReference still gives that packet's number.
    if (lastMesh() != m_before) m_in.define<krGeom::CompactMesh>(lastMesh());
  }

 private:
  krGeom::CompactMesh* lastMesh() const {
    return m_in.getRegistry()->getMeshReadInterface()->getLastMesh(true);
  }

  tpf_read_interface& m_in;
  krGeom::CompactMesh* m_before = nullptr;
};

tpf_read_interface::tpf_read_interface(tpf* file, ioReadContext* context)
    : tpf_interface(file, true), m_context(context) {}

// Parts are read before their owners. So, going backwards, each dies on its own, and no chain in a
// file can make the destructors nest deeply.
tpf_read_interface::~tpf_read_interface() {
  // An action may have captured things that refer to kept objects, so the actions go first.
  m_waiting.clear();
  while (!m_kept.isEmpty()) m_kept.eraseBack();
  // Left alone, this member of the base class would be destroyed after m_context, which belongs to
  // the derived class.
  m_ownRegistry.reset();  // it refers to the context
}

tpf_packet_registry* tpf_read_interface::createRegistry(tpf_file_type type) {
  m_ownRegistry = std::make_unique<tpf_packet_registry>(this, type);
  return m_registry = m_ownRegistry.get();
}

void tpf_read_interface::useRegistry(tpf_packet_registry* registry) {
  m_registry = registry;
  m_context->associateRegistry(registry);
}

void tpf_read_interface::readFile() {
  mesh_binder client(*this);
  m_context->readFile(client);
}

int tpf_read_interface::readCount(int bytesEach) {
  const int count = std::max(m_context->readInt(), 0);
  // The product is taken in 64 bits: a count of 2,000,000,000 at 8 bytes each asks for
  // 16,000,000,000, which an int can't hold. With 100 bytes left the packet is invalid, before a
  // caller sizes anything by the count.
  if (std::int64_t{count} * bytesEach <= m_context->bytesLeft()) return count;
  m_context->invalidPacket();
  return 0;
}

void tpf_read_interface::keep(const kr::ReferenceCount* object) {
  if (object) m_kept.append(object);
}

void tpf_read_interface::bind(int number, void* object, const std::type_info& root) {
  if (number == 0) return;
  // The definition comes before the actions, since they look the object up by this number.
  m_context->defineReference(number, object, root);
  while (!m_waiting.empty()) {
    // Each action is taken out before it runs, as it may itself bind or wait and so change the
    // map. With two waiting for 5, the third round finds none and ends the loop.
    const auto waiting = m_waiting.extract(number);
    if (!waiting) break;
    waiting.mapped()();
  }
}

void* tpf_read_interface::find(int number, const std::type_info& root) {
  const ioReadContext::Definition found = m_context->getDefinition(number);
  if (found.type && *found.type == root) return found.object;
  // A number without an object gives a plain null. An object under another root makes the packet
  // invalid, as a cast from void* would not notice the difference.
  if (found.object) m_context->invalidPacket();
  return nullptr;
}

void tpf_read_interface::whenBound(int number, std::function<void()> action) {
  const std::type_info* const type = m_context->getDefinition(number).type;
  if (type && *type != typeid(void))  // what others define is of no type that could be asked for
    action();
  else if (number != 0)
    m_waiting.emplace(number, std::move(action));
}

krGeom::CompactMesh* tpf_read_interface::readMeshReference() {
  return readReference<krGeom::CompactMesh>();
}

krImage::Image* tpf_read_interface::readImageReference() {
  void* const object = m_context->readReferenceUsage();
  // Images don't come through define, so there is no root type to compare; imageAt has to tell
  // whether the object is one.
  krImage::Image* const image = krImage::packetFile::ReadInterface::imageAt(*m_context, object);
  if (object && !image) m_context->invalidPacket();
  return image;
}

void tpf_read_interface::setTPFDynamicHeader(const kr::Reference<tpf_dynamic_header>& header) {
  keep(header.get());
  m_dynamicHeader = header.get();
}

}  // namespace krModelDefn
