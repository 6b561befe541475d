// The popup "SnapShots": pictures of the selected objects, which become textures and files.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/game/saved_views.h"

namespace {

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
        eyes = {shot.target + Vec3{distance, 0, 0}, shot.target + Vec3{0, -distance, 0},
                shot.target + Vec3{0, 0, distance}};
    }
    for (const Vec3& eye : eyes) {
        shot.eye = eye;
        if (SaveDirectionShot(CurrentSession(program), shot, program.folders.captures) < 0) {
            return Refused("No picture could be taken, or all texture numbers are in use.");
        }
    }
    return Done();
}

void Shoot(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id,
            [&program, call](Edit& edit) { return TakeShots(program, edit, call); });
}

constexpr unsigned needs = Needs::Object | Needs::Textures;

constexpr Command rows[] = {
    {16033, "Shot Selected Object", needs, Shoot, fromCamera},
    {16034, "Shot Selected Object /XYZ", needs, Shoot, alongAxes},
    {16079, "Shot Bounded Selected Object", needs, Shoot, fitted},
    {16080, "Shot Bounded Selected Object /XYZ", needs, Shoot, fitted | alongAxes},
};

} // namespace

std::span<const Command> SnapshotCommands() {
    return rows;
}
