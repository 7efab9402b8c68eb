/*
 * Stores, lists and compares the numbers that place a picture on a surface. texture_transform is a
 * plain value whose owner announces changes, while texture_mapping is an entity that announces its
 * own. Both write their fields in a fixed order without labels, so each read function must mirror
 * its write function step by step. Wraps pass through one pair of functions that turn unknown
 * values into wrap_repeat.
 */
#include "modelbase/material/texture_mapping.h"

#include "krLinear/operations.h"
#include "krLinear/packets.h"
#include "krLinear/tolerances.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/style/enumeration_code.h"

namespace krModelDefn {
namespace {

// In the order of texture_wrap; a new enumerator needs its name at the same place.
constexpr const char* kWrapNames[] = {"wrap_repeat", "wrap_clamp", "wrap_none"};

void writePair(tpf_write_interface& out, const krLinear::Vector2Flt& pair) {
  const float values[] = {pair.x, pair.y};
  out.context().writeFloats(values, 2);
}

krLinear::Vector2Flt readPair(tpf_read_interface& in) {
  // Zeros, so the pair is defined even if the read fills in nothing.
  float values[2] = {};
  in.context().readFloats(values, 2);
  return {values[0], values[1]};
}

}  // namespace

void dump_texture_wrap(dump_file& file, int level, texture_wrap wrap) {
  file.printf("%s  texture_wrap = %s\n", file.spaces(level), enumeratorName(wrap, kWrapNames));
}

void writeToTPF(tpf_write_interface& out, const texture_wrap& wrap) {
  // A number outside the enumeration, say 7, is written as wrap_repeat.
  writeEnumeration(out, isEnumerator(wrap, kWrapNames) ? wrap : wrap_repeat, kWrapNames);
}

void readFromTPF(tpf_read_interface& in, texture_wrap& wrap) {
  // Set first, so it remains when the packet holds no wrap that is known.
  wrap = wrap_repeat;
  readEnumeration(in, wrap, kWrapNames);
}

// ---- texture_transform

void texture_transform::getWrap(texture_wrap& u, texture_wrap& v) const {
  u = m_wrapU;
  v = m_wrapV;
}

void texture_transform::setWrap(texture_wrap u, texture_wrap v) {
  m_wrapU = u;
  m_wrapV = v;
}

void texture_transform::dump(dump_file& file, int level) const {
  file.printf("%s  texture_transform:\n", file.spaces(level));
  const char* indent = file.spaces(level + 1);
  file.printf("%s  center = %f %f\n", indent, m_center.x, m_center.y);
  file.printf("%s  offset = %f %f\n", indent, m_offset.x, m_offset.y);
  file.printf("%s  scale = %f %f\n", indent, m_scale.x, m_scale.y);
  file.printf("%s  rotate = %f\n", indent, m_rotate);
  // Both wraps are listed under the same label, u before v.
  dump_texture_wrap(file, level + 1, m_wrapU);
  dump_texture_wrap(file, level + 1, m_wrapV);
}

void texture_transform::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  writePair(out, m_offset);
  writePair(out, m_scale);
  out.context().writeFloat(m_rotate);
  writeToTPF(out, m_wrapU);
  writeToTPF(out, m_wrapV);
  // The centre comes last, in a chunk of its own, so that a reader can tell whether it is there.
  out.context().startChunk();
  writePair(out, m_center);
}

bool texture_transform::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  m_offset = readPair(in);
  m_scale = readPair(in);
  m_rotate = in.context().readFloat();
  readFromTPF(in, m_wrapU);
  readFromTPF(in, m_wrapV);
  // Without that chunk the centre keeps its value, which is 0, 0 in a new transform.
  if (enterChunk(in)) m_center = readPair(in);
  return true;
}

// ---- texture_mapping

texture_mapping::texture_mapping(const texture_mapping& other)
    : entity(),
      m_transform(other.m_transform),
      m_mode(other.m_mode),
      m_projection(other.m_projection),
      m_wrapU(other.m_wrapU),
      m_wrapV(other.m_wrapV) {}

void texture_mapping::setTransform(const krLinear::AffineMatrix& transform) {
  m_transform = transform;
  // Sent even if the matrix is equal to the old one. Edits through the non-const getTransform send
  // nothing.
  sendChange(appearance_changed);
}

void texture_mapping::setTransformMode(texture_transform_mode mode) {
  if (mode == m_mode) return;
  m_mode = mode;
  sendChange(appearance_changed);
}

void texture_mapping::setProjection(texture_projection projection) {
  if (projection == m_projection) return;
  m_projection = projection;
  sendChange(appearance_changed);
}

void texture_mapping::setWrap(texture_wrap u, texture_wrap v) {
  // Both directions are compared and set together, so a change of both is announced once.
  if (u == m_wrapU && v == m_wrapV) return;
  m_wrapU = u;
  m_wrapV = v;
  sendChange(appearance_changed);
}

bool texture_mapping::operator==(const texture_mapping& other) const {
  // The matrix is compared last and within a tolerance, so a may equal b and b equal c while a and
  // c differ.
  return m_projection == other.m_projection && m_mode == other.m_mode && m_wrapU == other.m_wrapU &&
         m_wrapV == other.m_wrapV &&
         krLinear::equivalent(m_transform, other.m_transform, krLinear::epsilonTol);
}

void texture_mapping::writeFields(tpf_write_interface& out) const {
  const sub_packet group(out);
  krLinear::writeAffineMatrix(out.context(), m_transform);
  out.context().writeInt(m_mode);
  out.context().writeInt(m_projection);
  writeToTPF(out, m_wrapU);
  writeToTPF(out, m_wrapV);
}

void texture_mapping::readFields(tpf_read_interface& in) {
  const sub_packet group(in);
  krLinear::readAffineMatrix(in.context(), m_transform);
  // Any integer is kept as it is: the enumerations are based on int and name no values to check
  // against.
  m_mode = texture_transform_mode(in.context().readInt());
  m_projection = texture_projection(in.context().readInt());
  readFromTPF(in, m_wrapU);
  readFromTPF(in, m_wrapV);
}

}  // namespace krModelDefn
