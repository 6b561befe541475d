#include "players/player.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/game_playing.h"
#include "engine/game/placed_projects.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_services.h"
#include "engine/game/script_callbacks.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_run.h"
#include "engine/sound/mixer.h"
#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"

namespace {

constexpr double shortestStepSeconds = 0.010;
constexpr float stickThreshold = 0.7f;

// Which keys a controller presses. Games know those of the editor; some were written for the
// numbers that players used to have, so both are pressed.
struct ControllerKeys {
    int editorKey, playerKey;
};
constexpr ControllerKeys leftKey = {Key::Left, 258}, rightKey = {Key::Right, 259};
constexpr ControllerKeys upKey = {Key::Up, 256}, downKey = {Key::Down, 257};
constexpr ControllerKeys spaceKey = {Key::Space, Key::Space};
constexpr ControllerKeys returnKey = {Key::Return, Key::Return};
constexpr ControllerKeys leftTrigger = {Key::LeftShift, 129}, rightTrigger = {Key::RightShift, 130};
// They turn the camera.
constexpr int turnDown = 508, turnUp = 509, turnRight = 510, turnLeft = 511;

Mat4 MatrixOfPose(const HeadsetPose& pose) {
    const auto [x, y, z, w] = pose.orientation;
    // Rows are where the axes go.
    Mat4 matrix = {{1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w), 0,
                    2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w), 0,
                    2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * (x * x + y * y), 0,
                    pose.position[0], pose.position[1], pose.position[2], 1}};
    return matrix;
}

// Who looks along -z of the headset's space looks ahead in the scene.
Mat4 HalfTurn() {
    return {{-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1}};
}

// With hands that reach farther than the player's own.
Mat4 PlaceOfHand(const HeadsetHand& hand, float scale) {
    constexpr float waist = 1.05f, drop = 0.2f; // metres
    Mat4 place;
    Mat4Multiply(place, MatrixOfPose(hand.pose), HalfTurn());
    place[12] *= scale;
    place[13] = (place[13] - waist) * scale - drop + waist;
    place[14] *= scale;
    return place;
}

HandShape ShapeOf(const HeadsetHand& hand) {
    return !hand.grip ? openHand : hand.trigger ? closedHand : pointingHand;
}

} // namespace

std::string ReadPlayerConf(const std::string& folder) {
    const std::string text = ReadTextFile(JoinPath(folder, "player.conf")).value_or("");
    return text.substr(0, text.find_first_of("\r\n"));
}

Mat4 EyeViewMatrix(const HeadsetPose& eye) {
    Mat4 place, inverse, view;
    Mat4Multiply(place, MatrixOfPose(eye), HalfTurn());
    Mat4Inverse(inverse, place);
    Mat4NegateYZColumns(view, inverse);
    return view;
}

Mat4 VrWorldBase(float vrScaling) {
    constexpr float eyesAboveGround = 1; // metres
    return {
        {-vrScaling, 0, 0, 0, 0, -vrScaling, 0, 0, 0, 0, vrScaling, 0, 0, eyesAboveGround, 0, 1}};
}

Player::Player(const ProgramFolders& folders, GpuOptions gpu) {
    device.options = {.programFolder = folders.program,
                      .cacheFolder = folders.cache,
                      .logFolder = folders.data,
                      .gpu = std::move(gpu)};
    host.device = &device;
    host.fonts = &fonts;
    host.input.keys = &keys;
    host.isPlayer = true;
    host.openProject = [this](const std::string& name) {
        nextProject = name.empty() ? "" : ResolvePath(name, ProjectFolder(session.project));
    };
    host.mixer = std::make_shared<Mixer>(std::make_unique<AudioDevice>());
    session.folders = folders;
    InitGameSession(session, host);
    BindScriptFunctions(session);
    BindPlayerFunctions(session);
}

Player::~Player() {
    PlayerStop();
    ShutdownDevice(device);
}

bool Player::Start(const std::string& project, int eyeWidth, int eyeHeight, std::string& problem) {
    constexpr int fullShadowMaps = 2;
    VrState& vr = SessionShare<VrState>(session);
    vr.eyeBufferWidth = eyeWidth;
    vr.eyeBufferHeight = eyeHeight;
    StartProgramFonts(fonts);
    if (!CreateGameDevice(device, eyeWidth, eyeHeight)) {
        problem = device.error;
        return false;
    }
    EnsureBuiltInTextures(device);
    CreateProgramFonts(device, fonts);
    SceneRecord& scene = *session.scenes->mainScene;
    InitEditorDefaults(scene, device);
    scene.shadersMethod.fill(fullShadowMaps);
    hasStarted = true;
    return OpenProject(project, problem);
}

