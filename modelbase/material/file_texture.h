#pragma once

#include <cstdint>
#include <memory>

#include "kr/vector.h"
#include "krString/IString.h"
#include "modelbase/tpf/unloadable_entity.h"

namespace krModelDefn {

class tpf_packet_registry;

// The bytes of a picture file.
class file_texture_content : public entity {
 public:
  file_texture_content(int numBytes, char* bytes);  // takes over an array made with new[]

  int getNumBytes() const { return m_numBytes; }
  const char* getTextureContent() const { return m_bytes.get(); }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  int m_numBytes;
  std::unique_ptr<char[]> m_bytes;
};

// A picture file that is kept inside a model. Its bytes can be unloaded.
class file_texture : public unloadable_entity {
 public:
  file_texture(int numBytes, char* bytes, int timeStamp);  // takes over an array made with new[]

  // These two are also known while the bytes are unloaded.
  int getNumBytes() const { return m_numBytes; }
  int getTimeStamp() const { return int(m_timeStamp); }
  const char* getTextureContent() const;  // null while unloaded

  // Both load the bytes for the moment if need be. A failed copy leaves the path as it was.
  bool copyTexture(const krString::IString& path);
  bool readTextureData(kr::vector<char>& bytes);

  kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) override;
  bool isDataPresent() const override { return bool(m_content); }
  void throwAwayData() override;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit file_texture(tpf_read_interface&) {}

 private:
  friend class file_texture_tpf_delegate;

  kr::Reference<file_texture_content> borrowContent();
  void loadedFileTexture(file_texture_content* content) { m_content = content; }

  int m_numBytes = 0;
  std::int64_t m_timeStamp = 0;
  kr::Reference<file_texture_content> m_content;
};

class file_texture_tpf_delegate : public tpf_owned_delegate<file_texture> {
 public:
  file_texture_tpf_delegate(tpf* file, file_texture* owner) : tpf_owned_delegate(file, owner) {}

  bool load() override;
  bool unload() override;

  bool dump(dump_file& file, int level, const char* role) const override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit file_texture_tpf_delegate(tpf_read_interface& in) : tpf_owned_delegate(in) {}
};

// The bytes travel in packets of their own, slice by slice, ahead of their content's packet.
void registerFileTextureContentPackets(tpf_packet_registry& registry);
void writeFileTextureContentChunks(tpf_write_interface& out, const file_texture_content& content);
void readFileTextureContentChunk(tpf_read_interface& in);

}  // namespace krModelDefn
