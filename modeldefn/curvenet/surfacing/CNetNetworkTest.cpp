/*
 * Builds curve networks from small sketches, runs the surfacing stages on them and measures the
 * finished surfaces against curves, neighbours and contact surfaces. A sketch of polylines is
 * mapped into space, tangency is asked for on the edges, and only then are the stages run, mostly
 * through one call of surface. Where a test needs another order, or has to leave a stage out, it
 * calls the stages itself. The expectations compare two things: deviations measured independently
 * on the surfaces, and the fit statuses and alerts that faces and edges report about themselves.
 */
#include "modeldefn/curvenet/surfacing/CNetCornerData.h"
#include "modeldefn/curvenet/surfacing/TestSketches.h"

namespace krModeling::sketches {
namespace {

// Between its samples a fit may be a little farther off than at them.
constexpr double kDistance = 1.5e-4, kAngle = 1.2e-3;

// Tangency must have been asked for on the shared edges beforehand: a segment with a twin has to
// report g1 as 1, while one on an open border has no neighbour to meet and reports 0.
void expectSmoothAndOnItsCurves(const CNetNetwork& network, int steps = 11) {
  forEachSide(network, [&](CNetFace& face, int side) {
    for (const CNetNetworkSegment* segment : face.Edge(side)->SegmentList()) {
      const Deviation deviation = deviationAlong(*segment, steps);
      EXPECT_LT(deviation.toCurve, kDistance);
      EXPECT_LT(deviation.toTwin, kDistance);
      EXPECT_LT(deviation.angle, kAngle);
      int g0, g1;
      EXPECT_EQ(face.SegmentFitStatus(segment, &g0, &g1), 1);
      // An open border counts as fitted with g1 at 0, so SegmentFitStatus must still return 1 for
      // it.
      EXPECT_EQ(g1, segment->Twin() ? 1 : 0);
    }
  });
}

// Counts alerts by side of a face, so an edge shared by two faces counts twice when both its sides
// carry the alert. Sides without an alert are dropped, and an empty map means that nothing was
// reported.
std::map<int, int> alertsOf(const CNetNetwork& network) {
  std::map<int, int> edges;
  forEachSide(network,
              [&](CNetFace& face, int side) { ++edges[face.Edge(side)->ContinuityAlert()]; });
  edges.erase(CNetEdge::kNoAlert);
  return edges;
}

// The captures are copies, so the mapping may outlive the arguments. The dome is scaled first and
// then moved, which keeps place in final units.
Mapping domeAt(double scale, const Vec& place = {}) {
  return [=](const Vec& p) { return place + scale * dome(p); };
}

// A strip along two lines and the arc that joins them, whose curves run at different speeds.
const Polylines kBentStrip = {
    path({{0, 0}, {0.8, 0}, {1.1, 0}, {2, 0}, {2, 1}, {1.1, 1}, {0.8, 1}, {0, 1}, {0, 0}})};
// Height is flat up to x = 0.8, a parabola up to 1.1 and a line of slope 1 after it. At 1.1 it is
// 0.3 * 0.15 / 0.3 = 0.15, at 2 it is 0.15 + 0.9 = 1.05, so 10.5 after scaling. The slope grows
// from 0 to 1 within the arc, so the pieces join without a kink.
Vec bent(const Vec& p) {
  const double inArc = std::clamp(p.x - 0.8, 0.0, 0.3);
  return 10 * Vec(p.x, p.y, inArc * (inArc / 2 + std::max(p.x - 1.1, 0.0)) / 0.3);
}

// The same shapes recur at very different sizes and far from the origin, because a tolerance or a
// rounding error that is harmless at one scale may spoil the result at another.
TEST(CNetNetwork, SurfacesMeetTheirCurvesAndAreTangent) {
  const struct {
    const char* name;
    Polylines lines;
    Mapping map;
    int faces;
  } cases[] = {
      {"grid", grid(2, 2), dome, 4},
      {"L", ell(), dome, 3},
      {"T", tee(), dome, 3},
      {"small T", tee(), domeAt(0.001), 3},
      {"large grid", grid(2, 1), domeAt(1000), 2},
      {"triangle", triangle(), dome, 3},
      {"small triangle", triangle(), domeAt(0.0003), 3},
      {"far pentagon", pentagon(), domeAt(1, {1e5, -2e5, 3e4}), 2},
      {"triangle on a square", square() + Polylines{path({{0, 2}, {1, 3.5}, {2, 2}})}, dome, 4},
      {"two triangles with one split vertex",
       {path({{0, 0}, {2, 0}, {0.8, 2.4}, {0, 0}, {1.5, -2.2}, {2, 0}})},
       dome,
       6},
      {"round box", prism(4, 1), ball, 6},
      {"round box with five-sided lids", prism(5, 1), ball, 9},
      {"curves that form no cross",
       {path({{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}}), path({{0, 0}, {1.2, 1.1}, {2, 2}}),
        path({{2, 0}, {1.2, 1.1}, {0, 2}})},
       dome,
       12},
      {"tube", prism(3, 2), tube, 6},
      {"box of 60 m", prism(4, 1), [](const Vec& p) { return 3000 * ball(p); }, 6},
      {"lines joined by an arc", kBentStrip, bent, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const OwnedNetwork network = build(c.lines, c.map);
    askForTangency(*network);
    EXPECT_EQ(surface(*network), 0);
    EXPECT_EQ(network->Faces(), c.faces);
    // The limits are absolute and the same for every case, whatever its scale.
    expectSmoothAndOnItsCurves(*network);
  }
}

TEST(CNetNetwork, AJumpOfSpeedTakesFewSpans) {
  const OwnedNetwork network = build(kBentStrip, bent);
  surface(*network);
  const nq_surface* strip = network->FaceList().front()->FinalSurface();
  // The product of both span counts is used, so it does not matter whether u or v runs along the
  // strip.
  EXPECT_LT(strip->nsu * strip->nsv, 25);  // 97 if the rows had to follow it
}

// With twists that disagree the normals would have to be corrected near the centre.
TEST(CNetVertex, TwistsAgreeRoundAStar) {
  // A star of four is left out, as four faces round a vertex obey a condition of their own;
  // FourCurvesThatFormNoCrossAreBentAndThatIsReported deals with them.
  for (int count : {3, 5, 6, 7}) {
    Polylines lines;
    const auto ray = [&](double i, double radius) {
      // The fmod brings ray(count) back to ray(0) with exactly the same coordinates. Computed from
      // an angle of 2 * kPi, the last spoke would end a rounding error away from the first.
      const double angle = 2 * kPi * std::fmod(i, count) / count;
      return radius * Vec(std::cos(angle), std::sin(angle), 0);
    };
    // Each line runs out along one spoke, round an outer corner at radius 1.6 and back to the tip
    // of the next spoke. With the following spoke it encloses one four-sided face, so there are as
    // many faces as spokes.
    for (int i = 0; i < count; ++i)
      lines.push_back({{}, ray(i, 1), ray(i + 0.5, 1.6), ray(i + 1, 1)});
    // Six faces have a solution only if opposite curves bend alike.
    const OwnedNetwork network = build(lines, [&](const Vec& p) {
      // This height is purely quadratic and the same at p and -p, so two opposite spokes have
      // equal second derivatives at the centre.
      return count == 6 ? Vec(p.x, p.y, 0.2 * p.x * p.x - 0.1 * p.x * p.y) : dome(p);
    });
    ASSERT_EQ(network->Faces(), count);
    askForTangency(*network);
    EXPECT_EQ(surface(*network), 0);
    EXPECT_TRUE(alertsOf(*network).empty()) << count;
    expectSmoothAndOnItsCurves(*network, 5);
  }
}

// The frames stand at right angles on the straight keel, where the faces beside each other look
// like mirror images by their edges alone.
TEST(CNetVertex, HullsAndTwistedPanelsKeepTheirTwistAtTheKeel) {
  // The second case is a ruled panel: for a fixed z its breadth is linear in x, so the edges are
  // straight and the shape lies in the twist alone. The last member is the allowed error in
  // breadth.
  const struct {
    int columns, rows;
    double (*breadthAt)(double x, double z);
    double off;
  } cases[] = {
      {8, 3,
       [](double x, double z) {
         return 3 * (1 - std::pow(x / 20, 2)) * (1 - std::pow(z / 2.5, 2));
       },
       0.006},
      {3, 1, [](double x, double z) { return x * z / 10; }, 1e-3},
  };
  for (const auto& c : cases) {
    const OwnedNetwork network = build(grid(c.columns, c.rows), [&](const Vec& p) {
      // The sketch is stretched to x from -20 to 20 and z from -2.5 to 0. With 8 columns and 3
      // rows, (4, 0) becomes x = 0, z = -2.5 with breadth 0, on the keel, and (4, 3) becomes x =
      // 0, z = 0 with breadth 3.
      const double x = 40 * p.x / c.columns - 20, z = 2.5 * (p.y / c.rows - 1);
      return Vec(x, c.breadthAt(x, z), z);
    });
    askForTangency(*network);
    surface(*network);
    for (const CNetFace* face : network->FaceList())
      for (double u : Interval().divide(8))
        for (double v : Interval().divide(8)) {
          // The breadth is taken at the x and z of the point found, not at u and v, so the test
          // judges the shape and not how the parameters are spread over it.
          const Vec point = pointAt(face->FinalSurface(), u, v);
          EXPECT_NEAR(point.y, c.breadthAt(point.x, point.z), c.off) << point.x << " " << point.z;
        }
  }
}

TEST(CNetVertex, ACurveThatRunsUnevenlyDoesNotFoldItsFaces) {
  // Three four-sided faces meet at the origin. The first curve is then replaced by one along the
  // same straight line whose x is 0.2t + 0.8t², so its speed grows from 0.2 to 1.8, ninefold,
  // though its shape is unchanged.
  const auto topology = sketch({path({{0, 0}, {1, 0}, {1, 1}, {-0.5, 1}, {0, 0}}),
                                path({{-0.5, 1}, {-1.5, 0}, {-0.5, -1}, {0, 0}}),
                                path({{-0.5, -1}, {1, -1}, {1, 0}})});
  (*topology->getCurves().begin())->spline =
      surfacing::bezierOf({{0, 0, 0}, {0.1, 0, 0}, {1, 0, 0}}).release();
  const OwnedNetwork network(CNetBuilder().build(*topology));
  askForTangency(*network);
  surface(*network);
  // The network lies in the plane z = 0, so a sound normal has z = 1 and gives 0 here. A place
  // that is folded over would give a value up to 2.
  for (const CNetFace* face : network->FaceList())
    EXPECT_LT(
        largestOver([&](double u, double v) { return 1 - normalAt(face->FinalSurface(), u, v).z; }),
        1e-9);
}

// Moving the point where the two middle lines cross to (1.2, 1.2) puts a kink in both, so none of
// the four curves continues another one smoothly.
TEST(CNetVertex, FourCurvesThatFormNoCrossAreBentAndThatIsReported) {
  Polylines lines = grid(2, 2);
  lines[1][1] = lines[4][1] = {1.2, 1.2, 0};
  // One of them bends more than any smooth surface through the others.
  const Mapping shape = [](const Vec& p) {
    // The added term and its slope are 0 at x = 1.2, so the tangent plane at the crossing stays as
    // it was. Only the curve that leaves towards larger x gets the extra bending.
    return dome(p) + Vec(0, 0, std::pow(std::max(p.x - 1.2, 0.0), 2));
  };
  const OwnedNetwork network = build(lines, shape);
  askForTangency(*network);
  surface(*network);
  // Four edges end at the inner vertex and each is counted from both its faces, which makes 8.
  EXPECT_EQ(alertsOf(*network), (std::map<int, int>{{CNetEdge::kVertexFlattened, 8}}));
  forEachSide(*network, [&](CNetFace& face, int side) {
    const CNetNetworkSegment* segment = face.Edge(side)->Segment(0);
    // Flattening acts on the ends of the curves at the vertex; their middles have to keep the
    // height of the drawing.
    const Vec middle = at(segment->Spline(), 0.5);
    EXPECT_NEAR(middle.z, shape(middle / 10).z, 1e-6);  // as it was drawn
    const Deviation deviation = deviationAlong(*segment);
    int g0, g1;
    face.SegmentFitStatus(side, 0, &g0, &g1);
    // A bent curve may leave the surface too far off. The test does not demand a fit but that the
    // status tells the truth about the measured distance.
    EXPECT_EQ(g0, deviation.toCurve < 1e-4 ? 1 : -1);
    EXPECT_LT(deviation.angle, kAngle);
  });
}

TEST(CNetNetwork, AFaceFollowsItsContactSurfaces) {
  const OwnedSurface hills =
      surfaceLike([](double u, double v) { return hill(1 - u, v); }, 5, 1, 1);
  // The square spans 0 to 2, so the face covers u from 0.2 to 0.6 and v from 0.3 to 0.7 and stays
  // well inside the contact surface.
  CNetInterface infos = interfaceOf(
      square()[0], [&](const Vec& p) { return pointAt(hills, 0.2 + 0.2 * p.x, 0.3 + 0.2 * p.y); });
  std::ranges::for_each(infos.FaceList()[0]->SegmentList(), [&](CNetSegmentInfo* segment) {
    segment->ContactSurface(hills);
    segment->Continuity(1);
  });
  // MakeG1Edges comes after the contact surfaces and continuities are set on the segments and
  // before the network is built from them.
  infos.MakeG1Edges();
  for (bool reversed : {false, true}) {
    const OwnedNetwork network(infos.BuildNetwork());
    if (reversed) network->Face(0)->ReverseUV();
    EXPECT_EQ(surface(*network), 0);
    forEachSide(*network, [&](CNetFace& face, int side) {
      const Deviation deviation = deviationAlong(*face.Edge(side)->Segment(0));
      EXPECT_LT(deviation.toTwin, kDistance);
      // Reversing the face turns its normal against that of the contact surface. Opposite unit
      // vectors lie 2 apart, so 2 stands for tangent as much as 0 does without the reversal.
      EXPECT_NEAR(deviation.angle, reversed ? 2 : 0, kAngle);
    });
  }
}

// Tangency is not asked for here: the test is only about both surfaces reaching the shared curve.
TEST(CNetNetwork, BothFacesMeetACurveThatStepsBack) {
  const auto topology = sketch(grid(2, 1), [](const Vec& p) { return 10 * p; });
  for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
    // Only the shared curve of the two faces has both its ends at x = 10.
    if (at(curve->spline.get(), 0).x != 10 || at(curve->spline.get(), 1).x != 10) continue;
    const auto loop = [](const Vec& p) {
      // Along y the curve moves at 1 - 1.7 * (1 - e²) * hump times its plain speed. At e = 0 that
      // is -0.7, so near y = 0.3 it runs backwards. At the ends hump is below 1e-5, which leaves
      // the corners practically in place.
      const double e = (p.y - 0.3) / 0.06, hump = std::exp(-e * e / 2);
      return 10 * Vec(1 + 0.04 * hump, p.y - 0.102 * e * hump, 0.008 * hump);
    };
    curve->spline = imageOf({1, 0, 0}, {1, 1, 0}, loop, 100).release();
  }
  const OwnedNetwork network(CNetBuilder().build(*topology));
  surface(*network);
  forEachSide(*network, [](CNetFace& face, int side) {
    EXPECT_LT(deviationAlong(*face.Edge(side)->Segment(0), 40).toCurve, 1e-3);
  });
}

TEST(CNetNetwork, AFaceMayEndInThePoleOfItsContactSurface) {
  for (int layout = 0; layout < 8; ++layout) {  // where the pole lies and how v runs
    const OwnedSurface disc = surfaceLike([&](double u, double v) {
      // Bit 1 swaps the parameters before bits 2 and 4 turn them round. With layout 3, for
      // example, the pole at u = 0 lies where the second parameter given is 1.
      if (layout & 1) std::swap(u, v);
      if (layout & 2) u = 1 - u;
      if (layout & 4) v = 1 - v;
      const double angle = 2.5 * v - 0.5;
      const Vec noise(std::sin(9 * v), std::cos(7 * v), std::sin(5 * v + 1));
      // All v lead to nearly one point at u = 0. The noise of some 1e-8 keeps that pole from
      // collapsing exactly, so a test for equal points would not recognise it.
      return 4 * u * Vec(std::cos(angle), std::sin(angle), 0) + 3.8e-8 * (1 - u) * noise;
    });
    CNetInterface infos = interfaceOf(square()[0], flat);
    std::ranges::for_each(infos.FaceList()[0]->SegmentList(), [&](CNetSegmentInfo* segment) {
      segment->ContactSurface(disc);
      segment->Continuity(1);
    });
    infos.MakeG1Edges();
    const OwnedNetwork network(infos.BuildNetwork());
    EXPECT_EQ(surface(*network), 0);
    forEachSide(*network, [&](CNetFace& face, int side) {
      int g0, g1;
      EXPECT_EQ(face.EdgeFitStatus(side, &g0, &g1), 1) << layout;
    });
    const nq_surface* final = network->Face(0)->FinalSurface();
    // The face is flat, so its normal must stay upright everywhere, right up to the pole, where
    // the contact surface's own partials give no direction.
    EXPECT_LT(largestOver([&](double u, double v) { return 1 - normalAt(final, u, v).z; }), 1e-6)
        << layout;
  }
}

TEST(CNetNetwork, AFaceThatLeavesItsContactSurfaceAtACornerFails) {
  // Only one side gets the floor as contact surface, while the face rises from it with a slope of
  // 0.01. That is twice the 5e-3 set below for tangency, so position holds and tangency fails.
  const OwnedSurface floor = surfaceLike(plane);
  const auto tilted = [](const Vec& p) { return Vec(10 + p.x, 10 + p.y, 0.01 * p.y); };
  CNetInterface infos = interfaceOf(square()[0], tilted);
  infos.FaceList()[0]->Segment(0)->ContactSurface(floor);
  infos.FaceList()[0]->Segment(0)->Continuity(1);
  infos.MakeG1Edges();
  const OwnedNetwork network(infos.BuildNetwork());
  // The tolerances are static: they apply to all faces, not just to those of this network.
  CNetFace::SetTolerances(1e-4, 5e-3);
  EXPECT_EQ(surface(*network), 0);
  int g0, g1;
  network->Face(0)->SegmentFitStatus(0, 0, &g0, &g1);
  EXPECT_EQ(std::pair(g0, g1), std::pair(1, -1));
}

TEST(CNetNetwork, ACreaseThatIsFoundAfterTheTwistsKeepsItsCurves) {
  // The roof has its ridge at x = 1 and falls by 0.3 per unit on both sides, so the normals along
  // the ridge can't agree. The mapping adds a bend along y that both halves share.
  Polylines lines = grid(2, 2);
  for (Polyline& line : lines)
    for (Vec& point : line) point.z = -0.3 * std::abs(point.x - 1);
  const OwnedNetwork roof =
      build(lines, [](const Vec& p) { return p + Vec(0, 0, 0.1 * p.y * p.y); });
  askForTangency(*roof);
  // The stages are called one by one because VerifyNetworkContinuity has to come after
  // AssignTwists here.
  roof->VerifyConsistentFaces();
  roof->ComputeQuinticBeziers();
  roof->AssignTwists();
  EXPECT_EQ(roof->VerifyNetworkContinuity(), -1);
  roof->ComputeFinalSurfaces();
  // The ridge consists of two edges, each seen from two faces.
  EXPECT_EQ(alertsOf(*roof)[CNetEdge::kNormalsDisagree], 4);
  forEachSide(*roof, [](CNetFace& face, int side) {
    // Edges that remain tangent are skipped, since their curves may have been bent to suit the
    // twists. Those of the crease and the border must be met as drawn.
    if (face.Edge(side)->FinalContinuity() != 0) return;
    EXPECT_LT(deviationAlong(*face.Edge(side)->Segment(0)).toCurve, kDistance);
  });
}

TEST(CNetNetwork, TangencyThatCannotBeIsWithdrawn) {
  const OwnedNetwork box = build(prism(4, 1));
  askForTangency(*box);
  EXPECT_EQ(surface(*box), -1);
  // A box has 12 edges and each is counted from both its faces.
  EXPECT_EQ(alertsOf(*box), (std::map<int, int>{{CNetEdge::kNormalsDisagree, 24}}));

  // The long face asks on all its sides, and one of the two short faces on it answers.
  const OwnedNetwork sheet = build(tee(), dome);
  for (CNetEdge* edge : sheet->Face(0)->EdgeList()) {
    edge->FinalContinuity(1);
    // The long side has two segments and only the neighbour across the first one answers. The side
    // as a whole then can't be tangent, so the neighbour that did answer loses its partner too:
    // two alerts of kTwinNotTangent, besides three for the open sides.
    if (edge->Segments() == 2) edge->Segment(0)->TwinEdge()->FinalContinuity(1);
  }
  EXPECT_EQ(surface(*sheet), -1);
  EXPECT_EQ(alertsOf(*sheet),
            (std::map<int, int>{{CNetEdge::kNoNeighbour, 3}, {CNetEdge::kTwinNotTangent, 2}}));
  forEachSide(*sheet, [](CNetFace& f, int side) { EXPECT_EQ(f.Edge(side)->FinalContinuity(), 0); });
}

TEST(CNetNetwork, ASlightCreaseIsCorrectedAndReported) {
  const OwnedNetwork network = build(grid(2, 1), [](const Vec& p) { return 10 * p; });
  askForTangency(*network);
  int g0, g1;
  // Of the four edges of this face only the one shared with the other face was given continuity 1.
  const auto shared = std::ranges::find(network->Face(0)->EdgeList(), 1, [](const CNetEdge* edge) {
    return edge->FinalContinuity();
  });
  const CNetNetworkSegment* segment = (*shared)->Segment(0);
  EXPECT_EQ(network->Face(0)->SegmentFitStatus(segment, &g0, &g1), -1);  // no surfaces yet

  // One face is tilted by 0.3 degrees.
  for (CNetEdge* edge : network->Face(1)->EdgeList())
    for (nq_cnd* node = edge->Segment(0)->Spline()->first; node; node = node->next)
      node->crd[2] += 0.005 * (node->crd[0] - 10);
  EXPECT_EQ(surface(*network), 0);
  EXPECT_EQ(CNetFace::SegmentContinuityAlert(segment), CNetEdge::kNormalsCorrected);
  EXPECT_EQ(segment->Owner()->Owner()->SegmentFitStatus(segment, &g0, &g1), -1);
  EXPECT_EQ(std::pair(g0, g1), std::pair(1, -1));
  const Vec middle = at(segment->Spline(), 0.5);
  // The two surfaces do agree with each other along the seam, although the status of the segment
  // reports tangency as missed.
  EXPECT_LT(distance(footOf(network->Face(0)->FinalSurface(), middle).derivative,
                     footOf(network->Face(1)->FinalSurface(), middle).derivative),
            kAngle);
}

TEST(CNetNetwork, AFaceThatFoldsBackUnderItsNeighbourIsNotTangent) {
  for (bool foldsFirst : {false, true}) {
    const auto topology = sketch(grid(2, 1), [](const Vec& p) { return 10 * p; });
    for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
      const Vec a = at(curve->spline.get(), 0), b = at(curve->spline.get(), 1);
      // The far side of the second face is pulled back across the shared curve at x = 10, so that
      // this face ends up above its neighbour instead of beside it.
      if (a.x == 20 && b.x == 20)
        curve->spline = surfacing::bezierOf({a, {-30, 5, 12}, b}).release();  // by (-5, 5, 6)
    }
    const OwnedNetwork network(CNetBuilder().build(*topology));
    // Order stays with the place, so the swap makes the folded face the earlier one, which the
    // other then has to follow.
    if (foldsFirst) network->SwapFaces(0, 1);
    askForTangency(*network);
    // VerifyNetworkContinuity is left out, so no tangency is withdrawn beforehand and the fit
    // status itself has to expose the fold.
    network->VerifyConsistentFaces();
    network->ComputeQuinticBeziers();
    network->AssignTwists();
    network->ComputeFinalSurfaces();
    forEachSide(*network, [](CNetFace& face, int side) {
      const CNetNetworkSegment* segment = face.Edge(side)->Segment(0);
      int g0, g1;
      face.SegmentFitStatus(segment, &g0, &g1);
      EXPECT_EQ(g1, segment->Twin() ? -1 : 0);
    });
  }
}

TEST(CNetNetwork, FacesAreSortedAndOrientedAlike) {
  const auto bentAtTheStart = [](const Vec& p) {
    // The cube and its first two derivatives vanish at x = 1, so only the first square is curved
    // and the rest is flat.
    return Vec(p.x, p.y, std::pow(std::max(1 - p.x, 0.0), 3));
  };
  const OwnedNetwork network =
      build(grid(4, 1) + Polylines{path({{4, 0}, {5, 0.5}, {4, 1}})}, bentAtTheStart);
  const CNetFace* bent = network->Face(0);
  network->SortFacesByComplexity();
  // The three flat squares come first, the bent one fourth and the parts of the split triangle
  // from index 4 on.
  EXPECT_EQ(network->Face(3), bent);
  // Flat squares that touch must not follow each other at the start: of the three in a row, the
  // two outer ones can come first.
  EXPECT_FALSE(network->Face(0)->AdjacentToFace(network->Face(1)));
  EXPECT_TRUE(network->Face(4)->Quadrified());

  EXPECT_EQ(network->VerifyConsistentFaces(), 0);
  network->Face(2)->ReverseUV();
  EXPECT_EQ(network->VerifyConsistentFaces(), -2);
  // Order and direction of edges are disturbed here, but no face is turned round, so the result is
  // -1 and not -3.
  network->Face(1)->SwapEdges(1, 2);
  network->Face(3)->Edge(3)->ReverseFlow();
  EXPECT_EQ(network->VerifyConsistentFaces(), -1);
  surface(*network);
  for (const CNetFace* face : network->FaceList())
    EXPECT_GT(normalAt(face->FinalSurface(), 0.5, 0.5).z, 0.5);
}

TEST(CNetFace, FixedSpansAndMissedTolerancesAreReported) {
  const OwnedNetwork network = build(prism(4, 1), ball);
  CNetFace& face = *network->Face(0);
  EXPECT_EQ(face.ComputeFinalSurface(), 0);  // without a patch
  face.NVfixed(2);
  face.ReverseUV();
  face.ComputeQuinticBezier();
  EXPECT_EQ(face.ComputeFinalSurface(), 0);
  // The fixed count was set for v and ReverseUV exchanges the directions, so the count must show
  // up in u.
  EXPECT_EQ(face.FinalSurface()->nsu, 2);
  int g0, g1;
  EXPECT_EQ(face.EdgeFitStatus(0, &g0, &g1), -1);
  EXPECT_EQ(face.EdgeFitStatus(1, &g0, &g1), 1);
  const double measured = deviationAlong(*face.Edge(0)->Segment(0), 97).toCurve;
  // Two spans are too few for edge 0. The deviation the face reports must come within 5% of the
  // one measured at many more points.
  EXPECT_NEAR(face.Edge(0)->FitEd(), measured, 0.05 * measured);

  // Comparisons with NaN are false, so a check that only looks for values above a limit would pass
  // it. The face must still be computed, with the side reported as failed.
  face.Edge(1)->Segment(0)->Spline()->first->next->next->next->next->crd[0] = NAN;
  EXPECT_EQ(face.ComputeFinalSurface(), 0);
  EXPECT_EQ(face.EdgeFitStatus(1, &g0, &g1), -1);
}

TEST(CNetFace, WhatADragFoldsMeetsNothing) {
  const auto topology = sketch(tee());
  drag(**topology->getVertices().begin(), {1.6, 0.6, 0.01});  // the corner of the long face
  const OwnedNetwork network(CNetBuilder().build(*topology));
  surface(*network);
  int folded = 0, others = 0;
  forEachSide(*network, [&](const CNetFace& face, int side) {
    for (const CNetNetworkSegment* segment : face.Edge(side)->SegmentList()) {
      int g0, g1;
      (face.SegmentFitStatus(segment, &g0, &g1) == -1 ? folded : others) += 1;
    }
  });
  // The long face has three plain sides and one of two segments, which makes 5. Each short face
  // fails only on the side it shares with the long one and keeps its other three, hence 6 others.
  EXPECT_EQ(folded, 5 + 2);  // those of the long face, and of the short ones where they touch it
  EXPECT_EQ(others, 6);
}

TEST(CNetFace, ASharpCreaseIsNoFold) {
  const auto topology = sketch(square());
  for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
    const Vec a = at(curve->spline.get(), 0), b = at(curve->spline.get(), 1);
    if (a.y != b.y) continue;
    // Degree 1 with two spans gives a curve of two straight pieces with a kink 5 above the middle
    // of the side. The two opposite sides both get one, so a crease runs across the face.
    OwnedSpline blade = uniformSpline(1, 2);
    setControlPoints(blade, std::array{a, mix(a, b, 0.5) + Vec(0, 0, 5), b});
    curve->spline = blade.release();
  }
  const OwnedNetwork network(CNetBuilder().build(*topology));
  surface(*network);
  expectSmoothAndOnItsCurves(*network);
}

