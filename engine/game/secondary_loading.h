#pragma once

// Makes secondary scenes: of project files, of the editor's other tabs, or of nothing.

#include <functional>
#include <string>
#include <string_view>

struct SceneRecord;
struct SecondaryScene;
struct Session;

// A thread share.
struct SecondaryLoadOptions {
    bool basicTextures = true;    // the noise and the disc
    bool deferredLoading = false; // textures come in while the game runs
    unsigned textureLoadMode = 0; // flags that make pictures smaller; see picture_limits.h
};

enum class TabLoan { None, Lent, NotRendered };

// A session share. The editor fills a slot with the tab that has this file open.
struct TabLender {
    std::function<TabLoan(int slot, std::string_view path)> lend;
};

// With an empty scene that draws from the tables which the device has now, in the place of what the
// slot held.
SecondaryScene& CreateSecondaryScene(Session& session, int slot);

struct SecondaryFile {
    std::string name; // that the main project may have packed it under
    std::string path;
    bool sharedTextures = false; // it draws with those of the main scene
    bool sharedObjects = false;  // it is to get those of the current one
    bool mayDefer = false;
};

// Into a scene that was just created. The result says why it failed; empty: it is loaded.
[[nodiscard]] std::string LoadSecondaryProject(Session& session, SecondaryScene& secondary,
                                               const SecondaryFile& file);

// Whether the scene's table has each texture that a face names.
[[nodiscard]] bool CheckSecondarySceneTextures(const SecondaryScene& secondary);

// When it has its objects: tags, boxes, lights, and what draws need.
void FinishSecondaryScene(Session& session, SecondaryScene& secondary);

// With its shading methods if these are new: else the scene's script may have chosen others since.
void TakeEffectsOfMainScene(Session& session, SceneRecord& scene);
