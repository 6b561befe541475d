// Commands that build an object's surface anew, or its textures: "Remodelize by Voxels" and "by
// Reduce", "Texture Rebuild", "Texture Combine", and "Marching Cubes" of clouds.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/chosen_texture.h"
#include "engine/edit/remodelling/moved_vertices.h"
#include "engine/edit/remodelling/recomposed_textures.h"
#include "engine/edit/remodelling/remodelizing.h"

namespace {

template <VoxelLook look>
Outcome FromVoxels(Edit& edit, const CommandCall& call) {
    return RemodelizeVoxels(edit, {call.level, look, call.keys.shift});
}

// The rows' levels run from 0, the fewest faces, to 5. With Shift fewer are left, too.
template <bool withEdges>
Outcome Reduce(Edit& edit, const CommandCall& call) {
    const int perLevel = call.keys.shift ? 1 : 2;
    const int step = call.level == 0 ? 0 : 1 + (call.level - 1) * perLevel;
    return RemodelizeReduce(edit, {step * 10 + 5, withEdges, call.keys.shift});
}

Outcome TextureFromPrevious(Edit& edit, const CommandCall& call) {
    return TextureFromSecondObject(edit, call.keys.shift);
}

template <bool fromAddedObjects>
Outcome MarchingCubes(Edit& edit, const CommandCall& call) {
    return RemeshCloudByVolume(edit, {call.level, fromAddedObjects});
}

template <bool isCylinder>
void Combine(EditorProgram& program, const CommandCall& call) {
    const CombineOptions options = {ChosenTexture(program), isCylinder, call.keys.shift};
    RunEdit(program, call.id, [options](Edit& edit) { return CombineWithTexture(edit, options); });
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;
constexpr unsigned oneWorldObject = Needs::WorldObject | Needs::SingleSelection;

constexpr Command rows[] = {
    {16235, "Remodelize Voxel Surfaces(low)", oneObject | Needs::NoModule | Needs::Textures,
     FromVoxels<VoxelLook::Colours>, 0, "re-modelize"},
    {16236, "Remodelize Voxel Surfaces(average)", oneObject | Needs::NoModule | Needs::Textures,
     FromVoxels<VoxelLook::Colours>, 1, "re-modelize"},
    {16237, "Remodelize Voxel Surfaces(high)", oneObject | Needs::NoModule | Needs::Textures,
     FromVoxels<VoxelLook::Colours>, 2, "re-modelize"},
    {16238, "Remodelize Voxel Surfaces(very high)", oneObject | Needs::NoModule | Needs::Textures,
     FromVoxels<VoxelLook::Colours>, 3, "re-modelize"},
    {16287, "Remodelize Surfaces with Texture(low)", oneObject | Needs::NoModule | Needs::Textures,
     FromVoxels<VoxelLook::Map>, 0, "remodelize voxel surface"},
    {16288, "Remodelize Surfaces with Texture(average)",
     oneObject | Needs::NoModule | Needs::Textures, FromVoxels<VoxelLook::Map>, 1,
     "remodelize voxel surface"},
    {16289, "Remodelize Surfaces with Texture(high)", oneObject | Needs::NoModule | Needs::Textures,
     FromVoxels<VoxelLook::Map>, 2, "remodelize voxel surface"},
    {16290, "Remodelize Surfaces with Texture(very high)",
     oneObject | Needs::NoModule | Needs::Textures, FromVoxels<VoxelLook::Map>, 3,
     "remodelize voxel surface"},
    {16316, "Remodelize Surfaces with Color Mapping(low)",
     oneObject | Needs::NoModule | Needs::Textures, FromVoxels<VoxelLook::Texture>, 0,
     "remodelize voxel surface"},
    {16317, "Remodelize Surfaces with Color Mapping(average)",
     oneObject | Needs::NoModule | Needs::Textures, FromVoxels<VoxelLook::Texture>, 1,
     "remodelize voxel surface"},
    {16318, "Remodelize Surfaces with Color Mapping(high)",
     oneObject | Needs::NoModule | Needs::Textures, FromVoxels<VoxelLook::Texture>, 2,
     "remodelize voxel surface"},
    {16319, "Remodelize Surfaces with Color Mapping(very high)",
     oneObject | Needs::NoModule | Needs::Textures, FromVoxels<VoxelLook::Texture>, 3,
     "remodelize voxel surface"},

    {16452, "Remodelize Reduce(agressive max)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<false>, 0, "reduce with texture"},
    {16453, "Remodelize Reduce(agressive)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<false>, 1, "reduce with texture"},
    {16454, "Remodelize Reduce(half more)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<false>, 2, "reduce with texture"},
    {16455, "Remodelize Reduce(half)", oneObject | Needs::NoModule | Needs::Textures, Reduce<false>,
     3, "reduce with texture"},
    {16456, "Remodelize Reduce(fraction)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<false>, 4, "reduce with texture"},
    {16457, "Remodelize Reduce(minimum)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<false>, 5, "reduce with texture"},
    {16458, "Remodelize Reduce Edges(agressive max)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<true>, 0, "reduce with texture"},
    {16459, "Remodelize Reduce Edges(agressive)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<true>, 1, "reduce with texture"},
    {16460, "Remodelize Reduce Edges(half more)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<true>, 2, "reduce with texture"},
    {16461, "Remodelize Reduce Edges(half)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<true>, 3, "reduce with texture"},
    {16462, "Remodelize Reduce Edges(fraction)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<true>, 4, "reduce with texture"},
    {16463, "Remodelize Reduce Edges(minimum)", oneObject | Needs::NoModule | Needs::Textures,
     Reduce<true>, 5, "reduce with texture"},

    {16480, "Calculate Texture from Object Topology", oneObject | Needs::NoModule | Needs::Textures,
     CalculateTextureFromTopology, 0, "reapply texture"},
    {16507, "ReModelize Mesh Combine Planar XZ Texture", oneObject, Combine<false>},
    {16497, "ReModelize Mesh Combine Cylindrical Texture", oneObject, Combine<true>},
    {16490, "Texturing Selected From Previous", oneObject | Needs::Textures, TextureFromPrevious},
    {16601, "Texturing Selected From Additionnals", oneWorldObject, TextureFromAddedObjects},

    {16094, "Generate Negative Radial Remeshing", oneObject, InvertRadii},
    {15659, "ReModelize Mesh among Textures", Needs::Object, RegroupByTextures},

    {16518, "Projection to Mesh by Marching Cubes (low)", oneWorldObject | Needs::NoModule,
     MarchingCubes<false>, 0, "point cloud marching cubes"},
    {16519, "Projection to Mesh by Marching Cubes (average)", oneWorldObject | Needs::NoModule,
     MarchingCubes<false>, 1, "point cloud marching cubes"},
    {16520, "Projection to Mesh by Marching Cubes (high)", oneWorldObject | Needs::NoModule,
     MarchingCubes<false>, 2, "point cloud marching cubes"},
    {16521, "Projection to Mesh by Marching Cubes (ultra)", oneWorldObject | Needs::NoModule,
     MarchingCubes<false>, 3, "point cloud marching cubes"},
    {16602, "Projection to Mesh by Marching Cubes (low)", oneWorldObject | Needs::NoModule,
     MarchingCubes<true>, 0, "point cloud marching cubes"},
    {16603, "Projection to Mesh by Marching Cubes (average)", oneWorldObject | Needs::NoModule,
     MarchingCubes<true>, 1, "point cloud marching cubes"},
    {16604, "Projection to Mesh by Marching Cubes (high)", oneWorldObject | Needs::NoModule,
     MarchingCubes<true>, 2, "point cloud marching cubes"},
    {16605, "Projection to Mesh by Marching Cubes (ultra)", oneWorldObject | Needs::NoModule,
     MarchingCubes<true>, 3, "point cloud marching cubes"},
};

} // namespace

std::span<const Command> RemodelizeCommands() {
    return rows;
}
