#pragma once

// Whether the quads of scripts show render targets upside down.

// A run share. It holds for quads that aren't turned and have one colour and no depth.
struct QuadFlip {
    bool showsTargetsFlipped = false;
};
