#pragma once

#include "modelbase/entity/part.h"
#include "modelbase/entity/shared_string.h"

namespace krModelDefn {

class geometric_representation_context;
class length_unit;
class plane_angle_unit;
class tolerance_table;

// An element of a representation: the root of all geometry, topology and instances.
class representation_item : public virtual entity {
 public:
  const label* getName() const override { return m_name.get(); }
  void setName(const kr::Reference<label>& name);

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  representation_item() = default;

 private:
  part<label, forwarding::appearance> m_name;
};

// An item with coordinates. Its context gives their units and tolerances.
class geometric_representation_item : public virtual representation_item {
 public:
  ~geometric_representation_item() override;

  virtual int dim() const = 0;
  geometric_representation_item* asGeometricItem() final { return this; }

  geometric_representation_context* getGeometricRepresentationContext() const {
    return m_context.get();
  }
  void setGeometricRepresentationContext(
      const kr::Reference<geometric_representation_context>& context);

  // All null without a context.
  tolerance_table* getToleranceTable();
  const tolerance_table* getToleranceTable() const;
  const length_unit* getLengthUnit() const;
  const plane_angle_unit* getPlaneAngleUnit() const;

  void setLocalFitTolerance(double tolerance) {  // a negative one unsets
    m_localFitTolerance = tolerance;
    sendChange(tolerance_changed);
  }
  double getLocalFitTolerance() const { return m_localFitTolerance; }
  bool isLocalFitToleranceSet() const { return m_localFitTolerance >= 0; }

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  geometric_representation_item();

 private:
  kr::Reference<geometric_representation_context> m_context;
  double m_localFitTolerance = -1.0;
};

// Gives the context to the item and to every geometric item that it is built from or contains.
void setGRIContext(const geometric_representation_item* item,
                   const kr::Reference<geometric_representation_context>& context);

}  // namespace krModelDefn
