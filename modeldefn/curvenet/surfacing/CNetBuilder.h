#pragma once

#include "modeldefn/curvenet/network/CurveTopology.h"
#include "modeldefn/curvenet/surfacing/CNetNetwork.h"

namespace krModeling {

class CNetBuilder {
 public:
  // The faces of a curve network, ready for the stages of CNetNetwork and the caller's: put the
  // result into an OwnedNetwork. Null when there is no loop, or a curve is not a sound one in
  // space.
  //
  // A loop that closes the network from below is a face as well, such as the base of a pyramid. It
  // is none when curves leave its corners between its sides, within 6 degrees of its plane.
  //
  // An opening of three to five sides gets a surface, too, such as the top of a tray. A curve has
  // two faces at most: where three panels meet, one is missing, as beside a flap on a closed box.
  // Curves within a body are left over, such as those between the rooms of a building. But 3 x 3
  // rooms have the same curves as a frame, and become one.
  //
  // Where lids and flaps stand off, the curves alone hardly tell a panel from an opening: an open
  // suitcase, or a sleeve with flaps at both open ends, may have a wrong one. So may a window
  // with three panes or more in a row, if its bars end amid the edges of its frame. Whoever knows
  // the panels fills a CNetInterface with them instead.
  //
  // Faces of three and five sides are split into four-sided ones, which ask to be tangent to each
  // other. But a piece of a cone stays whole: its tip is an edge without length. Faces with other
  // numbers of sides stay open: they are missing in FaceList(), and nothing else tells of them, so
  // count the faces. A side ends at a corner of 10 degrees or more. Only what hangs together with
  // the first curve is built.
  //
  // The tolerances of all faces become 0.0001 and 0.001, which suits millimetres. Curves that miss
  // each other by more give wrinkled panels: then set wider ones after building, and others for
  // models in metres (CNetFace::SetTolerances).
  CNetNetwork* build(const CNetCrvTopo::Topology& topology) const;
};

}  // namespace krModeling
