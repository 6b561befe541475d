#pragma once

// The glow that bright things spread over a picture: a small, dark picture of the scene is blurred
// and added to the large one.

#include <functional>

struct Session;

constexpr int glowSourceTarget = 50039, glowBlurTarget = 50040;

// A run share.
struct GlowSettings {
    int glowLevelOverride = -1, highlightLevelOverride = -1; // negative: those of GlowOptions
    float glowAspect = 0.1f, glowDivision = 48;
    bool shadowsInGlow = false; // the source is drawn in the full pass
};

// A session share: the sliders "Glow" and "HL", and what scripts set for good.
struct GlowOptions {
    int glowLevel = 0; // 0: nothing glows
    int highlightLevel = 7;
    int glowTextureShift = 0; // glowTextureOffset: the source is drawn with the textures' copies
};

struct GlowBlur {
    int glow = 0, focus = 7;
    bool isPow2 = false; // by the second effect
};

// Lets `draw` fill the source target, with the current scene's view. The device is as before.
void DrawGlowSource(Session& session, const std::function<void()>& draw);
// Blurs a texture, or a target by its texture number, into the second target.
void BlurGlow(Session& session, int texture, const GlowBlur& blur);

// All of it, over the finished picture on the screen, if anything glows. The source is what the
// script's glow function draws, or else drawView(fullPass).
void DrawGlowPass(Session& session, const std::function<void(bool fullPass)>& drawView);
