#include "engine/edit/files/bank_files.h"

#include <algorithm>
#include <array>

#include "engine/edit/textures/stock_textures.h"
#include "engine/io/finite_numbers.h"
#include "engine/io/memory_stream.h"
#include "engine/io/packing.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/own_normals.h"
#include "engine/scene/object_fields.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr int64_t storedVertexSize = 20, storedKeyVertexSize = 12, storedFaceSize = 32;
constexpr int texturesMark = 2030; // in front of the list

// Empty if no key has a name.
std::vector<uint8_t> JoinKeyNames(const Object3D& mesh) {
    std::vector<uint8_t> names;
    if (std::ranges::all_of(mesh.keys, &std::string::empty, &VertexKey::name)) {
        return names;
    }
    for (const VertexKey& key : mesh.keys) {
        names.insert(names.end(), key.name.begin(), key.name.end());
        names.push_back(0);
    }
    names.pop_back();
    return names;
}

void NameKeys(Object3D& mesh, std::span<const uint8_t> names) {
    size_t key = 0;
    for (const uint8_t letter : names) {
        if (letter == 0) {
            key++;
        } else if (key < mesh.keys.size()) {
            mesh.keys[key].name += static_cast<char>(letter);
        }
    }
}

void ReadVertices(MemoryReadStream& stream, Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        for (float* value : {&vertex.x, &vertex.y, &vertex.z, &vertex.u, &vertex.v}) {
            *value = ReadFinite(stream);
        }
    }
    for (VertexKey& key : mesh.keys) {
        key.vertices.resize(mesh.vertices.size());
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = ReadFiniteVec3(stream);
        }
    }
}

// False: a corner is no vertex.
bool ReadFaces(MemoryReadStream& stream, Object3D& mesh) {
    for (ObjectFace& face : mesh.faces) {
        for (int* corner : {&face.n0, &face.n1, &face.n2}) {
            *corner = ReadInt32(stream);
            if (*corner < 0 || *corner >= std::ssize(mesh.vertices)) {
                return false;
            }
        }
        face.nt = static_cast<int16_t>(ReadInt32(stream));
        face.nt2 = static_cast<int16_t>(ReadInt32(stream));
        face.ref = static_cast<uint8_t>(ReadInt32(stream));
        face.tag = ReadInt32(stream);
        face.mark = static_cast<int16_t>(ReadInt32(stream));
    }
    return true;
}

// number | opacity | glowMode | glowParam | storedFlags | hasAlpha | width | height | size | a PNG
// file | width | height | size | packed heights
void WriteTexture(MemoryWriteStream& stream, int number, const StockTexture& texture,
                  const ImageBuffer& pixels) {
    const KeptTextureSlot& picture = texture.picture;
    const SharedBytes png = !picture.encodedData.empty() ? picture.encodedData
                                                         : SharedBytes(EncodeStoredPicture(pixels));
    const CopyOnWrite<ImageBuffer> heights = StockPixels(texture.relief);
    std::vector<uint8_t> packed;
    AppendPacked(packed, heights->pixels, PackEffort::Fast);
    for (const int64_t value :
         {int64_t{number}, int64_t{picture.opacity}, int64_t{picture.glowMode},
          int64_t{picture.glowParam}, int64_t{picture.storedFlags}, int64_t{pixels.hasAlpha},
          int64_t{pixels.width}, int64_t{pixels.height}, static_cast<int64_t>(png.size())}) {
        WriteInt32(stream, value);
    }
    WriteBytes(stream, {png.data(), png.size()});
    WriteInt32(stream, heights->pixels.empty() ? 0 : heights->width);
    WriteInt32(stream, heights->pixels.empty() ? 0 : heights->height);
    WriteInt32(stream, std::ssize(packed));
    WriteBytes(stream, packed);
}

// Slots that are still being loaded don't know their size, and damaged ones have no pixels: these
// are left out, as the file couldn't be read with them. The list may be empty if something follows.
void WriteTextures(MemoryWriteStream& stream, const std::map<int, StockTexture>& textures,
                   bool isFollowed) {
    MemoryWriteStream list;
    int count = 0;
    for (const auto& [number, texture] : textures) {
        const CopyOnWrite<ImageBuffer> pixels = StockPixels(texture.picture);
        if (!pixels->pixels.empty()) {
            WriteTexture(list, number, texture, *pixels);
            count++;
        }
    }
    if (count > 0 || isFollowed) {
        WriteInt32(stream, texturesMark);
        WriteInt32(stream, count);
        WriteBytes(stream, list.bytes);
    }
}

bool ReadTexture(MemoryReadStream& stream, std::map<int, StockTexture>& textures) {
    const int number = ReadInt32(stream);
    StockTexture texture;
    KeptTextureSlot& picture = texture.picture;
    picture.used = true;
    picture.opacity = static_cast<uint8_t>(std::clamp(ReadInt32(stream), 0, 100));
    picture.glowMode = static_cast<uint8_t>(ReadInt32(stream));
    picture.glowParam = static_cast<uint16_t>(ReadInt32(stream));
    picture.storedFlags = ReadInt32(stream);
    const bool hasAlpha = ReadInt32(stream) != 0;
    const int width = ReadInt32(stream), height = ReadInt32(stream);
    const size_t size = ReadLittleEndian<4>(stream);
    picture.encodedData = ReadBytesAlloc(stream, size);
    picture.picture = ImageBuffer{{}, width, height, hasAlpha};
    ImageBuffer heights = {{}, ReadInt32(stream), ReadInt32(stream), false, true};
    const size_t packedSize = ReadLittleEndian<4>(stream);
    const std::vector<uint8_t> packed = ReadBytesAlloc(stream, packedSize);
    if (stream.failed || size == 0 || !IsPictureSize(width, height)) {
        return false;
    }
    if (IsPictureSize(heights.width, heights.height)) {
        heights.pixels.resize(size_t{1} * heights.width * heights.height);
        if (Unpack(packed, heights.pixels) != heights.pixels.size()) {
            return false;
        }
        texture.relief.used = true;
        texture.relief.picture = std::move(heights);
    }
    textures[number] = std::move(texture);
    return true;
}

