#pragma once

// A script that gives the colour, opacity and height of a surface at each of its points:
//
//     int Color() { return rgb(255 * square(x), 0, 0); } // also reads y, z and the map u, v
//     int Bump() { return 255; }

#include <memory>
#include <string>

#include "engine/runtime/formulas/formula_language.h"

struct TexturePoint {
    uint8_t red = 0, green = 0, blue = 0, alpha = 0, height = 0;
};

// It belongs to one thread at a time. To use several, compile the text for each.
class TextureScript {
public:
    explicit TextureScript(const std::string& text);
    TextureScript(const TextureScript&) = delete;
    TextureScript& operator=(const TextureScript&) = delete;
    ~TextureScript();

    // Empty: it can run.
    const std::vector<std::string>& Errors() const;

    // The subjects' alpha is its own. False: the script failed, and will go on failing.
    bool Evaluate(const FormulaSubjects& subjects, const Vec3& point, Vec2 map,
                  TexturePoint& result);

private:
    struct Program;
    std::unique_ptr<Program> program;
};