bool Player::OpenProject(const std::string& path, std::string& problem) {
    if (path.empty()) {
        problem = "player.conf names no project.";
        return false;
    }
    if (!OpenGameProject(session, path, problem)) {
        return false;
    }
    if (session.game->scripts.programs[0] == nullptr && !session.game->scripts.errors.empty()) {
        problem = Joined("The script of ", path, " has errors.\n", session.game->scripts.errors[0]);
        return false;
    }
    keys = {};
    host.input.keys = &keys;
    ResetGameInput(host.input);
    BeginFrame(device); // the script may draw
    if (!StartGameRun(session)) {
        problem = session.game->error;
        return false;
    }
    return true;
}

// A key of a controller is let go only if the controller has pressed it.
void Player::TakeControllers(const HeadsetFrame& frame) {
    VrState& vr = SessionShare<VrState>(session);
    vr.hands = frame.hands;
    const auto set = [&](int key, bool isDown) {
        if (isDown != std::exchange(controllerKeys[key], isDown)) {
            keys.keyStates[key] = isDown ? 1 : 0;
        }
    };
    const auto press = [&](ControllerKeys key, bool isDown) {
        set(key.editorKey, isDown);
        if (key.playerKey != key.editorKey) {
            set(key.playerKey, isDown);
        }
    };
    const auto& [left, right] = frame.hands;
    vr.handControllersSeen = vr.handControllersSeen || left.isSeen || right.isSeen;
    // The right stick steers, or turns the head of a game that looks around with the mouse.
    const float sideways = vr.mouseLookUsed ? left.stickX : right.stickX;
    press(leftKey, sideways < -stickThreshold);
    press(rightKey, sideways > stickThreshold);
    press(upKey, left.stickY > stickThreshold);
    press(downKey, left.stickY < -stickThreshold);
    set(turnLeft, vr.mouseLookUsed && right.stickX < -stickThreshold);
    set(turnRight, vr.mouseLookUsed && right.stickX > stickThreshold);
    set(turnUp, vr.mouseLookUsed && right.stickY < -stickThreshold);
    set(turnDown, vr.mouseLookUsed && right.stickY > stickThreshold);
    press(leftTrigger, left.trigger);
    press(rightTrigger, right.trigger);
    press(spaceKey, left.grip);
    press(returnKey, right.grip);
    for (const auto& [key, place] :
         {std::pair{upKey, 0}, {downKey, 1}, {leftKey, 2}, {rightKey, 3}}) {
        keys.wasdKeys[place] = keys.keyStates[key.editorKey];
    }
    auto& buttons = host.input.joystickButtons;
    buttons[0] = left.grip;
    buttons[1] = right.grip;
    buttons[4] = right.trigger;
    buttons[5] = left.trigger;
}

// As if the mouse were moved.
void Player::TurnCameraInertia() {
    constexpr float fastest = 10, slowing = 0.94f; // pixels; in each 60th of a second
    const float frames = session.game->frameStepFactor;
    const auto turn = [&](float& velocity, int faster, int slower) {
        velocity *= std::pow(slowing, frames);
        velocity += frames * static_cast<float>((keys.keyStates[faster] != 0 ? 1 : 0) -
                                                (keys.keyStates[slower] != 0 ? 1 : 0));
        velocity = std::clamp(velocity, -fastest, fastest);
    };
    turn(turnVelocity[0], turnRight, turnLeft);
    turn(turnVelocity[1], turnDown, turnUp);
    host.input.mouseX = device.screenWidth / 2 + static_cast<int>(std::lround(turnVelocity[0]));
    host.input.mouseY = device.screenHeight / 2 + static_cast<int>(std::lround(turnVelocity[1]));
}

