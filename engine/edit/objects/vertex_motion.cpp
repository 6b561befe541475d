#include "engine/edit/objects/vertex_motion.h"

#include <algorithm>
#include <cmath>

#include "engine/animation/keyframe_track.h"
#include "engine/animation/posed_vertices.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

constexpr float vertexStepShare = 0.25f;

// Up, along the normal, and sideways.
struct NormalFrame {
    Vec3 up, normal, side;
};

NormalFrame FrameOf(Vec3 normal) {
    Vec3Normalize(normal);
    NormalFrame frame = {{}, normal, {}};
    if (normal != Vec3()) {
        Vec3PerpendicularBasis(frame.up, normal, 0);
        Vec3PerpendicularBasis(frame.side, normal, 1);
        Vec3Normalize(frame.up);
        Vec3Normalize(frame.side);
    }
    return frame;
}

Vec3 OutOfFrame(const Vec3& local, const Vec3& normal) {
    const NormalFrame frame = FrameOf(normal);
    return frame.up * local.x + frame.normal * local.y + frame.side * local.z;
}

// How far each vertex goes along: 1 if it is selected, a half for soft neighbours, else 0.
std::vector<float> SharesOfMove(const Object3D& mesh, bool isSoft) {
    std::vector<float> shares(mesh.vertices.size());
    const auto isSelected = [&](int vertex) { return mesh.vertices[vertex].keyFlag != 0; };
    if (isSoft && mesh.keys.empty()) {
        for (const ObjectFace& face : mesh.faces) {
            if (isSelected(face.n0) || isSelected(face.n1) || isSelected(face.n2)) {
                shares[face.n0] = shares[face.n1] = shares[face.n2] = 0.5f;
            }
        }
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        shares[i] = isSelected(i) ? 1 : shares[i];
    }
    return shares;
}

// For each vertex the normal of a selected face at its place, or zeros. Empty: none is selected.
std::vector<Vec3> NormalsOfSelectedFaces(const Object3D& mesh) {
    if (!HasSelectedFaces(mesh)) {
        return {};
    }
    WeldRules rules;
    rules.distanceSquared = LooseWeldDistance(mesh) * LooseWeldDistance(mesh);
    const std::vector<int> places = FindWeldTargets(mesh, rules);
    std::vector<Vec3> normals(mesh.vertices.size()), ofPlaces(mesh.vertices.size());
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
            normals[Corner(face, corner)] = ofPlaces[places[Corner(face, corner)]] = face.normal;
        }
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (normals[i] == Vec3() && mesh.vertices[i].keyFlag != 0) {
            normals[i] = ofPlaces[places[i]];
        }
    }
    return normals;
}

// The ways of all vertices of the mesh or of one of its keys. Selected ones that share a place have
// their normals' sum, so that seams and hard edges don't open; the others have their own normals.
template <typename Vertices>
std::vector<Vec3> NormalsOfSharedPlaces(const Object3D& mesh, const std::vector<int>& places,
                                        const Vertices& vertices) {
    constexpr float opposed = 0.1f; // as those of cards with two sides
    std::vector<Vec3> sums(places.size()), normals(places.size());
    std::vector<int> counts(places.size());
    for (size_t i = 0; i < places.size(); i++) {
        if (mesh.vertices[i].keyFlag != 0) {
            sums[places[i]] += vertices[i].normal;
            counts[places[i]]++;
        }
    }
    for (size_t i = 0; i < places.size(); i++) {
        const Vec3& sum = sums[places[i]];
        const bool isShared = mesh.vertices[i].keyFlag != 0 && counts[places[i]] > 1 &&
                              Vec3Length(sum) > opposed * static_cast<float>(counts[places[i]]);
        normals[i] = isShared ? sum : vertices[i].normal;
    }
    return normals;
}

// The rotation in a linear map that may stretch as well: its polar decomposition, by Newton's
// iteration. A flat map has none.
Mat4 RotationOf(Mat4 map) {
    constexpr int mostSteps = 20;
    constexpr float rounding = 1e-5f;
    const float size = std::cbrt(std::abs(Mat4Determinant3x3(map)));
    for (float& entry : map.m) {
        entry /= size;
    }
    for (int step = 0; step < mostSteps; step++) {
        Mat4 other;
        Mat4NormalMatrix(other, map);
        for (int i = 0; i < 16; i++) {
            map[i] = (map[i] + other[i]) / 2;
        }
        if (std::abs(Mat4Determinant3x3(map)) < 1 + rounding) { // else it is larger
            return map;
        }
    }
    return {};
}

