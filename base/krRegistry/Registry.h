#pragma once

#include <memory>

#include "kr/vector.h"
#include "krString/IString.h"

// One named value of a registry key. Numbers are held in the host's byte order, text as UTF-8 with
// a terminator. Access that doesn't fit the type throws a krUtil::Error with code 1.
class krRegistryValue {
 public:
  using IString = krString::IString;

  enum ValueType {
    kBinary,
    kDWord,
    kDWordLittleEndian,
    kDWordBigEndian,
    kExpandString,
    kLink,
    kMultiString,
    kNone,
    kResourceList,
    kString
  };

  explicit krRegistryValue(const IString& name = IString(), ValueType type = kNone)
      : m_name(name), m_type(type) {}
  krRegistryValue(const IString& name, ValueType type, const unsigned char* data,
                  unsigned long size);
  krRegistryValue(const IString& name, ValueType type, unsigned int number);
  krRegistryValue(const IString& name, ValueType type, const IString& text);

  const IString& getName() const { return m_name; }
  void setName(const IString& name) { m_name = name; }
  ValueType getType() const { return m_type; }
  void setType(ValueType type) { m_type = type; }  // leaves the data as it is
  bool isNumber() const { return m_type >= kDWord && m_type <= kDWordBigEndian; }
  bool isText() const { return m_type == kExpandString || m_type == kString; }

  unsigned long getDataSize() const { return m_data.size(); }
  const unsigned char* getDataPtr() const { return m_data.data(); }
  void getData(unsigned char* out) const;  // getDataSize() bytes
  void getData(unsigned int& out) const;
  void getData(IString& out) const;

  void setData(const unsigned char* data, unsigned long size);
  void setData(unsigned int number);
  void setData(const IString& text);

  friend bool operator==(const krRegistryValue& a, const krRegistryValue& b) {
    return a.m_name == b.m_name && a.m_type == b.m_type && a.m_data == b.m_data;
  }

 private:
  IString m_name;
  ValueType m_type;
  kr::vector<unsigned char> m_data;
};

// Where the keys are kept. See krRegistry for what the operations do.
class krRegistryImpl {
 public:
  using IString = krString::IString;

  virtual ~krRegistryImpl() = default;
  virtual IString getKeyPath() = 0;
  virtual void openRelativeKey(const IString& subkey) = 0;
  virtual void openAbsoluteKey(const IString& path) = 0;
  virtual void openParentKey() = 0;
  virtual void createRelativeKey(const IString& subkey, IString className) = 0;
  virtual void createAbsoluteKey(const IString& path, IString className) = 0;
  virtual void getSubkeys(kr::vector<IString>& names) = 0;
  virtual void getValues(kr::vector<krRegistryValue>& values) = 0;
  virtual void getValue(krRegistryValue& value) = 0;
  virtual void setValue(krRegistryValue& value) = 0;
  virtual void deleteKey(const IString& subkey) = 0;
  virtual void deleteValue(const IString& name) = 0;
  virtual unsigned int getSubkeyCount() = 0;
  virtual unsigned int getValueCount() = 0;
  virtual IString getClassName() = 0;
  virtual std::unique_ptr<krRegistryImpl> clone() const = 0;
};

// An open key of the user's settings. Its path is the name of a hive, such as "HKEY_CURRENT_USER",
// and those of the keys below it, with "\" between them. Failures are thrown as krUtil::Error and
// leave the key open that was.
class krRegistry {
 public:
  using IString = krString::IString;

  explicit krRegistry(const IString& path = u"HKEY_LOCAL_MACHINE") : krRegistry(path, false) {}
  // Read-only, it ignores changes of values and the deletion of keys.
  krRegistry(const IString& path, bool readOnly);
  krRegistry(const krRegistry& other);
  krRegistry& operator=(const krRegistry& other);

  void openKey(const IString& path, bool absolute);
  void openParentKey();
  void createKey(const IString& path, bool absolute, const IString& className);  // or opens it
  void deleteKey(const IString& subkey) const;  // which must have no keys below it

  void getSubkeys(kr::vector<IString>& names) const;
  unsigned int getSubkeyCount() const;  // as of the last opening or change, like the next ones
  unsigned int getValueCount() const;
  IString getClassName();
  IString getKeyPath();

  void getValue(const IString& name, krRegistryValue& value) const;
  void getValues(kr::vector<krRegistryValue>& values) const;
  void setValue(IString name, krRegistryValue& value) const;  // the value takes the name
  void deleteValue(const IString& name) const;

 private:
  std::unique_ptr<krRegistryImpl> m_impl;
  bool m_readOnly;
};