TEST(CNetFace, WhatWindsFarIsNoFold) {
  const Mapping shapes[] = {
      [](const Vec& p) { return Vec(p.x, p.y, 8 * (p.x - 1) * (p.y - 1)); },
      [](const Vec& p) { return Vec(p.x, p.y, std::sin(6 * p.x + 1) * std::cos(6 * p.y + 0.4)); },
      [](const Vec& p) {  // a strip with a narrow waist, twisted by half a turn
        // With along from -1 to 1, the width factor is 1.2 at both ends and 0.2 at the waist,
        // while the angle runs from -90 to 90 degrees.
        const double along = p.x - 1, width = (0.2 + along * along) * (p.y - 1);
        return Vec(5 * along, width * std::cos(kPi / 2 * along), width * std::sin(kPi / 2 * along));
      }};
  for (const Mapping& shape : shapes) {
    const OwnedNetwork network = build(square(), shape);
    surface(*network);
    expectSmoothAndOnItsCurves(*network);
  }
}

TEST(CNetFace, AFineSurfaceIsMeasuredBetweenItsSamplesToo) {
  // The sides along x carry 30 full waves of height 0.01, so coarse sampling could miss the crests
  // where the surface is farthest off.
  const OwnedNetwork network(CNetBuilder().build(*sketch(
      square(), [](const Vec& p) { return Vec(p.x, p.y, 0.01 * std::sin(kPi * p.x * 30)); }, 200)));
  surface(*network);
  CNetFace& face = *network->Face(0);
  const double measured = deviationAlong(*face.Edge(0)->Segment(0), 200).toCurve;
  EXPECT_NEAR(std::max(face.Edge(0)->FitEd(), face.Edge(0)->FitG0()), measured, 0.02 * measured);
}

