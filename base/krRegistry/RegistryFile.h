#pragma once

#include "krRegistry/Registry.h"

// Keeps each hive in a text file in the user's configuration folder. Several processes may change
// a hive at once. The codes in the messages are 2 not found, 5 refused, 13 the file is damaged.
class krRegistryFileImpl : public krRegistryImpl {
 public:
  IString getKeyPath() override { return m_path; }
  void openRelativeKey(const IString& subkey) override;
  void openAbsoluteKey(const IString& path) override;
  void openParentKey() override;
  void createRelativeKey(const IString& subkey, IString className) override;
  void createAbsoluteKey(const IString& path, IString className) override;
  void getSubkeys(kr::vector<IString>& names) override;
  void getValues(kr::vector<krRegistryValue>& values) override;
  void getValue(krRegistryValue& value) override;
  void setValue(krRegistryValue& value) override;
  void deleteKey(const IString& subkey) override;
  void deleteValue(const IString& name) override;
  unsigned int getSubkeyCount() override;
  unsigned int getValueCount() override;
  IString getClassName() override;
  std::unique_ptr<krRegistryImpl> clone() const override;

 private:
  void enter(const IString& hive, const IString& key, const IString& path);
  void refresh();
  void requireKey(const char* message) const;

  IString m_hive;  // empty before a key was opened
  IString m_key;   // below the hive, in clean form
  IString m_path;  // as the caller wrote it
  IString m_className;
  unsigned int m_subkeyCount = 0, m_valueCount = 0;  // as of the last refresh
};
