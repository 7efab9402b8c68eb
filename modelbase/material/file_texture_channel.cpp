/*
 * Implements the channels whose picture is a file, either one that is merely named or one embedded
 * as a file_texture. Copying and reading use the embedded texture if there is one and otherwise
 * look up the name through the model. The class template supplies this for colours and numbers
 * alike. Changing the name or the extension reports a name change.
 */
#include "modelbase/material/file_texture_channel.h"

#include "krOS/Filename.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"

namespace krModelDefn {

template <class Texture>
file_texture_channel<Texture>::file_texture_channel(const IString& filename,
                                                    kr::Reference<file_texture> texture,
                                                    model* owner)
    : m_filename(filename) {
  // Moves the bytes out of memory if the model's store is open and the texture has no delegate
  // yet. In all other cases the texture is attached as it is.
  if (texture && !texture->hasDelegate() && owner && owner->unload.opened())
    owner->unload.unload(texture.get());
  setFileTexture(texture.get());
}

template <class Texture>
krString::CString file_texture_channel<Texture>::getExtension() const {
  // An extension that was set wins over the name: "dir/wood.png" gives "png", but "tif" after
  // setExtension("tif").
  if (!m_extension.isEmpty()) return m_extension;
  return krString::CString(krOS::Filename(m_filename).baseSuffix().asMultibyte());
}

template <class Texture>
void file_texture_channel<Texture>::setExtension(const krString::CString& extension) {
  m_extension = extension;
  this->sendChange(name_changed);
}

template <class Texture>
bool file_texture_channel<Texture>::copyTexture(const model* owner, const IString& path) const {
  // If the embedded texture fails, so does the copy; there is no second try with the named file.
  // Without a texture, a null owner means failure.
  if (m_texture) return m_texture->copyTexture(path);
  return owner && owner->file.copyFile(m_filename, path);
}

template <class Texture>
bool file_texture_channel<Texture>::readTextureData(const model* owner,
                                                    kr::vector<char>& bytes) const {
  if (m_texture) return m_texture->readTextureData(bytes);
  return owner && owner->file.readFile(m_filename, bytes);
}

template <class Texture>
void file_texture_channel<Texture>::setFilename(const IString& filename) {
  m_filename = filename;
  this->sendChange(name_changed);
}

// For a picture that now lies in a file of its own. With the texture gone, copying and reading go
// to the new name.
template <class Texture>
void file_texture_channel<Texture>::externalizedFileTexture(const IString& filename) {
  setFilename(filename);
  setFileTexture(nullptr);
}

template <class Texture>
bool file_texture_channel<Texture>::dump(dump_file& file, int level, const char* role) const {
  if (!Texture::dump(file, level, role)) return false;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  filename = %s\n", indent, m_filename.asMultibyte());
  if (!m_extension.isEmpty())
    file.printf("%s  file extension = %s\n", indent, m_extension.asChar());
  file.dumpPart(m_texture.get(), level + 1);
  return true;
}

template <class Texture>
void file_texture_channel<Texture>::writeDataToTPF(tpf_write_interface& out) const {
  Texture::writeDataToTPF(out);
  const sub_packet group(out);
  // When the output has a hash, the name passes through nameForEdits() first; otherwise it is
  // written in full.
  writeToTPF(out, out.getHash() ? nameForEdits(m_filename) : m_filename);
  out.writePart(m_texture.get());
  out.context().startChunk();
  writeToTPF(out, m_extension);
}

template <class Texture>
bool file_texture_channel<Texture>::readDataFromTPF(tpf_read_interface& in) {
  if (!Texture::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  readFromTPF(in, m_filename);
  m_texture.hold(in.readReference<file_texture>());
  // The extension sits in a chunk that may be absent; the field then keeps its value and the read
  // still succeeds.
  if (enterChunk(in)) readFromTPF(in, m_extension);
  return true;
}

// The member bodies are visible in this file alone, so a further base class needs a line here, or
// its users will not link.
template class file_texture_channel<texture_colour_channel>;
template class file_texture_channel<texture_value_channel>;

void file_texture_colour_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new file_texture_colour_channel(IString()));
}

void file_texture_value_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new file_texture_value_channel(IString()));
}

}  // namespace krModelDefn
