#include "platform/shaders/spirv_cache.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/files/files.h"

namespace {

void Write(const std::string& file, std::span<const uint8_t> bytes) {
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()),
               static_cast<std::streamsize>(bytes.size()));
}

} // namespace

TEST(SpirvCache, FindsWhatWasSavedAndNoDamagedFile) {
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("spirv_" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::vector<uint32_t> spirv = {0x07230203, 1, 2, 3, 4, 5};
    EXPECT_FALSE(LoadCachedSpirv(folder, "key"));
    SaveCachedSpirv(folder, "key", spirv);
    EXPECT_EQ(LoadCachedSpirv(folder, "key"), spirv);
    EXPECT_FALSE(LoadCachedSpirv(folder, "kez"));

    const std::string file = std::filesystem::directory_iterator(folder)->path();
    const std::vector<uint8_t> bytes = ReadWholeFile(file).value();
    for (size_t length = 0; length < bytes.size(); ++length) {
        Write(file, std::span(bytes).first(length));
        EXPECT_FALSE(LoadCachedSpirv(folder, "key")) << length << " bytes";
        std::vector<uint8_t> damaged = bytes;
        damaged[length] ^= 4;
        Write(file, damaged);
        EXPECT_FALSE(LoadCachedSpirv(folder, "key")) << "byte " << length;
    }
    std::filesystem::remove_all(folder);
}
