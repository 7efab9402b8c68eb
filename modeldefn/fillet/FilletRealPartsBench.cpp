// Rounds the sharp edges of real CAD parts with a small radius, as a fillet between the two faces
// and as a round edge, and measures each result against the faces. Arguments: a part of the files'
// names, and the most edges to take of a part.
#include <cstdio>
#include <ctime>
#include <map>

#include "modeldefn/fillet/TestMeasures.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/rolling/RoundEdge.h"
#include "tools/RealParts.h"

using namespace msf;

namespace {

constexpr double kPartSize = 300, kTolerance = 2e-3, kAngleTolerance = 0.5 * kDegree;
constexpr int kSamples = 37;

struct SharpEdge {
  const nq_tedge* edge;
  bool convex;
  double radius;
};

// The face's normal at a fraction of the edge, and the direction into the face.
std::pair<Vector, Vector> frameAt(const nq_tedge* edge, double fraction) {
  const nq_face* face = nq_face_of_te(edge);
  const double t = domainOf(nq_edge_of_te(edge)).at(fraction);
  Triple P, T, N;
  double uv[2];
  nq_eval1_1(t, nq_edge_of_te(edge), P, T);
  nq_eval_te(t, edge, uv, nullptr);
  nq_eval2_0normal(uv[0], uv[1], face->srf, 1, P, N);
  return {(face->rev ? -1 : 1) * Vector(N.xyz),
          (edge->rev ? -1 : 1) * unit(cross(Vector(N.xyz), Vector(T.xyz)))};
}

// Twice the area by the perimeter: the width of a strip.
double widthOf(const real::Face& face) {
  double perimeter = 0;
  for (const real::Edge& e : face.edges)
    if (!e.te->sing) perimeter += nq_len_crv(nq_edge_of_te(e.te), kTolerance);
  return 2 * face.area / perimeter;
}

// The edges that turn by 10 to 170 degrees all along and have room for a fillet of 20 tolerances.
std::vector<SharpEdge> sharpEdgesOf(const real::Part& part) {
  std::map<const nq_face*, double> widths;
  for (const real::Face& face : part.faces) widths[face.face] = widthOf(face);
  std::vector<SharpEdge> found;
  for (const real::Face& face : part.faces)
    for (const real::Edge& e : face.edges) {
      const nq_tedge *edge = e.te, *twin = edge->twin;
      if (!edge->crv || !twin || nq_face_of_te(twin) == face.face) continue;
      test::Range turn;
      for (double f : {0.02, 0.25, 0.5, 0.75, 0.98})
        turn.widen(radiansBetween(frameAt(edge, f).first, frameAt(twin, f).first));
      const double room = std::min({widths[face.face], widths[nq_face_of_te(twin)],
                                    nq_len_crv(edge->crv, kTolerance), kPartSize / 30});
      const double radius = 0.15 * room / std::max(1.0, std::tan(turn.hi / 2));
      if (turn.lo > 10 * kDegree && turn.hi < 170 * kDegree && radius > 20 * kTolerance)
        found.push_back({edge, frameAt(edge, 0.5).second * frameAt(twin, 0.5).first < 0, radius});
    }
  return found;
}

// Whether the edge's faces also meet elsewhere, where a fillet between them can't go on.
bool facesMeetAgain(const nq_tedge* edge) {
  int edges = 0;
  for (const nq_boundary* loop : nqi::Ring(nq_face_of_te(edge)->bnd))
    for (const nq_tedge* e : nqi::Ring(loop->te))
      edges += e->twin && nq_face_of_te(e->twin) == nq_face_of_te(edge->twin);
  return edges > 1;
}

struct Tally {
  const char* name;
  int built = 0, cutShort = 0, flagged = 0, ambiguous = 0, refused = 0, wrong = 0, slow = 0;
  double slowest = 0;
};

bool isRight(const test::FilletMeasure& m, double radius) {
  const double slack = 2 * kTolerance + radius * (kAngleTolerance + 0.02);  // a cubic is no circle
  return m.gap() < 2 * kTolerance && m.sine() < 2 * kAngleTolerance && m.ball.lo > radius - slack &&
         m.ball.hi < radius + slack;
}

void roundOne(const std::string& name, const SharpEdge& sharp, bool alongEdge, Tally& tally) {
  nq_ob* const faces[] = {nq_face_of_te(sharp.edge), nq_face_of_te(sharp.edge->twin)};
  const int flip = sharp.convex, first = 0;
  RollingInput in{
      {{1, faces, &flip}, {1, faces + 1, &flip}}, 0, kTolerance, kAngleTolerance, {sharp.radius}};
  zs_msf_header* header = nullptr;
  const std::clock_t start = std::clock();
  const int result = alongEdge ? roundEdge({in, {1, &sharp.edge->crv, {&first, &first}}}, &header)
                               : rollingFillet(in, &header);
  const double seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
  const OwnedHeader owner(header);
  tally.slowest = std::max(tally.slowest, seconds);
  tally.slow += seconds > 1;
  if (seconds > 1) std::printf("  %s, %s: %.1f s\n", name.c_str(), tally.name, seconds);
  if (result != 1) {
    ++(result == 2 ? tally.flagged : facesMeetAgain(sharp.edge) ? tally.ambiguous : tally.refused);
    return;
  }
  const test::FilletMeasure m = test::measure(header, sharp.radius, kSamples);
  const int outside = std::max(m.sides[0].outside, m.sides[1].outside);
  const bool right = isRight(m, sharp.radius) && outside == 0;
  // It may end where the ball leaves a face, but seldom far from the edge's end.
  const double edgeLength = nq_len_crv(sharp.edge->crv, kTolerance);
  const bool cutShort = m.length < 0.8 * edgeLength - 8 * sharp.radius;
  ++(!right ? tally.wrong : cutShort ? tally.cutShort : tally.built);
  if (!right)
    std::printf("  %s, %s: WRONG gap %.2g sine %.2g ball %.3g to %.3g for %.3g, %d outside\n",
                name.c_str(), tally.name, m.gap(), m.sine(), m.ball.lo, m.ball.hi, sharp.radius,
                outside);
}

void scaleToSize(real::Part& part) {
  const double factor = kPartSize / part.size;
  nq_scale(part.shell.get(), Triple(), factor);
  for (real::Face& face : part.faces) face.area *= factor * factor;
}

}  // namespace

int main(int argc, char** argv) {
  const size_t most = argc > 2 ? std::atoi(argv[2]) : 40;
  Tally tallies[] = {{"two faces"}, {"round edge"}};
  for (const std::string& path : real::paths()) {
    const std::string file = real::nameOf(path);
    if (file == "terrain.brep" || (argc > 1 && file.find(argv[1]) == file.npos)) continue;
    for (real::Part& part : real::load(file)) {
      scaleToSize(part);
      const std::vector<SharpEdge> edges = sharpEdgesOf(part);
      for (size_t i = 0; i < edges.size(); i += edges.size() / most + 1)
        for (int way : {0, 1})
          roundOne(part.name + " edge " + std::to_string(i), edges[i], way, tallies[way]);
    }
  }
  for (const Tally& t : tallies)
    std::printf(
        "%-10s built %d, cut short %d, with a warning %d, refused %d and %d whose faces meet in "
        "several edges, wrong %d, over a second %d (slowest %.2f s)\n",
        t.name, t.built, t.cutShort, t.flagged, t.refused, t.ambiguous, t.wrong, t.slow, t.slowest);
  return tallies[0].wrong + tallies[1].wrong > 0;
}
