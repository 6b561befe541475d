#include "engine/shader/metal_programs.h"

#include <algorithm>
#include <unordered_map>

#include "engine/shader/fsr_functions.h"
#include "engine/shader/program_writer.h"
#include "engine/shader/shader_names.h"

namespace {

std::string Number(size_t number) {
    return std::to_string(number);
}

// ---- Words ----

std::string MetalWord(std::string_view word) {
    static const std::unordered_map<std::string_view, std::string_view> words = {
        {"lerp", "mix"},
        {"frac", "fract"},
        {"ddx", "dfdx"},
        {"ddy", "dfdy"},
        {"static", ""},
        {"discard", "discard_fragment()"},
        {"degrees", "57.2957795f * "},
        {"radians", "0.0174532925f * "},
    };
    const auto found = words.find(word);
    return std::string(found == words.end() ? word : found->second);
}

std::string SampleText(const TextureSample& sample) {
    const char* sampler = sample.firstLevel && !sample.inVertexProgram ? "s1" : "s0";
    return "float4(" + std::string(sample.texture) + ".sample(" + sampler + ", " + sample.place +
           "))";
}

// Vertices are packed: "indexed.v3" has to become a vector first. The second key of an animation
// lies in a buffer of its own.
ShaderWords VertexWords(const EffectCompilerState& state) {
    ShaderWords words{MetalWord, SampleText, {}, true};
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        const std::string member(input.member);
        const bool isSecond = input.semantic.ends_with('1') && (state.vertexFormat & vertexMorph);
        const std::string place = (isSecond ? "indexed2." : "indexed.") + member;
        const bool isPosition = input.semantic.starts_with("POSITION");
        words.members.emplace_back(
            "i." + member, isPosition ? "float4(float3(" + place + "),1.0)"
                                      : "float" + Number(input.components) + "(" + place + ")");
    }
    for (const EffectConstant& constant : state.constants) {
        if (constant.values.empty()) {
            words.members.emplace_back(constant.name, "cb." + constant.name);
        }
    }
    return words;
}

ShaderWords PixelWords(const EffectCompilerState& state) {
    ShaderWords words{MetalWord, SampleText, {{"i.p0", "pixel.p0"}, {"ip0", "pixel.p0"}}, true};
    for (const Interpolant& interpolant : Interpolants()) {
        const std::string member(interpolant.member);
        words.members.emplace_back("i." + member, "pixel." + member);
        words.members.emplace_back("i" + member, "pixel." + member);
    }
    for (const EffectConstant& constant : state.pixelConstants) {
        const std::string name = PixelConstantName(state, constant.name);
        const bool isMatrix = constant.kind == ConstantKind::Matrix;
        words.members.emplace_back(
            constant.name,
            isMatrix ? "float4x4(" + name + "A," + name + "B," + name + "C," + name + "D)" : name);
    }
    for (const std::string& vector : state.pixelVectors) {
        words.members.emplace_back(vector, "ps." + vector);
    }
    return words;
}

// ---- Declarations ----

void AddConstantStructures(ProgramWriter& writer) {
    AddLines(writer, {"struct constants_t", "{"});
    for (const EffectConstant& constant : writer.state.constants) {
        if (constant.values.empty()) {
            const bool isMatrix = constant.kind == ConstantKind::Matrix;
            const std::string size =
                constant.arrayLength > 0 ? "[" + Number(constant.arrayLength) + "]" : "";
            AddDeclaration(
                writer,
                (isMatrix ? "simd::float4x4 " : "simd::float4 ") + constant.name + size + ";",
                constant.name);
        }
    }
    AddLines(writer, {"};", ""});
    if (!writer.state.pixelVectors.empty()) {
        AddLines(writer, {"struct constants_ps", "{"});
        for (const std::string& vector : writer.state.pixelVectors) {
            AddDeclaration(writer, "simd::float4 " + vector + ";", vector);
        }
        AddLines(writer, {"};", ""});
    }
}

// The vertex format's words, and the input structures, packed as the buffers are.
void AddFormatComment(ProgramWriter& writer) {
    constexpr std::pair<int, std::string_view> words[] = {
        {vertexPosition, " XYZ"},    {vertexBlend, " BLEND"},       {vertexNormal, " NORMAL"},
        {vertexDiffuse, " DIFFUSE"}, {vertexSpecular, " SPECULAR"}, {vertexTexture0, " TEX0"},
        {vertexTexture1, " TEX1"},   {vertexTexture2, " TEX2"},     {vertexTexture3, " TEX3"},
    };
    std::string comment = "// VERTEXBUFFER FORMAT : ";
    const int format = writer.state.vertexFormat;
    for (const auto& [bit, word] : words) {
        comment += format & bit && !(format & vertexMorph) ? word : "";
    }
    AddLines(writer, {comment + (format & vertexMorph ? " MORPH" : ""), ""});
}

