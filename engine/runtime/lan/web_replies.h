#pragma once

// Answers of web servers as lines. Those that count follow a line that is equal to the marker.

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Empty lines are left out.
std::vector<std::string_view> LinesOfReply(std::string_view reply);

std::vector<std::string_view> ParseMarkedReply(std::string_view reply, std::string_view marker);

struct LobbyReply {
    std::string publicAddress; // of this machine, as the lobby saw it
    bool hasAddress = false;   // the reply had the marker
    std::vector<std::string_view> lines;
};
LobbyReply ParseLobbyReply(std::string_view reply, std::string_view marker);

// Of "BRACKFEN VERSION 3_13_29_2023 BRACKFEN END", which may stand among other text.
std::optional<std::array<int, 4>> ReadOfferedVersion(std::string_view text);
