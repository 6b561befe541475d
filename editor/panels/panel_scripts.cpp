#include "editor/panels/panel_scripts.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "editor/panel_kit/panels.h"
#include "editor/projects/game_commands.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/script/auxiliary_programs.h"
#include "engine/script/call.h"
#include "engine/script/script_file.h"
#include "engine/session/session.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr size_t mostPanelScripts = 16;
constexpr int panelVariables = 16; // of a program, and of each of its functions

struct PanelScript {
    std::unique_ptr<ScriptProgram> program;
    EditorPanel* panel = nullptr;
};

// The program's share.
struct PanelScripts {
    ScriptState state;
    std::optional<AuxiliaryLanguage> language; // when there is a script
    std::vector<std::unique_ptr<PanelScript>> scripts;
    EditorPanel* current = nullptr; // that the running script builds, or whose button was pressed
};

EditorProgram& ProgramOf(const ScriptCall& call) {
    return *call.session->editor->program;
}

EditorPanel& PanelOf(const ScriptCall& call) {
    return *ProgramOf(call).shares.Get<PanelScripts>().current;
}

// ---- Building and changing the panel

int32_t TakeClick(ScriptCall& call) {
    EditorInput& input = ProgramOf(call).input;
    input.pressed[leftButton] = input.mouseButtons[leftButton] = false;
    return 0;
}

int32_t InitPanel(ScriptCall& call) {
    PanelOf(call).title = ToUtf8(call.Text(0));
    return 0;
}

int32_t AddItem(ScriptCall& call) {
    AddPanelItemMasked(PanelOf(call), ToUtf8(call.Text(0)), call.Int(1), call.Int(2));
    return 0;
}

int32_t AddValueItem(ScriptCall& call) {
    AddPanelValueItem(PanelOf(call), ToUtf8(call.Text(0)), call.Int(1), call.Int(2), call.Int(3),
                      call.Int(4), call.Int(5));
    return 0;
}

int32_t ModifyItem(ScriptCall& call) {
    if (PanelItem* item = FindPanelItem(PanelOf(call), call.Int(0))) {
        item->value = call.Int(1);
        item->param1 = call.Int(2);
        item->param2 = call.Int(3);
        item->param3 = call.Int(4);
    }
    return 0;
}

int32_t GetItemValue(ScriptCall& call) {
    const PanelItem* item = FindPanelItem(PanelOf(call), call.Int(0));
    if (item == nullptr) {
        return 0;
    }
    const int values[] = {item->value, item->param1, item->param2, item->param3};
    const int index = call.Int(1);
    return index >= 0 && index < std::ssize(values) ? values[index] : 0;
}

// ---- The current added object

Object3D* CurrentAddedMesh(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(ProgramOf(call));
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && current->added ? &ObjectOf(scene, *current) : nullptr;
}

int32_t PutTextBefore(ScriptCall& call) {
    if (Object3D* mesh = CurrentAddedMesh(call)) {
        mesh->objectText = ToUtf8(call.Text(0)) + "\r\n" + mesh->objectText;
    }
    return 0;
}

int32_t PutTextBehind(ScriptCall& call) {
    if (Object3D* mesh = CurrentAddedMesh(call)) {
        const std::string text = ToUtf8(call.Text(0));
        mesh->objectText =
            mesh->objectText.empty() ? text + "\r\n" : mesh->objectText + "\r\n" + text;
    }
    return 0;
}

int32_t ClearText(ScriptCall& call) {
    if (Object3D* mesh = CurrentAddedMesh(call)) {
        mesh->objectText.clear();
    }
    return 0;
}

int32_t SetStatus(ScriptCall& call) {
    if (Object3D* mesh = CurrentAddedMesh(call)) {
        mesh->status = call.Int(0);
    }
    return 0;
}

int32_t SetPhysicsShape(ScriptCall& call) {
    constexpr int lastShape = 6;
    if (call.Int(0) < 0 || call.Int(0) > lastShape) {
        return call.Fail("There is no such kind of prop.");
    }
    SceneRecord& scene = CurrentScene(ProgramOf(call));
    if (CurrentAddedMesh(call) != nullptr) {
        AddedObjectState& state = scene.addedStates[CurrentObject(scene)->index];
        state.scriptTag = static_cast<uint8_t>(call.Int(0));
    }
    return 0;
}

// ---- The editor

int32_t DoNothing(ScriptCall&) {
    return 0;
}

int32_t SendCommand(ScriptCall& call) {
    PostCommand(ProgramOf(call), call.Int(0));
    return 0;
}

