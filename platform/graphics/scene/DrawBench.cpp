#include "QVR/Scripts.h"
#include "platform/graphics/device/DeviceData.h"
#include "tools/Compare.h"

// The layer against a loop of bare GL calls that draws the same meshes with one program.
namespace QVR::Graphics {
namespace {

AVirtualDevice* device() {
  static AVirtualDevice* const made = [] {
    Toolkit::Initialize();
    ACreationParameters parameters;
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    return Sys::CreateVirtualDevice(parameters);
  }();
  return made;
}

// A square of side x side x 2 triangles.
SimpleMesh* grid(int side) {
  std::vector<float> positions;
  IndexBufferBuilder indices(side * side * 6);
  for (int y = 0; y <= side; ++y)
    for (int x = 0; x <= side; ++x) {
      positions.insert(positions.end(), {float(x) / side, float(y) / side, 0});
      const unsigned a = y * (side + 1) + x, b = a + side + 1;
      if (x < side && y < side)
        for (const unsigned i : {a, a + 1, b + 1, a, b + 1, b}) indices.Add(i);
    }
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(FormatCache().Acquire(kVertexPosition));
  vertices.SetVertices(int(positions.size() / 3), positions.data());
  return new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 1, 4),
                        indices.ToIndexBuffer(true, 0, 1, 4), nullptr);
}

struct Scene {
  Scene(int nodes, int side, int colors, bool merged) {
    if (merged) world = new LODConsolidatedWorld;
    const AutoPtr<SimpleMesh> mesh(grid(side));
    std::vector<AutoPtr<EffectInstance>> looks;
    for (int i = 0; i < colors; ++i) {
      auto* look = static_cast<SolidEffectInstance*>(
          AcquireEffect(device(), Intern(u"Stock_Solid"))->NewInstance());
      look->Color(float(i) / colors, 0.5f, 1);
      looks.emplace_back(look);
    }
    const int row = std::max(int(std::sqrt(nodes)), 1);
    for (int i = 0; i < nodes; ++i) {
      auto* node = new GeometryNode;
      node->RenderGeometry(mesh->Clone());
      node->RenderItem()->EffectInst(looks[i % colors]);
      node->WorldMatrix(new SharedMatrix(ADevMatrix::Translation(float(i % row) - row / 2.0f,
                                                                 float(i / row) - row / 2.0f, 0)),
                        true);
      world->AddNode(node);
    }
    const mat4<float> view{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, float(row), 1}};
    camera = new ARenderCamera(
        new SharedMatrix(ADevMatrix(view)),
        new SharedMatrix(ADevMatrix::ComputeFOVProjection(1.2f, 1, 0.1f, 1000, true)));
  }
  AutoPtr<AWorld> world{new ARenderList};
  AutoPtr<ARenderCamera> camera;
};

