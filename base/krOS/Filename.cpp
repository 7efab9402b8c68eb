#include "krOS/Filename.h"

#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "kr/vector.h"
#include "krThread/Mutex.h"

namespace krOS {

using krString::CString;
using krString::IString;

namespace {

bool isSeparator(char16_t c) { return c == u'/' || c == u'\\'; }

bool hasDrive(const IString& path) {
  const char16_t letter = path[0] | 0x20;
  return letter >= u'a' && letter <= u'z' && path[1] == u':';
}

IString normalized(const IString& path) {
  using Step = krString::View<char16_t>;
  const unsigned prefix = hasDrive(path) ? 2 : 0;
  const bool rooted = isSeparator(path[prefix]);
  const Step text = path;
  kr::vector<Step> steps;
  for (unsigned i = prefix; i < path.length();) {
    unsigned end = i;
    while (end < path.length() && !isSeparator(text[end])) ++end;
    const Step step = text.substr(i, end - i);
    if (step == u"..") {
      if (!steps.isEmpty() && steps.back() != u"..")
        steps.eraseBack();
      else if (!rooted)
        steps.append(step);
    } else if (!step.empty() && step != u".") {
      steps.append(step);
    }
    i = end + 1;
  }

  IString result(Step(text.substr(0, prefix)));
  if (rooted) result += u'/';
  for (int i = 0; i < steps.size(); ++i) {
    if (i > 0) result += u'/';
    result += steps[i];
  }
  if (result.isEmpty() && !path.isEmpty()) result = u'.';
  return result;
}

// The folder goes with the process, if nothing is left in it. Where someone tidied it away it is
// made anew, under another name, since others may have taken the old one.
class PrivateFolder {
 public:
  static PrivateFolder& get() {
    static PrivateFolder& folder = *new PrivateFolder;
    return folder;
  }

  IString path() {
    const krThread::Lock lock(m_mutex);
    if (!isOurs()) make();
    return IString(m_path.c_str(), krString::kMultibyte);
  }

 private:
  PrivateFolder() {
    std::atexit([] { rmdir(get().m_path.c_str()); });
  }

  bool isOurs() const {
    struct stat info;
    return lstat(m_path.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == geteuid();
  }

  void make() {
    const char* const wanted = std::getenv("TMPDIR");
    for (const char* parent : {wanted && *wanted ? wanted : "/tmp", "/tmp"}) {
      m_path = std::string(parent) + "/qdBase-XXXXXX";
      if (mkdtemp(m_path.data())) break;  // without any folder no file in it can be opened
    }
  }

  krThread::Mutex m_mutex;
  std::string m_path;
};

}  // namespace

CString systemPath(const IString& path) {
  if (path.find(u'\0') != IString::npos) return CString();
  CString result(path.asMultibyte());
  if (path.find(u'\\') != IString::npos)
    for (unsigned i = 0; i < result.length(); ++i)
      if (result[i] == '\\') result[i] = '/';
  return result;
}

Filename::Filename(const IString& path) : m_path(normalized(path)) { split(); }

void Filename::split() {
  const unsigned slash = m_path.rfind(u'/');
  m_name = m_path.substr(slash == IString::npos ? 0 : slash + 1);
  const unsigned dot = m_name == u"." || m_name == u".." ? IString::npos : m_name.rfind(u'.');
  m_trunk = m_name.substr(0, dot);
  m_suffix = dot == IString::npos ? IString() : m_name.substr(dot + 1);
}

Filename Filename::dirname() const {
  const unsigned slash = m_path.rfind(u'/');
  if (slash == IString::npos) return IString(u".");
  const unsigned root = hasDrive(m_path) ? 2 : 0;
  return m_path.substr(0, std::max(slash, root + 1));
}

bool Filename::isAbsolute() const { return m_path[hasDrive(m_path) ? 2 : 0] == u'/'; }

bool Filename::makeDir() const { return mkdir(systemPath(m_path).asChar(), 0777) == 0; }

void Filename::getCwd() {
  char* const folder = ::getcwd(nullptr, 0);
  *this = Filename(IString(folder, krString::kMultibyte));
  std::free(folder);
}

bool Filename::setCwd() const { return chdir(systemPath(m_path).asChar()) == 0; }

IString Filename::join(const IString& a, const IString& b) {
  const bool complete =
      a.isEmpty() || isSeparator(a[a.length() - 1]) || (a.length() == 2 && hasDrive(a));
  return complete ? a + b : a + u'/' + b;
}

IString Filename::join(const IString& a, const IString& b, const IString& c) {
  return join(join(a, b), c);
}

IString Filename::separator() { return u"/"; }

IString randomName(const IString& base, const IString& tag) {
  // A path in them must not lead elsewhere, and the name must not get too long.
  constexpr int kMostUnits = 36;
  const IString baseStep = Filename(base).basename().substr(0, kMostUnits);
  const IString tagStep = Filename(tag).basename().substr(0, kMostUnits);
  std::uint64_t number = 0;
  while (getrandom(&number, sizeof number, 0) != sizeof number) continue;
  IString name;
  name.format("%S-%S-%016x", tagStep, baseStep, number);
  return name;
}

Filename createTmpFilename(const IString& base, const IString& tag) {
  struct stat info;
  for (;;) {
    const Filename file(PrivateFolder::get().path(), randomName(base, tag));
    if (lstat(systemPath(file.getPath()).asChar(), &info) != 0) return file;
  }
}

}  // namespace krOS
