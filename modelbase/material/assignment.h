#pragma once

#include "modelbase/material/texture_channel.h"

// Assignments bind a parameter of a material to a constant, to a texture or to both. Setting one
// never clears the other; which of them counts is up to the renderer.
namespace krModelDefn {

// An entity that consists of two parts.
template <class First, class Second>
class appearance_pair : public entity {
 public:
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  appearance_pair() = default;

  bool dumpPair(dump_file& file, int level, const char* role, const char* firstRole,
                const char* secondRole) const;

  appearance_part<First> m_first;
  appearance_part<Second> m_second;
};

extern template class appearance_pair<rgb_channel, texture_colour_channel>;
extern template class appearance_pair<constant_value_channel, texture_value_channel>;

class colour_assignment : public appearance_pair<rgb_channel, texture_colour_channel> {
 public:
  const rgb_channel* getColour() const { return m_first.get(); }
  rgb_channel* getColour() { return m_first.get(); }
  const texture_colour_channel* getTexture() const { return m_second.get(); }
  texture_colour_channel* getTexture() { return m_second.get(); }

  void setColour(const kr::Reference<rgb_channel>& constant) {
    assignAppearance(*this, m_first, constant);
  }
  void setColour(rgb_channel* constant) { setColour(kr::Reference(constant)); }
  void setTexture(const kr::Reference<texture_colour_channel>& texture) {
    assignAppearance(*this, m_second, texture);
  }
  // Sets the constant or the texture, whichever it is. Anything else, and null, changes nothing.
  void setColour(const kr::Reference<colour_channel>& source);

  // Whether `other` is found below this assignment, through the colour balances of textures.
  bool references(const colour_assignment* other) const;

  bool dump(dump_file& file, int level, const char* role) const override {
    return dumpPair(file, level, role, nullptr, nullptr);
  }
  static void readTPF(tpf_read_interface& in);
};

class value_assignment : public appearance_pair<constant_value_channel, texture_value_channel> {
 public:
  const constant_value_channel* getValue() const { return m_first.get(); }
  constant_value_channel* getValue() { return m_first.get(); }
  const texture_value_channel* getTexture() const { return m_second.get(); }
  texture_value_channel* getTexture() { return m_second.get(); }

  void setValue(const kr::Reference<constant_value_channel>& constant) {
    assignAppearance(*this, m_first, constant);
  }
  void setValue(constant_value_channel* constant) { setValue(kr::Reference(constant)); }
  void setTexture(const kr::Reference<texture_value_channel>& texture) {
    assignAppearance(*this, m_second, texture);
  }
  // Sets the constant or the texture, whichever it is. Anything else, and null, changes nothing.
  void setValue(const kr::Reference<value_channel>& source);

  bool dump(dump_file& file, int level, const char* role) const override {
    return dumpPair(file, level, role, nullptr, nullptr);
  }
  static void readTPF(tpf_read_interface& in);
};

extern template class appearance_pair<colour_assignment, colour_assignment>;

// Adjusts the colours of a texture: they are multiplied by one term, and the other is added.
class colour_balance : public appearance_pair<colour_assignment, colour_assignment> {
 public:
  const colour_assignment* getRGBAmult() const { return m_first.get(); }
  colour_assignment* getRGBAmult() { return m_first.get(); }
  const colour_assignment* getRGBAoffset() const { return m_second.get(); }
  colour_assignment* getRGBAoffset() { return m_second.get(); }

  void setRGBAmult(const kr::Reference<colour_assignment>& factor) {
    assignAppearance(*this, m_first, factor);
  }
  void setRGBAoffset(const kr::Reference<colour_assignment>& offset) {
    assignAppearance(*this, m_second, offset);
  }
  // Both, for a new balance. Their changes are passed on only if neither has a texture.
  void takeTerms(const kr::Reference<colour_assignment>& factor,
                 const kr::Reference<colour_assignment>& offset);

  bool dump(dump_file& file, int level, const char* role) const override {
    return dumpPair(file, level, role, "rgbaMult", "rgbaOffset");
  }
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);
};

}  // namespace krModelDefn
