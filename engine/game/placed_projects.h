#pragma once

// What follows when a scene has taken a project, in the editor and in players.

#include <functional>
#include <string>
#include <string_view>

struct Project;
struct ProjectLoadOptions;
struct ProjectPlacement;
struct SceneRecord;
struct Scenes;
struct Session;

// The whole way, for a session whose scene has its device: reads the file, bakes the light that it
// lacks, and compiles its scripts. False: the error says why, and what is open stays. A game can go
// on in the next project: then its secondary scenes stay, and so does the folder that it reads
// from.
[[nodiscard]] bool OpenGameProject(Session& session, std::string_view path, std::string& error,
                                   bool isNext = false);

// ---- Its steps

void ResetRenderSettings(SceneRecord& scene);
// PlaceProject in a scene that first gets the usual render settings. False: it is as it was.
[[nodiscard]] bool PlaceProjectAnew(SceneRecord& scene, Project project,
                                    const ProjectLoadOptions& options, ProjectPlacement& placement,
                                    std::string& error);
void RemoveSecondaryScenes(Scenes& scenes);

// The project wants baked light, and has none in its file.
bool NeedsBaking(const SceneRecord& scene, const ProjectPlacement& placement);

// Without the marks of tools, and with names that can be shown.
void SettlePlacedObjects(SceneRecord& scene);

// Volumes that scripts and single objects' light ask for. Positions are thousandths of the load.
void BuildSceneShadows(SceneRecord& scene,
                       const std::function<void(std::string_view text, int position)>& progress);

// The session shows this file from now on. Compiles its scripts.
void TakeProjectFile(Session& session, std::string_view path);

// The objects with textures that the scene lacks; empty: there are none.
std::string MissingTextures(const SceneRecord& scene);

// Nothing of an earlier game is left, and the next one starts from where the objects stand.
void ResetPlayStateAfterLoad(Session& session);
