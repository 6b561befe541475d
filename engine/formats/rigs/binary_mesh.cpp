#include "engine/formats/rigs/binary_mesh.h"

#include <cmath>

#include "engine/formats/model/byte_writer.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/rigs/binary_skeleton.h"
#include "engine/formats/rigs/mesh_chunks.h"
#include "engine/formats/rigs/vertex_bones.h"

namespace {

enum ChunkId : uint16_t {
    meshChunk = 0x3000,
    submeshChunk = 0x4000,
    operationChunk = 0x4010,
    submeshBoneChunk = 0x4100,
    geometryChunk = 0x5000,
    declarationChunk = 0x5100,
    elementChunk = 0x5110,
    bufferChunk = 0x5200,
    bufferDataChunk = 0x5210,
    skeletonLinkChunk = 0x6000,
    meshBoneChunk = 0x7000,
    posesChunk = 0xC000,
    vertexAnimationsChunk = 0xD000,
};

// A part of each vertex of one buffer.
struct VertexElement {
    uint16_t source = 0, type = 0, meaning = 0, offset = 0, index = 0;
};
constexpr uint16_t twoFloats = 1, threeFloats = 2, fourFloats = 3, fourBytes = 9, colourBytes = 11;
enum Meaning : uint16_t { position = 1, blendWeights, blendIndices, normal, colour, map = 7 };

// ---- Reading

struct Geometry {
    int count = 0;
    std::vector<VertexElement> elements; // those whose buffers are still to come
    uint16_t source = 0, vertexSize = 0; // of the buffer whose data comes next
    std::vector<ObjectVertex> vertices;
};

struct Submesh {
    std::vector<uint32_t> indices;
    bool isShared = false; // its vertices are the mesh's
    Geometry own;
};

struct FileMesh {
    bool isAnimated = false;
    bool isReadable = true; // it has lists of triangles and vertices of floats
    bool namesMaterials = false;
    bool hasVertexAnimation = false;
    std::string skeletonName;
    Geometry shared;
    std::vector<Submesh> submeshes;
    bool ownIsOpen = false; // the chunks of a geometry go to the last submesh
};

// material | u8 shared | i32 index count | u8 32-bit | indices
void ReadBinarySubmesh(ByteReader& file, FileMesh& mesh) {
    const std::string_view material = ReadChunkText(file);
    mesh.namesMaterials |= !material.empty() && !material.starts_with("object");
    Submesh& submesh = mesh.submeshes.emplace_back();
    submesh.isShared = file.Read<uint8_t>() != 0;
    const int count = file.Read<int32_t>();
    const bool isWide = file.Read<uint8_t>() != 0;
    for (int i = 0; i < count && !file.failed; i++) {
        submesh.indices.push_back(isWide ? file.Read<uint32_t>() : file.Read<uint16_t>());
    }
}

// False: positions or map coordinates are no floats.
bool ReadBufferData(ByteReader& file, Geometry& geometry) {
    const size_t size = geometry.vertexSize;
    if (size == 0 || !file.Holds(geometry.count, size)) {
        file.Seek(-1);
        return true;
    }
    ByteReader data = {file.Take(geometry.count * size), file.bigEndian};
    for (const VertexElement& element : geometry.elements) {
        const bool isMap = element.meaning == map, isNormal = element.meaning == normal;
        if (element.source != geometry.source || element.index != 0 ||
            (element.meaning != position && !isMap && !isNormal)) {
            continue;
        }
        if (element.type < (isMap ? twoFloats : threeFloats) || element.type > fourFloats ||
            element.offset + (element.type + 1) * sizeof(float) > size) {
            if (isNormal) {
                continue; // they are computed
            }
            return false;
        }
        geometry.vertices.resize(geometry.count);
        for (int i = 0; i < geometry.count; i++) {
            ObjectVertex& vertex = geometry.vertices[i];
            data.Seek(static_cast<int64_t>(i * size + element.offset));
            if (isMap) {
                vertex.u = data.Read<float>();
                vertex.v = data.Read<float>();
            } else if (isNormal) {
                vertex.normal = data.ReadVec3();
                Vec3Normalize(vertex.normal);
            } else {
                SetPosition(vertex, data.ReadVec3());
            }
        }
    }
    return true;
}

// False: the chunk is no part of a geometry.
bool ReadBinaryMeshGeometry(ByteReader& file, const MeshChunk& chunk, FileMesh& mesh) {
    constexpr size_t mostElements = 64;
    if (chunk.id == geometryChunk) {
        mesh.ownIsOpen = !mesh.submeshes.empty() && !mesh.submeshes.back().isShared &&
                         mesh.submeshes.back().own.count == 0;
    }
    Geometry& geometry = mesh.ownIsOpen ? mesh.submeshes.back().own : mesh.shared;
    const auto word = [&] { return file.Read<uint16_t>(); };
    switch (chunk.id) {
        case geometryChunk:
            geometry = {};
            geometry.count = file.Read<int32_t>();
            return true;
        case declarationChunk:
            return true;
        case elementChunk:
            geometry.elements.push_back({word(), word(), word(), word(), word()});
            geometry.elements.resize(std::min(geometry.elements.size(), mostElements));
            return true;
        case bufferChunk:
            geometry.source = word();
            geometry.vertexSize = word();
            return true;
        case bufferDataChunk:
            mesh.isReadable &= ReadBufferData(file, geometry);
            std::erase_if(geometry.elements, [&](const VertexElement& element) {
                return element.source == geometry.source;
            });
            return true;
        default:
            return false;
    }
}

// i32 vertex | u16 bone | the weight, unless it is 1
void ReadBoneAssignment(ByteReader& file, const MeshChunk& chunk, FileMesh& mesh) {
    constexpr int lengthWithWeight = 10;
    const size_t vertex = file.Read<uint32_t>();
    const int bone = file.Read<uint16_t>();
    const float weight = chunk.length == lengthWithWeight ? file.Read<float>() : 1;
    const bool isOwn =
        chunk.id == submeshBoneChunk && !mesh.submeshes.empty() && !mesh.submeshes.back().isShared;
    Geometry& geometry = isOwn ? mesh.submeshes.back().own : mesh.shared;
    if (vertex < geometry.vertices.size()) {
        AssignVertexBone(geometry.vertices[vertex], bone, weight);
    }
}

void ReadChunkOfMesh(ByteReader& file, const MeshChunk& chunk, FileMesh& mesh) {
    constexpr int listOfTriangles = 4;
    if (chunk.id == submeshChunk) {
        ReadBinarySubmesh(file, mesh);
    } else if (chunk.id == operationChunk) {
        mesh.isReadable &= file.Read<uint16_t>() == listOfTriangles;
    } else if (chunk.id == submeshBoneChunk || chunk.id == meshBoneChunk) {
        ReadBoneAssignment(file, chunk, mesh);
    } else if (chunk.id == skeletonLinkChunk) {
        mesh.skeletonName = ModelName(ReadChunkText(file));
    } else if (!ReadBinaryMeshGeometry(file, chunk, mesh)) {
        mesh.hasVertexAnimation |= chunk.id == posesChunk || chunk.id == vertexAnimationsChunk;
        SkipMeshChunk(file, chunk);
    }
}

// Nothing else tells that a file ends between two chunks.
bool LacksVertices(const FileMesh& mesh) {
    return mesh.submeshes.empty() || !mesh.shared.elements.empty() ||
           std::ranges::any_of(mesh.submeshes, [](const Submesh& submesh) {
               return !submesh.own.elements.empty() ||
                      (!submesh.isShared && !submesh.indices.empty() &&
                       submesh.own.vertices.empty());
           });
}

// No value: it has no faces, or they name vertices that it lacks.
std::optional<Object3D> BuildObject(const FileMesh& mesh) {
    Object3D object;
    object.vertices = mesh.shared.vertices;
    for (size_t number = 0; number < mesh.submeshes.size(); number++) {
        const Submesh& submesh = mesh.submeshes[number];
        const std::vector<ObjectVertex>& own = submesh.own.vertices;
        const int base = submesh.isShared ? 0 : VertexCount(object);
        const size_t count = submesh.isShared ? mesh.shared.vertices.size() : own.size();
        object.vertices.insert(object.vertices.end(), own.begin(), own.end());
        if (std::ranges::any_of(submesh.indices, [&](size_t index) { return index >= count; })) {
            return std::nullopt;
        }
        for (size_t i = 0; i + 2 < submesh.indices.size(); i += 3) {
            ObjectFace& face = object.faces.emplace_back();
            SetFaceIndices(face, base + submesh.indices[i], base + submesh.indices[i + 2],
                           base + submesh.indices[i + 1]);
            face.tag = static_cast<int>(number);
            face.nt = -1;
        }
    }
    const auto isFinite = [](const ObjectVertex& v) { return std::isfinite(v.x + v.y + v.z); };
    if (object.faces.empty() || !std::ranges::all_of(object.vertices, isFinite)) {
        return std::nullopt;
    }
    ComputeMissingNormals(object);
    return object;
}

void AddSkeleton(const ModelSource& source, const std::string& name, ModelNode& node,
                 ModelResult& result) {
    const std::optional<std::vector<uint8_t>> bytes = ReadSideFile(source, name);
    std::optional<BinarySkeleton> read = bytes ? ReadBinarySkeleton(*bytes) : std::nullopt;
    if (!read) {
        SkeletonOrRemark({}, name, bytes ? "The file is damaged." : missingFileReason, result);
        return;
    }
    if (read->isCut) {
        AddRemark(result, "A skeleton has " + std::to_string(boneKeyCount) +
                              " keys; what the animations hold beyond them was left out.");
    }
    RemarkOnTakes(read->skeleton.takes, result);
    GiveModelSkeleton(node, std::move(read->skeleton));
    for (ObjectVertex& vertex : node.object->vertices) {
        for (uint16_t& bone : vertex.bones) {
            bone = static_cast<uint16_t>(read->boneOfHandle[bone]);
        }
    }
}

void AddMesh(const ModelSource& source, const FileMesh& mesh, int number, ModelResult& result) {
    const std::string name = (mesh.isAnimated ? "SKELETONMESH" : "MESH") + std::to_string(number);
    std::optional<Object3D> object = mesh.isReadable ? BuildObject(mesh) : std::nullopt;
    if (!object) {
        AddRemark(result,
                  name + (mesh.isReadable
                              ? " has no faces, or names vertices that it lacks."
                              : " has lines, strips or packed vertices, which can't be read."));
        return;
    }
    ModelNode& node = ModelSceneAddObject(result.scene, number, name, std::move(*object),
                                          FileToSystem(FileAxes::YUp));
    if (mesh.isAnimated) {
        AddSkeleton(source, mesh.skeletonName, node, result);
    }
    FinishVertexBones(node);
    if (mesh.hasVertexAnimation) {
        AddRemark(result, "Poses and animations of single vertices were left out.");
    }
    if (mesh.namesMaterials) {
        AddRemark(result, "The mesh's materials lie in files of their own and were left out.");
    }
}

// ---- Writing

constexpr VertexElement writtenElements[] = {
    {0, threeFloats, position, 0},   {0, threeFloats, normal, 12},
    {2, fourBytes, blendIndices, 0}, {2, threeFloats, blendWeights, 4},
    {1, colourBytes, colour, 0},     {1, twoFloats, map, 4}};

template <typename WriteVertex>
void WriteBuffer(MemoryWriteStream& file, const Object3D& object, int source, int vertexSize,
                 WriteVertex writeVertex) {
    WriteChunk(file, bufferChunk, [&] {
        WriteInt16(file, source);
        WriteInt16(file, vertexSize);
        WriteChunk(file, bufferDataChunk,
                   [&] { std::ranges::for_each(object.vertices, writeVertex); });
    });
}

void WriteGeometry(MemoryWriteStream& file, const ModelNode& node, const Object3D& object) {
    const Mat4 toFile = ModelNodePlacement(node) * SystemToFile(FileAxes::YUp);
    Mat4 turn;
    Mat4RotationPart(toFile, turn);
    WriteInt32(file, VertexCount(object));
    WriteChunk(file, declarationChunk, [&] {
        for (const VertexElement& e : writtenElements) {
            WriteChunk(file, elementChunk, [&] {
                for (const int word : {e.source, e.type, e.meaning, e.offset, e.index}) {
                    WriteInt16(file, word);
                }
            });
        }
    });
    WriteBuffer(file, object, 0, 24, [&](const ObjectVertex& vertex) {
        WriteVec3(file, Transformed(Position(vertex), toFile));
        WriteVec3(file, Transformed(vertex.normal, turn));
    });
    WriteBuffer(file, object, 1, 12, [&](const ObjectVertex& vertex) {
        WriteInt32(file, 0);
        WriteVec2(file, {vertex.u, vertex.v});
    });
    WriteBuffer(file, object, 2, 16, [&](const ObjectVertex&) {
        WriteFloat(file, 1);
        WriteVec3(file, {1, 1, 1});
    });
}

void WriteSubmesh(MemoryWriteStream& file, const Object3D& object, int number) {
    WriteBytes(file, BytesOfText("object" + std::to_string(number) + "\n"));
    WriteU8(file, 0); // with vertices of its own
    WriteInt32(file, int64_t{3} * FaceCount(object));
    WriteU8(file, 1); // indices of 32 bits
    for (const ObjectFace& face : object.faces) {
        for (const int vertex : FileCorners(face)) {
            WriteInt32(file, vertex);
        }
    }
}

} // namespace

