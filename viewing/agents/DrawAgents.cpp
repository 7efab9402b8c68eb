/*
 * Fills the class factory with one new object per drawing agent, under the name by which lists of
 * agents ask for it. The names are bare class names, without the namespace, even for the agent
 * whose interface name has it.
 */
#include "viewing/agents/DrawAgents.h"

#include "drawbridge/mirror/NodeCountAgent.h"
#include "drawbridge/shadows/FilterShadowIdAgent.h"
#include "viewing/agents/ClipNormalDepthAgent.h"
#include "viewing/agents/ClipNormalDepthObjectIDAgent.h"
#include "viewing/agents/CutPSworkloadAgent.h"
#include "viewing/agents/FilterLabelsAgent.h"
#include "viewing/agents/FilterOpacityAgent.h"
#include "viewing/agents/LodAgent.h"
#include "viewing/agents/SelectionSwapAgent.h"

namespace krViewing {

void registerDrawAgents() {
  ClassFactory& factory = ObjModel::Factory();
  // Differs only in case from "LODAgent", the graphics layer's own agent, which this constructor
  // fetches from the same factory; keep the two names apart.
  factory.AddObject(Intern(u"LodAgent"), new LodAgent);
  factory.AddObject(Intern(u"SelectionSwapAgent"), new SelectionSwapAgent);
  factory.AddObject(Intern(u"CutPSworkloadAgent"), new CutPSworkloadAgent);
  factory.AddObject(Intern(u"ClipNormalDepthAgent"), new ClipNormalDepthAgent);
  factory.AddObject(Intern(u"ClipNormalDepthObjectIDAgent"), new ClipNormalDepthObjectIDAgent);
  factory.AddObject(Intern(u"FilterLabelsAgent"), new FilterLabelsAgent);
  factory.AddObject(Intern(u"FilterOpacityAgent"), new FilterOpacityAgent);
  factory.AddObject(Intern(u"FilterShadowIdAgent"), new krDrawBridge::FilterShadowIdAgent);
  factory.AddObject(Intern(u"NodeCountAgent"), new krDrawBridge::NodeCountAgent);
}

}  // namespace krViewing
