#pragma once

// Many functions on texts come in two forms: one takes strings, the other their names.

#include "engine/scriptapi/arguments/variable_arguments.h"

constexpr std::string_view unknownTextVariable = "Error in scan format variables.";

// The buffer of a string, which may hold an array of texts of equal room.
struct TextBuffer {
    ScriptText bytes;
    bool exists = true; // false: no variable has the name
    bool isText = true;

    std::string_view Text() const { return TextAt(0); }
    // Empty outside the buffer.
    std::string_view TextAt(int64_t offset) const;
    // These cut what doesn't fit into the buffer.
    void Write(std::string_view text) const { WriteAt(0, text); }
    void WriteAt(int64_t offset, std::string_view text) const;
    // Also cuts what would run into the next element of an array.
    void WriteElement(int64_t number, int size, std::string_view text) const;
    // How many of the first elements of an array begin within the buffer.
    int ElementsWithin(int count, int size) const;
};

using TextFinder = TextBuffer (*)(const ScriptCall&, int argument);
TextBuffer GivenText(const ScriptCall& call, int argument);
TextBuffer TextByName(const ScriptCall& call, int argument);

// Where the element that an argument numbers begins in an array whose size another one gives.
inline int64_t ElementOffset(const ScriptCall& call, int sizeArgument, int numberArgument) {
    return int64_t{call.Int(sizeArgument)} * call.Int(numberArgument);
}
