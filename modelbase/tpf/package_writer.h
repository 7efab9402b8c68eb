#pragma once

#include "kr/ReferenceCount.h"
#include "krOS/AppOutput.h"
#include "krString/IString.h"

namespace krOS {
class ProtectedWrite;
}

namespace krModelDefn {

class tpf_read_model;

// Packs a folder in which a saved model and its files have been gathered. The folder stays. Each
// failure is reported, and leaves the old target as it was.
class package_writer {
 public:
  using IString = krString::IString;

  package_writer(const IString& folder, const IString& target)
      : m_folder(folder), m_target(target) {}

  // Puts a small file into the folder.
  bool addText(const IString& name, const krString::CString& content) const;
  // The new package, open; null after a failure. It also takes the place of a folder, if that is a
  // package that was unpacked.
  kr::Reference<tpf_read_model> write() const;

 private:
  kr::Reference<tpf_read_model> writeTo(const IString& path, int mode) const;
  kr::Reference<tpf_read_model> replaceFolder() const;
  bool pack(krOS::ProtectedWrite& target, int mode) const;

  const krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
  const IString m_folder, m_target;
};

}  // namespace krModelDefn
