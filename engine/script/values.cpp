#include "engine/script/values.h"

#include <algorithm>

#include "engine/script/text_words.h"

namespace {

constexpr int64_t bytesAroundBuffer = 64; // so that empty ones count, too

} // namespace

ScriptBuffer* ScriptHeap::Allocate(int64_t size) {
    const std::lock_guard lock(mutex);
    if (size < 0 || size > maximumBytes - bytesInUse) {
        return nullptr;
    }
    bytesInUse += size + bytesAroundBuffer;
    auto buffer = std::make_unique<ScriptBuffer>(static_cast<int32_t>(size), false, buffers.size(),
                                                 std::make_unique<char[]>(PaddedTextSize(size)));
    buffers.push_back(std::move(buffer));
    return buffers.back().get();
}

ScriptBuffer* ScriptHeap::AddOwner(ScriptBuffer* buffer) {
    const std::lock_guard lock(mutex);
    if (buffer == nullptr || buffer->owners == 0) {
        return nullptr;
    }
    buffer->owners++;
    return buffer;
}

void ScriptHeap::TakeFromList(ScriptBuffer& buffer) {
    const std::lock_guard lock(mutex);
    if (--buffer.owners > 0) {
        return;
    }
    hasReleased.store(true, std::memory_order_relaxed);
    const size_t index = buffer.index;
    released.push_back(std::move(buffers[index]));
    releaseCount++;
    if (index + 1 < buffers.size()) {
        buffers[index] = std::move(buffers.back());
        buffers[index]->index = index;
    }
    buffers.pop_back();
}

void ScriptHeap::AddReader(TextReader& reader) {
    const std::lock_guard lock(mutex);
    reader.releasesPassed = releaseCount;
    readers.push_back(&reader);
}

void ScriptHeap::RemoveReader(TextReader& reader) {
    const std::lock_guard lock(mutex);
    std::erase(readers, &reader);
    FreePassed();
}

void ScriptHeap::Pass(TextReader& reader) {
    const std::lock_guard lock(mutex);
    reader.releasesPassed = releaseCount;
    FreePassed();
}

void ScriptHeap::Collect() {
    const std::lock_guard lock(mutex);
    FreePassed();
}

void ScriptHeap::FreePassed() {
    uint64_t passed = releaseCount;
    for (const TextReader* reader : readers) {
        passed = std::min(passed, reader->releasesPassed);
    }
    while (released.size() > releaseCount - passed) {
        bytesInUse -= released.front()->size + bytesAroundBuffer;
        released.pop_front();
    }
    hasReleased.store(!released.empty(), std::memory_order_relaxed);
}

int64_t ScriptHeap::BytesInUse() {
    const std::lock_guard lock(mutex);
    return bytesInUse;
}

void ReplaceBuffer(ScriptHeap& heap, ScriptCell& variable, ScriptBuffer* buffer) {
    heap.Release(std::atomic_ref(variable.buffer).exchange(buffer, std::memory_order_acq_rel));
}

void AssignText(ScriptHeap& heap, ScriptCell& variable, std::string_view text) {
    const ScriptBuffer* buffer = LoadBuffer(variable);
    if (buffer != nullptr && text.size() < static_cast<size_t>(buffer->size)) {
        CopyText(buffer->bytes.get(), text);
        return;
    }
    ScriptBuffer* larger = heap.Allocate(static_cast<int64_t>(text.size()) + 1);
    if (larger != nullptr) {
        std::copy(text.begin(), text.end(), larger->bytes.get());
        ReplaceBuffer(heap, variable, larger);
    }
}

bool WriteText(ScriptText target, std::string_view text) {
    if (!target.writable || target.size == 0) {
        return false;
    }
    CopyText(target.data, text.substr(0, static_cast<size_t>(target.size) - 1));
    return true;
}
