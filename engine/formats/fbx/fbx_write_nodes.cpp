#include "engine/formats/fbx/fbx_write_nodes.h"

#include <array>
#include <cassert>
#include <limits>

namespace {

using namespace std::string_view_literals;

constexpr std::string_view fileHeader = "Kaydara FBX Binary  \0\x1a\0"sv;
constexpr size_t nodeHeaderSize = 13; // as many zeros close a list of nodes

// Strict readers check the first against the file's id and its time of creation.
constexpr std::array<uint8_t, 16> footerId = {0xfa, 0xbc, 0xab, 0x09, 0xd0, 0xc8, 0xd4, 0x66,
                                              0xb1, 0x76, 0xfb, 0x83, 0x1c, 0xf7, 0x26, 0x7e};
constexpr std::array<uint8_t, 16> footerMagic = {0xf8, 0x5a, 0x8c, 0x6a, 0xde, 0xf5, 0xd9, 0x7e,
                                                 0xec, 0xe9, 0x0c, 0xe3, 0x75, 0x8f, 0x29, 0x0b};
constexpr size_t footerAlignment = 16;
constexpr size_t footerZeros = 120;
constexpr size_t largestFooter = 192;

MemoryWriteStream& StartValue(FbxWriteNode& node, char type) {
    node.propertyCount++;
    WriteU8(node.properties, type);
    return node.properties;
}

template <typename Element>
void WriteElements(MemoryWriteStream& stream, std::span<const Element> elements) {
    WriteBytes(stream, {reinterpret_cast<const uint8_t*>(elements.data()), elements.size_bytes()});
}

template <typename Element>
void AddArray(FbxWriteNode& node, char type, std::span<const Element> array) {
    MemoryWriteStream& stream = StartValue(node, type);
    WriteInt32(stream, std::ssize(array));
    WriteInt32(stream, 0); // not packed
    WriteInt32(stream, static_cast<int64_t>(array.size_bytes()));
    WriteElements(stream, array);
}

void WriteZeros(MemoryWriteStream& file, size_t count) {
    file.bytes.insert(file.bytes.end(), count, 0);
}

// Readers pass over an animation layer that isn't closed like a node with children.
bool HasNullRecord(const FbxWriteNode& node) {
    return !node.children.empty() || node.name == "References" || node.name == "AnimationLayer";
}

void WriteFbxNode(MemoryWriteStream& file, const FbxWriteNode& node) {
    assert(node.name.size() <= std::numeric_limits<uint8_t>::max());
    WriteInt32(file, static_cast<int64_t>(node.endOffset));
    WriteInt32(file, node.propertyCount);
    WriteInt32(file, std::ssize(node.properties.bytes));
    WriteU8(file, static_cast<int>(node.name.size()));
    WriteElements<char>(file, node.name);
    WriteBytes(file, node.properties.bytes);
    for (const FbxWriteNode& child : node.children) {
        WriteFbxNode(file, child);
    }
    if (HasNullRecord(node)) {
        WriteZeros(file, nodeHeaderSize);
    }
}

void WriteFooter(MemoryWriteStream& file) {
    WriteBytes(file, footerId);
    WriteZeros(file, footerAlignment - file.bytes.size() % footerAlignment);
    WriteInt32(file, 0);
    WriteInt32(file, writtenFbxVersion);
    WriteZeros(file, footerZeros);
    WriteBytes(file, footerMagic);
}

} // namespace

void AddFbxString(FbxWriteNode& node, std::string_view text) {
    MemoryWriteStream& stream = StartValue(node, 'S');
    WriteInt32(stream, std::ssize(text));
    for (const char character : text) {
        WriteU8(stream, character == '\xff' ? 0 : character);
    }
}

void AddFbxValue(FbxWriteNode& node, FbxLetter letter) {
    WriteU8(StartValue(node, 'C'), letter.letter);
}

void AddFbxValue(FbxWriteNode& node, int32_t number) {
    WriteInt32(StartValue(node, 'I'), number);
}

void AddFbxValue(FbxWriteNode& node, int64_t number) {
    WriteInt64(StartValue(node, 'L'), number);
}

void AddFbxValue(FbxWriteNode& node, double number) {
    WriteDouble(StartValue(node, 'D'), number);
}

void AddFbxValue(FbxWriteNode& node, const Vec3& vector) {
    for (const double number : {vector.x, vector.y, vector.z}) {
        AddFbxValue(node, number);
    }
}

void AddFbxValue(FbxWriteNode& node, std::span<const uint8_t> rawBytes) {
    MemoryWriteStream& stream = StartValue(node, 'R');
    WriteInt32(stream, std::ssize(rawBytes));
    WriteBytes(stream, rawBytes);
}

void AddFbxValue(FbxWriteNode& node, std::span<const int32_t> array) {
    AddArray(node, 'i', array);
}

void AddFbxValue(FbxWriteNode& node, std::span<const int64_t> array) {
    AddArray(node, 'l', array);
}

void AddFbxValue(FbxWriteNode& node, std::span<const float> array) {
    AddArray(node, 'f', array);
}

void AddFbxValue(FbxWriteNode& node, std::span<const double> array) {
    AddArray(node, 'd', array);
}

void ConnectFbx(FbxWriteNode& connections, int64_t child, int64_t parent) {
    AddFbxNode(connections, "C", "OO", child, parent);
}

void ConnectFbx(FbxWriteNode& connections, int64_t child, int64_t parent,
                std::string_view property) {
    AddFbxNode(connections, "C", "OP", child, parent, property);
}

size_t ComputeFbxNodeOffsets(FbxWriteNode& node, size_t start) {
    size_t size = nodeHeaderSize + node.name.size() + node.properties.bytes.size();
    for (FbxWriteNode& child : node.children) {
        size += ComputeFbxNodeOffsets(child, start + size);
    }
    size += HasNullRecord(node) ? nodeHeaderSize : 0;
    node.endOffset = start + size;
    return size;
}

std::optional<std::vector<uint8_t>> WriteFbxDocument(FbxWriteNode& document) {
    size_t size = fileHeader.size() + sizeof(writtenFbxVersion);
    for (FbxWriteNode& section : document.children) {
        size += ComputeFbxNodeOffsets(section, size);
    }
    if (size > std::numeric_limits<uint32_t>::max()) {
        return std::nullopt;
    }
    MemoryWriteStream file;
    ReserveBytes(file, size + nodeHeaderSize + largestFooter);
    WriteElements<char>(file, fileHeader);
    WriteInt32(file, writtenFbxVersion);
    for (const FbxWriteNode& section : document.children) {
        WriteFbxNode(file, section);
    }
    WriteZeros(file, nodeHeaderSize);
    WriteFooter(file);
    return std::move(file.bytes);
}