TEST(CNetFace, ALongSideThatMissesItsShortNeighboursFails) {
  const OwnedNetwork network = build(tee(), domeAt(100));
  CNetFace* longFace = network->Face(0);
  longFace->NUfixed(1);
  longFace->NVfixed(1);
  // The long face moves to the end, so the surfaces of its short neighbours are there when its own
  // is computed. With a single span each way it can't follow them.
  network->SwapFaces(0, 2);
  network->VerifyConsistentFaces();
  network->ComputeQuinticBeziers();
  network->ComputeFinalSurfaces();
  const CNetEdge* edge = *std::ranges::find(longFace->EdgeList(), 2, &CNetEdge::Segments);
  for (const CNetNetworkSegment* segment : edge->SegmentList()) {
    int g0, g1;
    EXPECT_GT(deviationAlong(*segment).toTwin, kDistance);
    EXPECT_EQ(longFace->SegmentFitStatus(segment, &g0, &g1), -1);
  }
}

TEST(CNetFace, ASideMayBeAPoint) {
  const OwnedNetwork network(new CNetNetwork);
  CNetFace::SetTolerances(1e-4, 1e-3);
  auto* face = new CNetFace;
  network->AddFace(face);
  const Vec apex, a(1, 0, 0), b(1, 1, 0);
  // Opposite sides run the same way: the first and third both leave the apex, and the second and
  // fourth go from the first side's line to the third's. The fourth starts and ends at the apex
  // and is the collapsed one.
  for (const auto& [from, to] : {std::pair{apex, a}, {a, b}, {apex, b}, {apex, apex}}) {
    auto* edge = new CNetEdge;
    edge->AddSegment(new CNetNetworkSegment(imageOf(from, to, dome).release()));
    edge->IsDegenerate(from == to);
    face->AddEdge(edge);
  }
  face->ReverseUV();
  EXPECT_TRUE(face->Edge(3)->IsDegenerate());
  surface(*network);
  expectSmoothAndOnItsCurves(*network);
  // Before ReverseUV the normal points up, as a and b follow each other counterclockwise round the
  // apex; afterwards it must point down.
  EXPECT_LT(normalAt(face->FinalSurface(), 0.5, 0.5).z, -0.5);
}

