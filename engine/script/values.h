#pragma once

// Where scripts keep their values: cells, texts and the arguments of a call.

#include <atomic>
#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

// The numbers are those that scripts, stored machine states and handlers know.
enum class ScriptKind : uint8_t {
    None = 0,
    Int = 1,
    Float = 2,
    String = 3,
    IntArray = 4,
    FloatArray = 6,
    Structure = 7,
    Hash = 8, // kept like an int, -1 at first
};

// What an argument's first cell points at, when it points.
enum class ScriptTextPlace : uint8_t {
    Variable, // the cell that holds the buffer of a string variable
    Bytes,    // the bytes of a structure's member
    Literal,  // a text of the program, which nobody may write
};

// The second cell of an argument. A declared int or float needs none; its tag is not set.
struct ScriptTag {
    int32_t size;        // bytes behind the pointer
    int16_t structIndex; // -1: no structure
    ScriptKind kind;
    ScriptTextPlace place;
};

// The memory of one string variable. It never grows or shrinks: whoever holds it can read its
// bytes safely, whatever other threads do with the variable. Zeros that nobody changes fill it up
// to a multiple of the padding, so that a text can be read and written in larger pieces.
constexpr int textPadding = 16;
struct ScriptBuffer {
    int32_t size;
    bool isLent;  // by a context to a call; else it is the heap's
    size_t index; // in the heap's list, where it changes under its lock
    std::unique_ptr<char[]> bytes;
    int32_t owners = 1; // it is released as often; changes under the heap's lock
};

constexpr size_t PaddedTextSize(int64_t size) {
    return static_cast<size_t>(size / textPadding + 1) * textPadding;
}

union ScriptCell {
    uint64_t bits; // first, since {} is only sure to clear the first member
    int32_t i;
    float f;
    double d;
    void* pointer;
    ScriptBuffer* buffer;
    ScriptTag tag;
};
static_assert(sizeof(ScriptCell) == 8);

constexpr int argumentCells = 2;

// A thread that runs scripts. It uses a buffer within one instruction or handler only.
struct TextReader {
    uint64_t releasesPassed = 0; // it holds none of the first so many buffers that were released
};

// Owns all buffers, for all threads.
class ScriptHeap {
public:
    int64_t maximumBytes = int64_t{1} << 30;

    // Filled with zeros. Null: the size is negative, or scripts hold more than the limit.
    ScriptBuffer* Allocate(int64_t size);

    // For one more variable, and gives it back. Null: it was, or its last owner has let it go.
    ScriptBuffer* AddOwner(ScriptBuffer* buffer);

    // Others may still be reading the buffer, so its memory goes when all readers have passed.
    void Release(ScriptBuffer* buffer) {
        if (buffer != nullptr && !buffer->isLent) {
            TakeFromList(*buffer);
        }
    }

    void AddReader(TextReader& reader);
    void RemoveReader(TextReader& reader);
    // The reader holds no text at this moment.
    void Pass(TextReader& reader);

    // Frees the released buffers that no reader can hold. Pass and RemoveReader do that, too.
    void Collect();

    // Whether any are waiting for that.
    bool HasReleased() const { return hasReleased.load(std::memory_order_relaxed); }

    int64_t BytesInUse();

private:
    void TakeFromList(ScriptBuffer& buffer);
    void FreePassed();

    std::mutex mutex;
    std::atomic<bool> hasReleased = false;
    std::vector<std::unique_ptr<ScriptBuffer>> buffers;
    std::deque<std::unique_ptr<ScriptBuffer>> released; // the oldest first
    uint64_t releaseCount = 0;                          // since the start
    std::vector<TextReader*> readers;
    int64_t bytesInUse = 0;
};

// The buffer of a string variable, which other threads may be replacing. Null: it has none.
inline ScriptBuffer* LoadBuffer(ScriptCell& variable) {
    return std::atomic_ref(variable.buffer).load(std::memory_order_acquire);
}

// Puts the buffer, or null, in the place of the variable's own, which is released.
void ReplaceBuffer(ScriptHeap& heap, ScriptCell& variable, ScriptBuffer* buffer);

// Copies the text into the variable, and gives it a new buffer when the old one is too small.
void AssignText(ScriptHeap& heap, ScriptCell& variable, std::string_view text);

// The bytes that a string argument names. Null data: it has none.
struct ScriptText {
    char* data = nullptr;
    int32_t size = 0;
    bool writable = false;
    bool isPadded = false; // those of a buffer
};

inline ScriptText TextOfArgument(const ScriptCell* argument) {
    const ScriptTag tag = argument[1].tag;
    if (argument[0].pointer == nullptr) {
        return {};
    }
    if (tag.place == ScriptTextPlace::Variable) {
        const ScriptBuffer* buffer = LoadBuffer(*static_cast<ScriptCell*>(argument[0].pointer));
        return buffer == nullptr ? ScriptText{}
                                 : ScriptText{buffer->bytes.get(), buffer->size, true, true};
    }
    return {static_cast<char*>(argument[0].pointer), tag.size, tag.place == ScriptTextPlace::Bytes};
}

// Cuts what doesn't fit and ends the text with a zero. False: there is nowhere to write.
bool WriteText(ScriptText target, std::string_view text);
