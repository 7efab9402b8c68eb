/*
 * Builds small scenes in memory and renders them to float pixels, by the real-time path in draw or
 * the ray tracer in trace. The free functions make materials and meshes from plain numbers; the
 * Studio fixture holds the context, scene root and shadow manager and connects them to the
 * process-wide Refresh, which is updated for each picture. A test adds nodes and lights to root,
 * calls lookFrom to create the camera, and then draw; trace also needs startTracing first.
 */
#pragma once

#include <chrono>
#include <cmath>
#include <filesystem>
#include <numbers>

#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "drawbridge/effects/EffectFactory.h"
#include "drawbridge/mirror/TestMirror.h"
#include "drawbridge/shadows/ShadowManager.h"
#include "drawbridge/shadows/TestShadows.h"
#include "krOS/TestFolder.h"
#include "krPicture/Picture.h"
#include "qvr/Globals.h"
#include "qvr/raytracing/BrixtelProxy.h"
#include "scene/assets/NacreneParameterGroup.h"
#include "support/application/SystemInformation.h"

// For tests of materials: scenes drawn through the mirror and the effect factory, as a viewer does.
namespace krDrawBridge::studio {

using drawing::Color;
using krLinear::Point;
using krLinear::Vector;
using krScene::Light;
using krSupport::Parameter;
using Material = krScene::Appearance::Material;
using Picture = std::vector<Color>;

// Texts of up to four numbers become numbers, those of twelve a matrix.
struct Value {
  IString name, text;
};
using Values = std::vector<Value>;

inline void setValues(krSupport::ParameterGroup& group, const Values& values) {
  for (const auto& [name, text] : values) {
    // A text with any other character, an exponent included, becomes a string. The count expects a
    // single space between numbers: "0.8 0.25 0.2" has two spaces, so it gets the type two after
    // kDouble. A parameter that exists already is not given a new type; it only receives the text.
    const bool isNumber = viewOf(text).find_first_not_of(u"0123456789.- ") == viewOf(text).npos;
    const int count = 1 + int(std::ranges::count(viewOf(text), u' '));
    const auto type = !isNumber     ? Parameter::kString
                      : count == 12 ? Parameter::kAffineMatrix
                                    : Parameter::Type(Parameter::kDouble + count - 1);
    if (const auto known = group.getParameterByName(name))
      known->setValueAsString(text);
    else
      group.createParameter(name, type, text);
  }
}

inline ParametersRef material(const IString& type, const Values& values = {}) {
  const ParametersRef group = new krSupport::ValueParameterGroup(u"material", type, u"material");
  setValues(*group, values);
  return group;
}

inline Material asset(const IString& kind, const Values& values = {}) {
  static NacreneExt::NacreneAssetLibrary library;  // stays loaded, for the maps
  EXPECT_TRUE(library.library() || library.loadSystemLibrary());
  const Material group = new krScene::NacreneParameterGroup(library.createAsset(kind));
  setValues(*group, values);
  return group;
}

// `at` gives the position and the normal for texture coordinates from 0 to 1. Those serve baked
// occlusion too, and the vertices are as bright as their v.
template <class Surface>
kr::Reference<krScene::MeshGeometry> sheet(int columns, int rows, Surface at) {
  std::vector<double> positions;
  std::vector<float> normals, coordinates;
  std::vector<int> corners;
  for (int row = 0; row <= rows; ++row)
    for (int column = 0; column <= columns; ++column) {
      const float u = float(column) / columns, v = float(row) / rows;
      const auto [position, normal] = at(u, v);
      positions.insert(positions.end(), {position.x, position.y, position.z});
      normals.insert(normals.end(), {float(normal.x), float(normal.y), float(normal.z)});
      coordinates.insert(coordinates.end(), {u, v});
      // Vertices are numbered row by row, with columns + 1 in a row. For one column and one row, i
      // is 0 and above is 2, so the triangles are 0, 1, 3 and 0, 3, 2, both turning the same way.
      // The last row and column start no cell of their own.
      const int i = row * (columns + 1) + column, above = i + columns + 1;
      if (row < rows && column < columns)
        corners.insert(corners.end(), {i, i + 1, above + 1, i, above + 1, above});
    }
  const kr::Reference<krScene::MeshGeometry> node = new krScene::MeshGeometry;
  krSupport::GeometryData& data = *node->getGeometryData();
  data.createMesh(positions.data(), int(positions.size() / 3));
  krGeom::CompactMesh& mesh = *data.compactMeshes().back();
  mesh.copyTriangles(int(corners.size() / 3), corners.data());
  mesh.allocNormalArray();
  std::ranges::copy(normals, mesh.getNormalsRaw());
  std::ranges::copy(coordinates, mesh.allocAttributes(krGeom::CompactMesh::UVsName, 2)->asFloat());
  std::ranges::copy(coordinates, mesh.allocAttributes("occlusion_uvs", 2)->asFloat());
  float* const colors = mesh.allocAttributes(krGeom::CompactMesh::ColoursName, 4)->asFloat();
  // There are four values for each vertex but two coordinates: i / 4 is the vertex, and * 2 + 1
  // leads to its v. For i = 6 that is coordinates[3], the v of vertex 1. Alpha gets the same
  // value.
  for (std::size_t i = 0; i < 2 * coordinates.size(); ++i) colors[i] = coordinates[i / 4 * 2 + 1];
  data.setLoadState(krSupport::GeometryData::kLoaded);
  return node;
}

// Faces up, with u along x and v along y.
inline kr::Reference<krScene::MeshGeometry> square(double side) {
  return sheet(1, 1, [&](double u, double v) {
    return std::pair(Point((u - 0.5) * side, (v - 0.5) * side, 0), Vector(0, 0, 1));
  });
}

// The middle of its texture faces -y.
inline kr::Reference<krScene::MeshGeometry> ball(const Point& centre, double radius) {
  return sheet(32, 16, [&](double u, double v) {
    // u = 0.5 gives an angle of pi and so the normal (0, -1, 0); u = 0.75 gives +x, so the texture
    // runs to the right for a viewer at -y. v = 0 is the lower pole. The first and last columns
    // share positions but not u, which keeps the texture from running backwards at the seam.
    const double around = 2 * std::numbers::pi * u, up = std::numbers::pi * (v - 0.5);
    const Vector normal(-std::sin(around) * std::cos(up), std::cos(around) * std::cos(up),
                        std::sin(up));
    return std::pair(centre + normal * radius, normal);
  });
}

// While it lives, what the graphics layer reports is noted and fails no test.
struct Reports : IErrorHandler {
  // The field former is initialized before this body runs, so it holds the handler that was set
  // until now. Nested objects must end in reverse order, or the wrong handler is put back.
  Reports() { ObjModel::ErrorHandler(this); }
  ~Reports() override { ObjModel::ErrorHandler(former); }
  void LogError(KString*, KString*, KString* message, KString*, const char16_t*, int) override {
    messages.push_back(QVR::OS::wcstombs(message->String()));
  }

