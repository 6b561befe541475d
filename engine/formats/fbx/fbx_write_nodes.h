#pragma once

// A binary FBX file of version 7400 in the making: a tree of nodes with encoded values. A node
// starts with the offset of its end, so nothing is written before the tree is whole.

#include <cstdint>
#include <list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/io/memory_stream.h"

constexpr int32_t writtenFbxVersion = 7400;

struct FbxWriteNode {
    std::string name; // up to 255 characters
    int propertyCount = 0;
    MemoryWriteStream properties;
    std::list<FbxWriteNode> children; // a list, so that builders can hold on to them
    size_t endOffset = 0;             // by ComputeFbxNodeOffsets
};

// ---- Values. The argument's type decides the stored one.

struct FbxLetter {
    char letter = 0;
};

// Bytes 0xFF become 0: so the zero that parts an object's name from its class is spelt.
void AddFbxString(FbxWriteNode& node, std::string_view text);
inline void AddFbxValue(FbxWriteNode& node, std::string_view text) {
    AddFbxString(node, text);
}
void AddFbxValue(FbxWriteNode& node, FbxLetter letter);
void AddFbxValue(FbxWriteNode& node, int32_t number);
void AddFbxValue(FbxWriteNode& node, int64_t number);
void AddFbxValue(FbxWriteNode& node, double number);
void AddFbxValue(FbxWriteNode& node, const Vec3& vector); // three doubles
void AddFbxValue(FbxWriteNode& node, std::span<const uint8_t> rawBytes);
void AddFbxValue(FbxWriteNode& node, std::span<const int32_t> array);
void AddFbxValue(FbxWriteNode& node, std::span<const int64_t> array);
void AddFbxValue(FbxWriteNode& node, std::span<const float> array);
void AddFbxValue(FbxWriteNode& node, std::span<const double> array);

template <typename... Values>
FbxWriteNode& AddFbxNode(FbxWriteNode& parent, std::string_view name, const Values&... values) {
    FbxWriteNode& node = parent.children.emplace_back();
    node.name = name;
    (AddFbxValue(node, values), ...);
    return node;
}

// ---- Rows of a "Properties70" node

struct FbxRowType {
    std::string_view type, label, flags;
};

constexpr FbxRowType fbxBoolRow = {"bool", "", ""};
constexpr FbxRowType fbxEnumRow = {"enum", "", ""};
constexpr FbxRowType fbxIntRow = {"int", "Integer", ""};
constexpr FbxRowType fbxDoubleRow = {"double", "Number", ""};
constexpr FbxRowType fbxNumberRow = {"Number", "", "A"};
constexpr FbxRowType fbxTimeRow = {"KTime", "Time", ""};
constexpr FbxRowType fbxStringRow = {"KString", "", ""};
constexpr FbxRowType fbxPathRow = {"KString", "XRefUrl", ""};
constexpr FbxRowType fbxColorRow = {"Color", "", "A"};
constexpr FbxRowType fbxColorRgbRow = {"ColorRGB", "Color", ""};
constexpr FbxRowType fbxVectorRow = {"Vector", "", "A"};
constexpr FbxRowType fbxVector3DRow = {"Vector3D", "Vector", ""};
constexpr FbxRowType fbxObjectRow = {"object", "", ""};
constexpr FbxRowType fbxCompoundRow = {"Compound", "", ""};

template <typename... Values>
void AddFbxRow(FbxWriteNode& rows, std::string_view name, const FbxRowType& type,
               const Values&... values) {
    AddFbxNode(rows, "P", name, type.type, type.label, type.flags, values...);
}

// A row whose type is called like itself.
template <typename Value>
void AddFbxOwnRow(FbxWriteNode& rows, std::string_view name, std::string_view flags,
                  const Value& value) {
    AddFbxRow(rows, name, {name, "", flags}, value);
}

// One row for each name, all alike.
template <typename... Values>
void AddFbxRows(FbxWriteNode& rows, std::initializer_list<std::string_view> names,
                const FbxRowType& type, const Values&... values) {
    for (const std::string_view name : names) {
        AddFbxRow(rows, name, type, values...);
    }
}

// ---- Connections, rows of the section of that name

void ConnectFbx(FbxWriteNode& connections, int64_t child, int64_t parent);
void ConnectFbx(FbxWriteNode& connections, int64_t child, int64_t parent,
                std::string_view property);

// ---- The file

// Sets the end offsets of the node and of all below it, and returns its size.
size_t ComputeFbxNodeOffsets(FbxWriteNode& node, size_t start);
// The document's children are the file's sections. No value: the file would have 4 GiB or more.
std::optional<std::vector<uint8_t>> WriteFbxDocument(FbxWriteNode& document);
