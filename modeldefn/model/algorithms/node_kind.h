#pragma once

namespace krModelDefn {

class entity;

// What an entity of a definition becomes in the scene graph.
enum class node_kind {
  kUnknown,
  kNone,
  kGroup,
  kPoint,
  kCurve,
  kMesh,
  kSurface,
  kFaceSurface,
  kShell,
  kBrep,
  kLight,
  kExternalModel
};

node_kind classify(const entity& shown);
// Whether all entities of that class become the same.
bool isSameForClass(const entity& shown);

}  // namespace krModelDefn
