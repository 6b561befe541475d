#include <unordered_map>

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/studio_files.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr size_t chunkHeaderSize = 6;
constexpr float smallestSceneRadius = 4, largestSceneRadius = 32;
constexpr int noParent = 0xFFFF;

struct StudioMesh {
    std::string_view name;
    PolygonMesh mesh; // in the world, as it stood when the file was saved
    Mat4 axes;        // of its own space at that time
    std::vector<std::string_view> faceMaterials;
    std::vector<uint32_t> smoothing; // the groups of each face; empty: all are smooth
    std::vector<Mat4> placements;
};

struct StudioNode {
    int id = 0, parentId = noParent;
    bool isObject = false;
    std::string_view name, instanceName;
    Vec3 pivot;
    MatrixParts transform;
};

struct StudioFile {
    std::vector<StudioMesh> meshes;
    std::vector<StudioNode> nodes;
    std::unordered_map<std::string_view, int> texturedMaterials;
    bool damaged = false;
    ModelResult result;
};

// Calls read(id, reader) for each chunk in the rest of the parent.
template <typename Read>
void ReadChunks(StudioFile& file, ByteReader& parent, Read read) {
    while (parent.Left() >= chunkHeaderSize && !file.damaged) {
        const auto id = static_cast<StudioChunk>(parent.Read<uint16_t>());
        const size_t length = parent.Read<uint32_t>();
        if (length < chunkHeaderSize || length - chunkHeaderSize > parent.Left()) {
            file.damaged = true;
            return;
        }
        ByteReader chunk = {parent.Take(length - chunkHeaderSize)};
        read(id, chunk);
        file.damaged = file.damaged || chunk.failed;
    }
}

// Calls read() as often as the count at the reader says.
template <typename Read>
void ReadList(ByteReader& reader, Read read) {
    for (int count = reader.Read<uint16_t>(); count > 0 && !reader.failed; count--) {
        read();
    }
}

void ReadFaces(StudioFile& file, ByteReader& reader, StudioMesh& studio) {
    ReadList(reader, [&] {
        for (int corner = 0; corner < 3; corner++) {
            studio.mesh.corners.push_back({reader.Read<uint16_t>()});
        }
        reader.Read<uint16_t>(); // which edges are shown
        studio.mesh.polygons.push_back({3});
    });
    studio.faceMaterials.resize(studio.mesh.polygons.size());
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::FaceMaterial) {
            const std::string_view material = chunk.ReadText();
            ReadList(chunk, [&] {
                if (const size_t face = chunk.Read<uint16_t>();
                    face < studio.faceMaterials.size()) {
                    studio.faceMaterials[face] = material;
                }
            });
        } else if (id == StudioChunk::Smoothing) {
            studio.smoothing.resize(studio.mesh.polygons.size());
            for (uint32_t& groups : studio.smoothing) {
                groups = chunk.Left() > 0 ? chunk.Read<uint32_t>() : 0;
            }
        }
    });
}

void ReadMesh(StudioFile& file, ByteReader& reader, std::string_view name) {
    StudioMesh& studio = file.meshes.emplace_back(StudioMesh{name});
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::VertexList) {
            ReadList(chunk, [&] { studio.mesh.positions.push_back(chunk.ReadVec3()); });
        } else if (id == StudioChunk::Mapping) {
            ReadList(chunk, [&] { studio.mesh.maps.push_back(FlipMap(chunk.ReadVec2())); });
        } else if (id == StudioChunk::FaceList) {
            ReadFaces(file, chunk, studio);
        } else if (id == StudioChunk::LocalAxes) {
            for (const int element : {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14}) {
                studio.axes[element] = chunk.Read<float>();
            }
        }
    });
}

// Returns the name of its picture.
std::string_view ReadTextureMap(StudioFile& file, ByteReader& reader) {
    std::string_view picture;
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::MapName) {
            picture = chunk.ReadText();
        } else if (id >= StudioChunk::MapScaleU && id <= StudioChunk::MapAngle &&
                   chunk.Holds(1, sizeof(float))) {
            const float neutral = id <= StudioChunk::MapScaleV ? 1 : 0;
            if (chunk.Read<float>() != neutral) {
                AddRemark(file.result, pictureMovesLeftOut);
            }
        }
    });
    return picture;
}

