#pragma once

// Items that are joined pair by pair, such as the faces of a part or bodies that touch each other.

#include <algorithm>
#include <numeric>
#include <vector>

// A disjoint-set forest.
class JoinedItems {
public:
    explicit JoinedItems(size_t count) : above(count) { std::iota(above.begin(), above.end(), 0); }

    // The lowest of those that belong together stands for all of them.
    int FirstOf(int item) {
        while (above[item] != item) {
            item = above[item] = above[above[item]];
        }
        return item;
    }
    void Join(int a, int b) {
        const auto [first, second] = std::minmax({FirstOf(a), FirstOf(b)});
        above[second] = first;
    }

private:
    std::vector<int> above; // of each item a lower one of its group, or itself
};
