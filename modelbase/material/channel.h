/*
 * Declares the common base of the channels, its split into numbers and colours, and one constant
 * channel for each. Code that holds a plain channel finds out what it has through the predicates,
 * which are false in the base and overridden where they hold. A colour can carry a value channel
 * as its alpha. In files each class adds to what its base stores, and the static readTPF() of a
 * constant class makes the object that the packet then fills.
 */
#pragma once

#include <concepts>

#include "modelbase/style/appearance_part.h"

// Where a parameter of a material takes its colour or its number from. The constant channels are
// here; textures are in texture_channel.h.
namespace krModelDefn {

// The predicates answer separate questions and combine: a constant_value_channel says yes to
// isValue() and isConstant(), an rgb_channel to isColour() and isConstant(). The protected
// constructor leaves creation to derived classes.
class channel : public entity {
 public:
  virtual bool isValue() const { return false; }
  virtual bool isColour() const { return false; }
  virtual bool isConstant() const { return false; }
  virtual bool isTexture() const { return false; }
  virtual bool isFileTexture() const { return false; }
  virtual bool isProceduralTexture() const { return false; }  // none of this library's is

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  channel() = default;
};

// Adds no data, but still writes an empty sub-packet, so it counts as a level of the file format.
class value_channel : public channel {
 public:
  bool isValue() const override { return true; }

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  value_channel() = default;
};

class colour_channel : public channel {
 public:
  bool isColour() const override { return true; }

  const value_channel* getAlpha() const { return m_alpha.get(); }
  value_channel* getAlpha() { return m_alpha.get(); }
  void setAlpha(const kr::Reference<value_channel>& alpha) {
    assignAppearance(*this, m_alpha, alpha);
  }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  colour_channel() = default;

  // Protected because m_alpha is private and rgb_channel has to read it from another place in its
  // packet.
  void readAlpha(tpf_read_interface& in);

 private:
  appearance_part<value_channel> m_alpha;
};

class constant_value_channel : public value_channel {
 public:
  // The number is taken as it is, without a range check, here as in setValue().
  explicit constant_value_channel(float value) : m_value(value) {}

  bool isConstant() const override { return true; }
  float getValue() const { return m_value; }
  void setValue(float value);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  float m_value;
};

// Unlike those of a colour_rgb, the components have no limits.
class rgb_channel : public colour_channel {
 public:
  rgb_channel(float red, float green, float blue) : m_red(red), m_green(green), m_blue(blue) {}

  bool isConstant() const override { return true; }
  // Works for float and double alike, but the components are stored as float, so a double gains no
  // precision: 0.1f comes out as about 0.100000001.
  template <std::floating_point Real>
  void getRGB(Real& red, Real& green, Real& blue) const {
    red = m_red;
    green = m_green;
    blue = m_blue;
  }
  void setRGB(float red, float green, float blue);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  float m_red, m_green, m_blue;
};

}  // namespace krModelDefn