  IErrorHandler* const former = ObjModel::ErrorHandler();
  std::vector<std::string> messages;
};

class Studio : public testing::Test {
 protected:
  Studio() {
    krQVR::Globals::instance();
    QVR::Brixtel::BrixtelToolkit::Initialize();
    Refresh& refresh = Refresh::instance();
    refresh.setVirtualDevice(drawing::device(), context);
    refresh.setScene(root);
    refresh.setShadowManager(shadows);
    shadows->setWorldManager(&refresh.getWorldManager());
    root->setUniqueId(u"root");
  }
  ~Studio() override {
    // Members outlive this body, so the tracer is let go by hand while Refresh and the toolkit it
    // was made with are still up. The switch is reset because later tests in the process share it.
    tracer = nullptr;
    Refresh::destruct();
    QVR::Brixtel::BrixtelToolkit::Shutdown();
    krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", false);
  }

  // `color` gives each pixel from u and v, with v = 1 at the top. Each file is newer than the last.
  template <class Paint>
  IString pictureFile(const std::string& name, int width, int height, Paint color) {
    const bool isLight = name.ends_with(".hdr");
    krPicture::Picture picture{width, height, isLight, isLight, {}, {}};
    for (int row = 0; row < height; ++row)
      for (int x = 0; x < width; ++x) {
        // Samples pixel centres from the top row down: for a height of 64, row 0 has v = 0.992.
        // Unless the name ends in .hdr, values are cut to the range from 0 to 1 and stored as
        // bytes, so 0.5 becomes 127.
        const Color c = color((x + 0.5f) / width, 1 - (row + 0.5f) / height);
        for (int i = 0; i < 4; ++i)
          picture.isFloat ? picture.floats.push_back(c[i])
                          : picture.bytes.push_back(std::uint8_t(std::clamp(c[i], 0.f, 1.f) * 255));
      }
    const IString file = folder.path(IString(name.c_str(), krString::kUTF8));
    EXPECT_TRUE(krPicture::save(file.asWChar(), picture));
    const std::filesystem::path path = file.asUTF8();
    // Files written in quick succession could carry equal times. The growing shift, one second for
    // the first file and two for the second, sets them apart even when a name is used again.
    last_write_time(path, last_write_time(path) + std::chrono::seconds(++m_numPictures));
    return file;
  }

  kr::Reference<Light> addLight(const IString& id, Light::LightType type, const Vector& from,
                                const Values& values) {
    const kr::Reference<Light> light = new Light;
    light->setUniqueId(id);
    light->setLightType(type);
    // For a directional light the direction points from the origin to the light, for the others
    // from the light to the origin.
    light->setLightDirection(krLinear::Normal(type == Light::kDirectionalLight ? from : -from));
    light->setLightPosition(Point::origin + from);
    setValues(*light->attributes(), values);
    root->insertChild(light);
    return light;
  }

