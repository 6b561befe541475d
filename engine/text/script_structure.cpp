#include "engine/text/script_structure.h"

#include <algorithm>
#include <utility>

#include "engine/text/text_words.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr int tabColumns = 3;

int IndentColumn(std::string_view line) {
    int column = 0;
    for (const char c : line.substr(0, line.find_first_not_of(" \t"))) {
        column = c == '\t' ? (column / tabColumns + 1) * tabColumns : column + 1;
    }
    return column;
}

std::string_view FirstWord(std::string_view text) {
    const size_t start = text.find_first_not_of(" \t");
    if (start == text.npos) {
        return {};
    }
    return text.substr(start, text.find_first_of(" \t", start) - start);
}

std::string_view WithoutIndent(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

bool IsResultType(std::string_view text) {
    constexpr std::string_view types[] = {"void", "int", "float", "parallel"};
    const std::string_view word = FirstWord(text);
    return WithoutIndent(text).find_last_not_of(" \t") + 1 == word.size() &&
           std::ranges::find(types, word) != std::end(types);
}

// What follows the word on the line; no value: the line doesn't hold it.
std::optional<std::string_view> TextBehind(std::string_view line, std::string_view word) {
    const size_t position = line.find(word);
    if (position == line.npos) {
        return std::nullopt;
    }
    return line.substr(position + word.size());
}

// Calls visit(index) for the code of a line: no comments, and of texts only their quotes.
template <class Visit>
void VisitCode(std::string_view line, bool& isInComment, Visit visit) {
    char quote = 0; // that has been opened
    for (size_t i = 0; i < line.size(); i++) {
        const char c = line[i];
        const std::string_view pair = line.substr(i, 2);
        if (isInComment) {
            isInComment = pair != "*/";
            i += isInComment ? 0 : 1;
        } else if (quote != 0 && c != quote) {
            i += c == '\\' ? 1 : 0;
        } else if (quote == 0 && (c == '#' || pair == "//")) {
            break;
        } else if (quote == 0 && pair == "/*") {
            isInComment = true;
            i++;
        } else {
            quote = quote == 0 && (c == '"' || c == '\'') ? c : 0;
            visit(i);
        }
    }
}

// Reads the lines in their order.
struct StructureReader {
    ScriptStructure& structure;
    int lineCount = 0;

    int depth = 0; // of blocks
    std::vector<size_t> openBlocks;
    std::vector<size_t> openSections;
    bool hasOpenFunction = false; // the last function's body is to come, or isn't closed
    std::string header;           // of a function, that goes on in the next line
    int headerLine = 0;

    void ReadDirectives(std::string_view line, int number) {
        if (const auto label = TextBehind(line, "#section")) {
            const size_t indent = 2 * openSections.size();
            std::string shown = std::string(indent, ' ') + std::string(*label);
            if (indent > 0) {
                shown[indent - 1] = '-';
            }
            const int sectionDepth = static_cast<int>(openSections.size());
            openSections.push_back(structure.sections.size());
            structure.sections.push_back({std::move(shown), number, lineCount - 1, sectionDepth});
        } else if (TextBehind(line, "#end") && !openSections.empty()) {
            structure.sections[openSections.back()].lastLine = number;
            openSections.pop_back();
        } else if (const auto name = TextBehind(line, "#define")) {
            structure.defineNames.emplace(FirstWord(*name));
        } else if (const auto name = TextBehind(line, "#class")) {
            structure.classNames.emplace(FirstWord(*name));
        }
    }

    void ReadStruct(std::string_view code) {
        const size_t word = code.find("struct");
        if (word == code.npos) {
            return;
        }
        const std::string_view rest = code.substr(word + 6);
        const size_t start = std::min(rest.find_first_not_of(" \t"), rest.size());
        const std::string_view name = IdentifierAtIndex(rest, static_cast<int>(start));
        if (!name.empty()) {
            structure.structNames.emplace(name);
        }
    }

    void ReadFunction(std::string_view line, int number) {
        if (depth != 0) {
            return;
        }
        headerLine = header.empty() ? number : headerLine;
        header += header.empty() ? line : Joined(" ", WithoutIndent(line));
        const bool isOpen =
            header.find('(') != header.npos && header.find_first_of(");{}") == header.npos;
        if (!isOpen && !IsResultType(header)) {
            AddFunction(std::exchange(header, {}), headerLine);
        }
    }

    void AddFunction(std::string_view code, int number) {
        const bool isDeclaration = code.ends_with(';');
        code = code.substr(0, code.find('{')); // its body may begin on the same line
        const size_t parenthesis = code.find('(');
        if (parenthesis == code.npos || code.find(')') == code.npos) {
            return;
        }
        const size_t start = FindWordBeforeChar(code, '(');
        const size_t end = code.find('(', start);
        if (start == 0 || end == start || end == code.npos) {
            return;
        }
        const auto parameters = TextInsideParentheses(code);
        const size_t typeEnd = code.find_last_not_of(" \t", start - 1) + 1;
        structure.functions.push_back(
            {std::string(code.substr(0, typeEnd)), std::string(code.substr(start, end - start)),
             '(' + std::string(parameters.value_or("")) + ')', number, lineCount - 1});
        hasOpenFunction = !isDeclaration;
        if (!hasOpenFunction) {
            structure.functions.back().lastLine = number;
        }
    }

    void ReadBraces(const StructureLine& line, int number) {
        const int newDepth = std::max(depth + line.openedBlocks - line.closedBlocks, 0);
        if (hasOpenFunction && line.closedBlocks > 0 && newDepth == 0) {
            structure.functions.back().lastLine = number;
            hasOpenFunction = false;
        }
        if (newDepth > depth) {
            openBlocks.resize(newDepth, structure.foldBlocks.size());
            structure.foldBlocks.push_back({line.indentColumn, number + 1, number + 1, depth});
        } else if (newDepth < depth) {
            structure.foldBlocks[openBlocks[newDepth]].lastLine = number;
            openBlocks.resize(newDepth);
        }
        depth = newDepth;
    }
};

StructureLine ReadLine(std::string_view text, bool isInComment) {
    StructureLine line = {.isRead = true, .startsInComment = isInComment};
    line.hasDirective = !isInComment && text.find('#') != text.npos;
    line.hasStruct = text.find("struct") != text.npos;
    line.isType = !isInComment && IsResultType(text);
    if (isInComment || text.find_first_of("({}/") != text.npos) {
        VisitCode(text, isInComment, [&](size_t i) {
            line.hasCall = line.hasCall || text[i] == '(';
            line.openedBlocks += text[i] == '{' ? 1 : 0;
            line.closedBlocks += text[i] == '}' ? 1 : 0;
        });
        line.indentColumn = line.openedBlocks > 0 ? IndentColumn(text) : 0;
    }
    line.endsInComment = isInComment;
    return line;
}

// Those that are new, and those that a comment has reached or left.
void ReadLines(std::vector<StructureLine>& lines, const TextDocument& document) {
    bool isInComment = false;
    for (int i = 0; i < std::ssize(lines); i++) {
        if (!lines[i].isRead || lines[i].startsInComment != isInComment) {
            lines[i] = ReadLine(LineText(document, i), isInComment);
        }
        isInComment = lines[i].endsInComment;
    }
}

// Makes room for what the changes have brought.
void FollowEdits(std::vector<StructureLine>& lines, const TextDocument& document, int revision) {
    if (const auto edits = LineEditsSince(document, revision)) {
        for (const LineEdit& edit : *edits) {
            const auto first = lines.begin() + edit.firstLine;
            const auto kept = std::min(edit.oldCount, edit.newCount);
            std::fill(first, first + kept, StructureLine());
            if (edit.oldCount > kept) {
                lines.erase(first + kept, first + edit.oldCount);
            } else {
                lines.insert(first + kept, edit.newCount - kept, StructureLine());
            }
        }
    } else {
        lines.assign(LineCount(document), {});
    }
}

// The entry functions head the list of sections.
void AddEntryFunctions(ScriptStructure& structure) {
    std::vector<SectionEntry> entries;
    for (const FunctionEntry& function : structure.functions) {
        if (function.parameters == "()" &&
            (function.name == "OPEN" || function.name == "LOOP" || function.name == "CLOSE")) {
            entries.push_back({'[' + function.name + ']', function.firstLine, function.firstLine});
        }
    }
    structure.sections.insert(structure.sections.begin(), entries.begin(), entries.end());
}

} // namespace

