#pragma once

// Plays one project in a headset, without an editor. A program gives it a device and a headset's
// frames; what scripts know of eyes and hands is in VrState. Tab starts the game anew, and
// so does the end of its keyframe animation.
//
// An error of the script doesn't end the game, as nobody could mend it: the run's `error` keeps the
// first one, and the next call goes on.

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "engine/math/vectors.h"
#include "engine/render/program_fonts.h"
#include "engine/render/render_device.h"
#include "engine/session/game_host.h"
#include "engine/session/session.h"
#include "platform/headset/headset.h"
#include "players/player_keys.h"
#include "players/vr_hands.h"

struct SceneRecord;

// The session's share. Lengths are in the scene's units.
struct VrState {
    float vrScaling = 1;      // of the scene around its viewer
    float vrHandsScaling = 2; // of how far the hands reach
    bool drawVRHands = false;
    bool handControllersSeen = false;
    int eyeBufferWidth = 1024, eyeBufferHeight = 1024;
    std::array<HeadsetHand, 2> hands;             // left comes first
    std::array<Mat4, 2> vrHandMatrices;           // in the scene
    std::array<std::array<Vec3, 4>, 2> handJoint; // tips of three fingers and the wrist, likewise
    int eyeFrameCounter = 0;
    int windowingEyePasses = 0; // that still draw the script's windows
    // The script did so in the last step: the player's window shows them, and no eye.
    bool drawsWholeFrames = false;
    bool mouseLookUsed = false; // the script has turned the camera in this step
    Vec2 turnVelocity;
    std::array<int, 2> pointer = {}; // that scripts got last
    CharacterKeys characters;
};

class Player {
public:
    Player(const ProgramFolders& folders, GpuOptions gpu = {});
    ~Player();

    // Before Start, for a mirror of what is seen.
    void SetWindow(const GpuWindow& window) { SetDeviceWindow(device, window); }
    // Opens the project and starts its game. False: the error says why it can't be played.
    [[nodiscard]] bool Start(const std::string& project, int eyeWidth, int eyeHeight,
                             std::string& error);

    // At most one step of the game in ten milliseconds. False: the game is over.
    [[nodiscard]] bool PlayerFrame(const HeadsetFrame& frame);
    // Gives the picture of one eye; it stays until the next frame.
    const GpuTexture* PlayerRenderEye(const HeadsetEye& eye, int number);
    // Ends the frame and shows the left eye in the window, if there is one. Displays of desktops
    // are slower than headsets, so not every frame is due there. False: the GPU is gone.
    [[nodiscard]] bool ShowMirror(bool isDue = true);
    void PlayerStop();

    RenderDevice device;
    GameHost host;
    KeyTable keys;
    Session session;
    // Asked again and again while a script takes long. False: the user wants it to stop.
    std::function<bool()> serveWindow = [] { return true; };
    bool keysAreButtons = true; // of the joystick, also those that grips and triggers press
    std::string error;          // why the game couldn't go on; empty: it ended by itself

private:
    [[nodiscard]] bool OpenProject(const std::string& path, bool isNext, std::string& error);
    [[nodiscard]] bool StartGame(std::string& error);
    [[nodiscard]] bool AnswerRequests();
    void TakeControllers(const HeadsetFrame& frame);
    void RunGameStep();
    void FindHands(const Mat4& fromHeadset, const Mat4& fromScene);
    void TurnOrbit();
    void DrawOnEye(int number);
    void DrawWindows(int eye);

    ProgramFonts fonts;
    VrHands hands;
    std::string startFolder; // of the first project: the names of the next ones begin there
    std::string nextProject; // that a script asks for; empty: none
    std::array<Mat4, 2> handPoses;
    double lastStep = 0;
    // Of the last left eye, which the mouse is over: the scene's baseMatrix and the eyeFrustum.
    struct SeenView {
        Mat4 head;
        std::array<float, 4> frustum;
    };
    std::optional<SeenView> lastSeen;
    int quietSteps = 4; // at the start, which is slow: they last one frame
    bool padClicks = false;
    std::optional<std::array<int, 2>> dragPlace; // of the pointer, while it turns the view
    float zoomSpeed = 0;
    std::unique_ptr<GpuTarget> otherEye; // the device's screen is that of `shownEye`
    int shownEye = 0;
    bool hasStarted = false, isOver = false;
};

// The project that `player.conf` in this folder names; empty: it names none.
std::string ReadPlayerConf(const std::string& folder);

// From the headset's space to that of the device's views, where y points down and z ahead.
Mat4 EyeViewMatrix(const HeadsetPose& eye);
// Where the scene stands around the viewer.
Mat4 VrWorldBase(float vrScaling);

// Over those of the editor.
void BindPlayerFunctions(Session& session);
void BindPlayerPointer(Session& session);