GLuint bareProgram() {
  const auto stage = [](GLenum kind, const char* text) {
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    return shader;
  };
  const GLuint program = glCreateProgram();
  glAttachShader(program, stage(GL_VERTEX_SHADER, R"(#version 450 core
layout(location = 0) in vec3 position;
layout(location = 0) uniform mat4 world;
layout(location = 1) uniform mat4 view;
void main() { gl_Position = view * (world * vec4(position, 1.0)); })"));
  glAttachShader(program, stage(GL_FRAGMENT_SHADER, R"(#version 450 core
layout(location = 0) out vec4 color;
void main() { color = vec4(0.2, 0.5, 1.0, 1.0); })"));
  glLinkProgram(program);
  return program;
}

GLuint arrayOf(const SimpleMesh& mesh) {
  GLuint array;
  glCreateVertexArrays(1, &array);
  glEnableVertexArrayAttrib(array, 0);
  glVertexArrayAttribFormat(array, 0, 3, GL_FLOAT, GL_FALSE, 0);
  glVertexArrayAttribBinding(array, 0, 0);
  const GlRoom& points = mesh.VertexBuffer()->Upload(*device());
  glVertexArrayVertexBuffer(array, 0, points.buffer->Id(), GLintptr(points.offset), 12);
  glVertexArrayElementBuffer(array, mesh.IndexBuffer()->Upload(*device()).buffer->Id());
  return array;
}

void run(const char* name, double atMost, int nodes, int side, int colors, int size,
         bool merged = false) {
  Scene scene(nodes, side, colors, merged);
  TargetCache& targets = *device()->Caches()->Targets();
  const auto target = [&](EFormat format) {
    return targets.AcquireTarget(size, size, format, kMultiSampleNone, 0, 1, false, 0, false, false,
                                 false);
  };
  ATarget* const color = target(kFormatBGRA8);
  ATarget* const depth = target(kFormatDepthStencil);
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(
      u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,TextureAgent,DrawAgent"));
  const auto begin = [&] {
    device()->BeginFrame();
    device()->SetTargets(1, &color, depth);
    device()->Clear(kClearColor | kClearDepth, {}, 1, 0);
  };
  const auto end = [] {
    glFinish();
    device()->EndFrame();
  };

  struct Draw {
    GLuint array;
    const void* indices;
    GLsizei count;
    mat4<float> world;
  };
  std::vector<Draw> draws;
  IWorldIterator* all = scene.world->GetIterator(kStoredOrder);
  const auto collect = [&](auto& self, IWorldIterator* iterator) -> void {
    while (ISpatialNode* node = iterator->MoveNext()) {
      if (IWorldIterator* children = node->GetIterator(kStoredOrder)) {
        self(self, children);
        children->Delete();
      } else if (auto* geometry = dynamic_cast<GeometryNode*>(node)) {
        auto& mesh = static_cast<SimpleMesh&>(*geometry->RenderGeometry());
        const std::size_t indices = mesh.IndexBuffer()->Upload(*device()).offset;
        draws.push_back({arrayOf(mesh), reinterpret_cast<const void*>(indices),
                         mesh.IndexBuffer()->IndexCount(),
                         geometry->WorldMatrix()->mMatrix.mMatrix});
      }
    }
  };
  collect(collect, all);
  all->Delete();
  static const GLuint program = bareProgram();
  const mat4<float> both =
      scene.camera->ViewMatrix()->mMatrix.mMatrix * scene.camera->ProjMatrix()->mMatrix.mMatrix;

  bench::compare(
      name, atMost,
      [&] {
        begin();
        scene.camera->Activate(*context);
        renderer->Render(*context, scene.world);
        end();
      },
      [&] {
        begin();
        device()->Data().BindTargets();
        device()->Data().ApplyStates();
        GLint oldProgram, oldArray;
        glGetIntegerv(GL_CURRENT_PROGRAM, &oldProgram);
        glGetIntegerv(GL_VERTEX_ARRAY_BINDING, &oldArray);
        glUseProgram(program);
        glUniformMatrix4fv(1, 1, GL_FALSE, both.m);
        for (const Draw& draw : draws) {
          glBindVertexArray(draw.array);
          glUniformMatrix4fv(0, 1, GL_FALSE, draw.world.m);
          glDrawElements(GL_TRIANGLES, draw.count, GL_UNSIGNED_SHORT, draw.indices);
        }
        glUseProgram(oldProgram);
        glBindVertexArray(oldArray);
        end();
      });
  color->EndUse();
  depth->EndUse();
}

}  // namespace
}  // namespace QVR::Graphics

int main() {
  using QVR::Graphics::run;
  run("500,000 triangles in 100 meshes", 1.2, 100, 50, 1, 800);
  run("1,000 small meshes of 10 colours", 2, 1000, 2, 10, 100);
  run("10,000 small meshes of 10 colours", 2, 10000, 2, 10, 100);
  run("the same, merged", 1, 10000, 2, 10, 100, true);
}
