/*
 * Keeps one set of tessellation parameters: changes, compares, lists, saves and reads it, and
 * turns it into the properties that a tessellator takes. Setters store a value, send a message and
 * raise m_modified, which is also saved. Writing and reading go through the same sequence of
 * values and chunks, so a change to one side needs the same change on the other. Numbers from a
 * file are brought into the known ranges before they become enum values.
 */
#include "modelbase/lod/tessellation_settings.h"

#include <cmath>

#include "krLinear/tolerances.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_interface.h"
#include "tessellation/TessellationProperties.h"

namespace krModelDefn {
namespace {

using Settings = tessellation_settings;

// The range test relies on the sample types being numbered without gaps, from 1 to 5.
bool isSampleType(int value) {
  return value >= Settings::SampleEntireDomain && value <= Settings::SampleAdaptively;
}

// Files hold only known values.
Settings::sampleType storedSampleType(int value) {
  // Used for writing as well as reading, since a caller can cast any number to a sampleType. So 0
  // or 6 is stored as SampleEntireDomain.
  return isSampleType(value) ? Settings::sampleType(value) : Settings::SampleEntireDomain;
}

tessellation_type storedTessellator(int value) {
  // A range test would not do here, because the known values are 0 and 2. Everything but 2, so
  // also 1, becomes tovra.
  return value == tessellation_external ? tessellation_external : tessellation_tovra;
}

const char* sampleTypeName(Settings::sampleType type) {
  // In the order of the enum, which starts at 1: SamplePerSpan is 3 and finds its name at index 2.
  static constexpr const char* kNames[] = {"SampleEntireDomain", "SampleG1Segments",
                                           "SamplePerSpan", "SampleKnotValues", "SampleAdaptively"};
  return isSampleType(type) ? kNames[type - Settings::SampleEntireDomain] : "unknown";
}

const char* tessellatorName(tessellation_type type) {
  if (type == tessellation_tovra) return "tovra";
  return type == tessellation_external ? "external" : "unknown";
}

void dumpLimit(dump_file& file, const char* indent, const char* name, double limit) {
  if (limit > 0)
    file.printf("%s  %s = %f\n", indent, name, limit);
  else
    file.printf("%s  %s = unset\n", indent, name);
}

krString::IString nameOf(const Settings& settings) {
  // Settings without a name compare and are saved as if their name were empty, so callers need no
  // test for null.
  return settings.getName() ? settings.getName()->asIString() : krString::IString();
}

}  // namespace

void tessellation_settings::sendModified() {
  tessellation_modification change(this);
  sendMessage(change);
  // Raised after the message, so it is set on return even if a listener cleared it meanwhile.
  m_modified = true;
}

void tessellation_settings::setLinearUnit(const kr::Reference<length_unit>& unit) {
  // The old unit is no longer heard after this; from now on a change within the new one arrives in
  // unitModified.
  m_unit.replace(*this, unit, &tessellation_settings::unitModified);
  m_modified = true;
}

void tessellation_settings::unitModified(value_modification& change) {
  // A unit that changes its magnitude changes what every length here means, so it counts as a
  // change of the settings themselves.
  m_modified = true;
  resendMessage(change);
}

void tessellation_settings::setToDefault() {
  m_values = {};
  // Also ends the listening to the former unit. No message is sent here, so a caller that needs
  // one must send it.
  m_unit.hold(nullptr);
  m_modified = true;
}

void tessellation_settings::assign(const tessellation_settings& other) {
  m_values = other.m_values;
  // A unit that both sides share is left alone, so that a connection made by setLinearUnit is not
  // lost.
  if (m_unit.get() != other.m_unit.get()) m_unit.hold(other.m_unit.reference());
  // One message stands for all the values together, however many of them differ.
  sendModified();
}

bool tessellation_settings::equivalent(const tessellation_settings& other,
                                       bool compareNames) const {
  if (compareNames && nameOf(*this) != nameOf(other)) return false;
  if (m_values != other.m_values) return false;
  // This makes the comparison one-sided: settings without a unit match others in millimetres, but
  // asked the other way round the answer is false.
  if (!m_unit) return true;
  // Units are compared by length and not by identity, so two separate millimetre objects are
  // equal.
  return other.m_unit &&
         std::abs(m_unit->evalMagnitude() - other.m_unit->evalMagnitude()) < krLinear::epsilonTol;
}

bool tessellation_settings::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  isTessellation = %s\n", indent, file.dump_bool(getIsTessellation()));
  file.printf("%s  isAdaptive = %s\n", indent, file.dump_bool(getIsAdaptive()));
  file.printf("%s  sample type = %s\n", indent, sampleTypeName(getSampleType()));
  if (m_unit)
    file.printf("%s  linear unit = %s, magnitude = %f\n", indent,
                name_of_length_unit(m_unit.get(), false).asChar(), m_unit->evalMagnitude());
  dumpLimit(file, indent, "rel chord deviation", getChordalDeviation());
  dumpLimit(file, indent, "rel max chord length", getMaxChordLength());
  dumpLimit(file, indent, "rel min chord length", getMinChordLength());
  dumpLimit(file, indent, "normal tolerance", getNormalTolerance());
  if (getMaxSpanSubdivisions() > 0)
    file.printf("%s  max span subdivisions = %d\n", indent, getMaxSpanSubdivisions());
  file.printf("%s  generate strips = %s\n", indent, file.dump_bool(getGenerateStrips()));
  file.printf("%s  use tessellator = %s\n", indent, tessellatorName(getTessellationType()));
  file.printf("%s  modified = %s\n", indent, file.dump_bool(m_modified));
  return true;
}

