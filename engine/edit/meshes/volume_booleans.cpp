#include "engine/edit/meshes/volume_booleans.h"

#include <array>

#include "engine/edit/core/workbench.h"
#include "engine/geometry/boolean_operations.h"
#include "engine/geometry/filled_holes.h"
#include "engine/geometry/surface.h"
#include "engine/modeller/selecting/selection_queries.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

struct KindRow {
    std::string_view tip;
    std::string_view line; // empty: it has none
};
constexpr KindRow kindRows[] = {{"ADD BOOLEAN", "BOOLEAN ADD"},
                                {"SUB BOOLEAN", "BOOLEAN SUB"},
                                {"SPLIT/CUT BOOLEAN", "WAZABOOL"},
                                {"SELECTED BOOLEAN", ""}};

// Less than half of their surface, so that a wheel without a hub has an inside, too. Without one
// the planes of its faces would have to tell the sides, which they do for simple shapes only.
constexpr float largestHolesOfCutters = 0.45f;

struct Operand {
    ObjectRef object;
    bool isInward = false; // as it is stored
    bool isSpace = false;  // a room, seen from inside; else matter
    Mesh shape;            // with its normals outward
    Mesh cutter;           // the same of what cuts the other one; null: the shape
    Mesh piece;            // of the shape

    const Object3D& Cutter() const { return cutter ? *cutter : *shape; }
};

struct BooleanWork {
    BooleanOptions options;
    std::array<Operand, 2> operands;
    Mesh rest; // what Split parts from the first one
    BooleanOutcome outcome = BooleanOutcome::Apart;
};

Operand MakeOperand(SceneRecord& scene, ObjectRef object, bool bySelectedFaces) {
    Object3D& mesh = MeshOf(scene, object);
    Operand operand = {.object = object, .isInward = IsTurnedInward(scene, object)};
    operand.isSpace = operand.isInward != IsStoredInsideOut(scene, object);
    const auto turnedOut = [&](const Object3D& source) {
        Mesh copy = operand.isInward ? DuplicateObjectFlipped(source) : DuplicateObject3D(source);
        PutObject(*copy, PlaceOf(mesh));
        return copy;
    };
    operand.shape = turnedOut(mesh);
    if (bySelectedFaces) {
        const Mesh copy = turnedOut(mesh);
        for (ObjectFace& face : copy->faces) {
            face.tag = face.mark != 0 ? 1 : 0;
        }
        operand.cutter = ExtractTaggedFaces(*copy, 1);
    } else if (mesh.booleanSource) {
        operand.cutter = turnedOut(*mesh.booleanSource);
    }
    if (!bySelectedFaces) {
        if (Mesh filled = WithFilledHoles(operand.Cutter(), largestHolesOfCutters)) {
            operand.cutter = std::move(filled);
        }
    }
    return operand;
}

// One call of BooleanMergeObjects. Those of a pair have opposite scales, so that one of the two
// pieces keeps what both surfaces share.
struct Cut {
    int mode;
    float scale;
};

BooleanOutcome CutOperand(Operand& operand, const Object3D& cutter, const Cut& cut,
                          const BooleanOptions& options, JobControl& control) {
    FacePartitionTree tree;
    tree.sliceFaces = options.fullCutting;
    BooleanPiece piece = BooleanMergeObjects(tree, *operand.shape, cutter, cut.mode, 1, cut.scale,
                                             options.exactTest, &control);
    operand.piece = std::move(piece.object);
    return piece.outcome;
}

void Turn(Mesh& mesh) {
    if (mesh != nullptr) {
        InvertFaceOrientationAndNormals(*mesh);
    }
}

void Compute(BooleanWork& work, JobControl& control) {
    constexpr int behind = 1, inFront = 2;
    auto& [first, second] = work.operands;
    if (work.options.kind == VolumeBoolean::Split) {
        FacePartitionTree tree;
        tree.sliceFaces = work.options.fullCutting;
        work.outcome = SplitObjectByObject(tree, *first.shape, second.Cutter(), inFront, 1, 1,
                                           first.piece, work.rest, &control);
        return;
    }

    std::array<Cut, 2> cuts = {Cut{inFront, 1}, Cut{inFront, -1}};
    int taken = -1; // the operand whose volume is taken out of the other one
    if (work.options.kind == VolumeBoolean::Sub) {
        taken = 1;
    } else if (work.options.kind == VolumeBoolean::Add && first.isSpace != second.isSpace) {
        taken = first.isSpace ? 1 : 0; // matter stands in the room
    }
    Mesh hole; // all that lies outside it
    if (taken >= 0) {
        cuts = {Cut{behind, 1}, Cut{behind, 1}};
        cuts[taken].scale = -1;
        Operand& wall = work.operands[taken];
        hole = DuplicateObjectFlipped(wall.Cutter());
        Turn(wall.shape);
        wall.isInward = work.options.kind == VolumeBoolean::Sub ? first.isInward : !wall.isInward;
    }
    std::array<BooleanOutcome, 2> outcomes = {};
    ParallelFor(2, 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const Object3D& cutter =
                hole != nullptr && i != taken ? *hole : work.operands[1 - i].Cutter();
            outcomes[i] = CutOperand(work.operands[i], cutter, cuts[i], work.options, control);
        }
    });
    const bool isCut = outcomes[0] == BooleanOutcome::Cut || outcomes[1] == BooleanOutcome::Cut;
    work.outcome = isCut ? BooleanOutcome::Cut : BooleanOutcome::Apart;
}

