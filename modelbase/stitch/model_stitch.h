#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krRTB/Signal.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class appearance_modification;
class length_unit;
class stitch_partition;
class tessellation_settings;
class value_modification;

// Joins the fitted surfaces and shells of a model along the edges where they meet, so that their
// levels of detail have no cracks. Only what shares a part, a switch choice and its visibility is
// joined; an entity takes part where the scene graph shows it first. Below transforms of their own
// the meshes of joined faces agree only up to the rounding of floats.
//
// The fits stay as they are: the results are copies, which are not saved, and are dropped as soon
// as one of their entities changes. Changing a setting leaves them alone.
class model_stitch : public model_aspect {
 public:
  model_stitch();
  ~model_stitch();

  bool getSeparateLayers() const { return m_settings.separateLayers; }
  bool getSeparateStyles() const { return m_settings.separateStyles; }  // materials, not colours
  // No face is turned over to agree with its neighbours.
  bool getPreserveNormalAssignments() const { return m_settings.preserveNormalAssignments; }
  // In the linear unit, or else that of each part. Negative: derived from the geometry's size.
  double getTolerance() const { return m_settings.tolerance; }
  const length_unit* getLinearUnit() const { return m_linearUnit.get(); }
  // These two are only kept for the host.
  bool getCreateNewModel() const { return m_settings.createNewModel; }
  bool getPreserveStyleAssignments() const { return m_settings.preserveStyleAssignments; }

  void setSeparateLayers(bool on) { change().separateLayers = on; }
  void setSeparateStyles(bool on) { change().separateStyles = on; }
  void setPreserveNormalAssignments(bool on) { change().preserveNormalAssignments = on; }
  void setTolerance(double tolerance) { change().tolerance = tolerance; }
  void setLinearUnit(const kr::Reference<length_unit>& unit);
  void setCreateNewModel(bool on) { change().createNewModel = on; }
  void setPreserveStyleAssignments(bool on) { change().preserveStyleAssignments = on; }
  void copyFrom(const model_stitch& other);  // the settings

  void performAutoStitch();  // also of the loaded external models, each with its own settings
  void performLocalAutoStitch();
  void clear();
  void clearResults();  // with a message, if there are some
  // Both since the last clear(), with which every run begins.
  bool hasBeenPerformed() const { return m_performed; }
  bool haveSettingsChanged() const { return m_settingsChanged; }

  // Tessellates the results for model_lod::createLevel. Always true; failures are reported.
  bool createLevel(tessellation_settings* settings, int& meshCount, int& triangleCount);

  // The results: the partitions in which something was joined.
  int getNumPartitions() const { return m_partitions.size(); }
  stitch_partition* getPartition(int i) { return m_partitions[i].get(); }
  const stitch_partition* getPartition(int i) const { return m_partitions[i].get(); }
  int findPartition(const stitch_partition* partition) const;  // -1 for none
  bool lookupEntity(const persistent_entity* handle, int& partition, int& member) const;
  void addPartition(stitch_partition* partition);

  void fastDestruction();
  void dump(dump_file& out, int level) const;

 private:
  struct Settings {
    bool separateLayers = true, separateStyles = false;
    bool createNewModel = false;
    bool preserveStyleAssignments = true, preserveNormalAssignments = false;
    double tolerance = -1;
  };

  Settings& change() {
    m_settingsChanged = true;
    return m_settings;
  }

  void partitionModel();
  void splitDistinctPartitions();
  void splitPartition(stitch_partition& partition);
  void removeUnnecessaryInitialPartitions();
  void stitchPartitions();
  void removeEmptyPartitions();
  void keepPartitions(bool (*keep)(const stitch_partition&));
  void partitionModified(value_modification&) { clearResults(); }
  void partitionModified(appearance_modification&) { clearResults(); }

  Settings m_settings;
  kr::Reference<length_unit> m_linearUnit;
  bool m_performed = false, m_settingsChanged = false;
  kr::vector<kr::Reference<stitch_partition>> m_partitions;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
