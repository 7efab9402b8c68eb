#pragma once

#include "kr/map.h"
#include "krGeom/Entity.h"
#include "krGeom/records.h"
#include "krLinear/Range.h"

namespace krGeom {

// One named float channel, element after element. Pointers into it are null when it is empty.
class MeshAttributes {
 public:
  const krString::CString& getName() const { return m_name; }
  int getNumComponents() const { return m_numComponents; }
  int getNumElements() const { return m_numElements; }

  float* asFloat() { return m_data.data(); }
  const float* asFloat() const { return m_data.data(); }
  // Null unless an element has two floats.
  float (*asFloat2())[2] { return as<float[2]>(); }
  const float (*asFloat2() const)[2] { return as<float[2]>(); }
  MeshUV* asMeshUV() { return as<MeshUV>(); }
  const MeshUV* asMeshUV() const { return as<MeshUV>(); }

  bool isStoreable() const { return m_storeable; }  // whether packets carry the channel
  void setStoreable(bool storeable) { m_storeable = storeable; }
  void invalidateRange() {}  // to be called after writing; ranges are not kept at present

 private:
  friend class PointMesh;

  MeshAttributes(const krString::CString& name, int components, int elements);
  void resize(int elements);

  template <class Record>
  Record* as() {
    return sizeof(Record) == m_numComponents * sizeof(float)
               ? reinterpret_cast<Record*>(m_data.data())
               : nullptr;
  }
  template <class Record>
  const Record* as() const {
    return const_cast<MeshAttributes*>(this)->as<Record>();
  }

  krString::CString m_name;
  int m_numComponents;
  int m_numElements = 0;
  bool m_storeable = true;
  Array<float> m_data;
};

// Vertices with any number of float channels, each with one element per vertex.
//
// Pointers into the arrays stay valid until the array is resized, replaced or deleted. Callers
// write through them, so nothing is kept that depends on what the arrays hold. Only `modified`
// tells listeners anything; an editor calls it once, at its end.
class PointMesh : public Entity {
 public:
  static const krString::CString VerticesName, NormalsName, UVsName, STsName, ColoursName;

  PointMesh() : PointMesh(0, nullptr, nullptr, nullptr, nullptr) {}
  // Copies the arrays. Null ones are absent, null vertices all zero.
  PointMesh(int n, const MeshVertex* vertices, const MeshNormal* normals, const MeshUV* uvs,
            const MeshColour* colours);
  PointMesh(const PointMesh& other);
  PointMesh& operator=(const PointMesh& other);
  ~PointMesh() override;
  void swap(PointMesh& other) noexcept;

  int getNumVertices() const { return m_vertices.m_numElements; }
  // Keeps the first vertices in every channel; a vertex selection that is not empty follows.
  void resizeVertexArray(int n);
  void copyVertices(int n, const MeshVertex* vertices);  // these may lie in the mesh itself

  MeshVertex* getVertices() { return m_vertices.as<MeshVertex>(); }
  const MeshVertex* getVertices() const { return m_vertices.as<MeshVertex>(); }
  float* getVerticesRaw() { return m_vertices.asFloat(); }
  const float* getVerticesRaw() const { return m_vertices.asFloat(); }

  // Null when the channel is absent or empty.
  MeshNormal* getNormals() { return records<MeshNormal>(m_normals); }
  const MeshNormal* getNormals() const { return records<MeshNormal>(m_normals); }
  MeshUV* getUVs() { return records<MeshUV>(m_uvs); }
  const MeshUV* getUVs() const { return records<MeshUV>(m_uvs); }
  MeshUV* getSTs() { return records<MeshUV>(m_sts); }
  const MeshUV* getSTs() const { return records<MeshUV>(m_sts); }
  MeshColour* getColours() { return records<MeshColour>(m_colours); }
  const MeshColour* getColours() const { return records<MeshColour>(m_colours); }
  float* getNormalsRaw() { return floats(m_normals); }
  const float* getNormalsRaw() const { return floats(m_normals); }
  float* getUVsRaw() { return floats(m_uvs); }
  const float* getUVsRaw() const { return floats(m_uvs); }
  float* getSTsRaw() { return floats(m_sts); }
  const float* getSTsRaw() const { return floats(m_sts); }
  float* getColoursRaw() { return floats(m_colours); }
  const float* getColoursRaw() const { return floats(m_colours); }

