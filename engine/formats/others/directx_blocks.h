#pragma once

// The nested blocks that a DirectX file in text form consists of.

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// "Kind name { numbers, a text and blocks }". One without a kind refers to the block of its name.
struct XBlock {
    std::string kind;         // in upper case
    std::string_view written; // the kind as it stands there; empty: it touches the brace
    std::string_view name;
    std::vector<double> numbers;
    std::string_view text;
    std::vector<XBlock> blocks;
};

// All that stands behind the header, as one block. What it returns points into the text. No value:
// braces don't match, or are too deep.
std::optional<XBlock> ReadXBlocks(std::string_view text);

// Null: there is none.
const XBlock* FindBlock(const XBlock& parent, std::string_view kind);

// The numbers of a block, one after the other; zeros behind the last.
struct XNumbers {
    std::span<const double> rest;
    bool failed = false;

    double Next();
    float Float();
    int Int();
    // Of things that need so many numbers at least.
    int Count(size_t size);
    // Empty if there are fewer.
    std::span<const double> Take(size_t count);
};
