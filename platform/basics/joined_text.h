#pragma once

// Puts a text together from texts and whole numbers: Joined("Faces: ", count, "\n"). For other
// numbers see FormatFixed.

#include <string>
#include <type_traits>

template <class... Pieces>
std::string Joined(const Pieces&... pieces) {
    std::string text;
    const auto append = [&]<class Piece>(const Piece& piece) {
        static_assert(!std::is_floating_point_v<Piece> && !std::is_same_v<Piece, char>);
        if constexpr (std::is_integral_v<Piece>) {
            text += std::to_string(piece);
        } else {
            text += piece;
        }
    };
    (append(pieces), ...);
    return text;
}
