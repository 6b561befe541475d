#pragma once

// Small files with what our own writers never write.

#include "engine/formats/model/model_files.h"
#include "engine/io/packing.h"

// Writes numbers as their types say, and texts without an end.
struct SampleBytes {
    std::vector<uint8_t> bytes;

    template <typename... Numbers>
    SampleBytes& Put(Numbers... numbers) {
        (Text({reinterpret_cast<const char*>(&numbers), sizeof(numbers)}), ...);
        return *this;
    }
    SampleBytes& Text(std::string_view text) {
        for (const char character : text) {
            bytes.push_back(character);
        }
        return *this;
    }
    SampleBytes& Name(std::string_view text) { return Text(text).Zeros(1); }
    SampleBytes& Zeros(size_t count) { return Text(std::string(count, '\0')); }
    SampleBytes& Words(std::initializer_list<uint16_t> words) {
        for (const uint16_t word : words) {
            Put(word);
        }
        return *this;
    }
    SampleBytes& Chunk(uint16_t id, int length = 0) { return Put(id, length); }
    SampleBytes& Id(int id) { return Put(-1, -1, -1, -1, id, -1); }
};

// A mesh without faces, then two submeshes on three shared vertices, whose last follows bone 300.
inline std::vector<uint8_t> SampleMeshFile() {
    SampleBytes file;
    file.Words({0x1000}).Text("[any]\n").Chunk(0x3000).Put(false).Chunk(0x3000).Put(true);
    file.Chunk(0x5000).Put(3).Chunk(0x5100).Chunk(0x5110).Words({0, 2, 1, 0, 0});
    file.Chunk(0x5200).Words({0, 12}).Chunk(0x5210).Put(Vec3(), Vec3{1, 0, 0}, Vec3{1, 2, 0});
    for (int submesh = 0; submesh < 2; submesh++) {
        file.Chunk(0x4000).Text("\n").Put(true, 3, false).Words({0, 1, 2});
    }
    file.Chunk(0x6000).Text("a.skeleton\n").Chunk(0x7000, 12).Put(2).Words({300});
    return file.Chunk(0x9000, 34).Zeros(28).bytes;
}

// The lengths of its bones don't count their names.
inline std::vector<uint8_t> SampleSkeletonFile() {
    constexpr float half = 0.70710678f;
    SampleBytes file;
    file.Words({0x1000}).Text("[any]\n");
    file.Chunk(0x2000, 36)
        .Text("a name of many letters\n")
        .Words({7})
        .Put(Vec3(), Vec4{0, 0, half, half});
    file.Chunk(0x2000, 48)
        .Text("b\n")
        .Words({300})
        .Put(Vec3{1, 0, 0}, Vec4{0, 0, 0, 1}, Vec3{1, 1, 1});
    file.Chunk(0x3000).Words({300, 7}).Chunk(0x4000).Text("wave\n").Put(1.0f);
    file.Chunk(0x4100).Words({300}).Chunk(0x4110, 10).Put(0.0f);
    return file.Chunk(0x4110, 38).Put(1.0f, Vec4{half, 0, 0, half}, Vec3()).bytes;
}

// Unpacked: a textured triangle on two bones, placed twice; the second place is the upper bone.
inline std::vector<uint8_t> SamplePcbData() {
    SampleBytes data;
    data.Text("MAINCHUNK").Put(0, 0, 0, 0, 1, 1, 1, 1).Zeros(28).Put(2);
    data.Text("TEXMCHUNK").Name("wood.jpg").Id(40).Put(1, 1, 0).Name("property").Put(1, 1, 0, 0);
    data.Put(Vec3{0, 1, 0}, Vec3{1, 0, 0}, Vec3(), Vec3(), true).Zeros(4); // u and v change places
    data.Text("MATLCHUNK").Name("oak").Id(70000).Put(0).Id(-1).Id(40).Zeros(10 * 24);
    data.Zeros(12 + 48 + 48 + 48 + 4 + 6 + 4 + 44 + 1 + 4 + 12).Put(1, 2).Zeros(6);
    data.Text("TOPOCHUNK").Name("triangle").Id(9).Put(true, 3, 2, 2, 0);
    data.Put(Vec3(), 1, 1.0f, 1, 0, Vec3{1, 0, 0}, 0, 0, Vec3{0, 0, 2}, 2, 0.5f, 0.5f, 2, 1, 0);
    for (const int last : {2, 3}) {
        data.Id(70000).Put(0);
        for (const int vertex : {0, 1, last}) {
            data.Put(vertex).Zeros(28).Put(1, 0.2f, 0.7f);
        }
    }
    Mat4 upper, aside;
    upper[14] = 1;
    aside[12] = 5;
    data.Id(1).Put(Mat4()).Id(2).Put(upper).Text("MESHCHUNK");
    for (const int id : {1, 2}) {
        data.Name(id == 1 ? "first" : "second").Id(id).Id(id - 1).Id(0).Zeros(2 + 24);
        data.Put(Vec3{1, 1, 1}, id == 1 ? Mat4() : aside, 0).Zeros(3).Id(9);
    }
    data.Text("APRSCHUNK").Name("first").Id(0).Id(2).Put(0, 0, 0, 1, 1, 1);
    data.Put(0, Vec3{1, 2, 3}).Zeros(44).Put(0, Quat{0, 1, 0, 0}).Zeros(20 + 76);
    return data.bytes;
}

inline std::vector<uint8_t> PackedPcbFile(std::span<const uint8_t> data) {
    std::vector<uint8_t> packed = {0x78, 0x01};
    AppendPacked(packed, data, PackEffort::Fast);
    const auto size = static_cast<int>(data.size()), packedSize = static_cast<int>(packed.size());
    return SampleBytes().Put(size, packedSize).Text(TextOfBytes(packed)).bytes;
}

inline std::vector<uint8_t> SamplePcbFile() {
    return PackedPcbFile(SamplePcbData());
}
