#include "engine/shader/effect_source.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr int maxTechniques = 16;
constexpr int defaultVertexFormat = vertexPosition | vertexNormal | vertexTexture0;

struct KeywordBits {
    std::string_view keyword;
    int bits;
};

constexpr KeywordBits formatKeywords[] = {
    {"XYZ", vertexPosition},    {"NORMAL", vertexNormal},
    {"DIFFUSE", vertexDiffuse}, {"SPECULAR", vertexSpecular},
    {"TEX0", vertexTexture0},   {"TEX1", vertexTexture1},
    {"TEX2", vertexTexture2},   {"IMPOSTOR", vertexTexture1 | vertexTexture2},
    {"TEX3", vertexTexture3},   {"BLEND", vertexBlend},
    {"MORPH", vertexMorph},
};

constexpr KeywordBits techniqueKeywords[] = {
    {"DOT3", techniqueDot3},
    {"MULTITEXTURE", techniqueMultitexture},
    {"SHADERS", techniqueShaders},
    {"MODEL2X", techniqueModel2},
    {"MODEL3", techniqueModel2 | techniqueModel3},
    {"MODEL3NOFLOW", techniqueModel2 | techniqueModel3},
    {"FSR", techniqueModel2 | techniqueModel3},
};

constexpr KeywordBits vertexSections[] = {
    {"[POSITION]", vertexPosition}, {"[DIFFUSE]", vertexDiffuse},   {"[SPECULAR]", vertexSpecular},
    {"[MAPPING0]", vertexTexture0}, {"[MAPPING1]", vertexTexture1}, {"[MAPPING2]", vertexTexture2},
    {"[MAPPING3]", vertexTexture3}, {"[MAPPING4]", vertexTexture4}, {"[MAPPING5]", vertexTexture5},
    {"[MAPPING6]", vertexTexture6}, {"[MAPPING7]", vertexTexture7},
};

int BitsOf(std::span<const KeywordBits> keywords, std::string_view word) {
    const auto found = std::ranges::find(keywords, word, &KeywordBits::keyword);
    return found == keywords.end() ? 0 : found->bits;
}

struct SectionReading {
    EffectSource& source;
    EffectCompilerState& state;
    EffectReader reader;
    int techniqueHeads = 0;
    size_t pass = 0; // of the current technique
};

bool Refuse(SectionReading& reading, EffectErrorKind kind, int line, std::string_view text) {
    reading.state.error = {kind, line, StripBlanks(text), {}};
    return false;
}

// The words up to the next section head, in upper case.
std::vector<std::string> SectionWords(EffectReader& reader) {
    std::vector<std::string> words;
    for (;;) {
        SkipBlanks(reader);
        if (reader.position == reader.text.size() || reader.text[reader.position] == '[') {
            return words;
        }
        words.push_back(UpperCaseText(NextWord(reader)));
    }
}

// The pass that sections belong to now. Those in front of the first [TECHNIQUE] are the first
// technique's.
PassSource& CurrentPass(SectionReading& reading) {
    std::vector<TechniqueSource>& techniques = reading.source.techniques;
    if (techniques.empty()) {
        techniques.emplace_back();
    }
    std::vector<PassSource>& passes = techniques.back().passes;
    passes.resize(std::max(passes.size(), reading.pass + 1));
    return passes[reading.pass];
}

// ---- [DEFINES] ----

bool IsConstantName(std::string_view name) {
    return !name.empty() && std::ranges::all_of(name, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '_';
    });
}

