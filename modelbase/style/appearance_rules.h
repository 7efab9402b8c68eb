#pragma once

#include "kr/vector.h"

// How the rules that models have for the looks of scene nodes (see substitution.h) get there.
//
// At a node the first rule for materials that fits wins, and so does the first for layers, but for
// later rules that take all layers. A model's own rules come first, and then those of the models
// that show it, the outermost last: in an external model its own rules stay in force where none of
// the others fits.
namespace krModelDefn {

class model;
class scene_graph;
class scene_node;

void dropOverrides(scene_node& node);

// Applies the model's rules to the graph's own nodes; the graph may be that of an external model.
// Answers whether they have painted faces.
bool applyRules(const model& owner, scene_graph& graph);

// Gives a graph, and those of the loaded external models that it shows, the looks that all their
// models' rules ask for.
void renewAppearance(scene_graph& top);
// The same only for external models that were loaded, or have got their own looks, since then.
void updateExternalAppearance(scene_graph& top);
// Gives a model the looks that it has in one place, where these graphs lie above, the outermost
// first. Walks call it, as a part may stand in several assemblies with rules of their own.
void followRulesOf(const kr::vector<const scene_graph*>& above, model& shown);

}  // namespace krModelDefn
