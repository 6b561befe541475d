#include "engine/io/shared_bytes.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/basics/random.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(SharedBytes, LargeFilesAreReadWhole) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = folder.Path() + "/large";
    EXPECT_FALSE(ReadLargeFile(path));
    EXPECT_FALSE(ReadLargeFile(folder.Path()));
    RandomGenerator random;
    for (const size_t size : {0, 1, 2 << 20, (5 << 20) + 3}) {
        std::vector<uint8_t> bytes(size);
        std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(NextRandom(random)); });
        ASSERT_TRUE(SaveWholeFile(path, bytes, Durability::Scratch));
        EXPECT_TRUE(std::ranges::equal(ReadLargeFile(path).value(), bytes)) << size;
    }
}

// The first tells no size, the second a whole page.
TEST(SharedBytes, FilesOfTheSystemAreReadWhole) {
    for (const char* path : {"/proc/version", "/sys/devices/system/cpu/online"}) {
        if (FileExists(path)) {
            EXPECT_FALSE(ReadLargeFile(path).value_or(SharedBytes()).empty()) << path;
        }
    }
}
