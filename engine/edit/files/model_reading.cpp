#include "engine/edit/files/model_reading.h"

#include <map>
#include <set>

#include "engine/edit/files/outer_meshes.h"
#include "engine/formats/all/model_disk.h"
#include "engine/image/glass_pictures.h"
#include "engine/image/picture_shapes.h"
#include "engine/mesh/near_copies.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/projects/project_reader.h"
#include "platform/basics/utf8.h"
#include "platform/files/path_names.h"

namespace {

std::string ProjectNodeName(const Object3D& mesh, int number, bool hasBones) {
    constexpr size_t longestName = 64;
    const char* kind = hasBones ? "_T" : mesh.keys.empty() ? "_" : "_M";
    std::string name(CutUtf8(mesh.name + kind + std::to_string(number), longestName));
    std::erase_if(name, [](char c) {
        const bool isLetter =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || static_cast<uint8_t>(c) >= 0x80;
        return !isLetter && (c < '0' || c > '9') && c != '-' && c != '_';
    });
    return name;
}

void AddProjectObject(ModelImport& model, SceneRecord& project, ObjectRef object) {
    const int place = static_cast<int>(model.scene.nodes.size());
    ModelNode& node = ModelNodeAppend(model.scene, place);
    node.flags = modelNodeMesh;
    const int source = object.added ? SourceOfInstance(project, object.index) : -1;
    node.object =
        source < 0 ? CopyOuterMesh(project, object) : DuplicateObject3D(ObjectOf(project, object));
    TakeBooleanSource(*node.object, ObjectOf(project, object));
    if (object.added) {
        // From here on nodes are named, by their places.
        const int firstAdded = WorldObjectCount(project);
        std::string& text = node.object->objectText;
        RenumberSourceTags(text, [&](int& number) { number += firstAdded; });
        node.object->impostorIndex = source < 0 ? -1 : firstAdded + source;
        if (source >= 0) {
            WriteSourceTag(text, "IMPOSTOR " + std::to_string(firstAdded + source));
        }
        node.object->status = exteriorStatus;
        node.object->lod = std::move(ObjectOf(project, object).lod);
    } else {
        node.skeleton = std::move(project.worldSkeletons[object.index]);
        node.boundByFile = true;
        const WorldObjectState& state = project.worldStates[object.index];
        if (node.skeleton != nullptr && state.envMappingFactor > 0) {
            model.reflections[node.id] = {state.envMappingFactor, state.secondTexture};
        }
    }
    node.name = ProjectNodeName(*node.object, object.index, node.skeleton != nullptr);
    model.names.push_back({node.name, place});
}

ModelImport ImportProjectObjects(std::string_view path) {
    std::string error;
    const std::optional<Project> project = ReadProjectFile(path, {}, error);
    if (!project) {
        return {.error = "Error: File invalid.\n" + error};
    }
    SceneRecord& scene = *project->scene;
    ParseAllNameTags(scene); // finds the sources of instances
    ModelImport model;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        AddProjectObject(model, scene, {false, i});
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        AddProjectObject(model, scene, {true, i});
    }
    // The pictures stay encoded until somebody wants them.
    for (int i = 0; i < textureSlotCount; i++) {
        const SceneTextureSlot& slot = scene.textureSlots[i];
        if (slot.used) {
            ModelTexture& texture = ModelSceneAddTexture(model.scene, i, std::to_string(i));
            const SharedBytes& stored = slot.encodedData.empty() ? slot.jp2Data : slot.encodedData;
            texture.embedded.assign(stored.data(), stored.data() + stored.size());
            texture.picture = *slot.picture.Held();
            texture.settings = TextureSettingsOf(slot);
            texture.relief = scene.bumpSlots[i];
        }
    }
    return model;
}

void MarkUsedTextures(ModelImport& model) {
    std::set<int> materials, textures;
    for (const ModelNode* node : SelectedNodes(model)) {
        for (const Object3D* mesh = &ShownMesh(model.scene, *node); mesh != nullptr;
             mesh = mesh->lod.get()) {
            for (const ObjectFace& face : mesh->faces) {
                materials.insert({face.nt, mesh->envMapped ? face.nt2 : face.nt});
            }
        }
        std::string text = node->object->objectText;
        RenumberLampTextures(text, [&](int& material) { materials.insert(material); });
        if (const auto found = model.reflections.find(node->id); found != model.reflections.end()) {
            materials.insert(found->second.material);
        }
    }
    for (const ModelMaterial& material : model.scene.materials) {
        if (materials.contains(material.id)) {
            textures.insert({material.textureId, material.secondTextureId});
        }
    }
    for (ModelTexture& texture : model.scene.textures) {
        texture.used = textures.contains(texture.id);
    }
}

// Glass and smoke are. Leaves and fences, which have such pixels only along their edges, are better
// drawn as cut-outs, in any order.
bool IsHalfTransparent(const ImageBuffer& picture) {
    constexpr int nearlyClear = 16, nearlyOpaque = 240;
    if (!picture.hasAlpha || picture.grey) {
        return false;
    }
    size_t seen = 0, halfSeen = 0;
    for (size_t i = 3; i < picture.pixels.size(); i += 4) {
        seen += picture.pixels[i] >= nearlyClear ? 1 : 0;
        halfSeen += picture.pixels[i] >= nearlyClear && picture.pixels[i] < nearlyOpaque ? 1 : 0;
    }
    return halfSeen * 3 > seen || IsNowhereOpaque(picture.pixels);
}

