#include "engine/mesh/object_swap.h"

#include <algorithm>
#include <atomic>
#include <span>
#include <type_traits>
#include <vector>

#include "engine/io/packing.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/free_memory.h"
#include "platform/files/file_streams.h"

std::string swapFolder;

// The arrays as they stood in memory: this process reads them back.
struct SwappedContents {
    size_t vertexCount = 0, faceCount = 0;
    std::vector<std::vector<uint8_t>> arrays; // empty when they stand in the file
    bool packed = false;
    std::string path;
    mutable std::atomic<bool> isLost = false; // they couldn't be read back

    SwappedContents() = default;
    SwappedContents(const SwappedContents&) = delete;
    SwappedContents& operator=(const SwappedContents&) = delete;
    ~SwappedContents() {
        if (!path.empty()) {
            (void)DeleteFileAt(path);
        }
    }
};

namespace {

std::atomic<bool> swapToFiles = false;
// Never starts again, as objects of an earlier run may still be in their files.
std::atomic<int> nextFileNumber = 0;

template <typename T>
std::span<uint8_t> BytesOf(std::vector<T>& array) {
    static_assert(std::is_trivially_copyable_v<T>);
    return {reinterpret_cast<uint8_t*>(array.data()), array.size() * sizeof(T)};
}

// All arrays that swapping moves.
std::vector<std::span<uint8_t>> GeometryArrays(Object3D& object) {
    std::vector<std::span<uint8_t>> arrays = {BytesOf(object.vertices), BytesOf(object.faces)};
    for (VertexKey& key : object.keys) {
        arrays.push_back(BytesOf(key.vertices));
    }
    return arrays;
}

// Returns the bytes written; 0: the disk is full, or the folder is missing.
size_t WriteToFile(SwappedContents& contents, Object3D& object) {
    contents.path = swapFolder + "/file_" + std::to_string(nextFileNumber++) + ".temp";
    FileWriter writer(contents.path, Durability::Scratch);
    size_t size = 0;
    for (const std::span<uint8_t> array : GeometryArrays(object)) {
        writer.Write(array.data(), array.size());
        size += array.size();
    }
    return writer.Commit() ? size : 0;
}

size_t WriteToMemory(SwappedContents& contents, Object3D& object, bool packed) {
    contents.packed = packed;
    size_t size = 0;
    for (const std::span<uint8_t> array : GeometryArrays(object)) {
        contents.arrays.push_back(packed ? CompressBlock(array).data
                                         : std::vector<uint8_t>(array.begin(), array.end()));
        size += contents.arrays.back().size();
    }
    return size;
}

bool ReadBack(const SwappedContents& contents, Object3D& target) {
    const std::vector<std::span<uint8_t>> arrays = GeometryArrays(target);
    if (!contents.path.empty()) {
        FileReader reader(contents.path);
        for (const std::span<uint8_t> array : arrays) {
            if (!reader.Read(array.data(), array.size())) {
                return false;
            }
        }
        return true;
    }
    for (size_t i = 0; i < arrays.size(); i++) {
        if (!contents.packed) {
            std::copy(contents.arrays[i].begin(), contents.arrays[i].end(), arrays[i].begin());
        } else if (Unpack(contents.arrays[i], arrays[i]) != arrays[i].size()) {
            return false;
        }
    }
    return true;
}

size_t SwapOut(Object3D& object, bool packed) {
    if (object.swapped || object.vertices.empty()) {
        return 0;
    }
    auto contents = std::make_shared<SwappedContents>();
    contents->vertexCount = object.vertices.size();
    contents->faceCount = object.faces.size();
    size_t size = IsObjectSwapActive() ? WriteToFile(*contents, object)
                                       : WriteToMemory(*contents, object, packed);
    if (size == 0) {
        return 0;
    }
    object.swapBuffer = std::move(contents);
    object.swapped = true;
    FreeMemory(object.vertices);
    FreeMemory(object.faces);
    for (VertexKey& key : object.keys) {
        FreeMemory(key.vertices);
    }
    // Made from the geometry, and often larger.
    object.rayCache = object.storedRayCache = nullptr;
    object.vertexBuffer = nullptr;
    object.vertexBuffer2 = nullptr;
    for (const auto version : objectVersions) {
        size += object.*version ? SwapOut(*(object.*version), packed) : 0;
    }
    return size;
}

} // namespace

bool IsObjectSwapActive() {
    return swapToFiles && !swapFolder.empty();
}

void ResetObjectSwapCounter() {
    swapToFiles = true;
}

void DisableObjectSwap() {
    swapToFiles = false;
}

size_t SwapObjectOut(Object3D& object) {
    return object.faces.empty() ? 0 : SwapOut(object, true);
}

size_t SwapObjectOutPlain(Object3D& object) {
    return SwapOut(object, false);
}

bool IsLeftAsleep(const Object3D& object) {
    return object.swapped && !object.swapBuffer->isLost;
}

bool EnsureObjectLoaded(Object3D& object) {
    if (!object.swapped) {
        return true;
    }
    Object3D loaded;
    loaded.vertices.resize(object.swapBuffer->vertexCount);
    loaded.faces.resize(object.swapBuffer->faceCount);
    loaded.keys = object.keys;
    for (VertexKey& key : loaded.keys) {
        key.vertices.resize(loaded.vertices.size());
    }
    if (!ReadBack(*object.swapBuffer, loaded)) {
        object.swapBuffer->isLost = true;
        return false;
    }
    object.vertices = std::move(loaded.vertices);
    object.faces = std::move(loaded.faces);
    object.keys = std::move(loaded.keys);
    object.swapped = false;
    object.swapBuffer = nullptr;
    bool complete = true;
    for (const auto version : objectVersions) {
        complete = (!(object.*version) || EnsureObjectLoaded(*(object.*version))) && complete;
    }
    return complete;
}
