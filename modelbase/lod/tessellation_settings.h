#pragma once

#include "modelbase/entity/part.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/measure/unit.h"

namespace krTess {
class TessellationProperties;
}

namespace krModelDefn {

// Which tessellator makes the meshes.
enum tessellation_type : int { tessellation_tovra = 0, tessellation_external = 2 };

class tessellation_modification : public value_modification {
 public:
  explicit tessellation_modification(const entity* settings)
      : value_modification(settings, tessellation_changed) {}
};

// A named set of tessellation parameters, saved with the model. Each level of detail is made with
// one such object and is found through it. Make one with
// model_tessellation_settings::createTessellationSettings.
class tessellation_settings : public entity {
 public:
  enum sampleType : int {
    SampleEntireDomain = 1,
    SampleG1Segments,
    SamplePerSpan,
    SampleKnotValues,
    SampleAdaptively
  };

  explicit tessellation_settings(const kr::Reference<label>& name) : m_name(name) {}

  const label* getName() const override { return m_name.get(); }  // null only from a file

  tessellation_type getTessellationType() const { return m_values.type; }
  bool getIsTessellation() const { return m_values.isTessellation; }
  bool getIsAdaptive() const { return m_values.isAdaptive; }
  sampleType getSampleType() const { return m_values.sampling; }
  int getNumSamples() const { return m_values.numSamples; }
  bool getGenerateStrips() const { return m_values.generateStrips; }
  // Limits that are not above 0 are unset. Lengths are in the linear unit; without one, the
  // model's. The longest side of a triangle may be 1.4 times the maximum chord. Who measures areas
  // wants a normal tolerance: without one thin round parts lose some per cent, and wires more than
  // half. It is how many degrees normals may turn from the middle of a chord to either end, so
  // triangles meet at up to twice as many, and more where a surface bends both ways.
  double getChordalDeviation() const { return m_values.chordalDeviation; }
  double getMaxChordLength() const { return m_values.maxChordLength; }
  double getMinChordLength() const { return m_values.minChordLength; }
  double getNormalTolerance() const { return m_values.normalToleranceDegrees; }
  int getMaxSpanSubdivisions() const { return m_values.maxSpanSubdivisions; }
  const length_unit* getLinearUnit() const { return m_unit.get(); }

  void setTessellationType(tessellation_type type) { change(m_values.type, type); }
  void setIsTessellation(bool on) { change(m_values.isTessellation, on); }
  void setIsAdaptive(bool adaptive) { change(m_values.isAdaptive, adaptive); }
  void setSampleType(sampleType type) { change(m_values.sampling, type); }
  void setNumSamples(int count) { change(m_values.numSamples, count); }
  void setGenerateStrips(bool strips) { change(m_values.generateStrips, strips); }
  void setChordalDeviation(double length) { change(m_values.chordalDeviation, length); }
  void setMaxChordLength(double length) { change(m_values.maxChordLength, length); }
  void setMinChordLength(double length) { change(m_values.minChordLength, length); }
  void setNormalTolerance(double degrees) { change(m_values.normalToleranceDegrees, degrees); }
  void setMaxSpanSubdivisions(int count) { change(m_values.maxSpanSubdivisions, count); }
  void setLinearUnit(const kr::Reference<length_unit>& unit);

  // Both keep the name. Only the second announces itself.
  void setToDefault();
  void assign(const tessellation_settings& other);

  // Exactly the same numbers. Settings without a unit accept any unit in the other.
  bool equivalent(const tessellation_settings& other, bool compareNames) const;

  // Set by every change, so that the level made with these settings is made anew.
  bool isModified() const { return m_modified; }
  void clearModified() { m_modified = m_isNew = false; }
  // Made by the host, and neither saved nor used for a level since.
  bool isNew() const { return m_isNew; }
  void setNew(bool isNew) { m_isNew = isNew; }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  struct Values {
    tessellation_type type = tessellation_tovra;
    bool isTessellation = true;
    bool isAdaptive = true;
    sampleType sampling = SamplePerSpan;
    int numSamples = 0;
    double chordalDeviation = -1;
    double maxChordLength = -1;
    double minChordLength = -1;
    double normalToleranceDegrees = -1;
    int maxSpanSubdivisions = -1;
    bool generateStrips = true;

    bool operator==(const Values&) const = default;
  };

  template <class T>
  void change(T& field, T value) {
    field = value;
    sendModified();
  }
  void sendModified();
  void unitModified(value_modification& change);
  void writeLaterChunks(tpf_write_interface& out) const;
  void readLaterChunks(tpf_read_interface& in);

  kr::Reference<label> m_name;
  Values m_values;
  part<length_unit, forwarding::none> m_unit;
  bool m_modified = false, m_isNew = false;
};

// What the tessellators take, with lengths in the unit of that magnitude; they are not converted
// when that is not above 0. Null for null.
kr::Reference<krTess::TessellationProperties> createTessellationProperties(
    const tessellation_settings* settings, double unitMagnitude);

}  // namespace krModelDefn
