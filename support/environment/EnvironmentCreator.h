#pragma once

#include <array>

#include "krUtil/ThreadPool.h"
#include "support/application/Progress.h"
#include "support/environment/Resampling.h"
#include "support/objects/Synchronizable.h"

namespace krSupport {

// Turns one ".hdr" picture of the surroundings into the textures that render them: a backdrop, the
// diffuse light, a blurred specular one and a sharp reflection.
//
// While one thread runs `compute`, others may watch it, cancel it and save the preview, but nothing
// else. A creator that was cancelled stays so.
class EnvironmentCreator : public krUtil::ThreadedAlgBase, public krThread::Synchronizable {
 public:
  using IString = krString::IString;

  EnvironmentCreator();

  bool initialize(const IString& path);  // tells the layout from the picture's proportions
  IString getFilename() const { return m_filename; }

  // A layout is an EnvironmentLayout, and a scale multiplies the usual resolution. At first all
  // four are computed, the backdrop by latitude and longitude and the others as crosses. The global
  // parameters and the backdrop's flag are only kept.
  void setGlobalParameters(float a, float b, float c, float d, float e) {
    m_globalParameters = {a, b, c, d, e};
  }
  void setBackdropParameters(bool compute, int layout, float scale, bool flag);
  void setDiffuseParameters(bool compute, int layout, float scale, float sourceScale);
  void setSpecularParameters(bool compute, int layout, float scale, float glossiness);
  void setReflectParameters(bool compute, int layout, float scale);
  bool backdropComputed() const { return m_backdrop.wanted; }
  bool diffuseComputed() const { return m_diffuse.wanted; }
  bool specularComputed() const { return m_specular.wanted; }
  bool reflectComputed() const { return m_reflection.wanted; }

  bool compute();  // always true; what is cancelled stays partly black, or empty

  // False for a texture that is empty. Only the first adds ".hdr" where it is missing.
  bool saveBackdropTexture(const IString& path);
  bool saveDiffuseTexture(const IString& path) { return m_diffuse.save(path); }
  bool saveSpecularTexture(const IString& path) { return m_specular.save(path); }
  bool saveReflectTexture(const IString& path) { return m_reflection.save(path); }
  // The source as a TIFF file of 256 by 128 pixels. The numbers have no effect.
  bool computeAndSaveBackdropPreview(const IString& path, float, float, float);

  // The texts are the host's LocalizedStrings. Those of the steps are formats, which get the
  // percentage and a row of dots that grows with each call.
  const IString& getTitle() const;
  IString getProgressDescription() const;
  double getProgress() const { return m_progress->get(); }
  void cancel() { m_progress->cancel(); }
  bool cancelled() { return m_progress->cancelled(); }

  static krImage::EnvironmentMap* getEnvironmentMap(int layout, const HdrImage& image) {
    return newLayoutMap(layout, image);
  }

 private:
  struct Texture {
    void set(bool newWanted, int newLayout, float newScale);
    bool save(const IString& path);

    int layout;
    bool wanted = true;
    float scale = 1;
    HdrImage image{};  // the top row first
  };

  void resampleSource(Texture& texture, int resolution, krUtil::Progress& progress);
  void computeBackdropTexture(krUtil::Progress& progress);
  void computeDiffuseTexture(krUtil::Progress& progress);
  void computeSpecularTexture(krUtil::Progress& progress);
  void computeReflectTexture(krUtil::Progress& progress);
  void computeBackdropPreviewSource();

  IString m_filename;
  kr::Reference<Progress> m_progress;
  HdrImage m_source;
  int m_sourceLayout = kLatLongLayout;
  std::array<float, 5> m_globalParameters = {0.05f, 0.05f, 0, 1, 1};

  Texture m_backdrop{kLatLongLayout}, m_diffuse{kCrossLayout}, m_specular{kCrossLayout},
      m_reflection{kCrossLayout};
  bool m_backdropFlag = false;
  float m_diffuseSourceScale = 1;
  float m_glossiness = 0.5f;

  HdrImage m_preview;
  bool m_previewOutdated = true;
};

}  // namespace krSupport
