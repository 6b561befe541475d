#include "engine/scene/link_tags.h"

#include <array>

#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

struct LinkKeyword {
    std::string_view word;
    LinkWord kind;
    bool toObject;
};

constexpr LinkKeyword pivotToWorld = {"SPIVOT", LinkWord::Pivot, false};
constexpr LinkKeyword pivotToObject = {"DPIVOT", LinkWord::Pivot, true};
constexpr LinkKeyword keywords[] = {
    {"SLINK", LinkWord::Link, false},    pivotToWorld,  {"SSPRING", LinkWord::Spring, false},
    {"DLINK", LinkWord::Link, true},     pivotToObject, {"DBALL", LinkWord::Ball, true},
    {"DSPRING", LinkWord::Spring, true},
};

bool Contains(std::string_view text, std::string_view word) {
    return text.find(word) != std::string_view::npos;
}

// Its end; npos: it isn't there. Other words may touch it: "SLINKXYZ", "SPIVOTYREL".
size_t FindKeyword(std::string_view line, const LinkKeyword& keyword) {
    const size_t at = line.find(keyword.word);
    return at != line.npos ? at + keyword.word.size() : at;
}

std::optional<Vec3> ThreeNumbers(std::string_view text) {
    std::array<float, 3> numbers;
    for (float& number : numbers) {
        const std::optional<double> taken = TakeDouble(text);
        if (!taken) {
            return std::nullopt;
        }
        number = static_cast<float>(*taken);
    }
    return Vec3{numbers[0], numbers[1], numbers[2]};
}

std::string_view GroupOf(std::string_view text) {
    return TextInsideParentheses(text).value_or(std::string_view());
}

// What follows the first group.
std::string_view BehindGroup(std::string_view text) {
    const auto group = TextInsideParentheses(text);
    return group ? text.substr(group->data() + group->size() + 1 - text.data())
                 : std::string_view();
}

bool IsAxis(char letter) {
    return letter >= 'X' && letter <= 'Z';
}

char LetterAt(std::string_view line, size_t position) {
    return position < line.size() ? line[position] : ' ';
}

// A word such as DPIVOTY behind SPIVOT only names the axis.
bool IsAxisOfOther(std::string_view line, const LinkKeyword& keyword, size_t keywordEnd) {
    const size_t fixed = FindKeyword(line, pivotToWorld);
    return keyword.kind == LinkWord::Pivot && keyword.toObject && fixed != line.npos &&
           !IsAxis(LetterAt(line, fixed)) && IsAxis(LetterAt(line, keywordEnd));
}

LinkTag ReadTag(std::string_view line, const LinkKeyword& keyword, size_t keywordEnd) {
    LinkTag tag = {.word = keyword.kind, .toObject = keyword.toObject, .points = GroupOf(line)};
    char letter = LetterAt(line, keywordEnd);
    if (keyword.kind == LinkWord::Pivot && !keyword.toObject && !IsAxis(letter)) {
        letter = LetterAt(line, FindKeyword(line, pivotToObject));
    }
    if (keyword.kind == LinkWord::Pivot && IsAxis(letter)) {
        tag.axis = Vec3{letter == 'X' ? 1.0f : 0.0f, letter == 'Y' ? 1.0f : 0.0f,
                        letter == 'Z' ? 1.0f : 0.0f};
    } else if (keyword.kind == LinkWord::Pivot || keyword.kind == LinkWord::Spring) {
        tag.stiffness = ParseFloat(tag.points, tag.stiffness);
        tag.axis = ThreeNumbers(tag.points);
        tag.points = GroupOf(BehindGroup(line));
    }
    if (keyword.toObject) {
        tag.object = ParseInt(TextInsideBrackets(line).value_or(std::string_view()), -1);
    }
    if (Contains(line, "XYZ")) {
        tag.coordinates = ThreeNumbers(tag.points);
        tag.point = tag.coordinates ? LinkPoint::Coordinates : LinkPoint::Owner;
    } else if (Contains(tag.points, "MIDDLE")) {
        tag.point = LinkPoint::Middle;
    } else if (Contains(tag.points, "THIS")) {
        tag.point = LinkPoint::Owner;
    }
    tag.turnsAxis = Contains(line, "REL");
    return tag;
}

} // namespace

std::vector<LinkTag> ReadLinkTags(std::string_view line) {
    std::vector<LinkTag> tags;
    for (const LinkKeyword& keyword : keywords) {
        const size_t end = FindKeyword(line, keyword);
        if (end != line.npos && !IsAxisOfOther(line, keyword, end)) {
            tags.push_back(ReadTag(line, keyword, end));
        }
    }
    return tags;
}
