#include "engine/edit/files/model_export.h"

#include <cmath>

#include "engine/animation/key_ranges.h"
#include "engine/animation/keyframe_commands.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/keyframe_clips.h"
#include "engine/edit/files/model_textures.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/files/scene_dumps.h"
#include "engine/edit/textures/point_clouds.h"
#include "engine/formats/all/model_disk.h"
#include "engine/formats/erl/erl_files.h"
#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/others/asc_files.h"
#include "engine/formats/others/directx_files.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/own_mesh_files.h"
#include "engine/formats/others/ply_files.h"
#include "engine/formats/others/stl_files.h"
#include "engine/formats/others/studio_files.h"
#include "engine/formats/rigs/binary_mesh.h"
#include "engine/formats/rigs/pcb_files.h"
#include "engine/formats/rigs/xml3d_meshes.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

using Files = std::vector<ModelFile>;

// What the writers get: copies, which they may read on another thread.
struct Exchange {
    ModelScene scene;
    std::string fileName;
    std::vector<ModelClip> clips = {};
    int erlResolution = 0;
    bool losesPoses = false, losesPlants = false;
    std::string remark = {};
    Files files = {}; // none: the model is too large for the format
};

Files OneFile(const Exchange& exchange, std::vector<uint8_t> bytes) {
    Files files;
    if (!bytes.empty()) {
        files.push_back({exchange.fileName, std::move(bytes)});
    }
    return files;
}

std::string TitleOfFile(std::string_view fileName) {
    return std::string(fileName.substr(0, fileName.rfind('.')));
}

template <std::vector<uint8_t> write(const ModelScene&)>
Files WriteScene(const Exchange& exchange) {
    return OneFile(exchange, write(exchange.scene));
}

Files WriteOwnMesh(const Exchange& exchange) {
    return OneFile(exchange, Write3Dv11(exchange.scene));
}

Files WriteErl(const Exchange& exchange) {
    std::vector<uint8_t> bytes = WriteErlFile(exchange.scene, exchange.erlResolution);
    const std::optional<ErlVolume> volume = ReadErlVolume(bytes);
    const bool holdsAnything = volume && std::ranges::any_of(volume->filled, std::identity());
    return holdsAnything ? OneFile(exchange, std::move(bytes)) : Files();
}

Files WriteXml3d(const Exchange& exchange) {
    return ExportXml3dMesh(exchange.scene, exchange.fileName);
}

Files WriteStl(const Exchange& exchange) {
    return OneFile(exchange, WriteStlFile(*exchange.scene.nodes.front().object));
}

template <PlyForm form>
Files WritePly(const Exchange& exchange) {
    return OneFile(exchange, WritePlyFile(*exchange.scene.nodes.front().object, form));
}

template <bool withTextures>
Files WriteObj(const Exchange& exchange) {
    return WriteObjFile(exchange.scene, exchange.fileName, withTextures);
}

Files WriteGltf(const Exchange& exchange) {
    const ModelNode& node = exchange.scene.nodes.front();
    return ExportGltf({TitleOfFile(exchange.fileName), *node.object, node.skeleton.get(),
                       exchange.scene.textures, exchange.clips});
}

Files WriteFbx(const Exchange& exchange) {
    return ExportFbx(exchange.scene, {exchange.fileName, true, exchange.clips}).value_or(Files());
}

enum FormatNeeds : unsigned {
    allObjects = 0,
    currentOnly = 1,
    pictures = 2,
    materials = 4,
    mappingChoice = 8, // the writer turns v round, unless the user wants it as it is
    asPosed = 16,      // it has no bones: figures take the shape of their pose
    vertexKeys = 32,   // it holds them
    animations = 64,   // of bones, vertex keys and places
    facesOnly = 128,   // it has no place for clouds of points
    pointColours = 256,
    floatPlaces = 512, // vertices are written where they stand, as floats
};

struct ExportFormat {
    ExportType type;
    std::string_view word;
    Files (*write)(const Exchange&) = nullptr; // null: it is made of the scene itself
    unsigned needs = allObjects;
};

