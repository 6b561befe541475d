// The menu "Viewing". Its commands change how the scene is shown and never the project, so they
// make no undo steps.

#include <algorithm>
#include <cmath>

#include "editor/commands/command.h"
#include "editor/state/editor_camera.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"

namespace {

ViewOptions& OptionsOf(EditorProgram& program) {
    return CurrentEditor(program).viewOptions;
}

// Tells the user when there is none.
std::optional<ObjectRef> ReferenceObject(EditorProgram& program) {
    const std::optional<ObjectRef> current = CurrentObject(CurrentScene(program));
    if (!current) {
        ShowMessageText(program, nothingToDoMessage);
    }
    return current;
}

void CutAtCurrentObject(EditorProgram& program, const CommandCall& call) {
    const std::optional<ObjectRef> object = ReferenceObject(program);
    if (!object) {
        return;
    }
    const ObjectBounds box = BoundsInWorld(CurrentScene(program), *object);
    ViewOptions& view = OptionsOf(program);
    view.heightCut = static_cast<HeightCut>(call.level);
    view.heightCutValue = view.heightCut == HeightCut::Above ? box.min.y : box.max.y;
    view.heightCutObject = object->index;
    view.heightCutAdded = object->added;
}

void HideImpostors(EditorProgram& program, const CommandCall&) {
    OptionsOf(program).hideImpostors = true;
}

void DrawAll(EditorProgram& program, const CommandCall&) {
    OptionsOf(program).heightCut = HeightCut::None;
    OptionsOf(program).hideImpostors = false;
}

void SetCameraDistance(SceneRecord& scene, float distance) {
    scene.orbitAngles.distance = std::max(NearestEyeOfEditor(scene), distance);
}

// Whence a ball of this radius fits into the view, however low or narrow that is.
void SetDistanceOfBall(EditorProgram& program, float radius) {
    constexpr float cornerOfCube = 1.7320508f; // also where it would fit from nearer
    const EditorLayout& layout = program.layout;
    const int side = std::min(layout.viewportWidth, layout.viewportHeight - layout.viewTop);
    const float edge = static_cast<float>(std::max(side, 1)) / 2;
    const float touching = std::hypot(program.device.projectionDistance, edge) / edge;
    SetCameraDistance(CurrentScene(program), std::max(cornerOfCube, touching) * radius);
}

void FitObject(EditorProgram& program, const CommandCall&) {
    if (const std::optional<ObjectRef> object = ReferenceObject(program)) {
        SetDistanceOfBall(program, LookAtShown(program, *object));
    }
}

// The middle of the box around all that is seen, with all of it around.
void FitScene(EditorProgram& program, const CommandCall&) {
    SceneRecord& scene = CurrentScene(program);
    std::vector<ShownBall> balls;
    std::vector<Vec3> corners;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const auto [centre, radius] = balls.emplace_back(BallAroundShown(scene, object));
            const Vec3 half = {radius, radius, radius};
            corners.insert(corners.end(), {centre - half, centre + half});
        }
    }
    if (corners.empty()) {
        ShowMessageText(program, nothingToDoMessage);
        return;
    }
    const PositionBox box = FindPositionBox(corners);
    const EditorCamera& camera = CurrentEditor(program).camera;
    const Vec3 middle = (box.min + box.max) * 0.5f;
    LookBeside(program, camera.cameraFocusOffset + middle - camera.cameraTarget);
    float reach = 0;
    for (const auto& [centre, radius] : balls) {
        reach = std::max(reach, Vec3Length(centre - middle) + radius);
    }
    SetDistanceOfBall(program, reach);
}

void SetWireframe(EditorProgram& program, const CommandCall& call) {
    OptionsOf(program).wireframeMode = call.level != 0;
}

void ToggleDetails(EditorProgram& program, const CommandCall&) {
    if (CurrentScene(program).superRender) {
        OptionsOf(program).detailsOverlay = !OptionsOf(program).detailsOverlay;
    } else {
        ShowStatusText(program, "Only with calculated lighting.");
    }
}

void ToggleActionList(EditorProgram& program, const CommandCall&) {
    bool& isShown = CurrentEditor(program).modes.actionListShown;
    isShown = !isShown;
}

constexpr int above = static_cast<int>(HeightCut::Above);
constexpr int behind = static_cast<int>(HeightCut::Behind);

constexpr Command rows[] = {
    {569, "Don't Draw above", Needs::Object | Needs::NoModule, CutAtCurrentObject, above},
    {570, "Don't Draw behind", Needs::Object | Needs::NoModule, CutAtCurrentObject, behind},
    {15002, "Don't Draw impostors", Needs::Nothing, HideImpostors},
    {571, "Draw All", Needs::NoModule, DrawAll},
    {587, "Fit Object", Needs::Object | Needs::NoModule, FitObject},
    {615, "Fit Scene", Needs::NoModule, FitScene},
    {604, "Wireframe", Needs::NoModule, SetWireframe, 1},
    {603, "Solid", Needs::NoModule, SetWireframe, 0},
    {57017, "Details", Needs::NoModule, ToggleDetails},
    {70000, "Action List", Needs::NoModule, ToggleActionList},
};

} // namespace

std::span<const Command> ViewingCommands() {
    return rows;
}
