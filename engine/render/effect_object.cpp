#include "engine/render/effect_object.h"

#include <algorithm>
#include <cstring>

#include "engine/shader/effect_state.h"
#include "engine/shader/hlsl_programs.h"
#include "platform/basics/text_numbers.h"
#include "platform/shaders/hlsl.h"

namespace {

// By DeviceParameter.
constexpr std::string_view deviceParameterNames[] = {
    "WORLD",     "VIEWPROJ",  "MODEL",       "VIEW",    "PROJ",       "WORLDVIEW", "ALPHA",
    "PARAM",     "PSIZE",     "Eye",         "CAMERA",  "MATLIGHT",   "VECLIGHT",  "VECLIGHT2",
    "AMBIENT",   "FactorMap", "Interpolant", "POWER",   "Light",      "VAR",       "PROJNEARPLANE",
    "vecLight1", "vecLight2", "vecLight3",   "vecVar1", "vecVar2",    "vecVar3",   "LIGHT1",
    "LIGHT2",    "LIGHT3",    "LIGHT4",      "LIGHT5",  "LIGHT6",     "LIGHT7",    "LIGHT8",
    "COUL1",     "COUL2",     "COUL3",       "COUL4",   "COUL5",      "COUL6",     "COUL7",
    "COUL8",     "Tex",       "Tex1",        "Tex2",    "Env",        "lightmap",  "tex",
    "vectors",   "bump",      "displace",    "horizon", "REFLEC",     "VSParams",  "PSParams",
    "Ambient",   "Color",     "Attenuation", "Range",   "value_coef", "LightDir",  "MULTI",
    "FALLOFF",   "LIGHTPOS",  "REF",         "REF1",    "REF2",       "REF3",      "REF4",
    "Radius",    "Factor",    "PALETTE",     "Camera",  "Bump",       "Overbright"};
static_assert(std::size(deviceParameterNames) == static_cast<size_t>(DeviceParameter::Count));

// ---- Compiling

// "0012\ttext" for each line, or the lines alone, with the line ends of text boxes.
std::string NumberLines(std::string_view text, bool numbered) {
    std::string result;
    for (int line = 1; !text.empty(); line++) {
        const size_t end = std::min(text.find('\n'), text.size());
        if (numbered) {
            const std::string number = std::to_string(line);
            result += std::string(4 - std::min<size_t>(number.size(), 4), '0') + number + "\t";
        }
        result += text.substr(0, end);
        result += "\r\n";
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return result;
}

// The line that a compiler's message "(line,column): text" names.
int MessageLine(std::string_view messages) {
    const size_t start = messages.find('(');
    return start == messages.npos ? -1 : ParseInt(messages.substr(start + 1));
}

EffectFailure MakeFailure(const ShaderText& source, const std::string& messages) {
    EffectFailure failure;
    failure.line = MapGeneratedLineToScript(source, MessageLine(messages));
    failure.text = "Error in line (owner script) : " + std::to_string(failure.line) + "\n" +
                   NumberLines(messages, false) + "\n" + NumberLines(source.text, true) + "\n";
    return failure;
}

std::unique_ptr<GpuShader> CompileStage(GpuDevice& gpu, const std::string& cacheFolder,
                                        ShaderStage stage, int pass, const ShaderText& source,
                                        EffectFailure& failure) {
    const char* name = stage == ShaderStage::Vertex ? "RenderPassVS" : "RenderPassPS";
    const CompiledHlsl compiled =
        CompileHlsl({stage, source.text, name + std::to_string(pass)}, cacheFolder);
    if (compiled.spirv.empty()) {
        failure = MakeFailure(source, compiled.messages);
        return nullptr;
    }
    std::unique_ptr<GpuShader> shader = gpu.CreateShader(compiled.spirv);
    if (shader == nullptr) {
        failure = MakeFailure(source, "The graphics driver refuses the shader.");
    }
    return shader;
}

// ---- Parameters

void AddTextures(EffectObject& effect, const std::vector<std::string>& names, bool inPixelShader) {
    for (size_t i = 0; i < names.size(); i++) {
        effect.parameters.push_back(
            {&effect, names[i], ParameterKind::Texture, inPixelShader, static_cast<int>(i)});
    }
}

// Constants lie in the buffers as the shaders declare them, vectors in steps of four floats.
void AddParameters(EffectObject& effect, const EffectCompilerState& state) {
    for (const EffectConstant& constant : state.constants) {
        if (constant.values.empty()) {
            const bool isMatrix = constant.kind == ConstantKind::Matrix;
            const int place = 4 * constant.firstRegister;
            effect.parameters.push_back({&effect, constant.name,
                                         isMatrix ? ParameterKind::Matrix : ParameterKind::Vector,
                                         false, place, std::max(constant.arrayLength, 1)});
            effect.vertex.constants.resize(place + 4 * ConstantRegisters(constant));
        }
    }
    for (const std::string& name : state.pixelVectors) {
        const int place = static_cast<int>(effect.pixel.constants.size());
        effect.parameters.push_back({&effect, name, ParameterKind::Vector, true, place});
        effect.pixel.constants.resize(place + 4);
    }
    AddTextures(effect, state.textures, true);
    AddTextures(effect, state.vertexTextures, false);
}

void FindShortcuts(EffectObject& effect) {
    for (size_t i = 0; i < effect.deviceParameters.size(); i++) {
        effect.deviceParameters[i] = FindEffectParameter(effect, deviceParameterNames[i]);
    }
    std::array<int, 256> uses{};
    const auto letter = [](const EffectParameterHandle& each) {
        return static_cast<uint8_t>(each.name[0]);
    };
    for (const EffectParameterHandle& each : effect.parameters) {
        uses[letter(each)] += each.kind != ParameterKind::Texture;
    }
    for (EffectParameterHandle& each : effect.parameters) {
        if (uses[letter(each)] == 1 && !each.inPixelShader) {
            if (each.kind == ParameterKind::Vector) {
                effect.vectorByLetter[letter(each)] = &each;
            } else if (each.kind == ParameterKind::Matrix) {
                effect.matrixByLetter[letter(each)] = &each;
            }
        }
        if (each.kind == ParameterKind::Texture) {
            each.texels = FindEffectParameter(effect, each.name + "Texels");
        }
    }
}

// ---- Values

EffectStageValues& StageOf(const EffectParameterHandle& parameter) {
    return parameter.inPixelShader ? parameter.effect->pixel : parameter.effect->vertex;
}

void SetConstants(EffectParameterHandle* parameter, ParameterKind kind, int first, const void* data,
                  size_t elements) {
    if (parameter == nullptr || parameter->kind != kind || first < 0 ||
        first + elements > static_cast<size_t>(parameter->count)) {
        return;
    }
    const size_t floats = kind == ParameterKind::Matrix ? 16 : 4;
    EffectStageValues& stage = StageOf(*parameter);
    float* place = stage.constants.data() + parameter->place + first * floats;
    const size_t bytes = elements * floats * sizeof(float);
    if (std::memcmp(place, data, bytes) != 0) {
        std::memcpy(place, data, bytes);
        stage.constantsChanged = true;
    }
}

} // namespace

std::shared_ptr<EffectObject> CreateEffectObject(std::shared_ptr<const EffectCompilerState> state,
                                                 GpuDevice& gpu, const std::string& cacheFolder,
                                                 EffectFailure& failure) {
    auto effect = std::make_shared<EffectObject>();
    effect->compilerState = std::move(state);
    if (!RebuildEffectShaders(*effect, gpu, cacheFolder, failure)) {
        return nullptr;
    }
    AddParameters(*effect, *effect->compilerState);
    FindShortcuts(*effect);
    return effect;
}

bool RebuildEffectShaders(EffectObject& effect, GpuDevice& gpu, const std::string& cacheFolder,
                          EffectFailure& failure) {
    const EffectCompilerState& state = *effect.compilerState;
    std::vector<EffectPassProgram> passes(state.passes.size());
    for (int pass = 0; EffectPassProgram & program : passes) {
        const ShaderText vertexText = WriteHlslVertexShader(state, pass);
        const ShaderText pixelText = WriteHlslPixelShader(state, pass);
        program.vertexShader =
            CompileStage(gpu, cacheFolder, ShaderStage::Vertex, pass, vertexText, failure);
        if (program.vertexShader == nullptr) {
            return false;
        }
        program.pixelShader =
            CompileStage(gpu, cacheFolder, ShaderStage::Pixel, pass, pixelText, failure);
        if (program.pixelShader == nullptr) {
            return false;
        }
        pass++;
    }
    effect.passes = std::move(passes);
    for (EffectStageValues* stage : {&effect.vertex, &effect.pixel}) {
        stage->constantsChanged = true;
        stage->input = {};
        stage->textures = {};
    }
    return true;
}

EffectParameterHandle* FindEffectParameter(EffectObject& effect, std::string_view name) {
    const auto found = std::ranges::find(effect.parameters, name, &EffectParameterHandle::name);
    return found == effect.parameters.end() ? nullptr : &*found;
}

void SetParameterVector(EffectParameterHandle* parameter, const Vec4& value) {
    SetConstants(parameter, ParameterKind::Vector, 0, &value, 1);
}

void SetParameterMatrix(EffectParameterHandle* parameter, const Mat4& value) {
    SetConstants(parameter, ParameterKind::Matrix, 0, &value, 1);
}

void SetParameterVectorArray(EffectParameterHandle* parameter, int first,
                             std::span<const Vec4> values) {
    SetConstants(parameter, ParameterKind::Vector, first, values.data(), values.size());
}

void SetParameterMatrixArray(EffectParameterHandle* parameter, int first,
                             std::span<const Mat4> values) {
    SetConstants(parameter, ParameterKind::Matrix, first, values.data(), values.size());
}

void SetParameterTexture(EffectParameterHandle* parameter,
                         const std::shared_ptr<const GpuTexture>& texture) {
    if (parameter == nullptr || parameter->kind != ParameterKind::Texture) {
        return;
    }
    EffectStageValues& stage = StageOf(*parameter);
    if (stage.textures[parameter->place] != texture) {
        stage.textures[parameter->place] = texture;
        stage.input.textures[parameter->place] = texture.get();
        const float width = texture == nullptr ? 0 : static_cast<float>(texture->width);
        const float height = texture == nullptr ? 0 : static_cast<float>(texture->height);
        SetParameterVector(parameter->texels, texture == nullptr
                                                  ? Vec4()
                                                  : Vec4{width, height, 1 / width, 1 / height});
    }
}

void CommitEffectConstants(EffectObject& effect, GpuDevice& gpu, uint64_t part) {
    for (EffectStageValues* stage : {&effect.vertex, &effect.pixel}) {
        if (!stage->constants.empty() && (stage->constantsChanged || stage->part != part)) {
            stage->input.constants = gpu.PushData(std::as_bytes(std::span(stage->constants)));
            stage->constantsChanged = false;
            stage->part = part;
        }
    }
}
