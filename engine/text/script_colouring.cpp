#include "engine/text/script_colouring.h"

#include <algorithm>
#include <unordered_set>

#include "engine/script/api.h"
#include "engine/text/text_words.h"

const std::array<TextColour, 15> scriptColours = {{
    {1, 1, 1},
    {0, 1, 1},
    {0.8f, 0.3f, 0.8f},
    {0, 0.8f, 0},
    {0.8f, 0.8f, 0.4f},
    {1, 0.7f, 0},
    {0.5f, 0.5f, 0.5f, true},
    {0.6f, 0.7f, 0.7f},
    {0.8f, 0.9f, 0.9f},
    {1, 0.5f, 0, true},
    {0.8f, 0.3f, 0.8f, true},
    {0.8f, 0.8f, 0.8f},
    {0.4f, 0.6f, 0.9f, true},
    {0.65f, 0.25f, 0.1f},
    {0.75f, 1, 1},
}};

namespace {

constexpr std::string_view intrinsicSignatures[] = {
    "float acos(float val)",
    "float asin(float val)",
    "float sinp(float ang)",
    "float cosp(float ang)",
    "float sinq(float ang)",
    "float cosq(float ang)",
    "float sin(float ang)",
    "float cos(float ang)",
    "float sqrt(float val)",
    "char* alloc(int size)",
    "char* malloc(int size)",
    "char* stralloc(int size)",
    "char* newstring(int size)",
    "void memset(char* ptr,int value,int nb)",
    "void memcpy(char* dest,char* src,int nb)",
    "void free(char* ptr)",
    "int strlen(char* s)",
    "void strcpy(char* dest,char* src)",
    "int strcmp(char* a,char* b)",
    "int strmatch(char* a,char* m)",
    "void strconcat(char* dest,char* src,int nb)",
    "void strncpy(char* dest,char* src1,int nb1,char* src2,int nb2)",
    "void sprintf(char *dest,char *format,...)",
    "void sprint(char *dest,char *format,...)",
    "void sscan(char *src,char *format,...)",
    "void sscanf(char *src,char *format,...)",
    "int strchar(char* s,int c)",
    "void strparentheses(char* dest,char* src)",
    "void strguillemets(char* dest,char* src)",
    "void strapostrophes(char* dest,char* src)",
    "void strcrochets(char* dest,char* src)",
    "void strcpyofs(char* dest,char* src,int ofs)",
};

constexpr std::string_view methodSignatures[] = {
    " Init(float x,float y,float z)",
    " Id()",
    " Zero()",
    " Translation(float x,float y,float z)",
    " Rotation(float x,float y,float z)",
    " RotationDegrees(float x,float y,float z)",
    " MulTranslation(float x,float y,float z)",
    " MulRotation(float x,float y,float z)",
    " MulRotationDegrees(float x,float y,float z)",
    " MulScaling(float x,float y,float z)",
    " Scaling(float x,float y,float z)",
    " DirectionX(float x,float y,float z)",
    " DirectionY(float x,float y,float z)",
    " DirectionZ(float x,float y,float z)",
    " Transform(float rx,float ry,float rz,float x,float y,float z)",
    " TransformDegrees(float rx,float ry,float rz,float x,float y,float z)",
    " TransformDirectionX(float x,float y,float z,float dirx,float diry,float dirz)",
    " TransformDirectionY(float x,float y,float z,float dirx,float diry,float dirz)",
    " TransformDirectionZ(float x,float y,float z,float dirx,float diry,float dirz)",
    " Reflection(float a,float b,float c,float d)",
    " Projection(float x,float y,float z,float w,float a,float b,float c,float d)",
    " Load()",
    " Peek()",
    " Poke()",
    " Set()",
    " Blt()",
};

using WordTable = std::unordered_map<std::string_view, ScriptColour>;

const WordTable& LanguageWords() {
    static const WordTable words = [] {
        WordTable table;
        for (const std::string_view word : {"void", "parallel", "int", "float", "char", "string",
                                            "vector", "pixel", "quaternion", "matrix", "auto"}) {
            table[word] = ScriptColour::Type;
        }
        for (const std::string_view word :
             {"for", "while", "switch", "sizeof", "break", "if", "else", "return", "struct"}) {
            table[word] = ScriptColour::Control;
        }
        table["abs"] = ScriptColour::Function;
        for (const std::string_view signature : intrinsicSignatures) {
            table[NameOfSignature(signature)] = ScriptColour::Function;
        }
        return table;
    }();
    return words;
}

bool IsMethodName(std::string_view word) {
    static const std::unordered_set<std::string_view> names = [] {
        std::unordered_set<std::string_view> set;
        for (const std::string_view signature : methodSignatures) {
            set.insert(NameOfSignature(signature));
        }
        return set;
    }();
    return names.contains(word);
}

bool Contains(std::string_view characters, char character) {
    return characters.find(character) != characters.npos;
}

// A structure's name is a type where it begins the line, behind "struct", and beside "sizeof".
bool IsStructName(const ScriptStructure& structure, std::string_view line, std::string_view word) {
    if (!structure.structNames.contains(word)) {
        return false;
    }
    std::string_view before = line.substr(0, word.data() - line.data());
    while (before.ends_with(' ') || before.ends_with('\t')) {
        before.remove_suffix(1);
    }
    return before.empty() || before.ends_with("struct") || line.find("sizeof") != line.npos;
}

// Names that the script declares. Behind the value's name an 'f' may ask for it as a float.
ScriptColour ColourOfDeclared(const ScriptStructure& structure, std::string_view word,
                              bool isBeforePoint) {
    const std::string_view shorter = word.substr(0, word.size() - (word.ends_with('f') ? 1 : 0));
    if (structure.defineNames.contains(word)) {
        return isBeforePoint ? ScriptColour::Class : ScriptColour::Comment;
    }
    if ((isBeforePoint && structure.defineNames.contains(shorter)) ||
        structure.classNames.contains(word) || structure.classNames.contains(shorter)) {
        return ScriptColour::Class;
    }
    return structure.functionNames.contains(word) ? ScriptColour::Function : ScriptColour::Plain;
}

} // namespace

