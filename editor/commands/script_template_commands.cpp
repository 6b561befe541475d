// Ready-made scripts, and the group "Quick paste" of the script editor's menu. Their texts lie in
// data/script-templates and data/script-pieces.

#include "editor/code/script_editor.h"
#include "editor/commands/command.h"
#include "editor/dialog_kit/dialog_flow.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/new_scene.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"
#include "engine/text/script_pieces.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/utf8.h"
#include "platform/ui/application.h"

namespace {

// ---- Whole scripts

// By the levels of their rows.
constexpr std::string_view templateFiles[] = {
    "first-person", "first-person-vr", "first-person-network", "open-world",    "shader-toy",
    "alpha-beta",   "physics",         "additionnals-class",   "network-class", "dialog-class",
    "module",
};

// Not what a new project begins with.
bool IsOwnWork(std::string_view script) {
    std::string beginning = BuildScriptTemplate();
    std::erase(beginning, '\r');
    return script.find_first_not_of(" \t\r\n") != script.npos && script != beginning;
}

// One step of the script editor's undo, which also has what is typed later.
DialogFlow ReplaceScript(EditorProgram& program, std::string text) {
    SyncScriptTexts(program);
    if (IsOwnWork(ShownScript(program).document.text) &&
        !co_await AskQuestion("Attention",
                              "The new script takes the place of yours. Ctrl+Z in the script (F6) "
                              "brings yours back.",
                              "Replace")) {
        co_return;
    }
    TextEditor& editor = ShownScript(program);
    SelectText(editor, 0, static_cast<int>(editor.document.text.size()));
    InsertTextAtCursor(editor, text);
    MoveCursor(editor, 0);
    SyncScriptTexts(program);
    if (CurrentSession(program).game->gameRunActive) {
        ShowMessageText(program, std::string(scriptRunningMessage));
    } else {
        CompileScriptCommand(program);
    }
}

void UseTemplate(EditorProgram& program, const CommandCall& call) {
    const std::string_view name = templateFiles[call.level];
    if (const auto text = ReadScriptTemplate(program.folders.program, name)) {
        ReplaceScript(program, *text);
    } else {
        ShowMessageText(program, "The file \"data/script-templates/" + std::string(name) +
                                     ".txt\" can't be read.");
    }
}

// ---- Pieces, which have the names of their commands

std::optional<ScriptPiece> PieceOf(EditorProgram& program, const CommandCall& call) {
    const std::string name(FindCommand(call.id)->text);
    std::optional<ScriptPiece> piece = ReadScriptPiece(program.folders.program, name);
    if (!piece) {
        ShowMessageText(program, "\"data/script-pieces\" has no piece \"" + name + "\".");
    }
    return piece;
}

void PastePiece(EditorProgram& program, const CommandCall& call) {
    if (const auto piece = PieceOf(program, call)) {
        PasteScriptTemplate(program, piece->parts, piece->sectionName);
    }
}

void CopyPiece(EditorProgram& program, const CommandCall& call) {
    if (const auto piece = PieceOf(program, call)) {
        SetClipboardText(Utf8FromWindows1252(piece->parts.cursorText.value_or("")));
    }
}

// ---- Values of the scene

std::string VectorText(float x, float y, float z) {
    return FormatFixed(x, 2) + "," + FormatFixed(y, 2) + "," + FormatFixed(z, 2);
}

// Null: the user is told that there is none, or more than one.
const Object3D* SingleObject(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (scene.multiSelectMode || !current) {
        ShowMessageText(program, std::string(nothingToDoMessage));
        return nullptr;
    }
    return &ObjectOf(scene, *current);
}

void PasteObjectName(EditorProgram& program, const CommandCall&) {
    if (const Object3D* object = SingleObject(program)) {
        PasteIntoScript(program, '"' + object->name + '"');
    }
}

void PasteObjectText(EditorProgram& program, const CommandCall&) {
    const Object3D* object = SingleObject(program);
    if (object == nullptr) {
        return;
    }
    if (!CurrentScene(program).editTargetAdded || object->objectText.empty()) {
        ShowMessageText(program, std::string(nothingToDoMessage));
        return;
    }
    PasteIntoScript(program, object->objectText);
}

void PastePosition(EditorProgram& program, const CommandCall&) {
    if (const Object3D* object = SingleObject(program)) {
        const Vec3 place = StandingPosition(*object);
        PasteIntoScript(program, VectorText(place.x, place.y, place.z));
    }
}

void PasteRotation(EditorProgram& program, const CommandCall&) {
    if (const Object3D* object = SingleObject(program)) {
        const Vec3 turn = StandingRotation(*object);
        PasteIntoScript(program, VectorText(turn.x, turn.y, turn.z));
    }
}

void PasteCamera(EditorProgram& program, const CommandCall&) {
    constexpr int turn = 4096;
    const auto degrees = [](int angle) { return 360.0f * static_cast<float>(angle % turn) / turn; };
    const OrbitAngles& orbit = CurrentScene(program).orbitAngles;
    PasteIntoScript(program, VectorText(degrees(orbit.yaw), degrees(orbit.pitch), orbit.distance));
}

void PasteDayLightVector(EditorProgram& program, const CommandCall&) {
    const Vec3& direction = CurrentScene(program).lightDirection;
    PasteIntoScript(program, VectorText(direction.x, direction.y, direction.z));
}

void PasteDayLightColour(EditorProgram& program, const CommandCall&) {
    const Vec3& colour = CurrentScene(program).lightColor;
    PasteIntoScript(program, VectorText(colour.x, colour.y, colour.z));
}

void PasteAmbient(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    const Vec4& colour = call.level == 0 ? scene.ambient : scene.ambient2;
    PasteIntoScript(program, VectorText(colour.x, colour.y, colour.z));
}

void PasteLightColour(EditorProgram& program, const CommandCall&) {
    const SceneRecord& scene = CurrentScene(program);
    const int light = scene.selectedLightIndex;
    if (!scene.lightEditMode || light < 0 || light >= scene.lightCount) {
        ShowMessageText(program, std::string(nothingToDoMessage));
        return;
    }
    const Vec3& colour = scene.lights[light].fixed.color;
    PasteIntoScript(program, VectorText(colour.x, colour.y, colour.z));
}

constexpr Command rows[] = {
    {15101, "FPS auto script", Needs::Nothing, UseTemplate, 0},
    {15106, "FPS with VR auto script", Needs::Nothing, UseTemplate, 1},
    {15107, "FPS with networking auto script", Needs::Nothing, UseTemplate, 2},
    {15108, "Open World auto script", Needs::Nothing, UseTemplate, 3},
    {15103, "ShaderToy style auto script", Needs::Nothing, UseTemplate, 4},
    {15104, "Alpha-Beta auto script", Needs::Nothing, UseTemplate, 5},
    {15102, "Simple Physic auto script", Needs::Nothing, UseTemplate, 6},
    {16367, "Additionnals class auto script", Needs::Nothing, UseTemplate, 7},
    {16423, "Network class auto script", Needs::Nothing, UseTemplate, 8},
    {16368, "Dialog Load/Save class auto script", Needs::Nothing, UseTemplate, 9},
    {15105, "Module auto script", Needs::Nothing, UseTemplate, 10},

    {15300, "Init OPEN Params", Needs::Nothing, PastePiece},
    {15301, "Init OPEN No Env", Needs::Nothing, PastePiece},
    {15762, "Init Sound", Needs::Nothing, PastePiece},
    {15763, "Init Sound and MOD Player", Needs::Nothing, PastePiece},
    {15764, "Init Sound and OGG", Needs::Nothing, PastePiece},
    {15765, "Kill Sound", Needs::Nothing, PastePiece},
    {15302, "Physics", Needs::Nothing, PastePiece},
    {15303, "Dynamic Lights", Needs::Nothing, PastePiece},
    {15634, "Particles Dynamic Lights", Needs::Nothing, PastePiece},
    {15314, "Alpha Beta", Needs::Nothing, PastePiece},
    {15315, "A Star", Needs::Nothing, PastePiece},
    {15316, "Sound/Musics", Needs::Nothing, PastePiece},
    {15700, "FPS Keys", Needs::Nothing, PastePiece},
    {15701, "Collided tags", Needs::Nothing, PastePiece},
    {15702, "Fading", Needs::Nothing, PastePiece},
    {15633, "Particles QuickBalls", Needs::Nothing, PastePiece},
    {15635, "DOF", Needs::Nothing, PastePiece},
    {15719, "Animated Water + Env", Needs::Nothing, PastePiece},
    {16083, "Luminosity/Contrast", Needs::Nothing, PastePiece},
    {16239, "Volumetric Fog", Needs::Nothing, PastePiece},
    {16421, "Draw highlight", Needs::Nothing, PastePiece},
    {16438, "Manage Sprite Objects", Needs::Nothing, PastePiece},
    {16213, "Object Method Function", Needs::Nothing, PastePiece},
    {15730, "Door's Interactions", Needs::Nothing, PastePiece},
    {15731, "Object Interactions", Needs::Nothing, PastePiece},
    {16422, "Draw Sprite Object", Needs::Nothing, PastePiece},
    {15728, "Shaders Quads (clipboard)", Needs::Nothing, CopyPiece},
    {16476, "Shaders XYZ Quads (clipboard)", Needs::Nothing, CopyPiece},
    {16477, "Shaders Shadowed XYZ Quads (clipboard)", Needs::Nothing, CopyPiece},
    {15665, "Bloody", Needs::Nothing, PastePiece},
    {15666, "WaterFalls", Needs::Nothing, PastePiece},
    {15667, "Plasma", Needs::Nothing, PastePiece},
    {15668, "Fired", Needs::Nothing, PastePiece},
    {16036, "Foggy", Needs::Nothing, PastePiece},
    {16211, "Load/Play .MOVIE", Needs::Nothing, PastePiece},
    {16212, "Load/Play .GIF", Needs::Nothing, PastePiece},
    {16494, "Physics from Height Map", Needs::Nothing, PastePiece},
    {16495, "IA for Bees", Needs::Nothing, PastePiece},
    {16496, "IA for Fishes", Needs::Nothing, PastePiece},
    {15304, "Init Shaders", Needs::Nothing, PastePiece},
    {15305, "Init Shaders Env", Needs::Nothing, PastePiece},
    {15306, "Init Shaders Shadow", Needs::Nothing, PastePiece},
    {15307, "Init Shaders Env Shadow", Needs::Nothing, PastePiece},
    {15308, "Init Shaders Shadow Fourty", Needs::Nothing, PastePiece},
    {15309, "Init Shaders Env Shadow Fourty", Needs::Nothing, PastePiece},
    {15310, "Shaders Proc", Needs::Nothing, PastePiece},
    {15323, "Shaders Proc One", Needs::Nothing, PastePiece},
    {15324, "Shaders Proc Fourty", Needs::Nothing, PastePiece},
    {15311, "Clones from Added", Needs::Nothing, PastePiece},
    {15312, "Clones from World", Needs::Nothing, PastePiece},
    {15313, "Clones from Morph", Needs::Nothing, PastePiece},
    {16439, "Secondary Scene", Needs::Nothing, PastePiece},
    {16441, "Secondary Scene Shared", Needs::Nothing, PastePiece},
    {16440, "Secondary Scene Script", Needs::Nothing, PastePiece},
    {15325, "drawAdded Added", Needs::Nothing, PastePiece},
    {15326, "drawAdded World", Needs::Nothing, PastePiece},
    {15327, "drawAdded Tree", Needs::Nothing, PastePiece},
    {15328, "drawAdded Added Anim", Needs::Nothing, PastePiece},
    {15329, "drawAdded World Anim", Needs::Nothing, PastePiece},
    {15330, "drawAdded Tree Anim", Needs::Nothing, PastePiece},
    {16283, "Focus Added", Needs::Nothing, PastePiece},
    {16284, "Focus XYZ", Needs::Nothing, PastePiece},
    {16285, "Position", Needs::Nothing, PastePiece},
    {16286, "Track", Needs::Nothing, PastePiece},
    {15515, "Toggle Visible World ON", Needs::Nothing, PastePiece},
    {15516, "Toggle Visible Added ON", Needs::Nothing, PastePiece},
    {15505, "Toggle Visible World OFF", Needs::Nothing, PastePiece},
    {15506, "Toggle Visible Added OFF", Needs::Nothing, PastePiece},
    {15517, "Toggle Anim World ON", Needs::Nothing, PastePiece},
    {15518, "Toggle Anim Added ON", Needs::Nothing, PastePiece},
    {15507, "Toggle Anim World OFF", Needs::Nothing, PastePiece},
    {15508, "Toggle Anim Added OFF", Needs::Nothing, PastePiece},

    {15847, "Object Name", Needs::Nothing, PasteObjectName},
    {15848, "Object Anim Script", Needs::Nothing, PasteObjectText},
    {15704, "Selected Coordinates", Needs::Nothing, PastePosition},
    {15705, "Selected Rotation", Needs::Nothing, PasteRotation},
    {15703, "Camera Values", Needs::Nothing, PasteCamera},
    {15581, "Day Light Vector Values", Needs::Nothing, PasteDayLightVector},
    {15582, "Day Light RGB Values", Needs::Nothing, PasteDayLightColour},
    {15813, "Ambient RGB Values", Needs::Nothing, PasteAmbient, 0},
    {15814, "Interior Ambient RGB Values", Needs::Nothing, PasteAmbient, 1},
    {15815, "Selected Light RGB Values", Needs::Nothing, PasteLightColour},
};

} // namespace

std::span<const Command> ScriptTemplateCommands() {
    return rows;
}