// Numbers with commas between them; those that are missing are 0.
std::vector<float> ReadValues(std::string_view text, size_t count) {
    std::vector<float> values;
    while (!text.empty() && values.size() < count) {
        const size_t comma = std::min(text.find(','), text.size());
        values.push_back(ParseFloat(text.substr(0, comma)));
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    values.resize(count);
    return values;
}

// The first register behind those that the constants take in the constant buffer.
int NextRegister(const std::vector<EffectConstant>& constants) {
    if (constants.empty()) {
        return 0;
    }
    const EffectConstant& last = constants.back();
    return last.firstRegister + (last.values.empty() ? ConstantRegisters(last) : 0);
}

// "MATRIX PALETTE[26]", "VECTOR Light", "CONST up = 0,1,0,0", "PSMATRIX m = ..."
bool DeclareConstant(const std::string& keyword, std::string_view statement,
                     EffectCompilerState& state) {
    const bool hasValue = keyword == "CONST" || keyword == "PSCONST" || keyword == "PSMATRIX";
    const size_t equals = std::min(statement.find('='), statement.size());
    const std::string_view value = statement.substr(std::min(equals + 1, statement.size()));
    std::string_view name = statement.substr(0, equals);
    EffectConstant constant;
    constant.kind = keyword.ends_with("MATRIX") ? ConstantKind::Matrix
                    : keyword == "DWORD"        ? ConstantKind::Dword
                                                : ConstantKind::Vector;
    if (hasValue) {
        if (value.find_first_not_of("0123456789,-.") != value.npos) {
            return false;
        }
        constant.values = ReadValues(value, constant.kind == ConstantKind::Matrix ? 16 : 4);
    } else if (const size_t bracket = name.find('['); bracket != name.npos && keyword != "DWORD") {
        constant.arrayLength = IndexInBrackets(name);
        if (constant.arrayLength < 1 || constant.arrayLength > maxConstantRegisters) {
            return false;
        }
        name = name.substr(0, bracket);
    }
    if (!IsConstantName(name)) {
        return false;
    }
    constant.name = name;
    std::vector<EffectConstant>& constants =
        keyword.starts_with("PS") ? state.pixelConstants : state.constants;
    const auto former = std::ranges::find(constants, constant.name, &EffectConstant::name);
    if (former != constants.end() && former->values.empty() && !hasValue) { // declared again
        return former->kind == constant.kind && former->arrayLength == constant.arrayLength;
    }
    constant.firstRegister = NextRegister(constants);
    constants.push_back(std::move(constant));
    return constants.size() <= maxConstantRegisters &&
           NextRegister(constants) <= maxConstantRegisters;
}

bool DeclareName(std::vector<std::string>& names, const std::string& name, size_t limit) {
    names.push_back(name);
    return IsConstantName(name) && names.size() <= limit;
}

bool Declare(const std::string& keyword, const std::string& statement, EffectCompilerState& state) {
    if (keyword == "TEXTURE") {
        return DeclareName(state.textures, statement, maxStageTextures);
    }
    if (keyword == "TEXTUREVS") {
        return DeclareName(state.vertexTextures, statement, maxStageTextures);
    }
    if (keyword == "PSVECTOR") { // those with brackets are known to be left out
        return statement.find('[') != statement.npos ||
               std::ranges::find(state.pixelVectors, statement) != state.pixelVectors.end() ||
               DeclareName(state.pixelVectors, statement, maxConstantRegisters);
    }
    return DeclareConstant(keyword, statement, state);
}

bool ReadDefines(SectionReading& reading) {
    constexpr std::string_view keywords[] = {"MATRIX",   "VECTOR",   "DWORD",
                                             "CONST",    "PSVECTOR", "PSCONST",
                                             "PSMATRIX", "TEXTURE",  "TEXTUREVS"};
    EffectReader& reader = reading.reader;
    for (;;) {
        SkipBlanks(reader);
        if (reader.position == reader.text.size() || reader.text[reader.position] == '[') {
            return true;
        }
        const int line = reader.line;
        const std::string keyword = UpperCaseText(NextWord(reader));
        std::string_view statement;
        if (std::ranges::find(keywords, keyword) == std::end(keywords) ||
            !NextStatement(reader, statement)) {
            return Refuse(reading, EffectErrorKind::Syntax, line, keyword);
        }
        const std::string declaration = StripBlanks(statement);
        if (!Declare(keyword, declaration, reading.state)) {
            return Refuse(reading, EffectErrorKind::Syntax, line, statement);
        }
        const std::string name = declaration.substr(0, declaration.find_first_of("=["));
        reading.state.declarationLines.try_emplace(name, line);
    }
}

// ---- [RENDER_STATE] ----

// "TEXTURE[n] Name" binds what the pass samples as n.
bool BindTexture(const std::string& keyword, const std::string& name, SectionReading& reading) {
    RenderStateBlock& states = CurrentPass(reading).renderStates;
    const bool vertex = keyword.starts_with("TEXTUREVS");
    const std::vector<std::string>& declared =
        vertex ? reading.state.vertexTextures : reading.state.textures;
    if (std::ranges::find(declared, name) == declared.end()) {
        return false;
    }
    (vertex ? states.vertexTextures : states.textures)[IndexInBrackets(keyword)] = name;
    return true;
}

bool ReadRenderStates(SectionReading& reading, int headLine) {
    RenderStateBlock& states = CurrentPass(reading).renderStates;
    states = {};
    EffectReader& reader = reading.reader;
    std::string wrongWord;
    for (;;) {
        SkipBlanks(reader);
        if (reader.position == reader.text.size() || reader.text[reader.position] == '[') {
            break;
        }
        const std::string keyword = UpperCaseText(NextWord(reader));
        const std::string value(NextWord(reader));
        if (keyword.starts_with("TEXTURE[") || keyword.starts_with("TEXTUREVS[")) {
            const int index = IndexInBrackets(keyword);
            if (index < 0 || index >= renderStateTextures) {
                wrongWord = keyword;
            } else if (!BindTexture(keyword, value, reading)) {
                wrongWord = value;
            }
        } else if (const int slot = RenderStateSlotOf(keyword); slot < 0) {
            wrongWord = keyword;
        } else if (const int code = ParseRenderStateValue(UpperCaseText(value)); code < 0) {
            wrongWord = UpperCaseText(value);
        } else {
            states.slots[slot] = code;
        }
        if (!wrongWord.empty()) {
            return Refuse(reading, EffectErrorKind::RenderState, headLine, wrongWord);
        }
    }
    // Blending without its factors is by the source's alpha.
    if (states.slots[slotBlend] != stateNotSet) {
        const auto setDefault = [&](int slot, int value) {
            if (states.slots[slot] == stateNotSet) {
                states.slots[slot] = value;
            }
        };
        setDefault(slotSrcBlend, stateSrcAlpha);
        setDefault(slotDstBlend, stateInvSrcAlpha);
    }
    return true;
}

// ---- All sections ----

void ReadTechnique(SectionReading& reading) {
    std::vector<TechniqueSource>& techniques = reading.source.techniques;
    if (reading.techniqueHeads++ > 0) {
        techniques.emplace_back();
        reading.pass = 0;
    }
    CurrentPass(reading);
    for (const std::string& word : SectionWords(reading.reader)) {
        techniques.back().bits |= BitsOf(techniqueKeywords, word);
        reading.state.depthOutput |= word == "DEPTH";
    }
}

bool ReadSection(SectionReading& reading, const std::string& head, int line) {
    EffectReader& reader = reading.reader;
    CodeReading& code = reading.source.reading;
    if (head == "[END]") {
        return true;
    }
    if (head == "[TECHNIQUE]" && reading.techniqueHeads < maxTechniques) {
        ReadTechnique(reading);
    } else if (head.size() == 7 && head.starts_with("[PASS") && head[5] >= '0' && head[5] <= '3') {
        reading.pass = head[5] - '0';
        CurrentPass(reading);
    } else if (head == "[VERTEXFORMAT]") {
        reading.state.vertexFormat = 0;
        for (const std::string& word : SectionWords(reader)) {
            reading.state.vertexFormat |= BitsOf(formatKeywords, word);
        }
    } else if (head == "[DEFINES]") {
        return ReadDefines(reading);
    } else if (head == "[RENDER_STATE]") {
        return ReadRenderStates(reading, line);
    } else if (const int bits = BitsOf(vertexSections, head)) {
        CurrentPass(reading).vertexSections[bits] = ReadStatements(reader, code);
    } else if (head == "[SHADER]") {
        CurrentPass(reading).shader = ReadStatements(reader, code);
    } else if (head == "[FUNCTIONS]") {
        CurrentPass(reading).functions = ReadFunctions(reader, code);
    } else if (head == "[PSFUNCTIONS]") {
        CurrentPass(reading).pixelFunctions = ReadFunctions(reader, code);
    } else if (head == "[MACROS]") {
        std::ranges::move(ReadMacros(reader, code), std::back_inserter(reading.source.macros));
    } else {
        return Refuse(reading, EffectErrorKind::Syntax, line, head);
    }
    reading.state.error = code.error;
    return !code.error;
}

} // namespace

bool ReadEffectSource(std::string_view text, EffectSource& source, EffectCompilerState& state) {
    source.text = WithoutComments(text);
    source.reading.vertexAnimMode = state.vertexAnimMode;
    state.vertexFormat = defaultVertexFormat;
    SectionReading reading{source, state, {source.text}};
    EffectReader& reader = reading.reader;
    for (SkipBlanks(reader); reader.position < reader.text.size(); SkipBlanks(reader)) {
        if (reader.text[reader.position] != '[') { // words between sections mean nothing
            NextWord(reader);
            continue;
        }
        const std::string_view rest = reader.text.substr(reader.position);
        const std::string_view head = rest.substr(0, rest.find_first_of("]\n") + 1);
        reader.position += head.size();
        if (!ReadSection(reading, UpperCaseText(head), reader.line)) {
            return false;
        }
    }
    if (reading.techniqueHeads == 0) {
        source.techniques.clear();
    }
    return true;
}
