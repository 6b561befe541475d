#include "editor/viewport/animation_paths.h"

#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_guides.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/path_keys.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr LineStyle pathStyle = {.colour = {0.8f, 0.8f, 0.4f}, .width = 1.25f};

void AddPointCross(Lines& lines, const Vec3& point, float scale) {
    const float reach = 0.02f * scale;
    for (const Vec3& way : {Vec3{reach, 0, 0}, Vec3{0, reach, 0}, Vec3{0, 0, reach}}) {
        lines.push_back({point - way, point + way});
    }
}

void DrawCameraPath(EditorProgram& program, const PathKeySelection& selected) {
    // By whether the eye and the target are selected.
    constexpr int textures[2][2] = {{greenArrow, magentaArrow}, {pinkArrow, whiteArrow}};
    const std::vector<CameraKey>& keys = CurrentScene(program).keyframeTrack.cameraKeys;
    const float scale = CloseUpScale(CurrentScene(program));
    Lines lines;
    for (int i = 0; i < std::ssize(keys); i++) {
        const Vec3 eye = keys[i].eye + keys[i].decal;
        DrawArrowMeshScaled(program, eye, keys[i].target, Scaled(SpecularArrow(1), scale),
                            textures[selected.eyes.contains(i)][selected.targets.contains(i)]);
        if (CurrentEditor(program).modes.pathSelectMode) {
            AddPointCross(lines, eye, scale);
            AddPointCross(lines, keys[i].target, scale);
        }
        if (i > 0) {
            lines.push_back({keys[i - 1].eye + keys[i - 1].decal, eye, pathStyle});
            lines.push_back({keys[i - 1].target, keys[i].target, pathStyle});
        }
    }
    DrawSceneLines(program, lines);
}

template <typename Key>
void DrawObjectPath(EditorProgram& program, ObjectRef object, const std::vector<Key>& keys,
                    const std::set<int>& selected) {
    const float scale = CloseUpScale(CurrentScene(program));
    Lines lines;
    for (int i = 0; i < std::ssize(keys); i++) {
        const Key& key = keys[i];
        const bool isSelected = selected.contains(i);
        Mat4 world;
        Mat4RotateEulerDegreesVec(world, key.rotation);
        DrawArrowMeshScaled(program, key.position, key.position + Transformed({0, -1, 0}, world),
                            Scaled(SpecularArrow(isSelected ? 1.5f : 0.5f), scale),
                            isSelected ? whiteArrow : blueArrow);
        if (i > 0) {
            lines.push_back({keys[i - 1].position, key.position, pathStyle});
        }
        if (isSelected) {
            if constexpr (std::is_same_v<Key, AddedObjectKey>) {
                Mat4RotateQuat(world, key.orientation);
            }
            Mat4TranslateVec(world, key.position);
            SetWorldMatrix(program.device, world);
            DrawObjectWireframe(program, object);
        }
    }
    ResetWorldMatrix(program.device);
    DrawSceneLines(program, lines);
}

} // namespace

void DrawAnimationPaths(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const KeyframeTrack& track = scene.keyframeTrack;
    if (!CurrentEditor(program).viewOptions.guidesVisible || !HasKeys(track)) {
        return;
    }
    const PathKeySelection selected =
        CurrentEditor(program).modes.pathSelectMode
            ? CurrentSession(program).workbench->shares.Get<PathKeySelection>()
            : PathKeySelection();
    DrawCameraPath(program, selected);
    for (const int index :
         std::set(scene.selectedObjectIndex.begin(), scene.selectedObjectIndex.end())) {
        const ObjectRef object = {scene.editTargetAdded, index};
        if (!ObjectExists(scene, object)) {
            continue;
        }
        if (object.added && index < std::ssize(track.addedObjects)) {
            DrawObjectPath(program, object, track.addedObjects[index].keys, selected.addedKeys);
        } else if (!object.added && index < std::ssize(track.worldObjects)) {
            DrawObjectPath(program, object, track.worldObjects[index].keys, selected.worldKeys);
        }
    }
}
