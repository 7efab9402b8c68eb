#pragma once

#include <cstdint>

#include "kr/ReferenceCount.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"

namespace krOS {
class AppOutputStream;
}

namespace krTess {

// What every tessellation is driven by, and the tests that adaptive sampling applies to chords and
// normals. Lengths are in model units. A length or angle that isn't positive, or a negative count,
// is unset and sets no limit. There is no lock: every tessellator works on a copy of its own.
class TessellationProperties : public kr::ReferenceCount {
 public:
  // With any type but the first, curves and surfaces are not tessellated. Shells always are.
  enum tessellationType : std::int32_t { kTessellationOn = 1, kTessellationOff = 2 };

  // Where the samples lie when sampling is not adaptive.
  enum sampleType : std::int32_t {
    kSampleEntireDomain = 1,  // also what any unknown value stands for
    kSampleG1Segments = 2,
    kSamplePerSpan = 3,
    kSampleKnotValues = 4,
    kSampleAdaptiveMidPoints = 5,
  };

  explicit TessellationProperties(tessellationType type) : m_type(type) {}
  void replace(const TessellationProperties& other) { *this = other; }

  tessellationType getTessellationType() const { return m_type; }
  bool isAdaptive() const { return m_adaptive; }
  sampleType getSampleType() const { return m_sampleType; }
  int getNumSamples() const { return m_numSamples; }
  double getChordalDeviation() const { return m_chordalDeviation; }
  double getChordalDeviationMultiplier() const { return m_multiplier; }
  double getMaxChordLength() const { return m_maxChord; }
  double getMinChordLength() const { return m_minChord; }
  double getNormalTolerance() const { return m_normalToleranceDegrees; }
  int getMinSubdivisions() const { return m_minSubdivisions; }
  int getMaxSpanSubdivisions() const { return m_maxSpanSubdivisions; }
  bool getGenerateStrips() const { return m_generateStrips; }
  bool getSurfaceBasedNormalAtSingularities() const { return m_surfaceBasedNormal; }
  bool getTestSurfaceDiagonalCriteria() const { return m_testDiagonal; }

  void setIsAdaptive(bool adaptive) { m_adaptive = adaptive; }
  void setSampleType(sampleType type) { m_sampleType = type; }
  void setNumSamples(int count) { m_numSamples = count; }
  // Each deeper level of a surface's subdivision may deviate that many times more.
  void setChordalDeviationMultiplier(double factor) { m_multiplier = factor; }
  // Curves, and surfaces both ways, are halved at least so often, also where they are flat.
  // Straight lines and chords of the minimum length stay whole.
  void setMinSubdivisions(int count) { m_minSubdivisions = count; }
  void setMaxSpanSubdivisions(int count) { m_maxSpanSubdivisions = count; }
  void setGenerateStrips(bool strips) { m_generateStrips = strips; }
  void setSurfaceBasedNormalAtSingularities(bool on) { m_surfaceBasedNormal = on; }  // only kept
  // Without that test surfaces don't keep the chordal deviation where they are twisted or domed.
  void setTestDiagonalDeviation(bool on) { m_testDiagonal = on; }

  // The minimum chord is kept to a quarter of the maximum. It holds for loose curves; surfaces go
  // below it where the deviation or the normals ask for it.
  void setChordalDeviation(double length);
  void setMaxChordLength(double length);
  void setMinChordLength(double length);
  void setNormalTolerance(double degrees);
  // For geometry that shrinks by the factor: divides the lengths that are set.
  void scaleTolerances(double factor);

  // Too many halvings of one span?
  bool testMaxSpanSubdivision(int count) const {
    return m_maxSpanSubdivisions > 0 && count > m_maxSpanSubdivisions;
  }
  // Is the chord too long?
  bool testMaxChord(const krLinear::Point& a, const krLinear::Point& b) const {
    return m_maxChord >= 0 && (a - b).length2() > m_maxChord2;
  }
  // Is the chord long enough?
  bool testMinChord(const krLinear::Point& a, const krLinear::Point& b) const {
    return !(m_minChord2 > (a - b).length2());
  }
  // Does p1 lie more than `scale` times the deviation from the chord p0-p2? Raises `largest`.
  bool testChordDev(const krLinear::Point& p0, const krLinear::Point& p1, const krLinear::Point& p2,
                    double scale, double& largest) const;
  // The same for the centre and the nearer half of a quad that is split along p0-p2. `deviation`
  // is set to the signed distance.
  bool testChordDev(const krLinear::Point& p0, const krLinear::Point& p1, const krLinear::Point& p2,
                    const krLinear::Point& p3, const krLinear::Point& centre, double scale,
                    double& deviation) const;
  // Do the directions differ too much? Opposite ones count as equal. Lowers `smallestCosine`.
  bool testNormalDev(const krLinear::Normal& a, const krLinear::Normal& b,
                     double& smallestCosine) const;

 private:
  void updateValues();

  tessellationType m_type;
  bool m_adaptive = true;
  sampleType m_sampleType = kSamplePerSpan;
  int m_numSamples = 0;
  double m_chordalDeviation = -1;
  double m_multiplier = 1;
  double m_maxChord = -1;
  double m_minChord = -1;
  double m_normalToleranceDegrees = -1;
  int m_minSubdivisions = -1;
  int m_maxSpanSubdivisions = 10;
  bool m_generateStrips = true;
  bool m_surfaceBasedNormal = true;
  bool m_testDiagonal = true;

  // Derived; -1 unless their source is positive.
  double m_maxChord2 = -1, m_minChord2 = -1, m_normalCosine = -1;
};

// Fills what is unset from the size of a model, and keeps the chord limits sensible for it.
void adjustProperties(TessellationProperties& properties, const krLinear::Range3d& box);

// All settings agree, the deviation multiplier apart.
bool equivalent(const TessellationProperties& a, const TessellationProperties& b);

// Prints the settings that take effect.
void reportProperties(const TessellationProperties& properties, krOS::AppOutputStream& output);

}  // namespace krTess
