#include "engine/edit/shaping/break_down.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "engine/edit/core/losses.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_reduction.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/cutting/capped_cuts.h"
#include "engine/modeller/mapping/map_parts.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/jobs/jobs.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr std::array<float, 10> breakAngleTable = {0, 67, 25, 45, 33, 14, 77, 29, 56, 89};

// The object in a box of the size 1 around the origin, so that flat things break as others do.
struct UnitBox {
    Vec3 centre, size;
};

UnitBox MoveIntoUnitBox(Object3D& mesh) {
    const ObjectBounds bounds = VertexBounds(mesh);
    UnitBox box = {(bounds.min + bounds.max) * 0.5f, bounds.max - bounds.min};
    for (float* side : {&box.size.x, &box.size.y, &box.size.z}) {
        *side = *side > 0 ? *side : 1;
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        const Vec3 p = Position(vertex) - box.centre;
        SetPosition(vertex, {p.x / box.size.x, p.y / box.size.y, p.z / box.size.z});
    }
    ComputeVertexNormals(mesh);
    mesh.changed = true;
    return box;
}

// The piece outward, at its place in the box's space, with its origin at its mean vertex.
Mesh PieceInPlace(Object3D& part, const UnitBox& box) {
    TransformObjectVertices(part);
    Mesh piece = DuplicateObjectFlipped(part);
    for (int i = 0; i < VertexCount(*piece); i++) {
        const Vec3& p = part.vertices[i].calcPosition;
        SetPosition(piece->vertices[i],
                    Vec3{p.x * box.size.x, p.y * box.size.y, p.z * box.size.z} + box.centre);
    }
    Vec3 centroid;
    CenterObjectOnCentroid(*piece, centroid);
    PutObject(*piece, {centroid, {}});
    ResetFaceMarks(*piece);
    ComputeVertexNormals(*piece);
    piece->changed = true;
    return piece;
}

Mesh CleanBrokenPiece(const Object3D& piece, const JobControl& control) {
    Mesh cleaned = ReduceAndWeldObject(piece, &control);
    return cleaned != nullptr && !cleaned->faces.empty() ? std::move(cleaned) : nullptr;
}

struct Cut {
    Vec3 degrees;
    Mesh piece;
    CutPieces halves;
};

// The world object's pieces, with nulls where a cut gave only one; none: it was cancelled, or has
// no inside. Their places count from the object's position.
std::vector<Mesh> BreakMesh(const Object3D& source, const BreakOptions& options,
                            JobControl& control) {
    const Mesh outward = DuplicateObjectFlipped(source);
    outward->keys.clear();
    LabelConnectedFaceGroups(*outward);
    Mesh root = ReduceObjectUntilStable(*outward, &control);
    if (root == nullptr || root->faces.empty()) {
        return {};
    }
    StandAbout(*root, PointNear(source));
    BakeObjectTransform(*root);
    PutObject(*root, {});
    const UnitBox box = MoveIntoUnitBox(*root);

    std::vector<Mesh> pieces;
    pieces.push_back(std::move(root));
    float first = 67, second = 25;
    size_t turn = 0;
    for (int level = 0; level <= options.iterations && !control.cancelled; level++) {
        // The angles depend on the number of pieces before, not on who cuts them.
        std::vector<Cut> cuts(pieces.size());
        for (size_t i = 0; i < pieces.size(); i++) {
            if (pieces[i] != nullptr) {
                const float third = breakAngleTable[(turn + i) % breakAngleTable.size()];
                cuts[i] = {{first, second, third}, std::move(pieces[i]), {}};
                first = second;
                second = third;
            }
        }
        turn = (turn + pieces.size()) % breakAngleTable.size();
        const bool isRaised = options.raises && level < 2;
        const bool isCleaned = level == options.iterations && level >= 2;
        ParallelFor(static_cast<int>(cuts.size()), 1, [&](int begin, int end) {
            for (int i = begin; i < end && !control.cancelled; i++) {
                Cut& cut = cuts[i];
                if (cut.piece == nullptr) {
                    continue;
                }
                const int face = ChooseBreakFace(*cut.piece, cut.degrees, 1);
                cut.halves =
                    BreakObjectAtFace(*cut.piece, {face, 1, cut.degrees, isRaised}, &control);
                if (cut.halves[0] == nullptr && cut.halves[1] == nullptr) {
                    cut.halves[0] = std::move(cut.piece);
                }
                for (Mesh& half : cut.halves) {
                    if (Mesh cleaned =
                            isCleaned && half ? CleanBrokenPiece(*half, control) : nullptr) {
                        half = std::move(cleaned);
                    }
                }
            }
        });
        pieces.clear();
        for (Cut& cut : cuts) {
            for (Mesh& half : cut.halves) {
                const bool isEmpty = half == nullptr || half->faces.empty();
                pieces.push_back(isEmpty ? nullptr : std::move(half));
            }
        }
        control.progress =
            static_cast<float>(level + 1) / static_cast<float>(options.iterations + 1);
    }
    if (control.cancelled) {
        return {};
    }
    for (Mesh& piece : pieces) {
        if (piece != nullptr) {
            piece = PieceInPlace(*piece, box);
            piece->name = source.name;
            piece->status = source.status;
        }
    }
    return pieces;
}

