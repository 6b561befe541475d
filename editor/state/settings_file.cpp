#include "editor/state/settings_file.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <span>
#include <utility>

#include "editor/state/editor_program.h"
#include "engine/game/network_access.h"
#include "engine/game/run_shares.h"
#include "engine/scene/secondary_scene.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"
#include "platform/files/files.h"
#include "platform/files/places.h"

namespace {

constexpr size_t recentFilesOfOldVersions = 6;
constexpr int largestSide = 16384; // of windows and pictures

// One line of the file, tied to its setting.
struct Line {
    std::string key;
    std::string value; // as it is now
    std::function<void(std::string_view)> read;
    bool mayBeMissing = false; // files of old versions go on with the next line
};

// The program's share.
struct SettingsFile {
    bool hasFailed = false;
    std::vector<std::string> values; // of all lines, when this program last read or saved them
};

Line SwitchLine(const char* key, bool& setting, const char* on = "on", const char* off = "off") {
    return {key, setting ? on : off,
            [&setting, on](std::string_view text) { setting = text == on; }};
}

Line NumberLine(const char* key, int& setting, int least, int most) {
    return {key, std::to_string(setting), [&setting, least, most](std::string_view text) {
                setting = std::clamp(ParseInt(text, setting), least, most);
            }};
}

Line ScaleLine(const char* key, float& setting) {
    return {key, std::to_string(std::lround(setting * 100)), [&setting](std::string_view text) {
                setting = static_cast<float>(std::clamp(ParseInt(text), 100, 200)) / 100;
            }};
}

// A line end in the text would move all later settings.
Line TextLine(std::string key, std::string& setting) {
    return {std::move(key), setting.find_first_of("\r\n") == std::string::npos ? setting : "",
            [&setting](std::string_view text) { setting = text; }};
}

Line AdvisesLine(int& index) {
    return {"advises", index < 0 ? "off" : std::to_string(index),
            [&index](std::string_view text) { index = text == "off" ? -1 : 0; }};
}

std::string UsualWallpaper(const EditorProgram& program) {
    return JoinPath(program.folders.program, "background.jp2");
}

// The usual one is stored without its path, which changes when the program is moved.
Line WallpaperLine(EditorProgram& program) {
    std::string& path = program.wallpaper.wallpaperPath;
    Line line = TextLine("wallpaper", path);
    line.value = path == UsualWallpaper(program) ? "" : line.value;
    return line;
}

std::vector<Line> LinesOf(EditorProgram& program) {
    constexpr int most = 1000000;
    EditorSettings& settings = program.settings;
    std::vector<Line> lines = {
        SwitchLine("fcc_active", settings.fccActive),
        TextLine("texture_directory", settings.textureDirectory),
        TextLine("objects_directory", settings.objectsDirectory),
        {"high_precision", settings.highPrecision ? "on" : "off", [](std::string_view) {}},
        NumberLine("backups_frequency", settings.backupsFrequency, fewestStepsToBackup, most),
        SwitchLine("economic_mode", settings.economicMode),
        NumberLine("panels_color_r", settings.panelColor[0], 0, 255),
        NumberLine("panels_color_g", settings.panelColor[1], 0, 255),
        NumberLine("panels_color_b", settings.panelColor[2], 0, 255),
    };
    for (size_t i = 0; i < settings.recentFiles.size(); i++) {
        lines.push_back(TextLine("recent_file_" + std::to_string(i + 1), settings.recentFiles[i]));
        lines.back().mayBeMissing = i >= recentFilesOfOldVersions;
    }
    lines.insert(lines.end(),
                 {SwitchLine("shadows_in_lightmap", settings.shadowsInLightmap),
                  SwitchLine("tree_shadows", settings.treeShadows),
                  NumberLine("anim_tri_screen_x", settings.captureWidth, 1, largestSide),
                  NumberLine("anim_tri_screen_y", settings.captureHeight, 1, largestSide),
                  SwitchLine("window_style", settings.windowStyle),
                  SwitchLine("load_style", settings.loadStyle),
                  NumberLine("size_window_x", settings.windowWidth, 1, largestSide),
                  NumberLine("size_window_y", settings.windowHeight, 1, largestSide),
                  AdvisesLine(settings.advisesIndex), NumberLine("icons", settings.uiTheme, 0, 3),
                  SwitchLine("renderingshadows", settings.shadowMapping, "shadowmapping",
                             "degeneratededges"),
                  WallpaperLine(program), SwitchLine("maximized", settings.startMaximized),
                  ScaleLine("rightmenu", settings.rightPanelScale),
                  ScaleLine("editor", settings.codeEditorScale),
                  SwitchLine("disablewebupdate", settings.disableWebUpdate),
                  NumberLine("dayofthemonth", settings.dayOfTheMonth, 0, 31)});
    return lines;
}

// They follow the others, but only in the files of those who have added them.
std::vector<Line> AddressLinesOf(EditorSettings& settings) {
    return {TextLine("update_address", settings.updateAddress),
            TextLine("web_site_address", settings.webSiteAddress),
            TextLine("donation_address", settings.donationAddress),
            TextLine("lobby_address", settings.lobbyAddress)};
}

// Up to the line's last bracket, since those in a path needn't come in pairs.
std::optional<std::string_view> ValueOfLine(std::string_view line) {
    const size_t open = line.find('['), close = line.find_last_not_of(" \t\r");
    if (open != std::string_view::npos && line[close] == ']') {
        return line.substr(open + 1, close - open - 1);
    }
    return TextInsideBrackets(line);
}

void ReadLines(const std::vector<Line>& lines, std::string_view text, size_t& position) {
    for (const Line& line : lines) {
        size_t next = position;
        const std::string_view found = NextTextLine(text, next).value_or("");
        if (line.mayBeMissing && found.find("recent_file") == std::string_view::npos) {
            continue;
        }
        position = next;
        if (const std::optional<std::string_view> value = ValueOfLine(found)) {
            line.read(*value);
        }
    }
}

std::string TextOfLines(const std::vector<Line>& lines) {
    std::string text;
    for (const Line& line : lines) {
        text += line.key + " = [" + line.value + "]\n";
    }
    return text;
}

std::vector<std::string> ValuesOf(EditorProgram& program) {
    std::vector<std::string> values;
    for (const std::vector<Line>& lines : {LinesOf(program), AddressLinesOf(program.settings)}) {
        std::ranges::transform(lines, std::back_inserter(values), &Line::value);
    }
    return values;
}

// Another editor may have saved its settings since: what this one has left alone stays as it is in
// the file. The recent files are one setting.
void KeepSettingsOfOthers(std::vector<Line>& lines, std::span<const std::string> known,
                          std::string_view text, size_t& position) {
    const auto isRecentFile = [&](size_t i) { return lines[i].key.starts_with("recent_file"); };
    bool hasNewRecentFiles = false;
    for (size_t i = 0; i < lines.size(); i++) {
        hasNewRecentFiles |= isRecentFile(i) && lines[i].value != known[i];
    }
    std::vector<Line> stored = lines;
    for (size_t i = 0; i < lines.size(); i++) {
        const bool isNew = isRecentFile(i) ? hasNewRecentFiles : lines[i].value != known[i];
        stored[i].read = [&line = lines[i], isNew](std::string_view value) {
            if (!isNew) {
                line.value = value;
            }
        };
    }
    ReadLines(stored, text, position);
}

bool WriteSettingsFile(EditorProgram& program) {
    const std::string path = SettingsFilePath(program);
    const std::optional<std::string> old = ReadTextFile(path);
    std::vector<Line> lines = LinesOf(program), addresses = AddressLinesOf(program.settings);
    std::vector<std::string>& known = program.shares.Get<SettingsFile>().values;
    if (old && !known.empty()) {
        size_t position = 0;
        KeepSettingsOfOthers(lines, known, *old, position);
        KeepSettingsOfOthers(addresses, std::span(known).subspan(lines.size()), *old, position);
    }
    std::string text = TextOfLines(lines);
    if (std::ranges::any_of(addresses, [](const Line& line) { return !line.value.empty(); })) {
        text += TextOfLines(addresses);
    }
    if (old != text && !SaveTextFile(path, text)) {
        return false; // what has changed is saved the next time
    }
    known = ValuesOf(program);
    return true;
}

std::string UserFolder(std::string_view key) {
    const std::string folder = DesktopFolder(key);
    return FolderExists(folder) ? folder : HomeFolder();
}

} // namespace

