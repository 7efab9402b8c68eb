// A small host. It puts four balls on a ground, or the mesh of an OBJ file that it is called with,
// draws them in real time and traces them, and writes both pictures into the current folder.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>
#include <numbers>
#include <vector>

#include "QVR/Brixtel.h"
#include "QVR/Scripts.h"
#include "geometry/files/MeshObjFile.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krPicture/Picture.h"
#include "platform/graphics/library/Builder.h"
#include "zbq/texture.h"

using namespace QVR;
using namespace QVR::Devices;
using namespace QVR::Graphics;
using Objects::AutoPtr;
using Objects::Intern;
using zbq::Vec3f;
using zbq::Vec4f;

namespace {

// The targets, the projection and save() share this size; save() reads exactly so many pixels from
// a target.
constexpr int kWidth = 800, kHeight = 450;

// How an object looks to the ray tracer: a shader of the library with some of its values set.
class Material : public Brixtel::ARefCountedMaterial {
 public:
  explicit Material(const char* shader) { createNewBrixShader(shader, "brixShaders64"); }
  // Each call returns the material, so that calls can be chained after new. The type of the value
  // picks the overload: a plain 5 or 5.0 converts to float and to bool equally well and doesn't
  // compile, so write 5.0f.
  Material* set(const char* name, float v) { return edit()->setUniform1f(name, v), this; }
  Material* set(const char* name, bool v) { return edit()->setUniform1b(name, v), this; }
  Material* set(const char* name, const Vec3f& v) { return edit()->setUniform3f(name, v), this; }
  Material* set(const char* name, const Vec4f& v) { return edit()->setUniform4f(name, v), this; }

 protected:
  // The constructor has already made the shader, so there is nothing to rebuild; this just reports
  // whether its handle is there.
  bool updateHandle() override { return hasValidHandle(); }

 private:
  zbq::Edit<zbq::Shader> edit() { return zbq::Edit(getActiveShader()); }
};

// What shines on the scene from all around and is mirrored in it: a bright studio with a dark floor
// and one large lamp.
class Studio : public BrixtelShaderInterface::AEnvironment {
 public:
  Studio() {
    const auto picture = std::make_shared<krPicture::Picture>();
    picture->width = 256, picture->height = 128;
    // The lamp's value of 9 lies far above white and would be lost in a picture of bytes.
    picture->isFloat = picture->isLinear = true;
    for (int y = 0; y < picture->height; ++y)
      for (int x = 0; x < picture->width; ++x) {
        // Runs from 1 in the top row through 0 in row 64 to about -0.98 in the last one. The sky
        // so fades from 1 overhead to about 0.36 just above the horizon, and the rows from 64 on
        // are the floor with 0.12.
        const float up = 1 - 2 * float(y) / float(picture->height);
        // Columns 25 to 55 and rows 20 to 36, which is well above the horizon.
        const bool isLamp = std::abs(x - 40) < 16 && std::abs(y - 28) < 9;
        const float light = isLamp ? 9 : up > 0 ? 0.35f + 0.65f * up : 0.12f;
        // Four floats for each pixel, appended row by row, so y has to be the outer loop. Blue is
        // raised by 8 percent for a cool tint.
        picture->floats.insert(picture->floats.end(), {light, light, light * 1.08f, 1});
      }
    m_picture = std::make_shared<zbq::Texture>(picture, zbq::TextureSettings());
    createNewBrixShader("halcyon_Env_Default", "brixShaders64");
    zbq::Edit shader(getActiveShader());
    shader->setUniformTexture2D("reflectionLatlong", m_picture->handle());
    shader->setUniform3f("backgroundColor", {0.55f, 0.6f, 0.66f});
  }

