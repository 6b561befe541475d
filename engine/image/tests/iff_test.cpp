#include "engine/image/iff.h"

#include "engine/image/tests/reader_checks.h"

namespace {

void AppendChunk(Bytes& file, const std::string& name, const Bytes& data) {
    file.insert(file.end(), name.begin(), name.end());
    file.insert(file.end(), {0, 0, 0, static_cast<uint8_t>(data.size())});
    file.insert(file.end(), data.begin(), data.end());
}

// Three columns and two rows of the colours (10, 11, 12), (20, 21, 22) ... (40, 41, 42).
Bytes MakeIff(const std::string& type, uint8_t planes, bool packed, const Bytes& body) {
    Bytes file = {'F', 'O', 'R', 'M', 0, 0, 0, 0};
    file.insert(file.end(), type.begin(), type.end());
    AppendChunk(file, "ANNO", {'h', 'i'});
    AppendChunk(file, "BMHD",
                {0, 3, 0, 2, 0, 0, 0, 0, planes, 0, static_cast<uint8_t>(packed), 0, 0, 0, 1, 1});
    AppendChunk(file, "CMAP", {10, 11, 12, 20, 21, 22, 30, 31, 32, 40, 41, 42});
    AppendChunk(file, "BODY", body);
    return file;
}

} // namespace

TEST(Iff, StoredForms) {
    struct Case {
        const char* name;
        Bytes file;
    };
    for (const Case& c : {
             Case{"rows of single bytes", MakeIff("PBM ", 8, true, {5, 0, 1, 2, 3, 3, 3})},
             Case{"padded rows", MakeIff("PBM ", 8, true, {3, 0, 1, 2, 0, 128, 253, 3})},
             Case{"unpacked", MakeIff("PBM ", 8, false, {0, 1, 2, 0, 3, 3, 3, 0})},
             Case{"planes of bits",
                  MakeIff("ILBM", 2, true, {3, 0x40, 0, 0x20, 0, 3, 0xE0, 0, 0xE0, 0})},
         }) {
        ImageBuffer picture;
        ASSERT_TRUE(DecodeIff(c.file, picture)) << c.name;
        EXPECT_EQ(picture.pixels, (Bytes{10, 11, 12, 255, 20, 21, 22, 255, 30, 31, 32, 255,
                                         40, 41, 42, 255, 40, 41, 42, 255, 40, 41, 42, 255}))
            << c.name;
        EXPECT_TRUE(picture.hasAlpha) << c.name;
        CheckDamagedCopies(DecodeIff, c.file);
    }
}
