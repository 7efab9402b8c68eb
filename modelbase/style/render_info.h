/*
 * Flattens the look of one side of a surface, or of a curve, into a record that a display can
 * query without walking through styles, shaders and materials. The constructors of the two derived
 * classes do the extraction, and afterwards the record just answers questions. A single source tag
 * tells where the data came from, while each property carries its own defined flag or texture
 * pointer. The record keeps no pointer to the node, so a node that changes later needs a new
 * record. The textures it hands out must outlive their use by the caller.
 */
#pragma once

#include <array>

#include "krString/IString.h"

namespace krModelDefn {

// Declarations are enough here, because these types appear just as pointers and references. Code
// that looks into a texture has to include the header of its class itself.
class colour_assignment;
class entity;
class scene_node;
class surface_material;
class texture_colour_channel;
class texture_value_channel;
class value_assignment;

// The constant colour of an assignment, or false when it has none. Alpha is 0 unless the colour has
// a constant alpha channel.
bool getRGBA(const colour_assignment* assignment, float* rgba);
bool getValue(const value_assignment* assignment, float& value);

// How a scene node looks, as one flat record for a display. The textures are borrowed from the
// node's materials. For what is not defined, getters answer false or null and store nothing.
class extract_renderInfo {
 public:
  // Stays false when the node has a style but nothing usable in it, such as a curve style without
  // a colour.
  bool isAnythingDefined() const { return m_source != Source::kNothing; }
  bool isSurfaceMaterial() const { return m_source == Source::kSurfaceMaterial; }
  bool isSurfaceStyle() const { return m_source == Source::kSurfaceStyle; }
  bool isCurveStyle() const { return m_source == Source::kCurveStyle; }

  // This and getName() return references to members, so they are valid no longer than the record
  // itself.
  const krString::CString& getShaderType() const { return m_shaderType; }  // "step" for styles
  const krString::IString& getName() const { return m_name; }
  bool isFrontSide() const { return m_front; }

  bool isColourDefined() const { return m_colour.defined; }
  // The array needs room for four floats, in the order red, green, blue, alpha. This is the
  // material's diffuse colour, or the plain colour of a style.
  bool getColour(float* rgba) const { return m_colour.get(rgba); }
  const texture_colour_channel* getColourTexture() const { return m_colour.texture; }

  bool isSpecularDefined() const { return m_specular.defined; }
  bool getSpecular(float* rgba) const { return m_specular.get(rgba); }
  const texture_colour_channel* getSpecularTexture() const { return m_specular.texture; }

  bool isReflectionDefined() const { return m_reflection.defined; }
  bool getReflection(float* rgba) const { return m_reflection.get(rgba); }
  const texture_colour_channel* getReflectionTexture() const { return m_reflection.texture; }

  // Transparency is kept as a colour with four components, not as a single number like the
  // exponent or the reflectivity.
  bool isTransparencyDefined() const { return m_transparency.defined; }
  bool getTransparency(float* rgba) const { return m_transparency.get(rgba); }
  const texture_colour_channel* getTransparencyTexture() const { return m_transparency.texture; }

  bool isEmissionDefined() const { return m_emission.defined; }
  bool getEmission(float* rgba) const { return m_emission.get(rgba); }
  const texture_colour_channel* getEmissionTexture() const { return m_emission.texture; }

  bool isAmbientDefined() const { return m_ambient.defined; }
  bool getAmbient(float* rgba) const { return m_ambient.get(rgba); }
  const texture_colour_channel* getAmbientTexture() const { return m_ambient.texture; }

  // The two maps have no constant to fall back on and therefore no defined flag; null means that
  // there is none.
  const texture_colour_channel* getBumpMap() const { return m_bumpMap; }
  const texture_colour_channel* getDisplacementMap() const { return m_displacementMap; }

