#include "platform/shaders/hlsl.h"

#include <glslang/MachineIndependent/localintermediate.h>
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>
#include <glslang/SPIRV/spirv.hpp>

#include <exception>
#include <optional>
#include <set>
#include <spirv-tools/libspirv.hpp>

#include "platform/basics/text_numbers.h"
#include "platform/shaders/hlsl_places.h"
#include "platform/shaders/hlsl_text.h"
#include "platform/shaders/hlsl_tokens.h"
#include "platform/shaders/spirv_cache.h"

namespace {

// Raise it when a text gives other SPIR-V than before, so that old cache files no longer count.
constexpr int compilerVersion = 3;

constexpr size_t maximumTextLength = 1 << 20;

// Read before the text; messages don't count its lines.
constexpr const char* preamble =
    "#pragma pack_matrix(row_major)\n"
    "typedef uint DWORD;\n";

constexpr auto parseOptions = static_cast<EShMessages>(EShMsgReadHlsl | EShMsgSpvRules |
                                                       EShMsgVulkanRules | EShMsgHlslOffsets);

// ---- Messages ----

// Where a word stands in a line, counted from 1, or anywhere when the line is 0. The line's start
// if it isn't there.
size_t FindWord(std::string_view text, int line, std::string_view word) {
    size_t start = 0;
    for (int k = 1; k < line && start < text.size(); ++k) {
        start = std::min(text.find('\n', start), text.size() - 1) + 1;
    }
    const size_t end = line == 0 ? text.size() : text.find('\n', start);
    for (const HlslToken& token : ReadHlslTokens(text.substr(start, end - start))) {
        if (token.text == word) {
            return start + token.offset;
        }
    }
    return start;
}

// Turns glslang's "ERROR: 0:12: 'word' : why" into "(12,5): 'word' : why". Only the first message
// about a line tells something new.
std::string TranslateMessages(std::string_view text, std::string_view log) {
    constexpr std::string_view mark = "ERROR: ";
    std::string messages;
    std::set<int> lines;
    for (size_t at = log.find(mark); at < log.size(); at = log.find(mark, at)) {
        at += mark.size();
        std::string_view message = log.substr(at, log.find('\n', at) - at);
        int line = 0;
        if (message.starts_with("0:")) {
            message.remove_prefix(2);
            line = TakeInt(message).value_or(0);
            message.remove_prefix(std::min<size_t>(message.size(), 2));
        }
        if (message.ends_with("No code generated.") || !lines.insert(line).second) {
            continue;
        }
        std::string_view word;
        if (message.starts_with("'")) {
            word = message.substr(1, message.find('\'', 1) - 1);
        }
        std::string why(message.substr(0, message.find_last_not_of(' ') + 1));
        if (message.find("swizzle") < message.size() || message.ends_with("field in structure ")) {
            why = "invalid subscript '" + std::string(word) + "'";
        } else if (word.empty() && why.starts_with("'' : ")) {
            why.erase(0, 5);
        }
        messages += HlslMessage(text, {FindWord(text, line, word), why}) + "\n";
    }
    return messages;
}

// ---- SPIR-V ----

template <typename Visitor>
void ForEachInstruction(std::vector<uint32_t>& spirv, const Visitor& visit) {
    constexpr size_t headerWords = 5;
    for (size_t at = headerWords; at < spirv.size(); at += spirv[at] >> spv::WordCountShift) {
        visit(static_cast<spv::Op>(spirv[at] & spv::OpCodeMask), &spirv[at]);
    }
}

// Passes with different shaders draw the same faces over each other. Without this a driver can give
// them slightly different places.
void KeepPositionsAlike(std::vector<uint32_t>& spirv) {
    const uint32_t* position = nullptr;
    ForEachInstruction(spirv, [&position](spv::Op operation, const uint32_t* words) {
        if (operation == spv::OpDecorate && words[2] == spv::DecorationBuiltIn &&
            words[3] == spv::BuiltInPosition) {
            position = words;
        }
    });
    if (position != nullptr) {
        constexpr uint32_t wordCount = 3;
        const uint32_t invariant[wordCount] = {wordCount << spv::WordCountShift | spv::OpDecorate,
                                               position[1], spv::DecorationInvariant};
        spirv.insert(spirv.begin() + (position - spirv.data()), invariant, invariant + wordCount);
    }
}

// Whether functions get textures or samplers. OpenGL would not find these.
bool HandsTexturesOver(std::vector<uint32_t>& spirv) {
    std::set<uint32_t> types;
    bool isFound = false;
    ForEachInstruction(spirv, [&](spv::Op operation, const uint32_t* words) {
        if (operation == spv::OpTypeImage || operation == spv::OpTypeSampler ||
            (operation == spv::OpTypePointer && types.contains(words[3]))) {
            types.insert(words[1]);
        }
        isFound = isFound || (operation == spv::OpFunctionParameter && types.contains(words[1]));
    });
    return isFound;
}

std::vector<uint32_t> WriteSpirv(const glslang::TIntermediate& tree, bool withLines) {
    glslang::SpvOptions options;
    options.generateDebugInfo = withLines;
    // Drivers optimise, too; here it would take most of the time. Only textures that were handed to
    // functions must be put back into their places.
    options.disableOptimizer = !tree.needsLegalization();
    std::vector<uint32_t> spirv;
    glslang::GlslangToSpv(tree, spirv, &options);
    if (options.disableOptimizer && HandsTexturesOver(spirv)) {
        options.disableOptimizer = false;
        spirv.clear();
        glslang::GlslangToSpv(tree, spirv, &options);
    }

    // A remainder has the sign of the first number, not of the second.
    ForEachInstruction(spirv, [](spv::Op operation, uint32_t* words) {
        if (operation == spv::OpFMod) {
            words[0] = (words[0] & ~spv::OpCodeMask) | spv::OpFRem;
        }
    });
    KeepPositionsAlike(spirv);
    return spirv;
}

// What is wrong with the SPIR-V, in the form of glslang's messages, when it was written with lines.
// Empty: a driver can have it. glslang lets some faults of the text through that crash drivers.
std::string ValidateSpirv(std::vector<uint32_t>& spirv) {
    std::string fault;
    size_t faultyInstruction = 0;
    spvtools::SpirvTools tools(SPV_ENV_VULKAN_1_1);
    tools.SetMessageConsumer(
        [&](spv_message_level_t, const char*, const spv_position_t& position, const char* text) {
            fault = text;
            faultyInstruction = position.index;
        });
    if (tools.Validate(spirv)) {
        return {};
    }
    uint32_t line = 1;
    size_t instruction = 0;
    ForEachInstruction(spirv, [&](spv::Op operation, const uint32_t* words) {
        if (operation == spv::OpLine && instruction < faultyInstruction) {
            line = words[2];
        }
        ++instruction;
    });
    return "ERROR: 0:" + std::to_string(line) + ": " + fault;
}

CompiledHlsl Compile(const HlslSource& source, const std::string& text) {
    static const bool isReady = glslang::InitializeProcess();
    if (!isReady) {
        return {{}, "(1,1): the shader compiler doesn't start\n"};
    }
    const bool isVertex = source.stage == ShaderStage::Vertex;
    const EShLanguage stage = isVertex ? EShLangVertex : EShLangFragment;
    const char* const texts[] = {text.data()};
    const int lengths[] = {static_cast<int>(text.size())};

    glslang::TShader shader(stage);
    shader.setStringsWithLengths(texts, lengths, 1);
    shader.setPreamble(preamble);
    shader.setEntryPoint(source.entryPoint.c_str());
    shader.setEnvInput(glslang::EShSourceHlsl, stage, glslang::EShClientVulkan, 100);
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_1);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_3);
    shader.setDxPositionW(true);    // SV_Position's w in pixel shaders isn't 1 / w
    shader.setNanMinMaxClamp(true); // max(NaN, 0) is 0
    if (!shader.parse(GetDefaultResources(), 500, false, parseOptions)) {
        return {{}, TranslateMessages(source.text, shader.getInfoLog())};
    }
    glslang::TProgram program;
    program.addShader(&shader);
    if (!program.link(parseOptions)) {
        return {{}, TranslateMessages(source.text, program.getInfoLog())};
    }
    std::string messages;
    if (!PlaceShaderInterface(program, messages)) {
        return {{}, TranslateMessages(source.text, messages)};
    }
    const glslang::TIntermediate& tree = *program.getIntermediate(stage);
    CompiledHlsl compiled{WriteSpirv(tree, false), {}};
    if (!ValidateSpirv(compiled.spirv).empty()) {
        std::vector<uint32_t> spirvWithLines = WriteSpirv(tree, true);
        return {{}, TranslateMessages(source.text, ValidateSpirv(spirvWithLines))};
    }
    return compiled;
}

} // namespace

