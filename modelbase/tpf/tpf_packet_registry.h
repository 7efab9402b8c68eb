#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

#include "io/PacketType.h"
#include "modelbase/tpf/tpf_types.h"

namespace krGeom::packetFile {
class ReadInterface;
}
namespace krImage::packetFile {
class ReadInterface;
}

namespace krModelDefn {

class tpf_packet_type_decl;
class tpf_read_interface;

using tpf_reader = void (*)(tpf_read_interface&);

// "kr.tovra." and both parts.
krString::CString tpf_packet_name(const char* group, const char* name);

// A kind of packet, with the function that reads it and the class, if any, that is written as it.
class tpf_packet_base : public ioPacketType {
 public:
  tpf_packet_base(const std::type_info& type, const char* group, const char* name,
                  tpf_reader reader)
      : tpf_packet_base(&type, tpf_packet_name(group, name), reader) {}
  tpf_packet_base(const std::type_info& type, const char* name, tpf_reader reader)
      : tpf_packet_base(type, "", name, reader) {}
  tpf_packet_base(const char* group, const char* name, tpf_reader reader)
      : tpf_packet_base(nullptr, tpf_packet_name(group, name), reader) {}
  tpf_packet_base(const char* name, tpf_reader reader) : tpf_packet_base("", name, reader) {}

  const std::type_info* getType() const { return m_type; }
  void read(ioClientReadContext&) override { m_reader(*m_input); }

 private:
  friend class tpf_packet_registry;

  tpf_packet_base(const std::type_info* type, const krString::CString& fullName, tpf_reader reader)
      : ioPacketType(fullName.asChar()), m_reader(reader), m_type(type) {}

  tpf_reader m_reader;
  tpf_read_interface* m_input = nullptr;
  const std::type_info* m_type;
};

template <class T>
class tpf_packet : public tpf_packet_base {
 public:
  tpf_packet(const char* group, const char* name)
      : tpf_packet_base(typeid(T), group, name, &T::readTPF) {}
  explicit tpf_packet(const char* name) : tpf_packet("", name) {}
};

// The packet types of one partition while it is written or read. It owns what is added.
class tpf_packet_registry : public ioPacketRegistry {
 public:
  tpf_packet_registry(tpf_read_interface* input, tpf_file_type type);  // null for writing
  ~tpf_packet_registry() override;

  // Those of all declarations, then meshes and images where the partition may hold them.
  void registerAllTypes() override;

  void add(tpf_packet_base* type);  // of two for one class, the later is written
  // These take the name as it stands. What a reader defines through the bare context is out of
  // reach for tpf_read_interface::readReference.
  void add(const char* name, tpf_reader reader);
  void add(const char* name, void (*reader)(ioReadContext&));

  const tpf_packet_base* getPacketType(const std::type_info& type) const;  // null for none
  krGeom::packetFile::ReadInterface* getMeshReadInterface() const { return m_meshes.get(); }

  static void registerInitializer(tpf_packet_type_decl* declaration);

 private:
  const tpf_file_type m_partitionType;
  tpf_read_interface* const m_input;
  std::unordered_map<std::type_index, const tpf_packet_base*> m_byClass;
  std::unique_ptr<krGeom::packetFile::ReadInterface> m_meshes;
  std::unique_ptr<krImage::packetFile::ReadInterface> m_images;
};

// As long as one lives, it is asked for its packet types whenever a partition is written or read.
// Make and destroy them while no file is at work, usually as static objects. The library's own
// types stand in packet_types.cpp.
class tpf_packet_type_decl {
 public:
  virtual ~tpf_packet_type_decl();
  tpf_packet_type_decl(const tpf_packet_type_decl&) = delete;
  tpf_packet_type_decl& operator=(const tpf_packet_type_decl&) = delete;

  virtual void registerPacketTypes(tpf_packet_registry* registry, tpf_file_type type) = 0;

 protected:
  tpf_packet_type_decl() { tpf_packet_registry::registerInitializer(this); }
};

}  // namespace krModelDefn
