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
    {16300, "Remodelize Delaunay(low)", oneObject | Needs::NoModule, Delaunay<RemeshLook::Plain>,
     10, "remodelize by delaunay surface"},
    {16301, "Remodelize Delaunay(average)", oneObject | Needs::NoModule,
     Delaunay<RemeshLook::Plain>, 20, "remodelize by delaunay surface"},
    {16302, "Remodelize Delaunay(high)", oneObject | Needs::NoModule, Delaunay<RemeshLook::Plain>,
     30, "remodelize by delaunay surface"},
    {16303, "Remodelize Delaunay(very high)", oneObject | Needs::NoModule,
     Delaunay<RemeshLook::Plain>, 50, "remodelize by delaunay surface"},
    {16397, "Remodelize Delaunay(ultra)", oneObject, Delaunay<RemeshLook::Plain>, 60},
    {16398, "Remodelize Delaunay(ultra max)", oneObject, Delaunay<RemeshLook::Plain>, 80},

    {16304, "Remodelize Color Delaunay(low)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Coloured>, 10, "remodelize by delaunay surface"},
    {16305, "Remodelize Color Delaunay(average)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Coloured>, 20, "remodelize by delaunay surface"},
    {16306, "Remodelize Color Delaunay(high)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Coloured>, 30, "remodelize by delaunay surface"},
    {16307, "Remodelize Color Delaunay(very high)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Coloured>, 40, "remodelize by delaunay surface"},
    {16401, "Remodelize Color Delaunay(ultra)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Coloured>, 50, "remodelize by delaunay surface"},
    {16402, "Remodelize Color Delaunay(ultra max)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Coloured>, 60, "remodelize by delaunay surface"},

    {16308, "Remodelize Remap Delaunay(low)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Remapped>, 10, "remodelize by delaunay surface"},
    {16309, "Remodelize Remap Delaunay(average)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Remapped>, 20, "remodelize by delaunay surface"},
    {16310, "Remodelize Remap Delaunay(high)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Remapped>, 30, "remodelize by delaunay surface"},
    {16311, "Remodelize Remap Delaunay(very high)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Remapped>, 40, "remodelize by delaunay surface"},
    {16403, "Remodelize Remap Delaunay(ultra)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Remapped>, 50, "remodelize by delaunay surface"},
    {16404, "Remodelize Remap Delaunay(ultra max)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Remapped>, 60, "remodelize by delaunay surface"},

    {16312, "Remodelize Color Mapping Delaunay(low)", oneObject | Needs::NoModule | Needs::Textures,
     Delaunay<RemeshLook::Textured>, 10, "remodelize by delaunay surface"},
    {16313, "Remodelize Color Mapping Delaunay(average)",
     oneObject | Needs::NoModule | Needs::Textures, Delaunay<RemeshLook::Textured>, 20,
     "remodelize by delaunay surface"},
    {16314, "Remodelize Color Mapping Delaunay(high)",
     oneObject | Needs::NoModule | Needs::Textures, Delaunay<RemeshLook::Textured>, 30,
     "remodelize by delaunay surface"},
    {16315, "Remodelize Color Mapping Delaunay(very high)",
     oneObject | Needs::NoModule | Needs::Textures, Delaunay<RemeshLook::Textured>, 40,
     "remodelize by delaunay surface"},
    {16399, "Remodelize Color Mapping Delaunay(ultra)",
     oneObject | Needs::NoModule | Needs::Textures, Delaunay<RemeshLook::Textured>, 50,
     "remodelize by delaunay surface"},
    {16400, "Remodelize Color Mapping Delaunay(ultra max)",
     oneObject | Needs::NoModule | Needs::Textures, Delaunay<RemeshLook::Textured>, 60,
     "remodelize by delaunay surface"},

    {16539, "Remodelize Surfaces(low)", oneObject | Needs::NoModule, BallPivoting, 15,
     "remodelize ball pivot"},
    {16540, "Remodelize Surfaces(average)", oneObject | Needs::NoModule, BallPivoting, 25,
     "remodelize ball pivot"},
    {16541, "Remodelize Surfaces(high)", oneObject | Needs::NoModule, BallPivoting, 40,
     "remodelize ball pivot"},
    {16542, "Remodelize Surfaces(very high)", oneObject | Needs::NoModule, BallPivoting, 60,
     "remodelize ball pivot"},
    {16324, "Compose Texture from Object Mapping Coordinates",
     oneObject | Needs::NoModule | Needs::Textures, ComposeTexture, 0,
     "recompose texture by delaunay surface"},

    {16509, "Convert to Mesh by Delaunay", oneObject | Needs::NoModule, DelaunayCloud<ownColours>,
     30, "point cloud convert"},
    {16510, "Convert to Mesh by Delaunay (x2)", oneObject | Needs::NoModule,
     DelaunayCloud<ownColours>, 45, "point cloud convert"},
    {16563, "Convert to Mesh by Delaunay (x3)", oneObject | Needs::NoModule,
     DelaunayCloud<ownColours>, 60, "point cloud convert"},
    {16514, "Projection to Mesh by Delaunay", oneObject | Needs::NoModule, DelaunayCloud<projected>,
     30, "point cloud convert"},
    {16515, "Projection to Mesh by Delaunay (x2)", oneObject | Needs::NoModule,
     DelaunayCloud<projected>, 45, "point cloud convert"},
    {16564, "Projection to Mesh by Delaunay (x3)", oneObject | Needs::NoModule,
     DelaunayCloud<projected>, 60, "point cloud convert"},
    {16598, "Quads Projection to Mesh by Delaunay", oneObject | Needs::NoModule,
     DelaunayCloud<fromPictures>, 30, "point cloud convert"},
    {16599, "Quads Projection to Mesh by Delaunay (x2)", oneObject | Needs::NoModule,
     DelaunayCloud<fromPictures>, 45, "point cloud convert"},
    {16600, "Quads Projection to Mesh by Delaunay (x3)", oneObject | Needs::NoModule,
     DelaunayCloud<fromPictures>, 60, "point cloud convert"},

    {16524, "Convert to Mesh by Ball Pivoting (low)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, false>, 30, "point cloud ball pivoting"},
    {16526, "Convert to Mesh by Ball Pivoting (medium)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, false>, 40, "point cloud ball pivoting"},
    {16528, "Convert to Mesh by Ball Pivoting (average)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, false>, 65, "point cloud ball pivoting"},
    {16530, "Convert to Mesh by Ball Pivoting (normal)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, false>, 100, "point cloud ball pivoting"},
    {16532, "Convert to Mesh by Ball Pivoting (high)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, false>, 130, "point cloud ball pivoting"},
    {16561, "Convert to Mesh by Ball Pivoting (ultra)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, false>, 160, "point cloud ball pivoting"},

    {16525, "Projection to Mesh by Ball Pivoting (low)", oneObject | Needs::NoModule,
     PivotCloud<projected, false>, 30, "point cloud ball pivoting"},
    {16527, "Projection to Mesh by Ball Pivoting (medium)", oneObject | Needs::NoModule,
     PivotCloud<projected, false>, 40, "point cloud ball pivoting"},
    {16529, "Projection to Mesh by Ball Pivoting (average)", oneObject | Needs::NoModule,
     PivotCloud<projected, false>, 65, "point cloud ball pivoting"},
    {16531, "Projection to Mesh by Ball Pivoting (normal)", oneObject | Needs::NoModule,
     PivotCloud<projected, false>, 100, "point cloud ball pivoting"},
    {16533, "Projection to Mesh by Ball Pivoting (high)", oneObject | Needs::NoModule,
     PivotCloud<projected, false>, 130, "point cloud ball pivoting"},
    {16562, "Projection to Mesh by Ball Pivoting (ultra)", oneObject | Needs::NoModule,
     PivotCloud<projected, false>, 160, "point cloud ball pivoting"},

    {16549, "Convert to Mesh by Ball Pivoting (low)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, true>, 30, "point cloud ball pivoting"},
    {16551, "Convert to Mesh by Ball Pivoting (medium)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, true>, 40, "point cloud ball pivoting"},
    {16553, "Convert to Mesh by Ball Pivoting (average)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, true>, 65, "point cloud ball pivoting"},
    {16555, "Convert to Mesh by Ball Pivoting (normal)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, true>, 100, "point cloud ball pivoting"},
    {16557, "Convert to Mesh by Ball Pivoting (high)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, true>, 130, "point cloud ball pivoting"},
    {16559, "Convert to Mesh by Ball Pivoting (ultra)", oneObject | Needs::NoModule,
     PivotCloud<ownColours, true>, 160, "point cloud ball pivoting"},

    {16550, "Projection to Mesh by Ball Pivoting (low)", oneObject | Needs::NoModule,
     PivotCloud<projected, true>, 30, "point cloud ball pivoting"},
    {16552, "Projection to Mesh by Ball Pivoting (medium)", oneObject | Needs::NoModule,
     PivotCloud<projected, true>, 40, "point cloud ball pivoting"},
    {16554, "Projection to Mesh by Ball Pivoting (average)", oneObject | Needs::NoModule,
     PivotCloud<projected, true>, 65, "point cloud ball pivoting"},
    {16556, "Projection to Mesh by Ball Pivoting (normal)", oneObject | Needs::NoModule,
     PivotCloud<projected, true>, 100, "point cloud ball pivoting"},
    {16558, "Projection to Mesh by Ball Pivoting (high)", oneObject | Needs::NoModule,
     PivotCloud<projected, true>, 130, "point cloud ball pivoting"},
    {16560, "Projection to Mesh by Ball Pivoting (ultra)", oneObject | Needs::NoModule,
     PivotCloud<projected, true>, 160, "point cloud ball pivoting"},

    {16586, "Quads Projection to Mesh by Ball Pivoting (very low)", oneObject | Needs::NoModule,
     PivotCloud<fromPictures, true>, 14, "pellimo"},
    {16587, "Quads Projection to Mesh by Ball Pivoting (low)", oneObject | Needs::NoModule,
     PivotCloud<fromPictures, true>, 24, "pellimo"},
    {16588, "Quads Projection to Mesh by Ball Pivoting (average)", oneObject | Needs::NoModule,
     PivotCloud<fromPictures, true>, 30, "pellimo"},
    {16589, "Quads Projection to Mesh by Ball Pivoting (normal)", oneObject | Needs::NoModule,
     PivotCloud<fromPictures, true>, 40, "pellimo"},
    {16590, "Quads Projection to Mesh by Ball Pivoting (high)", oneObject | Needs::NoModule,
     PivotCloud<fromPictures, true>, 65, "pellimo"},
    {16591, "Quads Projection to Mesh by Ball Pivoting (ultra)", oneObject | Needs::NoModule,
     PivotCloud<fromPictures, true>, 100, "pellimo"},
};

} // namespace

std::span<const Command> DelaunayCommands() {
    return rows;
}
