/*
 * Keeps the settings of a tessellation consistent and answers whether a piece of curve or surface
 * still strays too far. Setters store a limit that is not positive as unset, and updateValues then
 * derives the squares and the cosine that go with the limits. The deviation tests treat an unset
 * limit as met. adjustProperties fills gaps from the size of the model, while the remaining
 * functions compare settings and describe them as text.
 */
#include "tessellation/TessellationProperties.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"
#include "krOS/AppOutput.h"

namespace krTess {

using krLinear::Normal;
using krLinear::Point;

namespace {

constexpr double kUnset = -1;
constexpr double kUsualDeviation = 0.01;  // of the model's diagonal

// NaN becomes unset too, since it is not greater than 0.
double positiveOrUnset(double value) { return value > 0 ? value : kUnset; }

// Squaring the unset value would give 1, which would pass for a real limit.
double squareIfPositive(double value) { return value > 0 ? value * value : kUnset; }

void adjustChordLengths(TessellationProperties& p, double diagonal) {
  const double shortestMaximum = diagonal / 250;
  double maximum = p.getMaxChordLength(), minimum = p.getMinChordLength();
  // A maximum below 1/250 of the diagonal is raised to it: for a diagonal of 500, from 1 to 2. An
  // unset maximum stays unset.
  if (maximum >= 0 && (minimum > maximum || shortestMaximum > maximum)) {
    p.setMaxChordLength(shortestMaximum);
    p.setMinChordLength(minimum);
    maximum = p.getMaxChordLength();
  }
  if (maximum >= 0 && minimum > maximum) {
    p.setMinChordLength(maximum / 10);
    minimum = p.getMinChordLength();
  }
  // A deviation that suits a large assembly says nothing of how fine its small parts are, and a
  // diagonal nothing of how thin a wire is. So a normal tolerance that was asked for has no such
  // limit.
  const double deviation = std::min(p.getChordalDeviation(), kUsualDeviation * diagonal);
  const bool isAngleGiven = p.getNormalTolerance() > 0;
  // With a diagonal of 100 and a deviation of 0.5 the minimum becomes 0.05. An unset minimum is -1
  // and so is replaced as well, while a longer one is kept.
  if (p.isAdaptive() && !isAngleGiven && deviation > 0 && deviation * 0.1 > minimum)
    p.setMinChordLength(deviation * 0.1);
}

void adjustSampleCount(TessellationProperties& p) {
  // Comes before the next test so that a count raised to 2 is also turned into knot values: two
  // samples per span are just its ends.
  if (p.getSampleType() == p.kSampleKnotValues || p.getNumSamples() < 2) p.setNumSamples(2);
  if (p.getSampleType() == p.kSamplePerSpan && p.getNumSamples() == 2)
    p.setSampleType(p.kSampleKnotValues);
}

template <class Value>
void appendTo(krString::CString& text, const char* format, Value value) {
  // Formatted apart, so that the text gathered so far is kept. The format must suit the type of
  // the value.
  krString::CString part;
  part.format(format, value);
  text += part;
}

krString::CString describeAdaptive(const TessellationProperties& p) {
  krString::CString text("Tessellation settings: \n    adaptive");
  const auto appendIfSet = [&text](const char* format, double value) {
    if (value > 0) appendTo(text, format, value);
  };
  appendIfSet("; chord deviation = %.3f", p.getChordalDeviation());
  appendIfSet("; min chord = %.3f", p.getMinChordLength());
  appendIfSet("; max chord = %.3f", p.getMaxChordLength());
  appendIfSet("; normal tol = %.1f", p.getNormalTolerance());
  // Zero counts as set here, unlike for the lengths.
  if (p.getMinSubdivisions() >= 0)
    appendTo(text, "; min subdivisions = %d", p.getMinSubdivisions());
  if (p.getMaxSpanSubdivisions() >= 1)
    appendTo(text, "; max span subdivisions = %d", p.getMaxSpanSubdivisions());
  return text;
}

const char* describe(TessellationProperties::sampleType type) {
  switch (type) {
    case TessellationProperties::kSampleEntireDomain:
      return "; type = entire domain";
    case TessellationProperties::kSampleG1Segments:
      return "; type = g1 segments";
    case TessellationProperties::kSampleAdaptiveMidPoints:
      return "; type = adaptive mid-points";
    // Knot values end up here too, and describeFixed marks them by its suffix.
    default:
      return "; type = per span";
  }
}

krString::CString describeFixed(const TessellationProperties& p) {
  krString::CString text("Tessellation settings: \n    non-adaptive");
  text += describe(p.getSampleType());
  appendTo(text, "; num samples = %d", p.getNumSamples());
  const bool perSpan =
      p.getSampleType() == p.kSamplePerSpan || p.getSampleType() == p.kSampleKnotValues;
  if (perSpan && p.getNumSamples() == 2) text += " (knot values)";
  return text;
}

}  // namespace

void TessellationProperties::setChordalDeviation(double length) {
  // Nothing is derived from this length, so updateValues is not needed.
  m_chordalDeviation = positiveOrUnset(length);
}

void TessellationProperties::setMaxChordLength(double length) {
  m_maxChord = positiveOrUnset(length);
  updateValues();
}

void TessellationProperties::setMinChordLength(double length) {
  m_minChord = positiveOrUnset(length);
  updateValues();
}

void TessellationProperties::setNormalTolerance(double degrees) {
  m_normalToleranceDegrees = positiveOrUnset(degrees);
  updateValues();
}

void TessellationProperties::scaleTolerances(double factor) {
  // Written as a negation so that NaN is turned away along with factors near zero, by which the
  // lengths would be divided.
  if (!(std::abs(factor) >= krLinear::epsilonTol)) return;
  // A factor of 2 turns 0.01 into 0.005. Unset lengths must keep their mark, and the angle does
  // not depend on scale.
  for (double* length : {&m_chordalDeviation, &m_maxChord, &m_minChord})
    if (*length > 0) *length *= 1 / factor;
  updateValues();
}

void TessellationProperties::updateValues() {
  // The minimum is cut for good: a minimum of 1 with a maximum of 2 becomes 0.5 and stays so if
  // the maximum grows later. An unset minimum is negative and passes through unchanged.
  if (m_maxChord > 0) m_minChord = std::min(m_minChord, 0.25 * m_maxChord);
  m_maxChord2 = squareIfPositive(m_maxChord);
  m_minChord2 = squareIfPositive(m_minChord);
  m_normalCosine = m_normalToleranceDegrees > 0
                       ? std::cos(krLinear::toRadians(m_normalToleranceDegrees))
                       : kUnset;
}

// Measures how far p1 lies from the segment p0 to p2. The largest deviation is updated even when
// the limit is kept, but not when none is set.
bool TessellationProperties::testChordDev(const Point& p0, const Point& p1, const Point& p2,
                                          double scale, double& largest) const {
  if (m_chordalDeviation < 0) return false;
  const krLinear::Vector chord = p2 - p0, toMiddle = p1 - p0;
  const double length2 = chord.length2();
  // Not that from its line, on which a hairpin may lead far beyond the ends.
  const double share =
      length2 > krLinear::epsilon2Tol ? std::clamp(toMiddle * chord / length2, 0.0, 1.0) : 0;
  const double deviation = (toMiddle - chord * share).length();
  largest = std::max(largest, deviation);
  return deviation > scale * m_chordalDeviation;
}

bool TessellationProperties::testChordDev(const Point& p0, const Point& p1, const Point& p2,
                                          const Point& p3, const Point& centre, double scale,
                                          double& deviation) const {
  if (m_chordalDeviation < 0) return false;
  // The quad is split along p0 to p2, and the centre is held against the half whose outer corner
  // is nearer. A tie goes to p3.
  const bool nearerP1 = distance2(centre, p3) > distance2(centre, p1);
  const krLinear::Plane half = nearerP1 ? krLinear::Plane(p0, p1, p2) : krLinear::Plane(p0, p2, p3);
  // A half without a plane, such as one with two equal corners, cannot be judged and leaves the
  // deviation untouched.
  if (!half.isValid()) return false;
  // Signed, to tell the side of the plane; both halves list their corners in the same sense, so
  // their signs can be compared.
  deviation = half.eval(centre);
  return std::abs(deviation) > scale * m_chordalDeviation;
}

bool TessellationProperties::testNormalDev(const Normal& a, const Normal& b,
                                           double& smallestCosine) const {
  if (m_normalCosine < 0 || !a.isValid() || !b.isValid()) return false;
  // Opposite normals count as parallel. With a tolerance of 10 degrees the limit is 0.985: normals
  // 20 degrees apart give 0.940 and fail, those 175 degrees apart give 0.996 and pass.
  const double cosine = std::abs(a * b);
  smallestCosine = std::min(smallestCosine, cosine);
  return m_normalCosine > cosine;
}

void adjustProperties(TessellationProperties& properties, const krLinear::Range3d& box) {
  const double diagonal = distance(box.min, box.max);
  // Must be read before the default is filled in, because the default angle depends on it as well.
  const bool hadDeviation = properties.getChordalDeviation() > 0;
  if (!hadDeviation) properties.setChordalDeviation(diagonal * kUsualDeviation);
  // Has to run after the deviation is set, which it reads, and before the default angle, which it
  // would take for one that was asked for and then leave the minimum chord alone.
  adjustChordLengths(properties, diagonal);
  if (properties.getNormalTolerance() <= 0 && !hadDeviation) properties.setNormalTolerance(10);
  adjustSampleCount(properties);
}

bool equivalent(const TessellationProperties& a, const TessellationProperties& b) {
  const auto same = [&](auto get) { return (a.*get)() == (b.*get)(); };
  const auto near = [&](auto get) {
    // The exact comparison comes first because two equal infinities differ by NaN, which is not
    // below the tolerance.
    return same(get) || std::abs((a.*get)() - (b.*get)()) < krLinear::epsilonTol;
  };
  using P = TessellationProperties;
  // The squares and the cosine are left out, as they follow from the values compared.
  return same(&P::getTessellationType) && same(&P::isAdaptive) && same(&P::getSampleType) &&
         same(&P::getNumSamples) && near(&P::getChordalDeviation) && near(&P::getMaxChordLength) &&
         near(&P::getMinChordLength) && near(&P::getNormalTolerance) &&
         same(&P::getMinSubdivisions) && same(&P::getMaxSpanSubdivisions) &&
         same(&P::getGenerateStrips) && same(&P::getSurfaceBasedNormalAtSingularities) &&
         same(&P::getTestSurfaceDiagonalCriteria);
}

void reportProperties(const TessellationProperties& properties, krOS::AppOutputStream& output) {
  output.printf("%s\n",
                properties.isAdaptive() ? describeAdaptive(properties) : describeFixed(properties));
}

}  // namespace krTess