std::string SettingsFilePath(const EditorProgram& program) {
    return JoinPath(program.folders.settings, "3d_brackfen.cfg");
}

void LoadEditorSettings(EditorProgram& program) {
    EditorSettings& settings = program.settings;
    settings.textureDirectory = UserFolder("PICTURES");
    settings.objectsDirectory = UserFolder("DOCUMENTS");
    const std::optional<std::string> text = ReadTextFile(SettingsFilePath(program));
    settings.firstRun = !text;
    if (text) {
        size_t position = 0;
        ReadLines(LinesOf(program), *text, position);
        ReadLines(AddressLinesOf(settings), *text, position);
    } else {
        // There is no window yet to tell of a failure: the next saving does.
        WriteSettingsFile(program);
    }
    if (program.wallpaper.wallpaperPath.empty()) {
        program.wallpaper.wallpaperPath = UsualWallpaper(program);
    }
    program.shares.Get<SettingsFile>().values = ValuesOf(program);
}

void SaveEditorSettings(EditorProgram& program) {
    if (!program.tabs.tabs.empty()) {
        const SceneRecord& scene = CurrentScene(program);
        program.settings.highPrecision = scene.precisionMode != 0;
        program.settings.shadowMapping = scene.shadersMethod[0] != 0;
    }
    const bool fails = !WriteSettingsFile(program);
    if (!std::exchange(program.shares.Get<SettingsFile>().hasFailed, fails) && fails) {
        ShowMessageText(program, "The file " + SettingsFilePath(program) +
                                     " can't be written: the settings hold until the editor ends.");
    }
}

void ApplySettingsToSession(const EditorProgram& program, Session& session) {
    SceneRecord& scene = *session.scenes->mainScene;
    scene.shadowsInLightmaps = program.settings.shadowsInLightmap;
    scene.vegetalSunShadows = program.settings.treeShadows ? 1 : 0;
    scene.lightmapSize = program.shares.Get<PassingSettings>().lightmapSize;
    session.project.startFolder = program.settings.objectsDirectory;
    SessionShare<NetworkAccess>(session).lobbyAddress = program.settings.lobbyAddress;
}