std::span<const std::string_view> IntrinsicSignatures() {
    return intrinsicSignatures;
}

std::span<const std::string_view> MethodSignatures() {
    return methodSignatures;
}

std::string_view NameOfSignature(std::string_view signature) {
    const size_t end = std::min(signature.find('('), signature.size());
    const size_t start = signature.substr(0, end).find_last_of(" \t*=");
    return signature.substr(start + 1, end - start - 1); // npos + 1 is 0
}

ScriptWords MakeScriptWords(const ScriptApi& api) {
    ScriptWords words;
    for (const ScriptFunction& function : api.functions) {
        words.ofApi[std::string(function.name)] = ScriptColour::Function;
    }
    for (const ScriptNameEntry& name : api.names) {
        words.ofApi.try_emplace(std::string(name.name), ScriptColour::ApiName);
    }
    return words;
}

ScriptColour ClassifyCharacter(const ScriptWords& words, const ScriptStructure& structure,
                               std::string_view line, int column) {
    const char c = line[column];
    if (Contains("(){}[];,.", c)) {
        return ScriptColour::Punctuation;
    }
    if (Contains("+*-/%&|><=!", c)) {
        return ScriptColour::Operator;
    }
    if (c == '$') {
        return ScriptColour::Class;
    }
    if (c == '"' || c == '\'') {
        return ScriptColour::Quoted;
    }
    const std::string_view identifier = IdentifierAtIndex(line, column);
    if (identifier.empty()) {
        return ScriptColour::Plain;
    }

    // The letters of "float4" are the word "float".
    const std::string_view letters = LetterWordAt(line, column);
    const std::string_view behind =
        line.substr(identifier.data() + identifier.size() - line.data());
    if (!letters.empty()) {
        const WordTable& language = LanguageWords();
        if (IsStructName(structure, line, identifier)) {
            return ScriptColour::Type;
        }
        if (const auto found = language.find(letters); found != language.end()) {
            return found->second;
        }
        if (identifier == "case" && !behind.starts_with('(')) {
            return ScriptColour::Control;
        }
    }
    if (const auto found = words.ofApi.find(identifier); found != words.ofApi.end()) {
        return found->second;
    }
    const ScriptColour declared = ColourOfDeclared(structure, identifier, behind.starts_with('.'));
    if (declared != ScriptColour::Plain) {
        return declared;
    }
    if (IsDigit(c)) {
        while (column > 0 && IsDigit(line[column - 1])) {
            column--;
        }
        return column > 0 && IsLetter(line[column - 1]) ? ScriptColour::Plain
                                                        : ScriptColour::Number;
    }
    return IsMethodName(AlnumWordAt(line, column)) ? ScriptColour::Function : ScriptColour::Plain;
}

void ColourScriptLine(const ScriptWords& words, const ScriptStructure& structure,
                      std::string_view line, bool startsInComment,
                      std::vector<ScriptColour>& colours) {
    constexpr size_t longestCode = 4000; // more is data, in which words may have no end
    colours.assign(line.size(), ScriptColour::Plain);
    if (line.size() > longestCode) {
        return;
    }
    bool isInComment = startsInComment;
    bool isInReference = false; // between two '$'
    char quote = 0;             // that has been opened
    for (size_t i = 0; i < line.size(); i++) {
        const char c = line[i];
        const std::string_view pair = line.substr(i, 2);
        if (isInComment || (quote == 0 && pair == "/*")) {
            const bool isFirst = !isInComment;
            isInComment = isFirst || pair != "*/";
            const size_t length = isFirst || !isInComment ? 2 : 1;
            std::fill_n(colours.begin() + i, std::min(length, line.size() - i),
                        ScriptColour::Comment);
            i += length - 1;
        } else if (quote != 0) {
            const bool isEscape = pair == "\\n" || pair == "\\t";
            colours[i] = isEscape ? ScriptColour::Escape : ScriptColour::Quoted;
            if (c == '\\' && i + 1 < line.size()) {
                colours[i + 1] = colours[i];
                i++;
            } else if (c == quote) {
                quote = 0;
            }
        } else if (c == '#' || pair == "//") {
            const bool isClass = line.substr(i).starts_with("#class");
            std::fill(colours.begin() + i, colours.end(),
                      isClass ? ScriptColour::Class : ScriptColour::Comment);
            return;
        } else if (c == '$' || isInReference) {
            isInReference = isInReference != (c == '$');
            colours[i] = ScriptColour::Class;
        } else if (c == '"' || c == '\'') {
            quote = c;
            colours[i] = ScriptColour::Quoted;
        } else if (i > 0 && ((IsLetter(c) && IsLetter(line[i - 1])) ||
                             (IsDigit(c) && IsDigit(line[i - 1])))) {
            colours[i] = colours[i - 1]; // the words around both are the same
        } else {
            colours[i] = ClassifyCharacter(words, structure, line, static_cast<int>(i));
        }
    }
}
