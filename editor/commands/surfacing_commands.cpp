// "Remodelize by Delaunay" and "by Ball Pivoting", and the popup "Triangulate" of point clouds.

#include "editor/commands/command.h"
#include "engine/edit/remodelling/surface_remeshing.h"

namespace {

bool IsLeftShiftHeld(const CommandCall& call) {
    return call.keys.shift && !call.keys.rightShift;
}

// The levels are cells along the shortest side.
template <RemeshLook look>
Outcome Delaunay(Edit& edit, const CommandCall& call) {
    return RemodelizeByDelaunay(edit, {call.level, look, IsLeftShiftHeld(call)});
}

Outcome BallPivoting(Edit& edit, const CommandCall& call) {
    return RemodelizeByBallPivoting(edit,
                                    {call.level, IsLeftShiftHeld(call), call.keys.rightShift});
}

template <CloudLook colours>
Outcome DelaunayCloud(Edit& edit, const CommandCall& call) {
    return MeshPointCloud(
        edit, {.cells = call.level, .colours = colours, .isDoubleSided = call.keys.rightShift});
}

template <CloudLook colours, bool trustsNormals>
Outcome PivotCloud(Edit& edit, const CommandCall& call) {
    return MeshPointCloud(edit, {.cells = call.level,
                                 .growth = SurfaceGrowth::BallPivoting,
                                 .trustsNormals = trustsNormals,
                                 .colours = colours,
                                 .mixesColours = IsLeftShiftHeld(call),
                                 .isDoubleSided = call.keys.rightShift});
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;
constexpr auto ownColours = CloudLook::OfPoints, projected = CloudLook::Projected,
               fromPictures = CloudLook::FromPictures;

constexpr Command rows[] = {
    {16300, "Remodelize Delaunay(low)", oneObject, Delaunay<RemeshLook::Plain>, 10},
    {16301, "Remodelize Delaunay(average)", oneObject, Delaunay<RemeshLook::Plain>, 20},
    {16302, "Remodelize Delaunay(high)", oneObject, Delaunay<RemeshLook::Plain>, 30},
    {16303, "Remodelize Delaunay(very high)", oneObject, Delaunay<RemeshLook::Plain>, 50},
    {16397, "Remodelize Delaunay(ultra)", oneObject, Delaunay<RemeshLook::Plain>, 60},
    {16398, "Remodelize Delaunay(ultra max)", oneObject, Delaunay<RemeshLook::Plain>, 80},

    {16304, "Remodelize Color Delaunay(low)", oneObject, Delaunay<RemeshLook::Coloured>, 10},
    {16305, "Remodelize Color Delaunay(average)", oneObject, Delaunay<RemeshLook::Coloured>, 20},
    {16306, "Remodelize Color Delaunay(high)", oneObject, Delaunay<RemeshLook::Coloured>, 30},
    {16307, "Remodelize Color Delaunay(very high)", oneObject, Delaunay<RemeshLook::Coloured>, 40},
    {16401, "Remodelize Color Delaunay(ultra)", oneObject, Delaunay<RemeshLook::Coloured>, 50},
    {16402, "Remodelize Color Delaunay(ultra max)", oneObject, Delaunay<RemeshLook::Coloured>, 60},

    {16308, "Remodelize Remap Delaunay(low)", oneObject, Delaunay<RemeshLook::Remapped>, 10},
    {16309, "Remodelize Remap Delaunay(average)", oneObject, Delaunay<RemeshLook::Remapped>, 20},
    {16310, "Remodelize Remap Delaunay(high)", oneObject, Delaunay<RemeshLook::Remapped>, 30},
    {16311, "Remodelize Remap Delaunay(very high)", oneObject, Delaunay<RemeshLook::Remapped>, 40},
    {16403, "Remodelize Remap Delaunay(ultra)", oneObject, Delaunay<RemeshLook::Remapped>, 50},
    {16404, "Remodelize Remap Delaunay(ultra max)", oneObject, Delaunay<RemeshLook::Remapped>, 60},

    {16312, "Remodelize Color Mapping Delaunay(low)", oneObject, Delaunay<RemeshLook::Textured>,
     10},
    {16313, "Remodelize Color Mapping Delaunay(average)", oneObject, Delaunay<RemeshLook::Textured>,
     20},
    {16314, "Remodelize Color Mapping Delaunay(high)", oneObject, Delaunay<RemeshLook::Textured>,
     30},
    {16315, "Remodelize Color Mapping Delaunay(very high)", oneObject,
     Delaunay<RemeshLook::Textured>, 40},
    {16399, "Remodelize Color Mapping Delaunay(ultra)", oneObject, Delaunay<RemeshLook::Textured>,
     50},
    {16400, "Remodelize Color Mapping Delaunay(ultra max)", oneObject,
     Delaunay<RemeshLook::Textured>, 60},

    {16539, "Remodelize Surfaces(low)", oneObject, BallPivoting, 15},
    {16540, "Remodelize Surfaces(average)", oneObject, BallPivoting, 25},
    {16541, "Remodelize Surfaces(high)", oneObject, BallPivoting, 40},
    {16542, "Remodelize Surfaces(very high)", oneObject, BallPivoting, 60},
    {16324, "Compose Texture from Object Mapping Coordinates", oneObject, ComposeTexture},

    {16509, "Convert to Mesh by Delaunay", oneObject, DelaunayCloud<ownColours>, 30},
    {16510, "Convert to Mesh by Delaunay (x2)", oneObject, DelaunayCloud<ownColours>, 45},
    {16563, "Convert to Mesh by Delaunay (x3)", oneObject, DelaunayCloud<ownColours>, 60},
    {16514, "Projection to Mesh by Delaunay", oneObject, DelaunayCloud<projected>, 30},
    {16515, "Projection to Mesh by Delaunay (x2)", oneObject, DelaunayCloud<projected>, 45},
    {16564, "Projection to Mesh by Delaunay (x3)", oneObject, DelaunayCloud<projected>, 60},
    {16598, "Quads Projection to Mesh by Delaunay", oneObject, DelaunayCloud<fromPictures>, 30},
    {16599, "Quads Projection to Mesh by Delaunay (x2)", oneObject, DelaunayCloud<fromPictures>,
     45},
    {16600, "Quads Projection to Mesh by Delaunay (x3)", oneObject, DelaunayCloud<fromPictures>,
     60},

    {16524, "Convert to Mesh by Ball Pivoting (low)", oneObject, PivotCloud<ownColours, false>, 30},
    {16526, "Convert to Mesh by Ball Pivoting (medium)", oneObject, PivotCloud<ownColours, false>,
     40},
    {16528, "Convert to Mesh by Ball Pivoting (average)", oneObject, PivotCloud<ownColours, false>,
     65},
    {16530, "Convert to Mesh by Ball Pivoting (normal)", oneObject, PivotCloud<ownColours, false>,
     100},
    {16532, "Convert to Mesh by Ball Pivoting (high)", oneObject, PivotCloud<ownColours, false>,
     130},
    {16561, "Convert to Mesh by Ball Pivoting (ultra)", oneObject, PivotCloud<ownColours, false>,
     160},

    {16525, "Projection to Mesh by Ball Pivoting (low)", oneObject, PivotCloud<projected, false>,
     30},
    {16527, "Projection to Mesh by Ball Pivoting (medium)", oneObject, PivotCloud<projected, false>,
     40},
    {16529, "Projection to Mesh by Ball Pivoting (average)", oneObject,
     PivotCloud<projected, false>, 65},
    {16531, "Projection to Mesh by Ball Pivoting (normal)", oneObject, PivotCloud<projected, false>,
     100},
    {16533, "Projection to Mesh by Ball Pivoting (high)", oneObject, PivotCloud<projected, false>,
     130},
    {16562, "Projection to Mesh by Ball Pivoting (ultra)", oneObject, PivotCloud<projected, false>,
     160},

    {16549, "Convert to Mesh by Ball Pivoting (low)", oneObject, PivotCloud<ownColours, true>, 30},
    {16551, "Convert to Mesh by Ball Pivoting (medium)", oneObject, PivotCloud<ownColours, true>,
     40},
    {16553, "Convert to Mesh by Ball Pivoting (average)", oneObject, PivotCloud<ownColours, true>,
     65},
    {16555, "Convert to Mesh by Ball Pivoting (normal)", oneObject, PivotCloud<ownColours, true>,
     100},
    {16557, "Convert to Mesh by Ball Pivoting (high)", oneObject, PivotCloud<ownColours, true>,
     130},
    {16559, "Convert to Mesh by Ball Pivoting (ultra)", oneObject, PivotCloud<ownColours, true>,
     160},

    {16550, "Projection to Mesh by Ball Pivoting (low)", oneObject, PivotCloud<projected, true>,
     30},
    {16552, "Projection to Mesh by Ball Pivoting (medium)", oneObject, PivotCloud<projected, true>,
     40},
    {16554, "Projection to Mesh by Ball Pivoting (average)", oneObject, PivotCloud<projected, true>,
     65},
    {16556, "Projection to Mesh by Ball Pivoting (normal)", oneObject, PivotCloud<projected, true>,
     100},
    {16558, "Projection to Mesh by Ball Pivoting (high)", oneObject, PivotCloud<projected, true>,
     130},
    {16560, "Projection to Mesh by Ball Pivoting (ultra)", oneObject, PivotCloud<projected, true>,
     160},

    {16586, "Quads Projection to Mesh by Ball Pivoting (very low)", oneObject,
     PivotCloud<fromPictures, true>, 14},
    {16587, "Quads Projection to Mesh by Ball Pivoting (low)", oneObject,
     PivotCloud<fromPictures, true>, 24},
    {16588, "Quads Projection to Mesh by Ball Pivoting (average)", oneObject,
     PivotCloud<fromPictures, true>, 30},
    {16589, "Quads Projection to Mesh by Ball Pivoting (normal)", oneObject,
     PivotCloud<fromPictures, true>, 40},
    {16590, "Quads Projection to Mesh by Ball Pivoting (high)", oneObject,
     PivotCloud<fromPictures, true>, 65},
    {16591, "Quads Projection to Mesh by Ball Pivoting (ultra)", oneObject,
     PivotCloud<fromPictures, true>, 100},
};

} // namespace

std::span<const Command> SurfacingCommands() {
    return rows;
}