bool HasFile(const ModelTexture& texture) {
    return !texture.foundPath.empty() || !texture.embedded.empty();
}

bool IsTinted(const ModelTexture& texture) {
    return texture.used && texture.tint != Vec3{1, 1, 1};
}

// Each tint is a copy of its picture: many of a large one get smaller, or memory would run out.
[[nodiscard]] bool ShrinkTint(ImageBuffer& picture, int64_t tintCount) {
    constexpr int64_t mostPixels = 4 * 4096 * 4096; // of all tints of a picture
    int width = picture.width, height = picture.height;
    while (tintCount * width * height > mostPixels && std::min(width, height) > 1) {
        width /= 2;
        height /= 2;
    }
    return ShrinkPicture(picture, width, height);
}

// It stays without pixels when it can't be read. The count is that of its picture's tints.
void LoadPicture(ModelTexture& texture, int tintCount) {
    ImageBuffer picture;
    if (LoadModelPicture(texture, picture) &&
        (!IsTinted(texture) || ShrinkTint(picture, tintCount))) {
        texture.hasAlpha = texture.hasAlpha || IsHalfTransparent(picture);
        ImageResizeToMultipleOf128(picture);
        ExpandGreyImage(picture);
        if (!picture.hasAlpha) {
            FillImageAlpha(picture, 255);
        }
        texture.picture = std::move(picture);
    }
}

} // namespace

ModelImport ReadModelOrProject(std::string_view path, const ImportOptions& options) {
    return FileExtensionUpper(path) == "OVQ" ? ImportProjectObjects(path)
                                             : ImportModelFile(path, options);
}

std::vector<int> WholeModelNames(const ModelImport& model) {
    std::vector<int> places;
    for (int i = 0; i < std::ssize(model.names); i++) {
        if (!model.scene.nodes[model.names[i].node].isAlternative && model.names[i].key <= 0) {
            places.push_back(i);
        }
    }
    return places;
}

void SelectImportNames(ModelImport& model, std::span<const int> places) {
    for (ImportName& name : model.names) {
        name.selected = false;
    }
    for (const int place : places) {
        if (place >= 0 && place < std::ssize(model.names)) {
            model.names[place].selected = true;
        }
    }
}

std::vector<const ModelNode*> SelectedNodes(const ModelImport& model) {
    if (model.singleObjectMode) {
        return NodesWithObjects(model.scene);
    }
    std::vector<const ModelNode*> nodes;
    for (const ImportName& name : model.names) {
        if (name.selected) {
            nodes.push_back(&model.scene.nodes[name.node]);
        }
    }
    return nodes;
}

void LoadSelectedPictures(ModelImport& model, uint64_t& room) {
    constexpr uint64_t mostAtOnce = 8;
    constexpr int mostWithoutRoom = 8; // that are read in vain, which takes long
    MarkUsedTextures(model);
    model.unreadablePictures.clear();
    model.picturesWithoutMemory.clear();
    std::vector<ModelTexture*> files;
    // Pictures inside a file may share a name.
    const auto keyOf = [](const ModelTexture& texture) {
        return std::pair(texture.path, texture.embedded.size());
    };
    std::map<std::pair<std::string, size_t>, int> tintCounts;
    for (ModelTexture& texture : model.scene.textures) {
        if (!HasFile(texture)) {
            if (texture.used) { // a colour, for instance
                LoadPicture(texture, 0);
            }
        } else if (texture.used) {
            files.push_back(&texture);
            tintCounts[keyOf(texture)] += IsTinted(texture) ? 1 : 0;
        } else {
            texture.picture = {}; // of nodes that were imported before
        }
    }
    std::set<std::string> noted;
    const auto note = [&noted](std::vector<std::string>& list, const ModelTexture& texture) {
        if (noted.insert(texture.path).second) {
            list.push_back(texture.path);
        }
    };
    int withoutRoom = 0;
    // Of the last ones. Sizes are only known when pictures are decoded, so the first is read alone.
    uint64_t largest = room;
    for (std::span<ModelTexture*> rest = files; !rest.empty();) {
        const uint64_t fitting = room / std::max<uint64_t>(largest, 1);
        const size_t count = std::min(std::clamp<uint64_t>(fitting, 1, mostAtOnce), rest.size());
        const std::span<ModelTexture*> group = rest.first(count);
        rest = rest.subspan(count);
        const bool isRead = withoutRoom < mostWithoutRoom;
        if (isRead) {
            ParallelFor(static_cast<int>(count), 1, [&](int i, int) {
                LoadPicture(*group[i], tintCounts.at(keyOf(*group[i])));
            });
        }
        largest = 0;
        for (ModelTexture* texture : group) {
            const uint64_t size = texture->picture.pixels.size();
            largest = std::max(largest, size);
            if (!isRead || size > room) {
                note(model.picturesWithoutMemory, *texture);
                texture->picture = {};
                withoutRoom++;
            } else if (size == 0) {
                note(model.unreadablePictures, *texture);
            } else {
                room -= size;
            }
        }
    }
}