// The faces with a corner at a place where a vertex moves.
std::vector<int> FacesAtMoves(const Object3D& mesh, const std::vector<int>& places,
                              const std::vector<Vec3>& moves) {
    std::vector<bool> isMoved(places.size());
    for (size_t i = 0; i < moves.size(); i++) {
        isMoved[places[i]] = isMoved[places[i]] || moves[i] != Vec3();
    }
    std::vector<int> faces;
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        if (isMoved[places[face.n0]] || isMoved[places[face.n1]] || isMoved[places[face.n2]]) {
            faces.push_back(i);
        }
    }
    return faces;
}

// For each place how the surface around it lies in the key: the sum of these faces' deformation
// gradients, by their areas.
std::vector<Mat4> SurfaceMaps(const Object3D& mesh, const std::vector<int>& faces,
                              const std::vector<int>& places, const VertexKey& key) {
    std::vector<Mat4> maps(places.size(), ScaleMatrix({}));
    const auto add = [](Mat4& map, const Vec3& from, const Vec3& to) {
        const std::array<float, 3> rows = {from.x, from.y, from.z};
        for (int row = 0; row < 3; row++) {
            map[4 * row] += rows[row] * to.x;
            map[4 * row + 1] += rows[row] * to.y;
            map[4 * row + 2] += rows[row] * to.z;
        }
    };
    for (const int number : faces) {
        const ObjectFace& face = mesh.faces[number];
        const auto [a, b, c] = FaceCorners(mesh, face);
        const Vec3& start = key.vertices[face.n0].position;
        const Vec3 side1 = key.vertices[face.n1].position - start,
                   side2 = key.vertices[face.n2].position - start;
        Vec3 normal = Cross(b - a, c - a), normalInKey = Cross(side1, side2);
        const float area = Vec3NormalizeReturnLength(normal);
        Vec3Normalize(normalInKey);
        for (int corner = 0; corner < 3; corner++) {
            Mat4& map = maps[places[Corner(face, corner)]];
            add(map, Cross(c - a, normal), side1);
            add(map, Cross(normal, b - a), side2);
            add(map, normal * area, normalInKey);
        }
    }
    return maps;
}

// The moves as the key has them, whose surface may be turned: a side that is pulled out of a box is
// the same one where the box lies on another side.
std::vector<Vec3> MovesInKey(const Object3D& mesh, const std::vector<int>& faces,
                             const std::vector<int>& places, const std::vector<Vec3>& moves,
                             const VertexKey& key) {
    constexpr float rounding = 1e-5f;
    const std::vector<Mat4> maps = SurfaceMaps(mesh, faces, places, key);
    std::vector<Vec3> turned = moves;
    for (size_t i = 0; i < moves.size(); i++) {
        if (moves[i] != Vec3()) {
            const Vec3 move = Transformed(moves[i], RotationOf(maps[places[i]]));
            // The key that is shown stays exactly the shape that the object has.
            const bool isSame = Vec3Length(move - moves[i]) <= rounding * Vec3Length(moves[i]);
            turned[i] = isSame ? moves[i] : move;
        }
    }
    return turned;
}

// Of a vertex that the pose shows going this way.
Vec3 MoveAtRest(const ObjectVertex& vertex, const Vec3& way, std::span<const Mat4> pose) {
    if (pose.empty()) {
        return way;
    }
    const Mat4 bones = BlendedBoneMatrix(vertex, pose);
    return PlaceAtRest(TranslationOf(bones) + way, bones, {});
}

template <typename Change>
void ChangeKeys(Object3D& mesh, int onlyKey, Change change) {
    for (int i = 0; i < KeyCount(mesh); i++) {
        if (onlyKey == everyKey || i == onlyKey) {
            change(mesh.keys[i]);
        }
    }
}

template <typename Move>
void MoveWithKeys(Object3D& mesh, int vertex, Move move, int onlyKey = everyKey) {
    SetPosition(mesh.vertices[vertex], move(Position(mesh.vertices[vertex])));
    ChangeKeys(mesh, onlyKey, [&](VertexKey& key) {
        key.vertices[vertex].position = move(key.vertices[vertex].position);
    });
}

// Points without faces keep the normals that they came with.
void FinishMove(Object3D& mesh) {
    if (!mesh.faces.empty()) {
        ComputeNormalsKeepingSeams(mesh);
    }
    mesh.changed = true;
}

template <typename Move>
void DeformWholeMesh(Object3D& mesh, Move move) {
    for (int i = 0; i < VertexCount(mesh); i++) {
        MoveWithKeys(mesh, i, move);
    }
    FinishMove(mesh);
    if (mesh.lod != nullptr) {
        DeformWholeMesh(*mesh.lod, move);
    }
}

