#pragma once

#include "modelbase/entity/transformation_matrix.h"

// The stacks of a scene_graph_traversal. Making a step pushes it and its end pops it; a copy holds
// the same values but stands in no stack. Hooks only read them.
namespace krModelDefn {

class scene_graph_layer;
class scene_graph_traversal;
class scene_node;
class scene_node_part;
class scene_node_transform;

// A node on the way from the root. The outermost node with a layer decides for all below it.
class scene_graph_traversal_path {
 public:
  scene_graph_traversal_path(scene_graph_traversal& traversal, scene_node* node);
  scene_graph_traversal_path(const scene_graph_traversal_path&) = default;
  scene_graph_traversal_path& operator=(const scene_graph_traversal_path&) = default;
  ~scene_graph_traversal_path();

  const scene_graph_traversal_path* getPrev() const { return m_prev; }
  scene_node* getNode() const { return m_node; }
  const scene_graph_layer* getLayer() const { return m_layer; }  // null for none
  int getLayerIndex() const { return m_layerIndex; }             // -1 for none
  bool isNodeLayerStart() const { return m_startsLayer; }
  bool shouldVisitNode() const { return m_visit; }
  bool isNodeLayerSymmetric() const { return m_symmetric; }

 private:
  void enterLayer(int index);

  scene_graph_traversal* m_traversal;
  scene_graph_traversal_path* m_prev;
  scene_node* m_node;
  const scene_graph_layer* m_layer = nullptr;
  int m_layerIndex = -1;
  bool m_startsLayer = false;
  bool m_visit = true;
  bool m_symmetric = false;
};

// Lasts for both passes over a subtree on a symmetric layer, and holds its mirror.
class scene_graph_traversal_layer_symmetry {
 public:
  explicit scene_graph_traversal_layer_symmetry(scene_graph_traversal& traversal);
  scene_graph_traversal_layer_symmetry(const scene_graph_traversal_layer_symmetry&) = default;
  scene_graph_traversal_layer_symmetry& operator=(const scene_graph_traversal_layer_symmetry&) =
      default;
  ~scene_graph_traversal_layer_symmetry();

  void applySymmetry();  // the mirrored pass begins

 private:
  friend class scene_graph_traversal_transform;

  transformation_matrix m_mirror;
  scene_graph_traversal* m_traversal;
};

// A transform node on the way from the root, or the change of unit of a part. Its matrices are only
// filled in while the traversal accumulates transforms.
class scene_graph_traversal_transform {
 public:
  // The node is null for a part's step.
  scene_graph_traversal_transform(scene_graph_traversal& traversal,
                                  const scene_node_transform* node);
  scene_graph_traversal_transform(const scene_graph_traversal_transform&) = default;
  scene_graph_traversal_transform& operator=(const scene_graph_traversal_transform&) = default;
  ~scene_graph_traversal_transform();

  const scene_graph_traversal_transform* getPrev() const { return m_prev; }
  const scene_node_transform* getNode() const { return m_node; }
  const transformation_matrix& getTransform() const { return m_accumulated; }
  const transformation_matrix* getLocal() const { return m_local; }
  const transformation_matrix* getSymmetric() const { return m_symmetric; }  // the mirror in force
  const scene_graph_traversal_transform* findSymmetricTransform() const;

  // Mirrors this step in the plane of the layer at hand, within the enclosing part.
  void applySymmetry(scene_graph_traversal_layer_symmetry& symmetry);

  // What follows the local matrix: getTransform() is local * above * symmetric * part. The last two
  // are null, and left out, unless this is a mirror image (and lies in a part).
  void getAccumulated(krLinear::AffineMatrix& above, const transformation_matrix*& symmetric,
                      const transformation_matrix*& part) const;

 private:
  friend class scene_graph_traversal_part;

  void accumulate(const transformation_matrix& local);

  scene_graph_traversal* m_traversal;
  const scene_node_transform* m_node;
  scene_graph_traversal_transform* m_prev;
  const transformation_matrix* m_local = nullptr;
  const transformation_matrix* m_symmetric;
  transformation_matrix m_accumulated;
};

// A part on the way from the root.
class scene_graph_traversal_part {
 public:
  scene_graph_traversal_part(scene_graph_traversal& traversal, const scene_node_part* part);
  scene_graph_traversal_part(const scene_graph_traversal_part&) = default;
  scene_graph_traversal_part& operator=(const scene_graph_traversal_part&) = default;
  ~scene_graph_traversal_part();

  const scene_graph_traversal_part* getPrev() const { return m_prev; }
  const scene_node_part* getPart() const { return m_part; }
  // From the part's own space to the root's; null unless transforms are accumulated.
  const scene_graph_traversal_transform* getParentTransform() const { return m_parentTransform; }

 private:
  scene_graph_traversal* m_traversal;
  scene_graph_traversal_part* m_prev;
  const scene_node_part* m_part;
  double m_unitMagnitude;  // the part's, or the enclosing one when it has none
  transformation_matrix m_unitTransform;
  scene_graph_traversal_transform m_transform;
  const scene_graph_traversal_transform* m_parentTransform = nullptr;
};

}  // namespace krModelDefn