// Each piece to the middle of another face. Its place counts from the surface's position.
void StrewPieces(std::vector<Mesh>& pieces, const Object3D& surface) {
    Mesh ground = DuplicateObject3D(surface);
    StandAbout(*ground, PointNear(surface));
    while (ground->faces.size() < pieces.size()) {
        ground = Tesselate(*ground);
    }
    TransformObjectVertices(*ground);
    size_t face = 0;
    for (size_t i = 0; i < pieces.size(); i++, face++) {
        face = std::max(face, i * (ground->faces.size() - 1) / pieces.size());
        if (pieces[i] != nullptr) {
            const auto [a, b, c] = FaceCalcCorners(*ground, ground->faces[face]);
            PutObject(*pieces[i], {(a + b + c) * (1 / 3.0f), {}});
        }
    }
}

struct BreakWork {
    std::vector<ObjectRef> objects;
    std::vector<Mesh> sources; // copies
    Mesh surface;              // null: the pieces stay where they are
    BreakOptions options;
    std::vector<std::vector<Mesh>> pieces; // of each object
};

Outcome PlacePieces(Edit& edit, BreakWork& work) {
    SceneRecord& scene = edit.scene;
    size_t brokenCount = 0, pieceCount = 0;
    for (const std::vector<Mesh>& pieces : work.pieces) {
        brokenCount += !pieces.empty();
        pieceCount += pieces.size();
    }
    if (brokenCount == 0) {
        return Refused("The object has no inside that could be broken.");
    }
    if (WorldObjectCount(scene) - brokenCount + pieceCount > maximumSceneObjects) {
        return TooManyObjects(false);
    }
    const Belongings before = CountBelongings(scene);
    if (!scene.multiSelectMode) {
        ClearObjectMarks(scene);
    }
    std::vector<ObjectId> ids;
    std::ranges::transform(work.objects, std::back_inserter(ids),
                           [&](ObjectRef object) { return StateOf(scene, object).id; });
    for (size_t i = 0; i < ids.size(); i++) {
        const std::optional<ObjectRef> object = FindObjectById(scene, ids[i]);
        if (!object || work.pieces[i].empty()) {
            continue;
        }
        // One after the other, as the lines do it again.
        if (work.surface == nullptr) {
            const bool isRoom = ObjectOf(scene, *object).status == roomStatus;
            JournalLine(edit, Joined(work.options.raises ? "BROKEDOWN " : "BROKE ", object->index,
                                     " ", work.options.iterations, isRoom ? " MENU" : ""));
        }
        DeleteObjects(scene, {&*object, 1});
        for (Mesh& piece : work.pieces[i]) {
            if (const std::optional<ObjectRef> place =
                    AddNewObject(scene, false, std::move(piece))) {
                StateOf(scene, *place).selected = true;
            }
        }
    }
    scene.multiSelectMode = true;
    return TellLosses(scene, before,
                      Done(work.objects.size() > 1 ? "BREAKING OBJECTS" : "BREAKING OBJECT"));
}

