#pragma once

#include <memory>

#include "scene/node/Group.h"
#include "scene/walk/NavMeshVisGeometry.h"
#include "support/navigation/NavigationConstraint.h"
#include "support/objects/Singleton.h"

namespace krScene {

// Keeps a viewer to where a person could walk. The host adds the nodes to walk on and against,
// creates the navigation mesh, enables it and gives its navigator a NavoraNavigationConstraint.
// A metre is 100 units of the scene, and z is up. One thread at a time, navigation steps included.
//
// The walker takes steps of up to 0.4 m, low rails and gaps of 0.2 m too, and slopes of up to 46
// degrees. With his radius of 0.2 m he needs passages 0.55 m wide; 0.75 m if the ground and the
// floors above it add up to over some 10,000 square metres, and 0.9 m from some 40,000 on. They
// have to be up to 0.1 m higher than he is. What lies more than 8 km from the origin is left out,
// so bring scenes in national coordinates near it. Buildings over 400 m high are refused.
//
// A surface counts if it hangs together over at least 10 square metres. Elsewhere the walker is
// free and goes through walls, so let small rooms have open doors, with steps down to the ground.
class NavoraManager : public krSupport::Singleton<NavoraManager> {
 public:
  using IString = krString::IString;
  using Point = krLinear::Point;

  // In metres, for every later manager too. A mesh keeps the sizes that it was created with; canGo
  // follows the height and a larger radius at once.
  void setHeight(float height);
  void setRadius(float radius);

  void addGeometry(Node* node);  // where it is drawn; for the next creation only
  // Both begin with clearPathData and leave their outcome in the status message. The first also
  // writes "LumivistSector.PathData" into the working directory, over that of any other program
  // there; without geometry it says nothing.
  bool createNavigationMesh();
  bool loadNavigationMesh(const IString& path);
  void clearPathData();
  bool hasPathData() const { return m_mesh != nullptr; }
  IString getStatusMessage() const { return m_statusMessage; }
  IString getVersion() const;

  // How far along the segment the walker gets. Both points lie on the floor, not at the eye, for
  // which there is NavoraNavigationConstraint. A start that is more than half his height from the
  // walkable surface is free. Always true; before any load was tried, `reached` is left alone.
  bool canGo(const Point& from, const Point& to, Point& reached) const;

  void enable(bool on);  // the constraint; a change also shows or hides the displays
  bool isEnabled() const { return m_enabled; }

  // The displays hang below the draw root. They stay with the one that they were made under.
  void setDrawRoot(Node* node) { m_drawRoot = dynamic_cast<Group*>(node); }
  void displayWalkzoneMesh(bool show) { display(m_walkZone, show); }
  bool isDisplayWalkzoneMesh() const { return m_walkZone.wanted; }
  void displayGraphMesh(bool show) { display(m_graph, show); }
  bool isDisplayGraphMesh() const { return m_graph.wanted; }

 protected:
  void createNavVisualMeshes();
  void removeNavVisualMeshes();
  void updateMeshesVisibility(bool on);

 private:
  friend Singleton;
  friend class NavoraNavigationConstraint;

  struct Display {
    const char16_t* color;
    void (Navo::NavMesh::*draw)(Navo::IVisualGeometry&) const;
    bool wanted = false;
    kr::Reference<NavMeshVisGeometry> geometry{};
  };

  NavoraManager();
  ~NavoraManager();

  bool finishLoad(Navo::Status status, const Navo::PathData& data);
  void display(Display& display, bool show);
  krLinear::Vector wayDownToFloor(const Point& eye) const;

  kr::vector<kr::Reference<Node>> m_geometry;
  std::unique_ptr<Navo::NavMesh> m_mesh;
  bool m_loadWasTried = false;
  bool m_enabled = false;
  IString m_statusMessage;
  kr::Reference<Group> m_drawRoot;
  Display m_walkZone{u"1.0 0.8 0.2 0", &Navo::NavMesh::showSurface};
  Display m_graph{u"0.8 0.2 0.2 0", &Navo::NavMesh::showGraph};
};

// Ends each step where the manager, if it is enabled, stops the walker. The eye may be at the floor
// or a walker's height above it. It doesn't rise with the floor by itself.
class NavoraNavigationConstraint : public krSupport::NavigationConstraint {
 public:
  void apply(krSupport::NavigationStep& step) override;
};

}  // namespace krScene