float GrowthFactor(float extent, float amount, float largestExtent) {
    constexpr float flatExtent = 0.001f, smallestExtent = 0.01f, smallObject = 0.1f;
    const float scale = std::min(largestExtent / smallObject, 1.0f);
    if (!(extent > flatExtent * scale)) {
        return 1;
    }
    return std::max(extent + amount, std::min(extent, smallestExtent * scale)) / extent;
}

} // namespace

std::optional<Vec3> SelectedVerticesCentroid(const Object3D& mesh, std::span<const Mat4> pose) {
    Vec3 sum;
    int count = 0;
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (vertex.keyFlag != 0) {
            sum += Transformed(Position(vertex), BlendedBoneMatrix(vertex, pose));
            count++;
        }
    }
    return count > 0 ? std::optional(sum * (1 / static_cast<float>(count))) : std::nullopt;
}

void MoveSelectedVertices(Object3D& mesh, const Vec3& offset, int onlyKey,
                          std::span<const Mat4> pose) {
    const std::vector<float> shares = SharesOfMove(mesh, onlyKey != everyKey);
    std::vector<Vec3> moves(mesh.vertices.size());
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (shares[i] != 0) {
            moves[i] = MoveAtRest(mesh.vertices[i], offset * (vertexStepShare * shares[i]), pose);
        }
    }
    if (!mesh.keys.empty()) {
        const std::vector<int> places = FindVertexPlaces(mesh);
        const std::vector<int> faces = FacesAtMoves(mesh, places, moves);
        ChangeKeys(mesh, onlyKey, [&](VertexKey& key) {
            const std::vector<Vec3> ofKey = MovesInKey(mesh, faces, places, moves, key);
            for (int i = 0; i < VertexCount(mesh); i++) {
                key.vertices[i].position += ofKey[i];
            }
        });
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        SetPosition(mesh.vertices[i], Position(mesh.vertices[i]) + moves[i]);
    }
    FinishMove(mesh);
}

void OffsetSelectedFacesLocal(Object3D& mesh, const Vec3& offset, int onlyKey) {
    const std::vector<float> shares = SharesOfMove(mesh, onlyKey != everyKey);
    const std::vector<Vec3> ofFaces = NormalsOfSelectedFaces(mesh);
    const std::vector<int> places = ofFaces.empty() ? FindVertexPlaces(mesh) : std::vector<int>();
    const auto movesOf = [&](const auto& vertices) {
        std::vector<Vec3> moves =
            ofFaces.empty() ? NormalsOfSharedPlaces(mesh, places, vertices) : ofFaces;
        for (size_t i = 0; i < moves.size(); i++) {
            moves[i] = shares[i] != 0 ? OutOfFrame(offset * (vertexStepShare * shares[i]), moves[i])
                                      : Vec3();
        }
        return moves;
    };
    const std::vector<Vec3> moves = movesOf(mesh.vertices);
    for (int i = 0; i < VertexCount(mesh); i++) {
        SetPosition(mesh.vertices[i], Position(mesh.vertices[i]) + moves[i]);
    }
    ChangeKeys(mesh, onlyKey, [&](VertexKey& key) { // its shape may be turned
        const std::vector<Vec3> ofKey = movesOf(key.vertices);
        for (int i = 0; i < VertexCount(mesh); i++) {
            key.vertices[i].position += ofKey[i];
        }
    });
    FinishMove(mesh);
}

void TransformSelectedVertices(Object3D& mesh, const Mat4& matrix,
                               const std::optional<Mat4>& forNeighbours, int onlyKey,
                               std::span<const Mat4> pose) {
    const std::optional<Vec3> centre = SelectedVerticesCentroid(mesh, pose);
    if (!centre) {
        return;
    }
    const Mat4 whole = AboutPoint(matrix, *centre);
    const Mat4 half = AboutPoint(forNeighbours.value_or(Mat4()), *centre);
    const std::vector<float> shares = SharesOfMove(mesh, forNeighbours.has_value());
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (shares[i] != 0) {
            const Mat4& change = shares[i] == 1 ? whole : half;
            const Mat4 bones = BlendedBoneMatrix(mesh.vertices[i], pose);
            MoveWithKeys(
                mesh, i,
                [&](const Vec3& p) {
                    return pose.empty()
                               ? Transformed(p, change)
                               : PlaceAtRest(Transformed(Transformed(p, bones), change), bones, p);
                },
                onlyKey);
        }
    }
    FinishMove(mesh);
}

