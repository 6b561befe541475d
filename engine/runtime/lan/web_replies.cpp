#include "engine/runtime/lan/web_replies.h"

#include <algorithm>

#include "platform/basics/text_numbers.h"

std::vector<std::string_view> LinesOfReply(std::string_view reply) {
    std::vector<std::string_view> lines;
    reply = reply.substr(0, reply.find('\0'));
    while (!reply.empty()) {
        const size_t length = std::min(reply.find_first_of("\r\n"), reply.size());
        if (length > 0) {
            lines.push_back(reply.substr(0, length));
        }
        reply.remove_prefix(std::min(length + 1, reply.size()));
    }
    return lines;
}

std::vector<std::string_view> ParseMarkedReply(std::string_view reply, std::string_view marker) {
    std::vector<std::string_view> lines = LinesOfReply(reply);
    const auto found = std::ranges::find(lines, marker);
    lines.erase(lines.begin(), found == lines.end() ? found : found + 1);
    return lines;
}

LobbyReply ParseLobbyReply(std::string_view reply, std::string_view marker) {
    LobbyReply answer;
    const std::vector<std::string_view> lines = LinesOfReply(reply);
    for (size_t i = 0; i < lines.size(); i++) {
        if (answer.hasAddress) {
            answer.lines.push_back(lines[i]);
        }
        if (lines[i] == marker) {
            answer.hasAddress = true;
            i++;
            answer.publicAddress = i < lines.size() ? lines[i] : "";
        }
    }
    return answer;
}

std::optional<std::array<int, 4>> ReadOfferedVersion(std::string_view text) {
    constexpr std::string_view start = "BRACKFEN VERSION", end = "BRACKFEN END";
    text = text.substr(0, text.find(end) == std::string_view::npos ? 0 : text.find(end));
    const size_t found = text.find(start);
    if (found == std::string_view::npos || std::ranges::count(text.substr(found), '_') != 3) {
        return std::nullopt;
    }
    text.remove_prefix(found + start.size());
    std::array<int, 4> version = {};
    for (int i = 0; i < 4; i++) {
        if (i > 0 && !text.starts_with('_')) {
            return std::nullopt;
        }
        text.remove_prefix(i > 0 ? 1 : 0);
        const std::optional<int> number = TakeInt(text);
        if (!number) {
            return std::nullopt;
        }
        version[i] = *number;
    }
    return version;
}