 private:
  // The shader gets no more than the texture's handle, so the texture itself is kept here for as
  // long as the environment lives.
  std::shared_ptr<zbq::Texture> m_picture;
};

// Expects three floats for each vertex in both positions and normals, in the same order, and three
// indices for each triangle; nothing checks this. The caller takes the new mesh into an AutoPtr.
SimpleMesh* makeMesh(AVirtualDevice* device, const std::vector<float>& positions,
                     const std::vector<float>& normals, const std::vector<unsigned>& triangles) {
  VertexBufferBuilder vertices(device);
  vertices.VertexFormat(
      device->Caches()->Formats()->Acquire(Objects::kVertexPosition | Objects::kVertexNormal));
  // The number of vertices comes from the positions alone, so shorter normals would be read past
  // their end.
  vertices.SetVertices(int(positions.size() / 3), positions.data(), normals.data());
  IndexBufferBuilder indices(int(triangles.size()));
  for (const unsigned index : triangles) indices.Add(index);
  return new SimpleMesh(Objects::kTriangleList, vertices.ToVertexBuffer(0, 0, 0),
                        indices.ToIndexBuffer(true, 0, 0, 0), nullptr);
}

// A unit ball about the origin, as a grid of 65 rows from pole to pole and 129 columns. The last
// column repeats the place of the first, so the cells at the seam need no wrapping of their
// indices.
SimpleMesh* makeBall(AVirtualDevice* device) {
  constexpr int kRows = 64, kColumns = 2 * kRows;
  std::vector<float> points;
  std::vector<unsigned> triangles;
  for (int j = 0; j <= kRows; ++j)
    for (int i = 0; i <= kColumns; ++i) {
      // The angle from the +z pole, 0 to pi; the next one goes once around the z axis.
      const float down = std::numbers::pi_v<float> * float(j) / kRows;
      const float round = 2 * std::numbers::pi_v<float> * float(i) / kColumns;
      points.insert(points.end(), {std::sin(down) * std::cos(round),
                                   std::sin(down) * std::sin(round), std::cos(down)});
      // The last row and column have vertices but start no cell.
      if (i == kColumns || j == kRows) continue;
      // A row holds 129 vertices: for j = 1 and i = 2, a is 131 and b, the vertex below it, is
      // 260. Both triangles run counterclockwise seen from outside. At each pole one of the two
      // has no area, as its upper or lower edge shrinks to a point.
      const unsigned a = j * (kColumns + 1) + i, b = a + kColumns + 1;
      triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
    }
  // With a radius of 1 about the origin, each point is its own normal, so one array serves for
  // both.
  return makeMesh(device, points, points, triangles);
}

SimpleMesh* makeGround(AVirtualDevice* device) {
  // The square lies at z = -1, where the unit balls touch it, and loadModel() sets its meshes down
  // at the same height. Its triangles run counterclockwise seen from above.
  return makeMesh(device, {-9, -9, -1, 9, -9, -1, 9, 9, -1, -9, 9, -1},
                  {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1}, {0, 1, 2, 0, 2, 3});
}

// Reads the user's mesh, turns its surface outward and the whole a little, and makes it fill the
// picture, standing on the ground.
bool loadModel(krGeom::CompactMesh& mesh, const char* file) {
  krUtil::Error reason;
  if (!krGeom::meshReadObj(mesh, krString::IString(file, krString::kMultibyte), &reason))
    return std::fprintf(stderr, "%s: %s.\n", file, reason.message()), false;
  // The loops below and makeModel() read exactly three corners for each face.
  krGeom::meshTriangulate(mesh);
  if (!mesh.getNumTriangles()) return std::fprintf(stderr, "%s has no faces.\n", file), false;

  krLinear::AffineMatrixFlt turn, place;
  // The file's x goes to (0.8, 0.6, 0) and its z to (0.6, -0.8, 0), which points mostly at the
  // camera on the -y side. That is a turn of about 37 degrees without mirroring, so the winding
  // stays as it was.
  turn.setFrame({}, {0.8f, 0.6f, 0}, {0, 0, 1}, {0.6f, -0.8f, 0});  // y is up in such files
  krGeom::meshTransform(mesh, turn);
  krLinear::Range3d box;
  // Measured after the turn, since turning changes the extent in x and y.
  mesh.getBoundingBox(box);
  const krLinear::Vector size = box.max - box.min;
  // The largest ratio wins, so the mesh keeps its proportions and fits into 9 by 6 by 4. A size of
  // 90 x 30 x 20 gives 10, 5 and 5, hence a scale of 0.1 and a result of 9 x 3 x 2. The 1e-30
  // prevents a division by zero when all vertices coincide.
  const float scale = float(1 / std::max({size.x / 9, size.y / 6, size.z / 4, 1e-30}));
  // The scaled centre of the box. Taking it away centres the mesh in x and y; in z, half the
  // height is added and 1 subtracted. With z from 10 to 30 and a scale of 0.1 the shift is 1 - 2 -
  // 1 = -2, which brings the bottom from 1 to -1.
  const krLinear::Vector foot = (box.min + size / 2).asVector() * scale;
  place.setFrame({float(-foot.x), float(-foot.y), float(size.z / 2 * scale - foot.z - 1)},
                 {scale, 0, 0}, {0, scale, 0}, {0, 0, scale});
  krGeom::meshTransform(mesh, place);

  // The volume, which is measured from a point behind the mesh: so open ones turn to the camera.
  krGeom::MeshAdjTris around;
  krGeom::meshAdjTris(mesh, around);
  // Neighbours must agree on their winding first; otherwise their shares of the volume would
  // cancel and its sign would mean nothing.
  krGeom::meshMakeOriented(mesh, around);
  double volume = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    krLinear::Vector corners[3];
    for (int i = 0; i < 3; ++i)
      corners[i] =
          mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint() - krLinear::Point(0, 12, -5);
    // Six times the signed volume between the triangle and the point (0, 12, -5). It is positive
    // where the triangle's front faces away from that point. For a closed mesh the sum doesn't
    // depend on the point chosen; for an open one, the side turned away from the point, towards
    // the camera, becomes the front.
    volume += cross(corners[0], corners[1]) * corners[2];
  }
  if (volume < 0) krGeom::meshReverseWinding(mesh, false);
  return true;
}