void ScaleSelectedVertices(Object3D& mesh, const Vec3& direction, float amount, int onlyKey,
                           std::span<const Mat4> pose) {
    const float radius = ObjectRadius(mesh);
    const float growth = GrowthFactor(radius, amount, radius) - 1;
    Mat4 stretch;
    for (int row = 0; row < 3; row++) {
        const Vec3 added = direction * (Vec3Dot(direction, UnitAxis(row)) * growth);
        stretch[4 * row] += added.x;
        stretch[4 * row + 1] += added.y;
        stretch[4 * row + 2] += added.z;
    }
    TransformSelectedVertices(mesh, stretch, {}, onlyKey, pose);
}

Vec3 GrowthFactors(const Vec3& extents, const Vec3& amounts) {
    const float largest = std::max({extents.x, extents.y, extents.z});
    return {GrowthFactor(extents.x, amounts.x, largest),
            GrowthFactor(extents.y, amounts.y, largest),
            GrowthFactor(extents.z, amounts.z, largest)};
}

Vec3 LargestCoordinates(const Object3D& mesh) {
    Vec3 largest;
    for (const ObjectVertex& vertex : mesh.vertices) {
        largest = {std::max(largest.x, std::abs(vertex.x)), std::max(largest.y, std::abs(vertex.y)),
                   std::max(largest.z, std::abs(vertex.z))};
    }
    return largest;
}

bool SpreadSelectedParts(Object3D& mesh, const Vec3& factors, bool byFoot) {
    constexpr float footOfMap = 0.05f;
    if (!HasSelectedFaces(mesh) || std::ranges::all_of(mesh.faces, &ObjectFace::mark)) {
        return false;
    }
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    SeparateTaggedFaces(mesh);

    struct Part {
        Vec3 sum;
        float count = 0;
    };
    std::vector<Part> parts(TagConnectedPartsWelded(mesh));
    std::vector<int> partOfVertex(mesh.vertices.size());
    for (ObjectFace& face : mesh.faces) {
        if (face.mark != 0) {
            partOfVertex[face.n0] = partOfVertex[face.n1] = partOfVertex[face.n2] = face.tag;
        }
        face.tag = 0;
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (partOfVertex[i] > 0 && (!byFoot || mesh.vertices[i].v < footOfMap)) {
            parts[partOfVertex[i]].sum += Position(mesh.vertices[i]);
            parts[partOfVertex[i]].count++;
        }
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        mesh.vertices[i].keyFlag = 0;
        if (const Part& part = parts[partOfVertex[i]]; part.count > 0) {
            const Vec3 point = part.sum * (1 / part.count);
            MoveWithKeys(mesh, i,
                         [&](const Vec3& p) { return p + ScaledBy(point, factors) - point; });
        }
    }
    mesh.changed = true;
    return true;
}

bool TwistObjectAlongAxis(Object3D& mesh, float highDegrees, float lowDegrees, const Vec3& axis) {
    if (mesh.vertices.empty()) {
        return false;
    }
    const auto height = [&](const ObjectVertex& vertex) { return Vec3Dot(Position(vertex), axis); };
    const auto [lowest, highest] = std::ranges::minmax_element(mesh.vertices, {}, height);
    const float low = height(*lowest), length = height(*highest) - low;
    constexpr float flat = 1e-5f; // what is left there is rounding
    const bool isFlat = length <= flat * ObjectRadius(mesh);
    if (isFlat && lowDegrees == 0) {
        return false;
    }
    constexpr float coarseDegrees = 44;
    for (Object3D* version = &mesh; version != nullptr && !isFlat; version = version->lod.get()) {
        DivideCoarseFaces(*version, axis, std::abs(highDegrees - lowDegrees), coarseDegrees);
    }
    const Mat4 highTurn = AxisTurnMatrix(axis * -highDegrees);
    const Mat4 lowTurn = AxisTurnMatrix(axis * -lowDegrees);
    DeformWholeMesh(mesh, [&](const Vec3& p) {
        const float t = isFlat ? 0 : (Vec3Dot(p, axis) - low) / length;
        return MixKeys(Transformed(p, lowTurn), Transformed(p, highTurn), t);
    });
    return true;
}

void RadialScale(Object3D& mesh) {
    DeformWholeMesh(mesh, [](const Vec3& p) { return Vec3{p.x, p.y + std::hypot(p.x, p.z), p.z}; });
}

void SetSelectedVerticesToUpper(Object3D& mesh) {
    float selectedTop = MaxVertexY(mesh);
    for (const ObjectVertex& vertex : mesh.vertices) {
        selectedTop = vertex.keyFlag != 0 ? std::min(selectedTop, vertex.y) : selectedTop;
    }
    TransformSelectedVertices(mesh, ShiftMatrix({0, MinVertexY(mesh) - selectedTop, 0}));
}
