#pragma once

// What a script's text says about itself: its functions, sections, blocks and names. Lines like
// "#section Water" and "#end" group it, "#define" and "#class" declare names, and "#name" is the
// name that the script shows.

#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/text/text_document.h"

// Lines count from 0.
struct FoldBlock {
    int indentColumn = 0; // of the line that opens it, with tab stops at every third column
    int firstLine = 0;    // behind the line that opens it
    int lastLine = 0;     // that closes it
    int depth = 0;        // of the blocks around it
};

struct FunctionEntry {
    std::string type; // "void"
    std::string name;
    std::string parameters; // in parentheses
    int firstLine = 0, lastLine = 0;
};

struct SectionEntry {
    std::string label; // moved to the right by its depth
    int firstLine = 0, lastLine = 0;
    int depth = 0;
};

struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
using NameSet = std::unordered_set<std::string, TextHash, std::equal_to<>>;

// What a line holds, wherever it stands.
struct StructureLine {
    bool isRead = false; // false: it is new
    bool startsInComment = false, endsInComment = false;
    bool hasDirective = false, hasStruct = false, hasCall = false;
    bool isType = false; // of a function whose name follows
    int openedBlocks = 0, closedBlocks = 0;
    int indentColumn = 0; // if it opens a block
};

struct ScriptStructure {
    int revision = -1; // of the document that it describes
    std::vector<StructureLine> lines;
    std::vector<FoldBlock> foldBlocks;
    std::vector<FunctionEntry> functions;
    NameSet functionNames;
    std::vector<SectionEntry> sections; // OPEN, LOOP and CLOSE come first
    NameSet structNames, defineNames, classNames;
};

// After changes it reads the changed lines, and puts the rest together anew.
void UpdateStructure(ScriptStructure& structure, const TextDocument& document);

// The last function whose lines hold this one; null: none does.
const FunctionEntry* FunctionAtLine(const ScriptStructure& structure, int line);

// The shortest function name that begins with the prefix and is longer; null: there is none.
const FunctionEntry* FindCompletionPrefix(const ScriptStructure& structure,
                                          std::string_view prefix);

// The code of a line, with its texts emptied and its comments taken away. `isInComment` tells
// whether a comment is open, before the line and then behind it.
std::string CodeOfLine(std::string_view line, bool& isInComment);

// Of the function "void NAME(" in the text: the places of the braces around its body, and where its
// line begins. Comments and texts don't count.
struct FunctionBody {
    int headerStart = 0, openBrace = 0, closeBrace = 0;
};
std::optional<FunctionBody> FindFunctionBody(const TextDocument& document, std::string_view name);
