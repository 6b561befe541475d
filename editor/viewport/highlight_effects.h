#pragma once

// The effects that selected objects are drawn with, and the colours that they glow in.

#include <memory>

struct RenderDevice;
struct VertexBuffer;

// Null ones aren't made yet. N: for objects with normals in the place of vertex colours.
struct HighlightEffects {
    std::shared_ptr<VertexBuffer> effSelTs, effSelTsN; // draw the object into a mask
    std::shared_ptr<VertexBuffer> effDof, effDof2;     // turn the mask into a glow
    std::shared_ptr<VertexBuffer> effSelAddedN;        // draws instances
    std::shared_ptr<VertexBuffer> effSel, effSel2, effSelN, effSel2N;
    std::shared_ptr<VertexBuffer> effEdges;
    float selectionPulseAngle = 0; // radians; the glow swells with its sine
};

// Builds those that are missing. One that doesn't compile is reported, and its buffer stays without
// effect.
void CreateEditorEffects(RenderDevice& device, HighlightEffects& effects);

// Before the selection is drawn into a view. frameStep is the length of the last frame in 60ths of
// a second; the user's choice of icons decides about the colour.
void UpdateHighlightTints(HighlightEffects& effects, float frameStep, int iconsSetting);
