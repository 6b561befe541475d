// Sending variables to other players, and storing what they have sent.

#include "engine/scriptapi/network/network_game.h"
#include "platform/system/machine.h"

namespace {

constexpr int everybody = -1;

LanKind KindOf(const ScriptValue& value) {
    switch (value.kind) {
        case ScriptKind::Float:
            return LanKind::Float;
        case ScriptKind::String:
            return LanKind::Text;
        case ScriptKind::IntArray:
            return LanKind::IntArray;
        case ScriptKind::FloatArray:
            return LanKind::FloatArray;
        case ScriptKind::Structure:
            return LanKind::Structures;
        default:
            return LanKind::Int;
    }
}

size_t ElementSize(const ScriptCall& call, const ScriptValue& value) {
    return value.kind == ScriptKind::Structure && value.count > 0
               ? BytesOf(call, value).size() / static_cast<size_t>(value.count)
               : sizeof(int32_t);
}

// Waits while much is still to be sent. False: it did not go in time.
bool SendRecord(ScriptCall& call, LanSession& session, int player, const LanRecord& record) {
    const std::vector<uint8_t> data = WriteLanRecord(record);
    const NetworkGame& game = RunShare<NetworkGame>(call);
    const bool isOfBlock = record.kind == LanKind::LargeStart || record.kind == LanKind::LargePiece;
    const std::string name = isOfBlock ? game.blockMark : game.netName;
    const auto send = [&] {
        return player == everybody ? LanSendToAll(session, data, name)
                                   : LanSendToPlayer(session, player, data, name);
    };
    if (send()) {
        return true;
    }
    const double end = ClockSeconds() + SessionShare<NetworkAccess>(call).patience;
    bool isSent = false;
    WaitUntil(call.context, [&] { return (isSent = send()) || ClockSeconds() > end; });
    return isSent;
}

// The arguments from `first` on: a name for the others, the variable, a number of elements.
int32_t SendVariable(ScriptCall& call, int player, int first, bool asText) {
    const auto session = OpenLan(call);
    if (session == nullptr) {
        return 0;
    }
    const ScriptValue value = NamedVariable(call, first + 1);
    if (value.kind == ScriptKind::None) {
        return -1;
    }
    LanRecord record = {.kind = KindOf(value), .name = std::string(call.Text(first))};
    const size_t wanted = ByteCount(call.Int(first + 2));
    std::span<const uint8_t> bytes = BytesOf(call, value);
    size_t elementSize = 1;
    if (asText) {
        if (value.kind != ScriptKind::String) {
            return 0;
        }
        bytes = bytes.first(std::min(bytes.size(), wanted));
    } else if (value.kind == ScriptKind::String) {
        const size_t length = std::ranges::find(bytes, 0) - bytes.begin();
        bytes = bytes.first(std::min(bytes.size(), length + 1));
    } else {
        elementSize = ElementSize(call, value);
        const bool isOne = record.kind == LanKind::Int || record.kind == LanKind::Float;
        bytes = bytes.first(std::min(bytes.size(), isOne ? elementSize : wanted * elementSize));
    }
    // Whole elements, as many as a record carries.
    const size_t count = std::min(bytes.size(), lanPieceSize) / elementSize;
    bytes = bytes.first(count * elementSize);
    record.count = static_cast<int32_t>(count);
    record.data.assign(bytes.begin(), bytes.end());
    if (record.kind == LanKind::Text && !asText && !record.data.empty()) {
        record.data.back() = 0; // also of a text that was too long
    }
    return SendRecord(call, *session, player, record) ? 0 : -1;
}

template <bool asText>
int32_t SendToAll(ScriptCall& call) {
    return SendVariable(call, everybody, 0, asText);
}

template <bool asText>
int32_t SendToOne(ScriptCall& call) {
    return call.Int(0) >= 0 ? SendVariable(call, call.Int(0), 1, asText) : 0;
}

int32_t ReceiveInto(const ScriptCall& call, LanKind kind) {
    const auto session = OpenLan(call);
    const ScriptValue value = NamedVariable(call, 1);
    if (session == nullptr || value.kind == ScriptKind::None || KindOf(value) != kind) {
        return -1;
    }
    std::optional<LanRecord> record;
    {
        const std::lock_guard guard(session->lock);
        record = TakeLanRecord(session->incoming, kind, call.Text(0));
    }
    if (!record) {
        return -1;
    }
    const std::span<uint8_t> target = BytesOf(call, value);
    const bool isOne = kind == LanKind::Int || kind == LanKind::Float;
    const size_t announced =
        ByteCount(isOne ? 1 : record->count,
                  static_cast<int64_t>(kind == LanKind::Text ? 1 : ElementSize(call, value)));
    if (CopyAtMost(target, record->data, announced) == target.size() && kind == LanKind::Text &&
        !target.empty()) {
        target.back() = 0; // it was cut
    }
    return 0;
}

int32_t ReceiveVariable(ScriptCall& call) {
    return ReceiveInto(call, KindOf(NamedVariable(call, 1)));
}

int32_t ReceiveText(ScriptCall& call) {
    return ReceiveInto(call, LanKind::Text);
}

// ---- Large blocks

int32_t SendLarge(ScriptCall& call) {
    const auto session = OpenLan(call);
    if (session == nullptr) {
        return 0;
    }
    const std::span<const char> text = NamedText(call, 1);
    const size_t size = std::min(ByteCount(call.Int(2)), text.size());
    if (text.empty() || size > largestLanBlock) {
        return -1;
    }
    const int player = call.Int(0) < 0 ? everybody : call.Int(0);
    const std::vector<uint8_t> block(text.begin(), text.begin() + static_cast<ptrdiff_t>(size));
    if (!SendRecord(call, *session, player,
                    {LanKind::LargeStart, static_cast<int32_t>(size), "LARGEINIT", {}})) {
        return -1;
    }
    // The last piece is always shorter than the others, if need be empty: it ends the block.
    for (size_t start = 0; start <= size; start += lanPieceSize) {
        const size_t count = std::min(size - start, lanPieceSize);
        LanRecord piece = {LanKind::LargePiece, static_cast<int32_t>(count), "LARGE", {}};
        piece.data.resize(lanPieceSize);
        std::copy_n(block.begin() + static_cast<ptrdiff_t>(start), count, piece.data.begin());
        if (!SendRecord(call, *session, player, piece)) {
            return -1;
        }
    }
    return 0;
}

int32_t GetLargeSize(ScriptCall& call) {
    const auto session = OpenLan(call);
    if (session == nullptr) {
        return -1;
    }
    const std::lock_guard guard(session->lock);
    const auto size = TakeLanBlock(session->incoming);
    return size ? static_cast<int32_t>(*size) : -1;
}

int32_t GetLargeData(ScriptCall& call) {
    const auto session = OpenLan(call);
    const std::span<char> text = NamedText(call, 0);
    if (session == nullptr || text.empty()) {
        return -1;
    }
    const std::lock_guard guard(session->lock);
    const LanInbox& inbox = session->incoming;
    const bool wasNeverAsked = inbox.largeBuffer.empty() && !inbox.blocks.empty();
    CopyAtMost(text, wasNeverAsked ? inbox.blocks.back().bytes : inbox.largeBuffer);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"netsend", SendToAll<false>},     {"netsendto", SendToOne<false>},
    {"netsendStr", SendToAll<true>},   {"netsendtoStr", SendToOne<true>},
    {"netrecv", ReceiveVariable},      {"netrecvStr", ReceiveText},
    {"netsendlarge", SendLarge},       {"netgetlargesize", GetLargeSize},
    {"netgetlargedata", GetLargeData},
};

} // namespace

void BindNetworkExchangeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