constexpr ScriptNameEntry constants[] = {
    {"COMMAND", ScriptKind::Int, 0, false},
    {"PARAM", ScriptKind::Int, 0, false},

    {"PROP_TEXT", ScriptKind::Int, PROP_TEXT},
    {"PROP_BUTTON", ScriptKind::Int, PROP_BUTTON},
    {"PROP_SEPARATOR", ScriptKind::Int, PROP_SEPARATOR},
    {"PROP_3BUTTONS", ScriptKind::Int, PROP_3BUTTONS},
    {"PROP_2BUTTONS", ScriptKind::Int, PROP_2BUTTONS},
    {"PROP_CTEXT", ScriptKind::Int, PROP_CTEXT},
    {"PROP_CSTEXT", ScriptKind::Int, PROP_CSTEXT},
    {"PROP_BUTTON_CHECK", ScriptKind::Int, PROP_BUTTON_CHECK},
    {"PROP_3BUTTONS_CHECK", ScriptKind::Int, PROP_3BUTTONS_CHECK},
    {"PROP_2BUTTONS_CHECK", ScriptKind::Int, PROP_2BUTTONS_CHECK},
    {"PROP_SLIDER", ScriptKind::Int, PROP_SLIDER},
    {"PROP_SWITCH", ScriptKind::Int, PROP_SWITCH},

    {"PANEL_OBJNULL", ScriptKind::Int, PANEL_OBJNULL},
    {"PANEL_WORLD", ScriptKind::Int, PANEL_WORLD},
    {"PANEL_SELECTFACES", ScriptKind::Int, PANEL_SELECTFACES},
    {"PANEL_SELECTVERTEX", ScriptKind::Int, PANEL_SELECTVERTEX},
    {"PANEL_LIGHTS", ScriptKind::Int, PANEL_LIGHTS},
    {"PANEL_ADDED", ScriptKind::Int, PANEL_ADDED},
    {"PANEL_NKEYS", ScriptKind::Int, PANEL_NKEYS},
    {"PANEL_OBJ", ScriptKind::Int, PANEL_OBJ},
    {"PANEL_SELPREV", ScriptKind::Int, PANEL_SELPREV},
    {"PANEL_MAPPEREDIT", ScriptKind::Int, PANEL_MAPPEREDIT},
    {"PANEL_SPRAY", ScriptKind::Int, PANEL_SPRAY},
    {"PANEL_BONES", ScriptKind::Int, PANEL_BONES},
    {"PANEL_NODING", ScriptKind::Int, PANEL_NODING},
    {"PANEL_NOTBONES", ScriptKind::Int, PANEL_NOTBONES},
    {"PANEL_SPRAYBUMP", ScriptKind::Int, PANEL_SPRAYBUMP},
    {"PANEL_VOID", ScriptKind::Int, PANEL_VOID},

    {"EMPTY", ScriptKind::Int, 0},
    {"PLAIN", ScriptKind::Int, 1},
    {"EXTERIOR", ScriptKind::Int, 2},
    {"PROJECT", ScriptKind::Int, 55},

    {"BREAKABLE", ScriptKind::Int, 0},
    {"UNBREAKABLE", ScriptKind::Int, 1},
    {"FIXED", ScriptKind::Int, 2},
    {"GLASS", ScriptKind::Int, 4},

    {"BOX", ScriptKind::Int, 0},
    {"CYL_X", ScriptKind::Int, 1},
    {"CYL_Y", ScriptKind::Int, 2},
    {"CYL_Z", ScriptKind::Int, 3},
    {"SPHERE", ScriptKind::Int, 4},
    {"MESH", ScriptKind::Int, 5},
    {"FULLMESH", ScriptKind::Int, 6},

    {"PI", ScriptKind::Float, 3.1415925},
};

constexpr ScriptApiEntry ownFunctions[] = {
    {"int ok()", TakeClick},
    {"int init(char *name)", InitPanel},
    {"int add(char *name,int type,int drawing)", AddItem},
    {"int add(char *name,int type,int var,int range0,int range1,int drawing)", AddValueItem},
    {"int modify(int index,int act,int st1,int st2,int st3)", ModifyItem},
    {"int getValue(int index,int value)", GetItemValue},
    {"int AddAddedStringAtBegin(char *str)", PutTextBefore},
    {"int ResetAddedString()", ClearText},
    {"int AddAddedString(char *str)", PutTextBehind},
    {"int SetAddedStatus(int n)", SetStatus},
    {"int SetAddedProp(int n)", SetPhysicsShape},
    {"int Do(int fn_id)", DoNothing},
    {"int SendMessage(int msg_id)", SendCommand},
};