bool Player::PlayerFrame(const HeadsetFrame& frame) {
    VrState& vr = SessionShare<VrState>(session);
    TakeControllers(frame);
    const Mat4 base = VrWorldBase(vr.vrScaling);
    for (int i = 0; i < 2; i++) {
        handPoses[i] = PlaceOfHand(frame.hands[i], vr.vrHandsScaling);
    }
    const double now = ClockSeconds();
    if (now - lastStep < shortestStepSeconds) {
        return session.game->gameRunActive;
    }
    lastStep = now;
    BeginFrame(device);
    vr.mouseLookUsed = host.input.mouseCentred;
    if (vr.mouseLookUsed) {
        TurnCameraInertia();
    }
    device.eyeFrustum.reset(); // scripts choose views of their own
    SceneRecord& scene = *session.scenes->mainScene;
    scene.baseMatrix = {};
    UpdateSceneCamera(session, scene);

    // Where the hands are in the scene, for scripts.
    Mat4 fromScene, toScene;
    Mat4Multiply(fromScene, scene.viewMatrix, base);
    Mat4Inverse(toScene, fromScene);
    for (int i = 0; i < 2; i++) {
        Mat4Multiply(vr.vrHandMatrices[i], handPoses[i], toScene);
        for (size_t joint = 0; hands.areBuilt && joint < vr.handJoint[i].size(); joint++) {
            const HandMesh& hand = hands.meshes[i];
            const KeyVertex& vertex =
                hand.mesh.keys[ShapeOf(vr.hands[i])].vertices[hand.joints[joint]];
            TransformPointByMatrix(vr.handJoint[i][joint], vertex.position, vr.vrHandMatrices[i]);
        }
    }

    if (!RunGameFrame(session)) {
        error = session.game->error;
    }
    Flush2DBatch(device);
    if (!nextProject.empty()) {
        const std::string path = std::exchange(nextProject, {});
        StopGameRun(session, false);
        if (!OpenProject(path, error)) {
            return false;
        }
    }
    PollSceneLoading(session);
    return session.game->gameRunActive;
}

void Player::DrawWindows(int eye) {
    VrState& vr = SessionShare<VrState>(session);
    if (vr.windowingEyePasses <= 0) {
        return;
    }
    // Nearer than what lies behind them.
    const float shift = std::abs(device.projectionMatrix[8]) * 1000 + 10;
    Set2DOrigin(device, eye == 0 ? shift : -shift, 0);
    DrawScriptWindowing(session);
    Set2DOrigin(device, 0, 0);
    vr.windowingEyePasses--;
}

const GpuTexture* Player::PlayerRenderEye(const HeadsetEye& eye, int number) {
    VrState& vr = SessionShare<VrState>(session);
    if (!hands.areBuilt && vr.handControllersSeen) {
        constexpr float handLength = 0.2f; // metres
        BuildVrHands(hands, device, handLength * vr.vrScaling);
    }
    SceneRecord& scene = *session.scenes->mainScene;
    const Mat4 view = EyeViewMatrix(eye.pose);
    Mat4Multiply(scene.baseMatrix, VrWorldBase(vr.vrScaling), view);
    device.eyeFrustum = {eye.left, eye.right, eye.up, eye.down};
    SetScreenTarget(device);
    const ScriptCallback& draw = RunShare<DrawCallbacks>(session).singleEyeFunction;
    if (session.game->gameRunActive && draw) {
        ClearTarget(device, 0, 0, 0, 1);
        UpdateScriptCameraView(session);
        SetProjectionForSize(device, device.screenWidth, device.screenHeight);
        SetViewMatrix(device, scene.viewMatrix);
        RunCallback(session, draw);
    } else {
        DrawGameView(session);
    }
    vr.eyeFrameCounter++;
    DrawWindows(number);
    if (vr.drawVRHands && hands.areBuilt) {
        SetProjectionForSize(device, device.screenWidth, device.screenHeight);
        DrawVrHands(hands, device, view,
                    {{{handPoses[0], ShapeOf(vr.hands[0])}, {handPoses[1], ShapeOf(vr.hands[1])}}});
    }
    scene.baseMatrix = {};
    Flush2DBatch(device);
    return device.screen != nullptr ? device.screen->color.get() : nullptr;
}

bool Player::ShowMirror(bool isDue) {
    SetScreenTarget(device);
    auto window = isDue ? nullptr : std::exchange(device.swapChain, nullptr);
    PresentFrame(device);
    if (!isDue) {
        device.swapChain = std::move(window);
    }
    return device.status != GpuStatus::DeviceLost;
}

void Player::PlayerStop() {
    if (std::exchange(hasStarted, false)) {
        StopGameRun(session);
        host.input.joystickButtons[11] = 1;
    }
}
