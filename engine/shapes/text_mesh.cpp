#include "engine/shapes/text_mesh.h"

#include <ft2build.h>

#include <algorithm>
#include <map>
#include <numeric>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/triangulate_polygon.h"
#include "platform/basics/utf8.h"

namespace {

constexpr int pixelsOfEm = 128;
constexpr float unitsOfEm = 64.0f * pixelsOfEm; // of outlines

struct Letter {
    std::unique_ptr<Object3D> mesh; // null: nothing is seen
    float advance = 0;
};

} // namespace

struct TextMeshFont {
    TextMeshFont() = default;
    TextMeshFont(const TextMeshFont&) = delete;
    TextMeshFont& operator=(const TextMeshFont&) = delete;
    ~TextMeshFont() {
        if (face != nullptr) {
            FT_Done_Face(face);
        }
        if (library != nullptr) {
            FT_Done_FreeType(library);
        }
    }

    std::vector<uint8_t> file; // the face reads from it
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    std::map<char, Letter> letters; // made with these options
    TextMeshOptions options;
};

namespace {

// ---- Outlines. Points lie in the plane of x and z.

struct Outlines {
    std::vector<std::vector<Vec2>> contours; // x and z
    int details = 1;
};

Vec2 PointOf(const FT_Vector& point) {
    return {static_cast<float>(point.x) / unitsOfEm, -static_cast<float>(point.y) / unitsOfEm};
}

int MoveTo(const FT_Vector* to, void* user) {
    static_cast<Outlines*>(user)->contours.push_back({PointOf(*to)});
    return 0;
}

int LineTo(const FT_Vector* to, void* user) {
    static_cast<Outlines*>(user)->contours.back().push_back(PointOf(*to));
    return 0;
}

template <class Curve>
void AddCurve(Outlines& outlines, Curve curve) {
    for (int i = 1; i <= outlines.details; i++) {
        const Vec2 point = curve(static_cast<float>(i) / static_cast<float>(outlines.details));
        outlines.contours.back().push_back(point);
    }
}

int ConicTo(const FT_Vector* control, const FT_Vector* to, void* user) {
    Outlines& outlines = *static_cast<Outlines*>(user);
    const Vec2 a = outlines.contours.back().back(), b = PointOf(*control), c = PointOf(*to);
    AddCurve(outlines, [&](float t) {
        return a * ((1 - t) * (1 - t)) + b * (2 * t * (1 - t)) + c * (t * t);
    });
    return 0;
}

int CubicTo(const FT_Vector* first, const FT_Vector* second, const FT_Vector* to, void* user) {
    Outlines& outlines = *static_cast<Outlines*>(user);
    const Vec2 a = outlines.contours.back().back(), b = PointOf(*first), c = PointOf(*second),
               d = PointOf(*to);
    AddCurve(outlines, [&](float t) {
        const float s = 1 - t;
        return a * (s * s * s) + b * (3 * s * s * t) + c * (3 * s * t * t) + d * (t * t * t);
    });
    return 0;
}

std::vector<std::vector<Vec2>> ReadOutlines(FT_Outline& outline, int details) {
    constexpr FT_Outline_Funcs functions = {MoveTo, LineTo, ConicTo, CubicTo, 0, 0};
    Outlines outlines = {.details = details};
    FT_Outline_Decompose(&outline, &functions, &outlines);
    return std::move(outlines.contours);
}

bool Surrounds(const std::vector<Vec2>& contour, Vec2 point) {
    bool isInside = false;
    for (size_t i = 0, before = contour.size() - 1; i < contour.size(); before = i++) {
        const Vec2 &a = contour[i], &b = contour[before];
        if ((a.y > point.y) != (b.y > point.y) &&
            point.x < (b.x - a.x) * (point.y - a.y) / (b.y - a.y) + a.x) {
            isInside = !isInside;
        }
    }
    return isInside;
}

float AreaOf(const std::vector<Vec2>& contour) {
    float area = 0;
    for (size_t i = 0, before = contour.size() - 1; i < contour.size(); before = i++) {
        area += contour[before].x * contour[i].y - contour[i].x * contour[before].y;
    }
    return area / 2;
}

// The outer contours with their holes. Only the direction tells them apart: parts of a letter may
// overlap, as a cedilla and its C do.
std::vector<std::vector<std::vector<Vec2>>> GroupContours(std::vector<std::vector<Vec2>> contours) {
    std::erase_if(contours, [](const auto& contour) { return contour.size() < 3; });
    // The largest first, which is an outer one. Fonts differ in its direction.
    std::ranges::stable_sort(contours, std::ranges::greater(),
                             [](const auto& contour) { return std::abs(AreaOf(contour)); });
    const bool runsBack = !contours.empty() && AreaOf(contours[0]) < 0;
    std::vector<std::vector<std::vector<Vec2>>> groups;
    for (std::vector<Vec2>& contour : contours) {
        if (runsBack) {
            std::ranges::reverse(contour);
        }
        if (AreaOf(contour) > 0) {
            groups.push_back({std::move(contour)});
            continue;
        }
        // Of the innermost outer contour around it.
        const auto owner = std::find_if(groups.rbegin(), groups.rend(), [&](const auto& group) {
            return Surrounds(group[0], contour[0]);
        });
        if (owner != groups.rend()) {
            owner->push_back(std::move(contour));
        }
    }
    return groups;
}

// ---- The mesh of a letter

int AddVertex(Object3D& mesh, Vec2 place, float height, Vec2 map) {
    ObjectVertex& vertex = mesh.vertices.emplace_back();
    SetPosition(vertex, {place.x, height, place.y});
    vertex.u = map.x;
    vertex.v = map.y;
    return VertexCount(mesh) - 1;
}

void AddFace(Object3D& mesh, int a, int b, int c) {
    ObjectFace& face = mesh.faces.emplace_back();
    face.n0 = a;
    face.n1 = b;
    face.n2 = c;
    const int corners[] = {a, b, c};
    for (int i = 0; i < 3; i++) {
        const ObjectVertex& vertex = mesh.vertices[corners[i]];
        face.map[i] = {vertex.u, vertex.v};
    }
}

// Front and back.
void AddCaps(Object3D& mesh, const std::vector<std::vector<Vec2>>& group, Vec2 low, Vec2 size,
             float depth) {
    std::vector<ObjectVertex> points;
    ContourList contours;
    for (const std::vector<Vec2>& contour : group) {
        Contour& numbers = contours.emplace_back(contour.size());
        std::iota(numbers.begin(), numbers.end(), static_cast<int>(points.size()));
        for (const Vec2& point : contour) {
            SetPosition(points.emplace_back(), {point.x, 0, point.y});
        }
    }
    std::vector<std::array<int, 3>> triangles;
    // Crossing contours still give the best triangles that can be had.
    std::ignore = TriangulateContours(points, contours, {0, 1, 0}, triangles);
    for (const float side : {1.0f, -1.0f}) {
        const int first = VertexCount(mesh);
        for (const ObjectVertex& point : points) {
            AddVertex(mesh, {point.x, point.z}, side * depth,
                      {(point.x - low.x) / size.x, (point.z - low.y) / size.y});
        }
        for (const auto& [a, b, c] : triangles) {
            AddFace(mesh, first + a, first + (side > 0 ? b : c), first + (side > 0 ? c : b));
        }
    }
}

// A width outside of the contour's corner.
Vec2 OutsideOf(const std::vector<Vec2>& contour, size_t i, float width) {
    constexpr float sharpest = 4;
    const size_t count = contour.size();
    Vec2 before = contour[i] - contour[(i + count - 1) % count];
    Vec2 after = contour[(i + 1) % count] - contour[i];
    Vec2Normalize(before);
    Vec2Normalize(after);
    const Vec2 sum = before + after, change = before - after;
    const float half = Vec2Length(sum);
    if (!(half > 0)) {
        return contour[i];
    }
    const float stretch = std::min(std::hypot(Vec2Length(change) / half, 1.0f), sharpest);
    return contour[i] + Vec2{-sum.y, sum.x} * (-width * stretch / half);
}

// Bands from the back to the front.
void AddSide(Object3D& mesh, const std::vector<Vec2>& contour, const TextMeshOptions& options) {
    struct Ring {
        float height, width, v;
    };
    const float rim = options.bevelWidth / 2;
    const std::vector<Ring> rings =
        options.border ? std::vector<Ring>{{-options.depth, 0, 0},
                                           {options.strength * options.depth, rim, 1},
                                           {(2 - options.strength) * options.depth, rim, 1},
                                           {options.depth, 0, 0}}
                       : std::vector<Ring>{{-options.depth, 0, 0}, {options.depth, 0, 1}};
    const auto count = static_cast<int>(contour.size());
    const int first = VertexCount(mesh), length = count + 1; // a seam for the texture
    for (const Ring& ring : rings) {
        for (int i = 0; i <= count; i++) {
            const float u = static_cast<float>(i) * options.uvRepeat / static_cast<float>(count);
            AddVertex(mesh, OutsideOf(contour, i % count, ring.width), ring.height, {u, ring.v});
        }
    }
    for (int ring = 0; ring + 1 < std::ssize(rings); ring++) {
        for (int i = 0; i < count; i++) {
            const int a = first + ring * length + i;
            AddFace(mesh, a, a + 1, a + 1 + length);
            AddFace(mesh, a, a + 1 + length, a + length);
        }
    }
}

// Letters stand side by side as they are seen, whatever room the font gives them. The width of the
// rim sets the gap between them, also without a rim.
void PlaceAtPen(Letter& letter, float bevelWidth) {
    constexpr float gap = 0.25f;
    const auto [left, right] = std::ranges::minmax(letter.mesh->vertices, {}, &ObjectVertex::x);
    const float start = left.x;
    letter.advance = right.x - start + bevelWidth * gap;
    for (ObjectVertex& vertex : letter.mesh->vertices) {
        vertex.x -= start;
    }
}

Letter MakeLetter(TextMeshFont& font, char byte) {
    Letter letter;
    FT_GlyphSlotRec* slot = font.face->glyph;
    if (FT_Load_Char(font.face, CharacterOfWindows1252(byte), FT_LOAD_NO_BITMAP) != 0) {
        return letter;
    }
    slot = font.face->glyph;
    letter.advance = static_cast<float>(slot->advance.x) / unitsOfEm;
    if (slot->format != FT_GLYPH_FORMAT_OUTLINE || slot->outline.n_contours == 0) {
        return letter;
    }
    const ScopedValue small(SMALL_EPSILON, TINY_EPSILON), coarse(COARSE_EPSILON, TINY_EPSILON);
    const int details = std::clamp(font.options.details, 1, 64);
    std::vector<std::vector<Vec2>> contours = ReadOutlines(slot->outline, details);
    Vec2 low = {1e6f, 1e6f}, high = {-1e6f, -1e6f};
    for (std::vector<Vec2>& contour : contours) {
        const auto isEqual = [](Vec2 a, Vec2 b) { return Vec2Length(a - b) <= TINY_EPSILON; };
        contour.erase(std::unique(contour.begin(), contour.end(), isEqual), contour.end());
        while (contour.size() > 1 && isEqual(contour.front(), contour.back())) {
            contour.pop_back();
        }
        for (const Vec2& point : contour) {
            low = {std::min(low.x, point.x), std::min(low.y, point.y)};
            high = {std::max(high.x, point.x), std::max(high.y, point.y)};
        }
    }
    const Vec2 size = {std::max(high.x - low.x, TINY_EPSILON),
                       std::max(high.y - low.y, TINY_EPSILON)};
    letter.mesh = std::make_unique<Object3D>();
    for (const auto& group : GroupContours(std::move(contours))) {
        AddCaps(*letter.mesh, group, low, size, font.options.depth);
        for (const std::vector<Vec2>& contour : group) {
            AddSide(*letter.mesh, contour, font.options);
        }
    }
    if (letter.mesh->vertices.empty()) {
        letter.mesh = nullptr;
    } else {
        PlaceAtPen(letter, font.options.bevelWidth);
    }
    return letter;
}

} // namespace