void UpdateStructure(ScriptStructure& structure, const TextDocument& document) {
    if (structure.revision == document.revision) {
        return;
    }
    std::vector<StructureLine> lines = std::move(structure.lines);
    FollowEdits(lines, document, structure.revision);
    ReadLines(lines, document);
    structure = {.revision = document.revision, .lines = std::move(lines)};

    StructureReader reader = {structure, LineCount(document)};
    for (int i = 0; const StructureLine& line : structure.lines) {
        const int number = i++;
        const std::string_view text = LineText(document, number);
        if (line.hasDirective) {
            reader.ReadDirectives(text, number);
        }
        const bool mayBeHeader = line.hasCall || line.isType || !reader.header.empty();
        if (line.hasStruct || (mayBeHeader && reader.depth == 0)) {
            bool isInComment = line.startsInComment;
            const std::string code = CodeOfLine(text, isInComment);
            reader.ReadStruct(code);
            reader.ReadFunction(code, number);
        }
        if (line.openedBlocks + line.closedBlocks > 0) {
            reader.ReadBraces(line, number);
        }
    }
    for (const FunctionEntry& function : structure.functions) {
        structure.functionNames.insert(function.name);
    }
    AddEntryFunctions(structure);
}

const FunctionEntry* FunctionAtLine(const ScriptStructure& structure, int line) {
    const FunctionEntry* found = nullptr;
    for (const FunctionEntry& function : structure.functions) {
        if (function.firstLine <= line && line <= function.lastLine) {
            found = &function;
        }
    }
    return found;
}

