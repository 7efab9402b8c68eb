#pragma once

#include <array>
#include <cstdint>

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krString/IString.h"
#include "support/objects/Thing.h"

// The draw cache remembers in which files converted draw buffers lie. The host writes and reads the
// files and fills the map; the renderer looks conversions up by their cache key.
namespace krSupport {

struct BufferCacheData {
  const krString::IString& getPageFilename() const { return pageFilename; }
  void setPageFilename(const krString::IString& name) { pageFilename = name; }

  krString::IString pageFilename;
  std::array<std::int32_t, 4> position{};  // in that file, in the host's own terms
};

struct PatchCacheData {
  bool hasIndexData() const { return !indexBuffer.pageFilename.isEmpty(); }

  BufferCacheData buffer;
  BufferCacheData indexBuffer;
};

// The patches of one level of detail.
class DetailCacheData {
 public:
  bool isValid() const { return m_valid; }
  void setValid(bool valid) { m_valid = valid; }
  const krString::IString& getKey() const { return m_key; }
  void setKey(const krString::IString& key) { m_key = key; }

  int patchCount() const { return m_patches.size(); }
  PatchCacheData& getPatchData(int index) { return m_patches[index]; }
  const PatchCacheData& getPatchData(int index) const { return m_patches[index]; }
  void appendPatchData(const PatchCacheData& patch) { m_patches.append(patch); }

  void clear() {  // the key stays
    m_valid = false;
    m_patches.clear();
  }

 private:
  kr::vector<PatchCacheData> m_patches;
  bool m_valid = false;
  krString::IString m_key;
};

// One thread at a time. Entries keep their address until the map is cleared.
class DrawCacheMap : public virtual kr::Thing {
 public:
  DrawCacheMap() = default;
  DrawCacheMap(const DrawCacheMap&) = delete;
  DrawCacheMap& operator=(const DrawCacheMap&) = delete;

  bool exists(const krString::IString& key) const { return m_entries.contains(key); }
  // For an unknown key an empty, invalid entry that is not in the map.
  DetailCacheData& getCache(const krString::IString& key);
  DetailCacheData& createCache(const krString::IString& key);  // or the one that is there
  void registerCache(const DetailCacheData& data) { m_entries[data.getKey()] = data; }
  void clear();

  // for (moveFirst(); !isLast();) getNext(); in no order, and without adding entries meanwhile.
  void moveFirst() { m_cursor = m_entries.begin(); }
  bool isLast() const { return m_cursor == Entries::iterator(); }
  DetailCacheData& getNext() { return (m_cursor++).value(); }

  // Whether the map matches the files; not until the host says so.
  bool isConsistent() const { return m_consistent; }
  void setIsConsistent(bool consistent) { m_consistent = consistent; }

 protected:
  ~DrawCacheMap() override = default;

 private:
  using Entries = kr::unordered_map<krString::IString, DetailCacheData>;

  Entries m_entries;
  Entries::iterator m_cursor;
  bool m_consistent = false;
  DetailCacheData m_emptyEntry;
};

}  // namespace krSupport
