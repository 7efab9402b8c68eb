#pragma once

namespace krModelDefn {

// The kinds of content that a check or a debug file takes; at first all.
class obj_type_select {
 public:
  enum obj_type : int {
    curve_type = 1,
    surface_type = 2,
    shell_type = 4,
    mesh_type = 8,
    layer_type = 16,
    point_type = 32,
    set_type = 64,
    null_type = 128,
    light_type = 256,
    camera_type = 512
  };

  obj_type_select() = default;
  explicit obj_type_select(int mask) : m_mask(mask) {}

  int getSelection() const { return m_mask; }
  void setSelection(int mask) { m_mask = mask; }
  void clearSelection() { m_mask = 0; }
  void selectAll() { m_mask = ~0; }
  void addSelection(obj_type kinds) { m_mask |= kinds; }
  void deselect(obj_type kinds) { m_mask &= ~kinds; }
  void deselectNurbs() { m_mask &= ~(kNurbs | point_type); }

  // The functions named select... drop what was selected before.
  void selectCurve() { m_mask = curve_type; }
  void selectSurface() { m_mask = surface_type; }
  void selectShell() { m_mask = shell_type; }
  void selectMesh() { m_mask = mesh_type; }
  void selectLayer() { m_mask = layer_type; }
  void selectPoint() { m_mask = point_type; }
  void selectSet() { m_mask = set_type; }
  void selectNull() { m_mask = null_type; }
  void selectLight() { m_mask = light_type; }
  void selectCamera() { m_mask = camera_type; }
  void selectSurfaceAndShell() { m_mask = surface_type | shell_type; }
  void selectCurveSurfaceAndShell() { m_mask = kNurbs; }

  bool curveSelected() const { return m_mask & curve_type; }
  bool surfaceSelected() const { return m_mask & surface_type; }
  bool shellSelected() const { return m_mask & shell_type; }
  bool meshSelected() const { return m_mask & mesh_type; }
  bool layerSelected() const { return m_mask & layer_type; }
  bool pointSelected() const { return m_mask & point_type; }
  bool setSelected() const { return m_mask & set_type; }
  bool nullSelected() const { return m_mask & null_type; }
  bool lightSelected() const { return m_mask & light_type; }
  bool cameraSelected() const { return m_mask & camera_type; }
  bool anyNurbsSelected() const { return m_mask & kNurbs; }
  bool allNurbsSelected() const { return (m_mask & kNurbs) == kNurbs; }
  bool allSelected() const { return m_mask & kAllButSets; }  // any of them is enough

 private:
  static constexpr int kNurbs = curve_type | surface_type | shell_type;
  static constexpr int kAllButSets = (2 * camera_type - 1) & ~set_type;

  int m_mask = ~0;
};

}  // namespace krModelDefn
