// Script functions that take part in the draw of each clone, and what they can ask and change.

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scriptapi/arguments/overbounds.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

// ---- Polling functions. They take the place of a clone's effect.

int32_t SetPolling(const ScriptCall& call, bool clears, const ScriptFunction* function) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    if (!clears && function == nullptr) {
        return call.Fail("Function not referenced.");
    }
    clone->shaderFunction = clears ? nullptr : function;
    clone->shader = clears ? noScriptShader : polledScriptShader;
    return 0;
}

int32_t SetNamedPolling(ScriptCall& call) {
    return SetPolling(call, call.Text(1) == "VOID", NamedFunction(call, 1));
}

int32_t SetPointedPolling(ScriptCall& call) {
    return SetPolling(call, call.Int(1) == -1, PointedFunction(call, 1));
}

// ---- The clone that is being drawn

int32_t GetDrawnIndex(ScriptCall& call) {
    return CurrentScene(call).currentCloneIndex;
}

template <Vec3 SceneDrawing::*field>
int32_t GetDrawnVector(ScriptCall& call) {
    call.SetVector(0, CurrentScene(call).*field);
    return 0;
}

int32_t SkipDraw(ScriptCall& call) {
    CurrentScene(call).currentCloneDraw = false;
    return 0;
}

int32_t DrawOtherSource(ScriptCall& call) {
    CurrentScene(call).currentCloneObject = call.Int(0);
    return 0;
}

// `place` takes the clone to its position in the world, without its own scale and rotation.
template <Mat4 (*compute)(const ScriptCall&, const Clone&, const Mat4& place)>
int32_t GetDrawnMatrix(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    if (scene.currentCloneIndex < 0 || scene.currentCloneIndex >= std::ssize(scene.clones)) {
        return FailOverbounds(call, scene.currentCloneIndex, std::ssize(scene.clones));
    }
    const Clone& clone = scene.clones[scene.currentCloneIndex];
    Mat4 place;
    Mat4TranslateVec(place, clone.position);
    Mat4PostMultiply(place, PlacementOf(scene));
    call.SetMatrix(1, compute(call, clone, place));
    return 0;
}

Mat4 AlteredWorld(const ScriptCall& call, const Clone& clone, const Mat4& place) {
    Mat4 world;
    Mat4ScaleVec(world, clone.scale);
    Mat4RotateEulerDegreesVec(world, clone.rotation);
    Mat4PostMultiply(world, call.Matrix(0));
    Mat4PostMultiply(world, place);
    return world;
}

// What the change does about the clone's position, for points that are in the world already.
Mat4 AboutPlace(const Mat4& change, const Mat4& place) {
    Mat4 matrix;
    Mat4Inverse(matrix, place);
    Mat4PostMultiply(matrix, change);
    Mat4PostMultiply(matrix, place);
    return matrix;
}

Mat4 AlteredPalette(const ScriptCall& call, const Clone&, const Mat4& place) {
    return AboutPlace(call.Matrix(0), place);
}

Mat4 PartlyTurnedPalette(const ScriptCall& call, const Clone&, const Mat4& place) {
    Quat whole, part;
    QuatFromMatrix(whole, call.Matrix(0));
    QuatSlerp(part, Quat(), whole, call.Float(2));
    Mat4 turn;
    return AboutPlace(Mat4FromQuat(part, turn), place);
}

constexpr ScriptHandler handlers[] = {
    {"setClonePolling", SetNamedPolling},
    {"setClonePollingPtr", SetPointedPolling},
    {"getActualCloneIndex", GetDrawnIndex},
    {"getActualCloneCoo", GetDrawnVector<&SceneDrawing::currentClonePosition>},
    {"getActualCloneRot", GetDrawnVector<&SceneDrawing::currentCloneRotation>},
    {"actualCloneDoNotDraw", SkipDraw},
    {"setTemporaryCloneWO", DrawOtherSource},
    {"alterCloneWorldMatrix", GetDrawnMatrix<AlteredWorld>},
    {"alterCloneWorldPaletteMatrix", GetDrawnMatrix<AlteredPalette>},
    {"alterCloneWorldPaletteMatrixInterpole", GetDrawnMatrix<PartlyTurnedPalette>},
};

} // namespace

void BindClonesCloneDrawFunctions(Session& session) {
    BindHandlers(session, handlers);
}
