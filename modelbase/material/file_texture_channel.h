#pragma once

#include "modelbase/material/file_texture.h"
#include "modelbase/material/texture_channel.h"

namespace krModelDefn {

class model;
class tpf_write_model;

// A texture from a picture file. The file lies outside the model, unless the channel holds a
// file_texture with its bytes. `Texture` is the channel of colours or that of values.
template <class Texture>
class file_texture_channel : public Texture {
 public:
  using IString = krString::IString;

  explicit file_texture_channel(const IString& filename) : m_filename(filename) {}
  // While the model's unload file is open, new bytes go there at once.
  file_texture_channel(const IString& filename, kr::Reference<file_texture> texture, model* owner);

  bool isFileTexture() const override { return true; }

  const IString& getFilename() const { return m_filename; }
  krString::CString getExtension() const;  // the one that was set, else that of the file's name
  void setExtension(const krString::CString& extension);
  const file_texture* getFileTexture() const { return m_texture.get(); }
  file_texture* getFileTexture() { return m_texture.get(); }

  // From the bytes held, else from the file, which the model finds.
  bool copyTexture(const model* owner, const IString& path) const;
  bool readTextureData(const model* owner, kr::vector<char>& bytes) const;

  // For those who move pictures into and out of a model.
  void setFilename(const IString& filename);
  void setFileTexture(file_texture* texture) { m_texture.set(*this, texture); }
  void externalizedFileTexture(const IString& filename);  // drops the bytes

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 private:
  friend class tpf_write_model;

  IString m_filename;
  krString::CString m_extension;
  part<file_texture, forwarding::values> m_texture;
};

extern template class file_texture_channel<texture_colour_channel>;
extern template class file_texture_channel<texture_value_channel>;

class file_texture_colour_channel : public file_texture_channel<texture_colour_channel> {
 public:
  using file_texture_channel::file_texture_channel;

  static void readTPF(tpf_read_interface& in);
};

class file_texture_value_channel : public file_texture_channel<texture_value_channel> {
 public:
  using file_texture_channel::file_texture_channel;

  static void readTPF(tpf_read_interface& in);
};

// A file texture channel with a record that says what the picture stands for.
template <class FileChannel, class Info>
class described_texture_channel : public FileChannel {
 public:
  using FileChannel::FileChannel;

  bool dump(dump_file& file, int level, const char* role) const override {
    if (!FileChannel::dump(file, level, role)) return false;
    m_info.dump(file, level + 1);
    return true;
  }
  void writeDataToTPF(tpf_write_interface& out) const override {
    FileChannel::writeDataToTPF(out);
    const sub_packet group(out);
    m_info.writeDataToTPF(out);
  }
  bool readDataFromTPF(tpf_read_interface& in) override {
    if (!FileChannel::readDataFromTPF(in)) return false;
    const sub_packet group(in);
    return m_info.readDataFromTPF(in);
  }

 protected:
  const Info& getInfo() const { return m_info; }
  void setInfo(const Info& info) {
    m_info = info;
    this->sendChange(appearance_changed);
  }

 private:
  Info m_info;
};

}  // namespace krModelDefn
