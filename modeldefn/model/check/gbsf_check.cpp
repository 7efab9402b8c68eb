#include "modeldefn/model/check/gbsf_check.h"

#include <cstdio>

#include "modelbase/product/mapped_item.h"
#include "modelbase/product/shape_representation.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/curve_replica.h"
#include "modeldefn/curves/offset_curve.h"
#include "modeldefn/curves/pcurve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/items/derived_points.h"
#include "modeldefn/presentation/traversal.h"
#include "modeldefn/sets/geometric_set.h"
#include "modeldefn/surfaces/b_spline_surface.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/surfaces/offset_surface.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "modeldefn/surfaces/spherical_surface.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "modeldefn/surfaces/surface_replica.h"
#include "modeldefn/surfaces/toroidal_surface.h"

namespace krModelDefn {

namespace {

// Whether a shape may be instanced, for those that were asked about.
using Verdicts = kr::unordered_map<const representation*, bool>;

template <class Kind>
bool holdsA(const representation& shape) {
  for (representation_iterator at(&shape); at.valid(); at.next())
    if (dynamic_cast<Kind*>(at.getItem())) return true;
  return false;
}

// Classes count exactly; one that is derived from an allowed class is unknown.
class shape_representation_verification : public traversal {
 public:
  using Self = shape_representation_verification;

  explicit shape_representation_verification(Verdicts& verdicts) : m_verdicts(verdicts) {
    container.enable();
    internal.enable();
    accept<cartesian_point, direction, point_on_curve, point_on_surface, circle, ellipse,
           trimmed_curve, curve_replica, pcurve, spherical_surface, toroidal_surface,
           surface_replica, surface_of_revolution, axis2_placement_3d, geometric_set_replica,
           geometric_set>();
    acceptUnlessCrossing<b_spline_curve, composite_curve, offset_curve_3d, b_spline_surface,
                         offset_surface>();
    connect(callback.type(typeid(offset_curve_3d)), &Self::visitOffsetCurve);
    connect(callback.type(typeid(polyline)), &Self::visitPolyline);
    connect(callback.type(typeid(curve_bounded_surface)), &Self::visitTrimmedSurface);
    connect(callback.type(typeid(rectangular_trimmed_surface)), &Self::visitTrimmedSurface);
    connect(callback.type(typeid(mapped_item)), &Self::visitInstance);
    connect(callback.unHandledType(), &Self::visitUnknown);
  }

  bool passesItemsOf(const representation& shape) {
    for (representation_iterator at(&shape); at.valid(); at.next()) traverse(at.getItem());
    return isValid();
  }

 private:
  template <class... Kinds>
  void accept() {
    (callback.type(typeid(Kinds)), ...);
  }
  template <class... Kinds>
  void acceptUnlessCrossing() {
    (connect(callback.type(typeid(Kinds)), &Self::refuseCrossing<Kinds>), ...);
  }
  template <class Kind>
  void refuseCrossing(entity* visited) {
    if (dynamic_cast<Kind&>(*visited).isSelfIntersect().isTrue()) invalidate();
  }

  void visitOffsetCurve(entity* visited) {
    if (dynamic_cast<const polyline*>(dynamic_cast<offset_curve_3d&>(*visited).getBasisCurve()))
      invalidate();
  }
  void visitPolyline(entity* visited) {
    if (dynamic_cast<polyline&>(*visited).getNumPoints() < 3) invalidate();
  }
  void visitTrimmedSurface(entity*) { prune(); }

  void visitInstance(entity* visited) {
    const representation_map* const source =
        dynamic_cast<mapped_item&>(*visited).getMappingSource();
    const auto* const shape = dynamic_cast<const geometric_shape_representation*>(
        source ? source->getMappedRepresentation() : nullptr);
    if (!shape) return invalidate();
    if (!m_verdicts.contains(shape)) {
      const bool passes = Self(m_verdicts).passesItemsOf(*shape) && holdsA<geometric_set>(*shape);
      m_verdicts[shape] = passes;
    }
    if (!m_verdicts[shape]) invalidate();
  }

  void visitUnknown(entity* visited) {
    if (!dynamic_cast<geometric_representation_item*>(visited)) return;
    std::printf("Unknown item in shape_representation_verification:\n:");
    for (const traversal_path* step = getPath(); step; step = step->getPrevious()) {
      krString::CString line;
      line.format("    %s : 0x%p\n", step->getItem()->getTypeName().asChar(), step->getItem());
      std::fputs(line.asChar(), stdout);
    }
    invalidate();
  }

  Verdicts& m_verdicts;
};

}  // namespace

bool gbsf_check(const representation_item* item) {
  Verdicts verdicts;
  shape_representation_verification verification(verdicts);
  verification.traverse(item);
  return item && verification.isValid();
}

bool gbsf_check(const geometric_shape_representation* shape) {
  Verdicts verdicts;
  return shape && shape_representation_verification(verdicts).passesItemsOf(*shape) &&
         (holdsA<geometric_set>(*shape) || holdsA<mapped_item>(*shape));
}

}  // namespace krModelDefn