CompiledHlsl CompileHlsl(const HlslSource& source, const std::string& cacheFolder) {
    if (source.text.size() > maximumTextLength) {
        return {{}, "(1,1): the text is longer than 1 MB\n"};
    }
    const glslang::Version version = glslang::GetVersion();
    std::string key;
    for (const int part : {compilerVersion, version.major, version.minor, version.patch,
                           static_cast<int>(source.stage)}) {
        key += std::to_string(part) + ' ';
    }
    key += source.entryPoint + '\n';
    key += source.text;
    if (!cacheFolder.empty()) {
        if (std::optional<std::vector<uint32_t>> spirv = LoadCachedSpirv(cacheFolder, key)) {
            return {std::move(*spirv), {}};
        }
    }

    const PreparedHlsl prepared = PrepareHlsl(source);
    if (!prepared.message.empty()) {
        return {{}, prepared.message + '\n'};
    }
    CompiledHlsl compiled;
    try {
        compiled = Compile(source, prepared.text);
    } catch (const std::exception& exception) {
        return {{}, std::string("(1,1): ") + exception.what() + '\n'};
    }
    if (!cacheFolder.empty() && !compiled.spirv.empty()) {
        SaveCachedSpirv(cacheFolder, key, compiled.spirv);
    }
    return compiled;
}
