#include "platform/headset/openxr_headset.h"

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "platform/gpu/gl_context.h"
// It needs the one above.
#define XR_USE_GRAPHICS_API_OPENGL
#define XR_USE_PLATFORM_EGL
#include <openxr/openxr.h>
#include <openxr/openxr_platform.h>

namespace {

constexpr XrPosef noMove = {{0, 0, 0, 1}, {0, 0, 0}};
constexpr float usualEyeHeight = 1.6f; // metres, until the runtime knows the floor
constexpr XrViewConfigurationType twoEyes = XR_VIEW_CONFIGURATION_TYPE_PRIMARY_STEREO;

HeadsetPose PoseOf(const XrPosef& pose, float floorHeight) {
    return {{pose.orientation.x, pose.orientation.y, pose.orientation.z, pose.orientation.w},
            {pose.position.x, pose.position.y + floorHeight, pose.position.z}};
}

template <size_t size>
void CopyName(char (&to)[size], const std::string& from) {
    from.copy(to, size - 1);
    to[std::min(from.size(), size - 1)] = 0;
}

// What the player does, and which parts of the usual controllers do it.
enum Action { Trigger, Grip, Pad, Stick, HandPlace, HandDirection, actionCount };

struct ActionRow {
    const char* name;
    const char* localizedName;
    XrActionType type;
};
constexpr ActionRow actionRows[actionCount] = {
    {"trigger", "Trigger", XR_ACTION_TYPE_BOOLEAN_INPUT},
    {"grip", "Grip", XR_ACTION_TYPE_BOOLEAN_INPUT},
    {"pad", "Pad", XR_ACTION_TYPE_BOOLEAN_INPUT},
    {"stick", "Stick", XR_ACTION_TYPE_VECTOR2F_INPUT},
    {"hand_place", "Hand", XR_ACTION_TYPE_POSE_INPUT},
    {"hand_direction", "Pointing direction", XR_ACTION_TYPE_POSE_INPUT}};

// Null: the controller has no such part.
struct ControllerRow {
    const char* profile;
    const char* trigger;
    const char* grip;
    const char* pad;
    const char* stick;
};
constexpr ControllerRow controllerRows[] = {
    {"/interaction_profiles/khr/simple_controller", "select/click", "menu/click", nullptr, nullptr},
    {"/interaction_profiles/oculus/touch_controller", "trigger/value", "squeeze/value",
     "thumbstick/click", "thumbstick"},
    {"/interaction_profiles/valve/index_controller", "trigger/value", "squeeze/value",
     "thumbstick/click", "thumbstick"},
    {"/interaction_profiles/microsoft/motion_controller", "trigger/value", "squeeze/click",
     "thumbstick/click", "thumbstick"},
    {"/interaction_profiles/htc/vive_controller", "trigger/value", "squeeze/click",
     "trackpad/click", "trackpad"}};
// What counts as a press of the pad, too. Each stands on one controller of a pair or on both.
struct ButtonRow {
    const char* profile;
    std::array<const char*, 4> buttons;
};
constexpr ButtonRow buttonRows[] = {
    {"/interaction_profiles/oculus/touch_controller",
     {"/user/hand/left/input/x/click", "/user/hand/left/input/y/click",
      "/user/hand/right/input/a/click", "/user/hand/right/input/b/click"}},
    {"/interaction_profiles/valve/index_controller",
     {"/user/hand/left/input/a/click", "/user/hand/left/input/b/click",
      "/user/hand/right/input/a/click", "/user/hand/right/input/b/click"}}};
constexpr const char* handPaths[] = {"/user/hand/left", "/user/hand/right"};

class OpenXrHeadset : public Headset {
public:
    OpenXrHeadset() { usesOpenGl = setsPace = true; }
    ~OpenXrHeadset() override;

    bool Find(const std::string& title, std::string& error);

    bool Connect(GpuDevice& gpu, std::string& error) override;
    HeadsetState BeginFrame(HeadsetFrame& frame) override;
    void SubmitEye(int eye, const GpuTexture& picture) override;
    void EndFrame() override;

private:
    struct EyePictures {
        XrSwapchain chain = XR_NULL_HANDLE;
        std::vector<GLuint> textures;
    };

