#pragma once

#include <functional>
#include <memory>
#include <typeinfo>
#include <unordered_map>
#include <vector>

#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "kr/vector.h"
#include "modelbase/entity/entity.h"
#include "modelbase/tpf/tpf_types.h"

namespace krGeom {
class CompactMesh;
}
namespace krImage {
class Image;
}

// What an object gets to write or read itself. An interface serves one partition.
//
//   void thing::writeDataToTPF(tpf_write_interface& out) const {
//     entity::writeDataToTPF(out);
//     const sub_packet group(out);
//     out.writePart(m_name.get());
//     out.context().writeDouble(m_size);
//   }
//   bool thing::readDataFromTPF(tpf_read_interface& in) {
//     if (!entity::readDataFromTPF(in)) return false;
//     const sub_packet group(in);
//     m_name.hold(in.readReference<label>());
//     m_size = in.context().readDouble();
//     return true;
//   }
//   void thing::readTPF(tpf_read_interface& in) { in.defineAndRead(new thing(in)); }
namespace krModelDefn {

class model;
class persistent_entity;
class scene_node;
class tpf;
class tpf_dynamic_header;
class tpf_packet_base;
class tpf_packet_registry;

class tpf_interface : public kr::ReferenceCount {
 public:
  ~tpf_interface() override;

  // The interface owns the registry that it creates.
  virtual tpf_packet_registry* createRegistry(tpf_file_type type) = 0;
  virtual void useRegistry(tpf_packet_registry* registry) = 0;
  tpf_packet_registry* getRegistry() const { return m_registry; }

  tpf* getTPF() const { return m_file; }
  bool isReader() const { return m_isReader; }

  bool isModelPartition() const;
  bool isLevelOfDetailPartition() const;
  bool isSplineFitPartition() const;
  bool isFileTexturePartition() const;
  bool isBitmapTextureDataPartition() const;

  // Both null for a class that this partition can't hold.
  const tpf_packet_base* getPacketType(const std::type_info& type) const;
  const char* getPacketName(const std::type_info& type) const;

 protected:
  tpf_interface(tpf* file, bool isReader);

  std::unique_ptr<tpf_packet_registry> m_ownRegistry;
  tpf_packet_registry* m_registry = nullptr;

 private:
  tpf* const m_file;
  const bool m_isReader;
};

// Objects are known by their addresses: entities as `const entity*`, nodes as `const scene_node*`.
// A packet that is started inside another lies ahead of it in the file.
class tpf_write_interface : public tpf_interface {
 public:
  tpf_write_interface(tpf* file, ioWriteContext* context);  // takes the context over
  tpf_write_interface(tpf* file, ioHashContext* context);   // for counting edits, see no_edit
  ~tpf_write_interface() override;

  tpf_packet_registry* createRegistry(tpf_file_type type) override;
  void useRegistry(tpf_packet_registry* registry) override;

  ioWriteContext& context() const { return *m_context; }
  ioHashContext* getHash() const { return m_hash; }  // null when a file is written

  void setModel(const model* written) { m_model = written; }
  const model* getModel() const { return m_model; }

  // A class without a packet type makes the file fail with tpfInternalError.
  void startPacket(const entity* written, bool define);
  template <class T>
  requires std::is_base_of_v<scene_node, T>
  void startPacket(const T* node) {
    startPacket(typeid(*node), static_cast<const scene_node*>(node));
  }
  void startPacket(const persistent_entity* record);
  void startPacket(const std::type_info& type, const void* defined);  // null defines nothing
  void endPacket() { m_context->endPacket(); }

  // These take null and return the reference's number.
  int writeReference(const entity* referred) { return m_context->writeReference(referred, false); }
  int writePart(const entity* part);  // its packet, unless written already, and a reference
  void writePassing(bool flag);       // which is no_edit

 private:
  const std::unique_ptr<ioWriteContext> m_context;
  ioHashContext* const m_hash = nullptr;
  const model* m_model = nullptr;
};

// Nothing in a file is trusted. References are therefore bound and read through this class, which
// knows the type of each: one to an object of another type gives null, and the file is corrupt.
//
// Entities are known as such. Another object is bound as the root class of its family, and read by
// naming that root: define<scene_node>(part), readReference<scene_node_part, scene_node>().
class tpf_read_interface : public tpf_interface {
  template <class T>
  using root_of = std::conditional_t<std::is_base_of_v<entity, T>, entity, T>;

 public:
  tpf_read_interface(tpf* file, ioReadContext* context);  // takes the context over
  ~tpf_read_interface() override;

  tpf_packet_registry* createRegistry(tpf_file_type type) override;
  void useRegistry(tpf_packet_registry* registry) override;

  ioReadContext& context() const { return *m_context; }
  void readFile();  // every packet, through its type's reader

  // A number of items that take at least `bytesEach` bytes of this chunk (2 in a text file, 1 for a
  // character). 0 for a negative one; 0 and a corrupt file if they can't all be there.
  int readCount(int bytesEach = 1);