constexpr ExportFormat exportFormats[] = {
    {ExportType::OwnMesh, "3d", WriteOwnMesh, materials | mappingChoice | asPosed | vertexKeys},
    {ExportType::Asc, "asc", WriteScene<WriteAscFile>, mappingChoice | asPosed},
    {ExportType::Studio, "3ds", WriteScene<Write3dsFile>, asPosed | facesOnly | floatPlaces},
    {ExportType::Pcb, "pcb", WriteScene<ExportPcbFile>, materials | mappingChoice | asPosed},
    {ExportType::Erl, "erl", WriteErl, pictures | asPosed | facesOnly | floatPlaces},
    {ExportType::Tri, "tri"},
    {ExportType::Swf, "swf"},
    {ExportType::FaceMeasures, "txt"},
    {ExportType::DirectX, "x", WriteScene<WriteXTextFile>, asPosed},
    {ExportType::Xml3d, "xml", WriteXml3d},
    {ExportType::BinaryMesh, "mesh", WriteScene<ExportBinaryMesh>,
     asPosed | facesOnly | floatPlaces},
    {ExportType::CHeader, "scn"},
    {ExportType::Stl, "stl", WriteStl, currentOnly | asPosed | facesOnly},
    {ExportType::SceneText, "agam"},
    {ExportType::Obj, "obj", WriteObj<false>, asPosed},
    {ExportType::Gltf, "gltf", WriteGltf, currentOnly | pictures | animations | facesOnly},
    {ExportType::Fbx, "fbx", WriteFbx, pictures | animations},
    {ExportType::Ply, "ply", WritePly<PlyForm::Mesh>, currentOnly | asPosed | pointColours},
    {ExportType::PlyPointCloud, "ply", WritePly<PlyForm::PointCloud>,
     currentOnly | asPosed | pointColours},
    {ExportType::ObjWithTextures, "obj", WriteObj<true>, pictures | asPosed},
};

const ExportFormat& FormatOf(ExportType type) {
    return *std::ranges::find(exportFormats, type, &ExportFormat::type);
}

void NameNode(ModelNode& node, ExportType type, ObjectRef object) {
    const std::string number = std::to_string(object.index);
    std::string& name = node.object->name;
    if (type == ExportType::Obj || type == ExportType::ObjWithTextures) {
        node.name = (object.added ? "ADD" : "OBJ") + number + "_" + name;
    } else if (type == ExportType::OwnMesh && !object.added) {
        node.name = name;
    } else {
        node.name = (object.added ? "WOA " : "OBJECT ") + number;
    }
    if (type == ExportType::Pcb) {
        name = (object.added ? "ADDED" : "WORLD") + number;
    }
}

void AddNode(Exchange& exchange, SceneRecord& scene, ObjectRef object,
             const ModelExportOptions& options) {
    ModelNode& node =
        ModelNodeAppend(exchange.scene, static_cast<int>(exchange.scene.nodes.size()));
    node.flags = modelNodeMesh;
    const unsigned needs = FormatOf(options.exportFormatType).needs;
    const ObjectRef shown = ShownObject(scene, object);
    if (shown != object && (needs & currentOnly) == 0) {
        node.object = std::make_unique<Object3D>();
        CopyObjectHeader(*node.object, ObjectOf(scene, object));
        node.object->impostorIndex = WorldObjectCount(scene) + shown.index; // its source's node
        NameNode(node, options.exportFormatType, object);
        return;
    }
    node.object = CopyOuterMesh(scene, object);
    NameNode(node, options.exportFormatType, object);
    if ((needs & asPosed) != 0) {
        TakePoseOf(scene, object, *node.object);
        const Skeleton* skeleton = SkeletonOf(scene, object);
        exchange.losesPoses =
            exchange.losesPoses || (skeleton != nullptr && LastShownKey(*skeleton) > 0);
    } else if (const Skeleton* skeleton = SkeletonOf(scene, object)) {
        node.skeleton = std::make_unique<Skeleton>(*skeleton);
    }
    if ((needs & animations) != 0) {
        ShowVertexKey(*node.object, 0);
    }
    if (options.exportFormatType == ExportType::PlyPointCloud) {
        BakeVertexTextureColours(scene, *node.object); // its vertices hold weights of bones instead
    }
    if (options.exportKeepMapping && (needs & mappingChoice) != 0) {
        for (ObjectVertex& vertex : node.object->vertices) {
            vertex.v = 1 - vertex.v;
        }
    }
}

// ---- What the user has to know of the files

// It gets only the current object.
std::string RemarkOnObject(const SceneRecord& scene, ExportType type) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if ((FormatOf(type).needs & currentOnly) == 0 || !current) {
        return {};
    }
    const std::string remark = " with the object \"" + ObjectOf(scene, *current).name + "\"";
    if (WorldObjectCount(scene) + AddedObjectCount(scene) == 1) {
        return remark;
    }
    return remark + ". All objects: \"" + (type == ExportType::Gltf ? ".FBX" : ".OBJ") +
           " Export\"";
}

std::string ListOfClips(std::span<const ModelClip> clips) {
    constexpr size_t mostNamed = 6;
    std::string list;
    for (const ModelClip& clip : clips.first(std::min(clips.size(), mostNamed))) {
        list +=
            (list.empty() ? "" : ", ") + clip.name + " " + FormatFixed(SecondsOf(clip), 2) + " s";
    }
    return clips.size() > mostNamed
               ? list + " and " + std::to_string(clips.size() - mostNamed) + " more"
               : list;
}

