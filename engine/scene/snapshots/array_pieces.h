#pragma once

// Constant copies of large arrays, in pieces that successive copies share. Elements are compared by
// their bytes, so they have no gaps between their fields. An array may hold records that are
// derived from the element: the rest of them is neither copied nor written.

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

#include "platform/jobs/jobs.h"

constexpr size_t pieceLength = 1024;

template <typename Element>
struct ArrayPieces {
    static_assert(std::is_trivially_copyable_v<Element>);
    using Piece = std::shared_ptr<const std::vector<Element>>; // null: see UnlikePieces

    std::shared_ptr<const std::vector<Piece>> list; // null: the array is empty
    size_t length = 0;

    std::span<const Piece> Pieces() const {
        return list != nullptr ? std::span<const Piece>(*list) : std::span<const Piece>();
    }
    bool operator==(const ArrayPieces&) const = default; // they share all
};

template <typename Element, typename A, typename B>
bool HaveSameBytes(const A& a, const B& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](const Element& x, const Element& y) {
                          return std::memcmp(&x, &y, sizeof(Element)) == 0;
                      });
}

// Calls work(number, first element, element count); for a long array on all processors.
template <typename Work>
void ForEachPiece(size_t length, const Work& work) {
    constexpr int piecesOfJob = 16;
    const auto range = [&](int begin, int end) {
        for (size_t i = begin; i < static_cast<size_t>(end); i++) {
            work(i, i * pieceLength, std::min(pieceLength, length - i * pieceLength));
        }
    };
    const int count = static_cast<int>((length + pieceLength - 1) / pieceLength);
    count <= piecesOfJob ? range(0, count) : ParallelFor(count, piecesOfJob, range);
}

// What becomes of pieces that aren't those of the last array. Whoever only goes back to that one
// needs no copies: null says that they differ.
enum class UnlikePieces { Copied, Null };

template <typename Element, typename Record>
ArrayPieces<Element> TakePieces(const std::vector<Record>& array, const ArrayPieces<Element>& last,
                                UnlikePieces unlike = UnlikePieces::Copied) {
    using Piece = typename ArrayPieces<Element>::Piece;
    const std::span<const Piece> old = last.Pieces();
    std::vector<Piece> pieces((array.size() + pieceLength - 1) / pieceLength);
    ForEachPiece(array.size(), [&](size_t i, size_t first, size_t count) {
        const std::span<const Record> part(&array[first], count);
        if (i < old.size() && HaveSameBytes<Element>(part, *old[i])) {
            pieces[i] = old[i];
        } else if (unlike == UnlikePieces::Copied) {
            pieces[i] = std::make_shared<const std::vector<Element>>(part.begin(), part.end());
        }
    });
    if (std::ranges::equal(pieces, old)) {
        return last;
    }
    return {std::make_shared<const std::vector<Piece>>(std::move(pieces)), array.size()};
}

// Of the pieces that the other array doesn't share.
template <typename Element>
size_t OwnBytes(const ArrayPieces<Element>& array, const ArrayPieces<Element>& other) {
    if (array == other) {
        return 0;
    }
    size_t bytes = 0;
    for (size_t i = 0; i < array.Pieces().size(); i++) {
        const auto& piece = array.Pieces()[i];
        if (i >= other.Pieces().size() || piece != other.Pieces()[i]) {
            bytes += piece->size() * sizeof(Element);
        }
    }
    return bytes;
}

// Whether same(x, y) holds for the elements of each number. Shared pieces are not looked at.
template <typename Element, typename Same>
bool AreAllAlike(const ArrayPieces<Element>& a, const ArrayPieces<Element>& b, const Same& same) {
    return a == b || (a.length == b.length &&
                      std::ranges::equal(a.Pieces(), b.Pieces(), [&](const auto& x, const auto& y) {
                          return x == y ||
                                 (x != nullptr && y != nullptr && std::ranges::equal(*x, *y, same));
                      }));
}

template <typename Element>
bool HaveSameElements(const ArrayPieces<Element>& a, const ArrayPieces<Element>& b) {
    return AreAllAlike(a, b, [](const Element& x, const Element& y) {
        return std::memcmp(&x, &y, sizeof(Element)) == 0;
    });
}

// `present` is what the array holds now, as far as that is known: those pieces aren't written.
// Returns whether same(old, new) held for all elements.
template <typename Element, typename Record, typename Same>
bool RestorePieces(std::vector<Record>& array, const ArrayPieces<Element>& wanted,
                   const ArrayPieces<Element>& present, const Same& same) {
    const auto pieces = wanted.Pieces();
    const auto there = present.Pieces();
    std::atomic<bool> areAllSame = array.size() == wanted.length;
    array.resize(wanted.length);
    ForEachPiece(wanted.length, [&](size_t i, size_t first, size_t count) {
        if (i < there.size() && there[i] == pieces[i]) {
            return;
        }
        bool isSame = true;
        for (size_t k = 0; k < count; k++) {
            Element& element = array[first + k];
            isSame = isSame && same(element, (*pieces[i])[k]);
            element = (*pieces[i])[k];
        }
        if (!isSame) {
            areAllSame = false;
        }
    });
    return areAllSame;
}

template <typename Element, typename Record>
void RestorePieces(std::vector<Record>& array, const ArrayPieces<Element>& wanted,
                   const ArrayPieces<Element>& present = {}) {
    RestorePieces(array, wanted, present, [](const Element&, const Element&) { return true; });
}
