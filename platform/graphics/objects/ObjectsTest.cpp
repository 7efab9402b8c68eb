#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "QVR/Devices.h"

namespace QVR::Objects {
namespace {

TEST(Objects, InternedTextsAreOne) {
  std::vector<UString*> found(4);
  std::vector<std::thread> threads;
  for (UString*& one : found)
    threads.emplace_back([&one] {
      for (int i = 0; i < 200; ++i) one = Intern(std::to_string(i).c_str());
    });
  for (std::thread& thread : threads) thread.join();
  for (const UString* one : found) EXPECT_EQ(one, Intern(u"199"));
  EXPECT_EQ(Intern("\xC3\xA4"), Intern(u"\u00E4"));
  EXPECT_FALSE(Intern(static_cast<const char16_t*>(nullptr)));
  EXPECT_NE(UniqueStringTable::CreateUniqueName(u"map"),
            UniqueStringTable::CreateUniqueName(u"map"));
  EXPECT_FALSE(KString(u"\u00E4").IsEnglishString());
}

TEST(Objects, AttachmentsAreReplacedAndCounted) {
  struct Thing : ARefCounted, AAttachable {};
  const AutoPtr<Thing> holder(new Thing), held(new Thing);
  UString* const name = Intern(u"thing");
  holder->AddRefCountedAttachment(name, held.Get());
  EXPECT_EQ(held->RefCount(), 2);
  EXPECT_EQ(holder->GetAttachmentVoidData(name), held.Get());
  int number = 0;
  holder->AddVoidAttachment(name, &number);
  EXPECT_EQ(held->RefCount(), 1);
  EXPECT_EQ(holder->GetAttachmentVoidData(name), &number);
  holder->ClearAttachments();
  EXPECT_FALSE(holder->GetAttachmentVoidData(name));
}

TEST(Objects, BlocksGoBackToTheirPool) {
  static IFixedBlockAllocator* const pool =  // pools live as long as the process
      ObjModel::CreateFixedBlockAllocator(nullptr, 100, 32, ~0u);
  std::vector<void*> blocks;
  for (int i = 0; i < 100; ++i) {
    blocks.push_back(pool->Allocate());
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(blocks.back()) % 16, 0u);
    std::fill_n(static_cast<char*>(blocks.back()), 100, char(i));
  }
  for (int i = 0; i < 100; ++i) EXPECT_EQ(static_cast<char*>(blocks[i])[99], char(i));
  void* const last = blocks.back();
  for (void* block : blocks) QVRDelete(block);
  EXPECT_EQ(pool->Allocate(), last);
  QVRDelete(last);
  EXPECT_EQ(ObjModel::CreateFixedBlockAllocator(nullptr, 100, 32, ~0u), pool);
  QVRDelete(ObjModel::QVRNew(10));
  QVRDelete(nullptr);
}

TEST(Objects, FilesAreFoundBelowTheBaseFolder) {
  class Handler : public IFileHandler {
   public:
    KString BaseFolder() override { return KString((folder.u16string() + u"/").c_str()); }
    std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("files" + std::to_string(getpid()));
  } handler;
  std::filesystem::create_directories(handler.folder / "Textures");
  std::ofstream(handler.folder / "Textures" / "wood.png") << "x";
  std::ofstream(handler.folder / "Textures" / "\xE4.png") << "x";  // not UTF-8
  KString odd(Intern("\xE4.png"));
  EXPECT_TRUE(handler.FindFile(odd, 3));
  KString name(u"wood.png");
  EXPECT_TRUE(handler.FindFile(name, 3));
  EXPECT_TRUE(name == (handler.folder / "Textures" / "wood.png").u16string().c_str());
  KString slashes(u"Textures\\wood.png");
  EXPECT_TRUE(handler.FindFile(slashes, 3));
  KString none(u"iron.png");
  EXPECT_FALSE(handler.FindFile(none, 3));
  EXPECT_TRUE(none == u"iron.png");
  std::filesystem::remove_all(handler.folder);
}

TEST(Objects, BoxesAndMatrices) {
  SBox3 box;
  EXPECT_TRUE(box.IsEmpty());
  const SharedMatrix move(ADevMatrix::Translation(1, 2, 3));
  box.TransformAndRebox(move);
  EXPECT_TRUE(box.IsEmpty());
  box.IncludeBox(SBox3({-1, -1, -1}, {1, 1, 1}));
  box.TransformAndRebox(move);
  EXPECT_EQ(box.mMax[2], 4);
  box.ValidateSphere();
  EXPECT_NEAR(box.mRadius, std::sqrt(3), 1e-6);

  // Depth runs from 0 at the near end to 1 at the far end.
  for (const ADevMatrix& projection : {ADevMatrix::ComputeFOVProjection(1, 1.5f, 2, 10, true),
                                       ADevMatrix::ComputeOrthoProjection(4, 3, 2, 10, true)}) {
    const auto depth = [&](float z) {
      const vec4<float> clip = vec4<float>{0, 0, z, 1} * projection.mMatrix;
      return clip.z / clip.w;
    };
    EXPECT_NEAR(depth(2), 0, 1e-6);
    EXPECT_NEAR(depth(10), 1, 1e-6);
    const AutoPtr<Devices::ARenderCamera> camera(
        new Devices::ARenderCamera(nullptr, new SharedMatrix(projection)));
    EXPECT_NEAR(camera->NearClip(), 2, 1e-4);
    EXPECT_NEAR(camera->FarClip(), 10, 1e-4);
  }
}

}  // namespace
}  // namespace QVR::Objects
