#include "engine/edit/mapping/unwrapped_objects.h"

#include <cmath>
#include <map>
#include <utility>

#include "engine/edit/core/workbench.h"
#include "engine/edit/mapping/new_textures.h"
#include "engine/image/png.h"
#include "engine/image/slot_pictures.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/mapping/region_atlas.h"
#include "engine/modeller/mapping/unwrapping.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"
#include "platform/files/free_folders.h"
#include "platform/files/path_names.h"

namespace {

// Of the object that is to be mapped.
bool HasFaces(const SceneRecord& scene) {
    const std::vector<ObjectRef> target = SingleTarget(scene);
    return !target.empty() && !ObjectOf(scene, target[0]).faces.empty();
}

// Puts a changed copy in the object's place when `unwrap` has made a picture.
template <typename Unwrap>
Outcome UnwrapIntoTexture(Edit& edit, std::string_view tip, Unwrap unwrap) {
    if (!HasFaces(edit.scene)) {
        return NothingToDo();
    }
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    const std::optional<int> texture = FindFreeTexture(edit.scene);
    if (!texture) {
        return NoFreeTexture();
    }
    const bool isSeenBehind = IsStoredInsideOut(edit.scene, target[0]);
    auto copy = DuplicateObject3D(ObjectOf(edit.scene, target[0]));
    const ImageBuffer picture = unwrap(*copy, *texture, isSeenBehind);
    if (!FillTexture(edit.scene, *texture, picture)) {
        return Refused("The object has too many parts for one texture.");
    }
    TakeGeometry(ObjectOf(edit.scene, target[0]), std::move(*copy));
    return Done(tip);
}

} // namespace

Outcome UnwrapObject(Edit& edit, const UnwrapObjectOptions& options) {
    // Each operation begins with the same colours, so that lines of the journal give them again.
    RandomGenerator colours;
    UnwarpOptions rules = {.threshold = options.threshold, .continuous = options.continuous};
    if (options.plain) {
        const std::vector<ObjectRef> target = SingleTarget(edit.scene);
        rules.isSeenBehind = !target.empty() && IsStoredInsideOut(edit.scene, target[0]);
        return ChangeMeshes(
            edit, target, [&](Object3D& mesh) { MappingUnwarpPlain(mesh, rules); },
            "UNWARP MAPPING BASE");
    }
    if (options.continuous) {
        JournalCommandInt(edit, "MAPPING UNWARP",
                          static_cast<int>(std::lround(options.threshold * 100)));
    } else if (options.threshold < 0) {
        JournalLine(edit, "MAPPING UNWARP LINEAR");
    }
    return UnwrapIntoTexture(edit, "UNWARP MAPPING",
                             [&](Object3D& mesh, int texture, bool isSeenBehind) {
                                 rules.isSeenBehind = isSeenBehind;
                                 return MappingUnwarp(mesh, rules, texture, colours);
                             });
}

Outcome ButcherMapping(Edit& edit, bool sixFaces) {
    return UnwrapIntoTexture(edit, {}, [&](Object3D& mesh, int texture, bool) {
        return sixFaces ? MappingButcherSixFaces(mesh, texture) : MappingButcher(mesh, texture);
    });
}

Outcome DissociateMapping(Edit& edit, bool onBall) {
    RandomGenerator colours;
    return UnwrapIntoTexture(edit, {}, [&](Object3D& mesh, int texture, bool isSeenBehind) {
        return MappingDissociate(mesh, {onBall, isSeenBehind}, texture, colours);
    });
}

Outcome GroupTextures(Edit& edit) {
    JournalLine(edit, "TEXTURE GROUP");
    RandomGenerator colours;
    return UnwrapIntoTexture(edit, {}, [&](Object3D& mesh, int texture, bool) {
        return TextureGroupCheckers(mesh, texture, colours);
    });
}

Outcome MapForPainting(Edit& edit, bool withPictures) {
    if (!HasFaces(edit.scene)) {
        return NothingToDo();
    }
    const Outcome outcome = ChangeMeshes(edit, SingleTarget(edit.scene), [](Object3D& mesh) {
        MapRegionsToAtlas(mesh, paintingMargin);
    });
    return IsDone(outcome) && withPictures ? DumpMappingEdges(edit) : outcome;
}

Outcome MapForForms(Edit& edit, bool withTexture) {
    if (!HasFaces(edit.scene)) {
        return NothingToDo();
    }
    RandomGenerator colours;
    if (!withTexture) {
        return ChangeMeshes(edit, SingleTarget(edit.scene),
                            [&](Object3D& mesh) { MapSmoothRegionsToAtlas(mesh, colours); });
    }
    return UnwrapIntoTexture(edit, {}, [&](Object3D& mesh, int texture, bool) {
        ImageBuffer picture = MapSmoothRegionsToAtlas(mesh, colours);
        for (ObjectFace& face : mesh.faces) {
            face.nt = static_cast<int16_t>(texture);
        }
        return picture;
    });
}

Outcome DumpMappingEdges(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const Object3D& mesh = MeshOf(edit.scene, target[0]);
    SlotPictures originals(edit.scene);
    std::map<int, ImageBuffer> pictures;
    for (const ObjectFace& face : mesh.faces) {
        ImageBuffer& picture = pictures.try_emplace(face.nt, originals[face.nt]).first->second;
        for (int edge = 0; edge < 3 && !picture.pixels.empty(); edge++) {
            const ObjectVertex& from = mesh.vertices[Corner(face, edge)];
            const ObjectVertex& to = mesh.vertices[Corner(face, (edge + 1) % 3)];
            const auto width = static_cast<float>(picture.width);
            const auto height = static_cast<float>(picture.height);
            DrawBlackLine(picture, TruncateToInt(width * from.u), TruncateToInt(height * from.v),
                          TruncateToInt(width * to.u), TruncateToInt(height * to.v));
        }
    }
    std::erase_if(pictures, [](const auto& entry) { return entry.second.pixels.empty(); });
    const auto nameOf = [](int texture) {
        return "mapping_edges_" + std::to_string(texture) + ".png";
    };
    std::vector<std::string> names;
    for (const auto& [texture, picture] : pictures) {
        names.push_back(nameOf(texture));
    }
    // The user may have painted on the former ones.
    const std::string& projectFolder = edit.bench.projectFolder;
    const std::string folder = FolderWithoutFiles(projectFolder, names, "mapping edges");
    for (const auto& [texture, picture] : pictures) {
        if (folder.empty() || !SavePngRgba(JoinPath(folder, nameOf(texture)), picture, 0)) {
            return Refused("The pictures can't be written in " + projectFolder);
        }
    }
    return names.empty() ? Done() : Done(folder);
}
