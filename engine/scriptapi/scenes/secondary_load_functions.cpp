// Loading, duplicating and freeing secondary scenes.

#include "engine/game/game_files.h"
#include "engine/game/game_playing.h"
#include "engine/game/project_scripts.h"
#include "engine/game/secondary_loading.h"
#include "engine/game/secondary_runs.h"
#include "engine/game/shared_objects.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_loading.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/scenes/secondary_handlers.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"

namespace {

constexpr std::string_view cannotShareObjects = "Shared Load Scene Objects can not be Warped.";

bool CheckSlot(const ScriptCall& call, int argument, std::string_view message = invalidParameter) {
    const bool exists = call.Int(argument) >= 0 && call.Int(argument) < maximumSecondaryScenes;
    if (!exists) {
        call.Fail(message);
    }
    return exists;
}

// ---- Scripts

// Where a scene's script comes from: its project, or the call's last argument.
enum class Script { Own, Text, Slot };

void Compile(const ScriptCall& call, SecondaryScene& secondary, Script script) {
    const int last = static_cast<int>(call.function.parameters.size()) - 1;
    std::string_view text = secondary.scene->scripts[0];
    secondary.fromText = script != Script::Own;
    secondary.findIndex = script == Script::Slot ? call.Int(last) : -1;
    if (script == Script::Text) {
        text = call.Text(last);
    } else if (script == Script::Slot) {
        const std::string* other = ElementAt(call, last, CurrentScene(call).scripts);
        text = other != nullptr ? *other : CurrentScene(call).scripts[0];
    }
    RetireSecondaryProgram(*call.session, secondary);
    if (!CompileSecondarySceneScript(*call.session, secondary, text)) {
        const std::vector<std::string>& errors = call.session->game->scripts.errors;
        call.Fail("Errors found in script...Cannot compile !" +
                  (errors.empty() ? "" : " " + errors.front()));
    }
}

// The last step of all that make a scene.
int32_t Finish(const ScriptCall& call, SecondaryScene& secondary, Script script) {
    FinishSecondaryScene(*call.session, secondary);
    Compile(call, secondary, script);
    RestartFrameTimer(*call.session);
    return 0;
}

// ---- Objects of the current scene

bool TakeCurrentObjects(const ScriptCall& call, SecondaryScene& secondary) {
    SceneRecord& scene = *secondary.scene;
    secondary.sharedObjects = true;
    ResetObjectDrawSlots(scene);
    if (WorldObjectCount(scene) > 0 || AddedObjectCount(scene) > 0) {
        call.Fail(cannotShareObjects);
        return false;
    }
    ShareSceneObjects(scene, KeepScene(*call.session, &CurrentScene(call)));
    return true;
}

template <Script script>
int32_t MakeOverCurrentObjects(ScriptCall& call) {
    if (!CheckSlot(call, 0)) {
        return -1;
    }
    SecondaryScene* former = FindLoadedScene(*call.session, call.Int(0));
    if (former != nullptr && !former->sharedObjects) {
        return -1;
    }
    SecondaryScene& secondary =
        former != nullptr ? *former : CreateSecondaryScene(*call.session, call.Int(0));
    if (!TakeCurrentObjects(call, secondary)) {
        return -1;
    }
    Finish(call, secondary, script);
    return former != nullptr ? -1 : 0;
}

// ---- Files

enum class Shares { Nothing, Textures, TexturesAndObjects };

SecondaryFile FileOf(const ScriptCall& call, Shares shares) {
    const std::string_view name = call.Text(1);
    return {.name = std::string(name),
            .path = ResolvePath(name, ProjectFolder(call.session->project)),
            .sharedTextures = shares != Shares::Nothing,
            .sharedObjects = shares == Shares::TexturesAndObjects};
}

TabLoan BorrowTab(const ScriptCall& call, const SecondaryFile& file) {
    const auto& lend = SessionShare<TabLender>(call).lend;
    const TabLoan loan =
        lend && !file.sharedTextures ? lend(call.Int(0), file.path) : TabLoan::None;
    if (loan == TabLoan::NotRendered) {
        call.Fail("The scene \"" + file.path +
                  "\" is not set to be rendered. Light the half moon in its tab.");
    }
    return loan;
}

// A level that is only packed goes with the project anyway.
void RememberLevel(const ScriptCall& call, const SecondaryFile& file) {
    if (FileExists(file.path)) {
        SessionShare<PlayedLevels>(call).paths[file.name] = file.path;
    }
}

// Null: it has failed.
SecondaryScene* LoadFile(const ScriptCall& call, const SecondaryFile& file) {
    Session& session = *call.session;
    SecondaryScene& secondary = CreateSecondaryScene(session, call.Int(0));
    if (!GameFileExists(FindGameFile(session, *session.scenes->mainScene, file.name, file.path))) {
        call.Fail("Error file " + file.path + " not found.");
        return nullptr;
    }
    if (const std::string error = LoadSecondaryProject(session, secondary, file); !error.empty()) {
        call.Fail(error);
        FreeSecondaryScene(session, secondary.slot);
        return nullptr;
    }
    if (file.sharedObjects) {
        return TakeCurrentObjects(call, secondary) ? &secondary : nullptr;
    }
    if (!CheckSecondarySceneTextures(secondary)) {
        call.Fail("File contains invalid textures indices.");
    }
    return &secondary;
}

template <Shares shares, Script script>
int32_t Load(ScriptCall& call) {
    if (!CheckSlot(call, 0)) {
        return -1;
    }
    SecondaryFile file = FileOf(call, shares);
    file.mayDefer = script != Script::Own;
    const TabLoan loan = BorrowTab(call, file);
    if (loan == TabLoan::NotRendered) {
        return -1;
    }
    RememberLevel(call, file);
    SecondaryScene* secondary = FindLoadedScene(*call.session, call.Int(0));
    if (loan == TabLoan::Lent) {
        Compile(call, *secondary, script);
        return 0;
    }
    // What is loaded already only gets its script anew.
    if (secondary != nullptr &&
        (script != Script::Own || file.sharedObjects || secondary->path == file.path)) {
        if (!file.sharedObjects || !secondary->sharedObjects) {
            Compile(call, *secondary, script);
        } else if (TakeCurrentObjects(call, *secondary)) {
            Finish(call, *secondary, script);
        }
        return -1;
    }
    secondary = LoadFile(call, file);
    return secondary != nullptr ? Finish(call, *secondary, script) : -1;
}

int32_t TakeDeferredTextures(ScriptCall& call, SecondaryScene& secondary) {
    const SceneTablesScope tables(DeviceOf(call), secondary);
    return LoadDeferredTextures(*secondary.scene);
}

int32_t SetBasicTextures(ScriptCall& call) {
    ThreadShare<SecondaryLoadOptions>(call).basicTextures = call.Int(0) != 0;
    return 0;
}

// ---- Classes: they start at once, and are drawn with the current scene

int32_t StartClass(ScriptCall& call, SecondaryScene& secondary) {
    const int slot = secondary.slot;
    secondary.findIndex = -1;
    OpenSecondaryScene(call.context, secondary);
    if (SecondaryScene* opened = FindLoadedScene(*call.session, slot)) {
        UnregisterSecondaryScene(CurrentScene(call), *opened);
        RegisterSecondaryScene(CurrentScene(call), *opened);
        opened->savedView.placementTranslation = opened->savedView.placementRotation = {};
    }
    RestartFrameTimer(*call.session);
    return 0;
}

template <Script script>
int32_t MakeClass(ScriptCall& call) {
    if (!CheckSlot(call, 0)) {
        return -1;
    }
    SecondaryScene& secondary = CreateSecondaryScene(*call.session, call.Int(0));
    secondary.sharedObjects = true;
    Finish(call, secondary, script);
    return StartClass(call, secondary);
}

int32_t LoadClass(ScriptCall& call) {
    if (!CheckSlot(call, 0)) {
        return -1;
    }
    const SecondaryFile file = FileOf(call, Shares::Nothing);
    if (BorrowTab(call, file) == TabLoan::NotRendered) {
        return -1;
    }
    RememberLevel(call, file);
    SecondaryScene* secondary = FindLoadedScene(*call.session, call.Int(0));
    if (secondary != nullptr) {
        Compile(call, *secondary, Script::Own);
    } else if (secondary = LoadFile(call, file); secondary != nullptr) {
        Finish(call, *secondary, Script::Own);
    }
    return secondary != nullptr ? StartClass(call, *secondary) : -1;
}

void UnloadClass(ScriptCall& call, SecondaryScene& secondary) {
    const int slot = secondary.slot;
    CloseSecondaryScene(call.context, secondary);
    if (const SecondaryScene* closed = FindLoadedScene(*call.session, slot)) {
        UnregisterSecondaryScene(CurrentScene(call), *closed);
    }
}

// ---- Slots

int32_t Free(ScriptCall& call) {
    if (!CheckSlot(call, 0, notInitialized)) {
        return -1;
    }
    FreeSecondaryScene(*call.session, call.Int(0));
    return 0;
}

int32_t Duplicate(ScriptCall& call) {
    if (!CheckSlot(call, 0) || FindSecondary(call, 1) == nullptr) {
        return -1;
    }
    if (call.Int(0) == call.Int(1) || FindLoadedScene(*call.session, call.Int(1)) == nullptr) {
        return call.Fail(invalidParameter);
    }
    DuplicateSecondaryScene(*call.session, call.Int(0), call.Int(1));
    return 0;
}

void EndFrame(Session& session) {
    ReleaseRetiredScenes(session, nullptr);
    MatchAllSharedObjects(*session.scenes);
}

constexpr ScriptHandler handlers[] = {
    {"secondarySceneLoad", Releasing<Load<Shares::Nothing, Script::Own>>},
    {"secondarySceneLoadFromString", Releasing<Load<Shares::Nothing, Script::Text>>},
    {"secondarySceneLoadFromScript", Releasing<Load<Shares::Nothing, Script::Slot>>},
    {"secondarySceneLoadSharedTextures", Releasing<Load<Shares::Textures, Script::Own>>},
    {"secondarySceneLoadSharedTexturesFromString", Releasing<Load<Shares::Textures, Script::Text>>},
    {"secondarySceneLoadSharedTexturesFromScript", Releasing<Load<Shares::Textures, Script::Slot>>},
    {"secondarySceneLoadSharedTexturesAndObjects",
     Releasing<Load<Shares::TexturesAndObjects, Script::Own>>},
    {"secondarySceneLoadingWithBasicTextures", SetBasicTextures},
    {"secondarySceneDeferring", OfSecondary<TakeDeferredTextures>},
    {"secondarySceneFromString", Releasing<MakeOverCurrentObjects<Script::Text>>},
    {"secondarySceneFromScript", Releasing<MakeOverCurrentObjects<Script::Slot>>},
    {"secondarySceneClassFromString", Releasing<MakeClass<Script::Text>>},
    {"secondarySceneClassFromScript", Releasing<MakeClass<Script::Slot>>},
    {"secondarySceneLoadAsClass", Releasing<LoadClass>},
    {"secondarySceneUnloadClass", Releasing<OfSecondary<UnloadClass>>},
    {"secondarySceneFree", Releasing<Free>},
    {"secondarySceneDuplicate", Releasing<Duplicate>},
};

} // namespace

void BindScenesSecondaryLoadFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
    AddGameHook(session, GameMoment::AfterLoop, EndFrame);
    AddGameHook(session, GameMoment::Stop,
                [](Session& stopped) { ReleaseRetiredScenes(stopped, nullptr); });
}
