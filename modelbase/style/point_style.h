/*
 * Describes how a point is marked, by a shape, a size and an optional colour, and converts the
 * shape for dumps and packets.
 */
#pragma once

#include "modelbase/style/colour.h"

namespace krModelDefn {

// New shapes belong at the end, with a name in point_style.cpp, as the positions are stored in
// files.
enum class marker_type : int { dot, x, plus, asterisk, ring, square, triangle };

void dump_marker_type(dump_file& file, int level, marker_type type);
void writeToTPF(tpf_write_interface& out, const marker_type& type);
// An unknown code does not touch `type`, so the caller's value serves as the fallback.
void readFromTPF(tpf_read_interface& in, marker_type& type);

// How a point is marked.
class point_style : public named_style {
 public:
  point_style() = default;

  marker_type getMarkerType() const { return m_type; }
  double getMarkerSize() const { return m_size; }
  // Null if no colour was set or read.
  const colour* getMarkerColour() const { return m_colour.get(); }
  void setMarkerType(marker_type type);
  void setMarkerSize(double size);
  void setMarkerColour(const kr::Reference<colour>& value) {
    assignAppearance(*this, m_colour, value);
  }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  marker_type m_type = marker_type::dot;
  double m_size = 1;
  appearance_part<colour> m_colour;
};

}  // namespace krModelDefn
