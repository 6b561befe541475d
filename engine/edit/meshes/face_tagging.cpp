#include "engine/edit/meshes/face_tagging.h"

#include <algorithm>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/image/slot_pictures.h"
#include "engine/math/axes.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/modeller/selecting/face_rules.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr std::string_view notMultipleMessage = "Cannot select multiple objects.";

void SelectFacesFromNowOn(SceneRecord& scene) {
    scene.faceSelectMode = true;
    scene.vertexSelectMode = false;
}

void SelectVerticesFromNowOn(SceneRecord& scene) {
    scene.faceSelectMode = false;
    scene.vertexSelectMode = true;
}

// change(mesh, side): world objects other than rooms are stored inside out, which is the side -1.
template <typename Change>
Outcome TagFaces(Edit& edit, Change change, bool changesMode = true) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    Outcome outcome = ChangeMeshes(edit, target, [&](Object3D& mesh) {
        change(mesh, IsStoredInsideOut(edit.scene, target.front()) ? -1.0f : 1.0f);
    });
    if (IsDone(outcome) && changesMode) {
        SelectFacesFromNowOn(edit.scene);
    }
    return outcome;
}

bool IsTransparent(const ImageBuffer& picture, const MapTriangle& map,
                   const TransparencyOptions& options) {
    if (!options.shift && !options.control) {
        return UvTriangleHasTransparentTexels(picture, map);
    }
    const float share = !options.control ? 0.97f : !options.shift ? 0.88f : 0.6f;
    return UvTriangleTransparentShareExceeds(picture, map, share);
}

// The workbench's share: the depths that PrecalculateTagDepth found.
struct TagDepths {
    ObjectId object = 0;
    std::vector<float> depths;
};

template <typename Change>
Outcome ChangeFromBaseFaces(Edit& edit, Change change) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    if (!edit.scene.faceSelectMode) {
        return Refused("You must select base faces.");
    }
    return change(ObjectOf(edit.scene, target.front()), StateOf(edit.scene, target.front()).id);
}

// ---- Sides

constexpr float mapMiddle = 0.5f;

std::string SideKeyword(const SideOptions& options) {
    const char axis = "XYZ"[options.axis];
    switch (options.measure) {
        case SideMeasure::Position:
            return std::string("COO") + axis + (options.positive ? "POS" : "NEG") +
                   (options.wholeFaces ? " WHOLE" : "");
        case SideMeasure::Normal:
            return std::string("NORM") + axis + (options.positive ? "POS" : "NEG");
        case SideMeasure::Map:
            return std::string("MAP") + axis + (options.positive ? "SUP05" : "INF05");
    }
    return {};
}

// How far a vertex lies on the side.
float WayToSide(const ObjectVertex& vertex, const SideOptions& options) {
    const float way = options.measure == SideMeasure::Map
                          ? (options.axis == 0 ? vertex.u : vertex.v) - mapMiddle
                          : AxisValue(Position(vertex), options.axis);
    return options.positive ? way : -way;
}

void SelectByPosition(Object3D& mesh, const SideOptions& options) {
    const auto wayOf = [&](const ObjectFace& face, int corner) {
        return WayToSide(mesh.vertices[Corner(face, corner)], options);
    };
    if (!options.wholeFaces) {
        SelectFacesBy(mesh, KeepSelected::Yes, [&](const ObjectFace& face) {
            return std::max({wayOf(face, 0), wayOf(face, 1), wayOf(face, 2)}) > TINY_EPSILON;
        });
        return;
    }
    constexpr float farAway = 100'000;
    float least = options.shift ? farAway : 0;
    for (const ObjectFace& face : mesh.faces) {
        if (options.shift && face.mark != 0) {
            least = std::min({least, wayOf(face, 0), wayOf(face, 1), wayOf(face, 2)});
        }
    }
    SelectFacesBy(mesh, KeepSelected::Yes, [&](const ObjectFace& face) {
        return std::min({wayOf(face, 0), wayOf(face, 1), wayOf(face, 2)}) >= least - TINY_EPSILON;
    });
}

void SelectByNormal(Object3D& mesh, const SideOptions& options, float side) {
    const float least = options.shift ? 0.5f : TINY_EPSILON; // rounded normals look to no side
    const float sign = options.positive ? side : -side;
    SelectFacesBy(mesh, KeepSelected::Yes, [&](const ObjectFace& face) {
        return AxisValue(face.normal, options.axis) * sign > least;
    });
}

