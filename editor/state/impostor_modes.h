#pragma once

// What the panel "Modes" says to the tools that place replicates, impostors and texture patches.
// The program's share; only the panel writes it.

// The tabs have it as their placingMode, by these numbers.
enum class ImpostorMode {
    Replicates,
    SillyImpostors,
    SpongeTexture,
    FlatTexture,
    NoAddedWarp,
    Inflate
};

struct ImpostorModes {
    ImpostorMode impostorTextureMode = ImpostorMode::Replicates;
    int impostorTextureSlot = -1; // of the slider
    int segmentPoseMode = 0;      // 1: on; the tool counts on from there
    bool spouzeFormMode = false;

    // The latched button of their row, from 1; 0: none.
    int pigneBosseMode = 0, patchMode = 0, cutMode = 0;
    bool pigneBosseUsed = false; // by a click: the panel releases its button
};

// They come before the tools that place copies.
inline bool HasReplicateTool(const ImpostorModes& modes) {
    return modes.segmentPoseMode != 0 || modes.pigneBosseMode != 0;
}
