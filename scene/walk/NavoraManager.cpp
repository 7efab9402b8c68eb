/*
 * Creates or loads a navigation mesh and holds a walker to it. Creation feeds the added nodes to
 * the generator and writes the result to a file; loading reads such a file. Both paths end in
 * finishLoad, the one place that sets m_mesh, and which then makes the displays. The constraint
 * moves a step from the eye down to the floor, asks canGo how far it gets, and applies the
 * difference to the eye. The walker's sizes lie in sConfig, outside the manager.
 */
#include "scene/walk/NavoraManager.h"

#include "Navo/Navo.h"
#include "scene/walk/LumivistInputProducer.h"
#include "support/application/ApplicationSettings.h"

namespace krScene {
namespace {

constexpr Navo::CoordSystem kCoordinates{.unitsPerMeter = 100};
constexpr const char* kSectorName = "LumivistSector";

// Lengths are in metres, unlike the points of the scene. The generator sees the values at
// creation, whereas canGo and wayDownToFloor read them at each call.
Navo::GeneratorConfig sConfig = {.EntityHeight = 1.7f,
                                 .EntityRadius = 0.2f,
                                 .StepMax = 0.4f,
                                 .SlopeMax = 46,
                                 .BackFaceTriangleWalkable = true,
                                 .RasterPrecision = 0.2f,
                                 .MostHalvings = 2,
                                 .CellSize = 20,
                                 .UseAltitudeTolerance = true,
                                 .AltitudeToleranceSamplingStep = 0.3f,
                                 .VerticalAccuracy = 0.5f,
                                 .MinConnectedSurface = 10};

// In metres: a height of 1.7 gives 0.85. The ranges around the eye and around the feet then just
// meet, so a floor between the two is found from one of them.
double verticalTolerance() { return sConfig.EntityHeight / 2; }

// An empty working directory stands for the current one, which gives "./LumivistSector.PathData".
krString::IString pathDataFile() {
  const krString::IString& folder =
      krSupport::ApplicationSettings::instance().getWorkingDirectory();
  krString::IString path;
  path.format(u"%S/%s.PathData", folder.isEmpty() ? u"." : folder.asWChar(), kSectorName);
  return path;
}

// The host hears of the outcome through the status message alone.
class NullLogger : public Navo::ILogBridge {
  void error(const char*) override {}
  void warning(const char*) override {}
};

}  // namespace

NavoraManager::NavoraManager() { Navo::setLogBridge(std::make_unique<NullLogger>()); }
// The draw root may outlive the manager, so the displays have to be taken out of it.
NavoraManager::~NavoraManager() { clearPathData(); }

void NavoraManager::setHeight(float height) { sConfig.EntityHeight = height; }
void NavoraManager::setRadius(float radius) { sConfig.EntityRadius = radius; }

krString::IString NavoraManager::getVersion() const {
  return {Navo::getVersion(), krString::kUTF8};
}

// Null is dropped here because the producer calls accept on its nodes without a check.
void NavoraManager::addGeometry(Node* node) {
  if (node) m_geometry.append(node);
}

bool NavoraManager::createNavigationMesh() {
  clearPathData();
  if (m_geometry.isEmpty()) return false;
  LumivistInputProducer producer;
  // The exchange empties the list before generation starts, so a failed attempt uses up the nodes
  // too.
  for (const kr::Reference<Node>& node : std::exchange(m_geometry, {})) producer.addNode(node);

  Navo::PathData data;
  Navo::Status status = Navo::generate(producer, sConfig, kCoordinates, data);
  // A failed write makes the whole creation fail. If it succeeds, the mesh is still built from the
  // data in memory, not from the file.
  if (status == Navo::kSuccess) status = data.write(pathDataFile());
  if (status == Navo::kSuccess) return finishLoad(status, data);
  m_statusMessage.format(u"Mesh generation failed. Status = %d", static_cast<int>(status));
  return false;
}

bool NavoraManager::loadNavigationMesh(const IString& path) {
  clearPathData();
  Navo::PathData data;
  return finishLoad(data.read(path), data);
}

bool NavoraManager::finishLoad(Navo::Status status, const Navo::PathData& data) {
  // Set for failures too: from now on canGo grants the full way when there is no mesh.
  m_loadWasTried = true;
  // Built aside, so that m_mesh is set only once the build has succeeded. Both callers have
  // cleared the old mesh, so a failure leaves none.
  auto mesh = std::make_unique<Navo::NavMesh>(kCoordinates);
  if (status == Navo::kSuccess) status = mesh->build(data);
  if (status != Navo::kSuccess) {
    m_statusMessage.format(u"Path data load failed. Status = %d", static_cast<int>(status));
    return false;
  }
  m_mesh = std::move(mesh);
  m_statusMessage.format(u"Path data generation successful: %d vertices.",
                         m_mesh->graphVertexCount());
  // Has to follow the move, as it does nothing without m_mesh.
  createNavVisualMeshes();
  return true;
}

void NavoraManager::clearPathData() {
  removeNavVisualMeshes();
  m_mesh.reset();
}

// Since the result is true in each case, a caller who relies on the reached point should ask
// hasPathData first, as the constraint does.
bool NavoraManager::canGo(const Point& from, const Point& to, Point& reached) const {
  if (m_mesh)
    reached = m_mesh->moveStraight(from, to, sConfig.EntityRadius, verticalTolerance());
  else if (m_loadWasTried)
    reached = to;
  return true;
}

// Nothing, or the walker's height: whichever brings the eye nearer to a surface. Merely trying the
// eye first would put a walker under a low ceiling onto the floor above.
krLinear::Vector NavoraManager::wayDownToFloor(const Point& eye) const {
  // Needs a mesh. With the height of 1.7 m the vector is 170 units down.
  const krLinear::Vector down(0, 0, -sConfig.EntityHeight * kCoordinates.unitsPerMeter);
  const auto atEye = m_mesh->distanceToSurface(eye, verticalTolerance());
  const auto atFeet = m_mesh->distanceToSurface(eye + down, verticalTolerance());
  // An empty distance means no surface within the tolerance. An eye 170 above the floor finds it
  // at the feet and gets the way down; an eye on the floor finds it at once and gets zero. A tie
  // goes to the feet. With no surface near either, the result is zero.
  return atFeet && (!atEye || *atFeet <= *atEye) ? down : krLinear::Vector();
}

void NavoraManager::enable(bool on) {
  // Only a change touches the displays, so one that was requested while the constraint is off
  // stays visible until it is switched on and off again.
  if (on != m_enabled) updateMeshesVisibility(on);
  m_enabled = on;
}

void NavoraManager::updateMeshesVisibility(bool on) {
  for (const Display* display : {&m_walkZone, &m_graph})
    if (display->geometry) display->geometry->setVisible(on && display->wanted);
}

void NavoraManager::display(Display& display, bool show) {
  // Stored first because createNavVisualMeshes reads it. Without a draw root or mesh the wish just
  // stays here until finishLoad makes the displays.
  display.wanted = show;
  if (display.geometry)
    display.geometry->setVisible(show);
  else
    createNavVisualMeshes();
}

void NavoraManager::createNavVisualMeshes() {
  if (!m_drawRoot || !m_mesh) return;
  // Both displays are made anew, so the old ones must go first or they would hang below the root
  // twice.
  removeNavVisualMeshes();
  for (Display* display : {&m_walkZone, &m_graph}) {
    if (!display->wanted) continue;
    display->geometry = new NavMeshVisGeometry;
    // Must come before the drawing, as end() makes the material from this colour.
    display->geometry->setColor(display->color);
    (*m_mesh.*display->draw)(*display->geometry);
    m_drawRoot->insertChild(display->geometry->getNode());
  }
}

void NavoraManager::removeNavVisualMeshes() {
  if (!m_drawRoot) return;
  // The exchange clears the reference while removing the node, so a repeated call finds nothing to
  // do.
  for (Display* display : {&m_walkZone, &m_graph})
    if (const auto geometry = std::exchange(display->geometry, nullptr))
      m_drawRoot->removeChild(geometry->getNode());
}

void NavoraNavigationConstraint::apply(krSupport::NavigationStep& step) {
  const NavoraManager& manager = NavoraManager::instance();
  // Without a mesh the step stays as it is; wayDownToFloor would dereference a null pointer.
  if (!manager.isEnabled() || !manager.hasPathData()) return;
  const krLinear::Vector down = manager.wayDownToFloor(step.start);
  const krLinear::Point target = step.end + down;
  krLinear::Point reached;
  manager.canGo(step.start + down, target, reached);
  // Only the shortfall is added, which keeps the eye at its height. If a step should end at (100,
  // 0, 170), its target on the floor is (100, 0, 0); if the walker reaches (40, 0, 0), the end
  // moves by -60 to (40, 0, 170).
  step.end += reached - target;
}

}  // namespace krScene