// Those that do here what they do in games.
constexpr std::string_view gameFunctions[] = {
    "GenScriptDo",
    "GenScriptClean",
    "GenScriptAdd",
    "newObject",
    "newObjectWorld",
    "newObjectAdded",
    "modifyObject",
    "newSphere",
    "newCube",
    "newGrid",
    "newTore",
    "selectObject",
    "selectWorldObject",
    "setTagShadow",
    "getnbVertices",
    "getnbFaces",
    "setStatus",
    "getWeight",
    "getIndex",
    "setWeight",
    "setIndex",
    "inverseOrientation",
    "setEnvMap",
    "getNormalFace",
    "getFaceV0",
    "getFaceV1",
    "getFaceV2",
    "getVertex",
    "getNormal",
    "getMap",
    "getVertexMap",
    "setVertice",
    "setVertex",
    "relaxation",
    "relaxationMesh",
    "relaxationMeshMelt",
    "setVerticeMap",
    "setVertexMap",
    "setFace",
    "setFaceQuad",
    "setFaceRef",
    "setFaceTag",
    "setFaceTexture",
    "setFaceTexture2",
    "getFaceTexture",
    "getFaceTexture2",
    "prepareObject",
    "default",
    "backupObject",
    "retrieveObject",
    "calculateNormals",
    "tagCoplanar",
    "tagRecurs",
    "tesselate",
    "centered",
    "boundCentered",
    "tesselateSelected",
    "RTPatch",
    "setName",
    "initKeys",
    "setVertexKey",
    "resetTag",
    "getTag",
    "getRef",
    "setCoo",
    "setRot",
};

// The handlers stay behind their gates, which they count on.
void AddGameFunctions(ScriptApi& api, const ScriptApi& game) {
    for (const std::string_view name : gameFunctions) {
        const ScriptFunction& source = game.functions[game.functionIndices.at(name)];
        const ScriptApiEntry entry = {source.signature, source.callMode};
        AddScriptFunctions(api, {&entry, 1});
        ScriptFunction& added = api.functions.back();
        added.intHandler = source.intHandler;
        added.floatHandler = source.floatHandler;
        added.gatedIntHandler = source.gatedIntHandler;
        added.gatedFloatHandler = source.gatedFloatHandler;
    }
}

AuxiliaryLanguage& LanguageOf(EditorProgram& program) {
    PanelScripts& panels = program.shares.Get<PanelScripts>();
    if (!panels.language) {
        panels.language.emplace(constants, ownFunctions, panelVariables);
        AddGameFunctions(panels.language->api, CurrentSession(program).script->api);
        panels.state.log = [&program](std::string_view line) {
            PrintScriptDebug(*CurrentSession(program).script, line);
        };
    }
    return *panels.language;
}

void RunPanelFunction(EditorProgram& program, const PanelScript& script,
                      const ScriptFunction& function) {
    PanelScripts& panels = program.shares.Get<PanelScripts>();
    UpdateGameHost(program);
    panels.current = script.panel;
    ScriptContext context(panels.state, &CurrentSession(program));
    RunScriptFunction(context, function);
    if (context.failed) {
        ShowMessageText(program, "Runtime Error in Script\n\n" + script.panel->title + ", line " +
                                     std::to_string(context.scriptErrorLine) + ": " +
                                     context.scriptErrorMessage);
    }
}

void RunPanelLoop(EditorProgram& program, const PanelScript& script, int command, int part) {
    ScriptNames& names = LanguageOf(program).names;
    NamedInt(names, "COMMAND") = command & 255;
    NamedInt(names, "PARAM") = std::max(part - 1, 0); // panels count the buttons of a row from 1
    RunPanelFunction(program, script, *script.program->LOOP);
}

std::vector<std::string> FindPanelFiles(std::string_view folder) {
    std::vector<std::string> paths;
    const std::string panels = ResolvePath("Panels", folder);
    for (const FolderEntry& entry : ListFolder(panels).value_or(std::vector<FolderEntry>())) {
        if (!entry.isFolder && FileExtensionUpper(entry.name) == "PANEL") {
            paths.push_back(JoinPath(panels, entry.name));
        }
    }
    std::ranges::sort(paths);
    return paths;
}

} // namespace

void AddPanelScript(EditorProgram& program, std::string_view text, std::string title) {
    PanelScripts& panels = program.shares.Get<PanelScripts>();
    EditorPanel& panel = NewPanel(Panels(program));
    panel.title = std::move(title);
    panel.scriptPanel = true;
    AuxiliaryProgram compiled = CompileAuxiliaryProgram(LanguageOf(program), panels.state, text);
    if (compiled.program == nullptr) {
        for (const std::string& error : compiled.errors) {
            AddPanelItem(panel, ToUtf8(error), PROP_TEXTBLOCK);
        }
        return;
    }
    panels.scripts.push_back(
        std::make_unique<PanelScript>(PanelScript{std::move(compiled.program), &panel}));
    const PanelScript& script = *panels.scripts.back();
    if (script.program->OPEN != nullptr) {
        RunPanelFunction(program, script, *script.program->OPEN);
    }
    if (script.program->LOOP != nullptr) {
        panel.scriptLoop = [&program, &script](int command, int part) {
            RunPanelLoop(program, script, command, part);
        };
    }
}

void LoadPanelScripts(EditorProgram& program) {
    std::vector<std::string> paths = FindPanelFiles(program.folders.program);
    for (const std::string& path : FindPanelFiles(program.folders.data)) {
        paths.push_back(path);
    }
    paths.resize(std::min(paths.size(), mostPanelScripts));
    for (const std::string& path : paths) {
        if (const auto text = ReadScriptFile(path)) {
            AddPanelScript(program, *text, FileNameOfPath(path));
        }
    }
}
