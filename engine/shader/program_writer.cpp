#include "engine/shader/program_writer.h"

#include <algorithm>

#include "engine/shader/shader_names.h"
#include "platform/basics/text_numbers.h"

namespace {

// Each weight comes with the number of its bone: twice the number plus the weight.
void AddBoneDecoding(ProgramWriter& writer) {
    AddCodeLine(writer, "float4 IWeights = i.v1;");
    for (const char component : std::string_view("wzyx")) {
        const std::string c(1, component);
        AddCodeLine(writer, "WInd." + c + " = int(IWeights." + c + "/2.0f);");
        AddCodeLine(writer,
                    "Weights." + c + " = IWeights." + c + " - (float(WInd." + c + ")*2.0f);");
    }
}

std::vector<const EffectConstant*> DefinitionsOf(const EffectCompilerState& state,
                                                 const std::vector<EffectConstant>& constants,
                                                 StageProgram EffectPass::*stage) {
    StageProgram all;
    for (const EffectPass& pass : state.passes) {
        const std::vector<std::string>& used = (pass.*stage).usedConstants;
        all.usedConstants.insert(all.usedConstants.end(), used.begin(), used.end());
    }
    return DefinedConstants(constants, all);
}

} // namespace

void AddLine(ProgramWriter& writer, std::string_view line, int sourceLine) {
    writer.depth -= line.starts_with('}');
    writer.result.text.append(2 * std::max(writer.depth, 0), ' ');
    writer.result.text += line;
    writer.result.text += '\n';
    writer.result.sourceLines.push_back(sourceLine);
    writer.depth += line.starts_with('{');
}

void AddLines(ProgramWriter& writer, std::initializer_list<std::string_view> lines) {
    for (const std::string_view line : lines) {
        AddLine(writer, line);
    }
}

void AddDeclaration(ProgramWriter& writer, std::string_view line, const std::string& name) {
    const auto found = writer.state.declarationLines.find(name);
    AddLine(writer, line, found == writer.state.declarationLines.end() ? -1 : found->second);
}

void AddCodeLine(ProgramWriter& writer, std::string_view line, int sourceLine) {
    AddLine(writer, writer.words ? ExchangeWords(line, *writer.words) : line, sourceLine);
}

void AddCode(ProgramWriter& writer, const ShaderCode& code) {
    for (const GeneratedLine& line : code.lines) {
        AddCodeLine(writer, line.text, line.sourceLine);
    }
}

void AddRegisters(ProgramWriter& writer, const ShaderCode& code) {
    constexpr std::string_view types[] = {"", "float4", "float", "float4x4"};
    for (size_t i = 0; i < code.registers.size(); i++) {
        if (code.registers[i] == RegisterType::Unused) {
            continue;
        }
        const std::string type(types[static_cast<int>(code.registers[i])]);
        const bool isHlsl = !writer.words || !writer.words->word; // there they start at 0
        AddCodeLine(writer,
                    type + " r" + std::to_string(i) + (isHlsl ? ";" : " = " + type + "(0.0f);"));
    }
}

void AddFunctions(ProgramWriter& writer, const StageProgram& program) {
    for (const TranslatedFunction& function : program.functions) {
        AddCodeLine(writer, function.header.text, function.header.sourceLine);
        AddLine(writer, "{");
        AddRegisters(writer, function.code);
        AddCode(writer, function.code);
        AddLines(writer, {"}", ""});
    }
}

void AddVertexBody(ProgramWriter& writer, const EffectPass& pass) {
    AddRegisters(writer, pass.vertex.main);
    for (const Interpolant& interpolant : Interpolants()) { // outputs may be written in pieces
        if (pass.outputs & interpolant.bit) {
            AddCodeLine(writer,
                        "o." + std::string(interpolant.member) + " = float4(0.0f,0.0f,0.0f,0.0f);");
        }
    }
    AddLine(writer, "");
    if (HasBones(writer.state)) {
        AddBoneDecoding(writer);
    }
    AddCode(writer, pass.vertex.main);
    AddLine(writer, "");
    if (pass.outputs & vertexDiffuse) {
        AddCodeLine(writer, "o.v0 = clamp( o.v0, 0.0f, 1.0f);");
    }
}

bool HasBones(const EffectCompilerState& state) {
    return (state.vertexFormat & vertexBlend) && !(state.vertexFormat & vertexMorph);
}

std::vector<const EffectConstant*> DefinedConstants(const std::vector<EffectConstant>& constants,
                                                    const StageProgram& program) {
    std::vector<const EffectConstant*> defined;
    for (const EffectConstant& constant : constants) {
        if (!constant.values.empty()) {
            defined.push_back(&constant);
        }
    }
    for (const EffectConstant& constant : CommonConstants()) {
        if (std::ranges::find(program.usedConstants, constant.name) !=
            program.usedConstants.end()) {
            defined.push_back(&constant);
        }
    }
    return defined;
}

std::vector<const EffectConstant*> VertexDefinitions(const EffectCompilerState& state) {
    return DefinitionsOf(state, state.constants, &EffectPass::vertex);
}

std::vector<const EffectConstant*> PixelDefinitions(const EffectCompilerState& state) {
    const std::vector<const EffectConstant*> earlier = VertexDefinitions(state);
    std::vector<const EffectConstant*> defined =
        DefinitionsOf(state, state.pixelConstants, &EffectPass::pixel);
    std::erase_if(defined, [&](const EffectConstant* constant) {
        return std::ranges::find(earlier, constant) != earlier.end();
    });
    return defined;
}

std::string PixelConstantName(const EffectCompilerState& state, const std::string& name) {
    const bool isTaken =
        std::ranges::find(state.constants, name, &EffectConstant::name) != state.constants.end();
    return isTaken ? "ps_" + name : name;
}

std::string ValueText(const EffectConstant& constant) {
    std::string values;
    for (const float value : constant.values) {
        values += (values.empty() ? "" : ",") + FormatFixed(value, 8) + "f";
    }
    return values;
}