void AddInputStructures(ProgramWriter& writer) {
    const std::vector<VertexInput> inputs = VertexInputs(writer.state.vertexFormat);
    const bool isMorph = writer.state.vertexFormat & vertexMorph;
    const size_t half = isMorph ? inputs.size() / 2 : inputs.size();
    for (size_t i = 0; i < inputs.size(); i++) {
        if (i % half == 0) {
            AddLines(writer, {"typedef struct", "{"});
        }
        const bool isPosition = inputs[i].semantic.starts_with("POSITION");
        AddLine(writer, "packed_float" + Number(isPosition ? 3 : inputs[i].components) + " " +
                            std::string(inputs[i].member) + ";");
        if (i % half == half - 1) {
            AddLines(writer, {"} VS_INPUT" + (isMorph ? Number(1 + i / half) : "") + ";", ""});
        }
    }
}

void AddOutputStructure(ProgramWriter& writer, size_t pass) {
    AddLines(writer, {"typedef struct", "{", "float4 p0 [[position]];"});
    for (const Interpolant& interpolant : Interpolants()) {
        if (writer.state.passes[pass].outputs & interpolant.bit) {
            AddLine(writer, "float4 " + std::string(interpolant.member) + ";");
        }
    }
    AddLines(writer, {"} VS_OUTPUT" + Number(pass) + ";", ""});
}

// Only vectors can be defined outside of functions: a matrix is put together from its rows where it
// is read, see PixelWords.
void AddDefinition(ProgramWriter& writer, const EffectConstant& constant, const std::string& name) {
    if (constant.kind != ConstantKind::Matrix) {
        AddDeclaration(writer, "constant float4 " + name + " = { " + ValueText(constant) + " };",
                       constant.name);
        return;
    }
    for (size_t row = 0; row < 4; row++) {
        const auto first = constant.values.begin() + static_cast<ptrdiff_t>(4 * row);
        AddDefinition(writer, {.name = constant.name, .values = {first, first + 4}},
                      name + "ABCD"[row]);
    }
}

void AddDefinitions(ProgramWriter& writer) {
    const EffectCompilerState& state = writer.state;
    for (const EffectConstant* constant : VertexDefinitions(state)) {
        AddDefinition(writer, *constant, constant->name);
    }
    for (const EffectConstant* constant : PixelDefinitions(state)) {
        AddDefinition(writer, *constant, PixelConstantName(state, constant->name));
    }
    AddLine(writer, "");
}

// ---- Programs ----

// Metal has no globals: the function of a pass gets all that its program reads, and hands it to a
// structure whose members the program and its functions are.
struct Resource {
    std::string type;      // "texture2d<float> "
    std::string member;    // "Tex"
    std::string parameter; // of the function: "texture2d<float> Tex[[texture(0)]]"
    std::string argument;  // what the structure gets: "Tex"
};

void AddTextures(std::vector<Resource>& resources, const std::vector<std::string>& textures) {
    for (size_t i = 0; i < textures.size(); i++) {
        const std::string type = "texture2d<float> ";
        resources.push_back({type, textures[i],
                             type + textures[i] + "[[texture(" + Number(i) + ")]]", textures[i]});
    }
}

void AddSampler(std::vector<Resource>& resources, const std::string& number) {
    const std::string argument = "texsampler" + number;
    resources.push_back({"sampler ", "s" + number,
                         "sampler " + argument + "[[sampler(" + number + ")]]", argument});
}

// The structure up to where its program begins.
void OpenStructure(ProgramWriter& writer, const std::string& name,
                   const std::vector<Resource>& resources, const StageProgram& program) {
    AddLines(writer, {"struct " + name, "{"});
    std::string parameters;
    std::string members;
    for (const Resource& each : resources) {
        AddLine(writer, each.type + each.member + ";");
        parameters += (parameters.empty() ? "" : ",") + each.type + each.member + "_";
        members += (members.empty() ? "" : ",") + each.member + "(" + each.member + "_)";
    }
    AddLines(writer, {"", name + "(" + parameters + ") :", members, "{", "};", ""});
    AddFunctions(writer, program);
}

// The function up to where it makes the structure.
void OpenFunction(ProgramWriter& writer, const std::string& head,
                  const std::vector<std::string>& parameters) {
    for (size_t i = 0; i < parameters.size(); i++) {
        AddLine(writer, (i == 0 ? head + "(" : std::string(32, ' ')) + parameters[i] +
                            (i + 1 < parameters.size() ? "," : ")"));
    }
    AddLine(writer, "{");
}

std::vector<std::string> Parameters(const std::vector<Resource>& resources) {
    std::vector<std::string> parameters;
    std::ranges::transform(resources, std::back_inserter(parameters), &Resource::parameter);
    return parameters;
}

