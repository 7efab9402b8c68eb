/*
 * Checks how files are classified and what errors they give, using small packages built on the
 * spot, then reads a text file damaged in 300 ways to see that loading either fails or gives a
 * model that can be used and freed.
 */
#include <gtest/gtest.h>

#include <random>

#include "io/PackageFile.h"
#include "modelbase/model/SampleModel.h"

namespace krModelDefn {
namespace {

using krString::IString;

TEST(tpf_read_model, TellsWhyAFileIsNoModel) {
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*kr::Reference(new model), folder.path(u"plain")));
  const auto pack = [&](const char16_t* name, const char* master, bool marked) {
    ioPackageFile package;
    package.open(folder.path(name));
    krOS::writeFile(folder.path(u"line"), master);
    package.addEntry(folder.path(u"line"), u"master", false);
    package.addEntry(folder.path(u"plain"), u"top.tpf", true);
    // Only the presence of the mark is examined, so the file with the master's line can serve for
    // it.
    if (marked) package.addEntry(folder.path(u"line"), u"TovraPacketFile", false);
    package.update();
    return name;
  };
  // The packages are built while this table is filled. In "no model" the line names the entry that
  // holds it, which exists but is plain text.
  const struct {
    const char16_t* name;
    tpf_read_model::tpf_type type;
    std::string error;
  } cases[] = {
      {u"plain", tpf_read_model::kFile, ""},
      {pack(u"sound", "package://top.tpf\r\n", true), tpf_read_model::kPackage, ""},
      {u"none", tpf_read_model::kInvalid, "the file does not exist."},
      {u".", tpf_read_model::kInvalid, "the file is not an TPF file."},
      {pack(u"unmarked", "top.tpf\n", false), tpf_read_model::kInvalid,
       "the file is not an TPF file."},
      {pack(u"astray", "other.tpf\n", true), tpf_read_model::kInvalid,
       "malformed package: the master file referenced does not exist."},
      {pack(u"no model", "master\n", true), tpf_read_model::kInvalid,
       "malformed package: the master file referenced is not a valid TPF file."},
  };
  for (const auto& c : cases) {
    const kr::Reference<tpf_read_model> reader = new tpf_read_model(folder.path(c.name));
    // Reading comes first because it classifies the file; getError alone would not.
    EXPECT_EQ(bool(reader->readModel()), c.error.empty()) << c.error;
    EXPECT_EQ(reader->typeOfFile(), c.type) << c.error;
    EXPECT_EQ(reader->getError().message(), c.error);
  }
}

// Text files have no checksums, so the damage reaches the readers.
TEST(tpf_read_model, DamagedFilesDoNoHarm) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"top.tpf");
  {
    const TestVariable text("TOVRA_TPF_ASCII");
    ASSERT_TRUE(save(*sampleModel(folder, /*withAsset=*/false), path));
  }
  const std::string sound = krOS::readFile(path);
  const int numEntities = number_of_active_entities();
  // The fixed seed repeats the same sequence, so the run number in a failure message leads back to
  // the same damage.
  std::mt19937 random(1);
  for (int run = 0; run < 300; ++run) {
    std::string damaged = sound;
    // Runs 0, 10 and so on to 290 shorten the file, by at least 11 bytes; the other 270 change one
    // digit.
    const bool cut = run % 10 == 0;
    if (cut) damaged.resize(random() % (sound.size() - 10));
    // Repeated because a pick may hit no digit, or replace a digit by itself.
    while (!cut && damaged == sound) {
      char& c = damaged[random() % damaged.size()];
      if (std::isdigit(static_cast<unsigned char>(c))) c = "0123456789-"[random() % 11];
    }
    krOS::writeFile(path, damaged);
    const kr::Reference<model> read = readModel(path);
    // A shortened file must be refused, while one with a changed digit may still load.
    EXPECT_FALSE(cut && read) << run;
    if (!read) continue;
    dump_file out;
    out.open(u"/dev/null");
    read->dump(out, 0, nullptr);
    read->sceneGraph.required(false);
  }
  EXPECT_EQ(number_of_active_entities(), numEntities);  // no ring keeps any alive
}

}  // namespace
}  // namespace krModelDefn
