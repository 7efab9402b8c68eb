/*
 * Tessellates stitched shells and hands each face's mesh back to the entity that the face came
 * from. prepare queues a job for a shell with members that still lack the wanted level, compute
 * meshes the whole shell in model space and moves the meshes into their members' own spaces, and
 * store gathers them by member and saves them as details. Faces, meshes and entity indices share
 * one numbering throughout, and the totals are read only once the jobs are finished.
 */
#include "modelbase/stitch/stitched_level.h"

#include <unordered_set>

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/create_level.h"
#include "modelbase/lod/mesh_jobs.h"
#include "modelbase/model/model.h"
#include "tessellation/TesselateShell.h"

namespace krModelDefn {

namespace {

krOS::AppOutput& output() { return krOS::AppOutput::getInstance(); }

stitch_entity& memberOf(stitch_partition& partition, const stitch_shell& shell, int face) {
  return *partition.getEntity(shell.getEntityIndex(face));
}

void bringBack(krGeom::CompactMesh& mesh, const stitch_entity& member) {
  if (mesh.getNumVertices() == 0) return;
  // Undoing a mirrored placement turns the triangles over, so their winding is reversed to match.
  // The flip for a false orientation is left in.
  krGeom::meshTransform(mesh, krLinear::AffineMatrixFlt(member.getPlacement().inverse()));
  if (member.isMirrored()) krGeom::meshReverseWinding(mesh, true);
}

// One stitched shell on its way to meshes. Its geometry stays in memory meanwhile.
struct shell_tessellation {
  shell_tessellation(stitch_partition& owner, stitch_shell& stitched)
      : partition(owner), shell(&stitched), geometry(stitched) {}

  void compute() {
    // Without geometry no properties were prepared either, so this must come before they are used.
    // done stays false and store reports it.
    if (!shell->getShell()) return;
    krOS::StopWatch watch;
    watch.start();
    krTess::TesselateShell tessellator(shell->getShell(), *properties);
    // A different number of faces fails the job, since meshes are matched to members by face index
    // alone.
    done = tessellator.compute() && tessellator.getNumFaces() == shell->getNumFaces();
    for (int face = 0; done && face < shell->getNumFaces(); ++face) {
      meshes.append(tessellator.getMesh(face, true));
      bringBack(*meshes.back(), memberOf(partition, *shell, face));
    }
    seconds = watch.stop();
  }

  stitch_partition& partition;
  const kr::Reference<stitch_shell> shell;
  // Declared after the reference, so it is destroyed first, while the shell is still held.
  const temporary_load geometry;
  kr::Reference<krTess::TessellationProperties> properties;

  bool done = false;
  kr::vector<kr::Reference<krGeom::CompactMesh>> meshes;  // one for each face
  double seconds = 0;
};

class create_stitched_level {
 public:
  create_stitched_level(model& owner, tessellation_settings& settings)
      : m_model(owner), m_settings(settings) {}

  int meshCount = 0, triangleCount = 0;
  bool success = true;

  void tessellate(const kr::vector<stitch_partition*>& partitions) {
    for (stitch_partition* const partition : partitions)
      for (int i = 0; i < partition->getNumShells(); ++i)
        prepare(*partition, *partition->getStitchShell(i));
    m_jobs.finish();
  }

 private:
  void prepare(stitch_partition& partition, stitch_shell& shell) {
    if (!partition.shouldTessellate(&shell, &m_settings)) return;
    // What is shown several times gets its meshes from the first shell that it is in.
    bool isNew = false;
    // The loop has no early exit, since each member without the level must be noted in m_begun. A
    // shell is skipped if earlier ones have begun all such members.
    for (int face = 0; face < shell.getNumFaces(); ++face) {
      const persistent_entity* const member = memberOf(partition, shell, face).getEntity();
      if (!hasDetail(*member, &m_settings)) isNew |= m_begun.insert(member).second;
    }
    if (!isNew) return;
    // Building the job loads the geometry, which the box below needs.
    auto job = std::make_unique<shell_tessellation>(partition, shell);
    if (shell.getShell())
      job->properties = prepareProperties(m_model, m_settings, boxOfShell(shell.getShell()), 1);
    m_jobs.add(std::move(job));
  }

  void store(const shell_tessellation& job) {
    success &= job.done;
    if (!job.done) return output().error("LOD: Shell tessellation failed on AutoStitch shell\n");
    int numVertices = 0;
    // A member's faces stand together, so a run of equal indices makes one detail: 0, 0, 2 gives
    // member 0 two meshes and member 2 one. The inner loop moves face on, by at least one step
    // each time.
    for (int face = 0; face < job.meshes.size();) {
      const int index = job.shell->getEntityIndex(face);
      const kr::Reference<mesh_data> data = new mesh_data;
      for (; face < job.meshes.size() && job.shell->getEntityIndex(face) == index; ++face)
        data->appendMesh(new tovra_mesh(job.meshes[face].get()));
      const auto detail =
          storeDetail(m_model, *job.partition.getEntity(index)->getEntity(), data, &m_settings);
      meshCount += detail->getNumMeshes();
      triangleCount += detail->getNumTriangles();
      numVertices += detail->getNumVertices();
    }
    output()(1, "LOD: AutoStitch tessellation with %d vertices took %s\n", numVertices,
             output().elapsed(job.seconds));
  }

  model& m_model;
  tessellation_settings& m_settings;
  std::unordered_set<const persistent_entity*> m_begun;
  mesh_jobs<shell_tessellation> m_jobs{[this](const auto& job) { store(job); }};
};

}  // namespace

// Returns false if one shell failed, though the others are still stored. The counts are replaced,
// not added to.
bool createStitchedLevel(const kr::vector<stitch_partition*>& partitions, model& owner,
                         tessellation_settings& settings, int& meshCount, int& triangleCount) {
  create_stitched_level level(owner, settings);
  level.tessellate(partitions);
  meshCount = level.meshCount, triangleCount = level.triangleCount;
  return level.success;
}

}  // namespace krModelDefn