const FunctionEntry* FindCompletionPrefix(const ScriptStructure& structure,
                                          std::string_view prefix) {
    const FunctionEntry* shortest = nullptr;
    for (const FunctionEntry& function : structure.functions) {
        if (function.name.size() > prefix.size() && function.name.starts_with(prefix) &&
            (shortest == nullptr || function.name.size() < shortest->name.size())) {
            shortest = &function;
        }
    }
    return shortest;
}

std::string CodeOfLine(std::string_view line, bool& isInComment) {
    std::string code;
    VisitCode(line, isInComment, [&](size_t i) { code += line[i]; });
    return code;
}

std::optional<FunctionBody> FindFunctionBody(const TextDocument& document, std::string_view name) {
    ScriptStructure structure;
    UpdateStructure(structure, document);
    const auto function =
        std::find_if(structure.functions.begin(), structure.functions.end(),
                     [&](const FunctionEntry& entry) { return entry.name == name; });
    if (function == structure.functions.end()) {
        return std::nullopt;
    }

    FunctionBody body;
    body.headerStart = LineStart(document, function->firstLine);
    int depth = 0;
    bool isInComment = structure.lines[function->firstLine].startsInComment;
    for (int i = function->firstLine; i < LineCount(document) && body.closeBrace == 0; i++) {
        const std::string_view line = LineText(document, i);
        VisitCode(line, isInComment, [&](size_t index) {
            const int place = LineStart(document, i) + static_cast<int>(index);
            if (line[index] == '{' && depth++ == 0) {
                body.openBrace = place;
            } else if (line[index] == '}' && --depth == 0 && body.closeBrace == 0) {
                body.closeBrace = place;
            }
        });
    }
    return body.closeBrace > 0 ? std::optional(body) : std::nullopt;
}
