#include "players/player_program.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <thread>

#include "engine/game/game_playing.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/session/game_run.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"
#include "platform/headset/openxr_headset.h"
#include "platform/headset/simulated_headset.h"
#include "platform/system/machine.h"
#include "players/player.h"
#include "players/player_window.h"

namespace {

constexpr int mirrorWidth = 640, mirrorHeight = 512;

struct PlayerOptions {
    bool isSimulated = false, isQuiet = false, isDebug = false;
    int frames = -1;  // until the game ends
    std::string data; // another folder than the usual one
};

bool IsOption(const std::string& argument, std::string_view name) {
    return argument.size() == name.size() &&
           std::equal(argument.begin(), argument.end(), name.begin(),
                      [](char a, char b) { return std::tolower(a) == b; });
}

// Others are ignored.
PlayerOptions ReadOptions(const std::vector<std::string>& arguments) {
    PlayerOptions options;
    for (size_t i = 0; i < arguments.size(); i++) {
        options.isSimulated |= IsOption(arguments[i], "-simulated");
        options.isQuiet |= IsOption(arguments[i], "-noprintf");
        options.isDebug |= IsOption(arguments[i], "-gldebug");
        if (IsOption(arguments[i], "-frames") && i + 1 < arguments.size()) {
            options.frames = ParseInt(arguments[++i]);
        } else if (IsOption(arguments[i], "-data") && i + 1 < arguments.size()) {
            options.data = PathFromCommandLine(arguments[++i]);
        }
    }
    return options;
}

std::string DataFolder(const PlayerProgram& program) {
    std::error_code problem;
    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe", problem);
    const std::string folder =
        program.isOculus ? PathFromCommandLine(".") : own.parent_path().string();
    return ResolvePath("data", folder);
}

std::unique_ptr<Headset> FindHeadset(const PlayerOptions& options, const std::string& title,
                                     std::string& error) {
    if (options.isSimulated) {
        return std::make_unique<SimulatedHeadset>();
    }
    std::string reason;
    std::unique_ptr<Headset> headset = CreateOpenXrHeadset(title, reason);
    if (headset == nullptr) {
        error = "Unable to init VR runtime: " + reason +
                ". Start the player with -simulated to see its game without a headset.";
    }
    return headset;
}

float FromMiddle(int place, int size) {
    return 2 * static_cast<float>(place) / static_cast<float>(size) - 1;
}

// What is tracked: the headset and its controllers.
std::string PosesOf(const HeadsetFrame& frame, bool isHeadSeen) {
    const auto controllers = std::ranges::count_if(frame.hands, &HeadsetHand::isSeen);
    const std::string classes = (isHeadSeen ? "H" : "") + std::string(controllers, 'C');
    return Joined("PoseCount:", classes.size(), "(", classes, ") Controllers:", controllers);
}

std::string TitleOf(const PlayerProgram& program, const Headset& headset) {
    return program.isOculus ? program.title : program.title + " - " + headset.name;
}

// Until the game or the user ends it. What is wrong with its script stands in the title.
void RunFrames(Player& player, Headset& headset, PlayerWindow& window, const PlayerProgram& program,
               const PlayerOptions& options) {
    constexpr double mirrorSeconds = 1.0 / 30;
    double nextMirror = 0;
    HeadsetFrame frame;
    std::string lastPoses, shownError;
    int frames = options.frames;
    CharacterKeys& characters = SessionShare<VrState>(player.session).characters;
    while (frames-- != 0 && window.PollEvents(player.host.input, characters)) {
        const GameInput& input = player.host.input;
        headset.FollowPointer(FromMiddle(input.mouseX, headset.eyeWidth),
                              -FromMiddle(input.mouseY, headset.eyeHeight));
        headset.FollowMirrorShape(window.Shape());
        const HeadsetState state = headset.BeginFrame(frame);
        if (state == HeadsetState::Quit) {
            return;
        }
        if (state == HeadsetState::DisplayLost) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            continue;
        }
        const bool isShown = state == HeadsetState::Shown;
        if (const std::string poses = PosesOf(frame, isShown);
            std::exchange(lastPoses, poses) != poses && !options.isQuiet) {
            std::printf("%s\n", poses.c_str());
        }
        if ((isShown || !program.isOculus) && !player.PlayerFrame(frame)) {
            return;
        }
        const GameRun& game = *player.session.game;
        if (const std::string scriptError = DescribeGameError(game, game.errorLine);
            shownError != scriptError) {
            shownError = scriptError;
            std::fprintf(stderr, "%s\n", shownError.c_str());
        }
        window.SetTitle(shownError.empty() ? TitleOf(program, headset)
                                           : Joined(program.title, " - ", ToUtf8(shownError)));
        if (isShown) {
            for (int eye = 0; eye < 2; eye++) {
                if (const GpuTexture* picture = player.PlayerRenderEye(frame.eyes[eye], eye)) {
                    headset.SubmitEye(eye, *picture);
                }
            }
        }
        headset.EndFrame();
        const double now = ClockSeconds();
        const bool isMirrorDue = !headset.setsPace || now >= nextMirror;
        nextMirror = isMirrorDue ? now + mirrorSeconds : nextMirror;
        if (!player.ShowMirror(isMirrorDue)) {
            player.error = player.device.error.empty() ? "The graphics driver has ended."
                                                       : player.device.error;
            return;
        }
    }
}

} // namespace

int RunPlayer(const PlayerProgram& program, const std::vector<std::string>& arguments) {
    const int failed = program.isOculus ? -1 : 1;
    const PlayerOptions options = ReadOptions(arguments);
    std::string error;
    const std::unique_ptr<Headset> headset = FindHeadset(options, program.title, error);
    if (headset == nullptr) {
        ShowErrorBox("VR_Init Failed", error);
        return failed;
    }
    PlayerWindow window;
    const int eyeWidth = headset->eyeWidth, eyeHeight = headset->eyeHeight;
    const bool isOpen =
        program.isOculus
            ? window.Open(TitleOf(program, *headset), eyeWidth / 2, eyeHeight / 2, error)
            : window.Open(TitleOf(program, *headset), mirrorWidth, mirrorHeight, error);
    if (!isOpen) {
        ShowErrorBox(program.title, error);
        return failed;
    }
    const std::string data = options.data.empty() ? DataFolder(program) : options.data;
    const std::string project = ReadPlayerConf(data);
    Player player(FindProgramFolders(),
                  {.openGl = headset->usesOpenGl, .validation = options.isDebug});
    player.SetWindow(window.Surface());
    player.keysAreButtons = program.isOculus;
    player.serveWindow = [&] {
        return window.PollEvents(player.host.input,
                                 SessionShare<VrState>(player.session).characters);
    };
    player.host.movePointer = [&](int x, int y) { window.MovePointer(x, y, player.host.input); };
    player.host.showPointer = [&window](bool isShown) { window.ShowPointer(isShown); };
    window.ShowPointer(program.isOculus);
    window.SetPictureSize(eyeWidth, eyeHeight);
    window.SetEndsByCtrlQ(program.isOculus);
    if (!player.Start(project.empty() ? "" : ResolvePath(project, data), eyeWidth, eyeHeight,
                      error) ||
        !headset->Connect(*player.device.gpu, error)) {
        ShowErrorBox(program.title, error);
        return failed;
    }
    RunFrames(player, *headset, window, program, options);
    player.PlayerStop();
    if (!player.error.empty()) {
        ShowErrorBox(program.title, player.error);
        return failed;
    }
    if (!options.isQuiet) {
        std::printf("Shutdown\n");
    }
    return 0;
}
