#pragma once

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krRTB/Signal.h"
#include "krString/CString.h"

class ioReadContext;
class ioWriteContext;

// What the packet types of one client find while they read; derived classes hold the client's own.
class ioClientReadContext {
 public:
  explicit ioClientReadContext(ioReadContext& context) : m_context(context) {}
  virtual ~ioClientReadContext() = default;
  virtual void prePacketRead() {}
  virtual void postPacketRead() {}

  ioReadContext& getReadContext() const { return m_context; }

 private:
  ioReadContext& m_context;
};

class ioClientWriteContext {
 public:
  explicit ioClientWriteContext(ioWriteContext& context) : m_context(context) {}
  virtual ~ioClientWriteContext() = default;

  ioWriteContext& getWriteContext() const { return m_context; }

 private:
  ioWriteContext& m_context;
};

// One kind of packet. For writing, the name is all that counts.
class ioPacketType {
 public:
  explicit ioPacketType(const char* name) : m_name(name) {}
  virtual ~ioPacketType() = default;
  ioPacketType(const ioPacketType&) = delete;
  ioPacketType& operator=(const ioPacketType&) = delete;

  virtual void read(ioClientReadContext&) {}  // one packet, from its first value on
  virtual void memoryNotReferenced() {}
  virtual void hasUnresolvedPointer() {}  // a read left pointers of this type's packets unset

  const char* getName() const { return m_name.asChar(); }

 private:
  const krString::CString m_name;
};

// The packet types that a file may hold.
class ioPacketRegistry {
 public:
  explicit ioPacketRegistry(bool reading);  // makes no difference
  virtual ~ioPacketRegistry();
  ioPacketRegistry(const ioPacketRegistry&) = delete;
  ioPacketRegistry& operator=(const ioPacketRegistry&) = delete;

  virtual void registerAllTypes() {}  // called once, when a context first needs the types

  // Takes the type over. A later type of the same name takes the place of the earlier.
  void supportedType(ioPacketType* type);

 private:
  friend class ioReadContext;
  friend class ioWriteContext;

  void initialize();
  int find(const krString::CString& name) const;  // -1 for none

  kr::vector<ioPacketType*> m_types;  // the first is the end of a file
  kr::vector<ioPacketType*> m_replaced;
  kr::unordered_map<krString::CString, int> m_indices;
  bool m_initialized = false;
};

// Lets clients register their types through a signal.
class ioSimplePacketRegistry : public ioPacketRegistry {
 public:
  explicit ioSimplePacketRegistry(bool reading) : ioPacketRegistry(reading) {}
  void registerAllTypes() override { m_registerSignal.send(*this); }

  krRTB::SignalArg<ioSimplePacketRegistry&>& getRegisterSignal() { return m_registerSignal; }

 private:
  krRTB::SignalArg<ioSimplePacketRegistry&> m_registerSignal;
};