void ReadMaterial(StudioFile& file, ByteReader& reader) {
    std::string_view name, picture;
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::MaterialName) {
            name = chunk.ReadText();
        } else if (id == StudioChunk::TextureMap) {
            picture = ReadTextureMap(file, chunk);
        }
    });
    const int id = static_cast<int>(file.result.scene.textures.size());
    if (picture.empty()) {
        AddRemark(file.result, "The colours of materials without a picture are not read.");
    } else if (id == maximumModelMaterials) {
        AddRemark(file.result, tooManyMaterials);
    } else {
        ModelSceneAddTexture(file.result.scene, id, picture);
        file.texturedMaterials.try_emplace(name, id);
    }
}

void ReadEditor(StudioFile& file, ByteReader& reader) {
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::Material) {
            ReadMaterial(file, chunk);
        } else if (id == StudioChunk::Object) {
            const std::string_view name = chunk.ReadText();
            ReadChunks(file, chunk, [&](StudioChunk kind, ByteReader& object) {
                if (kind == StudioChunk::TriangleMesh) {
                    ReadMesh(file, object, name);
                }
            });
        }
    });
}

// Leaves the reader at the value of the track's first key. False: it has none.
bool SeekFirstKey(StudioFile& file, ByteReader& track) {
    constexpr size_t flagsSize = 10, frameSize = 4;
    constexpr unsigned splineFlags = 0x1F; // each announces a float
    track.Take(flagsSize);
    const uint32_t count = track.Read<uint32_t>();
    if (count > 1) {
        AddRemark(file.result, animationLeftOut);
    }
    if (count > 0) {
        track.Take(frameSize);
        track.Take(sizeof(float) * std::popcount(track.Read<uint16_t>() & splineFlags));
    }
    return count > 0;
}

void ReadNode(StudioFile& file, ByteReader& reader, bool isObject) {
    StudioNode node = {.id = static_cast<int>(file.nodes.size()), .isObject = isObject};
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::NodeId) {
            node.id = chunk.Read<uint16_t>();
        } else if (id == StudioChunk::NodeHeader) {
            node.name = chunk.ReadText();
            chunk.Read<uint32_t>(); // flags
            node.parentId = chunk.Read<uint16_t>();
        } else if (id == StudioChunk::InstanceName) {
            node.instanceName = chunk.ReadText(chunk.Left());
        } else if (id == StudioChunk::Pivot) {
            node.pivot = chunk.ReadVec3();
        } else if (id == StudioChunk::PositionTrack && SeekFirstKey(file, chunk)) {
            node.transform.translation = chunk.ReadVec3();
        } else if (id == StudioChunk::ScaleTrack && SeekFirstKey(file, chunk)) {
            node.transform.scale = chunk.ReadVec3();
        } else if (id == StudioChunk::RotationTrack && SeekFirstKey(file, chunk)) {
            const float clockwise = chunk.Read<float>();
            node.transform.rotation = RotationAbout(chunk.ReadVec3(), -clockwise);
        }
    });
    file.nodes.push_back(node);
}

void ReadMain(StudioFile& file, ByteReader& reader) {
    ReadChunks(file, reader, [&](StudioChunk id, ByteReader& chunk) {
        if (id == StudioChunk::Editor) {
            ReadEditor(file, chunk);
        } else if (id == StudioChunk::Keyframer) {
            ReadChunks(file, chunk, [&](StudioChunk kind, ByteReader& node) {
                if (kind >= StudioChunk::FirstNode && kind <= StudioChunk::LastNode) {
                    ReadNode(file, node, kind == StudioChunk::ObjectNode);
                }
            });
        }
    });
}

