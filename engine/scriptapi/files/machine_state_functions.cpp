// Saving all global variables of a game, and reading them back into those of the same names.

#include "engine/game/run_settings.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/files/file_handles.h"
#include "engine/scriptapi/files/machine_state.h"
#include "engine/session/game_host.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int sizeDiffers = -1, noCounterpart = 666;

using Names = std::vector<std::string>;

// Of the functions whose arguments go on with a list, its elements' size and their number.
Names ExcludedNames(const ScriptCall& call) {
    Names names;
    if (call.count == 1) {
        return names;
    }
    const ScriptText list = call.Bytes(1);
    const size_t size = ByteCount(call.Int(2)), room = ByteCount(list.size);
    for (size_t i = 0; i < std::min(ByteCount(call.Int(3)), room) && i * size < room; i++) {
        names.emplace_back(list.data + i * size, strnlen(list.data + i * size, room - i * size));
    }
    return names;
}

std::vector<StoredVariable> CollectGlobals(const ScriptCall& call, const Names& excluded) {
    std::vector<StoredVariable> variables;
    for (int i = 0; const std::optional<ScriptValue> global = call.GlobalVariable(i); i++) {
        StoredVariable& stored = variables.emplace_back(global->variable->name, global->kind);
        // The number of a hash table means nothing to a later game.
        if (stored.kind != ScriptKind::Hash &&
            std::ranges::find(excluded, stored.name) == excluded.end()) {
            const std::span<uint8_t> bytes = BytesOf(call, *global);
            stored.data.assign(bytes.begin(), bytes.end());
        }
    }
    return variables;
}

// A string gets a buffer of this size. False: scripts hold too much memory for that.
bool ReplaceText(const ScriptCall& call, const ScriptValue& text, std::span<const uint8_t> bytes) {
    ScriptHeap& heap = call.context.state.heap;
    ScriptBuffer* buffer = heap.Allocate(std::ssize(bytes));
    if (buffer != nullptr) {
        std::ranges::copy(bytes, buffer->bytes.get());
        ReplaceBuffer(heap, *text.text, buffer);
    }
    return buffer != nullptr;
}

// Nothing changes unless all of it can be read.
int32_t RestoreGlobals(const ScriptCall& call, MemoryReadStream& stream, StateForm form,
                       const Names& excluded) {
    const auto variables = ReadMachineState(stream, form);
    if (!variables) {
        return -1;
    }
    int32_t result = 0;
    for (const StoredVariable& stored : *variables) {
        if (std::ranges::find(excluded, stored.name) != excluded.end()) {
            continue;
        }
        const std::optional<ScriptValue> global = FindGlobalVariable(call.Program(), stored.name);
        if (!global || global->kind != stored.kind) {
            result = noCounterpart;
            continue;
        }
        const std::span<uint8_t> bytes = BytesOf(call, *global);
        if (bytes.size() != stored.data.size()) {
            result = sizeDiffers;
            if (global->kind == ScriptKind::String && ReplaceText(call, *global, stored.data)) {
                continue;
            }
        }
        CopyAtMost(bytes, stored.data);
    }
    return result;
}

template <StateForm form>
int32_t WriteStateFile(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    const std::vector<StoredVariable> variables = CollectGlobals(call, ExcludedNames(call));
    WriteToFile(*file, WriteMachineState(variables, form));
    return static_cast<int32_t>(PlainStateSize(variables));
}

template <StateForm form>
int32_t ReadStateFile(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    return file != nullptr ? RestoreGlobals(call, file->reading, form, ExcludedNames(call)) : -1;
}

// It can't be a global, which the state would replace while it is read.
std::optional<ScriptValue> LocalText(const ScriptCall& call) {
    const auto local = call.LocalVariable(FindLocalVariableIndex(call.Caller(), call.Text(0)));
    return local && local->kind == ScriptKind::String ? local : std::nullopt;
}

