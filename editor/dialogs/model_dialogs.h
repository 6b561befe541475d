#pragma once

// The dialogs that bring models and animations into the scene, and write them out. The id is that
// of the command, which names the undo step.

#include <string>
#include <vector>

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/edit/files/animation_files.h"
#include "engine/edit/files/model_export.h"

struct EditorProgram;

constexpr int importCommandId = 40121;

// ---- Importing

DialogFlow MeshImporterDialog(EditorProgram& program, int id);
DialogFlow MeshImporterBankDialog(EditorProgram& program, int id, int bank);
DialogFlow ImportMultipleObjDialog(EditorProgram& program, int id);

// The next dialog starts in this folder.
void BeginImportsIn(EditorProgram& program, const std::string& folder);

// Without a dialog, as one undo step.
void ImportDroppedModels(EditorProgram& program, const std::vector<std::string>& paths);

// ---- Exporting

DialogFlow ExportDialog(EditorProgram& program, int id, ExportType type);

// ---- Animations, for the panels

enum class FileDirection { Import, Export };
DialogFlow AnimationPathFileDialog(EditorProgram& program, int id, FileDirection direction);
DialogFlow BoneAnimationFileDialog(EditorProgram& program, int id, FileDirection direction,
                                   BoneFileOptions options);
