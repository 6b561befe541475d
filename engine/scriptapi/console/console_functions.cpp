// A screen of characters that scripts write into.

#include "engine/runtime/toolkit/text_console.h"

#include <cmath>

#include "engine/game/game_camera.h"
#include "engine/game/script_fonts.h"
#include "engine/render/program_fonts.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/convert.h"
#include "platform/basics/utf8.h"
#include "platform/basics/word_edges.h"

namespace {

// One for each game.
ScriptConsole& ConsoleOf(const ScriptCall& call) {
    return RunShare<ScriptConsole>(call);
}

int32_t Init(ScriptCall& call) {
    InitConsole(ConsoleOf(call), call.Int(0), call.Int(1));
    return 0;
}

int32_t Clear(ScriptCall& call) {
    ClearConsole(ConsoleOf(call));
    return 0;
}

// ---- The cursor

int32_t Locate(ScriptCall& call) {
    ConsoleOf(call).cursorX = call.Int(0);
    ConsoleOf(call).cursorY = call.Int(1);
    return 0;
}

template <int ScriptConsole::*field>
int32_t Get(ScriptCall& call) {
    return ConsoleOf(call).*field;
}

template <int ScriptConsole::*count, int ScriptConsole::*cursor, int (*viewSize)(const Session&)>
int32_t GetPixel(ScriptCall& call) {
    const ScriptConsole& console = ConsoleOf(call);
    return TruncateToInt(static_cast<double>(viewSize(*call.session)) / console.*count *
                         console.*cursor);
}

// ---- Writing

int32_t Print(ScriptCall& call) {
    PrintOnConsole(ConsoleOf(call), ToFontText(call.Text(0)));
    return 0;
}

int32_t PrintCharacter(ScriptCall& call) {
    const char character = static_cast<char>(call.Int(0));
    PrintOnConsole(ConsoleOf(call), std::string_view(&character, 1));
    return 0;
}

template <Vec4 ScriptConsole::*colour>
int32_t SetColour(ScriptCall& call) {
    Vec4& c = ConsoleOf(call).*colour;
    const Vec3 rgb = {static_cast<float>(call.Int(0)), static_cast<float>(call.Int(1)),
                      static_cast<float>(call.Int(2))};
    c = {rgb.x / 255, rgb.y / 255, rgb.z / 255, c.w};
    return 0;
}

int32_t SetBackgroundAlpha(ScriptCall& call) {
    ConsoleOf(call).backgroundColour.w = static_cast<float>(call.Int(0)) / 255;
    return 0;
}

int32_t TakeColoursOfCell(ScriptCall& call) {
    ScriptConsole& console = ConsoleOf(call);
    if (const ConsoleCell* cell = ConsoleCellAt(console, console.cursorX, console.cursorY)) {
        const auto part = [](CellColour colour, int shift) {
            return static_cast<float>(colour >> shift & 255) / 255;
        };
        const CellColour text = cell->textColour, back = cell->backgroundColour;
        console.textColour = {part(text, 0), part(text, 8), part(text, 16), console.textColour.w};
        console.backgroundColour = {part(back, 0), part(back, 8), part(back, 16), part(back, 24)};
    }
    return 0;
}

// ---- Reading

int32_t GetCharacter(ScriptCall& call) {
    const ScriptConsole& console = ConsoleOf(call);
    const ConsoleCell* cell =
        call.Int(1) < console.rows ? ConsoleCellAt(console, call.Int(0), call.Int(1)) : nullptr;
    return cell != nullptr ? static_cast<uint8_t>(cell->character) : 0;
}

// No value: the function goes on. Else its result.
std::optional<int32_t> RefuseVariable(const ScriptCall& call, int argument) {
    const ScriptKind kind = NamedVariable(call, argument).kind;
    if (kind == ScriptKind::None) {
        return call.Fail("Error in scan format variables.");
    }
    return kind == ScriptKind::String ? std::nullopt : std::optional(0);
}

// Cut where the variable's buffer ends.
void WriteText(const ScriptCall& call, int argument, std::string_view text) {
    const std::span<char> room = NamedText(call, argument);
    if (!room.empty()) {
        const size_t length = CopyAtMost(room.first(room.size() - 1), text);
        room[length] = '\0';
    }
}

int32_t ReadRow(ScriptCall& call) {
    constexpr std::string_view blanks("\0 \t\n\r", 5);
    const ScriptConsole& console = ConsoleOf(call);
    if (call.Int(0) < 0 || call.Int(0) >= console.rows) {
        return 0;
    }
    if (const auto result = RefuseVariable(call, 1)) {
        return *result;
    }
    const std::string row = ConsoleRowText(console, call.Int(0));
    const size_t start = row.find_first_not_of(blanks);
    if (start == row.npos) {
        return 0;
    }
    std::string text = row.substr(start, row.find_last_not_of(blanks) - start + 1);
    std::ranges::replace(text, '\0', ' '); // cells in between that nobody wrote
    WriteText(call, 1, text);
    return 1;
}

void KeepCursorInGrid(ScriptConsole& console) {
    console.cursorX = std::clamp(console.cursorX, 0, console.columns - 1);
    console.cursorY = std::clamp(console.cursorY, 0, console.rows - 1);
}

template <size_t (*findEdge)(std::string_view, size_t)>
int32_t MoveToWordEdge(ScriptCall& call) {
    ScriptConsole& console = ConsoleOf(call);
    KeepCursorInGrid(console);
    console.cursorX = static_cast<int>(
        findEdge(ConsoleRowText(console, console.cursorY), static_cast<size_t>(console.cursorX)));
    return console.cursorX;
}

// From the cursor on, into the following rows.
std::string TextFromCursor(const ScriptConsole& console, int length, bool stopsAtBlank) {
    std::string text;
    for (int i = 0; i < length; i++) {
        const int place = console.cursorX + i;
        const ConsoleCell* cell = ShownCellAt(console, place % console.columns,
                                              console.cursorY + place / console.columns);
        const char character = cell != nullptr ? cell->character : '\0';
        const bool isBlank = character == '\0' || character == ' ' || character == '\t' ||
                             character == '\n' || character == '\r';
        if (cell == nullptr || (stopsAtBlank && isBlank)) {
            break;
        }
        text += character == '\0' ? ' ' : character;
    }
    return text;
}

template <bool isWord>
int32_t ReadFromCursor(ScriptCall& call) {
    ScriptConsole& console = ConsoleOf(call);
    KeepCursorInGrid(console);
    if (const auto result = RefuseVariable(call, 0)) {
        return *result;
    }
    const int length = isWord ? consoleCellCount : std::clamp(call.Int(1), 0, consoleCellCount);
    WriteText(call, 0, TextFromCursor(console, length, isWord));
    return 1;
}

// ---- Scrolling

int32_t SwitchConsoleMode(ScriptCall& call) {
    int& offset = ConsoleOf(call).scrollOffset;
    offset = call.Int(0) != 0 ? std::max(offset, 0) : -1;
    return 0;
}

int32_t SetWindow(ScriptCall& call) {
    ScriptConsole& console = ConsoleOf(call);
    console.windowLeft = std::max(call.Int(0), 0);
    console.windowTop = std::max(call.Int(1), 0);
    console.windowRight = call.Int(2) < 0 ? console.columns : call.Int(2);
    console.windowBottom = call.Int(3) < 0 ? console.rows : call.Int(3);
    return 0;
}

template <int dx, int dy>
int32_t Scroll(ScriptCall& call) {
    ScrollConsole(ConsoleOf(call), dx, dy);
    return 0;
}

template <int rows>
int32_t MoveView(ScriptCall& call) {
    MoveConsoleView(ConsoleOf(call), rows);
    return 0;
}

// ---- Drawing

void Draw(const ScriptCall& call, ConsoleLook look) {
    constexpr float textPart = 0.83f, blinkFrames = 50, cursorFrom = 25;
    ScriptConsole& console = ConsoleOf(call);
    Session& session = *call.session;
    RenderDevice& device = DeviceOf(call);
    const int glyphHeight = std::max(HostOf(call).fonts->defaultTextFont.glyphHeight, 1);
    look.textScale =
        look.height / static_cast<float>(console.rows) * textPart / static_cast<float>(glyphHeight);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    DrawConsoleBackground(device, console, look);
    DrawWithScriptFont(session, [&](const BitmapFont& font) {
        look.font = &font;
        DrawConsoleText(console, look);
    });
    console.blinkCounter =
        std::fmod(console.blinkCounter + session.game->frameStepFactor, blinkFrames);
    if (console.blinkCounter > cursorFrom && call.Int(0) != 0) {
        DrawConsoleCursor(device, console, look);
    }
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderBlend, blendOff);
}

