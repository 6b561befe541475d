#pragma once

// Effect files in the effect editor: opening those of the project, going through those that its
// scripts name, and trying whether they compile.

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "editor/dialog_kit/known_files.h"
#include "engine/render/effect_sources.h"
#include "platform/files/program_folders.h"

struct Session;

// The session's share.
struct EffectEditor {
    std::string currentEffectFilePath; // that the text will be saved to
    KnownFile written; // that it was read from or saved to last; no path: it is in no file yet
    KnownFile beside;  // of a packed one: the file beside the project, which is saved with it
    std::string text;
    bool isUtf8 = false; // the file; see ReadCodeFile
    bool hasUnsavedText = false;
    int errorLine = -1; // of the text, counted from 0; -1: none

    std::string shaderMessageText;
    int shaderMessageFrames = 0; // that it is still shown for

    std::shared_ptr<TemporaryFolder> extractedFiles; // packed ones, for other programs
};

// The one that games read: a packed file, or the one beside the project. False: there is no such
// file, and the editor stays as it was.
bool OpenEffectFile(Session& session, std::string_view name);
// For a file that doesn't exist yet the user chooses a template, or gets a plain effect. Nothing is
// written.
void OpenEffectFileInEditor(Session& session, const std::string& path);
// Opens the file that the script names after the open one for direction 1, else the one before, all
// round.
void StepEffectFile(Session& session, std::string_view script, int direction);

// What is quoted in calls of createShader and its relatives, in the script's order.
struct NamedEffect {
    std::string name;
    ShaderKind kind = shaderOwnFormat; // that the function makes of it
};
std::vector<NamedEffect> FindNamedEffects(std::string_view script);
// As the project's scripts load the file. None: they don't name it.
std::optional<ShaderKind> EffectKindInScripts(const Session& session, std::string_view path);

// Another text, without a message.
void LoadShaderEditorText(EffectEditor& editor, std::string_view text);
// Tells what is wrong with the text, and where. False: something is.
bool CompileShaderEditorSource(RenderDevice& device, EffectEditor& editor,
                               ShaderKind kind = shaderOwnFormat);
