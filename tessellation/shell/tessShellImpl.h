/*
 * Holds the properties, the shell and the resulting meshes for a derived class, which supplies
 * compute and recompute and fills in the meshes through getMesh and replaceMesh.
 */
#pragma once

#include <map>
#include <memory>

#include "kr/unordered_map.h"
#include "krGeom/CompactMesh.h"
#include "nq/nq_records.h"
#include "tessellation/ResultRecords.h"
#include "tessellation/TessellationProperties.h"

namespace krTess {

// What lies behind a TesselateShell, see there. This class keeps the results.
class tessShellImpl {
 public:
  using Mesh = kr::Reference<krGeom::CompactMesh>;

  // The properties are copied, so tolerances filled in later do not reach the caller's. The shell
  // is only borrowed and has to outlive this object.
  tessShellImpl(const TessellationProperties& properties, const nq_shell* shell)
      : m_properties(properties), m_shell(shell) {}
  virtual ~tessShellImpl() = default;

  virtual bool compute() = 0;
  virtual bool recompute(nq_face* face, const TessellationProperties& properties,
                         kr::vector<int>& changed) = 0;

  TessellationProperties& getTessProperties() { return m_properties; }
  const TessellationProperties& getTessProperties() const { return m_properties; }
  const nq_shell* getShell() const { return m_shell; }

  // Counts the entries made so far, not the faces of the shell, so it is 0 until compute has run.
  int getNumFaces() const { return m_faceMeshes.size(); }
  Mesh getMesh(int face, bool create);
  Mesh getMesh(const nq_tedge* edge, bool create);
  Mesh replaceMesh(int face);  // by an empty one
  const FaceData* getFaceData(int face);

 protected:
  void clearResults();

 private:
  TessellationProperties m_properties;
  const nq_shell* m_shell;
  kr::vector<Mesh> m_faceMeshes;
  kr::unordered_map<const nq_tedge*, Mesh> m_edgeMeshes;
  std::map<int, std::unique_ptr<FaceData>> m_faceData;
};

}  // namespace krTess
