#pragma once

#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/surfaces/b_spline_surface.h"
#include "nq/nq_records.h"

// Surfaces of the surfacing product, with the data that they were trimmed by. These classes only
// keep it; the host does the trimming. Every setter announces a value change, and owners pass on
// those of their members. Nothing may be null, and indices must lie within their lists.

namespace krModelDefn {

class kanvas_surface;

// A place in (u, v) that picks a region to be kept or cut away.
class kanvas_trim_selector : public entity {
 public:
  kanvas_trim_selector(const krLinear::Point2& uv, bool keep) : m_uv(uv), m_keep(keep) {}

  const krLinear::Point2& getUV() const { return m_uv; }
  bool isKeep() const { return m_keep; }
  void setUV(const krLinear::Point2& uv) { m_uv = uv, sendChange(value_changed); }
  void setKeep(bool keep) { m_keep = keep, sendChange(value_changed); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  krLinear::Point2 m_uv;
  bool m_keep;
};

class kanvas_trim_stage : public entity {
 public:
  using Selector = kr::Reference<kanvas_trim_selector>;

  int getNumSelectors() const { return m_selectors.size(); }
  const Selector& getSelector(int i) const { return m_selectors[i].reference(); }
  int findSelector(const Selector& selector) const { return m_selectors.find(selector.get()); }
  void addSelector(const Selector& selector);
  void eraseSelector(int i);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  part_list<kanvas_trim_selector, forwarding::values> m_selectors;
};

// A spline in the (u, v) plane of a surface.
class kanvas_curve_on_surface : public entity {
 public:
  explicit kanvas_curve_on_surface(const kr::Reference<b_spline_curve>& uv) : m_curve(*this, uv) {}

  const kr::Reference<b_spline_curve>& getCurve() const { return m_curve.reference(); }
  // The surface that it was added to last, while that holds it.
  const kanvas_surface* getSurface() const { return m_surface; }

  const krLinear::Vector2& getTranslate() const { return m_translate; }
  int getTrimStage() const { return m_trimStage; }  // -1 for none
  bool isInTrim() const { return m_inTrim; }
  bool isInvisible() const { return m_invisible; }
  bool isDashed() const { return m_dashed; }
  bool wasInTrim() const { return m_wasInTrim; }
  bool isTrimIgnore() const { return m_trimIgnore; }

  void setTranslate(const krLinear::Vector2& offset) { assign(m_translate, offset); }
  void setTrimStage(int stage) { assign(m_trimStage, stage); }
  void setInTrim(bool on) { assign(m_inTrim, on); }
  void setInvisible(bool on) { assign(m_invisible, on); }
  void setDashed(bool on) { assign(m_dashed, on); }
  void setWasInTrim(bool on) { assign(m_wasInTrim, on); }
  void setTrimIgnore(bool on) { assign(m_trimIgnore, on); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  friend kanvas_surface;

  // The link back to the owner is neither heard nor traversed: both would go round for ever.
  void setSurface(const kanvas_surface* owner) { m_surface = owner; }

  template <class T>
  void assign(T& member, const T& value) {
    member = value;
    sendChange(value_changed);
  }

  const part<b_spline_curve, forwarding::values> m_curve;
  const kanvas_surface* m_surface = nullptr;
  krLinear::Vector2 m_translate{0, 0};
  int m_trimStage = -1;
  bool m_inTrim = false, m_invisible = false, m_dashed = false;
  bool m_wasInTrim = false, m_trimIgnore = false;
};

class kanvas_surface : public b_spline_surface {
 public:
  using Curve = kr::Reference<kanvas_curve_on_surface>;
  using Stage = kr::Reference<kanvas_trim_stage>;

  explicit kanvas_surface(const kr::Reference<b_spline_surface>& copied);
  ~kanvas_surface() override;

  // The searches give -1 for none.
  int getNumCurvesOnSurface() const { return m_curves.size(); }
  const Curve& getCurveOnSurface(int i) const { return m_curves[i].reference(); }
  int findCurveOnSurface(const Curve& wanted) const { return m_curves.find(wanted.get()); }
  void addCurveOnSurface(const Curve& added);
  void eraseCurveOnSurface(int i);

  int getNumTrimStages() const { return m_stages.size(); }
  const Stage& getTrimStage(int i) const { return m_stages[i].reference(); }
  int findTrimStage(const Stage& wanted) const { return m_stages.find(wanted.get()); }
  int addTrimStage(const Stage& added);  // its index
  void eraseTrimStage(int i);

  // The trimmed faces are the surface's from adding until erasing, which doesn't free them.
  int getNumNQFaces() const { return m_faces.size(); }
  const nq_face* getNQFace(int i) const { return m_faces[i]; }
  int findNQFace(const nq_face* wanted) const;
  void addNQFace(nq_face* added);
  void eraseNQFace(int i);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  part_list<kanvas_trim_stage, forwarding::values> m_stages;
  part_list<kanvas_curve_on_surface, forwarding::values> m_curves;
  kr::vector<nq_face*> m_faces;
};

}  // namespace krModelDefn
