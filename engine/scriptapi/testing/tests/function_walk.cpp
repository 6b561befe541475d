#include <unistd.h>

#include <climits>
#include <cmath>
#include <csignal>
#include <cstdlib>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/scriptapi/testing/tests/subject_tests.h"
#include "platform/basics/text_numbers.h"
#include "platform/gpu/recording_gpu.h"

namespace {

constexpr unsigned longestCallSeconds = 60;
constexpr int64_t roundsOfCall = 200000; // then its loops and waits are stopped
constexpr int variadicArguments = 3;

// Texts name these variables and this function, and numbers reach them, too.
constexpr const char* script = R"(
    int ints[4]; float floats[4]; vector vectors[2]; string text = "text"; string tiny[1];
    int callback(int n) { return n; }
    void LOOP() { int own[2]; walkFunction(text, tiny); })";

// The first two of each kind are harmless: they are what the other arguments have meanwhile. The
// ints hold the counts of the test scene and the sizes of the usual tables.
constexpr double intValues[] = {0, 1, -1, 2, 3, 4, 64, 448, 1024, 32768, -666, INT_MAX, INT_MIN};
constexpr double floatValues[] = {0, 1, -1, 1e30, -INFINITY, NAN};
constexpr const char* textValues[] = {"ints",     "text", "",        "floats",    "vectors",
                                      "callback", "BOX0", "%s%n%d[", "packed.txt"};
constexpr int overlongText = std::size(textValues), roomyText = overlongText + 1,
              tinyText = overlongText + 2;

// The call at work, for the signal handler.
char currentCall[512];

void ReportCall(int signalNumber) {
    const std::string_view text = currentCall;
    static_cast<void>(!write(STDERR_FILENO, text.data(), text.size()));
    std::signal(signalNumber, SIG_DFL);
    std::raise(signalNumber);
}

int ValueCount(ScriptKind kind) {
    return kind == ScriptKind::Int      ? std::size(intValues)
           : kind == ScriptKind::String ? tinyText + 1
                                        : std::size(floatValues);
}

// Each parameter takes the value with its number in `choices`. `walk` lends its string variables.
void CallWith(const ScriptCall& walk, const ScriptFunction& function,
              std::span<const ScriptKind> kinds, std::span<const int> choices) {
    static const std::string overlong(70000, 'x');
    std::array<std::array<float, 16>, maximumParameters> structures;
    std::vector<ScriptArgument> arguments;
    std::string description = "\nIn the walk's call " + function.name + "(";
    for (size_t i = 0; i < kinds.size(); i++) {
        const int choice = choices[i] % ValueCount(kinds[i]);
        description += i > 0 ? ", " : "";
        if (kinds[i] != ScriptKind::String) {
            const double value = (kinds[i] == ScriptKind::Int ? intValues : floatValues)[choice];
            structures[i].fill(static_cast<float>(value));
            arguments.push_back(kinds[i] == ScriptKind::Structure
                                    ? ScriptArgument(structures[i].data(), 16)
                                    : ScriptArgument(value));
            description += FormatShortest(static_cast<float>(value));
        } else if (choice >= roomyText) {
            arguments.emplace_back(walk, choice - roomyText);
            description += choice == roomyText ? "text" : "tiny";
        } else {
            arguments.emplace_back(choice == overlongText ? overlong.c_str() : textValues[choice]);
            description += choice == overlongText ? "overlong" : textValues[choice];
        }
    }
    std::snprintf(currentCall, sizeof currentCall, "%s)\n", description.c_str());
    alarm(longestCallSeconds);
    walk.context.roundsLeft = roundsOfCall;
    RunScriptFunction(walk.context, function, arguments);
    walk.context.roundsLeft = INT64_MAX;
    ClearScriptError(walk.context);
}

void CallWithAllValues(const ScriptCall& walk, const ScriptFunction& function,
                       std::span<const ScriptKind> kinds) {
    for (int choice = 0; choice < ValueCount(ScriptKind::Int); choice++) {
        CallWith(walk, function, kinds, std::vector<int>(kinds.size(), choice));
    }
    for (const int harmless : {0, 1}) {
        for (size_t i = 0; i < kinds.size(); i++) {
            std::vector<int> choices(kinds.size(), harmless);
            for (choices[i] = 2; choices[i] < ValueCount(kinds[i]); choices[i]++) {
                CallWith(walk, function, kinds, choices);
            }
        }
    }
    // So that the functions behind this one find what it makes.
    for (const int harmless : {1, 0}) {
        CallWith(walk, function, kinds, std::vector<int>(kinds.size(), harmless));
    }
}

