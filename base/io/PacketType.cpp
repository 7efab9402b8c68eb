/*
 * Keeps the packet types in a row, with a map from names to indices; index 0 belongs to "io.end",
 * which the constructor adds first.
 */
#include "io/PacketType.h"

ioPacketRegistry::ioPacketRegistry(bool) { supportedType(new ioPacketType("io.end")); }

ioPacketRegistry::~ioPacketRegistry() {
  for (ioPacketType* type : m_types) delete type;
  for (ioPacketType* type : m_replaced) delete type;
}

void ioPacketRegistry::initialize() {
  if (m_initialized) return;
  m_initialized = true;
  registerAllTypes();
}

void ioPacketRegistry::supportedType(ioPacketType* type) {
  const auto place = m_indices.insert(type->getName(), m_types.size());
  if (place.second) {
    m_types.append(type);
    return;
  }
  ioPacketType*& earlier = m_types[place.first.value()];
  // The old type is kept until the destructor, since a reader may still hold a pointer to it.
  if (earlier != type) m_replaced.append(earlier);
  earlier = type;
}

int ioPacketRegistry::find(const krString::CString& name) const {
  const auto place = m_indices.find(name);
  return place == m_indices.end() ? -1 : place.value();
}
