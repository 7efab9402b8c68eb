#pragma once

#include <numbers>

#include "geometry/mesh/connectivity/MeshCharacteristics.h"

// The words of this folder:
//
// - place: a point at which vertices lie, one or several.
// - seam: an edge over which the surface goes on, though its vertices end there, as where a picture
//   does.
// - fan: the triangles that hang together around a vertex.
// - piece: what hangs together over edges; a surface with two sides (MeshPieces).
// - twist: where a piece is cut open, since it would have one side only (MeshTwists).
// - body: a closed piece that encloses a volume.
// - sheet: any other piece.
// - leaf: two sheets back to back, to be seen from both sides.
// - wall: what has something solid on both sides, and so needs two (MeshWalls).
// - scrap: a leaf that shows nothing: narrow, on a side of something, or a fold between corners.
// - tool: a body that is inside out, and takes away from others; in files, a cavity of one of them.
// - cell: the places that lie in the same bodies, where these cross (BodyCells).
namespace krGeom {

// Makes a mesh, which it refers to, a sound surface, one kind of fault after the other: triangles
// that are double or without area, edges of more than two triangles, mixed winding, and if wanted
// triangles that cross and sharp folds. Copies share the characteristics.
//
// Holes are no fault, but where crossing is checked, repairAll() closes slits as narrow as rounding
// makes them. Unless that closes the whole mesh, bodies that sheets hang on or reach into keep
// theirs. Bodies that cross become one, so a car whose windows close it may lose its seats, and a
// sheet stays whole where something goes through it (meshUniteFoundBodies). Where each triangle has
// corners of its own, as in many files, only those of closed bodies are joined, and only to unite
// or turn them: call meshCompact before, or doubles and what is wound wrongly beside a hole aren't
// found. To unite or cut what you model yourself, call meshUniteBodies: here order means nothing,
// and what is inside out is a cavity or was wound wrongly. A closed body that stands by itself is
// turned, too, if another one faces outwards. What crosses by less than 4.2e-6 of the largest
// coordinate of all that touches it counts as touching, and so do bodies that share an edge: they
// stay. A body inside another that it doesn't touch stays, and so counts twice in a volume.
// Where triangles fold, a vertex goes into a neighbour: the shape changes there by about the size
// of the triangles around it. Folds that this can't take off stay, and the result tells so. So
// smooth a scan before whose noise is larger than its triangles.
class MeshRepair {
 public:
  explicit MeshRepair(CompactMesh& mesh)
      : m_mesh(&mesh), m_characteristics(new MeshCharacteristics(mesh)) {}

  // What the faces at an edge must enclose. At first only faces that lie on each other fail; 60 to
  // 75 degrees take the spikes off a scan. Edges that shall stay must enclose more.
  void setMinGoodAngle(double angleDegrees) {
    m_minGoodAngle = angleDegrees;
    m_keepsFolds = false;
  }
  void checkGoodAngles(bool check);  // both are off at first
  void checkSelfIntersection(bool check);

  kr::Reference<MeshCharacteristics> getCharacteristics() const { return m_characteristics; }
  void setCharacteristics(kr::Reference<MeshCharacteristics> characteristics) {
    m_characteristics = characteristics;
  }

  bool needsRepair() const { return findFault() != 0; }
  bool canRepair() const { return canRepair(findNextFault()); }
  bool repairOnce();  // whether the mesh changed
  // Also tells whether no fault is left, nor a hole that was made on the way, and nothing is gone
  // but what lay inside bodies. Where crossing is checked, cavities come after their walls then, as
  // meshUniteBodies needs them: so triangles may have new numbers though there was no fault.
  bool repairAll(bool* isRepaired = nullptr);

  // A piece that has one side only cannot be wound consistently. It is deleted unless it is all. Of
  // what came out so when bodies were united only scraps are.
  bool hasMobiusStrip() const;
  void selectMobiusStrip();  // in the mesh, and nothing else
  bool isMobiusStripRemovable() const;

 private:
  int findFault() const;      // the first test of MeshCharacteristics that fails, 0 for none
  int findNextFault() const;  // that can still be tried
  bool canRepair(int fault) const;
  bool hasTouchingBodies() const;
  bool touchAfterUniting();
  bool closeSlits();
  bool repair(int fault);
  bool separateBodies();
  void repairTriangles();
  void repairOrientation();
  bool joinCorners();
  void unite();
  void deleteTriangles(const BitVector& triangles);
  kr::Reference<MeshAdjTris> adjacency() const;

  CompactMesh* m_mesh;
  kr::Reference<MeshCharacteristics> m_characteristics;
  bool m_checksGoodAngles = false;
  double m_minGoodAngle = std::numbers::pi / 2;
  bool m_checksSelfIntersection = false;
  int m_numSeparations = 0;
  bool m_triedOrientation = false;
  bool m_triedJoining = false;
  bool m_triedUniting = false;
  bool m_keepsFolds = false;    // that can't be taken off
  bool m_wasClosed = false;     // before
  bool m_hasLostParts = false;  // or left some that cross
  BitVector m_mobiusTriangles;  // which could not be wound consistently
};

}  // namespace krGeom