    bool FindSystem(std::string& error);
    bool MakeActions();
    bool OpenSession(std::string& error);
    void CloseSession();
    bool MakePictures(EyePictures& eye);
    XrPath Path(const std::string& text) const;
    void FollowEvents();
    void ReadHands(HeadsetFrame& frame, XrTime time);
    void FindFloor(XrTime time);

    std::string programTitle;
    std::shared_ptr<GlContext> context; // of the device
    XrInstance instance = XR_NULL_HANDLE;
    XrSystemId system = XR_NULL_SYSTEM_ID;
    XrActionSet actionSet = XR_NULL_HANDLE;
    std::array<XrAction, actionCount> actions{};
    std::array<XrPath, 2> hands{};

    XrSession session = XR_NULL_HANDLE;
    XrSpace seat = XR_NULL_HANDLE; // the runtime moves it when the user recentres the view
    XrSpace floor = XR_NULL_HANDLE;
    float floorHeight = usualEyeHeight; // how far the seat is above the floor
    std::array<XrSpace, 2> handPlaces{}, handDirections{};
    std::array<EyePictures, 2> pictures;
    GLuint framebuffers[2] = {}; // to copy from and to

    bool isRunning = false, isLost = false, hasEnded = false;
    bool hasFrame = false; // that EndFrame must finish
    XrTime displayTime = 0;
    std::array<XrView, 2> views{};
    std::array<bool, 2> areSubmitted{};
};

OpenXrHeadset::~OpenXrHeadset() {
    CloseSession();
    if (instance != XR_NULL_HANDLE) {
        xrDestroyInstance(instance);
    }
}

XrPath OpenXrHeadset::Path(const std::string& text) const {
    XrPath path = XR_NULL_PATH;
    xrStringToPath(instance, text.c_str(), &path);
    return path;
}

bool OpenXrHeadset::Find(const std::string& title, std::string& error) {
    programTitle = title;
    setenv("XR_LOADER_DEBUG", "none", 0); // the error says it all
    const char* extensions[] = {XR_KHR_OPENGL_ENABLE_EXTENSION_NAME,
                                XR_MNDX_EGL_ENABLE_EXTENSION_NAME};
    XrInstanceCreateInfo info{XR_TYPE_INSTANCE_CREATE_INFO};
    CopyName(info.applicationInfo.applicationName, title);
    info.applicationInfo.apiVersion = XR_CURRENT_API_VERSION;
    info.enabledExtensionCount = std::size(extensions);
    info.enabledExtensionNames = extensions;
    const XrResult result = xrCreateInstance(&info, &instance);
    if (XR_FAILED(result)) {
        instance = XR_NULL_HANDLE;
        error = result == XR_ERROR_EXTENSION_NOT_PRESENT
                    ? "it doesn't take pictures of OpenGL by EGL"
                    : "there is none";
        return false;
    }
    return FindSystem(error) && MakeActions();
}

bool OpenXrHeadset::FindSystem(std::string& error) {
    const XrSystemGetInfo wanted{XR_TYPE_SYSTEM_GET_INFO, nullptr,
                                 XR_FORM_FACTOR_HEAD_MOUNTED_DISPLAY};
    if (XR_FAILED(xrGetSystem(instance, &wanted, &system))) {
        error = "no headset is connected";
        return false;
    }
    XrSystemProperties properties{XR_TYPE_SYSTEM_PROPERTIES};
    if (XR_SUCCEEDED(xrGetSystemProperties(instance, system, &properties))) {
        name = properties.systemName;
    }
    XrViewConfigurationView sizes[2] = {{XR_TYPE_VIEW_CONFIGURATION_VIEW},
                                        {XR_TYPE_VIEW_CONFIGURATION_VIEW}};
    uint32_t count = 0;
    if (XR_FAILED(xrEnumerateViewConfigurationViews(instance, system, twoEyes, 2, &count, sizes)) ||
        count != 2) {
        error = "the headset doesn't show two pictures";
        return false;
    }
    eyeWidth = static_cast<int>(sizes[1].recommendedImageRectWidth);
    eyeHeight = static_cast<int>(sizes[1].recommendedImageRectHeight);
    return true;
}

bool OpenXrHeadset::MakeActions() {
    XrActionSetCreateInfo setInfo{XR_TYPE_ACTION_SET_CREATE_INFO};
    CopyName(setInfo.actionSetName, "player");
    CopyName(setInfo.localizedActionSetName, "Player");
    if (XR_FAILED(xrCreateActionSet(instance, &setInfo, &actionSet))) {
        return false;
    }
    hands = {Path(handPaths[0]), Path(handPaths[1])};
    for (size_t i = 0; i < actions.size(); i++) {
        XrActionCreateInfo info{XR_TYPE_ACTION_CREATE_INFO};
        CopyName(info.actionName, actionRows[i].name);
        CopyName(info.localizedActionName, actionRows[i].localizedName);
        info.actionType = actionRows[i].type;
        info.countSubactionPaths = static_cast<uint32_t>(hands.size());
        info.subactionPaths = hands.data();
        if (XR_FAILED(xrCreateAction(actionSet, &info, &actions[i]))) {
            return false;
        }
    }
    for (const ControllerRow& row : controllerRows) {
        std::vector<XrActionSuggestedBinding> bindings;
        for (const std::string hand : handPaths) {
            for (const auto& [action, part] : {std::pair{Trigger, row.trigger},
                                               {Grip, row.grip},
                                               {Pad, row.pad},
                                               {Stick, row.stick},
                                               {HandPlace, "grip/pose"},
                                               {HandDirection, "aim/pose"}}) {
                if (part != nullptr) {
                    bindings.push_back({actions[action], Path(hand + "/input/" + part)});
                }
            }
        }
        for (const ButtonRow& others : buttonRows) {
            for (const char* button : others.buttons) {
                if (std::string_view(others.profile) == row.profile) {
                    bindings.push_back({actions[Pad], Path(button)});
                }
            }
        }
        const XrInteractionProfileSuggestedBinding suggestion{
            XR_TYPE_INTERACTION_PROFILE_SUGGESTED_BINDING, nullptr, Path(row.profile),
            static_cast<uint32_t>(bindings.size()), bindings.data()};
        xrSuggestInteractionProfileBindings(instance, &suggestion); // one may be unknown
    }
    return true;
}

bool OpenXrHeadset::Connect(GpuDevice& gpu, std::string& error) {
    CloseSession();
    context = GlContextOf(gpu);
    return OpenSession(error);
}

bool OpenXrHeadset::OpenSession(std::string& error) {
    error = "The headset can't be used with this computer's OpenGL driver.";
    if (context == nullptr) {
        return false;
    }
    TakeBackThread(*context);

    // The runtime wants to be asked what it needs.
    PFN_xrGetOpenGLGraphicsRequirementsKHR getRequirements = nullptr;
    XrGraphicsRequirementsOpenGLKHR requirements{XR_TYPE_GRAPHICS_REQUIREMENTS_OPENGL_KHR};
    if (XR_FAILED(xrGetInstanceProcAddr(instance, "xrGetOpenGLGraphicsRequirementsKHR",
                                        reinterpret_cast<PFN_xrVoidFunction*>(&getRequirements))) ||
        XR_FAILED(getRequirements(instance, system, &requirements))) {
        return false;
    }
    const XrGraphicsBindingEGLMNDX binding{XR_TYPE_GRAPHICS_BINDING_EGL_MNDX,
                                           nullptr,
                                           eglGetProcAddress,
                                           context->display,
                                           context->config,
                                           context->handle};
    const XrSessionCreateInfo info{XR_TYPE_SESSION_CREATE_INFO, &binding, 0, system};
    if (XR_FAILED(xrCreateSession(instance, &info, &session))) {
        session = XR_NULL_HANDLE;
        return false;
    }
    const XrReferenceSpaceCreateInfo seatInfo{XR_TYPE_REFERENCE_SPACE_CREATE_INFO, nullptr,
                                              XR_REFERENCE_SPACE_TYPE_LOCAL, noMove};
    const XrReferenceSpaceCreateInfo floorInfo{XR_TYPE_REFERENCE_SPACE_CREATE_INFO, nullptr,
                                               XR_REFERENCE_SPACE_TYPE_STAGE, noMove};
    const XrSessionActionSetsAttachInfo attached{XR_TYPE_SESSION_ACTION_SETS_ATTACH_INFO, nullptr,
                                                 1, &actionSet};
    if (XR_FAILED(xrCreateReferenceSpace(session, &seatInfo, &seat)) ||
        XR_FAILED(xrAttachSessionActionSets(session, &attached)) || !MakePictures(pictures[0]) ||
        !MakePictures(pictures[1])) {
        return false;
    }
    if (XR_FAILED(xrCreateReferenceSpace(session, &floorInfo, &floor))) {
        floor = XR_NULL_HANDLE;
    }
    for (size_t i = 0; i < hands.size(); i++) {
        for (const auto& [action, space] :
             {std::pair{HandPlace, &handPlaces[i]}, {HandDirection, &handDirections[i]}}) {
            const XrActionSpaceCreateInfo spaceInfo{XR_TYPE_ACTION_SPACE_CREATE_INFO, nullptr,
                                                    actions[action], hands[i], noMove};
            xrCreateActionSpace(session, &spaceInfo, space);
        }
    }
    TakeBackThread(*context);
    glCreateFramebuffers(2, framebuffers);
    error.clear();
    return true;
}

// Takes the pictures' values as they are: games write them for a screen.
bool OpenXrHeadset::MakePictures(EyePictures& eye) {
    uint32_t count = 0;
    xrEnumerateSwapchainFormats(session, 0, &count, nullptr);
    std::vector<int64_t> formats(count);
    xrEnumerateSwapchainFormats(session, count, &count, formats.data());
    XrSwapchainCreateInfo info{XR_TYPE_SWAPCHAIN_CREATE_INFO};
    info.usageFlags = XR_SWAPCHAIN_USAGE_COLOR_ATTACHMENT_BIT | XR_SWAPCHAIN_USAGE_TRANSFER_DST_BIT;
    for (const int64_t format : {GL_SRGB8_ALPHA8, GL_RGBA8}) {
        if (info.format == 0 &&
            std::find(formats.begin(), formats.end(), format) != formats.end()) {
            info.format = format;
        }
    }
    info.sampleCount = info.faceCount = info.arraySize = info.mipCount = 1;
    info.width = static_cast<uint32_t>(eyeWidth);
    info.height = static_cast<uint32_t>(eyeHeight);
    if (info.format == 0 || XR_FAILED(xrCreateSwapchain(session, &info, &eye.chain))) {
        eye.chain = XR_NULL_HANDLE;
        return false;
    }
    xrEnumerateSwapchainImages(eye.chain, 0, &count, nullptr);
    std::vector<XrSwapchainImageOpenGLKHR> images(count, {XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_KHR});
    if (XR_FAILED(xrEnumerateSwapchainImages(
            eye.chain, count, &count,
            reinterpret_cast<XrSwapchainImageBaseHeader*>(images.data())))) {
        return false;
    }
    eye.textures.clear();
    for (const XrSwapchainImageOpenGLKHR& image : images) {
        eye.textures.push_back(image.image);
    }
    return true;
}

void OpenXrHeadset::CloseSession() {
    if (session == XR_NULL_HANDLE || context == nullptr) {
        return;
    }
    TakeBackThread(*context);
    glDeleteFramebuffers(2, framebuffers);
    xrDestroySession(session); // with its spaces and pictures
    TakeBackThread(*context);
    session = XR_NULL_HANDLE;
    seat = floor = XR_NULL_HANDLE;
    pictures = {};
    isRunning = hasFrame = false;
}

void OpenXrHeadset::FollowEvents() {
    for (;;) {
        XrEventDataBuffer event{XR_TYPE_EVENT_DATA_BUFFER};
        if (xrPollEvent(instance, &event) != XR_SUCCESS) {
            return;
        }
        if (event.type == XR_TYPE_EVENT_DATA_INSTANCE_LOSS_PENDING) {
            hasEnded = true; // the runtime itself ends
        }
        if (event.type != XR_TYPE_EVENT_DATA_SESSION_STATE_CHANGED) {
            continue;
        }
        XrEventDataSessionStateChanged change;
        std::memcpy(&change, &event, sizeof(change));
        if (change.state == XR_SESSION_STATE_READY) {
            const XrSessionBeginInfo info{XR_TYPE_SESSION_BEGIN_INFO, nullptr, twoEyes};
            isRunning = XR_SUCCEEDED(xrBeginSession(session, &info));
        } else if (change.state == XR_SESSION_STATE_STOPPING) {
            isRunning = false;
            xrEndSession(session);
        } else if (change.state == XR_SESSION_STATE_EXITING) {
            hasEnded = true;
        } else if (change.state == XR_SESSION_STATE_LOSS_PENDING) {
            isLost = true;
        }
    }
}

HeadsetState OpenXrHeadset::BeginFrame(HeadsetFrame& frame) {
    constexpr std::chrono::milliseconds pause(11); // where no display sets the pace
    FollowEvents();
    if (hasEnded) {
        return HeadsetState::Quit;
    }
    if (isLost || session == XR_NULL_HANDLE) {
        std::string error;
        CloseSession();
        isLost = !FindSystem(error) || !OpenSession(error);
        return HeadsetState::DisplayLost;
    }
    if (!isRunning) {
        std::this_thread::sleep_for(pause);
        return HeadsetState::NotWorn;
    }
    XrFrameState state{XR_TYPE_FRAME_STATE};
    const XrResult waited = xrWaitFrame(session, nullptr, &state);
    if (waited == XR_ERROR_SESSION_LOST || waited == XR_ERROR_INSTANCE_LOST) {
        isLost = true;
        hasEnded = waited == XR_ERROR_INSTANCE_LOST;
        return HeadsetState::DisplayLost;
    }
    hasFrame = XR_SUCCEEDED(waited) && XR_SUCCEEDED(xrBeginFrame(session, nullptr));
    displayTime = state.predictedDisplayTime;
    areSubmitted = {};
    FindFloor(displayTime);
    ReadHands(frame, displayTime);

    views.fill({XR_TYPE_VIEW});
    XrViewState viewState{XR_TYPE_VIEW_STATE};
    const XrViewLocateInfo place{XR_TYPE_VIEW_LOCATE_INFO, nullptr, twoEyes, displayTime, seat};
    uint32_t count = 0;
    if (!hasFrame || state.shouldRender == XR_FALSE ||
        XR_FAILED(xrLocateViews(session, &place, &viewState, 2, &count, views.data())) ||
        (viewState.viewStateFlags & XR_VIEW_STATE_ORIENTATION_VALID_BIT) == 0) {
        return HeadsetState::NotWorn;
    }
    for (size_t eye = 0; eye < views.size(); eye++) {
        const XrFovf& angles = views[eye].fov;
        frame.eyes[eye] = {PoseOf(views[eye].pose, floorHeight), std::tan(-angles.angleLeft),
                           std::tan(angles.angleRight), std::tan(angles.angleUp),
                           std::tan(-angles.angleDown)};
    }
    return HeadsetState::Shown;
}

void OpenXrHeadset::FindFloor(XrTime time) {
    XrSpaceLocation location{XR_TYPE_SPACE_LOCATION};
    if (floor != XR_NULL_HANDLE && XR_SUCCEEDED(xrLocateSpace(seat, floor, time, &location)) &&
        (location.locationFlags & XR_SPACE_LOCATION_POSITION_VALID_BIT) != 0) {
        floorHeight = location.pose.position.y;
    }
}

void OpenXrHeadset::ReadHands(HeadsetFrame& frame, XrTime time) {
    const XrActiveActionSet active{actionSet, XR_NULL_PATH};
    const XrActionsSyncInfo sync{XR_TYPE_ACTIONS_SYNC_INFO, nullptr, 1, &active};
    xrSyncActions(session, &sync); // while another program has the controllers, none is active
    for (size_t i = 0; i < hands.size(); i++) {
        const auto isPressed = [&](Action action) {
            const XrActionStateGetInfo info{XR_TYPE_ACTION_STATE_GET_INFO, nullptr, actions[action],
                                            hands[i]};
            XrActionStateBoolean state{XR_TYPE_ACTION_STATE_BOOLEAN};
            return XR_SUCCEEDED(xrGetActionStateBoolean(session, &info, &state)) &&
                   state.isActive == XR_TRUE && state.currentState == XR_TRUE;
        };
        HeadsetHand hand;
        hand.trigger = isPressed(Trigger);
        hand.grip = isPressed(Grip);
        hand.pad = isPressed(Pad);
        const XrActionStateGetInfo stickInfo{XR_TYPE_ACTION_STATE_GET_INFO, nullptr, actions[Stick],
                                             hands[i]};
        XrActionStateVector2f stick{XR_TYPE_ACTION_STATE_VECTOR2F};
        if (XR_SUCCEEDED(xrGetActionStateVector2f(session, &stickInfo, &stick)) &&
            stick.isActive == XR_TRUE) {
            hand.stickX = stick.currentState.x;
            hand.stickY = stick.currentState.y;
        }
        // The hand is where the controller is held and turned as it points.
        XrSpaceLocation place{XR_TYPE_SPACE_LOCATION};
        XrSpaceLocation direction{XR_TYPE_SPACE_LOCATION};
        if (XR_SUCCEEDED(xrLocateSpace(handPlaces[i], seat, time, &place)) &&
            XR_SUCCEEDED(xrLocateSpace(handDirections[i], seat, time, &direction)) &&
            (place.locationFlags & XR_SPACE_LOCATION_POSITION_VALID_BIT) != 0 &&
            (direction.locationFlags & XR_SPACE_LOCATION_ORIENTATION_VALID_BIT) != 0) {
            hand.isSeen = true;
            hand.pose = PoseOf({direction.pose.orientation, place.pose.position}, floorHeight);
        }
        frame.hands[i] = hand;
    }
}

void OpenXrHeadset::SubmitEye(int eye, const GpuTexture& picture) {
    EyePictures& own = pictures[static_cast<size_t>(eye)];
    uint32_t index = 0;
    const XrSwapchainImageWaitInfo wait{XR_TYPE_SWAPCHAIN_IMAGE_WAIT_INFO, nullptr,
                                        XR_INFINITE_DURATION};
    if (!hasFrame || XR_FAILED(xrAcquireSwapchainImage(own.chain, nullptr, &index))) {
        return;
    }
    const bool isReady = XR_SUCCEEDED(xrWaitSwapchainImage(own.chain, &wait));
    TakeBackThread(*context);
    if (isReady) {
        glDisable(GL_SCISSOR_TEST);
        glNamedFramebufferTexture(framebuffers[0], GL_COLOR_ATTACHMENT0, GlTextureNumber(picture),
                                  0);
        glNamedFramebufferTexture(framebuffers[1], GL_COLOR_ATTACHMENT0, own.textures[index], 0);
        // The runtime's rows run from bottom to top.
        glBlitNamedFramebuffer(framebuffers[0], framebuffers[1], 0, 0, picture.width,
                               picture.height, 0, eyeHeight, eyeWidth, 0, GL_COLOR_BUFFER_BIT,
                               GL_LINEAR);
        glNamedFramebufferTexture(framebuffers[0], GL_COLOR_ATTACHMENT0, 0, 0);
    }
    areSubmitted[static_cast<size_t>(eye)] =
        XR_SUCCEEDED(xrReleaseSwapchainImage(own.chain, nullptr)) && isReady;
    TakeBackThread(*context);
    context->bound = {};
    RestoreGlDefaults();
}

void OpenXrHeadset::EndFrame() {
    if (!std::exchange(hasFrame, false)) {
        return;
    }
    std::array<XrCompositionLayerProjectionView, 2> eyes;
    for (size_t i = 0; i < eyes.size(); i++) {
        eyes[i] = {XR_TYPE_COMPOSITION_LAYER_PROJECTION_VIEW,
                   nullptr,
                   views[i].pose,
                   views[i].fov,
                   {pictures[i].chain, {{0, 0}, {eyeWidth, eyeHeight}}, 0}};
    }
    const XrCompositionLayerProjection layer{
        XR_TYPE_COMPOSITION_LAYER_PROJECTION, nullptr,    0, seat,
        static_cast<uint32_t>(eyes.size()),   eyes.data()};
    const auto* const layers = reinterpret_cast<const XrCompositionLayerBaseHeader*>(&layer);
    const bool isDrawn = areSubmitted[0] && areSubmitted[1];
    const XrFrameEndInfo info{XR_TYPE_FRAME_END_INFO,           nullptr,           displayTime,
                              XR_ENVIRONMENT_BLEND_MODE_OPAQUE, isDrawn ? 1u : 0u, &layers};
    isLost = xrEndFrame(session, &info) == XR_ERROR_SESSION_LOST || isLost;
    TakeBackThread(*context);
}

} // namespace

std::unique_ptr<Headset> CreateOpenXrHeadset(const std::string& title, std::string& error) {
    auto headset = std::make_unique<OpenXrHeadset>();
    return headset->Find(title, error) ? std::move(headset) : nullptr;
}
