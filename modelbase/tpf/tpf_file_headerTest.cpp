#include <gtest/gtest.h>

#include <regex>

#include "krOS/AppOutput.h"
#include "modelbase/tpf/TestPackets.h"
#include "modelbase/tpf/tpf_file_header.h"

namespace krModelDefn {
namespace {

const auto nothing = [](auto&) {};

TEST(TPFFileHeader, IsWrittenByteForByte) {
  for (const bool ascii : {false, true}) {
    const TestVariable encoding("TOVRA_TPF_ASCII", ascii);
    TestPackets file;
    file.write(nothing);
    const std::string bytes = krOS::readFile(file.path()), flag = ascii ? "0\n" : "1\n";
    const std::regex header(
        "^TovraPacketFile\neliFtekcaParvoT\n3\ntpfModelPartition\n@\nproduct Transfera\n"
        "release 1901.01.01\nversion 1\ncut .+\nwritten -?\\d+   ; .{24}\nchecksummed " +
        flag + "compressed " + flag + "@\n");
    EXPECT_EQ(bytes[0], '\x8F');
    EXPECT_TRUE(std::regex_search(bytes.substr(1, 300), header));
  }
}

TEST(TPFFileHeader, ChangesAreAcceptedOrRefused) {
  const struct {
    const char *from, *to;
    tpf_status status;
  } cases[] = {{"\x8F", ".", tpfOk},
               {"\x8F", "x", tpfNotTPFFile},
               {"Parvo", "parvo", tpfNotTPFFile},
               {"\n3\n", "\n1\n", tpfOk},
               {"\n3\n", "\n4\n", tpfNewerVersion},
               {"\n3\n", "\n3 \n", tpfNewerVersion},
               {"\n3\n", "\n\n", tpfNotTPFFile},
               {"version 1\n", "", tpfOk},
               {"version 1\n", "version \n", tpfOk},
               {"version 1\n", "version 2\n", tpfNotTPFFile},
               {"version 1\n", "experiment 18\nother key\n", tpfOk},
               {"version 1\n", "experiment 17\n", tpfNotTPFFile},
               {"product Transfera", "product ", tpfOk},
               {"\ncut ", "\ncat ", tpfNotTPFFile},
               {"tpfModelPartition", "tpfOther", tpfCorrupt}};
  TestPackets file;
  file.write(nothing);
  const std::string sound = krOS::readFile(file.path());
  for (const auto& c : cases) {
    std::string changed = sound;
    krOS::writeFile(file.path(), changed.replace(sound.find(c.from), strlen(c.from), c.to));
    EXPECT_EQ(file.read(nothing), c.status) << c.to;
    EXPECT_EQ(isFileTPF(file.path()), c.status == tpfOk || c.status == tpfCorrupt) << c.to;
  }
}

TEST(TPFFileHeader, ADamagedBodyIsReported) {
  TestPackets file;
  file.write(nothing);
  std::string bytes = krOS::readFile(file.path());
  bytes[bytes.size() - 50] ^= 1;
  krOS::writeFile(file.path(), bytes);

  const krOS::TestFolder folder;
  krOS::AppOutputStream& channel = krOS::AppOutput::getInstance().channel(1);
  channel.open(folder.path(u"log"));
  EXPECT_EQ(file.read(nothing), tpfBadChecksum);
  channel.close();
  EXPECT_EQ(krOS::readFile(folder.path(u"log")),
            std::string("Error while reading model partition on file: ") + file.path().asUTF8() +
                "\n    The checksum in the file is incorrect, the file is corrupt.\n");
}

}  // namespace
}  // namespace krModelDefn
