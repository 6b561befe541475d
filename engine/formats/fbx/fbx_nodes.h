#pragma once

// The tree of named nodes that an FBX file is, whether binary or text. Nodes point into the file's
// bytes, and their values are decoded only when somebody asks: most of a file is never needed.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr std::string_view fbxBinaryMagic = "Kaydara FBX Binary";
constexpr int maximumFbxDepth = 64;
// In files of ours since version 1.1, a figure's only top bone is its root, which needs no other
// one above it, and meshes without faces are clouds of points.
constexpr std::string_view fbxCreator = "Brackfen FBX exporter, version 1.1";

// How a file writes its values.
enum class FbxEncoding : uint8_t { LittleEndian, BigEndian, Text };

struct FbxNode {
    std::string_view name;
    std::string_view values; // as they stand in the file
    FbxEncoding encoding = FbxEncoding::LittleEndian;
    std::vector<FbxNode> children;
};

// The node without a name whose children are the file's sections. No value: the file is damaged or
// cut short. Binary files of version 7.5 and later have 64-bit node headers, and some programs
// write the highest byte of each number first; all kinds are read.
std::optional<FbxNode> ReadFbxBinary(std::span<const uint8_t> file);
std::optional<FbxNode> ReadFbxText(std::span<const uint8_t> file);

// The first child with this name. Without one it is an empty node, so that calls can be chained.
const FbxNode& FbxChild(const FbxNode& node, std::string_view name);
inline bool HasFbxChild(const FbxNode& node, std::string_view name) {
    return !FbxChild(node, name).name.empty();
}

// ---- Values

enum class FbxValueKind { None, Number, Text, Bytes, Array };

struct FbxValue {
    FbxValueKind kind = FbxValueKind::None;
    int64_t integer = 0; // ids and times have more digits than a double holds
    double number = 0;
    std::string_view text; // a text or a letter code, raw bytes, or an array with its header
    char arrayType = 0;
    bool bigEndian = false; // an array, until it is decoded
};

// Takes the first value off what is left of a node's values. Its kind is None at their end.
FbxValue TakeFbxValue(std::string_view& values, FbxEncoding encoding);
// Counted from 0.
FbxValue FbxValueAt(const FbxNode& node, int index);
inline std::string_view FbxChildText(const FbxNode& node, std::string_view name) {
    return FbxValueAt(FbxChild(node, name), 0).text;
}

// All numbers of a node, be they an array, packed or not, or the series of single values that files
// before version 7 have. No value: the array is damaged. For float, double, int32_t and int64_t.
template <typename Number>
std::optional<std::vector<Number>> ReadFbxArray(const FbxNode& node);
