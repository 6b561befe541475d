#pragma once

// The filters of the texture menu. While faces are selected by the mouse, only what the selected
// faces show changes. A slot without a picture stays so, without a message.

#include "engine/edit/textures/slot_edits.h"

Outcome FilterTexture(Edit& edit, int slot, TexelFilter filter, std::string_view tip);
Outcome ShiftTextureColours(Edit& edit, int slot, std::array<int, 3> shift);
Outcome ChangeTextureContrast(Edit& edit, int slot, float factor);
Outcome BlurTexture(Edit& edit, int slot, int radius);
Outcome OutlineTexture(Edit& edit, int slot);
// Always the whole texture.
Outcome ExtendTextureAlpha(Edit& edit, int slot, int times);

// ---- Bump maps

Outcome ChangeBumpHeights(Edit& edit, int slot, const std::function<int(int)>& change,
                          std::string_view tip);
// The amount of noise; 0: it follows the slopes.
Outcome AddBumpNoise(Edit& edit, int slot, int amount);
Outcome SmoothBumpMap(Edit& edit, int slot, bool isLarge);

enum class BumpSource { Colours, LowColours, Edges };
Outcome GenerateBumpMap(Edit& edit, int slot, BumpSource source);
Outcome SuppressBumpMap(Edit& edit, int slot);
Outcome SuppressAllBumpMaps(Edit& edit);

// Of the textures that the selected objects show or, if they show none, of all.
enum class Relief { Normal, Low, Mini };
Outcome MakeReliefBumpMaps(Edit& edit, Relief relief);
