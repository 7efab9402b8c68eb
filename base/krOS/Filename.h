#pragma once

#include "krString/IString.h"

namespace krOS {

// The path as the system wants it, with "/" for every "\"; empty if the text holds a NUL.
krString::CString systemPath(const krString::IString& path);

// A path in normal form: "/" between its steps, none at the end, and no "." or "x/.." steps. Both
// "/" and "\" separate the steps of what comes in.
class Filename {
 public:
  using IString = krString::IString;

  Filename() = default;
  Filename(const IString& path);
  Filename(const IString& folder, const IString& name) : Filename(join(folder, name)) {}

  const IString& getPath() const { return m_path; }
  bool isEmpty() const { return m_path.isEmpty(); }
  bool operator==(const Filename& other) const { return m_path == other.m_path; }

  Filename dirname() const;                               // "." for a bare name, "/" for "/x"
  const IString& basename() const { return m_name; }      // the last step
  const IString& baseSuffix() const { return m_suffix; }  // what follows its last "."
  const IString& baseTrunk() const { return m_trunk; }    // what stands before that

  bool isAbsolute() const;  // also with a drive letter
  bool makeDir() const;     // only this folder; false if it exists
  void getCwd();
  bool setCwd() const;

  // "a/b". No separator is added to an empty `a`, to one that ends in one, or to "X:".
  static IString join(const IString& a, const IString& b);
  static IString join(const IString& a, const IString& b, const IString& c);
  static IString separator();

 private:
  void split();

  IString m_path, m_name, m_trunk, m_suffix;
};

// "<tag>-<base>-<number>", which nobody can foresee. Of both texts the beginning of the last step.
krString::IString randomName(const krString::IString& base, const krString::IString& tag);

// An unused name in a folder that only this process may write.
Filename createTmpFilename(const krString::IString& base, const krString::IString& tag);

}  // namespace krOS

template <>
inline constexpr bool kr::relocatable<krOS::Filename> = true;
