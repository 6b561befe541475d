#pragma once

// What an editor of scripts proposes while somebody types: all that the engine, the language and
// the compiled scripts offer.

#include <string>
#include <string_view>
#include <vector>

struct ScriptApi;
struct ScriptFunction;

enum class CompletionKind { BuiltIn = 0, SecondaryScript = 1, MainScript = 2 };

struct CompletionEntry {
    std::string signature; // what is shown
    std::string name;      // what is typed
    std::string description;
    CompletionKind kind = CompletionKind::BuiltIn;
};

struct CompletionList {
    std::vector<CompletionEntry> entries;
    size_t completionBaseCount = 0; // of built-in ones, which come first and in order
};

// Capitals first, then small letters, digits and '_'.
bool IdentifierLess(std::string_view a, std::string_view b);

CompletionList BuildCompletionList(const ScriptApi& api);

// Of the tables in a page of docs/script-functions, whose rows name functions and then tell what
// they do.
void AddDescriptions(CompletionList& list, std::string_view page);

// "int steps(float length,vector from)", for a function of a compiled script.
std::string ScriptFunctionSignature(const ScriptFunction& function);

// The functions of compiled programs take the place of those of the last compile.
void ClearUserCompletions(CompletionList& list);
// Once for each signature.
void AddUserCompletion(CompletionList& list, std::string_view signature, CompletionKind kind);

// Those that fit the typed word, in the list's order. Functions of scripts also fit when they share
// only its beginning.
std::vector<const CompletionEntry*> FindCompletions(const CompletionList& list,
                                                    std::string_view word);

// Whether the script defines or calls a function of this name that isn't the engine's.
bool IsUserFunctionWord(const CompletionList& list, std::string_view text, std::string_view word);