Mesh Finished(Mesh mesh, bool isInward) {
    if (isInward) {
        InvertFaceOrientationAndNormals(*mesh);
    }
    ClearObjectSelection(*mesh);
    return mesh;
}

void WriteLine(Edit& edit, const BooleanOptions& options) {
    const std::string_view phrase = kindRows[static_cast<int>(options.kind)].line;
    if (!phrase.empty()) {
        JournalLine(edit, std::string(phrase) + (options.fullCutting ? " FULL" : "") +
                              (options.exactTest ? " EXACT" : ""));
    }
}

Outcome PlacePieces(Edit& edit, BooleanWork& work) {
    SceneRecord& scene = edit.scene;
    const BooleanOptions& options = work.options;
    auto& [first, second] = work.operands;
    const bool isSplit = options.kind == VolumeBoolean::Split;
    if (work.outcome != BooleanOutcome::Cut || (isSplit && (!first.piece || !work.rest))) {
        return Refused("The surfaces of the two objects don't cross. Both stay as they are.");
    }
    if (!isSplit && !first.piece && !second.piece) {
        return Refused("Nothing would be left of the two objects. Both stay as they are.");
    }

    if (isSplit) {
        Mesh rest = Finished(std::move(work.rest), first.isInward);
        CopyObjectHeader(*rest, MeshOf(scene, first.object));
        rest->changed = true;
        if (AddWorldObject(scene, std::move(rest)) < 0) {
            return TooManyObjects(false);
        }
        ReplaceMesh(scene, first.object, Finished(std::move(first.piece), first.isInward));
        ParseAllNameTags(scene);
    } else {
        const int status = MeshOf(scene, first.object).status;
        std::vector<ObjectRef> emptied;
        for (Operand& operand : work.operands) {
            if (operand.piece == nullptr) {
                emptied.push_back(operand.object);
                continue;
            }
            Mesh mesh = Finished(std::move(operand.piece), operand.isInward);
            Object3D& old = MeshOf(scene, operand.object);
            if (options.kind == VolumeBoolean::Add && edit.bench.ghostOption) {
                mesh->booleanSource =
                    old.booleanSource ? std::move(old.booleanSource) : DuplicateObject3D(old);
            }
            ReplaceMesh(scene, operand.object, std::move(mesh));
            if (options.kind == VolumeBoolean::Sub) {
                MeshOf(scene, operand.object).status = status; // both are walls of one body now
            }
        }
        DeleteObjects(scene, emptied);
    }

    WriteLine(edit, options);
    return Done(kindRows[static_cast<int>(options.kind)].tip);
}

} // namespace

std::optional<VolumePair> SelectedVolumes(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    if (scene.multiSelectMode || scene.editTargetAdded || !current || !second ||
        current == second || MeshOf(scene, *current).faces.empty() ||
        MeshOf(scene, *second).faces.empty()) {
        return std::nullopt;
    }
    return VolumePair{*current, *second};
}

bool IsTurnedInward(SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = MeshOf(scene, object);
    // What an addition has left of an object encloses nothing; its ghost does.
    const Object3D& volumeOf = mesh.booleanSource ? *mesh.booleanSource : mesh;
    const Mesh filled = WithFilledHoles(volumeOf);
    const Surface surface = MakeSurface(filled ? *filled : volumeOf);
    const double volume = surface.isClosed ? EnclosedVolume(surface) : 0;
    return volume != 0 ? volume < 0 : IsStoredInsideOut(scene, object);
}

Outcome BooleanOperation(Edit& edit, const BooleanOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<VolumePair> pair = SelectedVolumes(scene);
    const bool bySelectedFaces = options.kind == VolumeBoolean::CutSelected;
    if (!pair || (bySelectedFaces && (!HasSelectedFaces(MeshOf(scene, pair->current)) ||
                                      !HasSelectedFaces(MeshOf(scene, pair->second))))) {
        return Refused(badBooleanMessage);
    }
    BooleanWork work = {.options = options,
                        .operands = {MakeOperand(scene, pair->current, bySelectedFaces),
                                     MakeOperand(scene, pair->second, bySelectedFaces)}};
    return Later(kindRows[static_cast<int>(options.kind)].tip, std::move(work), Compute,
                 PlacePieces);
}
