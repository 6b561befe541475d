// Keywords that set what kind of things objects are.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/attributes.h"
#include "engine/edit/objects/face_references.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_kinds.h"
#include "engine/edit/objects/script_lines.h"
#include "engine/edit/textures/reflections.h"

namespace {

Outcome SetAttribute(Edit& edit, const KeywordCall& call) {
    const int status = call.Int(0, -1);
    return status >= 0 ? SetObjectAttribute(edit, status) : NothingToDo();
}

Outcome SetEnvMapping(Edit& edit, const KeywordCall& call) {
    return SetObjectEnvMapping(edit, call.Int(0) != 0);
}

template <ObjectKind kind>
Outcome SetKind(Edit& edit) {
    return SetObjectKind(edit, kind);
}

template <AddedProperty property>
Outcome Set(Edit& edit) {
    return SetAddedProperty(edit, property);
}

Outcome ChooseEnvMapping(Edit& edit, const KeywordCall& call) {
    return SetAddedProperty(
        edit, call.Int(0) != 0 ? AddedProperty::EnvMapping : AddedProperty::NoEnvMapping);
}

Outcome SetSmoothing(Edit& edit, const KeywordCall& call) {
    return SetWorldSmoothing(edit, call.Int(0));
}

Outcome SetSign(Edit& edit, const KeywordCall& call) {
    return SetMetaballSign(edit, call.level > 0);
}

constexpr std::string_view drawingWords[] = {"DRAWAFTER", "DRAWBEFORE", "DRAWFLAT", "DRAWFLATAFTER",
                                             "NOCOLLIDE", "ONLYSHADOW", "NOLODDRAW"};

Outcome SetDrawing(Edit& edit, const KeywordCall& call) {
    return AddDrawingWord(edit, drawingWords[call.level]);
}

// The name may have blanks.
Outcome SetNames(Edit& edit, const KeywordCall& call) {
    std::string name;
    for (const std::string& word : call.words) {
        name += (name.empty() ? "" : " ") + word;
    }
    return NameObjects(edit, {.name = name});
}

Outcome SetTexture(Edit& edit, const KeywordCall& call) {
    return SetTextureReferences(edit, call.Int(0, -1));
}

Outcome Reflect(Edit& edit, const KeywordCall& call) {
    return SetReflection(
        edit,
        {.texture = call.Int(0, -1), .opacity = call.Int(1, 100), .isWater = call.level == 1});
}

constexpr Keyword rows[] = {
    {"ATTR", SetAttribute, 0, "N"},
    {"ENV", SetEnvMapping, 0, "N"},
    {"SETNAMES", SetNames},

    {"SET EMPTY", SetKind<ObjectKind::Empty>},
    {"SETEMPTY", SetKind<ObjectKind::Empty>},
    {"SET PLAIN", SetKind<ObjectKind::Plain>},
    {"SETPLAIN", SetKind<ObjectKind::Plain>},
    {"SET EXTERIOR", SetKind<ObjectKind::Exterior>},
    {"SETEXTERIOR", SetKind<ObjectKind::Exterior>},
    {"ALLEXTERIOR", SetAllExterior},
    {"SMOOTHING", SetSmoothing},
    {"METABALLS POSITIVE", SetSign, 1},
    {"METABALLS NEGATIVE", SetSign, -1},

    {"ENVMAPPING", ChooseEnvMapping},
    {"SETENVMAPPING", Set<AddedProperty::EnvMapping>},
    {"SETNONENVMAPPING", Set<AddedProperty::NoEnvMapping>},
    {"SETGLASS", Set<AddedProperty::Glass>},
    {"SETNONGLASS", Set<AddedProperty::NoGlass>},
    {"SETCASTSHADOW", Set<AddedProperty::CastsShadows>},
    {"SETDONOTCASTSHADOW", Set<AddedProperty::NoShadows>},
    {"SETBOX", Set<AddedProperty::Box>},
    {"SETSPHERE", Set<AddedProperty::Sphere>},
    {"SETMESH", Set<AddedProperty::Mesh>},
    {"SETFULLMESH", Set<AddedProperty::FullMesh>},

    {"DRAWAFTER", SetDrawing, 0},
    {"DRAWBEFORE", SetDrawing, 1},
    {"DRAWFLAT", SetDrawing, 2},
    {"DRAWFLATAFTER", SetDrawing, 3},
    {"NOCOLLIDE", SetDrawing, 4},
    {"ONLYSHADOW", SetDrawing, 5},
    {"NOLODDRAW", SetDrawing, 6},

    {"FACES SETTEXREF", SetTexture},
    {"FACES SETREFLECT", Reflect, 0},
    {"FACES SETWATERREFLECT", Reflect, 1},
    {"REFLECTION RESET", ResetFaceReferences},
};

} // namespace

std::span<const Keyword> AttributeKeywords() {
    return rows;
}
