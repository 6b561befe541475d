#include "engine/formats/all/model_import.h"

#include <algorithm>
#include <cmath>

#include "engine/formats/all/model_disk.h"
#include "engine/formats/blender/blend_import.h"
#include "engine/formats/collada/collada_files.h"
#include "engine/formats/fbx/fbx_import.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/others/asc_files.h"
#include "engine/formats/others/directx_files.h"
#include "engine/formats/others/md_files.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/own_mesh_files.h"
#include "engine/formats/others/ply_files.h"
#include "engine/formats/others/point_clouds.h"
#include "engine/formats/others/stl_files.h"
#include "engine/formats/others/studio_files.h"
#include "engine/formats/rigs/binary_mesh.h"
#include "engine/formats/rigs/pcb_files.h"
#include "engine/formats/rigs/xml3d_meshes.h"
#include "engine/io/shared_bytes.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr std::string_view fileInvalid = "Error: File invalid.";
constexpr std::string_view wrongFormat = "Error: File is in wrong format.";
constexpr size_t listedPictures = 12;

struct ModelFormat {
    std::string_view ending;
    ModelResult (*read)(const ModelSource& source, const ImportOptions& options);
    std::string_view refusal = fileInvalid;
    bool singleObject = false;
};

template <ModelResult read(const ModelSource&)>
ModelResult WithoutOptions(const ModelSource& source, const ImportOptions&) {
    return read(source);
}

ModelResult ReadObj(const ModelSource& source, const ImportOptions& options) {
    return ReadObjFile(source, options.usePositionComment);
}

ModelResult ReadErl(const ModelSource& source, const ImportOptions& options) {
    return ReadErlFile(source, options.erlDivision);
}

template <ModelResult read(const ModelSource&, float)>
ModelResult AtUsualScale(const ModelSource& source, const ImportOptions&) {
    return read(source, mdImportScale);
}

constexpr ModelFormat modelFormats[] = {
    {"3D", WithoutOptions<Load3Dv10>},
    {"3DS", WithoutOptions<Read3dsScene>},
    {"ASC", WithoutOptions<ReadAscFile>},
    {"BLEND", WithoutOptions<ImportBlendScene>},
    {"DAE", WithoutOptions<ReadColladaFile>, wrongFormat},
    {"ERL", ReadErl},
    {"FBX", WithoutOptions<ImportFbx>},
    {"GLB", WithoutOptions<ImportGltfScene>},
    {"GLTF", WithoutOptions<ImportGltfScene>},
    {"MD2", AtUsualScale<ReadMd2>, fileInvalid, true},
    {"MD3", AtUsualScale<ReadMd3>, fileInvalid, true},
    {"MESH", WithoutOptions<ImportBinaryMesh>},
    {"OBJ", ReadObj},
    {"PCB", WithoutOptions<ReadPcbFile>},
    {"PLY", WithoutOptions<ReadPlyFile>},
    {"STL", WithoutOptions<ReadStlFile>},
    {"X", WithoutOptions<ImportDirectXText>},
    {"XML", WithoutOptions<ImportXml3dMesh>, wrongFormat},
    {"XYZUV", WithoutOptions<ImportPointCloud>},
};

const ModelFormat* FormatOf(std::string_view path) {
    const std::string ending = FileExtensionUpper(path);
    const auto found =
        std::find_if(std::begin(modelFormats), std::end(modelFormats),
                     [&](const ModelFormat& format) { return format.ending == ending; });
    return found == std::end(modelFormats) ? nullptr : found;
}

ModelImport Refusal(std::string_view heading, std::string_view reason) {
    return {.error = std::string(heading) + "\n" + std::string(reason)};
}

// Hands the places of the nodes on to their objects.
void FlattenNodes(ModelScene& scene) {
    ModelSceneEvaluate(scene);
    for (ModelNode& node : scene.nodes) {
        if (node.object && node.resultTransform != Mat4()) {
            Object3D& object = *node.object;
            const Mat4 placement = ModelNodePlacement(node);
            Mat4 turn;
            TransformModelObject(object, Mat4RotationPart(placement, turn));
            object.x = placement[12];
            object.y = placement[13];
            object.z = placement[14];
            object.rx = object.ry = object.rz = 0;
        }
        node.parentId = -1;
        node.position = {};
        node.rotation = {};
        node.resultTransform = node.resultRotation = {};
    }
}

// Clouds of points are drawn in the colours of their vertices.
void WhitenPoints(Object3D& object) {
    for (ObjectVertex& vertex : object.vertices) {
        if (object.faces.empty() && VertexColour(vertex) == Vec4()) {
            SetVertexColour(vertex, {1, 1, 1, 1});
        }
    }
}

bool IsFinite(const Vec3& point) {
    return std::isfinite(point.x) && std::isfinite(point.y) && std::isfinite(point.z);
}

