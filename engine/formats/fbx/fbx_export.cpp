#include "engine/formats/fbx/fbx_export.h"

#include <algorithm>

#include "engine/formats/fbx/fbx_write_animation.h"
#include "engine/formats/fbx/fbx_write_bones.h"
#include "engine/formats/fbx/fbx_write_meshes.h"
#include "engine/formats/fbx/fbx_write_sections.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/image/png.h"
#include "platform/files/path_names.h"

namespace {

constexpr int pngFilterUp = 2;

void ListMeshes(const ModelScene& scene, FbxExportTables& tables) {
    int number = 0;
    for (const ModelNode* listed : NodesWithObjects(scene)) {
        const ModelNode& node = *listed;
        FbxExportMesh& mesh = tables.meshes.emplace_back();
        while (&scene.nodes[number] != &node) {
            number++;
        }
        mesh.number = number;
        mesh.node = &node;
        mesh.shown = &ShownMesh(scene, node);
        mesh.toFile = ModelNodePlacement(node) * SystemToFile(FileAxes::ZUp);
        if (node.skeleton != nullptr) {
            WalkBones(*node.skeleton, node.skeleton->root, [&](int id, int parent) {
                FbxExportBone& bone = mesh.bones.emplace_back();
                bone.id = id;
                bone.parent = parent;
            });
            std::ranges::sort(mesh.bones, {}, &FbxExportBone::id);
        }
        for (const ObjectFace& face : mesh.shown->faces) {
            tables.textureExportIndex.try_emplace(face.nt, -1);
        }
    }
}

void ListClips(const std::vector<ModelClip>& clips, FbxExportTables& tables) {
    for (const ModelClip& clip : clips) {
        tables.clips.push_back({clip});
    }
    for (FbxExportMesh& mesh : tables.meshes) {
        const auto moves = [&](bool ClipTrack::*how) {
            return std::ranges::any_of(clips, [&](const ModelClip& clip) {
                const auto track = clip.tracks.find(mesh.number);
                return track != clip.tracks.end() && track->second.*how;
            });
        };
        for (int key = 1; key < KeyCount(*mesh.shown) && moves(&ClipTrack::morphed); key++) {
            mesh.shapes.push_back({key});
        }
        if (!mesh.bones.empty() && !moves(&ClipTrack::posed)) {
            if (tables.clips.empty()) {
                tables.clips.push_back({{fbxTakeName, {}}});
            }
            ClipTrack& track = tables.clips.front().tracks[mesh.number];
            track.posed = true;
            if (track.frames.empty()) {
                track.frames.push_back({.placement = ModelNodePlacement(*mesh.node)});
            }
        }
    }
}

// Parts of one figure have the same skeleton, which goes out once.
void ShareLimbs(FbxExportTables& tables) {
    for (int i = 0; i < std::ssize(tables.meshes); i++) {
        for (int other = 0; other < i && tables.meshes[i].limbsOf < 0; other++) {
            if (tables.meshes[other].limbsOf < 0 &&
                HaveFbxMeshesTheSameLimbs(tables, tables.meshes[other], tables.meshes[i])) {
                tables.meshes[i].limbsOf = other;
            }
        }
    }
}

void NameModels(FbxExportTables& tables) {
    std::map<std::string, int> names;
    for (FbxExportMesh& mesh : tables.meshes) {
        for (FbxExportBone& bone : mesh.bones) {
            if (mesh.limbsOf < 0) {
                bone.name = MakeUniqueModelName(mesh.node->skeleton->bones[bone.id].name, names);
            }
        }
    }
    for (FbxExportMesh& mesh : tables.meshes) {
        mesh.name = MakeUniqueModelName(mesh.node->object->name, names);
    }
}

// Its file name is empty when the texture has no picture.
FbxExportPicture ColoursOfTexture(const ModelTexture& texture, size_t number,
                                  const FbxExportOptions& options) {
    const size_t dot = options.fileName.rfind('.');
    const std::string baseName = options.fileName.substr(0, dot == std::string::npos ? 0 : dot);
    const std::string stem = "texture_" + baseName + "_" + std::to_string(number);
    FbxExportPicture colours = {.property = "DiffuseColor"};
    if (!texture.picture.pixels.empty()) {
        colours.fileName = stem + ".png";
        if (options.textures) {
            colours.content = texture.picture.hasAlpha ? EncodePngRgba(texture.picture, pngFilterUp)
                                                       : EncodePngRgb(texture.picture, pngFilterUp);
        }
    } else if (!texture.embedded.empty()) {
        colours.fileName = stem + "_" + FileNameOfPath(texture.path);
        if (options.textures) {
            colours.content = texture.embedded;
        }
    } else {
        colours.fileName = texture.path;
    }
    return colours;
}

FbxExportPicture ReliefOfTexture(const ModelTexture& texture, std::string_view colours,
                                 const FbxExportOptions& options) {
    FbxExportPicture relief = {.property = "NormalMap"};
    if (!texture.relief.normalMap.pixels.empty()) {
        relief.fileName = std::string(colours.substr(0, colours.rfind('.'))) + "_normals.png";
        if (options.textures) {
            relief.content = EncodePngRgb(texture.relief.normalMap, pngFilterUp);
        }
    }
    return relief;
}

// In the order of their ids.
void NumberTextures(const ModelScene& scene, const FbxExportOptions& options,
                    FbxExportTables& tables) {
    for (auto& [id, number] : tables.textureExportIndex) {
        const ModelMaterial* material = ModelSceneFindMaterial(scene, id);
        const ModelTexture* texture =
            material == nullptr ? nullptr : ModelSceneFindTexture(scene, material->textureId);
        if (texture == nullptr) {
            continue;
        }
        FbxExportPicture colours = ColoursOfTexture(*texture, tables.materials.size(), options);
        if (!colours.fileName.empty()) {
            number = static_cast<int>(tables.materials.size());
            FbxExportPicture relief = ReliefOfTexture(*texture, colours.fileName, options);
            std::vector<FbxExportPicture>& pictures = tables.materials.emplace_back().pictures;
            pictures.push_back(std::move(colours));
            if (!relief.fileName.empty()) {
                pictures.push_back(std::move(relief));
            }
        }
    }
    const int pictureCount = static_cast<int>(tables.materials.size());
    for (auto& [id, number] : tables.textureExportIndex) {
        if (number < 0) {
            number = pictureCount;
            tables.materials.resize(pictureCount == 0 ? 0 : pictureCount + 1);
        }
    }
}

void WriteObjects(FbxWriteNode& objects, FbxExportTables& tables) {
    const auto forBones = [&](auto write) {
        for (FbxExportMesh& mesh : tables.meshes) {
            for (size_t i = 0; i < mesh.bones.size(); i++) {
                if (mesh.limbsOf < 0) {
                    write(objects, tables, mesh, mesh.bones[i]);
                } else {
                    mesh.bones[i].model = LimbsOf(tables, mesh).bones[i].model;
                }
            }
        }
    };
    const auto forMeshes = [&](auto write, bool onlySkinned) {
        for (FbxExportMesh& mesh : tables.meshes) {
            if (!onlySkinned || !mesh.bones.empty()) {
                write(objects, tables, mesh);
            }
        }
    };
    const auto forPictures = [&](auto write) {
        for (size_t i = 0; i < tables.materials.size(); i++) {
            for (FbxExportPicture& picture : tables.materials[i].pictures) {
                write(objects, tables, i, picture);
            }
        }
    };
    forBones(WriteFbxBoneAttribute);
    forMeshes(WriteFbxGeometry, false);
    forBones(WriteFbxBoneModel);
    forMeshes(WriteFbxMeshModel, false);
    forMeshes(WriteFbxBindPose, true);
    for (size_t i = 0; i < tables.materials.size(); i++) {
        WriteFbxMaterial(objects, tables, i);
    }
    forPictures(WriteFbxTexture);
    forPictures(WriteFbxVideo);
    forMeshes(WriteFbxSkin, true);
    for (FbxExportMesh& mesh : tables.meshes) {
        if (!mesh.shapes.empty()) {
            WriteFbxShapes(objects, tables, mesh);
        }
    }
    WriteFbxAnimation(objects, tables);
}

} // namespace

std::optional<std::vector<ModelFile>> ExportFbx(const ModelScene& scene,
                                                const FbxExportOptions& options) {
    FbxExportTables tables;
    ListMeshes(scene, tables);
    ListClips(options.clips, tables);
    ShareLimbs(tables);
    NameModels(tables);
    NumberTextures(scene, options, tables);

    FbxWriteNode document, objects;
    objects.name = "Objects";
    WriteFbxHeader(document, tables);
    WriteObjects(objects, tables);
    WriteFbxDefinitions(document, objects);
    document.children.push_back(std::move(objects));
    WriteFbxConnections(document, tables);
    WriteFbxTakes(document, tables);
    std::optional<std::vector<uint8_t>> bytes = WriteFbxDocument(document);
    if (!bytes) {
        return std::nullopt;
    }

    std::vector<ModelFile> files;
    files.push_back({options.fileName, std::move(*bytes)});
    for (FbxExportMaterial& material : tables.materials) {
        for (FbxExportPicture& picture : material.pictures) {
            if (!picture.content.empty()) {
                files.push_back({picture.fileName, std::move(picture.content)});
            }
        }
    }
    return files;
}
