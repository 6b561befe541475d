#pragma once

// What the [RENDER_STATE] section of a pass sets.

#include <array>
#include <string>
#include <string_view>
#include <vector>

constexpr int stateNotSet = 500;

// Slots of a block. A name with "0" is the first of a row, one slot for each texture or stage.
enum RenderStateSlot {
    slotAlphaOp0 = 0,
    slotAlphaArg1_0 = 4,
    slotAlphaArg2_0 = 8,
    slotColorOp0 = 12,
    slotColorArg1_0 = 16,
    slotColorArg2_0 = 20,
    slotTextureCoordinate0 = 24,
    slotMip0 = 28,
    slotMag0 = 44,
    slotMin0 = 60,
    slotAddressU0 = 76,
    slotAddressV0 = 92,
    slotBlend = 108,
    slotSrcBlend = 109,
    slotDstBlend = 110,
    slotZBuffer = 111,
    slotZBufferWrite = 112,
    slotZBias = 113,
    slotShadeMode = 114,
    slotZFunc = 115,
    slotAlphaTest = 116,
    slotAlphaRef = 117,
    slotAlphaFunc = 118,
    slotDither = 119,
    slotCull = 120,
    slotRenderTarget = 121,
    slotStencil = 122,
    renderStateSlots = 123
};

// Values that words stand for. Numbers from 0 to 255 stand for themselves.
enum RenderStateValue {
    stateModulate = 501,
    stateAdd = 502,
    stateDot3 = 503,
    stateDisable = 504,
    stateAddSigned = 505,
    stateModulate2x = 506,
    stateSubtract = 507,
    stateTrue = 508,
    stateFalse = 509,
    stateTexture = 510,
    stateDiffuse = 511,
    stateSpecular = 512,
    stateCurrent = 513,
    stateNone = 514,
    stateCw = 515,
    stateCcw = 516,
    stateZero = 517,
    stateOne = 518,
    stateSrcAlpha = 519,
    stateInvSrcAlpha = 520,
    stateSrcColor = 521,
    stateInvSrcColor = 522,
    stateDstAlpha = 523,
    stateInvDstAlpha = 524,
    stateDstColor = 525,
    stateInvDstColor = 526,
    stateTexCoo0 = 527,
    stateTexCoo1 = 528,
    stateTexCoo2 = 529,
    stateStencil = 530,
    stateRender = 531,
    stateBoth = 532,
    stateStencilNoZTest = 533,
    stateZBuffer = 534,
    stateIncrement = 535,
    stateDecrement = 536,
    stateSetOne = 537,
    stateEqualZero = 538,
    stateEqualOne = 539,
    stateAlways = 540,
    stateNotOne = 541,
    stateNotZero = 542,
    stateLessEqualOne = 543,
    stateGreaterEqualOne = 544,
    stateSmooth = 547,
    stateFlat = 548,
    stateOffset0 = 549,
    stateOffset1 = 550,
    stateOffset2 = 551,
    stateOffset3 = 552,
    stateOffset4 = 553,
    stateOffset5 = 554,
    stateOffset6 = 555,
    stateOffset7 = 556,
    stateNever = 557,
    stateLess = 558,
    stateEqual = 559,
    stateLessEqual = 560,
    stateGreater = 561,
    stateNotEqual = 562,
    stateGreaterEqual = 563,
    stateSelectArg1 = 564,
    stateSelectArg2 = 565,
    stateLinear = 566,
    stateBumpEnvMapping = 567,
    stateClamp = 568,
    stateRepeat = 569,
    stateAddSigned2x = 570,
    stateTexCoo3 = 571,
    statePoint = 572,
    stateBothZ = 573,
    stateTwoSided = 666
};

constexpr int renderStateTextures = 16;

struct RenderStateBlock {
    std::array<int, renderStateSlots> slots;
    // Names of the textures that the pass samples under these numbers; empty: none.
    std::array<std::string, renderStateTextures> textures;
    std::array<std::string, renderStateTextures> vertexTextures;

    RenderStateBlock() { slots.fill(stateNotSet); }
};

// The slot of a keyword such as "MIP[3]", or -1. Keywords are in upper case.
int RenderStateSlotOf(std::string_view keyword);

// The value of a word such as "TRUE", of a number or of "0X" and two hexadecimal digits; -1: none.
int ParseRenderStateValue(std::string_view word);

// The number in the brackets of a word such as "TEXTURE[3]", or -1.
int IndexInBrackets(std::string_view word);

// The states as a pass of a Direct3D 9 effect file sets them, "CullMode = Ccw;". Those with
// shaders in a shading language sample textures without states.
std::vector<std::string> PassStateLines(const RenderStateBlock& states, bool hasShadingLanguage);
