#include "engine/edit/core/journal.h"

#include <utility>

#include "engine/edit/core/edit.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> visibleSigns[] = {
    {"\t", "\u2409"}, {"\n", "\u240a"}, {"\r", "\u240d"}};

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
    for (size_t at = text.find(from); at != std::string::npos;
         at = text.find(from, at + to.size())) {
        text.replace(at, from.size(), to);
    }
}

} // namespace

void JournalLine(Edit& edit, std::string_view line) {
    if (edit.journal == nullptr) {
        return;
    }
    std::string& stored = edit.journal->emplace_back(line);
    for (const auto& [control, sign] : visibleSigns) {
        ReplaceAll(stored, control, sign);
    }
}

std::string UnescapeJournalText(std::string_view text) {
    std::string plain(text);
    for (const auto& [control, sign] : visibleSigns) {
        ReplaceAll(plain, sign, control);
    }
    return plain;
}

void JournalCommand(Edit& edit, std::string_view keyword, std::string_view arguments) {
    JournalLine(edit, std::string(keyword) + " " + std::string(arguments));
}

void JournalCommandInt(Edit& edit, std::string_view keyword, int value) {
    JournalCommand(edit, keyword, std::to_string(value));
}

void JournalCommandInt2(Edit& edit, std::string_view keyword, int first, int second) {
    JournalCommand(edit, keyword, std::to_string(first) + " " + std::to_string(second));
}

void JournalCommandInt3(Edit& edit, std::string_view keyword, int first, int second, int third) {
    JournalCommandInt2(edit, std::string(keyword) + " " + std::to_string(first), second, third);
}

void JournalCommandFloat(Edit& edit, std::string_view keyword, float value) {
    JournalCommand(edit, keyword, JournalNumber(value));
}

void JournalCommandFloat3(Edit& edit, std::string_view keyword, float x, float y, float z) {
    JournalCommand(edit, keyword,
                   JournalNumber(x) + " " + JournalNumber(y) + " " + JournalNumber(z));
}

void JournalCommandVec3(Edit& edit, std::string_view keyword, const Vec3& point) {
    JournalCommandFloat3(edit, keyword, point.x, point.y, point.z);
}

std::string JournalNumber(float value) {
    const std::string usual = FormatFixed(value, 3);
    return ParseFloat(usual) == value ? usual : FormatShortest(value);
}