Outcome BreakEach(Edit& edit, const std::vector<ObjectRef>& objects, const Object3D* surface,
                  BreakOptions options) {
    if (options.iterations > maximumBreakIterations) {
        return Refused("An object can be broken " + std::to_string(maximumBreakIterations) +
                       " times at most.");
    }
    options.iterations = std::max(options.iterations, -1); // nothing is cut
    const size_t mostPieces = objects.size() << (options.iterations + 1);
    if (mostPieces + WorldObjectCount(edit.scene) - objects.size() > maximumSceneObjects) {
        return TooManyObjects(false);
    }
    BreakWork work = {.objects = objects, .options = options};
    for (const ObjectRef object : objects) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        EnsureObjectLoaded(mesh);
        work.sources.push_back(DuplicateObject3D(mesh));
        TakePoseOf(edit.scene, object, *work.sources.back());
    }
    work.surface = surface != nullptr ? DuplicateObject3D(*surface) : nullptr;
    return Later(
        "Breaking", std::move(work),
        [](BreakWork& data, JobControl& control) {
            for (const Mesh& source : data.sources) {
                if (control.cancelled) {
                    return;
                }
                std::vector<Mesh>& pieces =
                    data.pieces.emplace_back(BreakMesh(*source, data.options, control));
                if (data.surface != nullptr && !pieces.empty()) {
                    StrewPieces(pieces, *data.surface);
                }
                std::erase(pieces, nullptr);
                for (const Mesh& piece : pieces) {
                    StandInWorld(*piece, PointNear(data.surface ? *data.surface : *source));
                }
            }
        },
        PlacePieces);
}

bool CanBreak(SceneRecord& scene, int object, const BreakOptions& options) {
    const ObjectRef place = {false, object};
    return !scene.editTargetAdded && ObjectExists(scene, place) &&
           (options.takesRooms || ObjectOf(scene, place).status != roomStatus) &&
           !ObjectOf(scene, place).faces.empty();
}

} // namespace

Outcome BreakObjects(Edit& edit, const BreakOptions& options) {
    SceneRecord& scene = edit.scene;
    std::vector<ObjectRef> objects = Targets(scene);
    std::erase_if(objects,
                  [&](ObjectRef object) { return !CanBreak(scene, object.index, options); });
    if (objects.empty()) {
        return Refused(cannotBreakMessage);
    }
    return BreakEach(edit, objects, nullptr, options);
}

Outcome BreakDownObject(Edit& edit, int object, const BreakOptions& options) {
    if (!CanBreak(edit.scene, object, options)) {
        return Refused(cannotBreakMessage);
    }
    return BreakEach(edit, {{false, object}}, nullptr, options);
}

Outcome BreakObjectPatch(Edit& edit, int object, int surface, const BreakOptions& options) {
    const ObjectRef ground = {false, surface};
    if (!CanBreak(edit.scene, object, options) || !ObjectExists(edit.scene, ground) ||
        object == surface || ObjectOf(edit.scene, ground).faces.empty()) {
        return Refused(cannotBreakPatchMessage);
    }
    JournalCommandInt3(edit, "BROKEPATCH", object, surface, options.iterations);
    EnsureObjectLoaded(ObjectOf(edit.scene, ground));
    return BreakEach(edit, {{false, object}}, &ObjectOf(edit.scene, ground), options);
}