ModelResult ImportBinaryMesh(const ModelSource& source) {
    std::optional<ByteReader> file = OpenMeshChunks(source.bytes);
    if (!file) {
        return RefuseModel("The file is no binary mesh file with chunks.");
    }
    std::vector<FileMesh> meshes;
    while (file->Left() > 0) {
        const MeshChunk chunk = ReadMeshChunk(*file);
        if (chunk.id == meshChunk) {
            meshes.emplace_back().isAnimated = file->Read<uint8_t>() != 0;
        } else if (meshes.empty()) {
            SkipMeshChunk(*file, chunk);
        } else {
            ReadChunkOfMesh(*file, chunk, meshes.back());
        }
    }
    if (file->failed ||
        (!meshes.empty() && meshes.back().isReadable && LacksVertices(meshes.back()))) {
        return RefuseModel(fileCutShort);
    }
    ModelResult result;
    ModelBudget budget;
    for (int number = 0; number < std::ssize(meshes); number++) {
        AddMesh(source, meshes[number], number, result);
        if (!result.scene.nodes.empty() &&
            !budget.Spend(CountStoredPoses(result.scene.nodes.back()))) {
            return RefuseModel(modelTooLarge);
        }
    }
    if (result.scene.nodes.empty()) {
        return RefuseModel(meshes.empty() ? "The file holds no meshes." : result.remarks[0]);
    }
    return result;
}

std::vector<uint8_t> ExportBinaryMesh(const ModelScene& scene) {
    MemoryWriteStream file;
    WriteInt16(file, headerChunk);
    WriteBytes(file, BytesOfText("[MeshSerializer_v1.40]\n"));
    int number = 0;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        WriteChunk(file, meshChunk, [&] {
            WriteU8(file, 0); // without a skeleton
            const Object3D& object = ShownMesh(scene, *node);
            WriteChunk(file, submeshChunk, [&] { WriteSubmesh(file, object, number++); });
            WriteChunk(file, geometryChunk, [&] { WriteGeometry(file, *node, object); });
        });
    }
    return std::move(file.bytes);
}
