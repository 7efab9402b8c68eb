/*
 * Writes the numbered lines of a listing and remembers on which line an entity was first listed.
 * Text goes through print, which puts the number at the start of a line; writtenEntity ties an
 * entity to the number reached. That memory outlasts close and open, while the numbers start again
 * at 1. With no stream open, text is dropped but entities are still noted.
 */
#include "modelbase/entity/dump_file.h"

#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <string>

#include "kr/unordered_map.h"
#include "krOS/Filename.h"
#include "modelbase/entity/entity.h"

namespace krModelDefn {

struct dump_file::state {
  std::FILE* stream = nullptr;
  int line = 1;
  bool insideLine = false;
  kr::unordered_map<const entity*, int> lines;
  std::map<int, std::string> indentations;
  krRTB::SignalClient ends;  // of what was listed

  void forget(entity* gone) { lines.eraseMatching(gone); }
};

dump_file::dump_file() : m_state(std::make_unique<state>()) {}
dump_file::~dump_file() { close(); }

bool dump_file::open(const krString::IString& path) {
  close();
  m_state->stream = path == u">" ? stdout : std::fopen(krOS::systemPath(path).asChar(), "we");
  m_state->line = 1;
  m_state->insideLine = false;
  return ok();
}

void dump_file::close() {
  // Taking the stream out of the state makes a second close do nothing.
  std::FILE* const stream = std::exchange(m_state->stream, nullptr);
  if (stream == stdout)
    std::fflush(stream);
  else if (stream)
    std::fclose(stream);
}

bool dump_file::ok() const { return m_state->stream; }

void dump_file::header() const {
  const std::time_t now = std::time(nullptr);
  char date[26];
  printf("%s\n", std::string(48, '-').c_str());
  // ctime_r puts a newline after its 24 characters, and the precision cuts it off.
  printf("ModelDefn dump file at: %.24s\n", ctime_r(&now, date));
  printf("\n");
}

void dump_file::print(const krString::CString& text, const char* format) const {
  if (!ok()) return;
  if (!m_state->insideLine) std::fprintf(m_state->stream, "%05d:", m_state->line);
  std::fwrite(text.asChar(), 1, text.length(), m_state->stream);
  // The format decides, not the finished text: a newline inside an argument neither ends the line
  // nor raises the count.
  m_state->insideLine = !std::strchr(format, '\n');
  if (!m_state->insideLine) ++m_state->line;
}

const char* dump_file::spaces(int level) const {
  std::string& indentation = m_state->indentations[level];
  // Level 3 gives the six characters "|   | ". A filled string isn't changed again and map nodes
  // don't move, so pointers handed out earlier stay valid.
  for (int i = static_cast<int>(indentation.size()); i < 2 * level; ++i)
    indentation += i % 4 == 0 ? '|' : ' ';
  return indentation.c_str();
}

void dump_file::dumpPart(const entity* part, int level, const char* name) {
  if (part) part->dump(*this, level, name);
}

int dump_file::writtenEntity(const entity* listed) const {
  const auto place = m_state->lines.insert(listed, m_state->line);
  if (!place.second) return place.first.value();
  // Another entity may come to lie where this one was.
  listed->destroySignal.addCallback(new krRTB::MemberFunction(m_state.get(), &state::forget),
                                    m_state->ends);
  return -1;
}

}  // namespace krModelDefn
