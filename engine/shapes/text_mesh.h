#pragma once

// Solid letters: texts of a TrueType font as meshes. They stand in the plane of x and z, the
// letters upright along -z, and their fronts point along +y. An em is 1 unit.

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

struct Object3D;

struct TextMeshOptions {
    float depth = 0.1f;        // half of the letters' thickness
    bool border = false;       // a raised rim runs around the fronts
    float bevelWidth = 0.015f; // of the rim; a quarter of it is the gap between letters
    float strength = 0.8f;     // where the rim begins, as a part of the depth
    float uvRepeat = 4;        // how often the texture goes around a letter's side
    int details = 2;           // straight pieces of each curve, 1 to 64
    bool operator==(const TextMeshOptions&) const = default;
};

// A font that texts are made of. It keeps the letters that were needed.
struct TextMeshFont;

// Null: the bytes are no scalable font.
std::shared_ptr<TextMeshFont> LoadTextMeshFont(std::vector<uint8_t> fontFile);

// One mesh around the origin, of a text in the code page 1252. Empty if there is nothing to see.
std::unique_ptr<Object3D> Build3DTextMesh(TextMeshFont& font, std::string_view text,
                                          const TextMeshOptions& options);