  // Bind an object to the packet at hand, or to a number that was read. What is counted is kept
  // alive as long as the interface; anything else must live that long.
  void defineEntity(entity* defined) { define<entity>(defined); }
  template <class Root>
  void define(std::type_identity_t<Root>* object) {
    define<Root>(m_context->getPacketReference(), object);
  }
  template <class Root>
  void define(int number, std::type_identity_t<Root>* object) {
    static_assert(std::is_same_v<Root, root_of<Root>>, "entities are bound as `entity`");
    if constexpr (std::is_base_of_v<kr::ReferenceCount, Root>) keep(object);
    bind(number, object, typeid(Root));
  }
  void keep(const kr::ReferenceCount* object);  // alive, without a number

  // The usual bodies of a readTPF.
  template <class T>
  T* defineAndRead(T* created) {
    defineEntity(created);
    created->readDataFromTPF(*this);
    return created;
  }
  template <class T>
  T* readAndDefine(T* created) {
    const kr::Reference<T> hold(created);
    created->readDataFromTPF(*this);
    defineEntity(created);
    return created;
  }

  // For an entity that is of no use without its parts: if reading answers false, the packet's
  // number stands for null.
  void readAndDefineIfWhole(const kr::Reference<entity>& created) {
    defineEntity(created->readDataFromTPF(*this) ? created.get() : nullptr);
  }

  // Null for the null reference and as long as the object's packet has not been read.
  template <class T, class Root = root_of<T>>
  T* readReference() {
    return getObject<T, Root>(m_context->readReference());
  }
  template <class T, class Root = root_of<T>>
  T* getObject(int number) {
    Root* const object = static_cast<Root*>(find(number, typeid(Root)));
    if constexpr (std::is_same_v<T, Root>) {
      return object;
    } else {
      T* const typed = dynamic_cast<T*>(object);
      if (object && !typed) m_context->invalidPacket();
      return typed;
    }
  }
  entity* getEntity(int number) { return getObject<entity>(number); }
  krGeom::CompactMesh* readMeshReference();
  krImage::Image* readImageReference();

  // Calls `take` with the object, at once or when its packet is read, which may be never. What it
  // uses must live as long as the interface, as defined entities do.
  template <class T, class Root = root_of<T>>
  void resolveReference(int number, std::function<void(T*)> take) {
    whenBound(number, [this, number, take = std::move(take)] {
      if (T* const object = getObject<T, Root>(number)) take(object);
    });
  }

  void setModel(const kr::Reference<model>& read);
  model* getModel() const { return m_model; }
  void setTPFDynamicHeader(const kr::Reference<tpf_dynamic_header>& header);
  tpf_dynamic_header* getTPFDynamicHeader() const { return m_dynamicHeader; }
  void setFileTextureBuffer(char* buffer) { m_fileTextureBuffer = buffer; }  // not owned
  char* getFileTextureBuffer() const { return m_fileTextureBuffer; }

  // One T for this partition, made on first use, in which readers keep things between packets.
  template <class T>
  T& state() {
    for (const auto& entry : m_states)
      if (*entry.first == typeid(T)) return *static_cast<T*>(entry.second.get());
    m_states.emplace_back(&typeid(T), std::make_shared<T>());
    return *static_cast<T*>(m_states.back().second.get());
  }

 private:
  class mesh_binder;

  void bind(int number, void* object, const std::type_info& root);
  void* find(int number, const std::type_info& root);
  void whenBound(int number, std::function<void()> action);

  const std::unique_ptr<ioReadContext> m_context;
  std::vector<std::pair<const std::type_info*, std::shared_ptr<void>>> m_states;
  kr::vector<kr::Reference<const kr::ReferenceCount>> m_kept;
  std::unordered_multimap<int, std::function<void()>> m_waiting;
  model* m_model = nullptr;
  tpf_dynamic_header* m_dynamicHeader = nullptr;
  char* m_fileTextureBuffer = nullptr;
};

// A group of values that lasts for a scope. Leaving one skips what was not read of it.
template <class Interface>
class sub_packet {
 public:
  explicit sub_packet(Interface& stream) : m_stream(stream) { stream.context().startSubPacket(); }
  ~sub_packet() { m_stream.context().endSubPacket(); }
  sub_packet(const sub_packet&) = delete;
  sub_packet& operator=(const sub_packet&) = delete;

 private:
  Interface& m_stream;
};

// What is written as long as one lives stands in the file, but is no edit of the model: it changes
// when somebody only looks at the model or saves it.
class no_edit {
 public:
  explicit no_edit(tpf_write_interface& out)
      : m_hash(out.getHash()), m_start(m_hash ? m_hash->tell() : 0) {}
  ~no_edit() {
    if (m_hash) m_hash->cutBack(m_start);
  }
  no_edit(const no_edit&) = delete;
  no_edit& operator=(const no_edit&) = delete;

 private:
  ioHashContext* const m_hash;
  const std::size_t m_start;
};

// For a class that has nothing to add to its base.
template <class Interface>
void emptySubPacket(Interface& stream) {
  const sub_packet group(stream);
}

// Goes on to the group's next chunk; false in a packet that was written before there was one.
inline bool enterChunk(tpf_read_interface& in) {
  in.context().nextChunk();
  return in.context().isChunkPresent() && in.context().hasPacketData();
}

}  // namespace krModelDefn
