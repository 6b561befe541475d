#include "engine/animation/take_edits.h"

#include <algorithm>
#include <limits>

namespace {

float SecondsOfKey(const AnimationTake& take) {
    return take.seconds / static_cast<float>(std::max(take.keyCount - 1, 1));
}

int EndOf(const AnimationTake& take) {
    return take.firstKey + take.keyCount;
}

bool IsInside(const AnimationTake& take, KeySpan range) {
    return take.firstKey >= range.start && EndOf(take) <= range.end;
}

void SortTakes(Skeleton& tree) {
    std::ranges::sort(tree.takes, {}, &AnimationTake::firstKey);
}

} // namespace

void ForgetTakes(Skeleton& tree, KeySpan range) {
    std::erase_if(tree.takes, [&](const AnimationTake& take) {
        return take.firstKey < range.end && range.start < EndOf(take);
    });
}

void CopyTakes(Skeleton& tree, const Skeleton& other, int firstKey) {
    ForgetTakes(tree, {firstKey, boneKeyCount});
    for (AnimationTake take : other.takes) {
        const int before = std::clamp(firstKey - take.firstKey, 0, take.keyCount);
        take.seconds -= SecondsOfKey(take) * static_cast<float>(before);
        take.firstKey += before;
        take.keyCount -= before;
        if (take.keyCount > 0) {
            tree.takes.push_back(take);
        }
    }
}

void CopyTakesInside(Skeleton& tree, KeySpan range, const KeyCopies& copies) {
    const int length = (range.end - range.start - 1) * copies.factor + 1;
    std::vector<AnimationTake> copied;
    for (int i = 0; i < copies.count; i++) {
        for (AnimationTake take : tree.takes) {
            if (IsInside(take, range)) {
                take.firstKey =
                    copies.to + i * length + (take.firstKey - range.start) * copies.factor;
                take.keyCount = (take.keyCount - 1) * copies.factor + 1;
                take.seconds *= static_cast<float>(copies.factor);
                copied.push_back(take);
            }
        }
    }
    ForgetTakes(tree, {copies.to, copies.to + copies.count * length});
    tree.takes.insert(tree.takes.end(), copied.begin(), copied.end());
    RemoveTakeKeys(tree, {boneKeyCount, std::numeric_limits<int>::max()});
    SortTakes(tree);
}

void ReverseTakesInside(Skeleton& tree, KeySpan range) {
    std::erase_if(tree.takes, [&](const AnimationTake& take) {
        const bool isAround = take.firstKey <= range.start && EndOf(take) >= range.end;
        const bool isOutside = take.firstKey >= range.end || EndOf(take) <= range.start;
        return !isAround && !isOutside && !IsInside(take, range);
    });
    for (AnimationTake& take : tree.takes) {
        if (IsInside(take, range)) {
            take.firstKey = range.start + range.end - EndOf(take);
        }
    }
    SortTakes(tree);
}

void RemoveTakeKeys(Skeleton& tree, KeySpan range) {
    for (AnimationTake& take : tree.takes) {
        const auto removedBefore = [&](int key) {
            return std::clamp(key, range.start, range.end) - range.start;
        };
        const float step = SecondsOfKey(take);
        const int end = EndOf(take);
        const int newFirst = take.firstKey - removedBefore(take.firstKey);
        take.keyCount = end - removedBefore(end) - newFirst;
        take.firstKey = newFirst;
        take.seconds = step * static_cast<float>(std::max(take.keyCount - 1, 0));
    }
    std::erase_if(tree.takes, [](const AnimationTake& take) { return take.keyCount <= 0; });
}

void InsertTakeKey(Skeleton& tree, int key) {
    for (AnimationTake& take : tree.takes) {
        if (take.firstKey > key) {
            take.firstKey++;
        } else if (key < EndOf(take)) {
            take.seconds += SecondsOfKey(take);
            take.keyCount++;
        }
    }
    RemoveTakeKeys(tree, {boneKeyCount, 2 * boneKeyCount}); // what was pushed over the end
}
