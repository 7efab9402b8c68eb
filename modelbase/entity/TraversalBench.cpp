/*
 * Times a walk over a tree of entities against Boost.Graph's depth-first search of a tree of the
 * same shape. Both sides count what they visit, and the process exits with 0 when the counts
 * agree.
 */
#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/depth_first_search.hpp>

#include "modelbase/entity/shared_string.h"
#include "modelbase/entity/traversal.h"
#include "tools/Compare.h"

using namespace krModelDefn;

namespace {

using Graph = boost::adjacency_list<>;

struct node : entity {
  void traverse_container(traversal_base& traversal) override {
    for (const auto& member : members) traversal.traverse(member.get());
  }
  kr::vector<kr::Reference<node>> members;
};

struct entity_counter : traversal_base {
  entity_counter() {
    // Without this flag the walk would visit the top node and nothing below it.
    container.enable();
    callback.every().addCallback(new krRTB::MemberFunction(this, &entity_counter::visit));
  }
  void visit(entity*) { ++count; }
  int count = 0;
};

struct vertex_counter : boost::default_dfs_visitor {
  void discover_vertex(Graph::vertex_descriptor, const Graph&) { ++*count; }
  // Boost takes the visitor by value, so the count lies outside, where the copies share it.
  int* count;
};

// The same tree, ten wide, in both forms.
kr::Reference<node> grow(int depth) {
  const kr::Reference<node> top = new node;
  for (int i = 0; depth > 0 && i < 10; ++i) top->members.append(grow(depth - 1));
  return top;
}

// With the default vector storage a descriptor is an index, so `top` stays valid while the
// recursion adds vertices.
Graph::vertex_descriptor grow(int depth, Graph& graph) {
  const auto top = add_vertex(graph);
  for (int i = 0; depth > 0 && i < 10; ++i) add_edge(top, grow(depth - 1, graph), graph);
  return top;
}

}  // namespace

int main() {
  Graph graph;
  // Depth 6 gives 1 + 10 + 100 + ... + 1,000,000 = 1,111,111 nodes.
  const kr::Reference<node> top = grow(6);
  grow(6, graph);
  entity_counter ours;
  int count = 0;
  bench::compare(
      "traverse 1.1 million entities / Boost.Graph", 1.0, [&] { ours.traverse(top.get()); },
      [&] {
        depth_first_search(graph, boost::visitor(vertex_counter{{}, &count}));
      });
  std::printf("a label takes %zu bytes\n", sizeof(label));
  return ours.count != count;
}
