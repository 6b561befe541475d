// Reads XML3D, MESH, PCB and animation files: every reader gets each input, and most refuse it at
// once. Start it with PCB data that is not packed.

#include <tuple>

#include "engine/formats/rigs/binary_animation.h"
#include "engine/formats/rigs/binary_mesh.h"
#include "engine/formats/rigs/binary_skeleton.h"
#include "engine/formats/rigs/pcb_files.h"
#include "engine/formats/rigs/tests/sample_files.h"
#include "engine/formats/rigs/xml3d_meshes.h"
#include "engine/formats/rigs/xml3d_skeletons.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::vector<uint8_t> bytes(data, data + size);
    ImportXml3dMesh({bytes, "", [&](std::string_view) { return bytes; }});
    ImportBinaryMesh({bytes, "", [](std::string_view) { return SampleSkeletonFile(); }});
    ReadBinarySkeleton(bytes);
    ReadPcbFile({bytes, "", {}});
    if (TextOfBytes(bytes).starts_with("MAINCHUNK")) {
        ReadPcbFile({PackedPcbFile(bytes), "", {}});
    }

    Skeleton tree;
    for (const char* name : {"head", "L_foot", "L_hip", "a"}) {
        Bone& bone = InitBone(tree, CountBones(tree) - 1, CountBones(tree));
        bone.name = name;
        bone.pivot.y = static_cast<float>(bone.parent);
        if (bone.parent >= 0) {
            tree.bones[bone.parent].children = {bone.parent + 1};
        }
    }
    tree.root = 0;
    AnimationRange range = {size % 2 == 0 ? 0 : -16, 0};
    std::ignore = ImportXml3dAnimation(bytes, tree, 1000, range);
    std::ignore = ImportBinaryAnimation(bytes, tree, 1000, true, range);
    std::ignore = ImportXml3dSkeleton(bytes, tree);
    return 0;
}
