#include "engine/edit/files/animation_files.h"

#include "engine/animation/keyframe_files.h"
#include "engine/animation/keyframe_playback.h"
#include "engine/edit/files/model_export.h"
#include "engine/formats/rigs/binary_animation.h"
#include "engine/formats/rigs/xml3d_skeletons.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

Outcome CannotRead(const std::string& path) {
    return Refused("\"" + path + "\" can't be read.");
}

int CurrentAddedObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && current->added ? current->index : -1;
}

Outcome ReplaceBoneTree(SceneRecord& scene, ObjectRef object, std::span<const uint8_t> bytes) {
    auto skeleton = std::make_unique<Skeleton>();
    if (const std::string reason = ImportXml3dSkeleton(bytes, *skeleton); !reason.empty()) {
        return Refused("This file does not contains valid information to build a bone tree.\n" +
                       reason);
    }
    Object3D& mesh = ObjectOf(scene, object);
    if (SkeletonOf(scene, object) == nullptr && HasOnlyPoints(mesh)) {
        return NoBonesForClouds();
    }
    const auto lostItsBone = [&](const ObjectVertex& vertex) {
        return std::ranges::max(vertex.bones) >= CountBones(*skeleton);
    };
    if (SkeletonOf(scene, object) == nullptr || std::ranges::any_of(mesh.vertices, lostItsBone)) {
        BindVerticesToNearestBones(mesh, *skeleton);
    }
    if (!IsStoredInsideOut(scene, object)) {
        InvertFaceOrientationAndNormals(mesh);
        mesh.status = exteriorStatus;
    }
    skeleton->skinned = 1;
    mesh.changed = true;
    scene.worldSkeletons[object.index] = std::move(skeleton);
    return Done();
}

} // namespace

Outcome ExportAnimationPath(Edit& edit, const std::string& path) {
    SceneRecord& scene = edit.scene;
    const bool isOfObject = scene.animationPathKind != 0;
    const int object = CurrentAddedObject(scene);
    if (!HasKeys(scene.keyframeTrack) || (isOfObject && object < 0)) {
        return NothingToDo();
    }
    const AnimatedScene animated = AnimatedSceneOf(scene);
    const bool saved = isOfObject ? ExportObjectPathXml(scene.keyframeTrack, animated, object, path)
                                  : ExportAnimationPathXml(scene.keyframeTrack, animated, path);
    return saved ? Done() : Refused("\"" + path + "\" could not be written.");
}

Outcome ImportKeyPositions(Edit& edit, const std::string& path) {
    SceneRecord& scene = edit.scene;
    AnimatedScene animated = AnimatedSceneOf(scene);
    const bool isOfObject = scene.animationPathKind != 0;
    const int object = CurrentAddedObject(scene);
    switch (isOfObject ? ImportObjectPathXml(scene.keyframeTrack, animated, object, path)
                       : ImportAnimationPathXml(scene.keyframeTrack, animated, path)) {
        case AnimationFileResult::Done:
            if (isOfObject) { // what was moved beside it still waits to be stored
                PutInCurrentKey(scene.keyframeTrack, animated, true, object);
            } else {
                ChooseAnimationKey(scene.keyframeTrack, animated, scene.keyframeTrack.currentKey);
            }
            return Done();
        case AnimationFileResult::NoFile:
            return CannotRead(path);
        case AnimationFileResult::Damaged:
            return Refused("Error: File invalid.");
        default:
            return NothingToDo();
    }
}

Outcome ExportBoneFile(Edit& edit, const std::string& path, const BoneFileOptions& options) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    const Skeleton* tree = current ? SkeletonOf(edit.scene, *current) : nullptr;
    if (tree == nullptr) {
        return NothingToDo();
    }
    const auto write = options.isBinary ? ExportBinaryAnimation : ExportXml3dBonesTree;
    const ModelFile file = {FileNameOfPath(path), write(*tree, options.range)};
    return SaveExportedFiles(FolderOfPath(path), {&file, 1});
}

Outcome ImportBoneFile(Edit& edit, const std::string& path, BoneFileOptions options) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || current->added) {
        return NothingToDo();
    }
    const std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(path);
    if (!bytes) {
        return CannotRead(path);
    }
    if (!options.isBinary && !options.boneImportAnimationOnly &&
        FileExtensionUpper(path) == "XML") {
        return ReplaceBoneTree(edit.scene, *current, *bytes);
    }
    Skeleton* tree = edit.scene.worldSkeletons[current->index].get();
    if (tree == nullptr) {
        return NothingToDo();
    }
    const int firstKey = options.currentAnimationKey;
    const std::string reason =
        options.isBinary ? ImportBinaryAnimation(*bytes, *tree, firstKey,
                                                 options.boneImportAnimationOnly, options.range)
                         : ImportXml3dAnimation(*bytes, *tree, firstKey, options.range);
    tree->poseCursor = -1;
    return reason.empty() ? Done() : Refused(reason);
}