// Each triangle gets corners of its own, which are smooth only towards triangles of nearly the same
// direction.
SimpleMesh* makeModel(AVirtualDevice* device, krGeom::CompactMesh& mesh) {
  krGeom::MeshAdjTris around;
  krGeom::meshAdjTris(mesh, around);
  // Done here because loadModel() has moved the vertices and may have reversed the triangles; both
  // loops below read these normals.
  krGeom::meshComputeTriangleNormals(mesh);
  std::vector<float> positions, normals;
  std::vector<unsigned> triangles;
  for (int t = 0; t < mesh.getNumTriangles(); ++t)
    for (const int v : mesh.getTriangles()[t].vertices) {
      const krLinear::VectorFlt own = mesh.getTriangleNormals()[t];
      krLinear::VectorFlt normal;
      for (int i = 0; i < around.numTris(v); ++i) {
        const krLinear::VectorFlt other = mesh.getTriangleNormals()[around.triIndices(v)[i]];
        // The product of two unit normals is the cosine of their angle, so 0.8 admits up to about
        // 37 degrees. Faces of a cube meet at a product of 0 and keep a hard edge; strips of a
        // cylinder that differ by 15 degrees give 0.97 and blend. The triangle itself is among
        // those around v, so its own normal counts too.
        if (own * other > 0.8f) normal += other;
      }
      normal = normal / normal.length();
      const krGeom::MeshVertex& p = mesh.getVertices()[v];
      positions.insert(positions.end(), {p.x, p.y, p.z});
      normals.insert(normals.end(), {normal.x, normal.y, normal.z});
      // No vertex is shared any more, so the indices simply count 0, 1, 2 and so on.
      triangles.push_back(unsigned(triangles.size()));
    }
  return makeMesh(device, positions, normals, triangles);
}

