#include "engine/formats/others/directx_blocks.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/formats/model/model_text.h"
#include "platform/basics/convert.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr int deepestBlock = 256;

bool IsSeparator(char c) {
    return static_cast<uint8_t>(c) <= ' ' || c == ',' || c == ';';
}

// A brace, a quotation with its first quote, or a word; empty at the end.
std::string_view TakeToken(std::string_view& text) {
    for (;;) {
        text.remove_prefix(std::find_if_not(text.begin(), text.end(), IsSeparator) - text.begin());
        if (!text.starts_with('#') && !text.starts_with("//")) {
            break;
        }
        TakeLine(text);
    }
    const bool quoted = text.starts_with('"');
    const auto endsWord = [](char c) { return IsSeparator(c) || c == '{' || c == '}'; };
    const size_t length =
        quoted
            ? text.find('"', 1)
            : std::max<size_t>(std::find_if(text.begin(), text.end(), endsWord) - text.begin(), 1);
    const std::string_view token = text.substr(0, length);
    text.remove_prefix(std::min(token.size() + (quoted ? 1 : 0), text.size()));
    return token;
}

// Reads up to the block's closing brace; the outermost ends with the text.
[[nodiscard]] bool ReadBlock(std::string_view& text, XBlock& block, int depth) {
    std::string_view kind, name; // of the block that the next brace opens
    for (std::string_view token; !(token = TakeToken(text)).empty();) {
        std::string_view digits = token;
        if (token == "}") {
            block.name = block.kind.empty() ? kind : block.name;
            if (depth > 0) {
                return true;
            }
        } else if (token == "{") {
            const bool touches = kind.data() + kind.size() == token.data();
            block.blocks.push_back({UpperCaseText(kind), touches ? "" : kind, name});
            if (depth == deepestBlock || !ReadBlock(text, block.blocks.back(), depth + 1)) {
                return false;
            }
            kind = name = {};
        } else if (token[0] == '"') {
            block.text = token.substr(1);
        } else if (token[0] == '<') {
            continue; // an identifier for other programs
        } else if (!kind.empty()) {
            name = token;
        } else if (const auto number = block.kind.empty() ? std::nullopt : TakeDouble(digits)) {
            // Some programs write "nan" for the normals of faces without an area.
            constexpr double largest = std::numeric_limits<float>::max();
            block.numbers.push_back(std::abs(*number) <= largest ? *number : 0);
        } else {
            kind = token;
        }
    }
    return depth == 0;
}

} // namespace

std::optional<XBlock> ReadXBlocks(std::string_view text) {
    XBlock file;
    return ReadBlock(text, file, 0) ? std::optional(std::move(file)) : std::nullopt;
}

const XBlock* FindBlock(const XBlock& parent, std::string_view kind) {
    const auto found = std::find_if(parent.blocks.begin(), parent.blocks.end(),
                                    [kind](const XBlock& block) { return block.kind == kind; });
    return found == parent.blocks.end() ? nullptr : &*found;
}

double XNumbers::Next() {
    failed = failed || rest.empty();
    const double value = rest.empty() ? 0 : rest[0];
    rest = rest.subspan(rest.empty() ? 0 : 1);
    return value;
}

float XNumbers::Float() {
    return static_cast<float>(Next());
}

int XNumbers::Int() {
    return TruncateToInt(Next());
}

int XNumbers::Count(size_t size) {
    const int count = Int();
    failed = failed || count < 0 || static_cast<size_t>(count) > rest.size() / size;
    return failed ? 0 : count;
}

std::span<const double> XNumbers::Take(size_t count) {
    failed = failed || count > rest.size();
    const std::span<const double> taken = rest.first(failed ? 0 : count);
    rest = rest.subspan(taken.size());
    return taken;
}