// Map coordinates that are no numbers become 0. False: a position is none.
bool MendNumbers(Object3D& object) {
    bool sound = IsFinite({object.x, object.y, object.z});
    for (ObjectVertex& vertex : object.vertices) {
        sound = sound && IsFinite(Position(vertex));
        if (!IsFinite({vertex.u, vertex.v, 0})) {
            vertex.u = vertex.v = 0;
        }
    }
    for (const VertexKey& key : object.keys) {
        sound =
            sound && std::all_of(key.vertices.begin(), key.vertices.end(),
                                 [](const KeyVertex& vertex) { return IsFinite(vertex.position); });
    }
    return sound;
}

bool IsFinite(const BonePose& pose) {
    const Quat& q = pose.orientation;
    return IsFinite(pose.translation) && IsFinite(pose.scale) &&
           std::isfinite(q.w + q.x + q.y + q.z);
}

// Poses that are no numbers come to rest. False: a pivot is none.
bool MendNumbers(Skeleton& skeleton, ModelResult& result) {
    for (std::vector<BonePose>& key : skeleton.keys) {
        for (BonePose& pose : key) {
            if (!IsFinite(pose)) {
                pose = {};
                AddRemark(result, "Keys of bones that are infinite or no numbers were left out.");
            }
        }
    }
    return std::ranges::all_of(skeleton.bones,
                               [](const Bone& bone) { return IsFinite(bone.pivot); });
}

// Returns why the scene is of no use; empty: it is.
std::string CheckScene(ModelResult& result) {
    bool anything = false;
    for (ModelNode& node : result.scene.nodes) {
        if (node.object) {
            WhitenPoints(*node.object);
        }
        if ((node.object && !MendNumbers(*node.object)) ||
            (node.skeleton && !MendNumbers(*node.skeleton, result))) {
            return "Positions in \"" + node.name + "\" are infinite or no numbers.";
        }
        if (node.object && node.skeleton) {
            LimitBones(*node.object, *node.skeleton, result);
        }
        anything = anything || node.skeleton || (node.object && !node.object->vertices.empty());
    }
    std::string reason = "The file holds no mesh.";
    for (const std::string& remark : result.remarks) {
        reason += "\n" + remark;
    }
    return anything ? "" : reason;
}

void ListNames(ModelImport& model) {
    for (int i = 0; i < std::ssize(model.scene.nodes); i++) {
        const ModelNode& node = model.scene.nodes[i];
        if (node.object && model.singleObjectMode) {
            for (int key = 0; key < KeyCount(*node.object); key++) {
                model.names.push_back({node.object->keys[key].name, i, key});
            }
        } else if (node.object) {
            model.names.push_back({node.name, i});
        }
    }
}

} // namespace

ModelImport ImportModelSource(const ModelSource& source, const ImportOptions& options) {
    const ModelFormat* format = FormatOf(source.fileName);
    if (format == nullptr) {
        return Refusal(wrongFormat, "Files like \"" + source.fileName +
                                        "\" are not read: export the model as glTF, FBX or OBJ.");
    }
    ModelResult result =
        source.bytes.empty() ? RefuseModel("The file is empty.") : format->read(source, options);
    FlattenNodes(result.scene);
    const std::string reason = result.Refused() ? result.reason : CheckScene(result);
    if (!reason.empty()) {
        return Refusal(format->refusal, reason);
    }
    ModelImport model = {.scene = std::move(result.scene),
                         .singleObjectMode = format->singleObject,
                         .remarks = std::move(result.remarks)};
    ListNames(model);
    return model;
}

ModelImport ImportModelFile(std::string_view path, const ImportOptions& options) {
    const std::string file = ResolvePath(path), folder = FolderOfPath(file);
    const std::optional<SharedBytes> bytes =
        IsModelFile(path) ? ReadLargeFile(file) : SharedBytes();
    if (!bytes) {
        return Refusal(fileInvalid, "\"" + std::string(path) + "\" can't be read.");
    }
    const auto readSideFile = [&](std::string_view name) {
        return ReadWholeFile(FindModelSideFile(folder, name));
    };
    ModelImport model = ImportModelSource({*bytes, FileNameOfPath(path), readSideFile}, options);
    model.missingPictures = FindModelPictures(model.scene, folder);
    return model;
}

std::vector<std::string_view> ModelFileEndings() {
    std::vector<std::string_view> endings;
    for (const ModelFormat& format : modelFormats) {
        endings.push_back(format.ending);
    }
    return endings;
}

bool IsModelFile(std::string_view path) {
    return FormatOf(path) != nullptr;
}

std::string ImportRemarksText(const ModelImport& model) {
    std::string text;
    for (const std::string& remark : model.remarks) {
        text += remark + "\n";
    }
    const auto list = [&text](const char* heading, const std::vector<std::string>& pictures) {
        for (size_t i = 0; i < std::min(pictures.size(), listedPictures); i++) {
            text += (i == 0 ? heading : "") + pictures[i] + "\n";
        }
        if (pictures.size() > listedPictures) {
            text += "and " + std::to_string(pictures.size() - listedPictures) + " more\n";
        }
    };
    list("These pictures are missing:\n", model.missingPictures);
    list("These pictures can't be read:\n", model.unreadablePictures);
    list("There is not enough memory for these pictures:\n", model.picturesWithoutMemory);
    return text.substr(0, text.size() - 1);
}
