/*
 * Carries typed parameter values into the uniforms of a native shader. UniformTable makes one
 * parameter for each row and enters it into the owner's container, where it can be changed by
 * name; upload later hands the current values to a UniformWriter. MappedTexture does the same for
 * a picture with its matrices and repeats. Both end in the writer, which picks the native call by
 * the type held.
 */
#include "drawbridge/raytracing/instances/Uniforms.h"

namespace krDrawBridge::RayTracing {
namespace {

// Visitor for UniformValue. A type added to the variant needs its own overload here, or it could
// be converted silently to another one.
struct Setter {
  zbq::Shader& shader;
  const char* name;

  void operator()(bool value) const { shader.setUniform1b(name, value); }
  void operator()(int value) const { shader.setUniform1i(name, value); }
  void operator()(float value) const { shader.setUniform1f(name, value); }
  void operator()(const Vec2f& value) const { shader.setUniform2f(name, value); }
  void operator()(const Vec3f& value) const { shader.setUniform3f(name, value); }
  void operator()(const Vec4f& value) const { shader.setUniform4f(name, value); }
  void operator()(const Mat3f& value) const { shader.setUniform3x3f(name, false, value); }
  void operator()(const Mat4f& value) const { shader.setUniform4x4f(name, false, value); }
};

// kClamp ends in the border colour, while kEdge goes on with the rim of the picture.
int wrapOf(TextureRepeat repeat) {
  return repeat == TextureRepeat::kRepeat ? TextureSettings::kRepeat
         : repeat == TextureRepeat::kEdge ? TextureSettings::kEdge
                                          : TextureSettings::kBorder;
}

}  // namespace

void UniformWriter::set(const char* uniform, const UniformValue& value) {
  std::visit(Setter{*m_edit.operator->(), uniform}, value);
}

void UniformWriter::setColor(const char* uniform, const Vec3f& displayColor) {
  set(uniform, AShader::linearizeColor(displayColor));
}

bool UniformWriter::setTexture(const char* uniform, const ParameterTexture& picture,
                               const TextureSettings& settings) {
  const TextureRef texture = createTextureFromParameter(picture.getLinkedTexture(), settings);
  // Binding comes first, so that an empty texture reaches bindTexture too; the result is true only
  // if there is a picture as well.
  return krQVR::bindTexture(m_shader, uniform, texture) && texture.valid();
}

UniformTable::UniformTable(ParameterContainer* owner, std::span<const UniformRow> rows)
    : m_rows(rows) {
  m_parameters.reserve(rows.size());  // the owner keeps their addresses
  for (const UniformRow& row : rows)
    std::visit(
        [&]<class T>(const T& initial) {
          // The type held follows the row's initial value: 0.7f makes a float parameter, Vec3f(0)
          // a vector.
          auto& added = m_parameters.emplace_back(std::in_place_type<ShaderParameter<T>>, initial);
          owner->addParameter(row.name, &std::get<ShaderParameter<T>>(added));
        },
        row.initial);
}

void UniformTable::upload(UniformWriter& shader) const {
  // The constructor added the parameters in row order, so i means the same in both lists.
  for (std::size_t i = 0; i < m_rows.size(); ++i) {
    const UniformRow& row = m_rows[i];
    // Such a row must hold a Vec3f, or std::get throws, and must name a uniform, since null is
    // tested only in the other branch.
    if (row.conversion == UniformRow::kDisplayColor)
      shader.setColor(row.uniform, std::get<ShaderParameter<Vec3f>>(m_parameters[i]).value);
    else if (row.uniform)
      std::visit([&](const auto& held) { shader.set(row.uniform, held.value); }, m_parameters[i]);
  }
}

MappedTexture::MappedTexture(ParameterContainer* owner, const std::string& channel)
    : m_picture(owner, (channel + "_texture").c_str()),
      m_projection(owner, (channel + "_projection").c_str(), 0),
      m_projectionMatrix(owner, (channel + "_proj_matrix").c_str(), {}),
      m_uvMatrix(owner, (channel + "_uv_matrix").c_str(), {}),
      m_angularRepeat(owner, (channel + "_angular_repeat").c_str(), 1),
      m_repeatU(owner, (channel + "_repeat_u").c_str(), TextureRepeat::kRepeat),
      m_repeatV(owner, (channel + "_repeat_v").c_str(), TextureRepeat::kRepeat) {}

// The projection isn't written here; the caller has to pass on projection() itself.
bool MappedTexture::upload(UniformWriter& shader, const std::string& prefix, const Vec4f& border,
                           bool holdsDisplayColors) const {
  const float borderColor[] = {border.x, border.y, border.z, border.w};
  shader.set((prefix + "TextureMatrix").c_str(), *m_projectionMatrix);
  shader.set((prefix + "UVMatrix").c_str(), *m_uvMatrix);
  shader.set((prefix + "AngularRepeat").c_str(), *m_angularRepeat);
  return shader.setTexture((prefix + "Texture").c_str(), m_picture,
                           {.wrapU = wrapOf(*m_repeatU),
                            .wrapV = wrapOf(*m_repeatV),
                            .borderColor = borderColor,
                            .linearize = holdsDisplayColors});
}

}  // namespace krDrawBridge::RayTracing
