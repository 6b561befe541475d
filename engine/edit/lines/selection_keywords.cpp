// Keywords that select faces and vertices, and edit the selected ones.

#include <utility>

#include "engine/edit/lines/keyword.h"
#include "engine/edit/meshes/face_sorting.h"
#include "engine/edit/meshes/face_tagging.h"
#include "engine/edit/meshes/part_edits.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/edit/meshes/selection_shapes.h"
#include "engine/edit/objects/line_words.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/selecting/vertex_rules.h"
#include "engine/scene/scene_record.h"

namespace {

std::vector<int> Numbers(const KeywordCall& call) {
    std::vector<int> numbers;
    for (int i = 0; i < std::ssize(call.words); i++) {
        numbers.push_back(call.Int(i, -1));
    }
    return numbers;
}

Outcome Tag(Edit& edit, const KeywordCall& call) {
    return TagParts(edit, Numbers(call));
}

Outcome Untag(Edit& edit, const KeywordCall& call) {
    return UntagParts(edit, Numbers(call));
}

Outcome TagConnected(Edit& edit, const KeywordCall& call) {
    return TagConnectedPart(edit, call.Int(0, -1), call.level != 0);
}

Outcome TagTexture(Edit& edit, const KeywordCall& call) {
    return SetTagTexture(edit, call.Int(0), call.Has("ADD"));
}

Outcome TagAlpha(Edit& edit, const KeywordCall& call) {
    return SetTagAlpha(edit, {.shift = call.Has("SHIFT"),
                              .control = call.Has("CONTROL"),
                              .fromMenu = call.Has(menuWord)});
}

Outcome TagRandom(Edit& edit, const KeywordCall& call) {
    const int seed = call.Int(0, -1);
    return SetTagRandom(edit, {.divisor = call.level,
                               .seed = seed >= 0 ? std::optional(seed) : std::nullopt,
                               .fromMenu = call.Has(menuWord)});
}

Outcome TagNormalRadius(Edit& edit, const KeywordCall& call) {
    return SetTagNormalRadius(edit, call.Has(menuWord));
}

// The level is the axis, and 3 more for the lower side.
template <SideMeasure measure>
Outcome TagSide(Edit& edit, const KeywordCall& call) {
    return SelectBySide(edit, {.measure = measure,
                               .axis = call.level % 3,
                               .positive = call.level < 3,
                               .wholeFaces = call.Has("WHOLE"),
                               .shift = call.Has("SHIFT")});
}

template <TaggedParts parts>
Outcome ToggleParts(Edit& edit, const KeywordCall& call) {
    return TogglePartSelection(edit, parts, call.Has("SHIFT"));
}

template <TaggedParts parts>
Outcome SelectListed(Edit& edit, const KeywordCall& call) {
    return SetPartSelection(edit, parts, call.words, call.Word(0) == "ADD");
}

// What steps and "DELETE" take from now on; -1: objects. Without such a lamp they do nothing, as
// they were not meant for objects.
Outcome EditLamp(Edit& edit, const KeywordCall& call) {
    SceneRecord& scene = edit.scene;
    const int lamp = call.Int(0, -1);
    scene.lightEditMode = lamp != -1;
    if (scene.lightEditMode) {
        scene.selectedLightIndex = IsSceneLight(scene, lamp) ? lamp : -1;
    }
    return Done();
}

// Of objects that are made from now on.
Outcome SelectGroup(Edit& edit, const KeywordCall& call) {
    edit.scene.currentGroup = call.Int(0);
    return Done();
}

Outcome ClearFaces(Edit& edit) {
    return ChangeMeshes(edit, SingleTarget(edit.scene), [](Object3D& mesh) {
        for (ObjectFace& face : mesh.faces) {
            face.mark = 0;
        }
    });
}

Outcome ClearVertices(Edit& edit) {
    return ChangeMeshes(edit, SingleTarget(edit.scene), [](Object3D& mesh) {
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.keyFlag = 0;
        }
    });
}

Outcome CloseFaces(Edit& edit) {
    constexpr float usualFactor = 2;
    return ChangeMeshes(edit, SingleTarget(edit.scene),
                        [](Object3D& mesh) { CloseSelectedFaces(mesh, usualFactor); });
}

// These keywords take the selected vertices also while faces or objects are selected.
template <typename Change>
Outcome WithVertices(Edit& edit, const Change& change) {
    const bool mode = std::exchange(edit.scene.vertexSelectMode, true);
    Outcome outcome = change();
    edit.scene.vertexSelectMode = mode;
    return outcome;
}

Outcome MergeVertices(Edit& edit, const KeywordCall& call) {
    return WithVertices(edit, [&] {
        return MergeVerticesToSingle(
            edit, {.keepsMap = call.Has("SHIFT"), .bridges = call.Has("CONTROL")});
    });
}

template <Outcome (*change)(Edit&)>
Outcome OnVertices(Edit& edit) {
    return WithVertices(edit, [&] { return change(edit); });
}

