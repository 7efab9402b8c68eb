#include "modeldefn/model/check/summary.h"

#include <map>
#include <string>

#include "modelbase/model/model.h"
#include "modelbase/product/shape_representation.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/items/point.h"
#include "modeldefn/presentation/model_definition.h"
#include "modeldefn/presentation/traversal.h"
#include "modeldefn/sets/geometric_set.h"
#include "modeldefn/sets/solid_model.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

namespace {

using Counts = std::map<std::string, int>;  // by the qualified name of the class

template <class... Kinds>
bool isOneOf(const entity* asked) {
  return (dynamic_cast<const Kinds*>(asked) || ...);
}

class SummaryTraversal : public traversal {
 public:
  SummaryTraversal() {
    container.enable();
    assembly.enable();
    brep.enable();
    connect(callback.every(), &SummaryTraversal::count);
  }

  Counts geometry, containers, others;

 private:
  void count(entity* visited) {
    if (!m_counted.insert(visited).second) return prune();
    const bool isContainer =
        isOneOf<topological_representation_item, solid_model, geometric_set,
                shell_based_surface_model, geometric_shape_representation>(visited);
    Counts& counts = isOneOf<curve, surface, point>(visited) ? geometry
                     : isContainer                           ? containers
                                                             : others;
    ++counts[visited->getTypeName().asChar()];
  }

  kr::unordered_set<kr::Reference<entity>> m_counted;
};

void print(krOS::AppOutputStream& out, const char* indent, const Counts& counts) {
  for (const auto& [name, count] : counts)
    out("%s%s: %d\n", indent, name.c_str() + (name.rfind(':') + 1), count);
}

}  // namespace

void summarize_model(krOS::AppOutputStream& out, model* summarized) {
  if (!summarized) return;
  SummaryTraversal summary;
  summary.traverse(summarized->getModelDefn());
  out("Model Summary:\n");
  print(out, "\t", summary.others);
  out("\n\tGeometry Items:\n");
  print(out, "\t\t", summary.geometry);
  out("\n\tContainer Items:\n");
  print(out, "\t\t", summary.containers);
}

}  // namespace krModelDefn