bool IsCloud(const Object3D& object) {
    return object.faces.empty() && !object.vertices.empty();
}

bool IsColouredCloud(const Object3D& object) {
    return IsCloud(object) && std::ranges::any_of(object.vertices, [](const ObjectVertex& vertex) {
               const Vec4 colour = VertexColour(vertex);
               return std::min({colour.x, colour.y, colour.z}) < 1;
           });
}

// Between two floats at the farthest object.
float CoarsestStep(const ModelScene& scene) {
    float farthest = 0;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const Vec3 place = PlaceOf(*node->object).position;
        farthest = std::max({farthest, std::abs(place.x), std::abs(place.y), std::abs(place.z)});
    }
    return std::nextafter(farthest, INFINITY) - farthest;
}

std::string RemarkOnContents(const Exchange& exchange, ExportType type) {
    constexpr float coarse = 0.01f;
    const unsigned needs = FormatOf(type).needs;
    const bool isAnimated = (needs & animations) != 0;
    const auto moves = [&](bool ClipTrack::*how) {
        return std::ranges::any_of(exchange.clips, [&](const ModelClip& clip) {
            return std::ranges::any_of(clip.tracks,
                                       [&](const auto& track) { return track.second.*how; });
        });
    };
    std::string lost;
    const auto add = [&](bool isLost, const std::string& what) {
        lost += isLost ? (lost.empty() ? "" : ", ") + what : "";
    };
    add(exchange.losesPoses, "keys of bones");
    add((needs & vertexKeys) == 0 && !isAnimated && moves(&ClipTrack::morphed), "vertex keys");
    add(!isAnimated && moves(&ClipTrack::placed), "keyframes of objects");
    const auto has = [&](bool (*is)(const Object3D&)) {
        return std::ranges::any_of(NodesWithObjects(exchange.scene),
                                   [&](const ModelNode* node) { return is(*node->object); });
    };
    add((needs & facesOnly) != 0 && has(IsCloud), "clouds of points");
    add((needs & (facesOnly | pointColours)) == 0 && has(IsColouredCloud), "colours of points");
    const float step = CoarsestStep(exchange.scene);
    add((needs & floatPlaces) != 0 && step > coarse,
        "places finer than " + FormatShortest(step) + " on such a map");
    const float voxel =
        type == ExportType::Erl ? LossyErlStep(exchange.scene, exchange.erlResolution) : 0;
    add(voxel > 0, "objects thinner than " + FormatShortest(std::ceil(voxel * 100) / 100));
    add(exchange.losesPlants, "plants of \"Something Green\"");
    return (isAnimated && !exchange.clips.empty() ? ". Animations: " + ListOfClips(exchange.clips)
                                                  : "") +
           (lost.empty() ? "" : ". This format has no place for: " + lost);
}

// ---- The export

Exchange FillExchange(Edit& edit, const ModelExportOptions& options, std::string fileName) {
    SceneRecord& scene = edit.scene;
    const unsigned needs = FormatOf(options.exportFormatType).needs;
    Exchange exchange = {.fileName = std::move(fileName),
                         .erlResolution = edit.bench.shares.Get<ErlSettings>().erlResolution,
                         .losesPlants = (needs & currentOnly) == 0 && !scene.vegetals.empty()};
    std::vector<ObjectRef> objects; // of each node
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            if ((needs & currentOnly) == 0 || object == CurrentObject(scene)) {
                AddNode(exchange, scene, object, options);
                objects.push_back(object);
            }
        }
    }
    exchange.clips =
        ClipsOfKeys(exchange.scene, options.exportFormatType == ExportType::Gltf
                                        ? ClipOptions{gltfAnimationName, secondsOfGltfKey}
                                        : ClipOptions{fbxTakeName, secondsOfFbxKey});
    const ScopedValue exported(scene.keyframeTrack, scene.keyframeTrack); // as it is seen
    UpdateAnimationPlaces(scene.keyframeTrack, AnimatedSceneOf(scene));
    for (size_t i = 0; i < objects.size(); i++) {
        AddKeyframeTrack(exchange.clips, scene, objects[i], exchange.scene, static_cast<int>(i));
    }
    exchange.remark = RemarkOnObject(scene, options.exportFormatType) +
                      RemarkOnContents(exchange, options.exportFormatType);
    if ((needs & pictures) != 0) {
        AddSlotPictures(exchange.scene, scene);
    }
    for (int slot = 0; slot < textureSlotCount; slot++) {
        if ((needs & materials) != 0 && options.exportTextureNames &&
            scene.textureSlots[slot].used) {
            ModelSceneAddTexture(exchange.scene, slot, "");
            exchange.scene.materials.back().firstColour = {1, 1, 1};
        }
    }
    return exchange;
}

