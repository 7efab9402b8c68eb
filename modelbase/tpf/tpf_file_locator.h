#pragma once

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krString/IString.h"

namespace krModelDefn {

class model;

enum tpf_location { kInPlace = 1, kSingleDirectory = 2, kPackage = 3 };
enum class tpf_file_kind { kTexture = 1, kExternalModel = 2 };

// A file that a model names.
struct tpf_original_file {
  tpf_original_file(tpf_file_kind kind, const model& owner, const krString::IString& name);

  krString::IString sourcePath() const;  // the same however the file is named
  bool isEqualTo(const krString::IString& path) const;

  tpf_file_kind kind;
  const model& owner;
  krString::IString name;  // expanded
};

// Where a file goes.
struct tpf_logical_file {
  krString::IString newName;  // as the written models name it
  krString::IString path;     // where its bytes are to be written
  bool isThere = false;       // its bytes lie there already
  // What else lies there under a model's names. Whether it holds the same is known only when the
  // model is written.
  kr::vector<krString::IString> namesakes{};
};

// Gives out the names for the files of one saving. No two files get the same name, and but for
// models that are saved in place, all lie in the base folder. What lies there already stays: only
// the master, and a model that was read from the very file, are written over it.
//
// An empty file keeps each new name from others who save into the same folder meanwhile, and from
// the same name in other capitals, where the disk makes no difference. It goes in the end unless
// something was written over it.
class tpf_file_locator {
 public:
  // The base folder is that of the output file, or the one in which a package is put together.
  tpf_file_locator(tpf_location strategy, const krString::IString& baseFolder)
      : m_strategy(strategy), m_baseFolder(baseFolder) {}
  ~tpf_file_locator();
  tpf_file_locator(const tpf_file_locator&) = delete;
  tpf_file_locator& operator=(const tpf_file_locator&) = delete;

  tpf_logical_file placeMaster(const krString::IString& fileName);  // a bare name; comes first
  // A file that may not stay in its folder goes into the base folder, also in place.
  tpf_logical_file place(const tpf_original_file& file, bool mayStay = true);
  tpf_logical_file reuse(const krString::IString& namesake) { return claim(namesake, true); }

  const krString::IString& getBaseFolder() const { return m_baseFolder; }

 private:
  bool isTaken(const krString::IString& path) const;
  bool reserve(const krString::IString& path);
  tpf_logical_file claim(const krString::IString& path, bool isThere);

  const tpf_location m_strategy;
  const krString::IString m_baseFolder;
  kr::unordered_map<krString::IString, kr::vector<krString::IString>>
      m_takenPaths;  // by lower case
  kr::vector<krString::IString> m_reservedPaths;
  // By a file's first choice: how many of its choices are known to be taken, from that one on.
  kr::unordered_map<krString::IString, int> m_numTaken;
};

}  // namespace krModelDefn
