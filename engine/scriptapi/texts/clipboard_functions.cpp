// Texts that leave the script: onto the clipboard and into the render log.

#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/texts/text_arguments.h"
#include "engine/session/game_host.h"
#include "platform/basics/utf8.h"

namespace {

struct ScriptClipboard {
    std::string clipboardText; // what the functions have collected
    int clipboardLineMode = 0; // not 0: each text becomes a line of a string literal of C
};

std::string LiteralLine(std::string_view text) {
    return "\t\"" + std::string(text) + "\\n\"\n";
}

std::string InLineMode(const ScriptCall& call, std::string_view text) {
    constexpr size_t longestLine = 1023;
    if (ThreadShare<ScriptClipboard>(call).clipboardLineMode == 0) {
        return std::string(text);
    }
    text.remove_suffix(text.empty() ? 0 : 1); // its own line end
    return LiteralLine(text.substr(0, longestLine));
}

int32_t PutOnClipboard(const ScriptCall& call, std::string_view text, bool append) {
    constexpr size_t mostBytes = 1 << 20;
    std::string& collected = ThreadShare<ScriptClipboard>(call).clipboardText;
    collected.resize(append ? collected.size() : 0);
    collected += text.substr(0, mostBytes - collected.size());
    HostOf(call).setClipboardText(ToUtf8(collected));
    return 0;
}

template <bool append>
int32_t PutText(ScriptCall& call) {
    return PutOnClipboard(call, InLineMode(call, call.Text(0)), append);
}

int32_t AppendLine(ScriptCall& call) {
    return PutOnClipboard(call, LiteralLine(call.Text(0)), true);
}

int32_t PutVariable(ScriptCall& call) {
    const TextBuffer text = TextByName(call, 0);
    return text.isText ? PutOnClipboard(call, text.Text(), false) : 0;
}

int32_t SetLineMode(ScriptCall& call) {
    ThreadShare<ScriptClipboard>(call).clipboardLineMode = call.Int(0);
    return 0;
}

int32_t Log(const ScriptCall& call, std::string_view line) {
    WriteRenderLog(DeviceOf(call), line);
    return 0;
}

int32_t LogText(ScriptCall& call) {
    return Log(call, call.Text(0));
}

int32_t LogInt(ScriptCall& call) {
    return Log(call, "(" + std::to_string(call.Int(0)) + ")");
}

int32_t LogEightSigns(ScriptCall& call) {
    std::string line = "|........|";
    for (int i = 0; i < 8; i++) {
        line[i + 1] = call.Int(i) == 1 ? 'o' : call.Int(i) == -1 ? 'x' : '.';
    }
    return Log(call, line);
}

constexpr ScriptHandler handlers[] = {
    {"addStringClipBoard", PutText<true>},
    {"addStringClipBoardln", AppendLine},
    {"setStringClipBoard", PutText<false>},
    {"setClipBoard", PutVariable},
    {"toggleClipBoardln", SetLineMode},
    {"logs", LogText},
    {"logi", LogInt},
    {"logi8", LogEightSigns},
};

} // namespace

void BindTextsClipboardFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
