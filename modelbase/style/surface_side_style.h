/*
 * Describes the look of one side of a surface as a set of optional parts, and ties such a look to
 * the side it applies to. The parts are held by reference and may be null. Each is attached with
 * its owner, so that a change inside a part climbs to whoever watches the style or its usage. The
 * order of the line kinds and the default of the full-surface flag also matter to the file format,
 * so changing them affects existing files as well as drawing.
 */
#pragma once

#include <array>

#include "modelbase/material/layered_shader.h"
#include "modelbase/material/texture_mapping.h"
#include "modelbase/style/curve_style.h"
#include "modelbase/style/fill_area_style.h"

namespace krModelDefn {

// All that says how one side of a surface is drawn: its colour or materials, and its lines.
class surface_side_style : public named_style {
 public:
  using CurveStyle = kr::Reference<curve_style>;

  // Gives a style without a shader. One can be set later, but getRGB goes on preferring the fill.
  explicit surface_side_style(const kr::Reference<fill_area_style>& fill) : m_fill(*this, fill) {}
  // A bare nullptr fits this constructor and the one above equally well, so a null argument needs
  // a typed reference.
  explicit surface_side_style(const kr::Reference<layered_shader>& shader)
      : m_shader(*this, shader) {}

  // All but the shader is shared.
  kr::Reference<surface_side_style> copyWith(const kr::Reference<layered_shader>& shader) const;

  // The fill colour when there is a fill style, else the first material's diffuse colour.
  bool getRGB(double& red, double& green, double& blue) const;

  // The fill and the line styles are handed out as const only: to alter one, replace it through
  // its setter or change it through a reference kept elsewhere. Shader and mapping have a
  // non-const getter too.
  const fill_area_style* getFillAreaStyle() const { return m_fill.get(); }
  const layered_shader* getLayeredShader() const { return m_shader.get(); }
  layered_shader* getLayeredShader() { return m_shader.get(); }
  const texture_mapping* getTextureMapping() const { return m_mapping.get(); }
  texture_mapping* getTextureMapping() { return m_mapping.get(); }
  void setFillAreaStyle(const kr::Reference<fill_area_style>& fill);
  void setLayeredShader(const kr::Reference<layered_shader>& shader);
  void setTextureMapping(const kr::Reference<texture_mapping>& mapping);

  // Null means that no style is set for that kind of line.
  const curve_style* getBoundaryStyle() const { return m_lines[kBoundary].get(); }
  const curve_style* getSilhouetteStyle() const { return m_lines[kSilhouette].get(); }
  const curve_style* getSegmentationCurveStyle() const { return m_lines[kSegmentation].get(); }
  const curve_style* getControlGridStyle() const { return m_lines[kControlGrid].get(); }
  const curve_style* getParameterLineStyle() const { return m_lines[kParameterLines].get(); }
  void setBoundaryStyle(const CurveStyle& style) { setLineStyle(kBoundary, style); }
  void setSilhouetteStyle(const CurveStyle& style) { setLineStyle(kSilhouette, style); }
  void setSegmentationCurveStyle(const CurveStyle& style) { setLineStyle(kSegmentation, style); }
  void setControlGridStyle(const CurveStyle& style) { setLineStyle(kControlGrid, style); }
  void setParameterLineStyle(const CurveStyle& style) { setLineStyle(kParameterLines, style); }

  // The numbers of parameter lines, and whether they count across the full surface.
  void getDirectionCount(int& u, int& v) const;
  void setDirectionCount(int u, int v);
  bool isDirectionCountSurface() const { return m_countsFullSurface; }
  void setDirectionCountSurface(bool fullSurface);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  // For readTPF: the argument only selects this constructor. All parts start null, and
  // readDataFromTPF fills them in.
  explicit surface_side_style(tpf_read_interface&) {}

 private:
  // This is also the order in the file, as writing and reading loop over m_lines. Both handle
  // kNumLines entries, here 5, before the direction counts, so inserting, moving or appending a
  // kind would shift what follows in existing files.
  enum Lines { kBoundary, kSilhouette, kSegmentation, kControlGrid, kParameterLines, kNumLines };

  void setLineStyle(Lines which, const CurveStyle& style);
  // Call it just where the shader's chunk is due, since it enters that chunk itself.
  void readShader(tpf_read_interface& in, surface_material* firstMaterial);
  void writeMapping(tpf_write_interface& out) const;
  void readMapping(tpf_read_interface& in);

  appearance_part<fill_area_style> m_fill;
  std::array<appearance_part<curve_style>, kNumLines> m_lines;
  appearance_part<layered_shader> m_shader;
  appearance_part<texture_mapping> m_mapping;
  int m_uCount = 2, m_vCount = 2;
  // Also the value for files that end before the chunk with this flag.
  bool m_countsFullSurface = true;
};

// The normal points to the positive side.
enum class surface_side : int { positive, negative, both };

void dump_surface_side(dump_file& file, int level, surface_side side);
void writeToTPF(tpf_write_interface& out, const surface_side& side);
void readFromTPF(tpf_read_interface& in, surface_side& side);

// Binds a style to a side.
class surface_style_usage : public entity {
 public:
  // The style may be null; such a usage can still be written, read and listed.
  surface_style_usage(surface_side side, const kr::Reference<surface_side_style>& style)
      : m_side(side), m_style(*this, style) {}

  surface_side getSide() const { return m_side; }
  const surface_side_style* getStyle() const { return m_style.get(); }
  surface_side_style* getStyle() { return m_style.get(); }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  surface_side m_side;
  appearance_part<surface_side_style> m_style;
};

}  // namespace krModelDefn
