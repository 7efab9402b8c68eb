// scene_graph::dump: how many nodes of each kind a walk meets, the tables, and then the tree.

#include <array>

#include "modelbase/entity/dump_file.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"

namespace krModelDefn {
namespace {

// Tallies nodes by exact type as the walk meets them. scene_graph::dump makes a fresh one for each
// call, so the counts start at zero, and calls print once traverse is done.
class scene_graph_dump : public scene_graph_traversal {
 public:
  explicit scene_graph_dump(const scene_graph* graph) : scene_graph_traversal(graph) {}

  // enter calls this before it makes the path step, so a node is counted even when its step then
  // keeps the walk out of it.
  bool preNode(scene_node* node) override {
    // typeid compares the dynamic type, so an object of a derived class is not counted under its
    // base. The bool adds 0 or 1.
    for (Tally& tally : m_tallies) tally.count += typeid(*node) == *tally.kind;
    return true;
  }
  // False keeps the walk out of the shells of a brep.
  bool visitBrep(scene_brep*) override { return false; }
  // The external model itself was counted in preNode; false leaves the nodes of its graph out.
  bool preExternalModel(scene_external_model*) override { return false; }

  // Bytes are the sizes of the objects alone, without what they point to: 3 nodes of 200 bytes
  // give 600.
  void print(dump_file& file, int level) const {
    long long nodes = 0, bytes = 0;
    for (const Tally& tally : m_tallies) {
      if (tally.count == 0) continue;
      file.printf("%s  num %s = %lld  (bytes %lld)\n", file.spaces(level), tally.name, tally.count,
                  tally.count * tally.size);
      nodes += tally.count;
      bytes += tally.count * tally.size;
    }
    file.printf("%s  total nodes = %lld total bytes = %lld\n", file.spaces(level), nodes, bytes);
  }

 private:
  struct Tally {
    const std::type_info* kind;
    const char* name;
    long long size;
    long long count = 0;
  };

  template <class Kind>
  static Tally tallyOf(const char* name) {
    return {&typeid(Kind), name, sizeof(Kind)};
  }

  // Each row needs its initialiser: a row left over would have a null kind, which preNode
  // dereferences.
  std::array<Tally, 13> m_tallies{tallyOf<scene_null>("nulls"),
                                  tallyOf<scene_point>("points"),
                                  tallyOf<scene_curve>("curves"),
                                  tallyOf<scene_surface>("surfaces"),
                                  tallyOf<scene_mesh>("meshes"),
                                  tallyOf<scene_shell>("shells"),
                                  tallyOf<scene_brep>("breps"),
                                  tallyOf<scene_node_group>("groups"),
                                  tallyOf<scene_node_switch>("switchs"),
                                  tallyOf<scene_node_reference>("references"),
                                  tallyOf<scene_node_transform>("transforms"),
                                  tallyOf<scene_node_part>("parts"),
                                  tallyOf<scene_external_model>("external models")};
};

template <class Entry>
void dumpTable(dump_file& file, int level, const kr::vector<Entry>& table, const char* roleFormat) {
  krString::CString role;
  for (int i = 0; i < table.size(); ++i) {
    role.format(roleFormat, i);
    table[i].dump(file, level, role.asChar());
  }
}

}  // namespace

void scene_graph::dump(dump_file& file, int level) const {
  file.printf("%s  scene_graph 0x%p  root node = 0x%p\n", file.spaces(level), this, m_root);
  // Without a root the tables are not printed either.
  if (!m_root) return;
  scene_graph_dump counter(this);
  counter.traverse();
  counter.print(file, level + 1);
  file.printf("%s  \n", file.spaces(level));
  file.printf("%s number of layers = %d\n", file.spaces(level + 1), getNumLayers());
  dumpTable(file, level + 2, m_layers, "layer %d");
  file.printf("%s number of categories = %d\n", file.spaces(level + 1), getNumCategories());
  dumpTable(file, level + 2, m_categories, "category %d");
  m_root->dump(file, level + 2);
}

}  // namespace krModelDefn
