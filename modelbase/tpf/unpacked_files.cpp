#include "modelbase/tpf/unpacked_files.h"

#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;

const unpacked_files::copy* unpacked_files::find(const IString& path) const {
  if (m_copies.isEmpty()) return nullptr;
  const auto found = m_copies.find(withoutLinks(path));
  return found == m_copies.end() ? nullptr : &found.value();
}

IString unpacked_files::nameIn(const IString& folder, int file) const {
  const auto found = m_names.find({file, withoutLinks(folder)});
  if (found == m_names.end()) return {};
  const copy* const there = find(Filename::join(folder, found->second));
  return there && there->file == file ? found->second : IString();
}

void unpacked_files::set(const IString& path, const copy& put) {
  if (put.file == 0 && m_copies.isEmpty()) return;
  const Filename place(withoutLinks(path));
  m_copies.eraseMatching(place.getPath());
  if (put.file == 0) return;
  m_copies[place.getPath()] = put;
  m_names[{put.file, place.dirname().getPath()}] = place.basename();
}

}  // namespace krModelDefn
