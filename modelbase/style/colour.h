/*
 * Provides the colours that styles hold as parts and ask for their components through evalRGB(). A
 * name is reached through getColourName(), so each branch can keep its label in its own way. One
 * branch takes any numbers, the other starts from a fixed list, and both can be written to packets
 * and created again through their static readTPF().
 */
#pragma once

#include "modelbase/style/appearance_part.h"

namespace krModelDefn {

// Has no data of its own; derived classes supply the components and the label.
class colour : public entity {
 public:
  virtual void evalRGB(double& red, double& green, double& blue) const = 0;
  // Every component differs by less than the tolerance.
  bool isSameRGB(double red, double green, double blue, double tolerance) const;

  // Null for a colour without a label, so callers have to check.
  const label* getName() const override { return getColourName(); }
  // The entity's share of a listing. Derived classes call it first and add their lines only if it
  // answers true.
  virtual bool dump_colour(dump_file& file, int level, const char* role) const {
    return entity::dump(file, level, role);
  }
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  colour() = default;

  virtual const label* getColourName() const = 0;
};

// A colour that is given by numbers, and may have a name.
class colour_specification : public colour {
 public:
  void setName(const kr::Reference<label>& name);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  colour_specification() = default;
  // The label gets this colour as its owner from the start, and no name change is sent.
  explicit colour_specification(const kr::Reference<label>& name) : m_name(*this, name) {}

  const label* getColourName() const override { return m_name.get(); }

 private:
  appearance_part<label> m_name;
};

// Components are clamped to 0 ... 1 when they are set, but not when they are read from a file.
class colour_rgb : public colour_specification {
 public:
  // Passes a null name, so getName() gives null until one is set.
  colour_rgb(double red, double green, double blue) : colour_rgb(nullptr, red, green, blue) {}
  colour_rgb(const kr::Reference<label>& name, double red, double green, double blue);

  void evalRGB(double& red, double& green, double& blue) const override;
  void setRGB(double red, double green, double blue);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  // Leaves the colour black and nameless, for readDataFromTPF() to fill.
  explicit colour_rgb(tpf_read_interface&) {}

 private:
  // Clamps and sends nothing; setRGB() adds the message, and the constructor does without it.
  void store(double red, double green, double blue);

  double m_red = 0, m_green = 0, m_blue = 0;
};

// A corner of the colour cube, named after it.
class pre_defined_colour : public colour {
 public:
  // The values index the tables in colour.cpp and, plus 1, are the codes in packets: magenta is 5
  // and packed as 6. A value inserted in the middle would change the meaning of existing files.
  enum colour_name : int { red, green, blue, yellow, cyan, magenta, white, black };

  explicit pre_defined_colour(colour_name which) { setColour(which); }
  explicit pre_defined_colour(const krString::IString& name);  // in any case; red if unknown

  void evalRGB(double& r, double& g, double& b) const override;
  void setName(const kr::Reference<label>& name);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  // Starts as red without a label; the packet then supplies all three of the fields below.
  explicit pre_defined_colour(tpf_read_interface&) {}

  const label* getColourName() const override { return m_name.get(); }

 private:
  void setColour(colour_name which);

  // Kept apart from m_which because a packet carries its own components, which are not looked up
  // again.
  double m_rgb[3] = {1, 0, 0};
  colour_name m_which = red;
  appearance_part<label> m_name;
};

}  // namespace krModelDefn
