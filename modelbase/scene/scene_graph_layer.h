#pragma once

#include <array>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krOS/Uuid.h"
#include "modelbase/entity/shared_string.h"

// Layers and categories are values in the tables of a scene_graph.
namespace krModelDefn {

class scene_graph;

// Lets the nodes that name it be hidden, coloured or mirrored together.
class scene_graph_layer {
 public:
  // A negative number leaves the layer's number as it is.
  void initialize(const kr::Reference<label>& name, const kr::Reference<text>& description,
                  bool visible, int number);

  const label* getName() const { return m_name.get(); }
  const text* getDescription() const { return m_description.get(); }
  bool getIsVisible() const { return m_visible; }

  bool hasNumber() const { return m_hasNumber; }
  int getNumber() const { return m_number; }
  void setNumber(int number);  // a negative one is ignored

  // The plane of symmetry lies in the space of the part that encloses the layer's nodes. Only what
  // hangs below a transform on the layer is mirrored.
  bool isSymmetric() const { return m_symmetric; }
  void setSymmetric(bool symmetric) { m_symmetric = symmetric; }
  const krLinear::Point& getSymmetricPoint() const { return m_symmetricPoint; }
  const krLinear::Normal& getSymmetricDirection() const { return m_symmetricDirection; }
  void setSymmetricInfo(const krLinear::Point& point, const krLinear::Normal& direction);

  bool hasColour() const { return m_hasColour; }
  void getColour(float* rgba) const;
  void setColour(const float* rgba);

  bool validUUID() const { return m_uuid.valid(); }
  const krOS::Uuid& getUUID() const { return m_uuid; }
  void setUUID(const krOS::Uuid& uuid) { m_uuid = uuid; }

  void dump(dump_file& file, int level, const char* role = nullptr) const;
  void writeTPF(tpf_write_interface& out, const scene_graph* graph, int index) const;
  static void readTPF(tpf_read_interface& in);

 private:
  void writeSymmetry(tpf_write_interface& out) const;
  void readSymmetry(tpf_read_interface& in);
  void readAttributes(tpf_read_interface& in);

  kr::Reference<label> m_name;
  kr::Reference<text> m_description;
  bool m_visible = true;
  bool m_hasNumber = false;
  bool m_symmetric = false;
  bool m_hasColour = false;
  int m_number = 0;
  krLinear::Point m_symmetricPoint{0, 0, 0};
  krLinear::Normal m_symmetricDirection{0, 1, 0};
  std::array<float, 4> m_colour{1, 1, 1, 1};
  krOS::Uuid m_uuid;
};

// A named set of layers.
class scene_graph_category {
 public:
  void initialize(const kr::Reference<label>& name, const kr::Reference<text>& description,
                  const kr::vector<int>& layers);

  const label* getName() const { return m_name.get(); }
  const text* getDescription() const { return m_description.get(); }
  int getNumLayers() const { return m_layers.size(); }
  int getLayer(int i) const { return m_layers[i]; }  // an index into the graph's layers

  void dump(dump_file& file, int level, const char* role = nullptr) const;
  void writeTPF(tpf_write_interface& out, const scene_graph* graph, int index) const;
  static void readTPF(tpf_read_interface& in);

 private:
  kr::Reference<label> m_name;
  kr::Reference<text> m_description;
  kr::vector<int> m_layers;
};

}  // namespace krModelDefn
