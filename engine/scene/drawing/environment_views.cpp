#include "engine/scene/drawing/environment_views.h"

#include "engine/scene/drawing/daylight_glow.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/pass_helpers.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/view_culling.h"

namespace {

constexpr float eyeDistance = 160; // from a picture of 256 pixels
constexpr int pictureSize = 256;
constexpr int squareTargets = 37; // of renderTargetSetup
constexpr float glowDepthOffset = 0.4f;

// What the camera's frame knows about the objects, which comes back at the end.
class FramesScope {
public:
    explicit FramesScope(SceneRecord& scene)
        : scene(scene), outdoorDaylight(scene.outdoorDaylight) {
        world.assign(scene.worldStates.begin(), scene.worldStates.end());
        added.assign(scene.addedStates.begin(), scene.addedStates.end());
    }
    ~FramesScope() {
        const auto restore = [](const std::vector<ObjectFrame>& frames, auto& states) {
            for (size_t i = 0; i < std::min(frames.size(), states.size()); i++) {
                static_cast<ObjectFrame&>(states[i]) = frames[i];
            }
        };
        restore(world, scene.worldStates);
        restore(added, scene.addedStates);
        scene.outdoorDaylight = outdoorDaylight;
    }
    FramesScope(const FramesScope&) = delete;
    FramesScope& operator=(const FramesScope&) = delete;

    std::vector<ObjectFrame> world, added;

private:
    SceneRecord& scene;
    bool outdoorDaylight;
};

struct EnvironmentView {
    Vec3 eye, lookAt;
    int depth = 1;           // of the rooms
    int viewer = -1;         // added object that isn't seen itself; -1: none
    bool isOfObject = false; // it sees only what stands in its rooms
};

ScenePass PassOfView(const ScenePass& outer) {
    ScenePass pass = outer;
    pass.purpose = DrawPurpose::Everything;
    pass.light = nullptr;
    pass.isMirrored = pass.inMirrorStencil = false;
    pass.clone = nullptr;
    pass.candidates = nullptr; // it sees other things
    pass.faces = FaceGroups::All;
    return pass;
}

void LookFrom(RenderDevice& device, const EnvironmentView& view) {
    const ScopedValue nearPlane(device.nearPlane, std::min(device.nearPlane, farthestNearPlane));
    SetReflectionMatrix(device, Mat4());
    device.projectionDistance = eyeDistance;
    SetProjectionForSize(device, pictureSize, pictureSize);
    SetViewport(device, 0, 0, CurrentTargetWidth(device), CurrentTargetHeight(device));
    Mat4 matrix;
    Mat4LookAlong(matrix, view.eye, view.lookAt - view.eye, 0);
    SetViewMatrix(device, matrix);
}

// ---- What is seen

void ShowRooms(SceneRecord& scene, const EnvironmentView& view) {
    ClearConnectedMarks(scene);
    MarkConnectedWorldObjects(scene, FindWorldObjectAtPoint(scene, view.eye), view.depth);
    std::vector<int> marked;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        WorldObjectState& state = scene.worldStates[i];
        state.inView = false;
        if (state.connectedMark && IsShown(state)) {
            marked.push_back(i);
        }
    }
    PlaceWorldObjects(scene, marked);
    for (const int object : marked) {
        scene.worldStates[object].inView = IsWorldObjectInView(scene, object);
    }
}

// Those that may be seen, and those with lamps. The camera may not have placed them.
void PlaceAddedObjects(SceneRecord& scene) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        AddedObjectState& state = scene.addedStates[i];
        state.inRange = IsShown(state) && IsAddedObjectInView(scene, i);
        if (!state.inView && (state.inRange || state.attachedLights[0].attenuation > 0)) {
            PlaceAddedObject(scene, i);
        }
    }
}

bool IsInMarkedRoom(const SceneRecord& scene, const AddedObjectState& state) {
    return IsWorldObject(scene, state.room) && scene.worldStates[state.room].connectedMark;
}

// Of the lamps, the first ones of objects in the rooms.
std::vector<PassLight> FindLampsInRooms(const SceneRecord& scene) {
    std::vector<PassLight> lamps;
    for (const AddedObjectState& state : scene.addedStates) {
        const AttachedLight& lamp = state.attachedLights[0];
        if (lamp.attenuation > 0 && IsInMarkedRoom(scene, state)) {
            lamps.push_back({.position = Transformed(lamp.position, state.matrix),
                             .color = {lamp.color.x, lamp.color.y, lamp.color.z},
                             .attenuation = lamp.attenuation,
                             .range = lamp.range});
        }
    }
    return lamps;
}

