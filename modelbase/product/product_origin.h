/*
 * Describes where a product comes from, with a common base for the stamp and one derived class for
 * each kind of origin. The base constructor is protected, so only derived kinds are made. A kind
 * with fields has a public constructor that takes their values, and a protected one for reading
 * that leaves them null until readDataFromTPF fills them. Apart from the coordinate system,
 * nothing here can be set from outside once the object is made.
 */
#pragma once

#include <cstdint>

#include "modelbase/entity/entity.h"
#include "modelbase/entity/shared_string.h"

namespace krModelDefn {

// Where a product comes from: the program that made it, and when.
class product_origin : public entity {
 public:
  // The numbers are written to files as they stand, so they must not change.
  enum CoordinateSystemType { kZUp = 0, kYUp = 1 };

  const identifier* getTovraVersion() const { return m_version.get(); }
  const identifier* getCreationDate() const { return m_creationDate.get(); }
  CoordinateSystemType getCoordinateSystem() const { return m_coordinateSystem; }
  // Sends no change to listeners.
  void setCoordinateSystem(CoordinateSystemType type) { m_coordinateSystem = type; }

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;

 protected:
  product_origin();  // this program, now

 private:
  // Text for people to read. The date says the same as m_creationTime when the origin is made, but
  // the two are stored and read back separately.
  kr::Reference<identifier> m_version, m_creationDate;
  std::int64_t m_creationTime;  // seconds since 1970
  // Z up holds for a new origin until setCoordinateSystem is called.
  CoordinateSystemType m_coordinateSystem = kZUp;
};

// Translated from a file.
class product_origin_file : public product_origin {
 public:
  product_origin_file(const kr::Reference<label>& filename,
                      const kr::Reference<identifier>& translatorName,
                      const kr::Reference<identifier>& originalCreator)
      : m_filename(filename), m_translatorName(translatorName), m_creator(originalCreator) {}

  const label* getFilename() const { return m_filename.get(); }
  const identifier* getTranslatorName() const { return m_translatorName.get(); }
  const identifier* getOriginalCreator() const { return m_creator.get(); }

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

 protected:
  // The reader isn't used here. It only tells this constructor from the public one.
  explicit product_origin_file(tpf_read_interface&) {}

 private:
  kr::Reference<label> m_filename;
  kr::Reference<identifier> m_translatorName, m_creator;
};

// Made by changing a product of another origin.
class product_origin_modification : public product_origin {
 public:
  // Needs no check for a ring, since a new object can't be in the chain of its original yet. Only
  // reading can close one, and there mayFollow is asked first.
  product_origin_modification(const kr::Reference<identifier>& type,
                              const kr::Reference<product_origin>& original)
      : m_type(type), m_original(original) {}

  const identifier* getType() const { return m_type.get(); }
  const product_origin* getOriginal() const { return m_original.get(); }

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

 protected:
  explicit product_origin_modification(tpf_read_interface&) {}

 private:
  bool mayFollow(const product_origin* original) const;

  kr::Reference<identifier> m_type;
  // Keeps the whole chain of earlier origins alive. Null if none was given or if reading refused
  // it.
  kr::Reference<product_origin> m_original;
};

// Made by a named system.
class product_origin_system : public product_origin {
 public:
  explicit product_origin_system(const kr::Reference<identifier>& systemName)
      : m_systemName(systemName) {}

  const identifier* getSystemName() const { return m_systemName.get(); }

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

 protected:
  explicit product_origin_system(tpf_read_interface&) {}

 private:
  kr::Reference<identifier> m_systemName;
};

// Marks a model's special top product.
class product_origin_top : public product_origin {
 public:
  // The inherited stamp is all that it holds, so the base class's dump serves as it is.
  product_origin_top() = default;

  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);
};

}  // namespace krModelDefn
