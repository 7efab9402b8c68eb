#pragma once

#include <memory>

#include "kr/vector.h"
#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSurface.h"
#include "support/paging/PagedData.h"
#include "support/paging/Signal.h"

namespace krSupport {

// One NURBS surface, given as such or as a face of a shell. It owns the surface outright, so no
// kr::Reference may hold that. One thread at a time, even for reading.
class SurfaceDatum : public kr::Thing {
 public:
  SurfaceDatum() = default;
  explicit SurfaceDatum(krNQ::nqCompactSurface* surface) : m_surface(surface) {}
  SurfaceDatum(nq_face* face, krNQ::NQSharedHandle<nq_shell> shell)
      : m_shell(std::move(shell)), m_face(face) {}

  krNQ::nqCompactSurface* surface() const;  // made from the face on first use; may be null
  void setSurface(krNQ::nqCompactSurface* surface);

  nq_face* face() const { return m_face; }
  krNQ::NQSharedHandle<nq_shell> shell() const { return m_shell; }

  bool isSurfaceTrimmed() const { return m_trimmed; }
  void setIsSurfaceTrimmed(bool trimmed) { m_trimmed = trimmed; }
  bool areNormalsFlipped() const { return m_normalsFlipped; }
  void setAreNormalsFlipped(bool flipped) { m_normalsFlipped = flipped; }

 protected:
  ~SurfaceDatum() override = default;

 private:
  bool m_trimmed = false;
  bool m_normalsFlipped = false;
  krNQ::NQSharedHandle<nq_shell> m_shell;  // keeps the face alive
  nq_face* m_face = nullptr;
  mutable std::unique_ptr<krNQ::nqCompactSurface> m_surface;
};

// The surfaces behind the meshes of a level-of-detail group. Set to kUnloaded, they are loaded and
// unloaded by the GeometryDataManager. For threads see PagedData.
class SurfaceData : public kr::Thing,
                    public kr::vector<kr::Reference<SurfaceDatum>>,
                    public PagedData,
                    public DeletionSignaller<SurfaceData> {
 public:
  enum LoadState { kNotPaged, kUnloaded, kLoadRequested, kLoaded };

  SurfaceData() = default;

  const krString::IString& getOwnedObjectType() const override;

  LoadState getLoadState() const { return m_loadState; }
  void setLoadState(LoadState state);

 protected:
  ~SurfaceData() override = default;

 private:
  friend class GeometryDataManager;

  bool unloadUnlessGuarded();

  std::atomic<LoadState> m_loadState = kNotPaged;
};

}  // namespace krSupport