void ShowAddedObjects(SceneRecord& scene, const EnvironmentView& view, const FramesScope& frames) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const Object3D& mesh = MeshOf(std::as_const(scene), {true, i});
        AddedObjectState& state = scene.addedStates[i];
        const int room = state.room;
        const bool isInRoom = IsWorldObject(scene, room);
        bool isShown;
        if (view.isOfObject) {
            isShown = i != view.viewer && !IsGlass(mesh) && IsInMarkedRoom(scene, state) &&
                      scene.worldObjects[room]->status == roomStatus;
        } else {
            isShown = frames.added[i].inView &&
                      (!isInRoom || (frames.world[room].inView && !IsGlass(mesh)));
        }
        state.inView = isShown && state.inRange;
    }
    for (WorldObjectState& state : scene.worldStates) {
        state.inView = true; // decided above
    }
}

// ---- Drawing it

void DrawRooms(ScenePass& pass, const std::vector<PassLight>& lamps) {
    const SceneContents rooms = {.clones = false,
                                 .points = false,
                                 .added = false,
                                 .secondaryScenes = false,
                                 .connectedOnly = true};
    SetPassStates(pass);
    DrawSceneContents(pass, rooms);
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.reach = LightReach::Distance;
    for (const PassLight& lamp : lamps) {
        lit.light = &lamp;
        SetPassStates(lit);
        DrawSceneContents(lit, rooms);
    }
    SetPassStates(pass);
}

void DrawGlows(const SceneRecord& scene, const EnvironmentView& view,
               const std::vector<PassLight>& lamps) {
    RenderDevice& device = *scene.device;
    SetGlowStates(device);
    SetRenderState(device, renderBlend, blendToggle2D);
    const auto drawLamp = [&device](const Vec3& place, const Vec3& color) {
        DrawGlow(device, {.place = place,
                          .size = 0.5f,
                          .depthOffset = glowDepthOffset,
                          .color = (color + Vec3{1, 1, 1}) * 0.5f});
    };
    for (int i = 0; i < std::min(scene.lightCount, deviceLightCount); i++) {
        drawLamp(device.lights[i].position, device.lights[i].color);
    }
    for (const PassLight& lamp : lamps) {
        drawLamp(lamp.position, lamp.color);
    }

    const int room = FindWorldObjectInsider(scene, view.eye);
    const bool isOutside = room < 0 || scene.worldObjects[room]->status == exteriorStatus;
    if (!view.isOfObject) {
        DrawGlow(device, {.place = view.eye - scene.lightDirection * 100, .size = 4});
    } else if (isOutside) {
        DrawGlow(device, {.place = view.eye - scene.lightDirection * 10, .size = 12});
    }
    SetRenderState(device, renderBlend, blendToggle2D);
}

void DrawView(const ScenePass& outer, const EnvironmentView& view) {
    SceneRecord& scene = outer.scene;
    const FramesScope frames(scene);
    const ScopedValue noViewsWithin(scene.drawEachEnviro, false);
    const ScopedValue lampsOn(scene.lightCount, scene.renderDrawLights ? scene.lightCount : 0);
    const ScopedValue textures(outer.device.textures, outer.textures);
    const ScopedValue lightmaps(outer.device.lightmaps, outer.lightmaps);
    ScenePass pass = PassOfView(outer);
    LookFrom(pass.device, view);

    ShowRooms(scene, view);
    PlaceAddedObjects(scene);
    const std::vector<PassLight> lamps = FindLampsInRooms(scene);
    DrawRooms(pass, lamps);
    ShowAddedObjects(scene, view, frames);
    DrawSceneContents(pass, {.world = false,
                             .figures = false,
                             .clones = false,
                             .points = false,
                             .secondaryScenes = false});
    DrawGlows(scene, view, lamps);
}

} // namespace

void DrawEnvironmentView(DrawingState& state, SceneRecord& scene, const Vec3& lookAt,
                         const Vec3& eye, int depth) {
    if (scene.device == nullptr) {
        return;
    }
    const DeviceScope scope(*scene.device);
    ScenePass pass(state, scene);
    EnsureEffects(pass);
    DrawView(pass, {.eye = eye, .lookAt = lookAt, .depth = depth});
}

void DrawAddedObjectEnvironment(ScenePass& pass, SceneRecord& scene, int object) {
    RenderDevice& device = pass.device;
    const int target = pass.scene.envMapTarget;
    const int index = RenderTargetIndex(target);
    if (!IsAddedObject(scene, object) || index < 0 ||
        device.renderTargets[index].target == nullptr) {
        return;
    }
    const DeviceScope scope(device);
    SetRenderState(device, renderTarget, target);
    SetRenderState(device, renderTargetSetup, squareTargets);
    ClearTarget(device, 0, 0, 0, 1);
    const Mat4& matrix =
        pass.clone != nullptr ? pass.clone->matrix : scene.addedStates[object].matrix;
    DrawView(pass, {.eye = TranslationOf(matrix),
                    .lookAt = pass.scene.camera,
                    .viewer = &scene == &pass.scene && pass.clone == nullptr ? object : -1,
                    .isOfObject = true});
}
