#include "editor/tools/path_selection.h"

#include <algorithm>

#include "editor/tools/selection_regions.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/path_keys.h"
#include "engine/scene/scene_record.h"

namespace {

// The program's share.
struct PathDrag {
    bool isOn = false;
};

class BoxTest {
public:
    BoxTest(const EditorProgram& program, Vec2 start, Vec2 end)
        : project(program.device),
          low{std::min(start.x, end.x), std::min(start.y, end.y)},
          high{std::max(start.x, end.x), std::max(start.y, end.y)} {}

    bool operator()(const Vec3& place) const {
        const ScreenPoint seen = project(place);
        return seen.distance > 0 && seen.x > low.x && seen.x < high.x && seen.y > low.y &&
               seen.y < high.y;
    }

private:
    Projector project;
    Vec2 low, high;
};

// A key shows as an arrow, which is caught by its shaft.
template <typename Key>
std::set<int> KeysInBox(const std::vector<Key>& keys, const BoxTest& isInside) {
    constexpr Vec3 shaft = {0, -0.25f, 0};
    std::set<int> selected;
    for (int i = 0; i < std::ssize(keys); i++) {
        Mat4 turn;
        Mat4RotateEulerDegreesVec(turn, keys[i].rotation);
        if (isInside(Transformed(shaft, turn) + keys[i].position)) {
            selected.insert(i);
        }
    }
    return selected;
}

} // namespace

void SelectPathKeysInBox(EditorProgram& program, Vec2 start, Vec2 end) {
    const SceneRecord& scene = CurrentScene(program);
    const KeyframeTrack& track = scene.keyframeTrack;
    if (!HasKeys(track)) {
        return;
    }
    const BoxTest isInside(program, start, end);
    PathKeySelection& selected = CurrentSession(program).workbench->shares.Get<PathKeySelection>();
    selected = {};
    for (int i = 0; i < std::ssize(track.cameraKeys); i++) {
        const CameraKey& key = track.cameraKeys[i];
        if (isInside(key.eye + key.decal)) {
            selected.eyes.insert(i);
        }
        if (isInside(key.target)) {
            selected.targets.insert(i);
        }
    }
    // The track takes up new objects later.
    const size_t object = scene.selectedObjectIndex[0];
    if (scene.editTargetAdded && object < track.addedObjects.size()) {
        selected.addedKeys = KeysInBox(track.addedObjects[object].keys, isInside);
    } else if (!scene.editTargetAdded && object < track.worldObjects.size()) {
        selected.worldKeys = KeysInBox(track.worldObjects[object].keys, isInside);
    }
}

void SelectShapePointsInBox(EditorProgram& program, Vec2 start, Vec2 end) {
    const BoxTest isInside(program, start, end);
    Workbench& bench = *CurrentSession(program).workbench;
    bench.shapePathSelection.clear();
    for (const Vec3& point : bench.shapePath) {
        bench.shapePathSelection.push_back(isInside(point) ? 1 : 0);
    }
}

bool IsSelectingPaths(const MousePass& pass) {
    return pass.modes.pathSelectMode || pass.modes.shapeSelectMode;
}

PassGoes ApplyPathSelectTool(MousePass& pass) {
    PathDrag& drag = pass.program.shares.Get<PathDrag>();
    const bool isStarted = !drag.isOn && pass.mouse.buttonHeld && IsKeyDown(pass, Key::Space);
    drag.isOn = (drag.isOn || isStarted) && (pass.mouse.buttonHeld || pass.mouse.leftReleaseEdge);
    if (!drag.isOn) {
        return PassGoes::On;
    }
    if (isStarted) {
        OpenToolStep(pass, CommandId::PanelStep);
    }
    const EditorInput& input = pass.program.input;
    const Vec2 start = {static_cast<float>(pass.mouse.pressX),
                        static_cast<float>(pass.mouse.pressY)};
    const Vec2 end = {static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)};
    (pass.modes.pathSelectMode ? SelectPathKeysInBox : SelectShapePointsInBox)(pass.program, start,
                                                                               end);
    pass.mouse.selectionDragActive = drag.isOn = pass.mouse.buttonHeld;
    if (drag.isOn) {
        DrawSelectionRegion(pass.program, {RegionShape::Rectangle, start, end});
        pass.mouse.clickCountdown = 0;
    } else {
        ConsumeClick(pass);
    }
    return PassGoes::NoFurther;
}
