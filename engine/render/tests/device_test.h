#pragma once

// What tests of the render device share: a device of 64 x 64 pixels on the software driver, whose
// faults fail the test.

#include <gtest/gtest.h>

#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"

using Pixel = std::array<int, 4>; // R, G, B, A

class DeviceTest : public ::testing::Test {
protected:
    DeviceTest();
    void SetUp() override;
    void TearDown() override;

    // Of the current target.
    Pixel At(int x, int y);

    // A buffer with this effect; an error in its source fails the test.
    std::shared_ptr<VertexBuffer> MakeEffect(std::string_view source);

    // A texture of one colour in the device's current table.
    void MakeTexture(int index, const std::array<uint8_t, 4>& color);

    std::string messages; // from effects and the validation layer; must stay empty
    RenderDevice device;
};

// Two triangles, clockwise on the screen while nothing turns them, in space from the corner (x0,
// y0) to (x1, y1) at depth z. Colours are white, and the map runs from 0 0 to 1 1.
std::shared_ptr<VertexBuffer> MakeRectangle(RenderDevice& device, int flags, float x0, float y0,
                                            float x1, float y1, float z = 0);

void Draw(RenderDevice& device, VertexBuffer& buffer, VertexBuffer* effect = nullptr);
