// The effects that a scene's scripts load, and who draws with them: the quads, or the objects that
// scripts draw themselves.

#include "engine/game/draw_sequence.h"
#include "engine/game/quad_flip.h"
#include "engine/game/scene_services.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/scene_drawing.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_host.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr std::string_view noSuchFunction = "Function not referenced.";

// ---- Compiling

// Null: it is taken already, or there is none.
ScriptShader* FindFreeSlot(const ScriptCall& call) {
    ScriptShader* shader = FindShaderSlot(call, 0);
    if (shader != nullptr && shader->buffer != nullptr) {
        call.Fail("Error shader already created.");
        return nullptr;
    }
    return shader;
}

// The script gets the first line; all of it goes to a file. In players only the effect is missing.
int32_t FailCompiling(const ScriptCall& call, const std::string& message) {
    const std::string& folder = DeviceOf(call).options.logFolder;
    if (!folder.empty() &&
        !SaveTextFile(JoinPath(folder, "shader_debug.log"), message, Durability::Scratch)) {
        ReportMessage(DeviceOf(call), "shader_debug.log can't be written.");
    }
    if (HostOf(call).isPlayer) {
        ReportMessage(DeviceOf(call), "Can not compile shader: " + message);
        return 1;
    }
    return call.Fail("Can not compile shader: " + message.substr(0, message.find_first_of("\r\n")));
}

// The slot is taken from now on, also by an effect that doesn't compile.
int32_t CompileInto(const ScriptCall& call, ScriptShader& shader, std::string_view label,
                    std::string_view text, ShaderKind kind) {
    const auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, DeviceOf(call));
    buffer->name = label;
    shader.buffer = buffer;
    if (!FillVertexBufferUnitCube(*buffer)) {
        return call.Fail("Can not compile shader: out of memory");
    }
    if (const auto failure = SetEffectSource(*buffer, ShaderSourceOfKind(kind, text), kind)) {
        return FailCompiling(call, failure->text);
    }
    ResetEffectParameters(buffer.get());
    return 1;
}

template <ShaderKind kind>
int32_t CreateFromFile(ScriptCall& call) {
    ScriptShader* shader = FindFreeSlot(call);
    if (shader == nullptr) {
        return -1;
    }
    const std::string_view name = call.Text(1);
    if (DeviceOf(call).renderLogEnabled) {
        WriteRenderLog(DeviceOf(call), name);
    }
    const GameFile file = ProjectFilePath(call, 1);
    const auto bytes = ReadScriptBytes(file);
    if (!bytes && HostOf(call).isPlayer) {
        ReportMessage(DeviceOf(call), "Error file " + file.path + " not found.");
        return 1;
    }
    if (!bytes) {
        return call.Fail("Error file " + file.path + " not found.");
    }
    const std::string text(bytes->begin(), bytes->end());
    const int32_t result = CompileInto(call, *shader, name, text.c_str(), kind);
    if (result == 1) {
        shader->name = name;
        SceneRunShare<ScriptShaderKinds>(CurrentScene(call)).ofSlot[call.Int(0)] = kind;
    }
    return result;
}

template <ShaderKind kind>
int32_t CreateFromText(ScriptCall& call) {
    ScriptShader* shader = FindFreeSlot(call);
    if (shader == nullptr) {
        return -1;
    }
    // The lines of files count from 0, as the shader editor shows them, those of texts from 1.
    const std::string text = "\n" + std::string(call.Text(1));
    const int32_t result = CompileInto(call, *shader, "Shader from String", text, kind);
    if (result == 1) {
        shader->name = "ShaderString" + std::to_string(call.Int(0));
    }
    return result;
}

// ---- Freeing. Whatever still draws with an effect keeps it.

int32_t FreeShader(ScriptCall& call) {
    ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    *shader = {};
    return 0;
}

int32_t FreeAllShaders(ScriptCall& call) {
    CurrentScene(call).scriptShaders = {};
    return 0;
}

// ---- The quads

int32_t SetQuadShader(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    Set2DBatchEffect(DeviceOf(call), shader->buffer);
    return 0;
}

int32_t ResetQuadShader(ScriptCall& call) {
    Set2DBatchEffect(DeviceOf(call), nullptr);
    return 0;
}

int32_t SetQuadFlip(ScriptCall& call) {
    ThreadShare<QuadFlip>(call).showsTargetsFlipped = call.Int(0) == 0;
    return 0;
}

int32_t ShareEqualShaders(ScriptCall& call) {
    DeviceOf(call).autoCloneShaders = call.Int(0) == 1;
    return 0;
}

// ---- The objects that scripts draw

template <const ScriptFunction* (*findFunction)(const ScriptCall&, int)>
int32_t SetDrawShader(ScriptCall& call) {
    const ScriptShader* shader = ElementAt(call, 0, CurrentScene(call).scriptShaders);
    if (shader == nullptr) {
        return -1;
    }
    if (shader->buffer == nullptr) {
        return 0;
    }
    const ScriptFunction* function = findFunction(call, 1);
    if (function == nullptr) {
        return call.Fail(noSuchFunction);
    }
    DrawSequence& draw = ThreadShare<DrawSequence>(call);
    draw.drawShaderSlot = call.Int(0);
    draw.drawShaderFunction = function;
    return 0;
}

constexpr ScriptHandler deviceHandlers[] = {
    {"createShader", CreateFromFile<shaderOwnFormat>},
    {"createShaderNormal", CreateFromFile<shaderNormal>},
    {"createShaderMorph", CreateFromFile<shaderMorph>},
    {"createShaderTree", CreateFromFile<shaderTree>},
    {"createShaderQuads", CreateFromFile<shaderQuads>},
    {"createShaderFromString", CreateFromText<shaderOwnFormat>},
    {"createShaderFromStringNormal", CreateFromText<shaderNormal>},
    {"createShaderFromStringMorph", CreateFromText<shaderMorph>},
    {"createShaderFromStringTree", CreateFromText<shaderTree>},
    {"createShaderFromStringQuads", CreateFromText<shaderQuads>},
    {"freeShader", FreeShader},
    {"freeAllShaders", FreeAllShaders},
    {"setQuadShader", SetQuadShader},
    {"resetQuadShader", ResetQuadShader},
    {"AutomaticallyCloneShaders", ShareEqualShaders},
};

constexpr ScriptHandler handlers[] = {
    {"setQuadFlip", SetQuadFlip},
    {"drawAddedSetShader", SetDrawShader<NamedFunction>},
    {"drawTreeSetShader", SetDrawShader<NamedFunction>},
    {"drawWorldSetShader", SetDrawShader<NamedFunction>},
    {"drawCloneSetShader", SetDrawShader<NamedFunction>},
    {"drawAddedSetShaderPtr", SetDrawShader<PointedFunction>},
    {"drawTreeSetShaderPtr", SetDrawShader<PointedFunction>},
    {"drawWorldSetShaderPtr", SetDrawShader<PointedFunction>},
};

} // namespace

void BindShadersShaderTableFunctions(Session& session) {
    BindHandlers(session, deviceHandlers, Gate::Device);
    BindHandlers(session, handlers);
}