Outcome AlphaTessellate(Edit& edit, const KeywordCall& call) {
    return AlphaTessellateFaces(edit, call.level == 1);
}

template <FaceOrder order>
Outcome SortFaces(Edit& edit) {
    return SortFacesFromSelected(edit, order);
}

// What is selected from now on; nothing is at first.
Outcome SetSelection(Edit& edit, const KeywordCall& call) {
    SceneRecord& scene = edit.scene;
    const std::string_view word = call.Word(0);
    scene.faceSelectMode = scene.vertexSelectMode = false;
    ClearObjectMarks(scene);
    const bool namesTable = word == "ADDED" || word == "WORLD";
    if (namesTable) {
        scene.editTargetAdded = word == "ADDED";
    }
    if (namesTable || word == "SELECTION" || word == "NOSELECTION") {
        scene.multiSelectMode = word == "SELECTION";
    }
    const int count = scene.editTargetAdded ? AddedObjectCount(scene) : WorldObjectCount(scene);
    scene.selectedObjectIndex.fill(count > 0 ? 0 : -1);
    return Done();
}

constexpr Keyword rows[] = {
    {"TAG", Tag},
    {"UNTAG", Untag},
    {"TAGALL", TagAllParts},
    {"TAGCLOSE", TagConnected, 0},
    {"FULLTAGCLOSE", TagConnected, 1},

    {"FACES SELECT", ToggleParts<TaggedParts::Faces>},
    {"VERTICES SELECT", ToggleParts<TaggedParts::Vertices>},
    // Unlike the two above they don't depend on what was selected before.
    {"SELECTION FACES", SelectListed<TaggedParts::Faces>, 0, "[LIST]"},
    {"SELECTION VERTICES", SelectListed<TaggedParts::Vertices>, 0, "[LIST]"},
    {"SELECTION OBJECTS", SelectWholeObjects},
    {"SELECTION GROUP", SelectGroup, 0, "NUM"},
    {"SELECTION LIGHT", EditLamp, 0, "NUM"},
    {"CLEAR TAG FACES", ClearFaces},
    {"CLEAR TAG VERTICES", ClearVertices},
    {"SETSEL", SetSelection},
    {"VERTICES CLOSE FACES", CloseFaces},

    {"SORTING", SortFaces<FaceOrder::Nearest>},
    {"SORTING ALEA", SortFaces<FaceOrder::Wavy>},
    {"SORTING RECURS", SortFaces<FaceOrder::Rings>},
    {"FIT SELECTED", FitSelected},
    {"SELECT CONTOURS", SelectContours},

    {"VERTICES MERGE", MergeVertices},
    {"VERTICES SPLIT", OnVertices<SplitSelectedEdges>},
    {"VERTICES DUPLICATE", OnVertices<DuplicateVertices>},
    {"DISPATCHVERTICES", DispatchVertices},
    {"DOUBLE", DoubleFaces},
    {"ALPHATESS", OnCurrent<AlphaTessellate>, 0},
    {"ALPHATESSHIGH", OnCurrent<AlphaTessellate>, 1},
    {"FACES SETREF", SetTransparencyOfFaces},

    {"FACES SETTAGTEX", TagTexture},
    {"SETTAGALPHA", TagAlpha},
    {"SETTAGFULLALPHA", SetTagFullAlpha},
    {"SETTAG15", TagRandom, 5, "SEED"},
    {"SETTAG110", TagRandom, 10, "SEED"},
    {"SETTAG125", TagRandom, 25, "SEED"},
    {"SETTAGNORMALRADIUS", TagNormalRadius},

    {"COOXPOS", TagSide<SideMeasure::Position>, 0},
    {"COOYPOS", TagSide<SideMeasure::Position>, 1},
    {"COOZPOS", TagSide<SideMeasure::Position>, 2},
    {"COOXNEG", TagSide<SideMeasure::Position>, 3},
    {"COOYNEG", TagSide<SideMeasure::Position>, 4},
    {"COOZNEG", TagSide<SideMeasure::Position>, 5},
    {"NORMXPOS", TagSide<SideMeasure::Normal>, 0},
    {"NORMYPOS", TagSide<SideMeasure::Normal>, 1},
    {"NORMZPOS", TagSide<SideMeasure::Normal>, 2},
    {"NORMXNEG", TagSide<SideMeasure::Normal>, 3},
    {"NORMYNEG", TagSide<SideMeasure::Normal>, 4},
    {"NORMZNEG", TagSide<SideMeasure::Normal>, 5},
    {"MAPXSUP05", TagSide<SideMeasure::Map>, 0},
    {"MAPYSUP05", TagSide<SideMeasure::Map>, 1},
    {"MAPXINF05", TagSide<SideMeasure::Map>, 3},
    {"MAPYINF05", TagSide<SideMeasure::Map>, 4},
};

} // namespace

std::span<const Keyword> SelectionKeywords() {
    return rows;
}
