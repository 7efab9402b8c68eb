#pragma once

#include <memory>

#include "kr/unordered_map.h"
#include "krGeom/CompactMesh.h"
#include "support/objects/BoundingBox.h"
#include "support/objects/OptionalText.h"
#include "support/paging/PagedData.h"
#include "support/paging/Signal.h"

namespace krSupport {

// One primitive over consecutive vertices.
struct StripInfo {
  enum StripType {
    kLineStrip,
    kClosedLineStrip,
    kNoPrimitive,
    kTriangleStrip,
    kTriangleFan,
    kPolygon
  };

  StripInfo() = default;
  StripInfo(StripType type, int start, int count) : type(type), start(start), count(count) {}

  StripType type = kNoPrimitive;
  int start = 0;
  int count = 0;
};

// The meshes of one geometry of the scene, which the GeometryDataManager loads and unloads. Whoever
// builds them by hand ends with setLoadState(kLoaded); such meshes are never unloaded, nor are
// loaded ones that were edited through this class.
//
// Any thread may ask for state, counts and box, and add guards. For the meshes see PagedData.
class GeometryData : public kr::Thing, public PagedData, public DeletionSignaller<GeometryData> {
 public:
  using Meshes = kr::vector<kr::Reference<krGeom::CompactMesh>>;

  enum LoadState { kUnloaded, kLoadRequested, kLoaded };

  GeometryData() = default;
  // Shares the other's meshes. Owners, guards and listeners stay with their object.
  GeometryData& operator=(const GeometryData& other);

  const krString::IString& getOwnedObjectType() const override;

  LoadState getLoadState() const { return m_loadState; }
  void setLoadState(LoadState state);  // kLoaded counts and measures the meshes
  bool isLoadedForGood() const;        // it can't be unloaded

  // As of the last time the data became loaded. The counts are 0 while a load is under way.
  int getMeshCount() const { return currentTotals().meshes; }
  int getPolygonCount() const { return currentTotals().polygons; }  // triangles included
  int getVertexCount() const { return currentTotals().vertices; }
  void getBoundingBox(BoundingBox& box) const;

  // Names the content from one session to the next, for the draw cache.
  void setPersistId(const krString::IString& id) { m_persistId = id; }
  const krString::IString& getPersistId() const { return m_persistId.get(); }
  // Names the content while the process runs: edited meshes get another, and unlike an address none
  // comes round again.
  std::uint64_t getSerial() const { return m_serial; }

  Meshes& compactMeshes() { return m_meshes; }
  const Meshes& compactMeshes() const { return m_meshes; }
  kr::Reference<krGeom::CompactMesh> getCompactMesh(int index) const { return m_meshes[index]; }
  // Both return the mesh's index, or -1 when it was there already, or wasn't there.
  int addCompactMesh(kr::Reference<krGeom::CompactMesh> mesh);
  int removeCompactMesh(kr::Reference<krGeom::CompactMesh> mesh);

  void createMesh(const double* xyz, int numVertices);
  void updateMesh(const double* xyz, int numVertices);  // the first vertices of the last mesh
  // These add to the last mesh, or to a new one if there is none.
  void addVertex(const double* xyz);
  void addStripInfo(StripInfo::StripType type, int start, int count);
  void createTriStrips();

  // Keeps a vertex channel of all meshes in a file, to be put back after the next load.
  bool saveAttribute(const krString::CString& name, const krString::IString& path);
  // The same for a file that was written from copies of the meshes.
  void setAttributeFile(const krString::CString& name, const krString::IString& path);
  bool reloadAttribute(const krString::CString& name);  // false if it was never saved
  bool reloadSavedAttributes();                         // tries all; true if none failed

 private:
  friend class GeometryDataManager;

  struct Totals {
    BoundingBox box;
    int meshes = 0, vertices = 0, polygons = 0;
  };

  using AttributeFiles = kr::unordered_map<krString::CString, krString::IString>;

  ~GeometryData() override = default;

  Totals measure() const;
  Totals currentTotals() const;
  krGeom::CompactMesh& lastMeshForEditing();
  bool unloadUnlessGuarded();

  Meshes m_meshes;
  std::unique_ptr<AttributeFiles> m_attributeFiles;  // null without any
  Totals m_totals;                                   // under m_stateMutex
  std::atomic<LoadState> m_loadState = kUnloaded;
  OptionalText m_persistId;
  static std::atomic<std::uint64_t> sLastSerial;
  std::atomic<std::uint64_t> m_serial = ++sLastSerial;
};

}  // namespace krSupport
