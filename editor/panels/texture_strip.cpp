#include "editor/panels/texture_strip.h"

#include <algorithm>
#include <utility>

#include "editor/state/editor_program.h"

void ScrollTextureStrip(EditorProgram& program) {
    constexpr float speedOfNotch = -15;
    if (!program.layout.textureStripShown || !program.workerDone ||
        program.input.cursorRegion != CursorRegion::TextureStrip) {
        return;
    }
    TextureStrip& strip = program.shares.Get<TextureStrip>();
    strip.textureStripVelocity += speedOfNotch * std::exchange(program.input.wheelStep, 0.0f);
    const auto take = [&](int key) {
        return std::exchange(Keys(program).keyStates[key], 0) != 0 ? 1 : 0;
    };
    const int step = (take(Key::Left) - take(Key::Right)) * (program.layout.viewportWidth / 3);
    strip.textureStripOffset = std::min(strip.textureStripOffset + static_cast<float>(step), 0.0f);
}
