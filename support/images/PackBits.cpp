#include "support/images/PackBits.h"

#include <algorithm>

namespace krSupport {
namespace {

constexpr std::size_t kLongestPacket = 128;
constexpr std::uint8_t kFullLiteral = kLongestPacket - 1;
constexpr std::uint8_t kRunOfTwo = 0xFF, kNothing = 0x80;

// Equal bytes become runs, but a run of two between single bytes is cheaper as part of a literal.
class Packer {
 public:
  explicit Packer(std::vector<std::uint8_t>& out) : m_out(out) {}

  void putRun(std::uint8_t value, std::size_t count) {
    m_out.push_back(std::uint8_t(1 - count));
    m_out.push_back(value);
    m_state = m_state == kInLiteral ? kRunAfterLiteral : kNoLiteral;
  }

  void putSingle(std::uint8_t value) {
    if (m_state == kRunAfterLiteral) takeRunIntoLiteral();
    if (m_state == kInLiteral && m_out[m_literal] < kFullLiteral) {
      ++m_out[m_literal];
    } else {
      m_literal = m_out.size();
      m_out.push_back(0);
      m_state = kInLiteral;
    }
    m_out.push_back(value);
  }

 private:
  void takeRunIntoLiteral() {
    std::uint8_t& runCount = m_out[m_out.size() - 2];
    if (runCount != kRunOfTwo || m_out[m_literal] + 2 > kFullLiteral) return;
    runCount = m_out.back();
    m_out[m_literal] += 2;
    m_state = kInLiteral;
  }

  std::vector<std::uint8_t>& m_out;
  enum { kNoLiteral, kInLiteral, kRunAfterLiteral } m_state = kNoLiteral;
  std::size_t m_literal = 0;  // where its count stands
};

}  // namespace

void appendPackBits(std::span<const std::uint8_t> row, std::vector<std::uint8_t>& out) {
  const std::size_t start = out.size();
  Packer packer(out);
  while (!row.empty()) {
    const std::size_t limit = std::min(row.size(), kLongestPacket);
    std::size_t run = 1;
    while (run < limit && row[run] == row[0]) ++run;
    run > 1 ? packer.putRun(row[0], run) : packer.putSingle(row[0]);
    row = row.subspan(run);
  }
  if ((out.size() - start) % 2 != 0) out.push_back(kNothing);
}

}  // namespace krSupport
