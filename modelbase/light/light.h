/*
 * Holds the data of a design's lights: `light` has the name, colour, intensity and switch, and the
 * classes below it add places, directions and numbers. Setters of numbers and vectors store what
 * they are given, without a check of range. Data goes to a file and back through writeDataToTPF
 * and readDataFromTPF, which have to agree on the order of the values. A new member that is to be
 * kept therefore needs its place in both.
 */
#pragma once

#include "krLinear/Point.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/style/colour.h"

// The lights of a design. Their setters announce nothing.
namespace krModelDefn {

class light : public entity {
 public:
  // Virtual because light_replica answers with the dimension of its parent.
  virtual int dim() const { return 3; }

  const label* getName() const override { return m_name.get(); }
  // A null reference is stored too, and getName() then gives null.
  void setName(kr::Reference<label> name) { m_name = std::move(name); }
  // A part of this object: not to be put into a kr::Reference.
  const colour_rgb& getColour() const { return m_colour; }
  void setColour(double red, double green, double blue) { m_colour.setRGB(red, green, blue); }
  double getIntensity() const { return m_intensity; }
  void setIntensity(double intensity) { m_intensity = intensity; }
  bool isEnabled() const { return m_enabled; }
  void enable(bool enabled) { m_enabled = enabled; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  // light_replica calls this before it reads its own values, and reads no further on false.
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  // Protected, so that a light can be made only as the base of a derived class.
  light() = default;

 private:
  bool m_enabled = true;
  colour_rgb m_colour{1.0, 1.0, 1.0};
  double m_intensity = 1.0;
  // Each light makes its own empty label, so getName() isn't null before a name is set.
  kr::Reference<label> m_name = new label("");
};

// light_replica::evalPosition looks for this class with a dynamic_cast. Directional, spot, area
// and linear lights pass, being derived from it; ambient and volume lights don't, nor does another
// replica.
class point_light : public light {
 public:
  bool hasShadows() const { return m_shadows; }
  void setShadows(bool shadows) { m_shadows = shadows; }
  const krLinear::Point& getPosition() const { return m_position; }
  void setPosition(const krLinear::Point& position) { m_position = position; }
  double getDecay() const { return m_decay; }
  void setDecay(double decay) { m_decay = decay; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  bool m_shadows = false;
  krLinear::Point m_position{0, 0, 0};
  double m_decay = 1.0;
};

class directional_light : public point_light {
 public:
  const krLinear::Vector& getDirection() const { return m_direction; }
  void setDirection(const krLinear::Vector& direction) { m_direction = direction; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  krLinear::Vector m_direction{0, 0, 1};
};

class spot_light : public directional_light {
 public:
  double getSpread() const { return m_spread; }
  void setSpread(double spread) { m_spread = spread; }
  double getDropOff() const { return m_dropOff; }
  void setDropOff(double dropOff) { m_dropOff = dropOff; }
  double getPenumbra() const { return m_penumbra; }
  void setPenumbra(double penumbra) { m_penumbra = penumbra; }
  double getEdgeQuality() const { return m_edgeQuality; }
  void setEdgeQuality(double quality) { m_edgeQuality = quality; }
  double getResolution() const { return m_resolution; }
  void setResolution(double resolution) { m_resolution = resolution; }
  double getFogSamples() const { return m_fogSamples; }
  void setFogSamples(double samples) { m_fogSamples = samples; }
  double getMinDepth() const { return m_minDepth; }
  void setMinDepth(double depth) { m_minDepth = depth; }
  double getBlendOffset() const { return m_blendOffset; }
  void setBlendOffset(double offset) { m_blendOffset = offset; }
  const krLinear::Vector& getUpDirection() const { return m_upDirection; }
  void setUpDirection(const krLinear::Vector& direction) { m_upDirection = direction; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  // Pairs a text with a pointer to member, by which one loop can reach the numbers below in turn.
  struct field {
    const char* name;
    double spot_light::*value;
  };
  // Has room for the eight doubles below; the up direction is a vector and doesn't fit. One more
  // double needs a larger array, and a changed order would give the values other places in the
  // packet.
  static const field kFields[8];  // in the order of the packet

  double m_spread = 90.0, m_dropOff = 0.0, m_penumbra = 0.0, m_edgeQuality = 2.0;
  double m_resolution = 512.0, m_fogSamples = 50.0, m_minDepth = 0.05, m_blendOffset = 1.0;
  krLinear::Vector m_upDirection{0, 0, 1};
};

class area_light : public point_light {
 public:
  // Adds no data, so dump, writer and reader are those of point_light. It declares its own readTPF
  // because area_light::readTPF would otherwise name the one of point_light.
  static void readTPF(tpf_read_interface& in);
};

class linear_light : public point_light {
 public:
  const krLinear::Vector& getLongAxis() const { return m_longAxis; }
  void setLongAxis(const krLinear::Vector& axis) { m_longAxis = axis; }
  // A float, unlike the drop-off of spot_light. A double passed to the setter is rounded: 0.1
  // comes back as about 0.100000001.
  float getDropOff() const { return m_dropOff; }
  void setDropOff(float dropOff) { m_dropOff = dropOff; }
  float getCutOff() const { return m_cutOff; }
  void setCutOff(float cutOff) { m_cutOff = cutOff; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  krLinear::Vector m_longAxis{0, 0, 1};
  float m_dropOff = 1000.0f, m_cutOff = 1000.0f;
};

class ambient_light : public light {
 public:
  double getAmbientShade() const { return m_shade; }
  void setAmbientShade(double shade) { m_shade = shade; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  double m_shade = 0.5;
};

class volume_light : public light {
 public:
  // With a fixed underlying type and no enumerators, any int is a valid value;
  // volume_light_shape{2} makes one.
  enum volume_light_shape : int {};  // a translator's number, only kept; 0 at first

  volume_light_shape getLightShape() const { return m_shape; }
  // The way to change the shape, as there is no setter: assign to the reference.
  volume_light_shape& lightShape() { return m_shape; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  volume_light_shape m_shape{};
};

}  // namespace krModelDefn
