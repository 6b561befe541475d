#pragma once

// The colours that selected objects glow in.

#include <memory>

struct VertexBuffer;

// Null ones aren't made yet.
struct HighlightEffects {
    std::shared_ptr<VertexBuffer> effSelTs, effSelTsN; // draw the object into a mask
    std::shared_ptr<VertexBuffer> effDof, effDof2;     // turn the mask into a glow
    float selectionPulseAngle = 0;                     // radians; the glow swells with its sine
};

// Before the selection is drawn into a view. frameStep is the length of the last frame in 60ths of
// a second; the user's choice of icons decides about the colour.
void UpdateHighlightTints(HighlightEffects& effects, float frameStep, int iconsSetting);