Outcome DeliverFiles(const ModelExportOptions& options, const std::string& path, Files files,
                     const std::string& remark = {}) {
    if (options.unsavedFiles == nullptr) {
        return SaveExportedFiles(FolderOfPath(path), files, remark);
    }
    *options.unsavedFiles = {std::move(files), remark};
    return Done();
}

Outcome ExportDump(SceneRecord& scene, const ModelExportOptions& options, const std::string& path) {
    const ExportType type = options.exportFormatType;
    const std::string name = FileNameOfPath(path);
    Files files;
    if (type == ExportType::FaceMeasures) {
        files = {{name, WriteFaceMeasures(scene)}};
    } else if (type == ExportType::CHeader) {
        files = {{name, WriteCHeaderScene(scene)}};
    } else if (type == ExportType::SceneText) {
        files = {{name, WriteSceneText(scene)}, {name + ".raw", WriteLightmapTiles(scene)}};
    } else {
        return Refused(cannotApplyMessage);
    }
    return DeliverFiles(options, path, std::move(files));
}

} // namespace

std::string_view ExportExtensionWord(ExportType type) {
    return FormatOf(type).word;
}

std::string CompletedExportPath(ExportType type, std::string_view path) {
    const std::string word(ExportExtensionWord(type));
    return std::string(path) + (FileExtensionUpper(path) == UpperCaseText(word) ? "" : "." + word);
}

std::string ExportRefusal(const SceneRecord& scene, ExportType type) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if ((scene.worldObjects.empty() && scene.addedObjects.empty()) ||
        ((FormatOf(type).needs & currentOnly) != 0 && !current)) {
        return std::string(nothingToDoMessage);
    }
    if (type == ExportType::Stl && current->added) {
        return std::string(notWithAddedMessage);
    }
    const unsigned needs = FormatOf(type).needs;
    const auto hasFaces = [&](ObjectRef object) {
        const Object3D& mesh = MeshOf(scene, object);
        return !mesh.faces.empty() || mesh.swapped;
    };
    if ((needs & facesOnly) == 0) {
        return {};
    }
    if ((needs & currentOnly) != 0) {
        return hasFaces(*current) ? "" : "The current object has no faces.";
    }
    return std::ranges::any_of(AllObjects(scene, false), hasFaces) ||
                   std::ranges::any_of(AllObjects(scene, true), hasFaces)
               ? ""
               : "No object has faces.";
}

Outcome ExportModelFile(Edit& edit, const ModelExportOptions& options) {
    const ExportType type = options.exportFormatType;
    if (const std::string refusal = ExportRefusal(edit.scene, type); !refusal.empty()) {
        return Refused(refusal);
    }
    const std::string path =
        ResolvePath(CompletedExportPath(type, options.path), edit.bench.projectFolder);
    const auto write = FormatOf(type).write;
    if (write == nullptr) {
        return ExportDump(edit.scene, options, path);
    }
    // Files are saved only afterwards, so that a cancelled export leaves none.
    return Later(
        "Export...", FillExchange(edit, options, FileNameOfPath(path)),
        [write](Exchange& exchange, JobControl&) { exchange.files = write(exchange); },
        [options, path](Edit&, Exchange& exchange) {
            if (exchange.files.empty() && options.exportFormatType == ExportType::Erl) {
                return Refused(
                    "All objects are too thin for the \"ERL resolution\" of the settings.");
            }
            return DeliverFiles(options, path, std::move(exchange.files), exchange.remark);
        });
}

std::vector<std::string> FilesLostBySaving(std::string_view folder,
                                           std::span<const ModelFile> files) {
    std::vector<std::string> paths;
    for (const ModelFile& file : files) {
        const std::string path = ResolvePathInside(folder, file.name);
        if (FileExists(path) &&
            (FileSize(path) != std::ssize(file.bytes) || ReadWholeFile(path) != file.bytes)) {
            paths.push_back(path);
        }
    }
    return paths;
}

Outcome SaveExportedFiles(std::string_view folder, std::span<const ModelFile> files,
                          const std::string& remark) {
    if (files.empty()) {
        return Refused("The scene is too large for a file of this format.");
    }
    if (const std::optional<std::string> failed = SaveModelFiles(folder, files)) {
        return Refused("\"" + *failed + "\" could not be written.");
    }
    return Done("EXPORTED " + files.front().name + remark);
}