void Place3dsMeshes(StudioFile& file) {
    std::unordered_map<std::string_view, StudioMesh*> meshes;
    for (StudioMesh& mesh : file.meshes) {
        meshes.try_emplace(mesh.name, &mesh);
    }
    std::unordered_map<int, int> places;
    for (size_t i = 0; i < file.nodes.size(); i++) {
        places.try_emplace(file.nodes[i].id, static_cast<int>(i));
    }
    std::vector<int> parents;
    for (const StudioNode& node : file.nodes) {
        const bool hasParent = node.parentId != noParent && places.contains(node.parentId);
        parents.push_back(hasParent ? places[node.parentId] : -1);
    }
    std::vector<Mat4> worlds(parents.size());
    for (const int i : OrderParentsFirst(parents)) {
        const StudioNode& node = file.nodes[i];
        const auto& [translation, rotation, scale] = node.transform;
        worlds[i] = ComposeMatrix(translation, rotation, scale) *
                    (parents[i] < 0 ? Mat4() : worlds[parents[i]]);
        auto found = meshes.find(node.instanceName.empty() ? node.name : node.instanceName);
        found = found == meshes.end() ? meshes.find(node.name) : found;
        if (node.isObject && found != meshes.end()) {
            StudioMesh* mesh = found->second;
            // The node of a mirrored mesh counts on one whose x is mirrored back.
            const Mat4 mirror =
                ComposeMatrix(-node.pivot, {}, {Mirrors(mesh->axes) ? -1.0f : 1, 1, 1});
            mesh->placements.push_back(InverseOrIdentity(mesh->axes) * mirror * worlds[i]);
        }
    }
}

std::optional<PolygonObject> BuildMesh(const StudioFile& file, StudioMesh& studio) {
    PolygonMesh& mesh = studio.mesh;
    for (PolygonCorner& corner : mesh.corners) {
        corner.map = corner.position < std::ssize(mesh.maps) ? corner.position : -1;
    }
    for (size_t i = 0; i < mesh.polygons.size(); i++) {
        const auto material = file.texturedMaterials.find(studio.faceMaterials[i]);
        mesh.polygons[i].material =
            material == file.texturedMaterials.end() ? -1 : material->second;
    }
    if (studio.smoothing.size() == mesh.polygons.size()) {
        SmoothByGroups(mesh, studio.smoothing);
    }
    return BuildPolygonObject(mesh);
}

void FitSize(ModelResult& result) {
    ModelScene& scene = result.scene;
    float radius = 0;
    for (const ModelNode& node : scene.nodes) {
        for (const ObjectVertex& vertex : node.object->vertices) {
            radius = std::max(radius, Vec3Length(Position(vertex)));
        }
    }
    constexpr float rounding = 1e-5f; // of a model that was scaled before
    if (radius > 0 &&
        (radius < smallestSceneRadius || radius > largestSceneRadius * (1 + rounding))) {
        const float factor = largestSceneRadius / radius;
        for (ModelNode& node : scene.nodes) {
            TransformModelObject(*node.object, ComposeMatrix({}, {}, Vec3{1, 1, 1} * factor));
        }
        const double fourthDigit = std::pow(10, std::floor(std::log10(factor)) - 3);
        const double told = std::round(factor / fourthDigit) * fourthDigit;
        AddRemark(result, "The model was scaled by " + FormatShortest(static_cast<float>(told)) +
                              ": its farthest corner now lies " +
                              FormatShortest(largestSceneRadius) + " from its origin.");
    }
}

} // namespace

ModelResult Read3dsScene(const ModelSource& source) {
    ByteReader reader = {source.bytes};
    if (static_cast<StudioChunk>(reader.Read<uint16_t>()) != StudioChunk::Main) {
        return RefuseModel("This is no 3D Studio file.");
    }
    ByteReader main = {reader.Take(reader.Read<uint32_t>() - chunkHeaderSize)};
    StudioFile file = {.damaged = reader.failed};
    ReadMain(file, main);
    if (file.damaged) {
        return RefuseModel(fileCutShort);
    }
    Place3dsMeshes(file);

    ModelScene& scene = file.result.scene;
    ModelBudget budget;
    for (StudioMesh& studio : file.meshes) {
        const std::optional<PolygonObject> built = BuildMesh(file, studio);
        if (!built) {
            return RefuseModel(faceWithoutVertex);
        }
        const Object3D& object = built->object;
        studio.placements.resize(
            object.faces.empty() ? 0 : std::max<size_t>(studio.placements.size(), 1));
        for (const Mat4& placement : studio.placements) {
            if (!budget.Spend(object)) {
                return RefuseModel(modelTooLarge);
            }
            const std::string number = std::to_string(scene.nodes.size());
            ModelSceneAddObject(
                scene,
                "Object " + number + " : (" + std::to_string(studio.mesh.positions.size()) + "," +
                    std::to_string(FaceCount(object)) + ")",
                TransformedModelObject(object, placement * FileToSystem(FileAxes::ZUp)))
                .object->name = "Object n°" + number;
        }
    }
    FitSize(file.result);
    return std::move(file.result);
}