// A share of the session.
struct WalkedFunction {
    const ScriptFunction* function = nullptr;
};

int32_t WalkFunction(ScriptCall& walk) {
    const ScriptFunction& function = *SessionShare<WalkedFunction>(walk).function;
    std::vector<ScriptKind> kinds;
    for (const ScriptParameter& parameter : function.parameters) {
        kinds.push_back(parameter.kind);
    }
    CallWithAllValues(walk, function, kinds);
    for (int texts = 0; function.isVariadic && texts <= variadicArguments; texts++) {
        kinds.assign(variadicArguments, ScriptKind::Int);
        std::fill_n(kinds.begin(), texts, ScriptKind::String);
        CallWithAllValues(walk, function, kinds);
    }
    return 0;
}

// A function may have ended the game, or deleted what the others shall find.
void KeepGameGoing(TestGame& game) {
    const SceneRecord& scene = game.scene;
    // Large meshes that one has made would slow down all that follow.
    const auto isLarge = [](const auto& mesh) { return FaceCount(*mesh) > 10000; };
    if (std::ranges::any_of(scene.addedObjects, isLarge)) {
        game.Stop();
    }
    if (game.options.scene == TestScene::Full &&
        (WorldObjectCount(scene) < 2 || AddedObjectCount(scene) < 2 || scene.clones.size() < 2)) {
        game.Stop();
        EmptyScene(game.scene);
        FillTestScene(game.scene);
    }
    game.session.game->runStopRequest = goOn;
    game.session.game->options = {};
    game.session.project.workFolder.clear();
    game.session.scenes->currentScene = game.session.scenes->textureScene = &game.scene;
    game.Start();
    static_cast<RecordingGpuDevice&>(*game.device.gpu).calls.clear();
}

} // namespace

void WalkScriptFunctions(const TestedSubject& subject, TestScene scene) {
    static SessionBinder binders[2];
    binders[0] = subject.bindOthers != nullptr ? subject.bindOthers : [](Session&) {};
    binders[1] = subject.bind;
    const SessionBinder bind = [](Session& session) {
        binders[0](session);
        binders[1](session);
    };
    TestGame game({.bind = bind, .scene = scene});
    static constexpr ScriptApiEntry walkEntry[] = {{"int walkFunction(...)", WalkFunction}};
    ScriptApi& api = game.session.script->api;
    AddScriptFunctions(api, walkEntry);
    game.session.script->keepAlive = nullptr; // nobody is asked, so endless threads are stopped
    game.session.script->parallelGraceSeconds = 0;
    game.Compile(script);

    std::vector<int> signals = {SIGABRT, SIGALRM, SIGFPE};
#ifndef __SANITIZE_ADDRESS__
    signals.push_back(SIGSEGV); // the sanitizer tells more
#endif
    for (const int signalNumber : signals) {
        std::signal(signalNumber, ReportCall);
    }
    const char* wanted = std::getenv("WALK");
    const std::map<std::string_view, std::string> own = FunctionsOfSubject(subject);
    for (size_t i = 0; i < api.functions.size(); i++) {
        const ScriptFunction& function = api.functions[i];
        if (api.handlerOwners[i] == static_cast<int>(i) && own.contains(function.signature) &&
            (" " + subject.notWalked + " ").find(" " + function.name + " ") == std::string::npos &&
            (wanted == nullptr || function.name.find(wanted) != std::string::npos)) {
            KeepGameGoing(game);
            SessionShare<WalkedFunction>(game.session).function = &function;
            game.Frames();
        }
    }
    std::snprintf(currentCall, sizeof currentCall, "\nIn the stop after the walk\n");
    game.Stop();
    alarm(0);
    for (const int signalNumber : signals) {
        std::signal(signalNumber, SIG_DFL);
    }
}
