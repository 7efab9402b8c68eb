#pragma once

namespace krModelDefn {

class entity;

// What an entity of a definition becomes in the scene graph.
struct node_kind {
  enum type {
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

  type node = kUnknown;
  bool placed = false;  // it has a transform of its own, or is an instance
};

node_kind classify(const entity& shown);

}  // namespace krModelDefn
