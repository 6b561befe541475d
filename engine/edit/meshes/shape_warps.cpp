#include "engine/edit/meshes/shape_warps.h"

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/modeller/deforming/curve_warp.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

Outcome WarpWithShaper(Edit& edit, int axis) {
    constexpr const char* lines[] = {"WARP X", "WARP Y", "WARP Z"};
    std::vector<ObjectRef> target = CurrentTarget(edit.scene);
    if (target.empty() || target.front().added) {
        return NothingToDo();
    }
    if (Outcome checked = LeaveOutFigures(edit.scene, target, "bend"); !IsDone(checked)) {
        return checked;
    }
    // A replay works with the same path, and leaves the one of its user alone.
    JournalLine(edit, "BACKUPSHAPE");
    JournalLine(edit, "RESETSHAPE");
    for (const Vec3& point : edit.bench.shapePath) {
        JournalLine(edit, Joined("SHAPE ", FormatFixed(point.x, 3), " ", FormatFixed(point.y, 3),
                                 " ", FormatFixed(point.z, 3)));
    }
    JournalLine(edit, lines[axis]);
    JournalLine(edit, "RESTORESHAPE");
    bool isWarped = false;
    const Outcome outcome = ChangeMeshes(edit, target, [&](Object3D& mesh) {
        isWarped = WarpAlongCurve(mesh, edit.bench.shapePath, axis);
    });
    return isWarped ? outcome : Refused("Draw a shape first: the object is bent along it.");
}
