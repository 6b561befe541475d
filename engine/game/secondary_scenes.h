#pragma once

// How secondary scenes take their turn on the device and in scripts, and how they end.
//
// A script may free a scene while that scene runs or is drawn. Its slot is free at once, but its
// record and its program are only retired: they go when nothing can be using them.

#include <memory>
#include <optional>
#include <vector>

#include "engine/render/render_device.h"
#include "engine/scene/device_lamps.h"

struct Clone;
struct SceneRecord;
struct ScriptContext;
struct ScriptProgram;
struct SecondaryScene;
struct Session;

// ---- Slots

// Frees the slot, which is from 0 to maximumSecondaryScenes - 1, and puts a fresh record there.
SecondaryScene& InitSecondaryScene(Session& session, int slot);
// Null: the slot is free, or the running module's.
SecondaryScene* FindLoadedScene(Session& session, int slot);

// Its first duplicate goes on with what they shared. A running module stays.
void FreeSecondaryScene(Session& session, int slot);
// While no script runs: each game loads its scenes anew. A running module stays.
void FreeAllSecondaryScenes(Session& session);
// Takes its program from it; duplicates keep theirs.
void RetireSecondaryProgram(Session& session, SecondaryScene& secondary);
// Between frames with null. From a handler it does nothing, unless an entry function of the game
// has called that.
void ReleaseRetiredScenes(Session& session, const ScriptContext* caller);

// Another slot shows the same scene with the same program, at its own place and with its own
// clones.
void DuplicateSecondaryScene(Session& session, int slot, int sourceSlot);

// Keeps any scene of the session alive.
std::shared_ptr<SceneRecord> KeepScene(Session& session, SceneRecord* scene);

// ---- The device

// The device draws from the scene's textures and baked light for as long as this lives.
class SceneTablesScope {
public:
    SceneTablesScope(RenderDevice& device, const SecondaryScene& secondary);
    ~SceneTablesScope();
    SceneTablesScope(const SceneTablesScope&) = delete;
    SceneTablesScope& operator=(const SceneTablesScope&) = delete;

private:
    RenderDevice& device;
    std::shared_ptr<TextureManager> textures, lightmaps;
};

// The same for its lamps. Those of the main scene are there anyway.
class SceneLightsScope {
public:
    SceneLightsScope(Session& session, const SceneRecord& scene);

private:
    std::optional<DeviceLampsScope> lamps;
};

// ---- Scripts

// A thread share: the slots of the scenes whose functions are running, the outermost first.
struct SecondarySceneStack {
    std::vector<int> slots;
};

// Scripts work on the scene, as this one of its duplicates has it, for as long as this lives.
class SceneVisit {
public:
    SceneVisit(Session& session, SecondaryScene& secondary);
    ~SceneVisit();
    SceneVisit(const SceneVisit&) = delete;
    SceneVisit& operator=(const SceneVisit&) = delete;

    // Null: a script has freed it meanwhile.
    SecondaryScene* Secondary() const;

    const std::shared_ptr<SceneRecord> scene;
    const std::shared_ptr<ScriptProgram> program; // or null

private:
    Session& session;
    const int slot;
    const std::shared_ptr<SceneRecord> formerScene, formerTextureScene;
    const Mat4 formerHead; // that the scene was seen with
    const SceneTablesScope tables;
};

// Scripts mean this scene's textures from now on. What a secondary scene has chosen holds in each
// of its runs.
void ChooseTextureScene(Session& session, SceneRecord& scene);

// Of the secondary scene that scripts work on; -1: they work on another one.
int CurrentSecondarySlot(Session& session);

// The clones of this one of the duplicates, wherever they are at the moment.
std::vector<Clone>& ClonesOfSecondaryScene(Session& session, SecondaryScene& secondary);
