#include "engine/shader/glsl_programs.h"

#include <algorithm>
#include <unordered_map>

#include "engine/shader/fsr_functions.h"
#include "engine/shader/program_writer.h"
#include "engine/shader/shader_names.h"

namespace {

// ---- Words ----

constexpr std::pair<std::string_view, std::string_view> exchangedWords[] = {
    {"float2", "vec2"},
    {"float3", "vec3"},
    {"float4", "vec4"},
    {"float4x4", "mat4"},
    {"int4", "ivec4"},
    {"lerp", "mix"},
    {"frac", "fract"},
    {"rsqrt", "inversesqrt"},
    {"ddx", "dFdx"},
    {"ddy", "-dFdy"}, // the next pixel down
    {"atan2", "atan"},
    {"round", "roundEven"},
    {"static", ""},
    // The rest of the program runs on, because neighbours need what it samples.
    {"discard", "discarded = true"},
};

// Words of GLSL, and of the text around the code, that effects can use for things of their own.
constexpr std::string_view takenWords =
    "IWeights MultiTexCoord0 MultiTexCoord1 MultiTexCoord2 MultiTexCoord3 VertexColor VertexNormal "
    "VertexNormal2 VertexPosition VertexPosition2 VertexSecondaryColor discarded fragmentColor "
    "active asm attribute bvec2 bvec3 bvec4 cast centroid class common dvec2 dvec3 dvec4 enum "
    "extern external filter fixed flat fract fvec2 fvec3 fvec4 goto half highp hvec2 hvec3 hvec4 "
    "image1D image2D image3D imageCube inline input interface invariant inversesqrt ivec2 ivec3 "
    "ivec4 layout long lowp main mat2 mat2x2 mat2x3 mat2x4 mat3 mat3x2 mat3x3 mat3x4 mat4 mat4x2 "
    "mat4x3 mat4x4 mediump mix namespace noinline noperspective output packed partition precision "
    "public roundEven sampler1D sampler2D sampler2DRect sampler2DShadow sampler3D samplerCube "
    "short "
    "sizeof smooth superp template texture textureLod this union unsigned using uvec2 uvec3 uvec4 "
    "varying vec2 vec3 vec4 ";

using Words = std::unordered_map<std::string_view, std::string_view>;

Words AllWords() {
    Words words(std::begin(exchangedWords), std::end(exchangedWords));
    for (std::string_view rest = takenWords; !rest.empty();) {
        const std::string_view word = rest.substr(0, rest.find(' '));
        words[word] = {};
        rest.remove_prefix(word.size() + 1);
    }
    return words;
}

std::string GlslWord(std::string_view word) {
    static const Words words = AllWords();
    const auto found = words.find(word);
    const bool isTaken = found != words.end() && found->second.empty() && word != "static";
    if (isTaken || word.starts_with("gl_")) {
        return "effect_" + std::string(word);
    }
    return std::string(found == words.end() ? word : found->second);
}

std::string SampleText(const TextureSample& sample) {
    const std::string texture = GlslWord(sample.texture) + ", " + sample.place;
    return sample.firstLevel ? "textureLod(" + texture + ", 0.0f)" : "texture(" + texture + ")";
}

std::string VaryingName(const Interpolant& interpolant) {
    return "varying_" + std::string(interpolant.member);
}

ShaderWords VertexWords(const EffectCompilerState& state) {
    ShaderWords words{GlslWord, SampleText, {{"o.p0", "gl_Position"}}};
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        words.members.emplace_back("i." + std::string(input.member), input.attribute);
    }
    for (const Interpolant& interpolant : Interpolants()) {
        words.members.emplace_back("o." + std::string(interpolant.member),
                                   VaryingName(interpolant));
    }
    return words;
}

// Functions see the same inputs as the program, which HLSL copies for them.
ShaderWords FragmentWords() {
    const std::string position = "vec4(gl_FragCoord.xyz, 1.0f / gl_FragCoord.w)";
    ShaderWords words{
        GlslWord, SampleText, {{"o.Depth", "gl_FragDepth"}, {"i.p0", position}, {"ip0", position}}};
    for (const Interpolant& interpolant : Interpolants()) {
        const std::string member(interpolant.member);
        words.members.emplace_back("i." + member, VaryingName(interpolant));
        words.members.emplace_back("i" + member, VaryingName(interpolant));
    }
    return words;
}

// ---- Declarations ----