  bool isDiffuseValueDefined() const { return m_diffuseValue.defined; }
  bool getDiffuseValue(float& value) const { return m_diffuseValue.get(value); }
  const texture_value_channel* getDiffuseValueTexture() const { return m_diffuseValue.texture; }

  bool isSpecularExponentDefined() const { return m_specularExponent.defined; }
  bool getSpecularExponent(float& value) const { return m_specularExponent.get(value); }
  const texture_value_channel* getSpecularExponentTexture() const {
    return m_specularExponent.texture;
  }

  bool isReflectivityDefined() const { return m_reflectivity.defined; }
  bool getReflectivity(float& value) const { return m_reflectivity.get(value); }
  const texture_value_channel* getReflectivityTexture() const { return m_reflectivity.texture; }

  bool isEccentricityDefined() const { return m_eccentricity.defined; }
  bool getEccentricity(float& value) const { return m_eccentricity.get(value); }
  const texture_value_channel* getEccentricityTexture() const { return m_eccentricity.texture; }

  bool isSpecularRolloffDefined() const { return m_specularRolloff.defined; }
  bool getSpecularRolloff(float& value) const { return m_specularRolloff.get(value); }
  const texture_value_channel* getSpecularRolloffTexture() const {
    return m_specularRolloff.texture;
  }

 protected:
  explicit extract_renderInfo(bool front) : m_front(front) {}
  extract_renderInfo(const extract_renderInfo&) = default;
  extract_renderInfo& operator=(const extract_renderInfo&) = default;
  // Protected and not virtual: a record can't be destroyed through a pointer to this class, so the
  // derived classes get by without a virtual table.
  ~extract_renderInfo() = default;

  void extractSurface(const scene_node& node);
  void extractCurve(const scene_node& node);

 private:
  // One tag instead of several flags, so at most one of isSurfaceMaterial(), isSurfaceStyle() and
  // isCurveStyle() can be true.
  enum class Source { kNothing, kSurfaceMaterial, kSurfaceStyle, kCurveStyle };

  struct Colour {
    bool get(float* out) const;

    bool defined = false;
    // The braces set all four components to zero, so an undefined colour still holds definite
    // values.
    std::array<float, 4> rgba{};
    const texture_colour_channel* texture = nullptr;
  };
  struct Value {
    bool get(float& out) const;

    bool defined = false;
    float value = 0;
    const texture_value_channel* texture = nullptr;
  };

  void extractMaterial(const surface_material& material);
  void collect(Colour& colour, const colour_assignment* assignment);
  void collect(Value& value, const value_assignment* assignment);
  // Takes doubles, as the colours of styles are given, whereas the record stores floats.
  void setStyleColour(Source source, double red, double green, double blue);
  void takeNameOf(const entity& named);

  bool m_front;
  Source m_source = Source::kNothing;
  krString::CString m_shaderType;
  krString::IString m_name;
  Colour m_colour, m_specular, m_reflection, m_transparency, m_emission;
  const texture_colour_channel* m_bumpMap = nullptr;
  const texture_colour_channel* m_displacementMap = nullptr;
  Value m_specularExponent, m_reflectivity, m_specularRolloff;
  // Displays get none of these three from a material, and so use their own.
  Colour m_ambient;
  Value m_diffuseValue, m_eccentricity;
};

// From the first material of the side's shader, else from the fill colour of its style.
class extract_surfaceRenderInfo : public extract_renderInfo {
 public:
  extract_surfaceRenderInfo(const scene_node* node, bool front) : extract_renderInfo(front) {
    // Without a node the record keeps its initial state, in which nothing is defined, so callers
    // may pass null.
    if (node) extractSurface(*node);
  }
};

class extract_curveRenderInfo : public extract_renderInfo {
 public:
  // A curve has no sides, so isFrontSide() answers false for it and says nothing about the curve.
  explicit extract_curveRenderInfo(const scene_node* node) : extract_renderInfo(false) {
    if (node) extractCurve(*node);
  }
};

}  // namespace krModelDefn