void SelectMapVertices(Object3D& mesh, const SideOptions& options) {
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
            ObjectVertex& vertex = mesh.vertices[Corner(face, corner)];
            vertex.keyFlag = WayToSide(vertex, options) > TINY_EPSILON ? 1 : vertex.keyFlag;
        }
    }
}

// ---- Volumes

using VolumeSelection = void (*)(Object3D& object, Object3D& volume, float side, bool exterior);

Outcome SelectByVolume(Edit& edit, bool exterior, VolumeSelection select) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const std::optional<ObjectRef> volume = SecondObject(edit.scene);
    if (!volume || *volume == target.front()) {
        return Done(); // it selects none, and clicks can
    }
    const std::unique_ptr<Object3D> shown = CopyOfShown(edit.scene, *volume);
    select(ObjectOf(edit.scene, target.front()), *shown,
           IsTurnedInward(edit.scene, *volume) ? -1.0f : 1.0f, exterior);
    return Done();
}

} // namespace

Outcome SetTagTexture(Edit& edit, int texture, bool adds) {
    JournalLine(edit, "FACES SETTAGTEX " + std::to_string(texture) + (adds ? " ADD" : ""));
    return ChangeMeshes(edit, CurrentTarget(edit.scene), [&](Object3D& mesh) {
        SelectFacesBy(mesh, adds ? KeepSelected::Yes : KeepSelected::No,
                      [&](const ObjectFace& face) { return face.nt == texture; });
    });
}

Outcome SetTagAlpha(Edit& edit, const TransparencyOptions& options) {
    SlotPictures pictures(edit.scene);
    const auto select = [&](Object3D& mesh, float) {
        JournalLine(edit, std::string("SETTAGALPHA") + (options.shift ? " SHIFT" : "") +
                              (options.control ? " CONTROL" : "") +
                              (options.fromMenu ? " MENU" : ""));
        SelectFacesBy(mesh, KeepSelected::No, [&](const ObjectFace& face) {
            return IsTransparent(pictures[face.nt], VertexMaps(mesh, face), options);
        });
    };
    return TagFaces(edit, select, options.fromMenu);
}

Outcome SetTagFullAlpha(Edit& edit) {
    if (edit.scene.multiSelectMode) {
        return TooManyFaces();
    }
    SlotPictures pictures(edit.scene);
    return TagFaces(edit, [&](Object3D& mesh, float) {
        JournalLine(edit, "SETTAGFULLALPHA");
        for (ObjectFace& face : mesh.faces) {
            const ImageBuffer& picture = pictures[face.nt];
            const MapTriangle map = VertexMaps(mesh, face);
            face.tag = UvTriangleFullyTransparent(picture, map) ? 1 : 0;
            // Faces without texels have the tag, too, but may well be seen.
            face.mark = face.tag != 0 && UvTriangleCoversTexels(picture, map) ? 1 : 0;
        }
    });
}

Outcome SetTagRandom(Edit& edit, const RandomTagOptions& options) {
    constexpr int longestPattern = 10'000;
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || ObjectOf(edit.scene, target.front()).faces.empty()) {
        return NothingToDo();
    }
    const int faceCount = FaceCount(ObjectOf(edit.scene, target.front()));
    const bool repeats = options.fromMenu && faceCount > longestPattern;
    RandomCursor& random = edit.bench.shares.Get<RandomCursor>();
    random.position = static_cast<uint16_t>(options.seed.value_or(random.position));
    JournalLine(edit, "SETTAG1" + std::to_string(options.divisor) + " " +
                          std::to_string(random.position) + (options.fromMenu ? " MENU" : ""));

    struct Choice {
        RandomCursor random;
        std::vector<char> faces;
    };
    const auto choose = [count = repeats ? longestPattern : faceCount, divisor = options.divisor](
                            Choice& choice, JobControl& control) {
        choice.faces = ChooseAtRandom(count, divisor, choice.random, &control);
    };
    const auto select = [fromMenu = options.fromMenu](Edit& later, const Choice& choice) {
        later.bench.shares.Get<RandomCursor>() = choice.random;
        return TagFaces(
            later, [&](Object3D& mesh, float) { SelectPattern(mesh, choice.faces); }, fromMenu);
    };
    if (faceCount > longestPattern && !repeats) {
        return Later("SELECT FACES", Choice{random, {}}, choose, select);
    }
    Choice choice = {random, {}};
    JobControl control;
    choose(choice, control);
    return select(edit, choice);
}

