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
    {16235, "Remodelize Voxel Surfaces(low)", oneObject, FromVoxels<VoxelLook::Colours>, 0},
    {16236, "Remodelize Voxel Surfaces(average)", oneObject, FromVoxels<VoxelLook::Colours>, 1},
    {16237, "Remodelize Voxel Surfaces(high)", oneObject, FromVoxels<VoxelLook::Colours>, 2},
    {16238, "Remodelize Voxel Surfaces(very high)", oneObject, FromVoxels<VoxelLook::Colours>, 3},
    {16287, "Remodelize Surfaces with Texture(low)", oneObject, FromVoxels<VoxelLook::Map>, 0},
    {16288, "Remodelize Surfaces with Texture(average)", oneObject, FromVoxels<VoxelLook::Map>, 1},
    {16289, "Remodelize Surfaces with Texture(high)", oneObject, FromVoxels<VoxelLook::Map>, 2},
    {16290, "Remodelize Surfaces with Texture(very high)", oneObject, FromVoxels<VoxelLook::Map>,
     3},
    {16316, "Remodelize Surfaces with Color Mapping(low)", oneObject,
     FromVoxels<VoxelLook::Texture>, 0},
    {16317, "Remodelize Surfaces with Color Mapping(average)", oneObject,
     FromVoxels<VoxelLook::Texture>, 1},
    {16318, "Remodelize Surfaces with Color Mapping(high)", oneObject,
     FromVoxels<VoxelLook::Texture>, 2},
    {16319, "Remodelize Surfaces with Color Mapping(very high)", oneObject,
     FromVoxels<VoxelLook::Texture>, 3},

    {16452, "Remodelize Reduce(agressive max)", oneObject, Reduce<false>, 0},
    {16453, "Remodelize Reduce(agressive)", oneObject, Reduce<false>, 1},
    {16454, "Remodelize Reduce(half more)", oneObject, Reduce<false>, 2},
    {16455, "Remodelize Reduce(half)", oneObject, Reduce<false>, 3},
    {16456, "Remodelize Reduce(fraction)", oneObject, Reduce<false>, 4},
    {16457, "Remodelize Reduce(minimum)", oneObject, Reduce<false>, 5},
    {16458, "Remodelize Reduce Edges(agressive max)", oneObject, Reduce<true>, 0},
    {16459, "Remodelize Reduce Edges(agressive)", oneObject, Reduce<true>, 1},
    {16460, "Remodelize Reduce Edges(half more)", oneObject, Reduce<true>, 2},
    {16461, "Remodelize Reduce Edges(half)", oneObject, Reduce<true>, 3},
    {16462, "Remodelize Reduce Edges(fraction)", oneObject, Reduce<true>, 4},
    {16463, "Remodelize Reduce Edges(minimum)", oneObject, Reduce<true>, 5},

    {16480, "Calculate Texture from Object Topology", oneObject, CalculateTextureFromTopology},
    {16507, "ReModelize Mesh Combine Planar XZ Texture", oneObject, Combine<false>},
    {16497, "ReModelize Mesh Combine Cylindrical Texture", oneObject, Combine<true>},
    {16490, "Texturing Selected From Previous", oneObject, TextureFromPrevious},
    {16601, "Texturing Selected From Additionnals", oneWorldObject, TextureFromAddedObjects},

    {16094, "Generate Negative Radial Remeshing", oneObject, InvertRadii},
    {15659, "ReModelize Mesh among Textures", Needs::Object, RegroupByTextures},

    {16518, "Projection to Mesh by Marching Cubes (low)", oneWorldObject, MarchingCubes<false>, 0},
    {16519, "Projection to Mesh by Marching Cubes (average)", oneWorldObject, MarchingCubes<false>,
     1},
    {16520, "Projection to Mesh by Marching Cubes (high)", oneWorldObject, MarchingCubes<false>, 2},
    {16521, "Projection to Mesh by Marching Cubes (ultra)", oneWorldObject, MarchingCubes<false>,
     3},
    {16602, "Projection to Mesh by Marching Cubes (low)", oneWorldObject, MarchingCubes<true>, 0},
    {16603, "Projection to Mesh by Marching Cubes (average)", oneWorldObject, MarchingCubes<true>,
     1},
    {16604, "Projection to Mesh by Marching Cubes (high)", oneWorldObject, MarchingCubes<true>, 2},
    {16605, "Projection to Mesh by Marching Cubes (ultra)", oneWorldObject, MarchingCubes<true>, 3},
};

} // namespace

std::span<const Command> RemodelizingCommands() {
    return rows;
}
