/*
 * Drives one FileWrapper through appending, reading, failing and deferred opening, and compares
 * its return values with what is on the disk. The fixture gives each test a fresh wrapper and a
 * file name that is cleared before and after.
 */
#include "system_wrappers/file_wrapper.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace OrvanRTC {
namespace {

class FileWrapperTest : public ::testing::Test {
 protected:
  FileWrapperTest() { std::filesystem::remove(name_); }
  ~FileWrapperTest() override { std::filesystem::remove(name_); }

  std::string Content() const {
    std::ostringstream text;
    text << std::ifstream(name_).rdbuf();
    return text.str();
  }

  // The name has a space and letters beyond ASCII to show that such paths work. The process id
  // keeps simultaneous runs apart.
  const std::string name_ = std::filesystem::temp_directory_path() /
                            ("d\xC3\xA9j\xC3\xA0 vu " + std::to_string(getpid()));
  const std::unique_ptr<FileWrapper> file_ = FileWrapper::Create();
};

TEST_F(FileWrapperTest, AppendsWithinItsLimit) {
  std::ofstream(name_) << "old ";
  ASSERT_EQ(file_->OpenFile(name_.c_str(), false), 0);
  file_->SetMaxFileSize(100);
  const std::string block(60, 'x');
  EXPECT_EQ(file_->WriteText("%d ", 42), 3);  // not counted
  EXPECT_TRUE(file_->Write(block.data(), 60));
  // 60 and 60 exceed the limit of 100. The block is refused as a whole, and the file stays open.
  EXPECT_FALSE(file_->Write(block.data(), 60));
  EXPECT_TRUE(file_->Open());
  // 4 for "old ", 3 for "42 " and 60 for the block that fitted.
  EXPECT_EQ(file_->Position(), 67);
  EXPECT_EQ(file_->Rewind(), 0);  // counts anew, goes on at the end
  EXPECT_TRUE(file_->Write("end", 3));
  EXPECT_FALSE(file_->Write(nullptr, 3));
  EXPECT_FALSE(file_->Write("end", -1));
  char byte;
  EXPECT_EQ(file_->CloseFile(), 0);
  EXPECT_EQ(file_->Read(&byte, 1), -1);
  EXPECT_EQ(Content(), "old 42 " + block + "end");
}

TEST_F(FileWrapperTest, ReadsOnceOrInALoop) {
  std::ofstream(name_) << "0123456789";
  char buffer[16];
  ASSERT_EQ(file_->OpenFile(name_.c_str(), true), 0);
  EXPECT_FALSE(file_->Write("x", 1));
  // A file opened for reading without the loop flag cannot be rewound.
  EXPECT_EQ(file_->Rewind(), -1);
  // Asking for 16 bytes of 10 reaches the end, which closes the file here but leaves it open in
  // the loop below.
  EXPECT_EQ(file_->Read(buffer, 16), 10);
  EXPECT_FALSE(file_->Open());

  ASSERT_EQ(file_->OpenFile(name_.c_str(), true, true), 0);
  EXPECT_EQ(file_->Read(buffer, 16), 10);
  EXPECT_TRUE(file_->Open());
  EXPECT_EQ(file_->Rewind(), 0);
  EXPECT_EQ(file_->Read(buffer, 16), 10);
}

TEST_F(FileWrapperTest, FullDiskIsAFailure) {
  ASSERT_EQ(file_->OpenFile("/dev/full", false), 0);
  // Too much to stay in the buffer, so Write itself meets the error that /dev/full gives for lack
  // of space.
  const std::string block(100000, 'x');
  EXPECT_FALSE(file_->Write(block.data(), static_cast<int>(block.size())));
  EXPECT_FALSE(file_->Open());
  // Small writes fail when the buffer is emptied; the next write tells.
  ASSERT_EQ(file_->OpenFile("/dev/full", false), 0);
  EXPECT_TRUE(file_->Write("x", 1));
  EXPECT_NE(file_->Flush(), 0);
  EXPECT_FALSE(file_->Write("x", 1));
}

TEST_F(FileWrapperTest, NamesAndDeferredOpening) {
  const std::string too_long(1024, 'x');
  EXPECT_EQ(file_->OpenFile(too_long.c_str(), false), -1);
  char part[5];
  EXPECT_EQ(file_->FileName(part, sizeof(part)), -1);

  file_->SetDeferredOpen();
  EXPECT_FALSE(file_->Open());
  const std::string folder = name_ + ".d";
  const std::string inside = folder + "/file";
  // The folder does not exist yet, so opening fails, but the name is kept for later writes.
  EXPECT_EQ(file_->OpenFile(inside.c_str(), false), -1);
  EXPECT_TRUE(file_->Open());  // it has a name and tries again
  // The folder is still missing, and "a" is lost rather than stored. Only "b" arrives, hence the
  // size of 1 below.
  EXPECT_FALSE(file_->Write("a", 1));
  std::filesystem::create_directory(folder);
  EXPECT_TRUE(file_->Write("b", 1));
  EXPECT_EQ(file_->FileName(part, sizeof(part)), 0);
  // Five bytes hold four characters and the terminating zero; a longer name is cut, not refused.
  EXPECT_EQ(std::string(part), inside.substr(0, 4));
  file_->CloseFile();
  EXPECT_FALSE(file_->Open());
  EXPECT_EQ(std::filesystem::file_size(inside), 1u);
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace OrvanRTC
