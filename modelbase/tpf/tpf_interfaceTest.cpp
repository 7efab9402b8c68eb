/*
 * Writes partitions with TestPackets and reads them back through lambdas that get the interface,
 * then compares the status with what the lambda found. The cases go from sound files read as the
 * wrong type, through late binding and a class that can't be written, to files with altered or
 * missing bytes.
 */
#include <gtest/gtest.h>

#include <random>

#include "image/ImagePackets.h"
#include "krGeom/packets.h"
#include "modelbase/entity/TestEntities.h"
#include "modelbase/measure/tolerance_table.h"
#include "modelbase/tpf/TestPackets.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

using kr::Reference;

TEST(TPFInterface, AReferenceGivesOnlyItsOwnType) {
  const label name("name");
  const Reference<krGeom::CompactMesh> mesh = new krGeom::CompactMesh;
  const Reference<krImage::Image> image = krImage::imageCreateByType(krImage::kPixelUChar);
  const TestPackets::Writer writers[] = {
      [&](auto& out) { out.writePart(&name); },
      [&](auto& out) {
        krGeom::packetFile::writeMesh(out.context(), mesh.get(), 1, true);
        out.context().writeReference(mesh.get(), false);
      },
      [&](auto& out) {
        krImage::packetFile::writeImage(out.context(), image.get());
        out.context().writeReference(image.get(), false);
      }};
  // In the order of the writers, so a reader fits only where r == w. The fourth fits none: given
  // the label, it passes the root check, as text is an entity too, and fails at the dynamic_cast
  // in getObject.
  const std::function<const void*(tpf_read_interface&)> readers[] = {
      [](tpf_read_interface& in) { return in.readReference<shared_istring>(); },
      [](tpf_read_interface& in) { return in.readMeshReference(); },
      [](tpf_read_interface& in) { return in.readImageReference(); },
      [](tpf_read_interface& in) { return in.readReference<text>(); }};
  TestPackets file;
  for (int w = 0; w < std::ssize(writers); ++w) {
    ASSERT_EQ(file.write(writers[w]), tpfOk);
    for (int r = 0; r < std::ssize(readers); ++r) {
      bool found = false;
      const tpf_status status = file.read([&](auto& in) { found = readers[r](in); });
      EXPECT_EQ(found, r == w) << w << r;
      EXPECT_EQ(status, r == w ? tpfOk : tpfCorrupt) << w << r;
    }
  }
}

TEST(TPFInterface, WhatIsFilledInLaterIsTestedToo) {
  TestPackets file;
  file.write([](auto&) {});
  const auto read = [&](entity* defined, std::string& found) {
    return file.read([&](tpf_read_interface& in) {
      // Nothing is bound to 5 yet, so the action waits, and the define below runs it. For a text,
      // getObject then gives null and marks the packet invalid, so found stays empty.
      in.resolveReference<label>(5, [&](label* name) { found = name->asUTF8(); });
      in.define<entity>(5, defined);
    });
  };
  std::string found;
  EXPECT_EQ(read(new text("wrong"), found), tpfCorrupt);
  EXPECT_EQ(found, "");
  EXPECT_EQ(read(new label("right"), found), tpfOk);
  EXPECT_EQ(found, "right");
}

TEST(TPFInterface, AClassWithoutPacketTypeFailsTheFile) {
  TestPackets file;
  file.write([](tpf_write_interface& out) {
    EXPECT_STREQ(out.getPacketName(typeid(label)), "kr.tovra.base.label");
    EXPECT_EQ(out.getPacketName(typeid(tpf_dynamic_header)), nullptr);
  });
  const std::string before = krOS::readFile(file.path());
  const shared_cstring unknown("x");
  EXPECT_EQ(file.write([&](auto& out) { out.writePart(&unknown); }), tpfInternalError);
  // The failed write must leave the file of the earlier one in place.
  EXPECT_EQ(krOS::readFile(file.path()), before);
}

TEST(TPFInterface, DamagedFilesEndWithAStatusOrWithUsableEntities) {
  tolerance_table table;
  table.setLengthUnit(create_length_unit("inch"));
  table.setPlaneAngleUnitToDegree();
  // The comma makes getTrimFit run before the count, so that an entity it may create is counted
  // here and doesn't look like a leak at the end.
  const int numBefore = (table.getTrimFit(), number_of_active_entities());
  const TestVariable withoutChecksum("TOVRA_TPF_ASCII");
  TestPackets file;
  file.write([&](auto& out) { out.writePart(&table); });
  const std::string sound = krOS::readFile(file.path());
  const auto use = [](tpf_read_interface& in) {
    // Damage may leave no table to read. If one does come out, its units must bear being used.
    if (const auto* read = in.readReference<tolerance_table>())
      unit_conversion_factor(read->getLengthUnit(), read->getPlaneAngleUnit());
  };

  constexpr std::size_t kPacketBytes = 600;  // what lies before is mostly names of types
  // The fixed seed gives the same damage on each run.
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    std::string damaged = sound;
    // The remainder is 0 to 599, which picks one of the last 600 bytes.
    char& byte = damaged[sound.size() - 1 - random() % kPacketBytes];
    // Spaces stay, so the values remain apart. The new digit may equal the old one and leave the
    // file sound, which is why no status is expected here.
    if (byte != ' ') byte = static_cast<char>('0' + random() % 10);
    krOS::writeFile(file.path(), damaged);
    file.read(use);
  }
  // Cuts of 1 to 50 bytes are tried one by one, then 87, 124 and so on in steps of 37.
  for (std::size_t cut = 1; cut < sound.size(); cut += cut < 50 ? 1 : 37) {
    krOS::writeFile(file.path(), sound.substr(0, sound.size() - cut));
    EXPECT_NE(file.read(use), tpfOk) << cut;
  }
  // Objects from reads that broke off must be gone as well.
  EXPECT_EQ(number_of_active_entities(), numBefore);
}

}  // namespace
}  // namespace krModelDefn