TEST(QuinticPatch, IsExactForACubicCoonsPatchAndCanBeFlattened) {
  const auto shape = [](const Vec& p) {
    return Vec(p.x, p.y, 0.1 * (p.x * p.x * p.x - p.y * p.y + p.x * p.x * p.y + p.x * p.y * p.y));
  };
  const OwnedNetwork network = build(square(), shape);
  CNetFace& face = *network->Face(0);
  face.ComputeQuinticBezier();
  EXPECT_LT(largestOver([&](double u, double v) {
              // The square spans 0 to 2, hence the factor 2 from the patch's parameters to the
              // sketch.
              return distance(pointAt(face.QuinticBezier(), u, v), shape({2 * u, 2 * v, 0}));
            }),
            1e-6);

  const SurfacePoint before = evaluate(face.QuinticBezier(), 1, 1, 2);
  // The direction has length 1. The second derivative along u at corner (1, 1) loses its part in
  // that direction, and the twist there must not change.
  face.Adjust_QuinticBezier_crn_P2(2, 2, CNetNetworkSegment::kAlongDirection, {0.6, 0, 0.8});
  const SurfacePoint after = evaluate(face.QuinticBezier(), 1, 1, 2);
  EXPECT_LT(distance(after.Suu, across(before.Suu, {0.6, 0, 0.8})), 1e-9);
  EXPECT_LT(distance(after.Suv, before.Suv), 1e-9);
}

TEST(CNetCornerData, ARibbonAtATJunctionHasTheCornersNormal) {
  const OwnedNetwork network = build(tee(), dome);
  askForTangency(*network);
  network->ComputeQuinticBeziers();
  // The junction is a corner of the short face but lies in the middle of the long face's side.
  const CNetVertex junction(dome({1, 1, 0}));
  CNetCornerData corner(network->Face(1), &junction);
  // DetermineCorner has to run before EvaluateCorner, which works on the corner it found.
  corner.DetermineCorner();
  corner.EvaluateCorner();
  // Picks the corner's edge whose neighbour has two segments, which is the long face: 1 if edge 1
  // borders on it, otherwise 0.
  const int towardsLongFace = corner.getEdgeSegment(1)->TwinEdge()->Segments() == 2;
  const OwnedSurface ribbon(corner.BuildRibbonSrf_at_Tvert(towardsLongFace));
  const CurvePoint foot = footOf(ribbon, junction.Position());
  EXPECT_LT(distance(foot.point, junction.Position()), 1e-6);
  EXPECT_LT(sineBetween(foot.derivative, unit(cross(corner.DU(0), corner.DU(1)))), 1e-6);
}

}  // namespace
}  // namespace krModeling::sketches
