// Sculpting an added object with a brush. Without one, strokes and picks do nothing.

#include "engine/game/game_camera.h"
#include "engine/game/scene_switches.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/runtime/sculpting/sculpt_brush.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/meshes/added_meshes.h"

namespace {

// A run share.
struct SculptBrush {
    int brushObject = -1;
    float brushScale = 0.4f; // its radius, by that of the object
    float brushForce = 0.02f;
    bool brushPointerEnabled = false;
    Vec3 brushPointer;
    int brushFace = -1;
};

SculptBrush& BrushOf(const ScriptCall& call) {
    return RunShare<SculptBrush>(call);
}

// With its calculated positions up to date. An instance becomes an object of its own. Null: there
// is none.
Object3D* BrushObject(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    if (!IsAddedObject(scene, BrushOf(call).brushObject)) {
        return nullptr;
    }
    KeepShownShape(scene, {true, BrushOf(call).brushObject});
    Object3D& object = ObjectOf(scene, {true, BrushOf(call).brushObject});
    TransformObjectVertices(object);
    return &object;
}

void DrawPointer(RenderDevice& device, const Vec3& point) {
    constexpr float reach = 20;
    for (const Vec3& arm : {Vec3{reach, 0, 0}, Vec3{0, reach, 0}, Vec3{0, 0, reach}}) {
        DrawLine3D(device, point - arm, point + arm, 0, 0, 1);
    }
}

void Stroke(const ScriptCall& call, Object3D& object, int face, const Vec3& point) {
    SculptBrush& brush = BrushOf(call);
    const float radius = brush.brushScale * ObjectRadius(object);
    StrokeResult result = ApplySculptBrush(object, {face, point, radius, brush.brushForce});
    if (result.divided != nullptr && FaceCount(*result.divided) <= maximumScriptElements) {
        RebuildAdded(call, brush.brushObject, std::move(result.divided));
    }
    // The brush keeps its size while the object grows.
    Object3D& sculpted = *CurrentScene(call).addedObjects[brush.brushObject];
    sculpted.radius = ObjectRadius(sculpted);
    if (result.hasMoved && sculpted.radius > 0) {
        brush.brushScale = radius / sculpted.radius;
    }
    if (brush.brushPointerEnabled) {
        DrawPointer(DeviceOf(call), point);
    }
}

int32_t SetObject(ScriptCall& call) {
    BrushOf(call).brushObject = call.Int(0);
    if (Object3D* object = BrushObject(call)) {
        ClearSelections(*object);
        object->radius = ObjectRadius(*object);
    }
    return 0;
}

int32_t ApplyAtPoint(ScriptCall& call) {
    Object3D* object = BrushObject(call);
    const Vec3 point = call.Vector(0);
    float nearestSquared = 1e10f;
    int nearest = -1;
    for (int i = 0; object != nullptr && i < FaceCount(*object); i++) {
        const auto [a, b, c] = FaceCalcCorners(*object, object->faces[i]);
        const float squared = Vec3LengthSquared((a + b + c) * (1.0f / 3) - point);
        if (squared < nearestSquared) {
            nearestSquared = squared;
            nearest = i;
        }
    }
    if (nearest >= 0) {
        Stroke(call, *object, nearest, point);
    }
    return 0;
}

int32_t ApplyOnFace(ScriptCall& call) {
    BrushOf(call).brushFace = call.Int(0);
    BrushOf(call).brushPointer = call.Vector(1);
    Object3D* object = BrushObject(call);
    if (object != nullptr && ElementAt(call, 0, object->faces) != nullptr) {
        Stroke(call, *object, call.Int(0), call.Vector(1));
    }
    return 0;
}

template <bool strokes>
int32_t PickInView(ScriptCall& call) {
    Object3D* object = BrushObject(call);
    if (object == nullptr) {
        return 0;
    }
    const int width = ViewportWidth(*call.session), height = ViewportHeight(*call.session);
    const Vec3 eye = CurrentScene(call).camera;
    const Vec3 ray = RayThroughViewport(DeviceOf(call), call.Float(0) * static_cast<float>(width),
                                        call.Float(1) * static_cast<float>(height), width, height);
    const std::optional<RayHit> hit = RayNearestFaceHit(*object, eye, ray, 1);
    if (!hit) {
        return 0;
    }
    BrushOf(call).brushPointer = hit->point;
    BrushOf(call).brushFace = hit->face;
    if (strokes) {
        Stroke(call, *object, hit->face, hit->point);
    }
    return 1;
}

template <float SculptBrush::*value>
int32_t Set(ScriptCall& call) {
    BrushOf(call).*value = call.Float(0);
    return 0;
}

template <auto value>
auto Get(ScriptCall& call) {
    return BrushOf(call).*value;
}

int32_t EnablePointer(ScriptCall& call) {
    BrushOf(call).brushPointerEnabled = call.Int(0) != 0;
    return 0;
}

int32_t GetPointer(ScriptCall& call) {
    call.SetVector(0, BrushOf(call).brushPointer);
    return 0;
}

// The pointer stays.
void ResetBrush(Session& session) {
    const SculptBrush fresh;
    SculptBrush& brush = RunShare<SculptBrush>(session);
    brush.brushObject = fresh.brushObject;
    brush.brushScale = fresh.brushScale;
    brush.brushForce = fresh.brushForce;
}

constexpr ScriptHandler handlers[] = {
    {"brushSet", SetObject},
    {"brushSetForce", Set<&SculptBrush::brushForce>},
    {"brushSetScale", Set<&SculptBrush::brushScale>},
    {"brushForce", Get<&SculptBrush::brushForce>},
    {"brushScale", Get<&SculptBrush::brushScale>},
    {"brushApply", ApplyAtPoint, Gate::Device},
    {"brushApplyFace", ApplyOnFace, Gate::Device},
    {"brushCalc2D", PickInView<false>, Gate::Device},
    {"brushApply2D", PickInView<true>, Gate::Device},
    {"brushEnablePointer", EnablePointer},
    {"brushGetPointer", GetPointer},
    {"brushGetFace", Get<&SculptBrush::brushFace>},
};

} // namespace

void BindMeshesBrushFunctions(Session& session) {
    BindHandlers(session, handlers);
    SessionShare<SettingsResets>(session).resets.push_back(ResetBrush);
}
