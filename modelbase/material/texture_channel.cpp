#include "modelbase/material/texture_channel.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/material/assignment.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

// How many balances lie one inside the other below each texture of a file. Parts are read before
// their owners, so the depth of a balance follows from those of its textures.
class balance_depths {
 public:
  // Notes the link, unless the balance is too deep to take a further level.
  bool admit(const texture_colour_channel* texture, const colour_balance& balance) {
    const int depth =
        1 + std::max(depthOf(balance.getRGBAmult()), depthOf(balance.getRGBAoffset()));
    if (depth > kDeepest) return false;
    m_depths[texture] = depth;
    return true;
  }

 private:
  static constexpr int kDeepest = 100;  // dumping and saving recurse; real materials have a few

  int depthOf(const colour_assignment* term) const {
    const auto found = m_depths.find(term ? term->getTexture() : nullptr);
    return found == m_depths.end() ? 0 : found->second;
  }

  std::unordered_map<const texture_colour_channel*, int> m_depths;
};

}  // namespace

texture_colour_channel::texture_colour_channel() = default;
texture_colour_channel::~texture_colour_channel() = default;

void texture_colour_channel::setTransform(const texture_transform& transform) {
  m_transform = transform;
  sendChange(appearance_changed);
}

void texture_colour_channel::setColourBalance(const kr::Reference<colour_balance>& balance) {
  assignAppearance(*this, m_balance, balance);
}

bool texture_colour_channel::dump(dump_file& file, int level, const char* role) const {
  if (!colour_channel::dump(file, level, role)) return false;
  m_transform.dump(file, level + 1);
  file.dumpPart(m_balance.get(), level + 1);
  return true;
}

void texture_colour_channel::writeDataToTPF(tpf_write_interface& out) const {
  colour_channel::writeDataToTPF(out);
  const sub_packet group(out);
  m_transform.writeDataToTPF(out);
  out.context().startChunk();
  out.writePart(m_balance.get());
}

bool texture_colour_channel::readDataFromTPF(tpf_read_interface& in) {
  if (!colour_channel::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_transform.readDataFromTPF(in);
  colour_balance* const balance = enterChunk(in) ? in.readReference<colour_balance>() : nullptr;
  if (balance && in.state<balance_depths>().admit(this, *balance)) m_balance.set(*this, balance);
  return true;
}

void texture_value_channel::setTransform(const texture_transform& transform) {
  m_transform = transform;
  sendChange(appearance_changed);
}

bool texture_value_channel::dump(dump_file& file, int level, const char* role) const {
  if (!value_channel::dump(file, level, role)) return false;
  m_transform.dump(file, level + 1);
  return true;
}

void texture_value_channel::writeDataToTPF(tpf_write_interface& out) const {
  value_channel::writeDataToTPF(out);
  const sub_packet group(out);
  m_transform.writeDataToTPF(out);
}

bool texture_value_channel::readDataFromTPF(tpf_read_interface& in) {
  if (!value_channel::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  return m_transform.readDataFromTPF(in);
}

}  // namespace krModelDefn
