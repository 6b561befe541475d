#pragma once

// Where a game looks from. Scripts only say what the camera follows; each frame settles its place.

#include <optional>

#include "engine/animation/camera_key.h"
#include "engine/math/vectors.h"

struct SceneRecord;
struct Session;

// Scripts hold the numbers.
enum class CameraTrackMode {
    Free = 0,
    Track = 1,   // the eye keeps cameraTrackPoint from the target
    Stored = 666 // the scene's own camera, whatever else is set
};

// An orbit that a script sets in the place of the scene's.
struct FreeOrbit {
    float yaw = 0, pitch = 0; // in 4,096ths of a turn
    float distance = 0;
};

// A run share. Later rules win over earlier ones; objects that don't exist are not followed.
struct CameraRules {
    std::optional<FreeOrbit> freeOrbit;
    std::optional<CameraKey> animated; // by the keyframes in this frame, in the place of the orbit
    std::optional<CameraKey> placed;   // by a script, in the place of both
    int eyeAddedIndex = -1;            // added object whose position is the eye
    int followIndex = -1;              // the target: an added object, or clone n as -2 - n
    int eyeSlot = -1, followSlot = -1; // secondary scenes that these belong to; -1: the main one
    std::optional<Vec3> focusPoint;    // the target
    CameraTrackMode cameraTrackMode = CameraTrackMode::Free;
    Vec3 cameraTrackPoint; // from the target to the eye, also of a followed clone and the focus
    float cameraRoll = 0;  // degrees
};

// Objects of secondary scenes are followed where they are seen.
void ApplyCameraRules(Session& session, const CameraRules& rules, Vec3& eye, Vec3& target);
// Before the secondary scene in this slot goes: the next one there has other objects.
void StopFollowingScene(Session& session, int slot);

// How a scene is seen.
struct CameraView {
    Vec3 eye, target;
    Mat4 view;
};

CameraView LookFrom(const Vec3& eye, const Vec3& target, float rollDegrees);

// Where the game has put the scene's camera. In a headset SceneView::camera is elsewhere: it is the
// eye, which moves and turns with the player's head, and all that is drawn, picked and heard goes
// by it.
CameraView GameCameraOf(SceneRecord& scene);
// Puts it there, and the eye where the head is that the scene's baseMatrix stands for.
void ShowGameCamera(SceneRecord& scene, const CameraView& camera);
// For pictures of other cameras, which don't turn with the head.
void ShowCameraWithoutHead(SceneRecord& scene, const CameraView& camera);
// From now on the game's scenes are seen with this head; the identity: without one.
void WearHead(Session& session, const Mat4& head);

// A session share, which players fill.
struct HeadsetPictures {
    // While LOOP runs. What it draws into targets is for both eyes, so these are seen without it.
    std::optional<Mat4> headOfScreen;
    // While an eye is drawn: the device's projectionDistance, and the game's own for pictures of
    // other cameras.
    struct Distances {
        float ofEye = 0, ofGame = 0;
    };
    std::optional<Distances> distances;
};

// After a script has chosen another target, before the target gets its projection and view.
void WearHeadOnScreen(Session& session);

// From what it looks at. Games keep the distance that scripts rely on.
float NearestEye(const Session& session, const SceneRecord& scene);
// Settles the scene's camera, target and view matrix: by the main scene's orbit around the scene's
// current object, and by the rules.
void UpdateSceneCamera(Session& session, SceneRecord& scene);
// The same for the current scene, but by its own orbit. The device gets its view.
void UpdateScriptCameraView(Session& session);

// The 3D view, in pixels.
int ViewportWidth(const Session& session);
int ViewportHeight(const Session& session);
