#include "engine/edit/clouds/aligned_scans.h"

#include <utility>

#include "engine/edit/clouds/fitted_objects.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/geometry/boundary_loops.h"
#include "engine/geometry/face_normal_grid.h"
#include "engine/geometry/point_tree.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr float partOfTheWay = 0.13f;

Mat4 PartOfTurn(const Vec3& rotation) {
    Quat whole, part;
    QuatFromMatrix(whole, TurnMatrix(rotation));
    QuatSlerp(part, Quat(), whole, partOfTheWay);
    Mat4 turn;
    return Mat4FromQuat(part, turn);
}

// False: there is no fit.
bool MoveCloser(Object3D& scan, const Object3D& previous, Mat4& turn, JobControl& control) {
    const std::optional<ObjectPlace> fit =
        FitToCloudIcp(scan, previous, {.mustOverlap = true, .control = &control});
    if (!fit) {
        return false;
    }
    const Vec3 position = StandingPosition(scan);
    const Mat4 part = PartOfTurn(fit->rotation);
    BakeMatricesIntoObject(scan, part, part);
    PutObject(scan, {position + (fit->position - position) * partOfTheWay, {}});
    turn = Chained(turn, part);
    return true;
}

void RenewNormals(Object3D& scan) {
    if (!scan.faces.empty()) { // those of bare clouds are their own
        ComputeVertexNormals(scan);
    }
    TransformObjectVertices(scan);
}

void RemoveCoveredFaces(std::unique_ptr<Object3D>& scan, Object3D& previous) {
    if (scan->faces.empty() || previous.faces.empty()) {
        return;
    }
    TransformObjectVertices(*scan);
    TransformObjectVertices(previous);
    TagUncoveredFaces(*scan, previous);
    if (std::unique_ptr<Object3D> rest = ExtractTaggedFaces(*scan, 1)) {
        scan = std::move(rest);
    }
}

void PullBordersOnto(const Object3D& previous, Object3D& scan) {
    constexpr float reach = 0.015f; // of the scan's diagonal
    if (scan.faces.empty() || previous.faces.empty()) {
        return;
    }
    std::vector<char> hasFace(previous.vertices.size());
    for (const ObjectFace& face : previous.faces) {
        hasFace[face.n0] = hasFace[face.n1] = hasFace[face.n2] = 1;
    }
    const Vec3 way = StandingPosition(previous) - StandingPosition(scan);
    std::vector<Vec3> places;
    for (int i = 0; i < VertexCount(previous); i++) {
        if (hasFace[i]) {
            places.push_back(Position(previous.vertices[i]) + way);
        }
    }
    const NearestPointTree tree(places);
    TransformObjectVertices(scan);
    const ObjectBounds bounds = ComputeFaceCornerCalcBounds(scan);
    const float farthest = reach * Vec3Length(bounds.max - bounds.min);
    const std::vector<char> isOpen = FindOpenVertices(scan);
    for (int i = 0; i < VertexCount(scan); i++) {
        const Vec3 place = Position(scan.vertices[i]);
        const int nearest = isOpen[i] ? tree.Nearest(place) : -1;
        if (nearest < 0 || !(Vec3Length(places[nearest] - place) < farthest)) {
            continue;
        }
        SetPosition(scan.vertices[i], places[nearest]);
        for (VertexKey& key : scan.keys) {
            key.vertices[i].position += places[nearest] - place;
        }
    }
}

} // namespace

void AlignScans(AlignedScans& scans, JobControl& control) {
    const int count = static_cast<int>(scans.scans.size());
    const auto scanBehind = [&](int i) { return (i + 1) % count; };
    scans.turns.resize(count);
    for (int i = 0; i < count && !control.cancelled; i++) {
        const int next = scanBehind(i);
        Object3D& scan = *scans.scans[next];
        const bool isFitted = MoveCloser(scan, *scans.scans[i], scans.turns[next], control);
        if (!isFitted && next != 0) { // the first needs no partner: not all sequences are rings
            scans.failed.push_back(scan.name);
        }
        control.progress = static_cast<float>(i + 1) / static_cast<float>(count);
    }
    for (const std::unique_ptr<Object3D>& scan : scans.scans) {
        RenewNormals(*scan);
    }
    // At once, so that of two scans that cover each other only one loses its faces.
    for (int i = 0; i < count && !control.cancelled; i++) {
        RemoveCoveredFaces(scans.scans[scanBehind(i)], *scans.scans[i]);
    }
    for (int i = 0; i < count && !control.cancelled; i++) {
        PullBordersOnto(*scans.scans[i], *scans.scans[scanBehind(i)]);
    }
    for (const std::unique_ptr<Object3D>& scan : scans.scans) {
        RenewNormals(*scan);
    }
}
