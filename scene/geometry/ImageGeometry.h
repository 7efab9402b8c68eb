#pragma once

#include "krOS/File.h"
#include "scene/geometry/Geometry.h"

namespace krScene {

// A picture that fills the square from (-1, -1) to (1, 1) of the node's xy-plane. Its size and its
// plane come from the matrix: for a label of 48 x 16 units that stands upright, facing -y,
//
//   AffineMatrix place;
//   place.setFrame(middle, {24, 0, 0}, {0, 0, 8}, {0, -1, 0});
//   label->setMatrix(place);
//
// It makes its own material when it first needs one, and keeps path, blending, filters, wrapping
// and colour in that, so copies get one of their own; they share one that the host has set. With
// that it is only drawn; traced pictures need a mesh with a texture.
//
// A film, whose pixels the host keeps changing, is no path: it would stay white. It needs a
// material of the type "Unlit_AS" with "diffuseSource" = "texture" and "diffuseTexture" =
// "dtx:NAME"; see krSupport::DynamicTextures.
class ImageGeometry : public Geometry {
 public:
  using IString = krString::IString;

  enum _State { kDepthTestOff, kDepthTestOn, kDepthTestUnchanged };
  enum OrientationConstraint { kUnconstrained, kFaceViewer, kTurnAboutZ, kTurnAboutX, kTurnAboutY };

  ImageGeometry() : ImageGeometry(true, u"Images") {}
  ImageGeometry(bool usesXYPlane, const IString& materialType);
  ImageGeometry(const ImageGeometry& other);
  ImageGeometry& operator=(const ImageGeometry& other);

  const IString& getImagePath() const { return m_settings.path; }
  void setImagePath(const IString& path);  // the same path again reloads a file that has changed

  // Only kept: it is blended over what lies behind it by its alpha.
  const IString& getBlendSourceFunction() const { return m_settings.blendSource; }
  void setBlendSourceFunction(const IString& function);
  const IString& getBlendDestinationFunction() const { return m_settings.blendDestination; }
  void setBlendDestinationFunction(const IString& function);

  const IString& getMinFilterMode() const { return m_settings.minFilter; }
  void setMinFilterMode(const IString& mode);
  const IString& getMagFilterMode() const { return m_settings.magFilter; }
  void setMagFilterMode(const IString& mode);
  // Only kept: the picture fills the plane once.
  const IString& getWrapMode() const { return m_settings.wrapMode; }
  void setWrapMode(const IString& mode);

  void setColor(float r, float g, float b, float a);
  void useColor(bool on);  // black, unless one is set

  // 32 x 32 pixels whatever the matrix and the distance. Only with an orientation constraint.
  bool getIsFixedPixelSize() const { return m_settings.fixedPixelSize; }
  void setIsFixedPixelSize(bool on) { change(m_settings.fixedPixelSize, on); }
  // The axes are the node's own: a tree that stands as the label above does wants kTurnAboutY.
  int getOrientationConstraint() const { return m_settings.orientationConstraint; }
  void setOrientationConstraint(int constraint);  // unknown ones count as kUnconstrained

  // Only kept, for hosts that make their own matrix of them.
  bool usesXYPlane() const { return m_settings.usesXYPlane; }
  float getExplicitWidth() const { return m_settings.explicitWidth; }
  void setExplicitWidth(float width) { change(m_settings.explicitWidth, width); }
  float getExplicitHeight() const { return m_settings.explicitHeight; }
  void setExplicitHeight(float height) { change(m_settings.explicitHeight, height); }
  float getFixedPixelWidth() const { return m_settings.fixedPixelWidth; }
  void setFixedPixelWidth(float width) { change(m_settings.fixedPixelWidth, width); }
  float getFixedPixelHeight() const { return m_settings.fixedPixelHeight; }
  void setFixedPixelHeight(float height) { change(m_settings.fixedPixelHeight, height); }

  _State getDepthState() const { return m_settings.depthState; }
  bool setDepthState(_State state);  // before it is first drawn; always true

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  void setAllDirty(bool on) override { setFlagsUpTo(kDirtyImage, on); }

 protected:
  void createMaterial();

 private:
  struct Settings {
    IString materialType;
    IString path;
    krOS::FileVersion fileVersion;  // when the path was set
    IString blendSource = u"One";
    IString blendDestination = u"OneMinusSrcAlpha";
    IString minFilter = u"Nearest";
    IString magFilter = u"Nearest";
    IString wrapMode = u"Repeat";
    _State depthState = kDepthTestUnchanged;
    bool usesXYPlane = true;
    float explicitWidth = 1, explicitHeight = 1;
    bool fixedPixelSize = false;
    float fixedPixelWidth = -1, fixedPixelHeight = -1;
    int orientationConstraint = kUnconstrained;
  };

  template <class T>
  void change(T& field, T value) {
    if (std::exchange(field, value) != value) setDirty(kDirtyImage);
  }
  void copyMaterial();
  void setMaterialText(IString& field, const char16_t* parameter, const IString& text);
  kr::Reference<krSupport::ParameterGroup> ensureMaterial();

  Settings m_settings;
};

}  // namespace krScene
