// Keywords that change the maps of objects.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/mapping/mappers.h"
#include "engine/edit/mapping/texture_packing.h"
#include "engine/edit/mapping/unwrapped_objects.h"
#include "engine/edit/objects/line_words.h"

namespace {

Outcome Map(Edit& edit, const KeywordCall& call) {
    return ApplyMapper(edit, {.mapper = static_cast<Mapper>(call.level),
                              .detach = call.Has("SHIFT"),
                              .fromMenu = call.Has(menuWord)});
}

constexpr Keyword MapRow(std::string_view phrase, Mapper mapper) {
    return {phrase, Map, static_cast<int>(mapper)};
}

Outcome Unwarp(Edit& edit, const KeywordCall& call) {
    return UnwrapObject(
        edit, {.threshold = static_cast<float>(call.Int(0, 50)) / 100, .continuous = true});
}

Outcome UnwarpLinear(Edit& edit, const KeywordCall&) {
    return UnwrapObject(edit, {});
}

// The level tells the axis, and 3 more an organic map.
Outcome FromCentre(Edit& edit, const KeywordCall& call) {
    return MapFromCentre(edit, {.axis = call.level % 3, .organic = call.level >= 3});
}

Outcome DispatchMap(Edit& edit, const KeywordCall& call) {
    return DispatchMapping(edit,
                           {.texture = call.Int(0, -1), .allFaces = true, .seed = call.Int(1)});
}

Outcome ColourMap(Edit& edit, const KeywordCall& call) {
    return ProjectTexture(edit, {.size = call.Int(0), .withBones = call.Has("SHIFT")});
}

constexpr Keyword rows[] = {
    {"MAPPER ALL", MapWholeWorld},
    MapRow("MAPPER THIS", Mapper::Automatic),
    MapRow("MAPPER AUTOMATIC", Mapper::Automatic),
    MapRow("MAPPER SPHERICAL", Mapper::Spherical),
    MapRow("MAPPER CYLINDRICAL", Mapper::Cylindrical),
    MapRow("MAPPER CYLINDRICAL CENTRED", Mapper::CylindricalCentred),
    MapRow("MAPPER CYLINDRICALORTHO", Mapper::CylindricalOrtho),
    MapRow("MAPPER CLOSE RADIAL", Mapper::PlanarCloseRadial),
    MapRow("MAPPER PLANAR RADIAL", Mapper::PlanarRadial),
    MapRow("MAPPER CLOSE", Mapper::PlanarClose),
    MapRow("MAPPER PLANAR", Mapper::Planar),
    MapRow("MAPPER INVERTX", Mapper::InvertU),
    MapRow("MAPPER INVERTY", Mapper::InvertV),
    MapRow("MAPPER INVERTLOCALX", Mapper::InvertLocalU),
    MapRow("MAPPER INVERTLOCALY", Mapper::InvertLocalV),
    MapRow("MAPPER ROTATELEFT90", Mapper::RotateLeft),
    MapRow("MAPPER ROTATERIGHT90", Mapper::RotateRight),
    MapRow("MAPPER ROTATELOCALLEFT90", Mapper::RotateLocalLeft),
    MapRow("MAPPER ROTATELOCALRIGHT90", Mapper::RotateLocalRight),
    MapRow("MAPPER ROTATELOCALLEFT45", Mapper::RotateHalfLeft),
    MapRow("MAPPER ROTATELOCALRIGHT45", Mapper::RotateHalfRight),
    MapRow("MAPPER XY", Mapper::BoundXY),
    MapRow("MAPPER YZ", Mapper::BoundYZ),
    MapRow("MAPPER XZ", Mapper::BoundXZ),
    MapRow("MAPPER SCALE2", Mapper::Scale2),
    MapRow("MAPPER SCALE4", Mapper::Scale4),
    MapRow("MAPPER SCALE8", Mapper::Scale8),
    MapRow("MAPPER SCALEDIV2", Mapper::ScaleHalf),
    MapRow("MAPPER SCALEYDIV2", Mapper::ScaleYHalf),
    MapRow("MAPPER SCALEYDIV2ANDHALF", Mapper::ScaleYHalfPlusHalf),
    MapRow("MAPPER SCALEY2", Mapper::ScaleY2),
    MapRow("MAPPER PARADIZE HEAVENLY", Mapper::Heavenly),
    MapRow("MAPPER PARADIZE", Mapper::Paradize),
    MapRow("MAPPER BOUND ORTHO", Mapper::PlanarBoundsOrtho),
    MapRow("MAPPER BOUND", Mapper::PlanarBounds),
    MapRow("MAPPING BOUND ORTHO", Mapper::PlanarBoundsOrtho),
    MapRow("MAPPING BOUND", Mapper::PlanarBoundsShared),

    {"MAPPING UNWARP LINEAR", UnwarpLinear},
    {"MAPPING UNWARP", Unwarp},
    {"TEXTURE GROUP", GroupTextures},
    {"SET MAPPING FACES", SetFaceMaps},
    {"SET MAPPING VERTICES", SetVertexMaps},
    {"MAPCOORD SPHERE X", FromCentre, 0},
    {"MAPCOORD SPHERE Y", FromCentre, 1},
    {"MAPCOORD SPHERE Z", FromCentre, 2},
    {"MAPCOORD ORGANIC X", FromCentre, 3},
    {"MAPCOORD ORGANIC Y", FromCentre, 4},
    {"MAPCOORD ORGANIC Z", FromCentre, 5},
    {"DISPATCHMAP", DispatchMap, 0, "NT SEED"},
    {"COLORMAP", ColourMap},
    {"RECURS MAPPING", MapRings},
    {"TESSELATECOOMAP", TessellateMaps},
};

} // namespace

std::span<const Keyword> MappingKeywords() {
    return rows;
}
