/*
 * Gathers the packet types that one partition can hold. Declarations enter themselves in a list
 * shared by the whole process and leave it when destroyed; registerAllTypes walks that list and
 * lets each one add its types. What is added goes to the base registry, and a type with a class
 * also goes into m_byClass, where the interfaces look it up by typeid.
 */
#include "modelbase/tpf/tpf_packet_registry.h"

#include <vector>

#include "image/ImagePackets.h"
#include "krGeom/packets.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

// Never freed, so that declarations of any library can come and go at any time.
std::vector<tpf_packet_type_decl*>& declarations() {
  // Made on first use, so a static declaration in another source file can enter itself before the
  // statics of this one are set up.
  static auto* const sDeclarations = new std::vector<tpf_packet_type_decl*>;
  return *sDeclarations;
}

class simpleTPFReader : public ioPacketType {
 public:
  simpleTPFReader(const char* name, void (*reader)(ioReadContext&))
      : ioPacketType(name), m_reader(reader) {}
  void read(ioClientReadContext& client) override { m_reader(client.getReadContext()); }

 private:
  void (*m_reader)(ioReadContext&);
};

}  // namespace

krString::CString tpf_packet_name(const char* group, const char* name) {
  return krString::CString("kr.tovra.") + group + name;
}

tpf_packet_registry::tpf_packet_registry(tpf_read_interface* input, tpf_file_type type)
    : ioPacketRegistry(input != nullptr), m_partitionType(type), m_input(input) {
  if (!input) return;
  m_meshes = std::make_unique<krGeom::packetFile::ReadInterface>(input->context());
  m_images = std::make_unique<krImage::packetFile::ReadInterface>(input->context());
}

tpf_packet_registry::~tpf_packet_registry() = default;

void tpf_packet_registry::registerAllTypes() {
  // A declaration made or destroyed during this loop would invalidate its iterators.
  for (tpf_packet_type_decl* declaration : declarations())
    declaration->registerPacketTypes(this, m_partitionType);
  if (m_partitionType == tpfModelPartition || m_partitionType == tpfLevelOfDetailPartition)
    krGeom::packetFile::registerTypes(this, m_meshes.get());
  if (m_partitionType == tpfModelPartition || m_partitionType == tpfBitmapTexturePartition)
    krImage::packetFile::registerTypes(this, m_images.get());
}

void tpf_packet_registry::add(tpf_packet_base* type) {
  // Must be set before a packet arrives, because read dereferences it. It is null in a registry
  // for writing.
  type->m_input = m_input;
  supportedType(type);
  if (type->getType()) m_byClass[*type->getType()] = type;
}

void tpf_packet_registry::add(const char* name, tpf_reader reader) {
  // Passing a CString picks the private constructor, which puts no prefix before the name. Without
  // a class, the type can be read but getPacketType never finds it.
  add(new tpf_packet_base(nullptr, krString::CString(name), reader));
}

void tpf_packet_registry::add(const char* name, void (*reader)(ioReadContext&)) {
  supportedType(new simpleTPFReader(name, reader));
}

const tpf_packet_base* tpf_packet_registry::getPacketType(const std::type_info& type) const {
  const auto found = m_byClass.find(type);
  return found == m_byClass.end() ? nullptr : found->second;
}

void tpf_packet_registry::registerInitializer(tpf_packet_type_decl* declaration) {
  declarations().push_back(declaration);
}

tpf_packet_type_decl::~tpf_packet_type_decl() { std::erase(declarations(), this); }

}  // namespace krModelDefn