  void lookFrom(const vec3<float>& eye, const vec3<float>& target, const vec3<float>& up) {
    // x points right, y up and z ahead. up must not be parallel to the line of sight, or the cross
    // product is zero and has no direction. The last four numbers of the matrix move the eye to
    // the origin.
    const vec3<float> z = normalize(target - eye), x = normalize(cross(z, up)), y = cross(x, z);
    const mat4<float> view{{x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, -dot(x, eye),
                            -dot(y, eye), -dot(z, eye), 1}};
    camera = new ARenderCamera(
        new SharedMatrix(ADevMatrix(view)),
        new SharedMatrix(ADevMatrix::ComputeFOVProjection(0.6f, 1, 10, 2000, true)));
    shadows->setSceneCamera(camera);
  }

  Picture draw(int size, const Color& background) {
    Sys::NextFrameStamp();
    Refresh& refresh = Refresh::instance();
    refresh.getWorldManager().updateConsolidation();
    // Changes to the scene reach the mirrored world here, so this comes before the shadows are
    // prepared and before that world is rendered.
    refresh.update();
    shadows->prepareShadows();
    const drawing::Canvas canvas(background, size);
    krQVR::AttachSystemShaderParameters(context, krQVR::Globals::instance().getGlobalParameters());
    ScriptInterpreter(context).RenderFragment(m_script, camera,
                                              refresh.getWorldManager().getWorld(kDefaultWorld, 0));
    return canvas.pixels();
  }

  // From now on the ray tracer follows the scene.
  void startTracing() {
    auto* const device = QVR::Brixtel::BrixtelToolkit::Device();
    tracer = new krQVR::BrixtelProxy(device, new QVR::Brixtel::BrixtelSingleShotFragment(device),
                                     context);
    tracer->enable(true);
    tracer->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
    tracer->setRTRefineImageLevels(4);
    Refresh::instance().setRTUpdateMode(true);
    Refresh::instance().setRTEnabled(true);
  }

  Picture trace(int size, const Color& background) {
    Sys::NextFrameStamp();
    Refresh& refresh = Refresh::instance();
    refresh.update();
    const drawing::Canvas canvas(background, size);
    tracer->setClearColor(background);
    tracer->update();
    tracer->updateWorld(refresh.getWorldManager().getWorld(kDefaultWorld, 0), nullptr);
    auto* const fragment = queryAs<QVR::Brixtel::ABrixtelFragment>(tracer->getFragment());
    // The inputs are set for each picture, since the canvas is new each time and lookFrom may have
    // replaced the camera.
    krQVR::setInput(fragment, u"camera", camera);
    krQVR::setInput(fragment, u"final", canvas.target());
    fragment->Run();
    return canvas.pixels();
  }

  const krOS::TestFolder folder;
  const AutoPtr<ADrawContext> context{drawing::newContext()};
  const kr::Reference<ShadowManager> shadows = new ShadowManager(context);
  const kr::Reference<krScene::Group> root = new krScene::Group;
  AutoPtr<ARenderCamera> camera;
  kr::Reference<krQVR::BrixtelProxy> tracer;

 private:
  static AFragment* newScript() {
    krQVR::ScriptFragmentBuilder builder;
    builder.start(Intern(u"studioScript"));
    // Draws the world first, while transparent shapes are gathered in the list clear; these are
    // then sorted by depth for the camera and blended over the finished opaque picture. Nothing is
    // culled, so back faces are drawn too.
    builder.addScript(
        "SetCamera @camera\n"
        "Declare clear TraversalStateList\n"
        "Declare states stateSetter\n"
        "SetRenderer ScriptPipeRenderer "
        "DrawFilterAgent,RealizeBoxAgent,SwapAgent,TransparencyAgent,DrawAgent\n"
        "SetRenderParameter ScriptPipeRenderer TransparencyList clear\n"
        "SetStateCommand SetRenderState states FillNoCull\n"
        "SetStateCommand SetRenderState states ZLessEqual\n"
        "SetStateCommand CommitNewState states\n"
        "Render @world\n"
        "SetStateCommand SetRenderState states BlendMultOver\n"
        "SetStateCommand CommitNewState states\n"
        "SetRenderer ScriptPipeRenderer DrawAgent\n"
        "Call VE_SortRenderListByZ clear @camera\n"
        "Render clear\n");
    builder.create();
    return krQVR::CreateFragment(Intern(u"studioScript"));
  }

  const AutoPtr<AFragment> m_script{newScript()};
  int m_numPictures = 0;
};

}  // namespace krDrawBridge::studio
