// Strings as buffers of bytes, and the bytes of structures.

#include <array>

#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/memory/element_runs.h"

namespace {

// Empty: it is no string, or has no buffer.
std::span<uint8_t> NamedBuffer(const ScriptCall& call, int argument) {
    const ScriptValue value = NamedVariable(call, argument);
    return value.kind == ScriptKind::String ? BytesOf(call, value) : std::span<uint8_t>();
}

// ---- Runs of bytes

int32_t CopyBytes(std::span<uint8_t> target, int targetOffset, std::span<uint8_t> source,
                  int sourceOffset, int count) {
    CopyAtMost(RunOf(target, targetOffset), RunOf(source, sourceOffset, count));
    return target.empty() || source.empty() ? -1 : 0;
}

int32_t CopyFromStart(ScriptCall& call) {
    return CopyBytes(NamedBuffer(call, 0), 0, NamedBuffer(call, 1), 0, call.Int(2));
}

int32_t CopyWithOffsets(ScriptCall& call) {
    return CopyBytes(NamedBuffer(call, 0), call.Int(1), NamedBuffer(call, 2), call.Int(3),
                     call.Int(4));
}

int Sum(int target, int source) {
    return std::min(target + source, 255);
}

int SourceLessTarget(int target, int source) {
    return std::max(source - target, 0);
}

int Product(int target, int source) {
    return target * source / 256;
}

template <int (*combine)(int target, int source)>
int32_t CombineBytes(ScriptCall& call) {
    const std::span<uint8_t> target = NamedBuffer(call, 0), source = NamedBuffer(call, 1);
    const size_t count = std::min({ByteCount(call.Int(2)), target.size(), source.size()});
    for (size_t i = 0; i < count; i++) {
        target[i] = static_cast<uint8_t>(combine(target[i], source[i]));
    }
    return target.empty() || source.empty() ? -1 : 0;
}

int32_t FillBytes(std::span<uint8_t> target, int value, int count) {
    std::ranges::fill(RunOf(target, 0, count), static_cast<uint8_t>(value));
    return target.empty() ? -1 : 0;
}

int32_t SetBytes(ScriptCall& call) {
    return FillBytes(NamedBuffer(call, 0), call.Int(1), call.Int(2));
}

int32_t ZeroBytes(ScriptCall& call) {
    return FillBytes(NamedBuffer(call, 0), 0, call.Int(1));
}

// ---- Numbers at any offset

// Empty unless all four are there.
std::span<uint8_t> BytesOfNumber(const ScriptCall& call) {
    const std::span<uint8_t> bytes = RunOf(NamedBuffer(call, 0), call.Int(1), sizeof(int32_t));
    return bytes.size() == sizeof(int32_t) ? bytes : std::span<uint8_t>();
}

template <class T>
T GetNumber(ScriptCall& call) {
    if (NamedVariable(call, 0).kind == ScriptKind::None) {
        return -1;
    }
    T number = 0;
    CopyAtMost(std::as_writable_bytes(std::span(&number, 1)), BytesOfNumber(call));
    return number;
}

template <auto argument>
int32_t SetNumber(ScriptCall& call) {
    const auto number = (call.*argument)(2);
    CopyAtMost(BytesOfNumber(call), std::as_bytes(std::span(&number, 1)));
    return NamedVariable(call, 0).kind == ScriptKind::None ? -1 : 0;
}

// ---- Buffers that strings share, also those of different programs

// A run share. Its cells own their buffers as string variables do.
struct SharedTextPointers {
    ~SharedTextPointers() {
        for (size_t i = 0; i < cells.size() && heap != nullptr; i++) {
            heap->Release(cells[i].buffer);
        }
    }

    ScriptHeap* heap = nullptr;
    std::array<ScriptCell, 1024> cells = {};
};

// Afterwards both have the same one.
void ShareBuffer(ScriptHeap& heap, ScriptCell& from, ScriptCell& to) {
    ScriptBuffer* buffer = LoadBuffer(from);
    // The memory of a text that only lives as long as a call is used again by the next one.
    if (buffer != nullptr && buffer->isLent) {
        ScriptBuffer* lasting = heap.Allocate(buffer->size);
        if (lasting == nullptr) {
            return;
        }
        std::copy_n(buffer->bytes.get(), buffer->size, lasting->bytes.get());
        ReplaceBuffer(heap, from, lasting);
        buffer = lasting;
    }
    ReplaceBuffer(heap, to, heap.AddOwner(buffer));
}

template <bool toTable>
int32_t PassBuffer(ScriptCall& call) {
    const ScriptValue value = NamedVariable(call, 1);
    if (value.text == nullptr) {
        return value.kind == ScriptKind::None ? -1 : 0;
    }
    SharedTextPointers& pointers = RunShare<SharedTextPointers>(call);
    ScriptHeap& heap = call.context.state.heap;
    pointers.heap = &heap;
    if (!toTable && call.Int(0) < 0) {
        ReplaceBuffer(heap, *value.text, nullptr);
        return 1;
    }
    ScriptCell* cell = FindElement(call, 0, pointers.cells);
    if (cell == nullptr) {
        return -1;
    }
    ShareBuffer(heap, toTable ? *value.text : *cell, toTable ? *cell : *value.text);
    return 1;
}

// ---- Structures

// The floats of one structure: behind an element or a member, those of its variable go on.
std::span<float> StructureFloats(const ScriptCall& call, int argument) {
    const std::span<float> floats = call.Floats(argument);
    const int type = call.StructIndex(argument);
    const size_t count = type < 0 ? 0 : call.Program().structs[type].byteSize / sizeof(float);
    return floats.first(std::min(floats.size(), count));
}

int32_t MoveStruct(ScriptCall& call) {
    if (call.StructIndex(0) < 0 || call.StructIndex(0) != call.StructIndex(1)) {
        return call.Fail("Those must be same type.");
    }
    CopyAtMost(StructureFloats(call, 0), StructureFloats(call, 1));
    return 0;
}

int32_t MoveStructOrText(ScriptCall& call) {
    const bool toText = call.Kind(0) == ScriptKind::String;
    if (!toText && call.Kind(1) != ScriptKind::String) {
        return call.Fail("Improper arguments.");
    }
    const ScriptText text = call.Bytes(toText ? 0 : 1);
    const std::span<char> bytes(text.data, static_cast<size_t>(text.size));
    const std::span<std::byte> structure =
        std::as_writable_bytes(StructureFloats(call, toText ? 1 : 0));
    if (!toText) {
        CopyAtMost(structure, bytes);
    } else if (text.writable) {
        CopyAtMost(bytes, structure);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"memoryCopy", CopyFromStart},
    {"memoryCopyOffset", CopyWithOffsets},
    {"memoryAdd", CombineBytes<Sum>},
    {"memorySub", CombineBytes<SourceLessTarget>},
    {"memoryMul", CombineBytes<Product>},
    {"memorySet", SetBytes},
    {"memoryZero", ZeroBytes},
    {"bufferGetInt", GetNumber<int32_t>},
    {"bufferGetFloat", GetNumber<float>},
    {"bufferSetInt", SetNumber<&ScriptCall::Int>},
    {"bufferSetFloat", SetNumber<&ScriptCall::Float>},
    {"bufferGetCharPtr", PassBuffer<false>},
    {"bufferSetCharPtr", PassBuffer<true>},
    {"moveStruct", MoveStruct, Gate::Free},
    {"moveStructCharPtr", MoveStructOrText, Gate::Free},
};

} // namespace

void BindMemoryByteBufferFunctions(Session& session) {
    BindHandlers(session, handlers);
}