  // Make the channel, filled with zeros, or leave the one that is there as it is.
  void allocNormalArray();  // also clears the computed mark
  void allocUVArray() { allocAttributes(UVsName, 2); }
  void allocSTArray() { allocAttributes(STsName, 2); }
  void allocColourArray() { allocAttributes(ColoursName, 4); }
  void deleteNormals() { deleteAttributes(NormalsName); }
  void deleteUVs() { deleteAttributes(UVsName); }
  void deleteSTs() { deleteAttributes(STsName); }
  void deleteColours() { deleteAttributes(ColoursName); }

  // Whether the normals were derived from the triangles and not given.
  bool getNormalsComputed() const { return m_normalsComputed; }
  void setNormalsComputed(bool computed) { m_normalsComputed = computed; }

  // The channel of that name. It is made, filled with zeros, when it is absent or has another
  // number of components (1 to 4); the vertex channel is never replaced: null for other than 3.
  MeshAttributes* allocAttributes(const krString::CString& name, int components);
  MeshAttributes* getAttributes(const krString::CString& name);  // null when absent
  const MeshAttributes* getAttributes(const krString::CString& name) const {
    return const_cast<PointMesh*>(this)->getAttributes(name);
  }
  // 0 is the vertex channel, the others follow in the order they were made; null at the end.
  MeshAttributes* getAttributes(int i);
  const MeshAttributes* getAttributes(int i) const {
    return const_cast<PointMesh*>(this)->getAttributes(i);
  }
  void getAttributeNames(kr::set<krString::CString>& out) const;  // adds all, vertices included
  void deleteAttributes(const krString::CString& name);           // not the vertex channel

  // Computed at each call; unbounded without UVs or vertices.
  krLinear::Range2d getUVRange() const;
  void getBoundingBox(krLinear::Range3d& out) const;

  // The caller sizes it; an empty one means that nothing was selected.
  BitVector& getSelectedVertices() { return m_selectedVertices; }
  const BitVector& getSelectedVertices() const { return m_selectedVertices; }

  virtual void modified(MeshModification& modification) { sendModified(modification); }

 private:
  template <class Record>
  static Record* records(MeshAttributes* channel) {
    return channel ? channel->as<Record>() : nullptr;
  }
  static float* floats(MeshAttributes* channel) { return channel ? channel->asFloat() : nullptr; }
  MeshAttributes** standardChannel(const krString::CString& name);
  void addChannel(MeshAttributes* channel);

  MeshAttributes m_vertices;
  // The standard channels are also in the list of all others but the vertices, which owns them.
  MeshAttributes* m_normals = nullptr;
  MeshAttributes* m_uvs = nullptr;
  MeshAttributes* m_sts = nullptr;
  MeshAttributes* m_colours = nullptr;
  kr::vector<MeshAttributes*> m_channels;
  BitVector m_selectedVertices;
  bool m_normalsComputed = false;
};

// Columns times rows vertices, row after row.
class GridMesh : public PointMesh {
 public:
  GridMesh(int columns, int rows, const MeshVertex* vertices = nullptr,
           const MeshNormal* normals = nullptr, const MeshUV* uvs = nullptr,
           const MeshColour* colours = nullptr);

  int getWidth() const { return m_width; }
  int getHeight() const { return m_height; }

 private:
  static int numPoints(int columns, int rows);

  int m_width;
  int m_height;
};

}  // namespace krGeom