// How an object looks in real time: matt, with a highlight, under a lamp and the sky.
AutoPtr<EffectInstance> makeEffect(AVirtualDevice* device, const vec3<float>& color, float gloss) {
  // The sky gives 0.7 to a surface that faces up and 0.2 to one that faces down, and the lamp adds
  // at most 0.5. Gloss isn't multiplied by the colour, so highlights are white; the power of 60
  // keeps them small. The lamp's direction is fixed in this text, apart from the light that main
  // sets up.
  FragmentBuilder look(u"look", R"(float3 look(float3 Nw, float3 Vw, float3 color, float gloss) {
  float3 lamp = normalize(float3(-0.5, -0.6, 0.9));
  float3 light = float3(0.45 + 0.25 * Nw.z) + 0.5 * saturate(dot(Nw, lamp));
  return color * light + gloss * pow(saturate(dot(reflect(-Vw, Nw), lamp)), 60.0);
})");
  look.NotSharable({"color", "gloss"});
  look.Fragment()->Input(Intern(u"color"))->AsFloat3(color);
  look.Fragment()->Input(Intern(u"gloss"))->AsFloat(gloss);
  const AutoPtr<AFragmentEffect> effect(new AFragmentEffect(device));
  effect->Initialize(look.Fragment(), nullptr, nullptr, nullptr, nullptr);
  return AutoPtr<EffectInstance>(effect->NewInstance());
}

AutoPtr<ARenderCamera> makeCamera(const vec3<float>& eye, const vec3<float>& target) {
  // The axes of the view: z towards the target, x to the right and y up. The eye must not look
  // straight up or down, where the cross product with the world's up is zero and can't be
  // normalised.
  const vec3<float> z = normalize(target - eye), x = normalize(cross(z, vec3<float>{0, 0, 1}));
  const vec3<float> y = cross(x, z);
  // The dot products shift the eye to the origin. For the eye (0, -12, 3.2) and the target (0, 0,
  // -0.2), the world's origin comes to lie about 12.4 ahead.
  const mat4<float> view{{x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, -dot(x, eye),
                          -dot(y, eye), -dot(z, eye), 1}};
  return AutoPtr<ARenderCamera>(
      new ARenderCamera(new Objects::SharedMatrix(Objects::ADevMatrix(view)),
                        new Objects::SharedMatrix(Objects::ADevMatrix::ComputeFOVProjection(
                            0.5f, float(kWidth) / kHeight, 0.1f, 100, true))));
}

// Writes the target as a picture. False when that fails or the picture is one flat colour.
bool save(ATarget& target, const char16_t* file) {
  krPicture::Picture picture;
  picture.width = kWidth, picture.height = kHeight;
  int pitch = 0;
  // Rows may lie further apart than their pixels need, so each one is found by the pitch and not
  // by the width.
  const auto* rows = static_cast<const char*>(target.Surface(0)->Lock(kLockRead, &pitch));
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) {
      Vec4f light;
      // Copies 16 bytes for each pixel, so the target has to hold four 32-bit floats, as the
      // colour target in main does.
      std::memcpy(&light, rows + std::ptrdiff_t(pitch) * y + sizeof light * x, sizeof light);
      // Clamped first, as light may exceed 1, then encoded with a gamma of 2.2 and rounded: 0.5
      // becomes 186, and 9 becomes 255.
      for (const float channel : {light.x, light.y, light.z})
        picture.bytes.push_back(
            std::uint8_t(255 * std::pow(std::clamp(channel, 0.0f, 1.0f), 1 / 2.2f) + 0.5f));
      picture.bytes.push_back(255);
    }
  target.Surface(0)->Unlock();
  const auto& bytes = picture.bytes;
  // Compares every byte with the one four places earlier, thus each pixel with its predecessor.
  // Reaching the end without a difference means one flat colour, and then no file is written.
  return std::mismatch(bytes.begin() + 4, bytes.end(), bytes.begin()).first != bytes.end() &&
         krPicture::save(file, picture);
}

}  // namespace

