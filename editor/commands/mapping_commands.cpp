// The popup "Mapper" of the Create menus, and what packs textures by the faces that show them.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/chosen_texture.h"
#include "engine/edit/mapping/mappers.h"
#include "engine/edit/mapping/part_fitting.h"
#include "engine/edit/mapping/texture_packing.h"
#include "engine/edit/mapping/unwrapped_objects.h"

namespace {

// ---- Maps of the selected objects

Outcome Map(Edit& edit, const CommandCall& call) {
    return ApplyMapper(
        edit,
        {.mapper = static_cast<Mapper>(call.level), .detach = call.keys.shift, .fromMenu = true});
}

Outcome MapFromAbove(Edit& edit, const CommandCall& call) {
    Outcome outcome =
        ApplyMapper(edit, {.mapper = Mapper::BoundXZ, .detach = call.keys.shift, .fromMenu = true});
    return IsDone(outcome) ? Done("APPLY MAPPING") : outcome;
}

constexpr Command MapRow(int id, std::string_view text, Mapper mapper) {
    return {id, text, Needs::Object, Map, static_cast<int>(mapper)};
}

// These take the faces as they are.
template <Mapper mapper>
Outcome MapWhole(Edit& edit) {
    return ApplyMapper(edit, {.mapper = mapper});
}

Outcome MapCylindrically(Edit& edit, const CommandCall& call) {
    const bool bySelection = edit.scene.faceSelectMode;
    const bool isCentred = call.keys.shift && !bySelection && !edit.scene.multiSelectMode;
    return ApplyMapper(edit,
                       {.mapper = isCentred ? Mapper::CylindricalCentred : Mapper::Cylindrical,
                        .detach = call.keys.shift && bySelection});
}

Outcome Adapt(Edit& edit, const CommandCall& call) {
    return AdaptToClamp(edit, call.keys.shift);
}

Outcome Dispatch(Edit& edit, const CommandCall& call) {
    return DispatchMapping(edit, {.oneAxis = call.level == 1});
}

// ---- Of a single object

template <OrientedMapper mapper>
Outcome Oriented(Edit& edit, const CommandCall& call) {
    return MapOriented(edit,
                       {.mapper = mapper, .detach = call.keys.shift, .keepU = call.keys.ctrl});
}

// The level is the threshold in hundredths.
template <bool continuous>
Outcome Unwarp(Edit& edit, const CommandCall& call) {
    return UnwrapObject(
        edit, {.threshold = static_cast<float>(call.level) / 100, .continuous = continuous});
}

Outcome UnwarpPlain(Edit& edit, const CommandCall& call) {
    return UnwrapObject(edit, {.threshold = static_cast<float>(call.level) / 100,
                               .continuous = call.keys.shift,
                               .plain = true});
}

Outcome Butcher(Edit& edit, const CommandCall& call) {
    return ButcherMapping(edit, call.level == 6);
}

Outcome Dissociate(Edit& edit, const CommandCall& call) {
    return DissociateMapping(edit, call.keys.shift);
}

Outcome ForPainting(Edit& edit, const CommandCall& call) {
    return MapForPainting(edit, call.keys.shift);
}

Outcome ForForms(Edit& edit, const CommandCall& call) {
    return MapForForms(edit, call.keys.shift);
}

Outcome TurnUp(Edit& edit, const CommandCall& call) {
    return TurnPartsUp(edit, call.keys.shift);
}

// ---- Textures

Outcome SeparateOne(Edit& edit) {
    return SeparateTextures(edit, {.mostTextures = 1});
}

Outcome SeparateToTextures(Edit& edit) {
    return SeparateTextures(edit, {.mostTextures = 1, .ownTextures = true});
}

Outcome SeparateMany(Edit& edit, const CommandCall& call) {
    return SeparateTextures(edit, {.joinRows = call.level == 1});
}

// The level is the size.
Outcome ProjectFake(Edit& edit, const CommandCall& call) {
    Outcome outcome = ProjectTexture(edit, {.size = call.level, .withBones = call.keys.shift});
    return IsDone(outcome) ? Done("PROECT TEXTURE FORM") : outcome;
}

// The parts that show the texture of the menu.
void DispatchChosenTexture(EditorProgram& program, const CommandCall& call) {
    const int texture = ChosenTexture(program);
    const int threshold = call.keys.shift ? 750 : 500;
    if (texture >= 0) {
        RunEdit(program, call.id, [texture, threshold](Edit& edit) {
            return DispatchTexture(edit, texture, threshold);
        });
    }
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {40157, "Automatic mapper", Needs::Object, MapWhole<Mapper::Automatic>},
    {40088, "Automatic Mapper", Needs::Nothing, MapWholeWorld},
    MapRow(15520, "Invert Horizontal Mapping", Mapper::InvertU),
    MapRow(15521, "Invert Vertical Mapping", Mapper::InvertV),
    MapRow(15556, "Invert Horizontal Local Mapping", Mapper::InvertLocalU),
    MapRow(15557, "Invert Vertical Local Mapping", Mapper::InvertLocalV),
    MapRow(15510, "Rotate Mapping Left", Mapper::RotateLeft),
    MapRow(15511, "Rotate Mapping Right", Mapper::RotateRight),
    MapRow(15561, "Rotate Local Mapping Left", Mapper::RotateLocalLeft),
    MapRow(15562, "Rotate Local Mapping Right", Mapper::RotateLocalRight),
    MapRow(15567, "Rotate Half Local Mapping Left", Mapper::RotateHalfLeft),
    MapRow(15568, "Rotate Half Local Mapping Right", Mapper::RotateHalfRight),
    MapRow(15500, "Bound /XZ Mapping", Mapper::BoundXZ),
    MapRow(15501, "Bound /YZ Mapping", Mapper::BoundYZ),
    MapRow(15502, "Bound /XY Mapping", Mapper::BoundXY),
    MapRow(15550, "Scale Mapping x2", Mapper::Scale2),
    MapRow(15551, "Scale Mapping x4", Mapper::Scale4),
    MapRow(15552, "Scale Mapping x8", Mapper::Scale8),
    MapRow(15553, "Scale Mapping /2", Mapper::ScaleHalf),
    MapRow(15554, "Scale Y Mapping x2", Mapper::ScaleY2),
    MapRow(15555, "Scale Y Mapping /2", Mapper::ScaleYHalf),
    MapRow(15684, "Scale Y Mapping /2 plus Half", Mapper::ScaleYHalfPlusHalf),
    {15620, "Adapt to clamp", Needs::Object | Needs::Textures, Adapt},
    {16433, "Dispatch Coord.", Needs::Object, Dispatch, 0},
    {16467, "Dispatch Coord. +1", Needs::Object, Dispatch, 1},

    {40216, "Spherical", Needs::Object, MapWhole<Mapper::Spherical>},
    {40220, "Cylindrical", Needs::Object, MapCylindrically},
    MapRow(15692, "Cylindrical Ortho", Mapper::CylindricalOrtho),
    MapRow(40217, "Planar", Mapper::Planar),
    MapRow(15560, "Planar Close", Mapper::PlanarClose),
    {16428, "Planar Close Fur", oneObject, MapAsFur},
    MapRow(15644, "Planar Vertical Radial", Mapper::PlanarRadial),
    MapRow(15645, "Planar Vertical Close Radial", Mapper::PlanarCloseRadial),
    MapRow(40221, "Planar mapping bound", Mapper::PlanarBoundsShared),
    {16442, "Planar mapping bound (XZ)", Needs::Object, MapFromAbove},
    MapRow(57214, "Planar mapping bound Ortho", Mapper::PlanarBoundsOrtho),

    {15711, "Oriented Box", oneObject, Oriented<OrientedMapper::Box>},
    {15710, "Oriented Cylindrical", oneObject, Oriented<OrientedMapper::Cylindrical>},
    {15712, "Oriented Cylindrical Depth", oneObject, Oriented<OrientedMapper::CylindricalDepth>},
    {15713, "Oriented Cylindrical Depth More", oneObject,
     Oriented<OrientedMapper::CylindricalDepthMore>},
    {16489, "Oriented Normals", oneObject, Oriented<OrientedMapper::Normals>},

    MapRow(15115, "Dozozir Eruvizur", Mapper::Paradize),
    {15771, "Mapping Heavenly", Needs::Object, MapWhole<Mapper::Heavenly>},
    {16330, "Mapping Dissociate", oneObject, Dissociate},
    {270, "Mapping for Painting", oneObject | Needs::Textures, ForPainting},
    {16032, "Mapping for Forms", oneObject, ForForms},

    {16356, "Mapping Unwarp", oneObject, Unwarp<false>, -1},
    {16348, "Mapping Unwarp 0.5", oneObject, Unwarp<false>, 50},
    {16349, "Mapping Unwarp 0.7", oneObject, Unwarp<false>, 70},
    {16350, "Mapping Unwarp 0.9", oneObject, Unwarp<false>, 90},
    {16351, "Mapping Unwarp 0.95", oneObject, Unwarp<false>, 95},
    {16352, "Mapping Unwarp 0.5", oneObject, Unwarp<true>, 50},
    {16353, "Mapping Unwarp 0.7", oneObject, Unwarp<true>, 70},
    {16354, "Mapping Unwarp 0.9", oneObject, Unwarp<true>, 90},
    {16355, "Mapping Unwarp 0.95", oneObject, Unwarp<true>, 95},
    {16384, "Mapping Unwarp Plain 0.5", oneObject, UnwarpPlain, 50},
    {16385, "Mapping Unwarp Plain 0.7", oneObject, UnwarpPlain, 70},
    {16386, "Mapping Unwarp Plain 0.9", oneObject, UnwarpPlain, 90},
    {16387, "Mapping Unwarp Plain 0.95", oneObject, UnwarpPlain, 95},
    {15822, "Mapping Butcher", oneObject, Butcher, 1},
    {15823, "Mapping Butcher 6 Faces", oneObject, Butcher, 6},

    {276, "Projection", Needs::SecondObject, ProjectMapping},
    {15772, "Organize Mapping", oneObject, OrganizeMapParts},
    {249, "Dump Texture Mapping", oneObject | Needs::Textures, DumpMappingEdges},

    {15851, "Fitness Processing for Orvalen", oneObject | Needs::Textures,
     FitFaceGroupsByTextureEdges},
    {16424, "Horizontal Objects Inside (Mapping Coord Up)", oneObject, TurnUp},
    {46011, "Tesselate Map Coord", Needs::Object, TessellateMaps},

    {57012, "Pack Textures to single", Needs::Object | Needs::Textures, PackTexturesToSingle},
    {15839, "Separate Textures Plain Object and Pack", oneObject | Needs::Textures, SeparateOne},
    {15840, "", oneObject | Needs::Textures, SeparateToTextures},
    {16046, "Separate Multi Textures Plain Object and Pack", oneObject | Needs::Textures,
     SeparateMany, 0},
    {16291, "Separate Multi Textures Plain Object and Pack (plain)", oneObject | Needs::Textures,
     SeparateMany, 1},
    {16320, "Projection Fake 128 pixels", Needs::SecondObject | Needs::Textures, ProjectFake, 128},
    {16321, "Projection Fake 256 pixels", Needs::SecondObject | Needs::Textures, ProjectFake, 256},
    {16322, "Projection Fake 512 pixels", Needs::SecondObject | Needs::Textures, ProjectFake, 512},
    {16323, "Projection Fake 1024 pixels", Needs::SecondObject | Needs::Textures, ProjectFake,
     1024},
    {16095, "Dispath Map Coord x4", Needs::Nothing, DispatchChosenTexture},
};

} // namespace

std::span<const Command> MappingCommands() {
    return rows;
}
