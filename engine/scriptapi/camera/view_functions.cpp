// Placing the camera, and giving the device views of its own for pictures beside the scene's.

#include "engine/game/game_camera.h"
#include "engine/game/probes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/camera/view_matrices.h"

namespace {

// A camera that a script can go back to.
struct RememberedCamera {
    CameraView view;
    std::optional<CameraKey> placed;
};

// A run share.
struct RememberedCameras {
    std::optional<RememberedCamera> beforeOwnView;   // of setOwnView
    std::optional<RememberedCamera> beforeStored;    // of setCameraV and setTargetV
    std::optional<RememberedCamera> beforeRendering; // of setViewForRendering
    uint64_t renderingFrame = 0;                     // in which the last one was remembered
};

RememberedCamera Remember(const ScriptCall& call) {
    return {GameCameraOf(CurrentScene(call)), RunShare<CameraRules>(call).placed};
}

// ---- The scene's camera

void ShowView(const ScriptCall& call, const Vec3& eye, const Vec3& target, float roll) {
    ShowGameCamera(CurrentScene(call), LookFrom(eye, target, roll));
    SetViewMatrix(DeviceOf(call), CurrentScene(call).viewMatrix);
}

// It stays there until a script chooses another place or the orbit.
void PlaceCamera(const ScriptCall& call, const Vec3& eye, const Vec3& target) {
    CameraRules& rules = RunShare<CameraRules>(call);
    rules.placed = {.eye = eye, .target = target};
    ShowView(call, eye, target, rules.cameraRoll);
}

int32_t SetCamera(ScriptCall& call) {
    PlaceCamera(call, VectorFrom(call, 0), GameCameraOf(CurrentScene(call)).target);
    return 0;
}

int32_t SetTarget(ScriptCall& call) {
    PlaceCamera(call, GameCameraOf(CurrentScene(call)).eye, VectorFrom(call, 0));
    return 0;
}

template <Vec3 CameraView::*field>
int32_t StoreVector(ScriptCall& call) {
    CameraRules& rules = RunShare<CameraRules>(call);
    std::optional<RememberedCamera>& before = RunShare<RememberedCameras>(call).beforeStored;
    if (rules.cameraTrackMode != CameraTrackMode::Stored) {
        before = Remember(call);
    }
    rules.cameraTrackMode = CameraTrackMode::Stored;
    CameraView camera = GameCameraOf(CurrentScene(call));
    camera.*field = call.Vector(0);
    ShowGameCamera(CurrentScene(call), camera);
    return 0;
}

int32_t SetOwnView(ScriptCall& call) {
    RunShare<RememberedCameras>(call).beforeOwnView = Remember(call);
    PlaceCamera(call, call.Vector(0), call.Vector(1));
    ShowView(call, call.Vector(0), call.Vector(1), call.Float(2));
    return 0;
}

template <std::optional<RememberedCamera> RememberedCameras::*remembered>
int32_t Retrieve(ScriptCall& call) {
    CameraRules& rules = RunShare<CameraRules>(call);
    rules.cameraTrackMode = CameraTrackMode::Free;
    const RememberedCamera before =
        (RunShare<RememberedCameras>(call).*remembered).value_or(Remember(call));
    rules.placed = before.placed;
    ShowView(call, before.view.eye, before.view.target, rules.cameraRoll);
    return 0;
}

template <Vec3 CameraView::*field>
int32_t GetVector(ScriptCall& call) {
    call.SetVector(0, GameCameraOf(CurrentScene(call)).*field);
    return 0;
}

int32_t GetIntrinsics(ScriptCall& call) {
    const CameraView camera = GameCameraOf(CurrentScene(call));
    Vec3 direction = camera.target - camera.eye, axis;
    Vec3Normalize(direction);
    Vec3PerpendicularBasis(axis, direction, call.Int(0) == 0 ? 0 : 1);
    call.SetVector(1, axis);
    return 0;
}

template <int axis>
int32_t GetObjectAxis(ScriptCall& call) {
    if (const Object3D* object = FindAddedObject(call, 0)) {
        Mat4 turn;
        Mat4RotateEulerDegreesVec(turn, StandingRotation(*object));
        call.SetVector(1, {turn[4 * axis], turn[4 * axis + 1], turn[4 * axis + 2]});
    }
    return 0;
}

// ---- Settling it

int32_t UpdateView(ScriptCall& call) {
    CameraRules& rules = RunShare<CameraRules>(call);
    SceneRecord& scene = CurrentScene(call);
    rules.placed.reset();
    // What a secondary scene's frame began with gives way to its orbit.
    const bool isOfSecondary = rules.animated && &scene != call.session->scenes->mainScene.get();
    if (isOfSecondary) {
        rules.animated.reset();
    }
    UpdateScriptCameraView(*call.session);
    if (isOfSecondary) {
        const CameraView camera = GameCameraOf(scene);
        rules.animated = CameraKey{.eye = camera.eye, .target = camera.target};
    }
    RenderDevice& device = DeviceOf(call);
    const int width = ViewportWidth(*call.session), height = ViewportHeight(*call.session);
    SetViewport(device, 0, 0, width, height);
    SetProjectionForSize(device, width, height);
    SetViewMatrix(device, scene.viewMatrix);
    return 0;
}

// By the rules alone: the orbit doesn't move the eye.
int32_t ResetView(ScriptCall& call) {
    const CameraRules& rules = RunShare<CameraRules>(call);
    SceneRecord& scene = CurrentScene(call);
    auto [eye, target, view] = GameCameraOf(scene);
    if (rules.cameraTrackMode != CameraTrackMode::Stored) {
        if (const Object3D* object = scene.editTargetAdded && !rules.placed &&
                                             IsAddedObject(scene, scene.selectedObjectIndex[0])
                                         ? scene.addedObjects[scene.selectedObjectIndex[0]].get()
                                         : nullptr) {
            target = Transformed(StandingPosition(*object), PlacementOf(scene));
        }
        ApplyCameraRules(*call.session, rules, eye, target);
    }
    ShowView(call, eye, target, rules.cameraRoll);
    return 0;
}

int32_t RestoreSettings(ScriptCall& call) {
    ApplyCameraSettings(call);
    return 0;
}

// ---- Views of pictures beside the scene's. The scene's view is the one that targets are drawn
// with when a script selects them.

int32_t ShowLook(ScriptCall& call) {
    SetViewMatrix(DeviceOf(call), LookFrom(call.Vector(0), call.Vector(1), call.Float(2)).view);
    return 0;
}

int32_t GetLook(ScriptCall& call) {
    call.SetMatrix(3, LookFrom(call.Vector(0), call.Vector(1), call.Float(2)).view);
    return 0;
}

int32_t ShowSceneView(ScriptCall& call) {
    SetViewMatrix(DeviceOf(call), CurrentScene(call).viewMatrix);
    return 0;
}

// Nested views go back to the first one of the frame.
void RememberForRendering(const ScriptCall& call) {
    RememberedCameras& cameras = RunShare<RememberedCameras>(call);
    const uint64_t frame = DeviceOf(call).frameNumber;
    if (!cameras.beforeRendering || cameras.renderingFrame != frame) {
        cameras.beforeRendering = Remember(call);
        cameras.renderingFrame = frame;
    }
}

// In a headset, pictures of other cameras neither turn with the head nor see as wide as an eye.
void ShowOtherCamera(const ScriptCall& call, const CameraView& camera) {
    RememberForRendering(call);
    ShowCameraWithoutHead(CurrentScene(call), camera);
    RenderDevice& device = DeviceOf(call);
    if (const auto& distances = SessionShare<HeadsetPictures>(call).distances) {
        device.projectionDistance = distances->ofGame;
        if (!IsTargetScreen(device)) {
            UpdateProjection(device);
        }
    }
}

int32_t SetRenderingMatrix(ScriptCall& call) {
    CameraView camera = GameCameraOf(CurrentScene(call));
    camera.view = call.Matrix(0);
    ShowOtherCamera(call, camera);
    return 0;
}

int32_t SetRenderingView(ScriptCall& call) {
    ShowOtherCamera(call, LookFrom(call.Vector(0), call.Vector(1), call.Float(2)));
    return 0;
}

int32_t EndRenderingView(ScriptCall& call) {
    auto& before = RunShare<RememberedCameras>(call).beforeRendering;
    if (const auto camera = std::exchange(before, std::nullopt)) {
        ShowGameCamera(CurrentScene(call), camera->view);
    }
    if (const auto& distances = SessionShare<HeadsetPictures>(call).distances) {
        DeviceOf(call).projectionDistance = distances->ofEye;
    }
    return 0;
}

int32_t ResetWorld(ScriptCall& call) {
    ResetWorldMatrix(DeviceOf(call));
    return 0;
}

int FaceOfText(std::string_view text) {
    constexpr std::string_view faces[] = {"+z", "-z", "+x", "-x", "+y", "-y"};
    const std::string lower = {text.empty() ? ' ' : text[0],
                               text.size() < 2 ? ' ' : static_cast<char>(text[1] | 0x20)};
    const auto found = std::ranges::find(faces, lower);
    return found == std::end(faces) ? 0 : static_cast<int>(found - faces);
}

float ShowProbeFace(ScriptCall& call) {
    const ProbeFace face = ProbeFaceView(call.Vector(0), FaceOfText(call.Text(1)));
    call.SetMatrix(2, face.view);
    call.SetVector(3, face.eye);
    call.SetVector(4, face.target);
    if (call.Int(5) == 0) {
        return 0;
    }
    RenderDevice& device = DeviceOf(call);
    const int width = CurrentTargetWidth(device), height = CurrentTargetHeight(device);
    SetViewport(device, 0, 0, width, height);
    device.projectionDistance = static_cast<float>(height / 2); // a right angle
    RunShare<CameraRules>(call).cameraRoll = 0;
    RunShare<ProjectionSize>(call) = {width, height};
    SetProjectionForSize(device, width, height);
    RememberForRendering(call);
    for (SceneRecord* scene : {&CurrentScene(call), call.session->scenes->mainScene.get()}) {
        ShowCameraWithoutHead(*scene, {face.eye, face.target, face.view});
    }
    SetViewMatrix(device, face.view);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setCameraV", StoreVector<&CameraView::eye>},
    {"setTargetV", StoreVector<&CameraView::target>},
    {"getCamera", GetVector<&CameraView::eye>},
    {"getCameraBasic", GetVector<&CameraView::eye>},
    {"getTarget", GetVector<&CameraView::target>},
    {"getTargetBasic", GetVector<&CameraView::target>},
    {"getCameraIntrinsics", GetIntrinsics},
    {"cameraObjectX", GetObjectAxis<0>},
    {"cameraObjectY", GetObjectAxis<1>},
    {"cameraObjectZ", GetObjectAxis<2>},
    {"getMatrixCameraTarget", GetLook},
};

constexpr ScriptHandler deviceHandlers[] = {
    {"setCamera", SetCamera},
    {"setTarget", SetTarget},
    {"setOwnView", SetOwnView},
    {"retrieveCameraTarget", Retrieve<&RememberedCameras::beforeOwnView>},
    {"retrieveCameraTarget2", Retrieve<&RememberedCameras::beforeStored>},
    {"cameraViewUpdate", UpdateView},
    {"resetCameraTargetVIEW", ResetView},
    {"restoreCameraSettings", RestoreSettings},
    {"setCameraTarget", ShowLook},
    {"setCameraTargetView", ShowSceneView},
    {"setMatrixViewForRendering", SetRenderingMatrix},
    {"setViewForRendering", SetRenderingView},
    {"resetViewForRendering", EndRenderingView},
    {"restoreViewForRendering", EndRenderingView},
    {"setMatrixWorldId", ResetWorld},
    {"setViewWithProbe", ShowProbeFace},
};

} // namespace

void BindCameraViewFunctions(Session& session) {
    BindHandlers(session, handlers);
    BindHandlers(session, deviceHandlers, Gate::Device);
}
