#include "engine/modeller/selecting/face_rules.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <numeric>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"

namespace {

std::array<float, 3> EdgeLengths(const Object3D& object, const ObjectFace& face) {
    const auto [a, b, c] = FaceCorners(object, face);
    return {Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)};
}

// The first face that a ray meets on its way out shows its back to a point inside. Skew rays seldom
// run along faces or through edges, and the majority decides.
bool IsInsideVolume(const Object3D& volume, const Vec3& point, float side) {
    constexpr std::array<Vec3, 3> ways = {Vec3{0.617f, 0.331f, 0.714f},
                                          Vec3{-0.437f, 0.811f, -0.389f},
                                          Vec3{0.293f, -0.571f, 0.767f}};
    int votes = 0;
    for (const Vec3& way : ways) {
        const std::optional<RayHit> hit = IntersectRayObject(volume, point, point + way);
        votes += hit && Vec3Dot(volume.faces[hit->face].calcNormal, way) * side > 0 ? 1 : 0;
    }
    return votes > 1;
}

std::vector<char> VerticesInside(Object3D& object, Object3D& volume, float side) {
    assert(std::fabs(side) == 1 && IsSoundMesh(object) && IsSoundMesh(volume));
    TransformObjectVertices(object);
    TransformObjectVertices(volume);
    std::vector<char> isInside;
    for (const ObjectVertex& vertex : object.vertices) {
        isInside.push_back(IsInsideVolume(volume, vertex.calcPosition, side) ? 1 : 0);
    }
    return isInside;
}

// The second shuffle of ChooseAtRandom. Each place in turn is swapped with every place for which
// the table says so, count * count numbers in all. Tells which places hold what ends among the
// first `kept` ones.
//
// The swaps of one place move what it holds to the first place of its row, that on to the next one,
// and the last one's back. So the rows are undone from the last to the first on one bit for each
// place, 64 at a time: a sum carries bits over the places that the row leaves out. The places stand
// in backward order, since carries move up.
std::vector<char> FindFirstOfShuffled(int count, int kept, RandomCursor& cursor,
                                      JobControl* control) {
    constexpr int swapAbove = 128;
    constexpr uint32_t tableWords = randomTableSize / 64;
    std::array<uint64_t, tableWords> swaps = {}; // the table, backwards
    for (uint32_t i = 0; i < randomTableSize; i++) {
        const bool isSwap = (RandomTable()[randomTableSize - 1 - i] & 0xFF) > swapAbove;
        swaps[i / 64] |= uint64_t{isSwap} << i % 64;
    }

    std::vector<uint64_t> bits((count + 63) / 64);
    const auto bitOf = [&](int place) { return count - 1 - place; };
    for (int place = 0; place < kept; place++) {
        bits[bitOf(place) / 64] |= uint64_t{1} << bitOf(place) % 64;
    }
    const uint64_t lastWord = ~uint64_t{0} >> (64 - count % 64) % 64;
    const auto length = static_cast<uint32_t>(count);
    // Of the row's last place, which has the first bit.
    uint32_t start = randomTableSize - cursor.position - length * length;
    for (int row = 0; row < count && !IsCancelled(control); row++, start += length) {
        ReportProgress(control, static_cast<float>(row) / static_cast<float>(count));
        const size_t ownWord = row / 64;
        const uint64_t ownBit = uint64_t{1} << row % 64;
        uint64_t carry = (bits[ownWord] & ownBit) != 0 ? 1 : 0;
        for (size_t i = 0; i < bits.size(); i++) {
            const uint32_t from = start / 64 + static_cast<uint32_t>(i);
            uint64_t places = swaps[from % tableWords] >> start % 64 |
                              swaps[(from + 1) % tableWords] << 1 << (63 - start % 64);
            places &= i == ownWord ? ~ownBit : ~uint64_t{0};
            places &= i + 1 == bits.size() ? lastWord : ~uint64_t{0};
            const uint64_t moving = bits[i] & places, moved = moving << 1 | carry;
            const uint64_t sum = moved + ~places;
            carry = moving >> 63 | (sum < moved ? 1 : 0);
            bits[i] = (bits[i] & ~places) | (sum & places);
        }
        bits[ownWord] = (bits[ownWord] & ~ownBit) | (carry != 0 ? ownBit : 0);
    }
    cursor.position = static_cast<uint16_t>(cursor.position + length * length);

    std::vector<char> isFirst;
    for (int place = 0; place < count; place++) {
        isFirst.push_back(static_cast<char>(bits[bitOf(place) / 64] >> bitOf(place) % 64 & 1));
    }
    return isFirst;
}

} // namespace

