#pragma once

#include "viewing/render/Types.h"

// The agents that each pass shows its nodes to, in their order.
namespace krViewing {

inline const KString kSceneAgentList =
    u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,TextureAgent,TransparencyAgent,"
    u"DrawAgent";
inline const KString kLodSceneAgentList =
    u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,SwapAgent,TextureAgent,"
    u"TransparencyAgent,DrawAgent";
inline const KString kOverlayAgentList =
    u"DrawFilterAgent,RealizeBoxAgent,SwapAgent,TextureAgent,DrawAgent";
inline const KString kCutWorkloadAgentList =
    u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,CutPSworkloadAgent,DrawAgent";
inline const KString kSelectionAgentList =
    u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,SelectionSwapAgent,DrawAgent";
inline const KString kLevelAgentList =
    u"ConsolidationFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent";
inline const KString kTracedLevelAgentList =  // also of what is out of view, for mirrors
    u"ConsolidationFilterAgent,LodAgent";

}  // namespace krViewing
