#pragma once

// Whether the quads of scripts show render targets upside down.

// A thread share. It holds for quads that aren't turned and have one colour and no depth.
struct QuadFlip {
    bool showsTargetsFlipped = false;
};
