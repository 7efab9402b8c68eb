#include "support/application/ShellHelper.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <span>
#include <string>

#include "krOS/Environment.h"
#include "krOS/Filename.h"

namespace krSupport {

using krOS::Filename;
using krString::IString;

namespace {

// Empty unless the variable holds an absolute path.
IString folderFromEnvironment(const IString& variable) {
  IString path;
  krOS::GetEnv(variable, path);
  return Filename(path).isAbsolute() ? path : IString();
}

IString belowHome(const IString& name) {
  const IString home = folderFromEnvironment(u"HOME");
  return home.isEmpty() ? home : Filename::join(home, name);
}

IString baseFolder(const IString& variable, const IString& defaultBelowHome) {
  const IString path = folderFromEnvironment(variable);
  return path.isEmpty() ? belowHome(defaultBelowHome) : path;
}

// user-dirs.dirs has lines like XDG_DOCUMENTS_DIR="$HOME/Texts", or with an absolute path.
IString userFolder(const std::string& key, const IString& defaultBelowHome) {
  const IString config = baseFolder(u"XDG_CONFIG_HOME", u".config");
  if (config.isEmpty()) return {};
  std::ifstream file(krOS::systemPath(Filename::join(config, u"user-dirs.dirs")).asChar());
  const std::string start = key + "=\"", home = "$HOME/";
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(start)) continue;
    const std::string path = line.substr(start.size(), line.rfind('"') - start.size());
    if (path.starts_with(home))
      return belowHome(IString(path.c_str() + home.size(), krString::kMultibyte));
    if (path.starts_with('/')) return IString(path.c_str(), krString::kMultibyte);
  }
  return belowHome(defaultBelowHome);
}

IString specialFolder(int folder) {
  switch (folder) {
    case ShellHelper::kDocuments:
      return userFolder("XDG_DOCUMENTS_DIR", u"Documents");
    case ShellHelper::kDesktop:
      return userFolder("XDG_DESKTOP_DIR", u"Desktop");
    case ShellHelper::kLocalAppData:
      return baseFolder(u"XDG_DATA_HOME", u".local/share");
    default:
      return {};
  }
}

using Bytes = std::span<const unsigned char>;

constexpr unsigned kEndMarkSize = sizeof(std::uint16_t);

unsigned itemSize(const unsigned char* item) {
  std::uint16_t size;
  std::memcpy(&size, item, sizeof(size));  // items begin at any address
  return size;
}

// Without the end mark.
Bytes items(const ITEMIDLIST* list) {
  if (!list) return {};
  const auto* begin = reinterpret_cast<const unsigned char*>(list);
  const unsigned char* end = begin;
  while (const unsigned size = itemSize(end)) end += size;
  return {begin, end};
}

Bytes firstItem(const ITEMIDLIST* list) {
  const auto* begin = reinterpret_cast<const unsigned char*>(list);
  return {begin, itemSize(begin)};
}

ITEMIDLIST* makeList(Bytes first, Bytes second = {}) {
  auto* bytes =
      static_cast<unsigned char*>(std::calloc(first.size() + second.size() + kEndMarkSize, 1));
  if (bytes) std::ranges::copy(second, std::ranges::copy(first, bytes).out);
  return reinterpret_cast<ITEMIDLIST*>(bytes);
}

}  // namespace

IString ShellHelper::GetFolderPathAndSubDir(int folder, const IString& subDir, bool create) {
  const IString base = specialFolder(folder);
  if (base.isEmpty()) return {};
  const IString path = Filename(base, subDir).getPath();
  return !create || CreateFolders(path) ? path : IString();
}

bool ShellHelper::GetFolderPathAndSubDir(int folder, const char16_t* subDir, char16_t* out,
                                         bool create) {
  const IString path = GetFolderPathAndSubDir(folder, subDir, false);
  if (path.isEmpty() || path.length() >= kMaxPath) return false;
  std::copy_n(path.asWChar(), path.length() + 1, out);
  return !create || CreateFolders(path);
}

bool ShellHelper::IsSpecialFolder(const char16_t* path, int folder) {
  const IString special = GetFolderPathAndSubDir(folder, IString(), false);
  return !special.isEmpty() && Filename(IString(path)).getPath() == special;
}

bool ShellHelper::IsDesktopFolder(const char16_t* path) { return IsSpecialFolder(path, kDesktop); }

bool ShellHelper::CreateFolders(const IString& path) {
  const std::filesystem::path folder = krOS::systemPath(path).asChar();
  std::error_code ignored;
  std::filesystem::create_directories(folder, ignored);
  return std::filesystem::is_directory(folder, ignored);
}

ITEMIDLIST* ShellHelper::Duplicate(const ITEMIDLIST* list) {
  return list ? makeList(items(list)) : nullptr;
}

ITEMIDLIST* ShellHelper::DuplicateSingleItemID(const ITEMIDLIST* list) {
  return list ? makeList(firstItem(list)) : nullptr;
}

ITEMIDLIST* ShellHelper::Append(const ITEMIDLIST* first, const ITEMIDLIST* second) {
  return first && second ? makeList(items(first), items(second)) : nullptr;
}

void ShellHelper::Free(void* list) { std::free(list); }

ITEMIDLIST* ShellHelper::GetNextItemID(const ITEMIDLIST* list) {
  if (!list) return nullptr;
  const Bytes item = firstItem(list);
  auto* next = const_cast<unsigned char*>(item.data() + item.size());
  return itemSize(next) == 0 ? nullptr : reinterpret_cast<ITEMIDLIST*>(next);
}

unsigned ShellHelper::GetSize(const ITEMIDLIST* list) {
  return list ? unsigned(items(list).size()) + kEndMarkSize : 0;
}

bool ShellHelper::IsEqual(const ITEMIDLIST* a, const ITEMIDLIST* b) {
  return std::ranges::equal(items(a), items(b));
}

}  // namespace krSupport
