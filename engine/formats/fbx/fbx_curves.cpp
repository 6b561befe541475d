#include "engine/formats/fbx/fbx_curves.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// Of "KeyAttrFlags".
constexpr int32_t constantFlag = 0x2;
constexpr int32_t cubicFlag = 0x8;
constexpr int32_t constantNextFlag = 0x100;
// Of "KeyAttrDataFloat": the two slopes, then weights and velocities, which are left out.
constexpr size_t numbersPerAttribute = 4;

FbxInterpolation InterpolationOf(int32_t flags) {
    if ((flags & constantFlag) != 0) {
        return (flags & constantNextFlag) != 0 ? FbxInterpolation::ConstantNext
                                               : FbxInterpolation::Constant;
    }
    return (flags & cubicFlag) != 0 ? FbxInterpolation::Cubic : FbxInterpolation::Linear;
}

// Newer text files spell these floats as the integers that have the same bits.
std::vector<float> ReadAttributeNumbers(const FbxNode& node) {
    constexpr double smallestBits = 1 << 23;
    std::vector<float> numbers;
    for (const double number : ReadFbxArray<double>(node).value_or(std::vector<double>())) {
        const bool isBits = node.encoding == FbxEncoding::Text &&
                            std::abs(number) >= smallestBits && std::abs(number) <= UINT32_MAX;
        numbers.push_back(
            isBits ? std::bit_cast<float>(static_cast<uint32_t>(static_cast<int64_t>(number)))
                   : static_cast<float>(number));
    }
    return numbers;
}

// An attribute holds for a run of keys.
void ReadKeyAttributes(const FbxNode& curve, FbxKeyList& keys) {
    const auto flags = ReadFbxArray<int32_t>(FbxChild(curve, "KeyAttrFlags"));
    const auto runs = ReadFbxArray<int32_t>(FbxChild(curve, "KeyAttrRefCount"));
    const std::vector<float> numbers = ReadAttributeNumbers(FbxChild(curve, "KeyAttrDataFloat"));
    if (!flags || !runs) {
        return;
    }
    const size_t count =
        std::min({flags->size(), runs->size(), numbers.size() / numbersPerAttribute});
    auto key = keys.begin();
    for (size_t attribute = 0; attribute < count; attribute++) {
        for (int i = 0; i < (*runs)[attribute] && key != keys.end(); i++, ++key) {
            key->interpolation = InterpolationOf((*flags)[attribute]);
            key->slope = numbers[attribute * numbersPerAttribute];
            key->nextSlope = numbers[attribute * numbersPerAttribute + 1];
        }
    }
}

// The values of a "Key" node, one by one.
struct KeyValues {
    std::string_view left;
    FbxEncoding encoding = FbxEncoding::LittleEndian;

    float Number() { return static_cast<float>(TakeFbxValue(left, encoding).number); }
    // 0: a number or nothing follows, which stays.
    char Letter() {
        std::string_view rest = left;
        const FbxValue value = TakeFbxValue(rest, encoding);
        if (value.kind != FbxValueKind::Text || value.text.empty()) {
            return 0;
        }
        left = rest;
        return value.text[0];
    }
    void Skip(int count) {
        for (int i = 0; i < count; i++) {
            Number();
        }
    }
};

// One letter tells how the slopes are given, a second one how many weights follow. False: the
// slopes are left to the reader.
bool ReadTangents(KeyValues& values, FbxKey& key) {
    key.interpolation = FbxInterpolation::Cubic;
    if (values.Letter() == 't') { // tension, continuity and bias
        values.Skip(3);
        return false;
    }
    char weights = values.Letter();
    const bool hasSlopes = weights == 0;
    if (hasSlopes) {
        key.slope = values.Number();
        key.nextSlope = values.Number();
        weights = values.Letter();
    }
    values.Skip(weights == 'a' ? 2 : weights == 'l' || weights == 'r' ? 1 : 0);
    return hasSlopes;
}

// That of the line between the key's neighbours; the ends of a curve are level.
float AutomaticSlope(const FbxKeyList& keys, size_t key) {
    if (key == 0 || key + 1 >= keys.size() || keys[key + 1].time <= keys[key - 1].time) {
        return 0;
    }
    return static_cast<float>((keys[key + 1].value - keys[key - 1].value) /
                              (keys[key + 1].time - keys[key - 1].time));
}

FbxKeyList SoundKeysInOrder(FbxKeyList keys) {
    std::erase_if(keys, [](const FbxKey& key) { return !std::isfinite(key.value); });
    std::ranges::stable_sort(keys, {}, &FbxKey::time);
    return keys;
}

} // namespace

std::optional<FbxKeyList> ReadFbxCurve(const FbxNode& curve) {
    const auto times = ReadFbxArray<int64_t>(FbxChild(curve, "KeyTime"));
    const auto values = ReadFbxArray<float>(FbxChild(curve, "KeyValueFloat"));
    if (!times || !values) {
        return std::nullopt;
    }
    FbxKeyList keys(std::min(times->size(), values->size()));
    for (size_t i = 0; i < keys.size(); i++) {
        keys[i].time = FbxSeconds((*times)[i]);
        keys[i].value = (*values)[i];
    }
    ReadKeyAttributes(curve, keys);
    return SoundKeysInOrder(std::move(keys));
}

FbxKeyList ReadFbxTakeKey(const FbxNode& node) {
    KeyValues values = {node.values, node.encoding};
    FbxKeyList keys;
    std::vector<size_t> withoutSlopes;
    while (!values.left.empty()) {
        const FbxValue time = TakeFbxValue(values.left, values.encoding);
        if (time.kind != FbxValueKind::Number) {
            continue;
        }
        FbxKey& key = keys.emplace_back();
        key.time = FbxSeconds(time.integer);
        key.value = values.Number();
        const char kind = values.Letter();
        if (kind == 'U' && !ReadTangents(values, key)) {
            withoutSlopes.push_back(keys.size() - 1);
        } else if (kind == 'C') {
            key.interpolation = values.Letter() == 'n' ? FbxInterpolation::ConstantNext
                                                       : FbxInterpolation::Constant;
        }
    }
    for (const size_t key : withoutSlopes) {
        keys[key].slope = AutomaticSlope(keys, key);
        keys[key].nextSlope = AutomaticSlope(keys, key + 1);
    }
    return SoundKeysInOrder(std::move(keys));
}

float EvaluateFbxKeyList(const FbxKeyList& keys, double time, float fallback) {
    if (keys.empty()) {
        return fallback;
    }
    // A moment that was meant to hit a key must not slip before its step.
    constexpr double sameTime = 1e-7;
    const auto next = std::ranges::upper_bound(keys, time + sameTime, {}, &FbxKey::time);
    if (next == keys.begin()) {
        return next->value;
    }
    const FbxKey& key = next[-1];
    if (next == keys.end() || time <= key.time + sameTime ||
        key.interpolation == FbxInterpolation::Constant) {
        return key.value;
    }
    if (key.interpolation == FbxInterpolation::ConstantNext) {
        return next->value;
    }
    const double span = next->time - key.time;
    const double t = (time - key.time) / span;
    const double rise = double{next->value} - key.value;
    double value = key.value + t * rise;
    if (key.interpolation == FbxInterpolation::Cubic) { // Hermite's curve, as a bend of the line
        value +=
            t * (1 - t) * ((1 - t) * (key.slope * span - rise) + t * (rise - key.nextSlope * span));
    }
    return static_cast<float>(value);
}
