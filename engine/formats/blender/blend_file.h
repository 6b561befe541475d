#pragma once

// The container of a Blender file: blocks of structs as they lay in that program's memory, and a
// catalogue that tells each struct's fields. Fields are found by name, so one reader serves all
// versions, pointer sizes and byte orders.

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/formats/model/byte_reader.h"

struct BlendBlock {
    std::string_view code; // "OB", "ME" and the like; "DATA" belongs to the last of those before it
    uint64_t address = 0;  // by which pointers name it
    int structIndex = 0;
    int owner = 0; // the block that it belongs to; its own number for all but "DATA"
    std::span<const uint8_t> data;
};

struct BlendField {
    std::string_view type;
    size_t offset = 0, size = 0;
    size_t elementSize = 0; // of an array; else the same as the size
};

struct BlendStruct {
    std::string_view name;
    size_t size = 0;
    std::unordered_map<std::string_view, BlendField> fields; // by names without * and brackets
};

// It points into the file's bytes.
struct BlendFile {
    int version = 0; // 279 for 2.79
    size_t pointerSize = 8;
    bool bigEndian = false;
    std::vector<BlendBlock> blocks;
    std::vector<BlendStruct> structs;
    std::unordered_map<std::string_view, int> structOfName;
    // By address and owner: the data of two owners can have the same address.
    std::map<std::pair<uint64_t, int>, int> blockOfAddress;
};

// No value: it is damaged or cut short.
std::optional<BlendFile> ReadBlendStructure(std::span<const uint8_t> bytes);

// One struct of the file, with the rest of its block behind it. A missing record or field reads as
// zeros and leads to missing records, so that calls can be chained.
class BlendRecord {
public:
    BlendRecord() = default;
    BlendRecord(const BlendFile& file, int block);

    explicit operator bool() const { return file != nullptr; }
    std::string_view Type() const;
    int Block() const { return block; } // the same for the same block; -1: missing
    std::span<const uint8_t> Bytes() const { return data; }

    // The records of its kind from this one to the block's end.
    size_t Count() const;
    BlendRecord operator[](size_t index) const;

    // The index is that of an array field's element.
    int Int(std::string_view field, size_t index = 0) const;
    float Float(std::string_view field, size_t index = 0) const;
    Vec3 Vector(std::string_view field) const;
    Mat4 Matrix(std::string_view field) const; // the identity if it is missing
    std::string_view Text(std::string_view field) const;
    BlendRecord Member(std::string_view field) const;
    BlendRecord Follow(std::string_view field, size_t index = 0) const;
    // For a block that is an array of pointers.
    BlendRecord FollowElement(size_t index) const;
    // The records of a "ListBase" field.
    std::vector<BlendRecord> List(std::string_view field) const;

private:
    const BlendField* FindBlendField(std::string_view name) const;
    ByteReader Element(const BlendField* field, size_t index) const;
    BlendRecord Pointee(ByteReader pointer) const;

    const BlendFile* file = nullptr;
    const BlendStruct* type = nullptr; // null: plain bytes
    int block = -1;
    std::span<const uint8_t> data;
};

// The first record of each block of this type, in the file's order.
std::vector<BlendRecord> FindBlendRecords(const BlendFile& file, std::string_view type);
// Of an object, a mesh, an image and the like, as users see it, in UTF-8.
std::string BlendName(const BlendRecord& record);
