/*
 * Wraps a number in an entity, as a length, a plane angle, a positive variant of either, or a
 * separate parameter value. measure_value owns the number and leaves set() open, so a concrete
 * class decides whether it goes to store() as given or through positive() first. A class that adds
 * a level overrides writeDataToTPF and readDataFromTPF together and has its own static readTPF to
 * create the right type.
 */
#pragma once

#include "modelbase/entity/entity.h"

// Numbers as entities, so that geometry can share them and hear of their changes.
namespace krModelDefn {

class plane_angle_unit;

class measure_value : public entity {
 public:
  // Not virtual: a limit is applied on the way in, by the constructor or set(), so this only
  // returns the number.
  double eval() const { return m_value; }
  virtual void set(double value) = 0;

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  // Takes the number without an announcement, unlike store().
  explicit measure_value(double value) : m_value(value) {}

  void store(double value);  // and announce it
  // Static, because the positive classes call it in their constructor initializers, before the
  // base that holds the value exists.
  static double positive(double value);

 private:
  double m_value;
};

class length_measure : public measure_value {
 public:
  explicit length_measure(double value) : measure_value(value) {}
  void set(double value) override { store(value); }

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);
};

// In the unit that it is used with; radians without one.
class plane_angle_measure : public measure_value {
 public:
  explicit plane_angle_measure(double value) : measure_value(value) {}
  void set(double value) override { store(value); }

  double evalAsRadians(const plane_angle_unit* unit) const;
  double evalAsDegrees(const plane_angle_unit* unit) const;

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);
};

// These two raise what they are given to at least 1e-6.
class positive_length_measure : public length_measure {
 public:
  explicit positive_length_measure(double value) : length_measure(positive(value)) {}
  // An override, so the limit also holds when the object is set through a measure_value pointer:
  // set(0) there stores and announces 1e-6.
  void set(double value) override { store(positive(value)); }

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);
};

class positive_plane_angle_measure : public plane_angle_measure {
 public:
  explicit positive_plane_angle_measure(double value) : plane_angle_measure(positive(value)) {}
  void set(double value) override { store(positive(value)); }

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);
};

// A parameter of a curve or a surface.
class parameter_value : public entity {
 public:
  explicit parameter_value(double value) : m_value(value) {}

  virtual void set(double value);
  // Virtual, unlike measure_value::eval(), so a derived parameter can supply its value in another
  // way.
  virtual double eval() const { return m_value; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  double m_value;
};

}  // namespace krModelDefn