// What both programs start with. In HLSL a vector without length has no direction, in some drivers'
// GLSL it stays as it is.
void AddHead(ProgramWriter& writer) {
    AddLines(writer, {"#version 330", "#define saturate(x) clamp(x, 0.0f, 1.0f)",
                      "#define normalize(x) ((x) * inversesqrt(dot(x, x)))", ""});
}

void AddTextures(ProgramWriter& writer, const std::vector<std::string>& textures) {
    for (const std::string& texture : textures) {
        AddDeclaration(writer, "uniform sampler2D " + GlslWord(texture) + ";", texture);
    }
}

void AddUniforms(ProgramWriter& writer, const std::vector<EffectConstant>& constants) {
    for (const EffectConstant& constant : constants) {
        if (!constant.values.empty()) {
            continue;
        }
        const std::string type = constant.kind == ConstantKind::Matrix ? "mat4 " : "vec4 ";
        const std::string size =
            constant.arrayLength > 0 ? "[" + std::to_string(constant.arrayLength) + "]" : "";
        AddDeclaration(writer, "uniform " + type + GlslWord(constant.name) + size + ";",
                       constant.name);
    }
}

void AddDefinitions(ProgramWriter& writer, const std::vector<EffectConstant>& constants,
                    const StageProgram& program) {
    for (const EffectConstant* constant : DefinedConstants(constants, program)) {
        const std::string type = constant->kind == ConstantKind::Matrix ? "mat4" : "vec4";
        AddDeclaration(writer,
                       "const " + type + " " + GlslWord(constant->name) + " = " + type + "( " +
                           ValueText(*constant) + " );",
                       constant->name);
    }
}

void AddVaryings(ProgramWriter& writer, const EffectPass& pass, const std::string& direction) {
    for (const Interpolant& interpolant : Interpolants()) {
        if (pass.outputs & interpolant.bit) {
            AddLine(writer, direction + " vec4 " + VaryingName(interpolant) + ";");
        }
    }
    AddLine(writer, "");
}

bool Discards(const StageProgram& program) {
    const auto discards = [](const ShaderCode& code) {
        return std::ranges::any_of(
            code.lines, [](const GeneratedLine& line) { return line.text.starts_with("discard"); });
    };
    return discards(program.main) ||
           std::ranges::any_of(program.functions, discards, &TranslatedFunction::code);
}

} // namespace

ShaderText WriteGlslVertexProgram(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    const ShaderWords words = VertexWords(state);
    ProgramWriter writer{state, &words};
    AddHead(writer);
    AddTextures(writer, state.vertexTextures);
    AddUniforms(writer, state.constants);
    AddDefinitions(writer, state.constants, effectPass.vertex);
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        if (!input.attribute.empty()) {
            AddLine(writer, "in vec" + std::to_string(input.components) + " " +
                                std::string(input.attribute) + ";");
        }
    }
    AddVaryings(writer, effectPass, "out");
    if (HasBones(state)) {
        AddLines(writer, {"ivec4 WInd;", "vec4 Weights;", ""});
    }
    AddFunctions(writer, effectPass.vertex);
    AddLines(writer, {"void main(void)", "{", "gl_Position = vec4(0.0f);"});
    AddVertexBody(writer, effectPass);
    AddLine(writer, "}");
    return writer.result;
}

ShaderText WriteGlslFragmentProgram(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    const StageProgram& program = effectPass.pixel;
    const ShaderWords words = FragmentWords();
    ProgramWriter writer{state, &words};
    AddHead(writer);
    AddTextures(writer, state.textures);
    AddDefinitions(writer, state.pixelConstants, program);
    for (const std::string& vector : state.pixelVectors) {
        AddDeclaration(writer, "uniform vec4 " + GlslWord(vector) + ";", vector);
    }
    AddVaryings(writer, effectPass, "in");
    AddLine(writer, "out vec4 fragmentColor;");
    const bool discards = Discards(program);
    if (discards) {
        AddLine(writer, "bool discarded = false;");
    }
    AddLine(writer, "");
    AddFunctions(writer, program);
    for (const std::string_view line : FsrFunctionLines(program.fsr)) {
        AddCodeLine(writer, line);
    }
    AddLines(writer, {"void main(void)", "{"});
    if (state.depthOutput) {
        AddLine(writer, "gl_FragDepth = gl_FragCoord.z;");
    }
    AddRegisters(writer, program.main);
    AddLine(writer, "");
    AddCode(writer, program.main);
    if (discards) {
        AddLine(writer, "if (discarded) discard;");
    }
    AddLines(writer, {"fragmentColor = r0;", "}"});
    return writer.result;
}

std::string GlslUniformName(std::string_view name) {
    return GlslWord(name);
}
