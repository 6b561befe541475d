#pragma once

// Scripts that turn a line, which the user draws over the 3D view, into new world objects. The
// file's text is the body of one function; data/Scripts has some. Beside their own functions they
// read R, the size that new objects are to have, PI, and the line's bounds X0, Y0, X1 and Y1.

#include <memory>
#include <string>
#include <vector>

#include "engine/edit/core/edit.h"

// In pixels; y grows downwards.
struct StrokePoint {
    int x = 0, y = 0;
    bool operator==(const StrokePoint&) const = default;
};
using MeshStroke = std::vector<StrokePoint>;

// Corners become rounder: two points between each two, and the last one.
MeshStroke SmoothStroke(const MeshStroke& stroke);

class GeneratorScript {
public:
    explicit GeneratorScript(const std::string& text);
    GeneratorScript(const GeneratorScript&) = delete;
    GeneratorScript& operator=(const GeneratorScript&) = delete;
    ~GeneratorScript();

    // Empty: it can run.
    const std::vector<std::string>& Errors() const;

    // Refused: the script fails, or makes nothing.
    Outcome Run(Edit& edit, const MeshStroke& stroke);

private:
    struct Program;
    std::unique_ptr<Program> program;
};
