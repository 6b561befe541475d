// The popup "SnapShots": pictures of the selected objects, which become textures and files; and
// what is seen from them.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/game/saved_views.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr const char* noPictureMessage =
    "No picture could be taken, or all texture numbers are in use.";
constexpr int fromCamera = 0, alongAxes = 1, fitted = 2;

Outcome TakeShots(EditorProgram& program, Edit& edit, const CommandCall& call) {
    ObjectShot shot = {.objects = Targets(edit.scene),
                       .shade = call.keys.ctrl ? ShotShade::None : ShotShade::ByObject,
                       .fits = (call.level & fitted) != 0};
    if (shot.objects.empty()) {
        return NothingToDo();
    }
    const auto& camera = CurrentEditor(program).camera;
    shot.target = camera.cameraTarget;
    const float distance = Vec3Length(camera.cameraEye - camera.cameraTarget);
    std::vector<Vec3> eyes = {camera.cameraEye};
    if ((call.level & alongAxes) != 0) {
        eyes.clear();
        for (int axis = 0; axis < 3; axis++) {
            eyes.push_back(shot.target - UnitAxis(axis) * distance);
            if (call.keys.shift) { // from both sides
                eyes.push_back(shot.target + UnitAxis(axis) * distance);
            }
        }
    }
    for (const Vec3& eye : eyes) {
        shot.eye = eye;
        if (SaveDirectionShot(CurrentSession(program), shot, program.folders.captures) < 0) {
            return Refused(noPictureMessage);
        }
    }
    return Done();
}

void Shoot(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id,
            [&program, call](Edit& edit) { return TakeShots(program, edit, call); });
}

// All that is seen from the middle of the selected objects.
void CreateProbeImage(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [&program](Edit& edit) {
        const std::vector<ObjectRef> objects = Targets(edit.scene);
        if (objects.empty()) {
            return NothingToDo();
        }
        Vec3 sum;
        for (const ObjectRef object : objects) {
            const Object3D& mesh = ObjectOf(edit.scene, object);
            sum += StandingPosition(mesh);
        }
        const int slot =
            SaveProbe(CurrentSession(program), sum * (1 / static_cast<float>(objects.size())),
                      program.folders.captures);
        return slot >= 0 ? Done() : Refused(noPictureMessage);
    });
}

constexpr unsigned needs = Needs::Object | Needs::Textures;

constexpr Command rows[] = {
    {16033, "Shot Selected Object", needs | Needs::Textures, Shoot, fromCamera},
    {16034, "Shot Selected Object /XYZ", needs | Needs::Textures, Shoot, alongAxes},
    {16079, "Shot Bounded Selected Object", needs | Needs::Textures, Shoot, fitted},
    {16080, "Shot Bounded Selected Object /XYZ", needs | Needs::Textures, Shoot,
     fitted | alongAxes},
    {15109, "Create Probe Image", needs, CreateProbeImage},
};

} // namespace

std::span<const Command> SnapshotCommands() {
    return rows;
}