int32_t DrawWhole(ScriptCall& call) {
    Draw(call, {.width = static_cast<float>(ViewportWidth(*call.session)),
                .height = static_cast<float>(ViewportHeight(*call.session))});
    return 0;
}

int32_t DrawInRectangle(ScriptCall& call) {
    const auto number = [&call](int i) { return static_cast<float>(call.Int(i)); };
    Draw(call, {.x = number(1),
                .y = number(2),
                .width = number(3) - number(1),
                .height = number(4) - number(2),
                .follows = false});
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"initConsole", Init},
    {"cls", Clear},
    {"locate", Locate},
    {"locationx", Get<&ScriptConsole::cursorX>},
    {"locationy", Get<&ScriptConsole::cursorY>},
    {"coordx", GetPixel<&ScriptConsole::columns, &ScriptConsole::cursorX, ViewportWidth>},
    {"coordy", GetPixel<&ScriptConsole::rows, &ScriptConsole::cursorY, ViewportHeight>},
    {"print", Print},
    {"printchar", PrintCharacter},
    {"color", SetColour<&ScriptConsole::textColour>},
    {"bgcolor", SetColour<&ScriptConsole::backgroundColour>},
    {"bgalpha", SetBackgroundAlpha},
    {"getcolor", TakeColoursOfCell},
    {"charfeed", GetCharacter},
    {"linefeed", ReadRow},
    {"leftspace", MoveToWordEdge<StartOfWord>},
    {"rightspace", MoveToWordEdge<EndOfWord>},
    {"gettext", ReadFromCursor<false>},
    {"gettextspace", ReadFromCursor<true>},
    {"console", SwitchConsoleMode},
    {"border", SetWindow},
    {"scrollup", Scroll<0, -1>},
    {"scroll", Scroll<0, -1>},
    {"scrolldown", Scroll<0, 1>},
    {"scrollleft", Scroll<-1, 0>},
    {"scrollright", Scroll<1, 0>},
    {"fullscrollup", MoveView<1>},
    {"fullscrolldown", MoveView<-1>},
    {"drawConsole", DrawWhole, Gate::Device},
    {"drawConsoleBorder", DrawInRectangle, Gate::Device},
};

} // namespace

void BindConsoleConsoleFunctions(Session& session) {
    BindHandlers(session, handlers);
}