std::shared_ptr<TextMeshFont> LoadTextMeshFont(std::vector<uint8_t> fontFile) {
    auto font = std::make_shared<TextMeshFont>();
    font->file = std::move(fontFile);
    const bool isLoaded = FT_Init_FreeType(&font->library) == 0 &&
                          FT_New_Memory_Face(font->library, font->file.data(),
                                             std::ssize(font->file), 0, &font->face) == 0 &&
                          FT_IS_SCALABLE(font->face) &&
                          FT_Set_Pixel_Sizes(font->face, pixelsOfEm, pixelsOfEm) == 0;
    return isLoaded ? font : nullptr;
}

std::unique_ptr<Object3D> Build3DTextMesh(TextMeshFont& font, std::string_view text,
                                          const TextMeshOptions& options) {
    constexpr size_t longestText = 1024;
    if (font.options != options) {
        font.letters.clear();
        font.options = options;
    }
    MeshMerger merger;
    float pen = 0;
    for (const char byte : text.substr(0, longestText)) {
        auto found = font.letters.find(byte);
        if (found == font.letters.end()) {
            found = font.letters.emplace(byte, MakeLetter(font, byte)).first;
        }
        if (const Letter& letter = found->second; letter.mesh != nullptr) {
            Mat4 place;
            Mat4Translate(place, pen, 0, 0);
            MeshMergerAddObjectTransformed(merger, *letter.mesh, place);
        }
        pen += found->second.advance;
    }
    auto mesh = std::make_unique<Object3D>();
    mesh->vertices = std::move(merger.vertices);
    mesh->faces = std::move(merger.faces);
    if (!mesh->vertices.empty()) {
        Vec3 centre;
        CenterObjectOnBounds(*mesh, centre);
        ComputeVertexNormals(*mesh);
    }
    return mesh;
}