// The format keeps places for three flags that no longer mean anything.
void tessellation_settings::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  ioWriteContext& context = out.context();
  // The name is written twice, here as plain text and later as a shared label in a chunk of its
  // own. The reader prefers the label.
  context.writeString(nameOf(*this).asUTF8());
  context.writeBool(m_values.isTessellation);
  context.writeBool(m_values.isAdaptive);
  context.writeInt(storedSampleType(m_values.sampling));
  context.writeInt(m_values.numSamples);
  context.writeDouble(m_values.chordalDeviation);
  context.writeDouble(m_values.maxChordLength);
  context.writeDouble(m_values.minChordLength);
  context.writeDouble(m_values.normalToleranceDegrees);
  context.writeBool(m_values.generateStrips);
  // Only fills its place. The reader does not fetch it but goes straight on to the first chunk.
  context.writeBool(false);
  writeLaterChunks(out);
}

// The position of a chunk is all that identifies it, so the order must stay as it is and a new
// value can only go at the end.
void tessellation_settings::writeLaterChunks(tpf_write_interface& out) const {
  ioWriteContext& context = out.context();
  context.startChunk();
  context.writeInt(storedTessellator(m_values.type));
  context.startChunk();
  out.writePart(m_name.get());
  // Two chunks with fixed contents, which the reader steps over. Without them the modified flag
  // and all that follows would be read from the wrong places.
  for (const bool flag : {true, false}) {
    context.startChunk();
    context.writeBool(flag);
  }
  context.startChunk();
  out.writePassing(m_modified);
  context.startChunk();
  out.writePart(m_unit.get());
  context.startChunk();
  context.writeInt(m_values.maxSpanSubdivisions);
}

bool tessellation_settings::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  ioReadContext& context = in.context();
  const krString::IString name(context.readString(), krString::kUTF8);
  // Stands until the label is read from its chunk, and remains the name if there is no such chunk.
  if (!name.isEmpty()) m_name = new label(name);
  m_values.isTessellation = context.readBool();
  m_values.isAdaptive = context.readBool();
  m_values.sampling = storedSampleType(context.readInt());
  m_values.numSamples = context.readInt();
  m_values.chordalDeviation = context.readDouble();
  m_values.maxChordLength = context.readDouble();
  m_values.minChordLength = context.readDouble();
  m_values.normalToleranceDegrees = context.readDouble();
  m_values.generateStrips = context.readBool();
  readLaterChunks(in);
  return true;
}

// Each value is read only if its chunk can be entered, so data that ends early leaves the
// remaining values at their defaults.
void tessellation_settings::readLaterChunks(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  if (enterChunk(in)) m_values.type = storedTessellator(context.readInt());
  if (enterChunk(in)) m_name = in.readReference<label>();
  // Steps over the two chunks with fixed flags.
  context.nextChunk();
  context.nextChunk();
  // Without a chunk the flag becomes false, and nothing is read for it.
  m_modified = enterChunk(in) && context.readBool();
  if (enterChunk(in)) m_unit.hold(in.readReference<length_unit>());
  if (enterChunk(in)) m_values.maxSpanSubdivisions = context.readInt();
}

void tessellation_settings::readTPF(tpf_read_interface& in) {
  tessellation_settings* settings = in.readAndDefine(new tessellation_settings(nullptr));
  // Settings can also be read without a model; then there is no list to enter them in.
  if (in.getModel()) in.getModel()->tessellationSettings.newTessellationSettings(in, settings);
}

kr::Reference<krTess::TessellationProperties> createTessellationProperties(
    const tessellation_settings* settings, double unitMagnitude) {
  if (!settings) return nullptr;
  using Properties = krTess::TessellationProperties;
  const kr::Reference properties(new Properties(
      settings->getIsTessellation() ? Properties::kTessellationOn : Properties::kTessellationOff));
  properties->setIsAdaptive(settings->getIsAdaptive());
  // An unknown type leaves the tessellator's own default in place. The cast needs both enums to
  // use the same numbers.
  if (isSampleType(settings->getSampleType()))
    properties->setSampleType(Properties::sampleType(settings->getSampleType()));
  properties->setNumSamples(settings->getNumSamples());
  properties->setGenerateStrips(settings->getGenerateStrips());

  const length_unit* unit = settings->getLinearUnit();
  // Dividing the two magnitudes gives the factor between the units. With settings in millimetres
  // (0.001) and a target in centimetres (0.01) it is 0.1, so a chord of 40 becomes 4.
  const double scale = unit && unitMagnitude > 0 ? unit->evalMagnitude() / unitMagnitude : 1;
  // Limits that are not above 0 are not handed on, so the defaults of the properties apply. The
  // same holds for those below.
  if (const double length = settings->getChordalDeviation(); length > 0)
    properties->setChordalDeviation(length * scale);
  if (const double length = settings->getMaxChordLength(); length > 0)
    properties->setMaxChordLength(length * scale);
  if (const double length = settings->getMinChordLength(); length > 0)
    properties->setMinChordLength(length * scale);
  // An angle, so it is not scaled.
  if (const double degrees = settings->getNormalTolerance(); degrees > 0)
    properties->setNormalTolerance(degrees);
  if (const int count = settings->getMaxSpanSubdivisions(); count > 0)
    properties->setMaxSpanSubdivisions(count);
  return properties;
}

}  // namespace krModelDefn
