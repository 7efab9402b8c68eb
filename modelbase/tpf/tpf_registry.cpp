/*
 * Keeps the registered tpf objects in one list under a mutex, with a map from each object to its
 * place. Registering connects the file's signals to tpfOpened and tpfClosed, which move its entry
 * to the front or the end and set its flag.
 */
#include "modelbase/tpf/tpf_registry.h"

#include <sys/stat.h>

#include <algorithm>

#include "krOS/Filename.h"
#include "modelbase/tpf/tpf.h"

namespace krModelDefn {
namespace {

// Compares device and inode, so a link and its target count as one file. A path that can't be
// queried matches nothing, not even itself.
bool isSameFile(const krString::IString& a, const krString::IString& b) {
  struct stat first, second;
  return stat(krOS::systemPath(a).asChar(), &first) == 0 &&
         stat(krOS::systemPath(b).asChar(), &second) == 0 && first.st_dev == second.st_dev &&
         first.st_ino == second.st_ino;
}

}  // namespace

// Never freed, since a host's static objects may hold files.
tpf_registry& tpf_registry::getInstance() {
  static auto* const sInstance = new tpf_registry;
  return *sInstance;
}

int tpf_registry::getNumFiles() const {
  const krThread::Lock lock(m_mutex);
  return static_cast<int>(m_files.size());
}

int tpf_registry::getNumOpenFiles() const {
  const krThread::Lock lock(m_mutex);
  return static_cast<int>(std::ranges::count(m_files, true, &entry::isOpen));
}

bool tpf_registry::preserveUnloadedData(const krString::IString& path) {
  const krThread::Lock lock(m_mutex);
  // Stops at the first file that can't move to a copy; those already moved stay moved. Without a
  // match the result is true.
  return std::ranges::all_of(m_files, [&](const entry& listed) {
    return !isSameFile(listed.file->m_path, path) || listed.file->moveToPrivateCopy();
  });
}

// The connections end with the file's signals.
void tpf_registry::registerTPF(tpf* file) {
  file->openedSignal.addCallback(new krRTB::MemberFunction(this, &tpf_registry::tpfOpened));
  file->reopenedSignal.addCallback(new krRTB::MemberFunction(this, &tpf_registry::tpfOpened));
  file->closedSignal.addCallback(new krRTB::MemberFunction(this, &tpf_registry::tpfClosed));
  const krThread::Lock lock(m_mutex);
  m_places[file] = m_files.insert(m_files.end(), {file, false});
}

void tpf_registry::deregisterTPF(tpf* file) {
  const krThread::Lock lock(m_mutex);
  // The file must be registered, or the look-up would yield an iterator into no list.
  m_files.erase(m_places[file]);
  m_places.erase(file);
}

void tpf_registry::tpfOpened(tpf* file) {
  const krThread::Lock lock(m_mutex);
  // Splicing moves the node itself, so the iterator in m_places stays valid.
  m_files.splice(m_files.begin(), m_files, m_places[file]);
  // Taken from the streams, so a file with neither counts as closed even at the front.
  m_files.front().isOpen = file->m_input || file->m_output;
}

void tpf_registry::tpfClosed(tpf* file) {
  const krThread::Lock lock(m_mutex);
  m_files.splice(m_files.end(), m_files, m_places[file]);
  m_files.back().isOpen = false;
}

}  // namespace krModelDefn
