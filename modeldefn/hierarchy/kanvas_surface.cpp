/*
 * Stores trimming data beside a B-spline surface and reports changes to it. Selectors belong to
 * stages, while stages, curves and faces belong to the surface; the faces are plain pointers that
 * it frees itself, the rest are held by reference. The methods that add and erase edit the list
 * first and send their message last, so listeners find the new state. Dumping and traversal go
 * down the same tree, but faces are only printed as addresses.
 */
#include "modeldefn/hierarchy/kanvas_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

bool kanvas_trim_selector::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  UV = %f %f\n", file.spaces(level + 1), m_uv.x, m_uv.y);
  file.printf("%s  keep = %s\n", file.spaces(level + 1), file.dump_bool(m_keep));
  return true;
}

void kanvas_trim_stage::addSelector(const Selector& selector) {
  m_selectors.append(*this, selector);
  sendChange(value_changed);
}

void kanvas_trim_stage::eraseSelector(int i) {
  // Holds the selector until the message is out, as the list may have had the last reference to
  // it.
  const Selector erased = getSelector(i);
  m_selectors.erase(i);
  sendChange(value_changed);
}

bool kanvas_trim_stage::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  number of selectors = %d\n", file.spaces(level + 1), getNumSelectors());
  for (const auto& selector : m_selectors) file.dumpPart(selector.get(), level + 1);
  return true;
}

void kanvas_trim_stage::traverse_internal(traversal_base& traversal) {
  for (const auto& selector : m_selectors) traversal.traverse(selector.get());
}

bool kanvas_curve_on_surface::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  const char* const indent = file.spaces(level + 1);
  file.printf("%s  translation = %f %f\n", indent, m_translate.x, m_translate.y);
  file.printf("%s  trimStage = %d\n", indent, m_trimStage);
  // The first element names the pair type and so fixes that of the list; the others can then be
  // bare braces.
  for (const auto& [title, flag] : {std::pair{"inTrim", m_inTrim},
                                    {"invisible", m_invisible},
                                    {"dashed", m_dashed},
                                    {"wasInTrim", m_wasInTrim},
                                    {"trimIgnore", m_trimIgnore}})
    file.printf("%s  %s = %s\n", indent, title, file.dump_bool(flag));
  file.dumpPart(m_curve.get(), level + 1, "uv_spline");
  return true;
}

void kanvas_curve_on_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_curve.get());
}

// Only the spline data are taken over: stages, curves and faces start empty, even if the given
// surface is itself a kanvas_surface.
kanvas_surface::kanvas_surface(const kr::Reference<b_spline_surface>& copied)
    : b_spline_surface(copied->getSurface(), copied->getSurfaceForm(), copied->getKnotType(),
                       copied->isSelfIntersect()) {}

// Faces are freed here, so a face must be in the list only once and have no other owner. Curves
// may outlive the surface through other references, so their link is cleared lest it dangle; a
// curve added to another surface since then keeps its link to that one.
kanvas_surface::~kanvas_surface() {
  for (nq_face*& owned : m_faces) nq_delete(&owned);
  for (const auto& member : m_curves)
    if (member->getSurface() == this) member->setSurface(nullptr);
}

void kanvas_surface::addCurveOnSurface(const Curve& added) {
  m_curves.append(*this, added);
  // Set before the message, so that a listener can already ask the curve for its surface. If
  // another surface lists the curve too, it stays there, but its link now leads here.
  added->setSurface(this);
  sendMembership(added.get(), true);
}

void kanvas_surface::eraseCurveOnSurface(int i) {
  const Curve erased = getCurveOnSurface(i);
  m_curves.erase(i);
  // The link stays if the list holds the curve a second time, or if it was added elsewhere later:
  // added to A, then to B, then erased from A, it still names B.
  if (erased->getSurface() == this && findCurveOnSurface(erased) < 0) erased->setSurface(nullptr);
  sendMembership(erased.get(), false);
}

int kanvas_surface::addTrimStage(const Stage& added) {
  // The count before appending is the index of the new stage: with 2 stages present it gets index
  // 2.
  const int index = getNumTrimStages();
  m_stages.append(*this, added);
  sendChange(value_changed);
  return index;
}

void kanvas_surface::eraseTrimStage(int i) {
  const Stage erased = getTrimStage(i);
  m_stages.erase(i);
  sendChange(value_changed);
}

int kanvas_surface::findNQFace(const nq_face* wanted) const {
  for (int i = 0; i < getNumNQFaces(); ++i)
    if (m_faces[i] == wanted) return i;
  return -1;
}

void kanvas_surface::addNQFace(nq_face* added) {
  m_faces.append(added);
  sendChange(value_changed);
}

// Ownership passes to the caller, who must have the pointer already. Later faces move down by one
// index.
void kanvas_surface::eraseNQFace(int i) {
  m_faces.erase(m_faces.begin() + i);
  sendChange(value_changed);
}

bool kanvas_surface::dump(dump_file& file, int level, const char* name) const {
  if (!b_spline_surface::dump(file, level, name)) return false;
  const char* const indent = file.spaces(level + 1);
  file.printf("%s  number of nq_faces = %d\n", indent, getNumNQFaces());
  for (const nq_face* owned : m_faces)
    file.printf("%s  face = 0x%p\n", file.spaces(level + 2), owned);
  file.printf("%s  number of stages = %d\n", indent, getNumTrimStages());
  for (const auto& stage : m_stages) file.dumpPart(stage.get(), level + 2);
  file.printf("%s  number of curves on surface = %d\n", indent, getNumCurvesOnSurface());
  for (const auto& member : m_curves) file.dumpPart(member.get(), level + 2);
  return true;
}

void kanvas_surface::traverse_internal(traversal_base& traversal) {
  b_spline_surface::traverse_internal(traversal);
  for (const auto& stage : m_stages) traversal.traverse(stage.get());
  for (const auto& member : m_curves) traversal.traverse(member.get());
}

}  // namespace krModelDefn