int32_t WriteStateText(ScriptCall& call) {
    const std::optional<ScriptValue> text = LocalText(call);
    if (!text) {
        return -1;
    }
    const std::vector<StoredVariable> variables = CollectGlobals(call, {});
    std::vector<uint8_t> bytes = WriteMachineState(variables, StateForm::Packed);
    const size_t written = bytes.size();
    bytes.resize(std::max(written, PlainStateSize(variables))); // room for any later state
    return ReplaceText(call, *text, bytes) ? static_cast<int32_t>(written) : -1;
}

int32_t ReadStateText(ScriptCall& call) {
    const std::optional<ScriptValue> text = LocalText(call);
    if (!text) {
        return -1;
    }
    const std::span<uint8_t> bytes = BytesOf(call, *text);
    MemoryReadStream stream = {std::vector(bytes.begin(), bytes.end())};
    return RestoreGlobals(call, stream, StateForm::Packed, {});
}

int32_t CopyNumbersToClipboard(ScriptCall& call) {
    std::string text;
    for (int i = 0; const std::optional<ScriptValue> global = call.GlobalVariable(i); i++) {
        if (global->kind == ScriptKind::Int || global->kind == ScriptKind::Float) {
            text += "\t" + global->variable->name + "=" +
                    (global->kind == ScriptKind::Int ? std::to_string(global->Ints()[0])
                                                     : FormatFixed(global->Floats()[0], 10)) +
                    ";\n";
        }
    }
    HostOf(call).setClipboardText(text);
    return 0;
}

int32_t SetQuadStates(ScriptCall& call) {
    ThreadShare<QuadStates>(call).quadStatesEnabled = call.Int(0) == 1;
    return 0;
}

// ---- Packing

// The first bytes of a string, as many as another argument says. Empty if it hasn't so many.
std::span<uint8_t> FirstBytes(const ScriptCall& call, int argument, size_t count) {
    const ScriptText text = call.Bytes(argument);
    return {reinterpret_cast<uint8_t*>(text.data), count <= ByteCount(text.size) ? count : 0};
}

int32_t Compress(ScriptCall& call) {
    const std::span<uint8_t> source = FirstBytes(call, 0, ByteCount(call.Int(1)));
    if (source.empty() || !call.Bytes(2).writable) {
        return 0;
    }
    const std::vector<uint8_t> packed = PackZlibStream(source);
    return static_cast<int32_t>(CopyAtMost(FirstBytes(call, 2, packed.size()), packed));
}

int32_t Uncompress(ScriptCall& call) {
    const std::span<uint8_t> source = FirstBytes(call, 0, ByteCount(call.Int(1)));
    if (source.empty() || !call.Bytes(3).writable) {
        return 0;
    }
    // It may be unpacked into the same string.
    const std::vector packed(source.begin(), source.end());
    return UnpackZlibStream(packed, FirstBytes(call, 3, ByteCount(call.Int(2))));
}

constexpr ScriptHandler handlers[] = {
    {"fileWriteMachineState", WriteStateFile<StateForm::Plain>},
    {"fileWriteMachineStateExcept", WriteStateFile<StateForm::Plain>},
    {"fileWriteMachineStateZlib", WriteStateFile<StateForm::Packed>},
    {"fileReadMachineState", ReadStateFile<StateForm::Plain>},
    {"fileReadMachineStateExcept", ReadStateFile<StateForm::Plain>},
    {"fileReadMachineStateZlib", ReadStateFile<StateForm::Packed>},
    {"memWriteMachineStateZlib", WriteStateText},
    {"memReadMachineStateZlib", ReadStateText},
    {"logMachineState", CopyNumbersToClipboard, Gate::Device},
    {"setMachineState", SetQuadStates},
    {"Compress", Compress, Gate::Free},
    {"Uncompress", Uncompress, Gate::Free},
};

} // namespace

void BindFilesMachineStateFunctions(Session& session) {
    BindHandlers(session, handlers);
}
