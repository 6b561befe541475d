#include "platform/settings/settings.h"

#include <algorithm>
#include <cassert>

#include "platform/files/files.h"

namespace {

// Line ends are written as \n and \r, and a backslash as two.
std::string Escape(std::string_view value) {
    std::string escaped;
    for (const char c : value) {
        switch (c) {
            case '\n':
                escaped += "\\n";
                break;
            case '\r':
                escaped += "\\r";
                break;
            case '\\':
                escaped += "\\\\";
                break;
            default:
                escaped += c;
        }
    }
    return escaped;
}

std::string Unescape(std::string_view escaped) {
    std::string value;
    for (size_t i = 0; i < escaped.size(); i++) {
        if (escaped[i] != '\\' || i + 1 == escaped.size()) {
            value += escaped[i];
            continue;
        }
        i++;
        value += escaped[i] == 'n' ? '\n' : escaped[i] == 'r' ? '\r' : escaped[i];
    }
    return value;
}

std::string_view TrimBlanks(std::string_view text) {
    const size_t start = std::min(text.find_first_not_of(" \t"), text.size());
    return text.substr(start, text.find_last_not_of(" \t") + 1 - start);
}

} // namespace

Settings ReadSettings(std::string_view path) {
    Settings settings;
    const std::string file = ReadTextFile(path).value_or("");
    std::string_view text = file;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.ends_with('\r')) {
            line.remove_suffix(1);
        }
        const size_t equals = line.find('=');
        const std::string_view name = TrimBlanks(line.substr(0, equals));
        if (equals == std::string_view::npos || name.empty()) {
            continue;
        }
        // One blank belongs to the separator, further ones to the value.
        const std::string_view value = line.substr(equals + 1);
        settings[std::string(name)] = Unescape(value.substr(value.starts_with(' ') ? 1 : 0));
    }
    return settings;
}

bool SaveSettings(std::string_view path, const Settings& settings) {
    std::string text;
    for (const auto& [name, value] : settings) {
        assert(!name.empty() && name.find_first_of("=\r\n") == std::string::npos &&
               TrimBlanks(name) == name);
        text.append(name).append(" = ").append(Escape(value)).append("\n");
    }
    return SaveTextFile(path, text);
}