int main(int argc, char** argv) {
  krGeom::CompactMesh model;
  const bool hasModel = argc > 1;
  // Comes before the libraries start, so that a bad file ends the program with nothing to shut
  // down.
  if (hasModel && !loadModel(model, argv[1])) return 1;
  Objects::Toolkit::Initialize();
  ACreationParameters parameters;
  parameters.mDeviceName = Intern(u"VirtualDeviceGL");
  AVirtualDevice* device = Sys::CreateVirtualDevice(parameters);
  if (!device) return std::fprintf(stderr, "There is no OpenGL 4.5 here.\n"), 1;
  Brixtel::BrixtelToolkit::Initialize();

  bool good = true;
  {
    // This inner block ends before the toolkits shut down, so that its smart pointers let go of
    // their objects first.
    device->BeginFrame();
    const AutoPtr<ADrawContext> context(new ADrawContext(device));

    // One world for both: its manager passes all changes on to the ray tracer.
    const AutoPtr<Brixtel::BrixtelWorldWrapper<ARenderList>> world(
        new Brixtel::BrixtelWorldWrapper<ARenderList>);
    Brixtel::BrixtelObjectManagerDelegator<StandardObjectManager> scene(world);
    scene.DrawContext(context);
    scene.Delegation(true);

    const AutoPtr<GraphicScheme> lights(new GraphicScheme);
    const AutoPtr<LightInstance> lamp(new LightInstance(kDirectionalLightKind));
    lamp->LightProperties()->Kind(kDirectionalLightKind);
    lamp->LightProperties()->Color({0.62f, 0.62f, 0.58f});
    // The same direction as in the shader text of makeEffect(), which doesn't read this light.
    // Change both together, or the two pictures are lit from different sides.
    lamp->LightProperties()->Direction(normalize(vec3<float>{-0.5f, -0.6f, 0.9f}));
    lights->AddInstance(lamp);

    // One ball mesh serves all four balls; they differ in their matrix, effect and material.
    const AutoPtr<SimpleMesh> ball(makeBall(device)), ground(makeGround(device));
    const auto add = [&](SimpleMesh* mesh, float x, float y, const vec3<float>& color, float gloss,
                         Material* material) {
      const AutoPtr<EffectInstance> effect(makeEffect(device, color, gloss));
      // The caller has set the values by now. The effect is new for each object, so registering it
      // with the material gives that object its own look in the traced picture.
      material->update();
      Objects::Singleton<Brixtel::BrixtelPalette>::Instance()->Register(effect, material);
      const AutoPtr<GeometryNode> node(new GeometryNode);
      node->RenderGeometry(mesh);
      node->RenderItem()->EffectInst(effect);
      // Moves in x and y alone; the height is already in the meshes.
      node->WorldMatrix(new Objects::SharedMatrix(Objects::ADevMatrix::Translation(x, y, 0)), true);
      node->LocalGraphicScheme(lights);
      scene.AddNode(node);
    };
    add(ground, 0, 0, {0.5f, 0.5f, 0.5f}, 0,
        (new Material("halcyon_Mtl_Ward"))
            ->set("u_diffuseColor", Vec3f(0.45f))
            ->set("u_brdf90Reflectivity", 0.0f));
    const auto addPainted = [&](SimpleMesh* mesh, float x) {
      add(mesh, x, 0, {0.65f, 0.04f, 0.05f}, 0.8f,
          (new Material("halcyon_Mtl_MetallicPaint"))
              ->set("u_baseColor", Vec4f(0.6f, 0.02f, 0.03f, 1))
              ->set("u_baseCurvePower", 5.0f)
              ->set("u_baseRoughValue", 0.3f)
              ->set("u_topcoatEnable", true));
    };
    if (hasModel) {
      addPainted(AutoPtr<SimpleMesh>(makeModel(device, model)), 0);
    } else {
      // The balls stand 2.3 apart in x with a radius of 1, which leaves gaps of about 0.3. The
      // outer two are 0.4 further from the camera.
      add(ball, -3.4f, 0.4f, {0.75f, 0.85f, 0.9f}, 1, new Material("halcyon_Mtl_Dielectric"));
      add(ball, -1.1f, 0, {0.8f, 0.6f, 0.35f}, 0.6f,
          (new Material("halcyon_Mtl_Metal"))
              ->set("u_specularColor", Vec3f(0.95f, 0.62f, 0.38f))
              ->set("u_roughValue", 0.2f)
              ->set("u_glossyValueU", 0.04f)  // brushed: blurred across the lines
              ->set("u_glossyValueV", 0.35f)
              ->set("u_brdf00Reflectivity", 0.8f)
              ->set("u_brdf90Reflectivity", 1.0f)
              ->set("u_brdfCurvePower", 5.0f));
      addPainted(ball, 1.2f);
      add(ball, 3.5f, 0.4f, {0.1f, 0.3f, 0.6f}, 0.1f,
          (new Material("halcyon_Mtl_Ward"))
              ->set("u_diffuseColor", Vec3f(0.08f, 0.25f, 0.55f))
              ->set("u_brdf00Reflectivity", 0.05f)
              ->set("u_brdfCurvePower", 5.0f)
              ->set("u_roughValue", 0.25f));
    }
    // After the last add() and before the first drawing, as both renderers read the same world.
    scene.SyncChanges();

    // A model reaches from -1 up to at most 3, the balls just to 1, so the camera aims higher for
    // a model.
    const AutoPtr<ARenderCamera> camera(
        makeCamera({0, -12, 3.2f}, {0, 0, hasModel ? 0.8f : -0.2f}));
    TargetCache& targets = *device->Caches()->Targets();
    const auto acquire = [&](Objects::EFormat format) {
      return AutoPtr<ATarget>(targets.AcquireTarget(kWidth, kHeight, format, EMultiSampleType(1), 0,
                                                    1, false, 0, false, false, false));
    };
    // Floats, as save() reads them; the tracer writes into this same target later.
    const AutoPtr<ATarget> color(acquire(Objects::kFormatRGBA32F));
    const AutoPtr<ATarget> depth(acquire(Objects::kFormatDepthStencil));

    // In real time.
    ATarget* const drawnTo[] = {color};
    device->SetTargets(1, drawnTo, depth);
    // The same colour as the backgroundColor of the Studio, so that both pictures have a like
    // background.
    device->Clear(kClearColor | kClearDepth, {0.55f, 0.6f, 0.66f, 1}, 1, 0);
    camera->Activate(*context);
    context->GlobalGraphicScheme(lights);
    const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(
        u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent"));
    renderer->Render(*context, world);
    // Takes the targets off the device before save() locks the colour for reading.
    device->SetTargets(0, nullptr, nullptr);
    // A failure is remembered and doesn't stop the run, so the traced picture is still made.
    good &= save(*color, u"show.png");

    // Traced, with 63 rays for each pixel.
    const AutoPtr<Brixtel::BrixtelSingleShotFragment> tracer(
        new Brixtel::BrixtelSingleShotFragment(Brixtel::BrixtelToolkit::Device()));
    tracer->DrawContext(context);
    tracer->Input(Intern(u"world"))->AsWorld(world);
    tracer->Input(Intern(u"camera"))->AsCamera(camera);
    // Tracing overwrites the drawn picture, which therefore had to be saved before.
    tracer->Input(Intern(u"final"))->AsTarget(color);
    tracer->Input(tracer->PARAM_BACKGROUND())
        ->AsObject(new Brixtel::ARefCountedEnvironment(new Studio));
    tracer->GetRenderSettings().TargetRenderLevel(12);
    tracer->GetRenderSettings().ApplySettings();
    tracer->Run();
    good &= save(*color, u"show-raytraced.png");

    // The targets were acquired from the device's cache and go back to it before the frame ends.
    color->EndUse();
    depth->EndUse();
    device->EndFrame();
  }
  // In the reverse order of their start.
  Brixtel::BrixtelToolkit::Shutdown();
  Objects::Toolkit::Shutdown();
  if (!good) return std::fprintf(stderr, "A picture is empty or can't be written.\n"), 1;
  std::puts("show.png\nshow-raytraced.png");
}
