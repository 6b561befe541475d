// The popup "Mapper" of the Create menus, and what packs textures by the faces that show them.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/chosen_texture.h"
#include "engine/edit/mapping/mappers.h"
#include "engine/edit/mapping/part_fitting.h"
#include "engine/edit/mapping/texture_packing.h"
#include "engine/edit/mapping/unwrapped_objects.h"
#include "engine/scene/scene_record.h"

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

constexpr Command MapRow(int id, std::string_view text, Mapper mapper,
                         std::string_view undoLabel = {}, unsigned needs = Needs::Nothing) {
    return {id, text, Needs::Object | needs, Map, static_cast<int>(mapper), undoLabel};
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
    {40157, "Automatic mapper", Needs::Object | Needs::NoModule, MapWhole<Mapper::Automatic>},
    {40088, "Automatic Mapper", Needs::NoModule, MapWholeWorld},
    MapRow(15520, "Invert Horizontal Mapping", Mapper::InvertU, "invert X"),
    MapRow(15521, "Invert Vertical Mapping", Mapper::InvertV, "invert Y"),
    MapRow(15556, "Invert Horizontal Local Mapping", Mapper::InvertLocalU, "invert local X"),
    MapRow(15557, "Invert Vertical Local Mapping", Mapper::InvertLocalV, "invert local Y"),
    MapRow(15510, "Rotate Mapping Left", Mapper::RotateLeft, "rotate left 90"),
    MapRow(15511, "Rotate Mapping Right", Mapper::RotateRight, "rotate right 90"),
    MapRow(15561, "Rotate Local Mapping Left", Mapper::RotateLocalLeft, "rotate left 90"),
    MapRow(15562, "Rotate Local Mapping Right", Mapper::RotateLocalRight, "rotate right 90"),
    MapRow(15567, "Rotate Half Local Mapping Left", Mapper::RotateHalfLeft, "rotate left 45"),
    MapRow(15568, "Rotate Half Local Mapping Right", Mapper::RotateHalfRight, "rotate right 45"),
    MapRow(15500, "Bound /XZ Mapping", Mapper::BoundXZ, "bounds XZ"),
    MapRow(15501, "Bound /YZ Mapping", Mapper::BoundYZ, "bounds YZ"),
    MapRow(15502, "Bound /XY Mapping", Mapper::BoundXY, "bounds XY"),
    MapRow(15550, "Scale Mapping x2", Mapper::Scale2, "scale x2"),
    MapRow(15551, "Scale Mapping x4", Mapper::Scale4, "scale x4"),
    MapRow(15552, "Scale Mapping x8", Mapper::Scale8, "scale x8"),
    MapRow(15553, "Scale Mapping /2", Mapper::ScaleHalf, "scale /2"),
    MapRow(15554, "Scale Y Mapping x2", Mapper::ScaleY2, "scale y x2"),
    MapRow(15555, "Scale Y Mapping /2", Mapper::ScaleYHalf, "scale y /2"),
    MapRow(15684, "Scale Y Mapping /2 plus Half", Mapper::ScaleYHalfPlusHalf),
    {15620, "Adapt to clamp", Needs::Object | Needs::Textures, Adapt},
    {16433, "Dispatch Coord.", Needs::Object, Dispatch, 0},
    {16467, "Dispatch Coord. +1", Needs::Object, Dispatch, 1},

    {40216, "Spherical", Needs::Object | Needs::NoModule, MapWhole<Mapper::Spherical>, 0,
     "mapping coo."},
    {40220, "Cylindrical", Needs::Object | Needs::NoModule, MapCylindrically, 0, "mapping coo."},
    MapRow(15692, "Cylindrical Ortho", Mapper::CylindricalOrtho),
    MapRow(40217, "Planar", Mapper::Planar, "mapping coo.", Needs::NoModule),
    MapRow(15560, "Planar Close", Mapper::PlanarClose, "mapping close"),
    {16428, "Planar Close Fur", oneObject, MapAsFur},
    MapRow(15644, "Planar Vertical Radial", Mapper::PlanarRadial, "mapping coo."),
    MapRow(15645, "Planar Vertical Close Radial", Mapper::PlanarCloseRadial, "mapping coo."),
    MapRow(40221, "Planar mapping bound", Mapper::PlanarBoundsShared, "mapping coo.",
           Needs::NoModule),
    {16442, "Planar mapping bound (XZ)", Needs::Object, MapFromAbove},
    MapRow(57214, "Planar mapping bound Ortho", Mapper::PlanarBoundsOrtho, "mapping coo.",
           Needs::NoModule),

    {15711, "Oriented Box", oneObject | Needs::NoModule, Oriented<OrientedMapper::Box>, 0,
     "mapping pob"},
    {15710, "Oriented Cylindrical", oneObject | Needs::NoModule,
     Oriented<OrientedMapper::Cylindrical>, 0, "mapping pob"},
    {15712, "Oriented Cylindrical Depth", oneObject | Needs::NoModule,
     Oriented<OrientedMapper::CylindricalDepth>, 0, "mapping pob"},
    {15713, "Oriented Cylindrical Depth More", oneObject | Needs::NoModule,
     Oriented<OrientedMapper::CylindricalDepthMore>, 0, "mapping pob"},
    {16489, "Oriented Normals", oneObject, Oriented<OrientedMapper::Normals>},

    MapRow(15115, "Dozozir Eruvizur", Mapper::Paradize, "mapping coo.", Needs::NoModule),
    {15771, "Mapping Heavenly", Needs::Object | Needs::NoModule, MapWhole<Mapper::Heavenly>, 0,
     "mapping coo."},
    {16330, "Mapping Dissociate", oneObject, Dissociate},
    {270, "Mapping for Painting", oneObject | Needs::Textures | Needs::NoModule, ForPainting, 0,
     "mapping coo."},
    {16032, "Mapping for Forms", oneObject | Needs::NoModule, ForForms, 0, "mapping coo."},

    {16356, "Mapping Unwarp", oneObject | Needs::NoModule, Unwarp<false>, -1, "unwarp linear"},
    {16348, "Mapping Unwarp 0.5", oneObject | Needs::NoModule, Unwarp<false>, 50, "unwarp linear"},
    {16349, "Mapping Unwarp 0.7", oneObject | Needs::NoModule, Unwarp<false>, 70, "unwarp linear"},
    {16350, "Mapping Unwarp 0.9", oneObject | Needs::NoModule, Unwarp<false>, 90, "unwarp linear"},
    {16351, "Mapping Unwarp 0.95", oneObject | Needs::NoModule, Unwarp<false>, 95, "unwarp linear"},
    {16352, "Mapping Unwarp 0.5", oneObject | Needs::NoModule, Unwarp<true>, 50, "unwarp"},
    {16353, "Mapping Unwarp 0.7", oneObject | Needs::NoModule, Unwarp<true>, 70, "unwarp"},
    {16354, "Mapping Unwarp 0.9", oneObject | Needs::NoModule, Unwarp<true>, 90, "unwarp"},
    {16355, "Mapping Unwarp 0.95", oneObject | Needs::NoModule, Unwarp<true>, 95, "unwarp"},
    {16384, "Mapping Unwarp Plain 0.5", oneObject | Needs::NoModule, UnwarpPlain, 50,
     "unwarp plain"},
    {16385, "Mapping Unwarp Plain 0.7", oneObject | Needs::NoModule, UnwarpPlain, 70,
     "unwarp plain"},
    {16386, "Mapping Unwarp Plain 0.9", oneObject | Needs::NoModule, UnwarpPlain, 90,
     "unwarp plain"},
    {16387, "Mapping Unwarp Plain 0.95", oneObject | Needs::NoModule, UnwarpPlain, 95,
     "unwarp plain"},
    {15822, "Mapping Butcher", oneObject, Butcher, 1},
    {15823, "Mapping Butcher 6 Faces", oneObject, Butcher, 6},

    {276, "Projection", Needs::SecondObject | Needs::NoModule, ProjectMapping},
    {15772, "Organize Mapping", oneObject, OrganizeMapParts},
    {249, "Dump Texture Mapping", oneObject | Needs::Textures | Needs::NoModule, DumpMappingEdges,
     0, "mapping coo."},

    {15851, "Fitness Processing for Orvalen", oneObject | Needs::Textures | Needs::NoModule,
     FitFaceGroupsByTextureEdges, 0, "orvalen"},
    {16424, "Horizontal Objects Inside (Mapping Coord Up)", oneObject | Needs::NoModule, TurnUp, 0,
     "horizontal scale inside"},
    {46011, "Tesselate Map Coord", Needs::Object, TessellateMaps, 0, "tesselate map coord"},

    {57012, "Pack Textures to single", Needs::Object | Needs::Textures | Needs::NoModule,
     PackTexturesToSingle, 0, "pack to single"},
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
    {16095, "Dispath Map Coord x4", Needs::Textures, DispatchChosenTexture},
};

} // namespace

std::span<const Command> MappingCommands() {
    return rows;
}
