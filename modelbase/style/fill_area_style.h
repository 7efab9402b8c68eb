#pragma once

#include "modelbase/style/colour.h"

namespace krModelDefn {

// A style that is a name and one part.
template <class Part>
class wrapping_style : public named_style {
 public:
  const Part* getColour() const { return m_part.get(); }
  Part* getColour() { return m_part.get(); }
  void setColour(const kr::Reference<Part>& value) { assignAppearance(*this, m_part, value); }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  explicit wrapping_style(const kr::Reference<Part>& value) : m_part(*this, value) {}

 private:
  appearance_part<Part> m_part;
};

extern template class wrapping_style<colour>;

// A colour in the role of a filling.
class fill_area_style_colour : public wrapping_style<colour> {
 public:
  explicit fill_area_style_colour(const kr::Reference<colour>& value) : wrapping_style(value) {}

  static void readTPF(tpf_read_interface& in);
};

extern template class wrapping_style<fill_area_style_colour>;

// How an area is filled.
class fill_area_style : public wrapping_style<fill_area_style_colour> {
 public:
  explicit fill_area_style(const kr::Reference<fill_area_style_colour>& filling)
      : wrapping_style(filling) {}

  bool getRGB(double& red, double& green, double& blue) const;  // false without a colour

  static void readTPF(tpf_read_interface& in);
};

}  // namespace krModelDefn
