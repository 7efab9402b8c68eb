#pragma once

#include "kr/vector.h"
#include "krOS/Filename.h"
#include "krString/CString.h"
#include "krString/IString.h"

namespace tovraAPI {

// A kind of CAD file that the outside translator reads.
class FileType {
 public:
  FileType() = default;
  FileType(const FileType&) = default;
  FileType& operator=(const FileType&) = default;
  virtual ~FileType() = default;

  // `header` points to the first `length` bytes of the file, of which no rule needs more than 84.
  // A null header or a negative length is an empty header.
  virtual bool testFile(const krOS::Filename& file, const void* header, int length) const = 0;

  virtual const krString::CString& name() { return m_name; }
  virtual const kr::vector<krString::IString>& suffixes() { return m_suffixes; }  // without dots

 protected:
  explicit FileType(int row);
  bool matchesRow(int row, const krOS::Filename& file, const void* header, int length) const;
  bool hasSuffix(const krOS::Filename& file) const;

 private:
  krString::CString m_name;
  kr::vector<krString::IString> m_suffixes;
};

// A type that one row of the table in FileType.cpp tells all about.
template <int Row>
class FileTypeOfRow : public FileType {
 public:
  FileTypeOfRow() : FileType(Row) {}
  bool testFile(const krOS::Filename& file, const void* header, int length) const override {
    return matchesRow(Row, file, header, length);
  }
};

class TPFFileType : public FileTypeOfRow<0> {};
class CAIFileType : public FileTypeOfRow<1> {};
class JTFileType : public FileTypeOfRow<2> {};
class PTCFileType : public FileTypeOfRow<3> {};
class KPFFileType : public FileTypeOfRow<4> {};
class STEPFileType : public FileTypeOfRow<5> {};
class STLFileType : public FileTypeOfRow<6> {
 public:
  bool testFile(const krOS::Filename& file, const void* header, int length) const override;
};
class SWFileType : public FileTypeOfRow<7> {};
class UGFileType : public FileTypeOfRow<8> {};
class FabrikonFileType : public FileTypeOfRow<9> {};
class CSBFileType : public FileTypeOfRow<10> {};
class IGESFileType : public FileTypeOfRow<11> {};
class DWGFileType : public FileTypeOfRow<12> {};
class DXFFileType : public FileTypeOfRow<13> {};
class CatiaV4FileType : public FileTypeOfRow<14> {};
class CatiaV5FileType : public FileTypeOfRow<15> {};
class FKPFileType : public FileTypeOfRow<16> {};

// One new object of each type, which the caller deletes.
kr::vector<FileType*> getFileTypes();

// Whether any type accepts the file.
bool testFile(const krOS::Filename& file, const void* header, int length);

// Refilled by each call: copy what has to last, and call it from one thread at a time.
kr::vector<krString::CString>& getFileTypeNames();

// Empty when no type has this name. The list stays.
const kr::vector<krString::IString>& getFileTypeSuffixes(const krString::CString& name);

}  // namespace tovraAPI
