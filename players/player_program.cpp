#include "players/player_program.h"

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <thread>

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
    int frames = -1; // until the game ends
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
        }
    }
    return options;
}

std::string DataFolder(const PlayerProgram& program) {
    std::error_code problem;
    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe", problem);
    const std::string folder =
        program.startsInDataFolder ? PathFromCommandLine(".") : own.parent_path().string();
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

// Until the game or the user ends it. The error is that of the game's script.
void RunFrames(Player& player, Headset& headset, PlayerWindow& window, int frames) {
    constexpr double mirrorSeconds = 1.0 / 30;
    double nextMirror = 0;
    HeadsetFrame frame;
    while (frames-- != 0 && window.PollEvents(player.host.input)) {
        const HeadsetState state = headset.BeginFrame(frame);
        if (state == HeadsetState::Quit) {
            return;
        }
        if (state == HeadsetState::DisplayLost) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            continue;
        }
        if (!player.PlayerFrame(frame)) {
            return;
        }
        if (state == HeadsetState::Shown) {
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
    const PlayerOptions options = ReadOptions(arguments);
    std::string error;
    const std::unique_ptr<Headset> headset = FindHeadset(options, program.title, error);
    if (headset == nullptr) {
        ShowErrorBox("VR_Init Failed", error);
        return 1;
    }
    PlayerWindow window;
    if (!window.Open(program.title + " - " + headset->name, mirrorWidth, mirrorHeight, error)) {
        ShowErrorBox(program.title, error);
        return 1;
    }
    const std::string data = DataFolder(program);
    const std::string project = ReadPlayerConf(data);
    Player player(FindProgramFolders(),
                  {.openGl = headset->usesOpenGl, .validation = options.isDebug});
    player.SetWindow(window.Surface());
    if (!player.Start(project.empty() ? "" : ResolvePath(project, data), headset->eyeWidth,
                      headset->eyeHeight, error) ||
        !headset->Connect(*player.device.gpu, error)) {
        ShowErrorBox(program.title, error);
        return 1;
    }
    RunFrames(player, *headset, window, options.frames);
    player.PlayerStop();
    if (!player.error.empty()) {
        ShowErrorBox(program.title, player.error);
        return 1;
    }
    if (!options.isQuiet) {
        std::printf("Shutdown\n");
    }
    return 0;
}
