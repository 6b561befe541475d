#pragma once

// How large and how fine the screen is, as scripts scale their own interface by it.

struct ScreenMetrics {
    float displayScale = 1; // about 1 on a usual screen of 1,920 pixels
    float screenInches = 15.6f;
    float screenDpiX = 1, screenDpiY = 1; // scaled pixels to the inch
};

struct ScreenFacts {
    int width = 0, height = 0; // pixels
    float dotsPerInch = 96;    // that texts are drawn for
    // 0: unknown, as of virtual screens.
    float widthMillimetres = 0, heightMillimetres = 0;
};

ScreenMetrics ComputeScreenMetrics(const ScreenFacts& screen);