Outcome SetTagNormalRadius(Edit& edit, bool fromMenu) {
    const auto select = [&](Object3D& mesh, float side) {
        JournalLine(edit, std::string("SETTAGNORMALRADIUS") + (fromMenu ? " MENU" : ""));
        SelectOutwardFaces(mesh, side);
    };
    return TagFaces(edit, select, fromMenu);
}

Outcome SetTagUnderLength(Edit& edit, float length) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || !(length > 0)) {
        return NothingToDo();
    }
    SelectFacesUnderLength(ObjectOf(edit.scene, target.front()), length);
    return Done();
}

Outcome SetTagVolume(Edit& edit, bool exterior) {
    const Outcome outcome = SelectByVolume(edit, exterior, TagFacesInsideVolume);
    if (IsDone(outcome)) {
        SelectFacesFromNowOn(edit.scene);
    }
    return outcome;
}

Outcome SetVertexTagVolume(Edit& edit, bool exterior) {
    const Outcome outcome = SelectByVolume(edit, exterior, SelectVerticesInsideVolume);
    if (IsDone(outcome)) {
        SelectVerticesFromNowOn(edit.scene);
    }
    return outcome;
}

Outcome InvertFaceTags(Edit& edit) {
    return TagFaces(edit, [](Object3D& mesh, float) {
        SelectFacesBy(mesh, KeepSelected::No,
                      [](const ObjectFace& face) { return face.mark != 1; });
    });
}

Outcome ResetFaceTags(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark = 0;
    }
    mesh.changed = true;
    return Done();
}

Outcome PrecalculateTagDepth(Edit& edit) {
    return ChangeFromBaseFaces(edit, [&](Object3D& mesh, ObjectId id) {
        edit.bench.shares.Get<TagDepths>() = {id, PrecalculateDepthSelection(mesh)};
        return Done();
    });
}

Outcome TagByDepth(Edit& edit) {
    return ChangeFromBaseFaces(edit, [&](Object3D& mesh, ObjectId id) {
        const TagDepths& found = edit.bench.shares.Get<TagDepths>();
        if (found.object != id || found.depths.size() != mesh.faces.size()) {
            return NothingToDo(); // of another object, or of an older shape
        }
        SetTagDepthSelection(mesh, found.depths);
        return Done();
    });
}

Outcome TagSameNormals(Edit& edit) {
    if (edit.scene.multiSelectMode) {
        return Refused(notMultipleMessage);
    }
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || !edit.scene.faceSelectMode ||
        !HasSelectedFaces(ObjectOf(edit.scene, *current))) {
        return Refused("You must select some faces.");
    }
    TagSameNormalFaces(ObjectOf(edit.scene, *current));
    return Done();
}

Outcome SelectBySide(Edit& edit, const SideOptions& options) {
    if (edit.scene.multiSelectMode) {
        return Refused(notMultipleMessage);
    }
    const bool ofSelected =
        options.measure == SideMeasure::Map && options.shift && edit.scene.faceSelectMode;
    const Outcome outcome = TagFaces(edit, [&](Object3D& mesh, float side) {
        JournalLine(edit, SideKeyword(options) + (options.shift ? " SHIFT" : ""));
        if (options.measure == SideMeasure::Normal) {
            SelectByNormal(mesh, options, side);
        } else if (ofSelected) {
            SelectMapVertices(mesh, options);
        } else {
            SelectByPosition(mesh, options);
        }
    });
    if (IsDone(outcome) && ofSelected) {
        SelectVerticesFromNowOn(edit.scene);
    }
    return outcome;
}

Outcome SelectStretchedMapping(Edit& edit) {
    if (edit.scene.multiSelectMode) {
        return Refused(notMultipleMessage);
    }
    const Outcome outcome = TagFaces(edit, [](Object3D& mesh, float) {
        SelectStretchedFaces(mesh);
        SelectVerticesOfFaces(mesh);
    });
    if (IsDone(outcome)) {
        SelectVerticesFromNowOn(edit.scene);
    }
    return outcome;
}
