#include "engine/image/tests/reader_checks.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

namespace {

void WriteBytes(const std::filesystem::path& path, const Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
}

Bytes ReadBytes(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
}

bool IsSane(const ImageBuffer& picture) {
    return picture.width > 0 && picture.height > 0 &&
           picture.pixels.size() ==
               size_t{1} * picture.width * picture.height * (picture.grey ? 1 : 4);
}

} // namespace

ImageBuffer MakeTestPicture(int width, int height, bool hasAlpha) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height));
    picture.hasAlpha = hasAlpha;
    for (int i = 0; i < width * height; i++) {
        const int x = i % width, y = i / width;
        picture.pixels[i * 4] = static_cast<uint8_t>(x * 255 / width);
        picture.pixels[i * 4 + 1] = static_cast<uint8_t>(y * 255 / height);
        picture.pixels[i * 4 + 2] = static_cast<uint8_t>(200 - i);
        picture.pixels[i * 4 + 3] = static_cast<uint8_t>(hasAlpha ? 20 + i : 255);
    }
    return picture;
}

Bytes ConvertPicture(const ImageBuffer& picture, const std::string& format,
                     const std::string& options) {
    std::string folder = (std::filesystem::temp_directory_path() / "pictureXXXXXX").string();
    if (mkdtemp(folder.data()) == nullptr) {
        ADD_FAILURE() << "no folder for temporary files";
        return {};
    }
    const std::string source = folder + "/source", target = folder + "/target";
    WriteBytes(source, picture.pixels);
    const std::string command = "convert -depth 8 -size " + std::to_string(picture.width) + "x" +
                                std::to_string(picture.height) +
                                (picture.grey ? " gray:" : " rgba:") + source +
                                (picture.hasAlpha || picture.grey ? " " : " -alpha off ") +
                                options + " " + format + ":" + target;
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    Bytes file = ReadBytes(target);
    EXPECT_FALSE(file.empty()) << command;
    std::filesystem::remove_all(folder);
    return file;
}

int LargestDifference(const ImageBuffer& a, const ImageBuffer& b) {
    if (a.width != b.width || a.height != b.height || a.pixels.size() != b.pixels.size()) {
        return 256;
    }
    int largest = 0;
    for (size_t i = 0; i < a.pixels.size(); i++) {
        largest = std::max(largest, std::abs(a.pixels[i] - b.pixels[i]));
    }
    return largest;
}

void CheckDamagedCopies(const Decoder& decode, const Bytes& file) {
    ImageBuffer whole;
    ASSERT_TRUE(decode(file, whole));
    ASSERT_TRUE(IsSane(whole));
    const ImageBuffer before = MakeTestPicture(1, 2, true);
    const auto isBefore = [&](const ImageBuffer& picture) {
        return picture.pixels == before.pixels && picture.width == 1 && picture.hasAlpha;
    };

    for (size_t length = 0; length < file.size(); length++) {
        // A copy of just this size, so that the sanitizers see reads behind its end.
        const Bytes shortened(file.begin(), file.begin() + length);
        ImageBuffer picture = before;
        const bool read = decode(shortened, picture);
        EXPECT_TRUE(read ? picture.pixels == whole.pixels : isBefore(picture))
            << "cut to " << length << " of " << file.size() << " bytes";
    }

    std::mt19937 random(1);
    for (int i = 0; i < 3000; i++) {
        Bytes changed = file;
        for (int change = random() % 4; change >= 0; change--) {
            // Half of the changes hit the headers.
            const size_t range =
                random() % 2 == 0 ? std::min<size_t>(64, file.size()) : file.size();
            uint8_t& byte = changed[random() % range];
            byte = static_cast<uint8_t>(random() % 2 == 0 ? random() : byte ^ 1 << random() % 8);
        }
        ImageBuffer picture = before;
        const bool read = decode(changed, picture);
        EXPECT_TRUE(read ? IsSane(picture) : isBefore(picture)) << "changed copy " << i;
    }
}
