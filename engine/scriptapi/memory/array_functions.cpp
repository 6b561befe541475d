// Sorting, shuffling and searching arrays that a script names.

#include <cmath>
#include <vector>

#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/memory/element_runs.h"
#include "platform/basics/random_table.h"

namespace {

// ---- Sorting

// Equally many of both.
struct IndexedValues {
    std::span<int32_t> indices;
    std::span<float> values;
};

// No value: the arguments don't name an int array and a float array.
std::optional<IndexedValues> IndexedValuesOf(const ScriptCall& call) {
    const ScriptValue indices = NamedVariable(call, 0), values = NamedVariable(call, 1);
    if (indices.kind != ScriptKind::IntArray || values.kind != ScriptKind::FloatArray) {
        return std::nullopt;
    }
    const int count = std::min({call.Int(2), indices.count, values.count});
    return IndexedValues{RunOf(indices.Ints(), 0, count), RunOf(values.Floats(), 0, count)};
}

// Games may rely on the order in which these exchanges leave equal values.
int32_t BubbleSort(ScriptCall& call) {
    if (NamedVariable(call, 0).kind == ScriptKind::None ||
        NamedVariable(call, 1).kind == ScriptKind::None) {
        return call.Fail("Pointer to unreferenced variable.");
    }
    const auto [indices, values] = IndexedValuesOf(call).value_or(IndexedValues());
    for (size_t i = 0; i < values.size() && ScriptGoesOn(call.context); i++) {
        for (size_t j = 0; j < values.size(); j++) {
            if (values[i] > values[j]) {
                std::swap(values[i], values[j]);
                std::swap(indices[i], indices[j]);
            }
        }
    }
    return 0;
}

// Equal values keep their order, and those that are no numbers go to the end.
template <class Before>
int32_t Sort(ScriptCall& call) {
    const std::optional<IndexedValues> arrays = IndexedValuesOf(call);
    if (!arrays) {
        return -1;
    }
    using Entry = std::pair<float, int32_t>;
    std::vector<Entry> entries(arrays->values.size());
    for (size_t i = 0; i < entries.size(); i++) {
        entries[i] = {arrays->values[i], arrays->indices[i]};
    }
    std::ranges::stable_sort(
        entries,
        [](float a, float b) { return Before()(a, b) || (std::isnan(b) && !std::isnan(a)); },
        &Entry::first);
    for (size_t i = 0; i < entries.size(); i++) {
        arrays->values[i] = entries[i].first;
        arrays->indices[i] = entries[i].second;
    }
    return 0;
}

// ---- Shuffling

// Each pair takes a number of the random table, so that a game shuffles alike in each run.
int32_t Shuffle(ScriptCall& call) {
    const ScriptValue array = NamedVariable(call, 0);
    if (array.kind == ScriptKind::None) {
        return -1;
    }
    const int count = std::min(call.Int(1), array.count), keptPercent = call.Int(2);
    if (array.kind == ScriptKind::String || IsFrameScalar(array.kind) || count <= 0) {
        return 0;
    }
    const std::span<uint8_t> bytes = BytesOf(call, array);
    const size_t size = bytes.size() / array.count;
    RandomCursor& cursor = RunShare<RandomCursor>(call);
    for (int i = 0; i < count && ScriptGoesOn(call.context); i++) {
        for (int j = 0; j < count; j++) {
            if (keptPercent < NextTableRandom(cursor) % 100 && i != j) {
                std::ranges::swap_ranges(bytes.subspan(i * size, size),
                                         bytes.subspan(j * size, size));
            }
        }
    }
    return 0;
}

// ---- Searching

template <class T, class Test>
int32_t FirstPosition(std::span<T> all, int count, Test fits) {
    const std::span<T> elements = RunOf(all, 0, count);
    const auto found = std::ranges::find_if(elements, fits);
    return found != elements.end() ? static_cast<int32_t>(found - elements.begin()) : -1;
}

int32_t FindInt(ScriptCall& call) {
    return FirstPosition(NamedInts(call, 1), call.Int(2),
                         [wanted = call.Int(0)](int32_t value) { return value == wanted; });
}

int32_t FindFloat(ScriptCall& call) {
    return FirstPosition(NamedFloats(call, 1), call.Int(2),
                         [wanted = call.Float(0)](float value) { return value == wanted; });
}

int32_t FindNearFloat(ScriptCall& call) {
    constexpr float tolerance = 0.001f;
    return FirstPosition(NamedFloats(call, 1), call.Int(2), [wanted = call.Float(0)](float value) {
        return std::abs(value - wanted) < tolerance;
    });
}

constexpr ScriptHandler handlers[] = {
    {"bubbleSort", BubbleSort},
    {"arrayMaxSort", Sort<std::greater<>>},
    {"arrayMinSort", Sort<std::less<>>},
    {"arrayShake", Shuffle},
    {"inIntArray", FindInt},
    {"inFloatArray", FindFloat},
    {"inFloatApproxArray", FindNearFloat},
};

} // namespace

void BindMemoryArrayFunctions(Session& session) {
    BindHandlers(session, handlers);
}
