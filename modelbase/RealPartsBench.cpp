// Takes real CAD parts through a model's life: stored as fits, stitched, tessellated, saved, read,
// unloaded and saved over their own file. Geometry and meshes must come back bit for bit, and a
// file that is cut must not pass for a model. An argument chooses files by name.
#include <cstdio>
#include <filesystem>

#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/scene/scene_node_kinds.h"
#include "nq/Ring.h"
#include "tessellation/TestMeasures.h"
#include "tools/RealParts.h"

using namespace krModelDefn;
using krString::IString;
using nqi::Ring;

namespace {

using Numbers = std::vector<double>;

// Flattens a curve to numbers that can be compared exactly; a missing curve leaves a single 0. The
// knots begin deg places before s.knots: with degree 3 and n = 1 there are 8 knots and 4 control
// points.
void addCurve(Numbers& all, const nq_curve* curve) {
  all.push_back(curve ? curve->dim : 0);
  if (!curve) return;
  for (const nq_spline* spline : Ring(curve->first)) {
    const krNQ::nqCompactSpline s(spline);
    all.insert(all.end(), s.knots - s.deg, s.knots + s.n + s.deg + 1);
    all.insert(all.end(), s.cvs, s.cvs + (s.n + s.deg) * s.cvSize);
  }
}

void addShell(Numbers& all, const nq_shell* shell) {
  all.push_back(shell->type);
  for (const nq_face* face : Ring(shell->face)) {
    const krNQ::nqCompactSurface s(face->srf);
    all.push_back(face->rev);
    all.insert(all.end(), s.knotsU - s.degU, s.knotsU + s.nU + s.degU + 1);
    all.insert(all.end(), s.knotsV - s.degV, s.knotsV + s.nV + s.degV + 1);
    all.insert(all.end(), s.cvs, s.cvs + s.getNumUCVs() * s.getNumVCVs() * (s.dim + s.rational));
    for (const nq_boundary* boundary : Ring(face->bnd))
      for (const nq_tedge* edge : Ring(boundary->te)) {
        // Only whether a twin is there gets recorded, because its address would differ between a
        // model and its copy from the file.
        all.insert(all.end(), {edge->tol, 1. * edge->rev, 1. * edge->sing, 1. * !edge->twin});
        addCurve(all, edge->crv);
        addCurve(all, edge->pcrv);
      }
  }
}

void addMesh(Numbers& all, const krGeom::CompactMesh& mesh) {
  for (int i = 0; i < mesh.getNumVertices(); ++i) {
    const auto [x, y, z] = mesh.getVertices()[i];
    all.insert(all.end(), {x, y, z});
    if (const auto* n = mesh.getNormals()) all.insert(all.end(), {n[i].x, n[i].y, n[i].z});
    if (const auto* uv = mesh.getUVs()) all.insert(all.end(), {uv[i].u, uv[i].v});
  }
  // Indices are stored as doubles, which hold a 32-bit integer exactly, so comparing them loses
  // nothing.
  const int *corners = mesh.getTrianglesRaw(), *strips = mesh.getTriStripPoints();
  all.insert(all.end(), corners, corners + 3 * mesh.getNumTriangles());
  all.insert(all.end(), strips, strips + mesh.getTriStrips().numIndices());
}

krTess::test::Meshes meshesOf(const model& m) {
  krTess::test::Meshes meshes;
  for (mesh_detail* const detail : m.lod.getAllDetails())
    for (int i = 0; i < detail->getNumMeshes(); ++i)
      meshes.push_back(detail->getMeshData()->getMesh(i)->getMesh());
  return meshes;
}

// All that the fits and meshes consist of; nothing for a model that can't be loaded.
Numbers contentOf(const kr::Reference<model>& m) {
  Numbers all;
  // Loads first, so that models that were unloaded or just read can be compared with one that is
  // complete in memory.
  if (!m || !m->unload.loadEverything()) return all;
  for (const auto& entry : m->splineFit.getRecords()) addShell(all, entry.record->getShell().get());
  for (const auto& mesh : meshesOf(*m)) addMesh(all, *mesh);
  return all;
}

// With `apart` each face is a body of its own, for stitching to join again.
kr::Reference<model> modelOf(const std::vector<real::Part>& parts, bool apart) {
  const kr::Reference<model> m = new model;
  FixedTree::giveTo(*m, [&](FixedTree& tree) {
    scene_node_switch* const bodies = tree->newNodeSwitch(tree.thing());  // keeps the parts apart
    for (const real::Part& part : parts) {
      scene_node_group* const group = tree->newNodeGroup(tree.thing());
      const auto add = [&](nq_shell* shell) {
        entity* const body = tree.thing();
        m->splineFit.createEntitySplineFit(body)->update(part.tol, shell, {}, true, true);
        group->addItem(tree->newShell(body));
      };
      // Copies of the shells and faces go into the model, since check() builds two models from the
      // same parts.
      if (!apart) add(nq_copy(part.shell.get()));
      for (const real::Face& face : part.faces)
        if (apart) add(nq_bld_sh(nullptr, nullptr, nullptr, 0, nq_copy(face.face)));
      bodies->addItem(group);
    }
    bodies->enableAll();
    return bodies;
  });
  return m;
}

// The deviation is a length, not a ratio; check() passes a thousandth of the largest part's size,
// so 0.2 for a size of 200.
bool createLevel(model& m, double deviation) {
  tessellation_settings* const level =
      m.tessellationSettings.createTessellationSettings(new label("fine"));
  level->setChordalDeviation(deviation);
  level->setNormalTolerance(15);
  return m.lod.createLevel(level);
}

// Halves the file on disk and expects readModel() to return null. The file is lost by this, so it
// must be the last step of a round; the next round begins by saving the original again.
bool cutFileIsRefused(const IString& path) {
  const std::filesystem::path file = path.asUTF8();
  std::filesystem::resize_file(file, std::filesystem::file_size(file) / 2);
  return !readModel(path);
}

// Runs one file through two passes. The first saves and reads the whole shells in every mix of
// encoding and strategy, and compares each result with the content of the original. The second
// starts from separate faces, stitches them, and compares the area with that of the first. One row
// is printed with the outcome.
bool check(const std::string& name) {
  const std::vector<real::Part> parts = real::load(name);
  double area = 0, size = 0;
  for (const real::Part& part : parts) area += part.area, size = std::max(size, part.size);
  const krOS::TestFolder folder;
  const IString path = folder.path(u"parts.tpf");
  std::string faults;
  // Notes the name of a failed step and goes on, so one run can show several faults.
  const auto expect = [&](bool holds, const char* step) {
    if (!holds) faults += std::string(" ") + step;
  };

  const kr::Reference<model> original = modelOf(parts, false);
  expect(save(*original, path), "saving");
  const kr::Reference<model> read = readModel(path);
  // Both models get the same level, one from the parts and one from the file, so their meshes must
  // agree to the last bit. `read` is tested first because the later terms use it.
  expect(read && createLevel(*original, 1e-3 * size) && createLevel(*read, 1e-3 * size), "level");
  const Numbers content = contentOf(original);
  expect(contentOf(read) == content, "level-after-reading");
  const krTess::test::Measures meshed = krTess::test::measure(meshesOf(*original));

  for (const bool asText : {false, true})
    for (const tpf_location strategy : {kInPlace, kPackage}) {
      // A named object, so it lives through all saves and reads of the round.
      const TestVariable encoding("TOVRA_TPF_ASCII", asText);
      expect(save(*original, path, strategy), "saving");
      const kr::Reference<model> copy = readModel(path);
      expect(contentOf(copy) == content, asText ? "text" : "binary");
      // The copy is saved over the very file it was read from, after unloading, so what it no
      // longer holds in memory has to survive the replacement. The model read next is saved the
      // same way without being loaded in full first.
      expect(copy && copy->unload.unloadEverything() && save(*copy, path, strategy), "unloading");
      const kr::Reference<model> unloaded = readModel(path);
      expect(unloaded && save(*unloaded, path, strategy), "saving-over-itself");
      expect(contentOf(unloaded) == content && contentOf(readModel(path)) == content, "unloaded");
      expect(cutFileIsRefused(path), "cut");
    }

  // Stitching works on copies, here of fits that lie in the file.
  const kr::Reference<model> faces = modelOf(parts, true);
  expect(faces->unload.unloadEverything() && save(*faces, path), "saving");
  const kr::Reference<model> stitched = readModel(path);
  if (!stitched) return false;
  stitched->unload.open();
  stitched->stitch.performAutoStitch();
  // The level is made after stitching, so its meshes belong to the joined shells.
  expect(createLevel(*stitched, 1e-3 * size) && save(*stitched, path), "stitched-level");
  expect(contentOf(stitched) == contentOf(readModel(path)), "stitched-file");
  const krTess::test::Measures joined = krTess::test::measure(meshesOf(*stitched));

  // The area after stitching may differ by less than 0.2 % from that of the whole shells: 1001
  // against 1000 passes, 1003 does not.
  expect(meshed.emptyMeshes == 0, "lost-faces");
  // Slivers below the tolerance close up in stitching, so there the area must tell.
  expect(std::abs(joined.area / meshed.area - 1) < 2e-3, "stitched-area");
  // Open edges and the deviations from the parts' own area are only printed; they don't decide the
  // result.
  std::printf("%-24s %5zu %9d %+8.2f%% %+8.2f%% %6d %8d  %s\n", name.c_str(), parts.size(),
              meshed.triangles, 100 * (meshed.area / area - 1), 100 * (joined.area / area - 1),
              meshed.openEdges, joined.openEdges,
              faults.empty() ? "ok" : ("FAILED:" + faults).c_str());
  // Shows the row at once, even if a later file takes long or ends the program.
  std::fflush(stdout);
  return faults.empty();
}

}  // namespace

int main(int argc, char** argv) {
  std::printf("%-24s %5s %9s %9s %9s %6s %8s\n", "", "parts", "triangles", "area", "stitched",
              "open", "stitched");
  // `&=` calls check() even after a failure, so all chosen files are run, and the exit code is 0
  // only if none failed. The argument may be any piece of a name.
  bool sound = true;
  for (const std::string& path : real::paths())
    if (argc < 2 || real::nameOf(path).find(argv[1]) != std::string::npos)
      sound &= check(real::nameOf(path));
  return sound ? 0 : 1;
}
