#pragma once

#include <cstdint>

#include "kr/ReferenceCount.h"
#include "modelbase/tpf/tpf_types.h"

class ioBufferedStreamInput;
class ioBufferedStreamOutput;
class ioPackageFileEntry;

namespace krModelDefn {

class tpf_read_interface;
class tpf_write_interface;

// The text in front of a partition. Product, release and cut keep their line end when read.
class tpf_file_header : public kr::ReferenceCount {
 public:
  using CString = krString::CString;

  tpf_file_type getType() const { return m_type; }
  void setType(tpf_file_type type) { m_type = type; }
  const CString& getProductName() const { return m_productName; }
  void setProductName(const CString& name) { m_productName = name; }
  const CString& getReleaseVersion() const { return m_releaseVersion; }
  void setReleaseVersion(const CString& version) { m_releaseVersion = version; }
  const CString& getCutIdentifier() const { return m_cutIdentifier; }
  void setCutIdentifier(const CString& cut) { m_cutIdentifier = cut; }
  const CString& getFileVersion() const { return m_fileVersion; }
  const CString& getPartitionVersion() const { return m_partitionVersion; }
  int getTimeStamp() const { return m_timeStamp; }

  bool isCompressed() const { return m_compressed; }
  void setCompressed(bool on) { m_compressed = on; }
  bool isChecksummed() const { return m_checksummed; }
  void setChecksummed(bool on) { m_checksummed = on; }
  bool isWriteBinary() const { return m_writeBinary; }
  void setWriteBinary(bool on) { m_writeBinary = on; }
  bool isWriteTyped() const { return m_writeTyped; }
  void setWriteTyped(bool on) { m_writeTyped = on; }

  void write(ioBufferedStreamOutput& out) const;                      // with the present time
  bool read(ioBufferedStreamInput& in);                               // whether it is valid
  bool incompatibleVersion() const { return m_incompatibleVersion; }  // is all that was wrong

 private:
  bool readKeys(ioBufferedStreamInput& in);
  bool takeKey(const CString& key, const char* value);

  tpf_file_type m_type = tpfUnknownPartition;
  CString m_productName, m_releaseVersion, m_fileVersion, m_partitionVersion = "1", m_cutIdentifier;
  int m_timeStamp = 0;
  bool m_compressed = false, m_checksummed = false, m_writeBinary = false, m_writeTyped = true;
  bool m_incompatibleVersion = false;
};

// Whether the file begins with a valid header.
bool isFileTPF(const krString::IString& path);
bool isFileTPF(const ioPackageFileEntry* entry);

// Where the model lies in a file that begins with unloaded data; -1 for what it doesn't hold.
class tpf_dynamic_header : public kr::ReferenceCount {
 public:
  std::int64_t modelBaseOffset = -1, modelBaseSize = -1;
  std::int64_t modelDefnOffset = -1, modelDefnSize = -1;

  void writeTPF(tpf_write_interface& out) const;
  static void readTPF(tpf_read_interface& in);
};

}  // namespace krModelDefn
