// Web servers: the lobby where players find each other, pages as lines, and files.

#include "engine/runtime/lan/web_replies.h"
#include "engine/script/decode.h"
#include "engine/scriptapi/network/network_game.h"
#include "platform/net/web.h"

namespace {

constexpr std::string_view lobbyPath = "party/party.php", lobbyMarker = "BRACKFEN";
constexpr size_t largestDownload = 1 << 30;

// A run share.
struct WebPublicAddress {
    std::string webPublicAddress; // of this machine, as the lobby last saw it
};

// Asks on another thread, so that the window stays alive and the user can stop the script.
template <typename Ask>
auto AskWeb(ScriptCall& call, WebLimits limits, const Ask& ask) {
    decltype(ask(limits)) answer;
    Job job = StartThread([&](JobControl& control) {
        limits.isCancelled = &control.cancelled;
        answer = ask(limits);
    });
    if (!WaitUntil(call.context, [&] { return job.Done(); })) {
        job.Cancel();
    }
    job.Join();
    return answer;
}

// With its header, whose lines can be keys too.
std::optional<std::string> GetPage(ScriptCall& call, const std::string& address) {
    auto answer =
        AskWeb(call, {}, [&](const WebLimits& limits) { return GetWebPage(address, limits); });
    return answer ? std::optional(answer->header + answer->body) : std::nullopt;
}

// Each line takes `size` bytes of the text that the argument names. Returns how many fit.
int32_t StoreLines(const ScriptCall& call, int argument, std::span<const std::string_view> lines,
                   int size) {
    const std::span<char> text = NamedText(call, argument);
    if (text.empty()) {
        return -1;
    }
    const size_t room = size > 0 ? text.size() / static_cast<size_t>(size) : 0;
    lines = lines.first(std::min(lines.size(), room));
    for (size_t i = 0; i < lines.size(); i++) {
        WriteText(text.subspan(i * size, size), lines[i]);
    }
    return static_cast<int32_t>(lines.size());
}

// ---- The lobby

std::optional<std::string> AskLobby(ScriptCall& call, std::string_view query,
                                    std::string_view name) {
    const std::string& lobby = SessionShare<NetworkAccess>(call).lobbyAddress;
    return lobby.empty() ? std::nullopt
                         : GetPage(call, WebAddress(lobby, lobbyPath,
                                                    std::string(query) + PercentEncode(name)));
}

int32_t StoreLobbyReply(const ScriptCall& call, const std::optional<std::string>& reply,
                        int argument) {
    if (!reply || NamedText(call, argument).empty()) {
        return -1;
    }
    const LobbyReply answer = ParseLobbyReply(*reply, lobbyMarker);
    if (answer.hasAddress) {
        RunShare<WebPublicAddress>(call).webPublicAddress = answer.publicAddress;
    }
    return StoreLines(call, argument, answer.lines, call.Int(argument + 1));
}

int32_t RegisterCreate(ScriptCall& call) {
    return StoreLobbyReply(
        call, AskLobby(call, "SETIP=1&GETIPS=1&DELIP=0&CREATE=1&NAME=", call.Text(0)), 1);
}

int32_t RegisterJoin(ScriptCall& call) {
    return StoreLobbyReply(
        call, AskLobby(call, "SETIP=1&GETIPS=1&DELIP=0&CREATE=0&NAME=", call.Text(0)), 1);
}

int32_t Unregister(ScriptCall& call) {
    return AskLobby(call, "SETIP=0&GETIPS=0&DELIP=1&CREATE=0&NAME=", call.Text(0)) ? 0 : -1;
}

int32_t ListPlayers(ScriptCall& call) {
    return StoreLobbyReply(call, AskLobby(call, "SETIP=0&GETIPS=1&DELIP=0&CREATE=0&NAME=", "WWW"),
                           0);
}

int32_t GetPublicAddress(ScriptCall& call) {
    const std::span<char> text = NamedText(call, 0);
    WriteText(text, RunShare<WebPublicAddress>(call).webPublicAddress);
    return text.empty() ? -1 : 0;
}

// ---- Any server

int32_t StoreMarkedReply(const ScriptCall& call, const std::optional<std::string>& reply,
                         int markerArgument) {
    return reply ? StoreLines(call, markerArgument + 1,
                              ParseMarkedReply(*reply, call.Text(markerArgument)),
                              call.Int(markerArgument + 2))
                 : -1;
}

int32_t RequestPage(ScriptCall& call) {
    return StoreMarkedReply(call,
                            GetPage(call, WebAddress(call.Text(0), call.Text(1), call.Text(2))), 3);
}

int32_t RequestWithText(ScriptCall& call) {
    const std::string server(call.Text(0)), text(call.Text(1));
    return StoreMarkedReply(
        call,
        AskWeb(call, {},
               [&](const WebLimits& limits) { return SendWebText(server, text, limits); }),
        2);
}

// The variable becomes the file, and a zero so that it can be used as a text.
bool StoreFile(const ScriptCall& call, int argument, std::string_view file) {
    const ScriptValue value = NamedVariable(call, argument);
    ScriptHeap& heap = call.context.state.heap;
    ScriptBuffer* buffer = heap.Allocate(static_cast<int64_t>(file.size()) + 1);
    if (buffer == nullptr) {
        return false;
    }
    std::ranges::copy(file, buffer->bytes.get());
    ReplaceBuffer(heap, *value.text, buffer);
    return true;
}

int32_t Download(ScriptCall& call) {
    const auto isText = [&] {
        const ScriptValue value = NamedVariable(call, 2);
        return value.kind == ScriptKind::String && value.text != nullptr;
    };
    if (!isText()) {
        return -1;
    }
    const std::string address = WebAddress(call.Text(0), call.Text(1));
    const auto answer =
        AskWeb(call, {.seconds = 0, .bytes = largestDownload},
               [&](const WebLimits& limits) { return GetWebPage(address, limits); });
    const bool isGood = answer && answer->isWhole && answer->status < 400;
    if (!isText() || !StoreFile(call, 2, isGood ? answer->body : std::string()) || !isGood) {
        return -1;
    }
    return static_cast<int32_t>(answer->body.size());
}

constexpr ScriptHandler handlers[] = {
    {"webRegisterCreate", RegisterCreate}, {"webRegisterJoin", RegisterJoin},
    {"webUnregister", Unregister},         {"webUpdateInfo", ListPlayers},
    {"webPublicIP", GetPublicAddress},     {"webRequest", RequestPage},
    {"webRequestBasic", RequestWithText},  {"downloadWEBFile", Download},
};

} // namespace

void BindNetworkWebFunctions(Session& session) {
    BindHandlers(session, handlers);
}
