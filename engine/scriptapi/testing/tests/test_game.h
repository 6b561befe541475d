#pragma once

// A game without a window, for tests of script functions. docs/script-functions/README.md tells
// what its scripts can do to check themselves.
//
//     TestGame game;
//     EXPECT_THAT(game.Run("setXYZ(1, 2, 3, 4); LOGf(getY(1));"), ElementsAre("3"));
//     EXPECT_FALSE(game.scene.worldObjects[1]->placedByMatrix); // the game still runs

#include <gmock/gmock.h>

#include <array>
#include <string>
#include <vector>

#include "engine/game/game_playing.h"
#include "engine/render/program_fonts.h"
#include "engine/render/render_device.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/testing/tests/test_scene.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"

using SessionBinder = void (*)(Session&);

// In the tests of a subject: its functions and those of its TEST_SUBJECTS. Elsewhere none.
void BindTestedFunctions(Session& session);

// For tests of whole programs. What scripts log goes into these lines.
void BindTestFunctions(Session& session, std::vector<std::string>& logged, bool hasPicture = true);
// With an empty OPEN, LOOP and CLOSE where the text has none.
std::string WithAllEntries(std::string text);

struct TestGameOptions {
    SessionBinder bind = BindTestedFunctions;
    TestScene scene = TestScene::Full;
    bool picture = false; // draws for real, with the software driver: slower
    bool fonts = false;   // builds the program's fonts
    int width = 64, height = 64;
};

struct TestGame {
    explicit TestGame(const TestGameOptions& options = {});
    ~TestGame();

    // Errors fail the test. A text without OPEN, LOOP or CLOSE gets empty ones.
    void Compile(std::string text);
    // These three log an error that ends the game as "error: " and its report. Each frame is a 60th
    // of a second long.
    void Start();
    void Frames(int count = 1);
    void Stop();

    // Stops the last game, and starts one whose OPEN has these statements. Returns what they log.
    std::vector<std::string> Run(std::string_view statements, std::string_view globals = {});
    // A whole script from its start to its stop.
    std::vector<std::string> Play(std::string text, int frames = 1);

    // R, G, B and A of the current target; needs `picture`.
    std::array<int, 4> PixelAt(int x, int y);

    const TestGameOptions options;
    const TemporaryFolder folder; // the project's, and the user's
    std::vector<std::string> logged;
    std::vector<std::string> debugLines; // of the script machine and of debug()
    std::string messages;                // of the device
    std::string clipboard;

    RenderDevice device;
    ProgramFonts fonts;
    KeyTable keys;
    GameHost host = {.device = &device, .fonts = &fonts, .input = {.keys = &keys}};
    Session session;
    SceneRecord& scene = *session.scenes->mainScene;
};
