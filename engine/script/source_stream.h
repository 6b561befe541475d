#pragma once

// A script's source as a row of tokens, with its #include, #define and #class lines carried out.

#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct ScriptCompiler;

enum class ScriptTokenKind : uint8_t { End, Name, Number, Text, Symbol };

struct ScriptToken {
    ScriptTokenKind kind = ScriptTokenKind::End;
    bool startsLine = false;
    int line = 0;          // counted from 1; see IncludedText
    std::string_view text; // as written; character literals are numbers
};

// The tokens end with one of kind End.
struct ScriptSource {
    std::vector<ScriptToken> tokens;
    std::deque<std::string> texts; // what the tokens view
    std::string definitions;       // its #define and #class lines
    bool isBroken = false;         // a quote is missing: further messages would mean nothing
};

struct ScriptSourceStream {
    std::shared_ptr<ScriptSource> source;
    size_t position = 0;
};

// What is wrong with the text goes to the compiler's errors. The definitions of another source may
// count for this one, too.
void ScriptTextToStream(ScriptCompiler& compiler, ScriptSourceStream& stream, std::string_view text,
                        std::string_view definitions = {});

// The braces that a program stands in. Line 1 of the text is line 2 of the result; messages count
// from the text.
std::string WrapScriptText(std::string_view text);

// What stands between the quotes of a text token: \n is a line end, \t a tab, \" and \' the quote;
// other backslashes stand for themselves.
std::string DecodeScriptText(std::string_view token);

// The tokens from first to end as a message shows them.
std::string TextOfTokens(const ScriptSource& source, size_t first, size_t end);