std::string Arguments(const std::vector<Resource>& resources) {
    std::string arguments;
    for (const Resource& each : resources) {
        arguments += (arguments.empty() ? "" : ",") + each.argument;
    }
    return "(" + arguments + ");";
}

void AddVertexProgram(ProgramWriter& writer, size_t pass) {
    const EffectPass& effectPass = writer.state.passes[pass];
    const bool isMorph = writer.state.vertexFormat & vertexMorph;
    std::vector<Resource> resources;
    std::vector<std::string> vertices;
    const auto addVertices = [&](const std::string& type, const std::string& number) {
        const std::string array = "vertex_array" + number;
        resources.push_back(
            {"thread " + type + " &", "indexed" + number,
             "const device " + type + " *" + array + "[[buffer(" + Number(resources.size()) + ")]]",
             "vert" + number});
        vertices.push_back(type + " vert" + number + "(" + array + "[vid]);");
    };
    addVertices(isMorph ? "VS_INPUT1" : "VS_INPUT", "");
    if (isMorph) {
        addVertices("VS_INPUT2", "2");
    }
    resources.push_back(
        {"constant constants_t &", "cb",
         "constant constants_t& constants[[ buffer(" + Number(resources.size()) + ") ]]",
         "constants"});
    AddTextures(resources, writer.state.vertexTextures);
    AddSampler(resources, "0");

    const std::string structure = "VertexShader" + Number(pass);
    const std::string output = "VS_OUTPUT" + Number(pass);
    OpenStructure(writer, structure, resources, effectPass.vertex);
    if (HasBones(writer.state)) {
        AddLines(writer, {"int4 WInd;", "float4 Weights;", ""});
    }
    AddLines(writer, {output + " main()", "{", output + " o;"});
    AddVertexBody(writer, effectPass);
    AddLines(writer, {"return o;", "}", "};", ""});

    std::vector<std::string> parameters = Parameters(resources);
    parameters.emplace_back("unsigned int vid[[ vertex_id ]]");
    OpenFunction(writer, "vertex " + output + " RenderPassVS" + Number(pass), parameters);
    for (const std::string& vertex : vertices) {
        AddLine(writer, vertex);
    }
    AddLines(writer, {structure + " vs" + Arguments(resources), "return vs.main();", "}", ""});
}

void AddPixelProgram(ProgramWriter& writer, size_t pass) {
    const StageProgram& program = writer.state.passes[pass].pixel;
    const std::string input = "VS_OUTPUT" + Number(pass);
    std::vector<Resource> resources = {
        {"thread " + input + " &", "pixel", input + " in [[stage_in]]", "in"}};
    if (!writer.state.pixelVectors.empty()) {
        resources.push_back({"constant constants_ps &", "ps",
                             "constant constants_ps& constants[[ buffer(0) ]]", "constants"});
    }
    AddTextures(resources, writer.state.textures);
    AddSampler(resources, "0");
    AddSampler(resources, "1");

    const std::string structure = "PixelShader" + Number(pass);
    OpenStructure(writer, structure, resources, program);
    for (const std::string_view line : FsrFunctionLines(program.fsr)) {
        AddCodeLine(writer, line);
    }
    AddLines(writer, {"PS_OUTPUT main()", "{", "PS_OUTPUT o;"});
    if (writer.state.depthOutput) {
        AddLine(writer, "o.Depth = pixel.p0.z;");
    }
    AddRegisters(writer, program.main);
    AddCode(writer, program.main);
    AddLines(writer, {"o.Out = r0;", "return o;", "}", "};", ""});

    OpenFunction(writer, "fragment PS_OUTPUT RenderPassPS" + Number(pass), Parameters(resources));
    AddLines(writer, {structure + " ps" + Arguments(resources), "return ps.main();", "}", ""});
}

} // namespace

ShaderText WriteMetalEffect(const EffectCompilerState& state) {
    ProgramWriter writer{state};
    AddLines(writer,
             {"#include <metal_stdlib>", "#include <simd/simd.h>", "using namespace metal;", ""});
    AddFormatComment(writer);
    AddConstantStructures(writer);
    AddDefinitions(writer);
    AddLines(writer, {"typedef struct", "{", "float4 Out[[color(0)]];"});
    if (state.depthOutput) {
        AddLine(writer, "float Depth[[depth(less)]];");
    }
    AddLines(writer, {"} PS_OUTPUT;", ""});
    AddInputStructures(writer);
    const ShaderWords vertexWords = VertexWords(state);
    const ShaderWords pixelWords = PixelWords(state);
    for (size_t pass = 0; pass < state.passes.size(); pass++) {
        AddOutputStructure(writer, pass);
        writer.words = &vertexWords;
        AddVertexProgram(writer, pass);
        writer.words = &pixelWords;
        AddPixelProgram(writer, pass);
    }
    return writer.result;
}
