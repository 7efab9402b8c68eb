#pragma once

#include "krRTB/Signal.h"
#include "modelbase/model/model_aspect.h"
#include "modelbase/model/record_table.h"

namespace krModelDefn {

class entity_spline_fit;
class value_modification;

// Fits and levels of detail are made of the shapes, here or in a part. A model tells of a new
// record of theirs as a plain change of its own.
bool isMadeOfShapes(const value_modification& change);

// The NURBS approximations of the model's entities. A builder, which the model definition installs,
// makes them; this aspect keeps them and the options that they were made with.
class model_spline_fit : public model_aspect {
 public:
  using Records = record_table<const persistent_entity*, entity_spline_fit>;
  using builder = void (*)(model*, bool allowRational, bool allowPeriodic, bool shrinkSurface,
                           bool useTovraFitter);

  model_spline_fit();
  ~model_spline_fit();

  void setBuilder(builder function);
  // Runs the builder. Fits that were made with other options are dropped first, unless there is no
  // builder to replace them. A run that is under way answers whoever calls meanwhile.
  //
  // What the library needs for its own work is not `forHost`: it leaves a clear() in force.
  void create(bool allowRational, bool allowPeriodic, bool shrinkSurface, bool useTovraFitter,
              bool forHost = true);
  // Runs it with the last options if the shapes have changed since; always true.
  bool required(bool forHost = true);
  void noteShapeChange() { m_isCurrent = false; }
  bool hasBeenCreated() const { return m_hasBeenCreated; }
  // Also keeps the fits of shapes with meshes out of files, until a shape changes or the host has
  // some made again. A fit that nobody can make again stays if its shape has no mesh.
  void clear();
  bool isWithheld() const { return m_isWithheld; }
  void endWithholding() { m_isWithheld = false; }
  void withholdFromFile();  // if clear() is in force
  // Whether a file needs fits that clear() took away: for shapes that have changed or have no mesh,
  // or for the scene graph, which has face styles by them.
  bool isMissed() const;
  void noteMissing() { m_isMissed = true; }
  bool isForHost() const { return m_isForHost; }  // the run that is under way

  int getNumLocalFitEntities() const { return m_records.size(); }
  int getNumFitEntities() const;  // with the loaded external models; 0 without a scene graph
  const Records& getRecords() const { return m_records; }
  entity_spline_fit* getEntitySplineFit(const persistent_entity* handle) const {
    return m_records.find(handle);
  }
  entity_spline_fit* createEntitySplineFit(const entity* e);  // unless there is one
  void newTPFEntitySplineFit(entity_spline_fit* record);      // one without an entity is dropped
  void fitRenewed(const persistent_entity& handle);           // ends what was made of the old fit
  void deleteFit(const persistent_entity& handle);

  void fastDestruction();
  void dump(dump_file& out, int level) const;

  void writeTPF(tpf_write_interface& writer) const;
  void writeDataToTPF(tpf_write_interface& writer) const;
  bool readDataFromTPF(tpf_read_interface& reader);

 private:
  struct Options {
    bool allowRational = true, allowPeriodic = true, shrinkSurface = true, useTovraFitter = true;
    bool operator==(const Options&) const = default;
  };

  void run();
  void dropOutdated();
  void withhold(bool all);
  void modelChanged(value_modification& change);
  void dropStitchedShells(const persistent_entity& handle);

  builder m_builder = nullptr;
  Records m_records;
  Records m_withheld;  // without their geometry, but they hear of changes
  Options m_options;
  bool m_hasBeenCreated = false;
  bool m_isCurrent = false;   // the shapes are as the builder met them last
  bool m_isComplete = false;  // and no fit was taken away since
  bool m_isRunning = false, m_isForHost = true;
  bool m_isWithheld = false, m_isMissed = false;
  bool m_isEachKnown = false;  // a shape without a record has come after clear()
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