void SelectFacesBy(Object3D& object, KeepSelected keep,
                   const std::function<bool(const ObjectFace&)>& rule) {
    for (ObjectFace& face : object.faces) {
        face.mark = (keep == KeepSelected::Yes && face.mark != 0) || rule(face) ? 1 : 0;
    }
    object.changed = true;
}

void SelectOutwardFaces(Object3D& object, float side) {
    constexpr float leastCosine = 0.9f;
    SelectFacesBy(object, KeepSelected::No, [&](const ObjectFace& face) {
        const auto [a, b, c] = FaceCorners(object, face);
        Vec3 way = a + b + c;
        Vec3Normalize(way);
        return Vec3Dot(face.normal, way) * side > leastCosine;
    });
}

void SelectFacesUnderLength(Object3D& object, float length) {
    SelectFacesBy(object, KeepSelected::No, [&](const ObjectFace& face) {
        return std::ranges::max(EdgeLengths(object, face)) < length;
    });
}

void SelectStretchedFaces(Object3D& object) {
    constexpr float mostStretch = 3;
    SelectFacesBy(object, KeepSelected::Yes, [&](const ObjectFace& face) {
        std::array<float, 3> densities = EdgeLengths(object, face);
        for (int edge = 0; edge < 3; edge++) {
            const ObjectVertex& from = object.vertices[Corner(face, edge)];
            const ObjectVertex& to = object.vertices[Corner(face, (edge + 1) % 3)];
            const float onMap = Vec2Length(Vec2{to.u - from.u, to.v - from.v});
            densities[edge] = densities[edge] > 0 ? onMap / densities[edge] : 0;
        }
        const auto [least, most] = std::ranges::minmax(densities);
        return most > mostStretch * least;
    });
}

std::vector<char> ChooseAtRandom(int count, int divisor, RandomCursor& cursor,
                                 JobControl* control) {
    assert(count >= 0 && divisor > 0);
    std::vector<int> order, pool(count);
    std::iota(pool.begin(), pool.end(), 0);
    while (!pool.empty()) {
        int& drawn = pool[NextTableRandom(cursor) % pool.size()];
        order.push_back(drawn);
        drawn = pool.back();
        pool.pop_back();
    }
    const std::vector<char> isFirst = FindFirstOfShuffled(count, count / divisor, cursor, control);
    std::vector<char> isChosen(count);
    for (int i = 0; i < count; i++) {
        isChosen[order[i]] = isFirst[i];
    }
    return isChosen;
}

void SelectPattern(Object3D& object, std::span<const char> isChosen) {
    assert(!isChosen.empty());
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = isChosen[i % isChosen.size()];
    }
    object.changed = true;
}

void TagFacesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior) {
    const std::vector<char> isInside = VerticesInside(object, volume, side);
    const int wanted = exterior ? 0 : 1;
    SelectFacesBy(object, KeepSelected::Yes, [&](const ObjectFace& face) {
        return isInside[face.n0] == wanted && isInside[face.n1] == wanted &&
               isInside[face.n2] == wanted;
    });
}

void SelectVerticesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior) {
    const std::vector<char> isInside = VerticesInside(object, volume, side);
    for (int i = 0; i < VertexCount(object); i++) {
        if (isInside[i] == (exterior ? 0 : 1)) {
            object.vertices[i].keyFlag = 1;
        }
    }
    object.changed = true;
}
