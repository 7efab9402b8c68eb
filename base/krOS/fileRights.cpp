#include "krOS/fileRights.h"

#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "krOS/Filename.h"

namespace krOS {

using krString::CString;

namespace {

constexpr char kListName[] = "system.posix_acl_access";
// File servers of NFS version 4 have their own kind instead, for every file.
constexpr char kServerListName[] = "system.nfs4_acl";

std::vector<char> attributeOf(const CString& path, const char* name) {
  std::vector<char> bytes(XATTR_SIZE_MAX);
  bytes.resize(std::max<ssize_t>(getxattr(path.asChar(), name, bytes.data(), bytes.size()), 0));
  return bytes;
}

// What the owner may do, single users, the group, other groups, and all others, in this order. Most
// files have no such list, as their mode says it all. With one, the group's part of the mode is not
// what the group may do, but the most that anybody between the owner and all others gets.
class AccessList {
 public:
  explicit AccessList(const CString& path) : m_serverList(attributeOf(path, kServerListName)) {
    const std::vector<char> bytes = attributeOf(path, kListName);
    if (bytes.size() <= sizeof m_header) return;
    std::memcpy(&m_header, bytes.data(), sizeof m_header);
    m_entries.resize((bytes.size() - sizeof m_header) / sizeof(Entry));
    std::memcpy(m_entries.data(), bytes.data() + sizeof m_header, m_entries.size() * sizeof(Entry));
  }

  // What a mode without the list would have to say, if that is the mode with it.
  mode_t groupRights(mode_t mode) const {
    mode_t rights = (mode & S_IRWXG) >> 3;
    for (const Entry& entry : m_entries)
      if (entry.e_tag == ACL_GROUP_OBJ) rights &= entry.e_perm;
    return rights;
  }

  // The former owner stays as one of the single users, and the former group as one of the groups.
  void changeOwner(uid_t from, uid_t to) {
    std::erase_if(m_entries, [&](const Entry& e) { return e.e_tag == ACL_USER && e.e_id == to; });
    keep(ACL_USER_OBJ, ACL_USER, from);
  }
  void changeGroup(gid_t from, mode_t rightsOfNew) {
    keep(ACL_GROUP_OBJ, ACL_GROUP, from);
    for (Entry& entry : m_entries)
      if (entry.e_tag == ACL_GROUP_OBJ) entry.e_perm = rightsOfNew;
    m_serverList.clear();  // it would give the new group the rights of the former one
  }

  bool giveTo(const Descriptor& file) const {  // false also for no list
    if (m_entries.empty()) return false;
    std::vector<char> bytes(sizeof m_header + m_entries.size() * sizeof(Entry));
    std::memcpy(bytes.data(), &m_header, sizeof m_header);
    std::memcpy(bytes.data() + sizeof m_header, m_entries.data(), bytes.size() - sizeof m_header);
    return fsetxattr(file.get(), kListName, bytes.data(), bytes.size(), 0) == 0;
  }
  // After the mode, which the server would put in its place.
  void giveServerListTo(const Descriptor& file) const {
    if (!m_serverList.empty())
      fsetxattr(file.get(), kServerListName, m_serverList.data(), m_serverList.size(), 0);
  }

 private:
  using Entry = posix_acl_xattr_entry;

  // The system wants the single ones right behind the owning one.
  void keep(std::uint16_t owning, std::uint16_t single, std::uint32_t id) {
    const auto own = std::ranges::find(m_entries, owning, &Entry::e_tag);
    if (own == m_entries.end()) return;
    const std::uint16_t rights = own->e_perm;
    const auto known = std::ranges::find_if(
        m_entries, [&](const Entry& e) { return e.e_tag == single && e.e_id == id; });
    if (known == m_entries.end())
      m_entries.insert(own + 1, {single, rights, id});
    else
      known->e_perm |= rights;
  }

  posix_acl_xattr_header m_header{};
  std::vector<Entry> m_entries;
  std::vector<char> m_serverList;
};

// Where the list can't be kept, the group gets no more than its own part.
bool setPermissions(const Descriptor& file, const AccessList& list, mode_t mode, mode_t group) {
  if (!list.giveTo(file)) mode = (mode & ~S_IRWXG) | group << 3;
  const bool isSet = fchmod(file.get(), mode) == 0;
  list.giveServerListTo(file);
  return isSet;
}

}  // namespace

// The group comes before the mode, since its change may cost parts of that. Where the group is
// refused, its rights must not go to another one, whose members may still do what everybody may. A
// file system that shows all files alike refuses any mode, and this one is as good as the old
// one's.
bool takeOverRights(const Descriptor& file, const krString::IString& old) {
  const CString path = systemPath(old);
  struct stat own, info;
  if (stat(path.asChar(), &info) != 0) return true;
  if (fstat(file.get(), &own) != 0) return false;
  // New files may get a list from their folder, which the old one need not have.
  if (fgetxattr(file.get(), kListName, nullptr, 0) > 0) fremovexattr(file.get(), kListName);
  AccessList list(path);
  mode_t mode = info.st_mode & 07777, group = list.groupRights(mode);
  // Only the administrator can keep the owner.
  if (own.st_uid != info.st_uid && fchown(file.get(), info.st_uid, -1) != 0) {
    mode &= ~S_ISUID;
    list.changeOwner(info.st_uid, own.st_uid);
  }
  if (own.st_gid != info.st_gid && fchown(file.get(), -1, info.st_gid) != 0) {
    mode &= ~S_ISGID;
    group = mode & S_IRWXO;
    list.changeGroup(info.st_gid, group);
  }
  return setPermissions(file, list, mode, group) || own.st_mode == info.st_mode;
}

void copyPermissions(const Descriptor& copy, const krString::IString& original) {
  const CString path = systemPath(original);
  struct stat info;
  if (stat(path.asChar(), &info) != 0) return;
  const AccessList list(path);
  setPermissions(copy, list, info.st_mode & 0777, list.groupRights(info.st_mode));
}

}  // namespace krOS
