#include "engine/shader/shader_words.h"

#include <algorithm>

namespace {

size_t WordLength(std::string_view text) {
    const auto isLetter = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '_';
    };
    return std::ranges::find_if_not(text, isLetter) - text.begin();
}

// Length of what stands in the parentheses that are open at the start of the text.
size_t EnclosedLength(std::string_view text) {
    size_t length = 0;
    for (int depth = 1; length < text.size(); length++) {
        depth += text[length] == '(' ? 1 : text[length] == ')' ? -1 : 0;
        if (depth == 0) {
            break;
        }
    }
    return length;
}

// Takes "Sample(smp, place)" or "SampleLevel(smp, place,0)" off the front of the text.
std::string TakeSample(std::string_view& text, std::string_view texture, const ShaderWords& words) {
    const bool firstLevel = text.starts_with("SampleLevel");
    text.remove_prefix(text.find('(') + 1);
    std::string_view place = text.substr(0, EnclosedLength(text));
    text.remove_prefix(std::min(place.size() + 1, text.size()));
    const bool inVertexProgram = place.starts_with("smpvs");
    place.remove_prefix(place.find(' ') + 1);
    place.remove_suffix(firstLevel ? 2 : 0);
    return words.sample({texture, ExchangeWords(place, words), firstLevel, inVertexProgram});
}

// Takes "(vector,matrix)" off the front of the text: a product the other way round, where matrices
// are kept by columns.
std::string TakeTransform(std::string_view& text, const ShaderWords& words) {
    const std::string_view inside = text.substr(1, EnclosedLength(text.substr(1)));
    text.remove_prefix(std::min(inside.size() + 2, text.size()));
    size_t comma = 0;
    for (int depth = 0; comma < inside.size() && (inside[comma] != ',' || depth > 0); comma++) {
        depth += inside[comma] == '(' ? 1 : inside[comma] == ')' ? -1 : 0;
    }
    const auto written = [&](std::string_view part) {
        part.remove_prefix(std::min(part.find_first_not_of(' '), part.size()));
        return ExchangeWords(part.substr(0, part.find_last_not_of(' ') + 1), words);
    };
    return "(" + written(inside.substr(std::min(comma + 1, inside.size()))) + " * " +
           written(inside.substr(0, comma)) + ")";
}

} // namespace

std::string ExchangeWords(std::string_view line, const ShaderWords& words) {
    constexpr std::string_view hint = "[loop] "; // of HLSL only
    line.remove_prefix(words.word && line.starts_with(hint) ? hint.size() : 0);
    std::string result;
    while (!line.empty()) {
        const std::string_view word = line.substr(0, WordLength(line));
        if (word.empty()) {
            result += line[0];
            line.remove_prefix(1);
            continue;
        }
        std::string_view rest = line.substr(word.size());
        if (words.sample &&
            (rest.starts_with(".Sample(smp") || rest.starts_with(".SampleLevel(smp"))) {
            rest.remove_prefix(1);
            result += TakeSample(rest, word, words);
            line = rest;
            continue;
        }
        if (word == "mul" && words.word) {
            result += TakeTransform(rest, words);
            line = rest;
            continue;
        }
        if (word == "inout" && words.hasReferences) {
            const size_t type = 1 + WordLength(rest.substr(1));
            result += "thread" + std::string(rest.substr(0, type)) + " &";
            line = rest.substr(std::min(type + 1, rest.size()));
            continue;
        }
        const bool isStructure = (word == "i" || word == "o") && rest.starts_with('.');
        const std::string_view member =
            isStructure ? line.substr(0, 2 + WordLength(rest.substr(1))) : word;
        const auto found =
            std::ranges::find(words.members, member, &std::pair<std::string, std::string>::first);
        if (found != words.members.end()) {
            result += found->second;
            line.remove_prefix(member.size());
        } else {
            result += words.word ? words.word(word) : std::string(word);
            line = rest;
        }
        // What is selected of a word is no word.
        if (line.starts_with('.')) {
            const size_t selector = 1 + WordLength(line.substr(1));
            result += line.substr(0, selector);
            line.remove_prefix(selector);
        }
    }
    return result;
}
