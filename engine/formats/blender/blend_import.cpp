#include "engine/formats/blender/blend_import.h"

#include <libdeflate.h>
#include <zstd.h>

#include <algorithm>
#include <cmath>

#include "engine/formats/blender/blend_materials.h"
#include "engine/formats/blender/blend_meshes.h"
#include "engine/formats/blender/blend_skeletons.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_skin.h"
#include "engine/io/deflate_decoder.h"
#include "engine/mesh/mesh_merger.h"

namespace {

constexpr const char* damagedReason = "The Blender file is damaged or cut short.";
constexpr const char* tooNewReason =
    "Files of Blender 4 and later can't be read. Export the model as glTF.";

// A gzip file ends with its unpacked size. Empty: it is damaged.
std::vector<uint8_t> Gunzip(std::span<const uint8_t> packed) {
    ByteReader end = {packed.last(std::min<size_t>(packed.size(), 4))};
    const size_t size = end.Read<uint32_t>();
    const std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)> decompressor(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    if (size == 0 || !MayUnpackTo(packed.size(), size) || decompressor == nullptr) {
        return {};
    }
    std::vector<uint8_t> bytes(size);
    if (libdeflate_gzip_decompress(decompressor.get(), packed.data(), packed.size(), bytes.data(),
                                   size, nullptr) != LIBDEFLATE_SUCCESS) {
        return {};
    }
    return bytes;
}

// Blender packs pieces of the file one by one, and adds a table of them, which the library skips.
// Empty: it is damaged.
std::vector<uint8_t> UnpackZstandard(std::span<const uint8_t> packed) {
    size_t size = 0;
    for (std::span<const uint8_t> rest = packed; !rest.empty();) {
        const size_t length = ZSTD_findFrameCompressedSize(rest.data(), rest.size());
        const uint64_t unpackedLength = ZSTD_getFrameContentSize(rest.data(), rest.size());
        if (ZSTD_isError(length) != 0 || !MayUnpackTo(packed.size(), unpackedLength)) {
            return {};
        }
        size += unpackedLength;
        rest = rest.subspan(length);
    }
    // Single pieces may be all zeros, and then tiny.
    if (!MayUnpackTo(packed.size(), size)) {
        return {};
    }
    std::vector<uint8_t> bytes(size);
    const size_t unpacked = ZSTD_decompress(bytes.data(), size, packed.data(), packed.size());
    return unpacked == size ? bytes : std::vector<uint8_t>();
}

// A mesh in its place.
struct Part {
    BlendRecord object; // missing: no object shows the mesh
    BlendRecord armature;
    int sourceVertexCount = 0;
    PolygonObject built;
    Vec3 place; // of the object, if it is very far away
};

struct Importing {
    ModelResult result;
    BlendMaterials materials;
    std::vector<Part> parts;
    BlendRests rests; // of the armatures that bend meshes, which come in at rest
    ModelBudget budget;
};

void RemarkOnObject(const BlendRecord& object, ModelResult& result) {
    const BlendRecord data = object.Follow("data");
    if (data.Type() == "Curve" || data.Type() == "MetaBall") {
        AddRemark(result, "Curves, texts and metaballs were left out.");
    }
    if (data.Type() == "ID") {
        AddRemark(result, "What the file links from other files was left out.");
    }
    if (object.Follow("dup_group")) {
        AddRemark(result, "Instances of collections were left out.");
    }
    if (data.Follow("key")) {
        AddRemark(result, "Shape keys were left out.");
    }
    const BlendRecord animation = object.Follow("adt");
    if (animation.Follow("action") || !animation.List("nla_tracks").empty() ||
        object.Follow("action") || object.Follow("ipo")) {
        AddRemark(result, "Animation was left out. Export the model as glTF or FBX to keep it.");
    }
    for (const BlendRecord& modifier : object.List("modifiers")) {
        if (modifier.Type() != "ArmatureModifierData") {
            AddRemark(result, "Modifiers were not applied. Export the model as glTF to keep them.");
        }
    }
}

// False: the mesh is damaged.
bool AddPart(Importing& importing, const BlendRecord& object, const BlendRecord& meshRecord,
             const BlendMeshEntry& entry) {
    PolygonMesh mesh = entry.mesh;
    std::map<int, int> idOfNumber;
    for (size_t i = 0; i < mesh.polygons.size(); i++) {
        int& material = mesh.polygons[i].material;
        if (entry.images[i].Type() == "Image") {
            material = BlendMaterialId(entry.images[i], importing.materials, importing.result);
            continue;
        }
        if (!idOfNumber.contains(material)) {
            idOfNumber[material] = BlendMaterialId(FindBlendMaterial(object, meshRecord, material),
                                                   importing.materials, importing.result);
        }
        material = idOfNumber[material];
    }
    std::optional<PolygonObject> built = BuildPolygonObject(mesh);
    if (!built) {
        return false;
    }
    Mat4 matrix = BlendPlaceAtRest(object, importing.rests) * FileToSystem(FileAxes::ZUp);
    const Vec3 place = TakeFarPlace(built->object, matrix);
    TransformModelObject(built->object, matrix);
    const bool isFinite = std::ranges::all_of(built->object.vertices, [](const ObjectVertex& v) {
        return std::isfinite(v.x + v.y + v.z);
    });
    if (!built->object.faces.empty()) {
        importing.parts.push_back(
            {object, FindBlendWeights(meshRecord) ? FindBlendArmature(object) : BlendRecord(),
             static_cast<int>(mesh.positions.size()), std::move(*built), place});
    }
    return isFinite;
}

// Returns why the file is refused; empty: it isn't.
std::string ReadParts(const BlendFile& file, Importing& importing) {
    std::map<int, std::vector<BlendRecord>> objectsOfMesh;
    for (const BlendRecord& object : FindBlendRecords(file, "Object")) {
        objectsOfMesh[object.Follow("data").Block()].push_back(object);
        RemarkOnObject(object, importing.result);
        if (const BlendRecord armature = FindBlendArmature(object);
            armature && FindBlendWeights(object.Follow("data"))) {
            AddBlendRests(armature, importing.rests);
        }
    }
    for (const BlendRecord& mesh : FindBlendRecords(file, "Mesh")) {
        if (IsBlendMeshOfAttributes(mesh)) {
            return tooNewReason;
        }
        const std::optional<BlendMeshEntry> entry = ReadBlendMesh(mesh);
        if (!entry) {
            return damagedReason;
        }
        if (entry->hasColours) {
            AddRemark(importing.result, vertexColoursLeftOut);
        }
        if (entry->mesh.polygons.empty() && !entry->mesh.positions.empty()) {
            AddRemark(importing.result, linesLeftOut);
        }
        std::vector<BlendRecord>& objects = objectsOfMesh[mesh.Block()];
        objects.resize(std::max<size_t>(objects.size(), 1));
        if (!importing.budget.Spend(
                std::ssize(objects) *
                std::max(std::ssize(entry->mesh.positions), std::ssize(entry->mesh.corners)))) {
            return modelTooLarge;
        }
        for (const BlendRecord& object : objects) {
            if (!AddPart(importing, object, mesh, *entry)) {
                return damagedReason;
            }
        }
    }
    return importing.parts.empty() ? "The Blender file holds no meshes with faces." : "";
}

std::string Counts(int vertices, const Object3D& object) {
    return " (" + std::to_string(vertices) + "/" + std::to_string(FaceCount(object)) + ")";
}

// The meshes that one armature bends.
struct Figure {
    std::vector<ModelJoint> joints; // empty: it can't become a skeleton
    Skeleton skeleton;
    MeshMerger merger;
    int partCount = 0, sourceVertexCount = 0;
    Vec3 place; // of the first part
};

std::map<int, Figure> JoinFigures(Importing& importing) {
    std::map<int, Figure> figures; // by the armature's block
    for (Part& part : importing.parts) {
        if (!part.armature) {
            continue;
        }
        const auto [found, isNew] = figures.try_emplace(part.armature.Block());
        Figure& figure = found->second;
        if (isNew) {
            figure.place = part.place;
            Mat4 matrix =
                BlendPlaceAtRest(part.armature, importing.rests) * FileToSystem(FileAxes::ZUp);
            Mat4TranslateVec(matrix, -figure.place);
            figure.joints = ReadBlendJoints(part.armature, matrix);
            if (figure.joints.size() >= maximumBones) {
                AddRemark(importing.result, "The armature \"" + BlendName(part.armature) +
                                                "\" has too many bones and was left out.");
                figure.joints.clear();
            }
            figure.skeleton = BuildModelSkeleton(figure.joints);
        }
        if (!figure.joints.empty()) {
            TransformModelObject(
                part.built.object,
                ComposeMatrix(std::exchange(part.place, figure.place) - figure.place));
            BindBlendVertices(part.object, figure.joints, figure.skeleton.root, part.built);
            MeshMergerAddObject(figure.merger, part.built.object);
            figure.partCount++;
            figure.sourceVertexCount += part.sourceVertexCount;
        }
    }
    return figures;
}

void AddFigure(ModelScene& scene, Figure& figure) {
    const std::unique_ptr<Object3D> object = MeshMergerToObject(figure.merger);
    const std::string name = "TREE" + Counts(figure.sourceVertexCount, *object);
    ModelNode& node = ModelSceneAddObject(scene, name, std::move(*object));
    GiveModelSkeleton(node, std::move(figure.skeleton));
    MoveModelObject(*node.object, figure.place);
    node.boundByFile = true;
}

void AddNodes(Importing& importing) {
    ModelScene& scene = importing.result.scene;
    std::map<int, Figure> figures = JoinFigures(importing);
    const bool hasObjects =
        std::ranges::any_of(importing.parts, [](const Part& part) { return bool(part.object); });
    for (Part& part : importing.parts) {
        Figure& figure = figures[part.armature.Block()];
        if (figure.partCount == 1) {
            AddFigure(scene, figure);
            continue;
        }
        const std::string name = "OBJ" + std::to_string(scene.nodes.size()) +
                                 Counts(part.sourceVertexCount, part.built.object);
        ModelNode& node = ModelSceneAddObject(scene, name, std::move(part.built.object));
        MoveModelObject(*node.object, part.place);
        node.isAlternative = figure.partCount > 1 || (hasObjects && !part.object);
    }
    for (auto& [armature, figure] : figures) {
        if (figure.partCount > 1) {
            AddFigure(scene, figure);
        }
    }
}

} // namespace

ModelResult ImportBlendScene(const ModelSource& source) {
    std::span<const uint8_t> bytes = source.bytes;
    std::vector<uint8_t> unpacked;
    if (TextOfBytes(bytes).starts_with("\x1f\x8b")) {
        bytes = unpacked = Gunzip(bytes);
    } else if (TextOfBytes(bytes).starts_with("\x28\xb5\x2f\xfd")) {
        bytes = unpacked = UnpackZstandard(bytes);
    } else if (!TextOfBytes(bytes).starts_with("BLENDER")) {
        return RefuseModel("The file is no Blender file.");
    }
    if (TextOfBytes(bytes).starts_with("BLENDER1")) { // a longer header
        return RefuseModel(tooNewReason);
    }
    const std::optional<BlendFile> file = ReadBlendStructure(bytes);
    if (!file) {
        return RefuseModel(damagedReason);
    }
    Importing importing = {.materials = FindBlendMaterials(*file)};
    if (std::string reason = ReadParts(*file, importing); !reason.empty()) {
        return RefuseModel(std::move(reason));
    }
    AddNodes(importing);
    return std::move(importing.result);
}