// False: what follows is damaged.
bool ReadTextures(MemoryReadStream& stream, std::map<int, StockTexture>& textures) {
    if (BytesLeft(stream) == 0) {
        return true; // files without them are fine
    }
    if (ReadInt32(stream) != texturesMark) {
        return false;
    }
    int count = ReadInt32(stream);
    while (count > 0 && !stream.failed && ReadTexture(stream, textures)) {
        count--;
    }
    return count == 0 && !stream.failed;
}

bool ReadFields(MemoryReadStream& stream, Object3D& mesh) {
    ObjectBelongings none; // a stored object has no more than its mesh
    return BytesLeft(stream) == 0 || (ReadInt32(stream) == objectFieldsMark &&
                                      ReadObjectFields(stream, mesh, none, plainBank));
}

} // namespace

std::string BankPath(std::string_view folder, int bank) {
    return JoinPath(folder, "bank" + std::to_string(bank) + ".tmp");
}

bool WriteObjectBank(std::string_view folder, int bank, const Object3D& mesh,
                     const std::map<int, StockTexture>* textures) {
    MemoryWriteStream stream;
    const auto writeAll = [&](std::initializer_list<int64_t> values) {
        for (const int64_t value : values) {
            WriteInt32(stream, value);
        }
    };
    const std::vector<uint8_t> names = JoinKeyNames(mesh);
    writeAll({std::ssize(mesh.vertices), std::ssize(mesh.faces), std::ssize(mesh.keys), mesh.status,
              mesh.status2, mesh.envMapped ? 1 : 0, mesh.status3, std::ssize(names)});
    WriteBytes(stream, names);
    for (const ObjectVertex& vertex : mesh.vertices) {
        WriteVec3(stream, {vertex.x, vertex.y, vertex.z});
        WriteVec2(stream, {vertex.u, vertex.v});
    }
    for (const VertexKey& key : mesh.keys) {
        for (const KeyVertex& vertex : key.vertices) {
            WriteVec3(stream, vertex.position);
        }
    }
    for (const ObjectFace& face : mesh.faces) {
        writeAll({face.n0, face.n1, face.n2, face.nt, face.nt2, face.ref, face.tag, face.mark});
    }
    MemoryWriteStream fields;
    const bool hasFields = WriteObjectFields(fields, mesh, {}, plainBank);
    WriteTextures(stream, textures != nullptr ? *textures : std::map<int, StockTexture>(),
                  hasFields);
    if (hasFields) {
        WriteInt32(stream, objectFieldsMark);
        WriteBytes(stream, fields.bytes);
    }
    return SaveWholeFile(BankPath(folder, bank), stream.bytes);
}

std::unique_ptr<Object3D> ReadObjectBank(std::string_view folder, int bank,
                                         std::map<int, StockTexture>* textures) {
    std::optional<ByteSource> source = OpenFileSource(BankPath(folder, bank));
    MemoryReadStream stream;
    if (!source || !MemoryReadStreamLoadFile(stream, *source, BytesLeft(*source))) {
        return nullptr;
    }
    auto mesh = std::make_unique<Object3D>();
    const int vertexCount = ReadInt32(stream);
    const int faceCount = ReadInt32(stream);
    const int keyCount = ReadInt32(stream);
    mesh->status = ReadInt32(stream);
    mesh->status2 = ReadInt32(stream);
    mesh->envMapped = ReadInt32(stream) == 1;
    mesh->status3 = ReadInt32(stream);
    const int namesLength = std::max(ReadInt32(stream), 0);
    if (stream.failed || std::min({vertexCount, faceCount, keyCount}) < 0 ||
        keyCount > maximumVertexKeys) {
        return nullptr;
    }
    const int64_t size = namesLength + faceCount * storedFaceSize +
                         vertexCount * (storedVertexSize + keyCount * storedKeyVertexSize);
    if (static_cast<uint64_t>(size) > BytesLeft(stream)) {
        return nullptr;
    }

    AllocateVerticesAndFaces(*mesh, vertexCount, faceCount);
    mesh->keys.resize(keyCount);
    NameKeys(*mesh, ReadBytesAlloc(stream, namesLength));
    ReadVertices(stream, *mesh);
    if (!ReadFaces(stream, *mesh)) {
        return nullptr;
    }
    ComputeVertexNormals(*mesh);
    std::map<int, StockTexture> read;
    if (!ReadOwnNormals(stream, std::array{mesh.get()}) || !ReadTextures(stream, read) ||
        !ReadFields(stream, *mesh)) {
        return nullptr;
    }
    if (textures != nullptr) {
        *textures = std::move(read);
    }
    return mesh;
}

std::unique_ptr<Object3D> ReadStartBank(std::string_view userFolder, std::string_view programFolder,
                                        int bank, std::map<int, StockTexture>& textures) {
    return FileExists(BankPath(userFolder, bank))
               ? ReadObjectBank(userFolder, bank, &textures)
               : ReadObjectBank(JoinPath(programFolder, "Banks"), bank, &textures);
}

bool EmptyBankFile(std::string_view userFolder, int bank) {
    return SaveWholeFile(BankPath(userFolder, bank), {});
}
