#include "modeldefn/model/algorithms/node_kind.h"

#include "modelbase/light/light_replica.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/shape_representation.h"
#include "modeldefn/curves/curve_replica.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/hierarchy/kanvas_surface.h"
#include "modeldefn/items/derived_points.h"
#include "modeldefn/items/placement.h"
#include "modeldefn/sets/geometric_set.h"
#include "modeldefn/sets/solid_model.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/surfaces/surface_replica.h"

namespace krModelDefn {

namespace {

using enum node_kind;

template <class... Kinds, class Base>
bool isA(const Base& asked) {
  return (dynamic_cast<const Kinds*>(&asked) || ...);
}

bool isTrimmed(const surface& asked) {
  const auto* const trimmed = dynamic_cast<const kanvas_surface*>(&asked);
  return trimmed ? trimmed->getNumNQFaces() > 0 : isA<curve_bounded_surface>(asked);
}

node_kind classifyHierarchical(const hierarchical_item& item) {
  if (isA<hierarchical_group>(item)) return kGroup;
  if (isA<hierarchical_geometric_mesh>(item)) return kMesh;
  if (const auto* leaf = dynamic_cast<const hierarchical_surface*>(&item))
    return isTrimmed(*leaf->getSurface()) ? kShell : kSurface;
  if (isA<hierarchical_shell, hierarchical_brep>(item)) return kShell;
  if (isA<hierarchical_curve>(item)) return kCurve;
  if (isA<hierarchical_point>(item)) return kPoint;
  if (isA<hierarchical_light>(item)) return kLight;
  return isA<hierarchical_external_model>(item) ? kGroup : kUnknown;
}

node_kind classifyGeometric(const geometric_representation_item& item) {
  if (isA<placement, transformation_operator>(item)) return kNone;
  if (isA<point_replica, curve_replica, surface_replica, geometric_set_replica, solid_replica,
          shell_based_surface_model_replica, geometric_mesh_replica>(item))
    return kGroup;
  if (isA<point>(item)) return kPoint;
  if (isA<curve>(item)) return kCurve;
  if (isA<curve_bounded_surface>(item)) return kShell;
  if (isA<surface>(item)) return kSurface;
  if (isA<geometric_set, shell_based_surface_model>(item)) return kGroup;
  if (isA<manifold_solid_brep>(item)) return kBrep;
  if (isA<solid_model>(item)) return kShell;
  if (isA<face_surface>(item)) return kFaceSurface;
  return isA<geometric_mesh>(item) ? kMesh : kUnknown;
}

}  // namespace

node_kind classify(const entity& shown) {
  if (const auto* item = dynamic_cast<const hierarchical_item*>(&shown))
    return classifyHierarchical(*item);
  if (const auto* item = dynamic_cast<const geometric_representation_item*>(&shown))
    return classifyGeometric(*item);
  if (isA<mapped_item, light_replica, external_shape_with_transform, shape_representation,
          representation_relationship, shape_definition_representation>(shown))
    return kGroup;
  if (isA<connected_face_set>(shown)) return kShell;
  if (isA<light>(shown)) return kLight;
  return isA<external_shape>(shown) ? kExternalModel : kUnknown;
}

bool isSameForClass(const entity& shown) { return !isA<hierarchical_surface>(shown); }

}  // namespace krModelDefn
