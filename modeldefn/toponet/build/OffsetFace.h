#pragma once

#include <memory>

#include "modeldefn/toponet/build/Extend.h"

// A face pushed out along its normals, with a wall on each edge but seams. The pushed face gets the
// face's surface, pushed as well, and its parameter curves; a face that lacks some is given them.
// Neither class may outlive the topology and the tolerances.
namespace krModeling::CNetTopo {

class PushedFace;

// Recomputes such an offset. Copies share their faces.
class OffsetFaceEditor {
 public:
  OffsetFaceEditor(Topology& topology, const Tolerances& tolerances)
      : m_topology(topology), m_tolerances(tolerances) {}

  void init(Face face, kr::Reference<OffsetAnnotation> annotation);  // as OffsetFace announced it
  void init(Face face, const kr::vector<Face>& walls, Face offset);
  void offset(double distance);  // changes nothing when the face can't be pushed so far

  Face getOffset() const { return m_state->offset; }
  Face getWall(int i) const { return m_state->walls[i]; }
  int numWalls() const { return m_state->walls.size(); }
  Topology& topo() const { return m_topology; }
  const Tolerances& tolerance() const { return m_tolerances; }

 private:
  friend class OffsetFace;
  void shape(const PushedFace& pushed);

  struct State {
    Face input, offset;
    kr::vector<Face> walls;
  };

  Topology& m_topology;
  const Tolerances& m_tolerances;
  std::shared_ptr<State> m_state = std::make_shared<State>();
};

class OffsetFace {
 public:
  OffsetFace(Topology& topology, const Tolerances& tolerances) : m_editor(topology, tolerances) {}
  OffsetFace(const OffsetFace&) = delete;

  // A face without a surface, or one that would tear or fold when pushed so far, changes nothing,
  // and leaves no results.
  void operator()(Face face, double distance);
  Face getOffset() const { return m_editor.getOffset(); }
  Face getWall(int i) const { return m_editor.getWall(i); }
  int numWalls() const { return m_editor.numWalls(); }

 private:
  kr::Reference<OffsetAnnotation> createTopology(Face face);

  OffsetFaceEditor m_editor;
};

}  // namespace krModeling::CNetTopo
