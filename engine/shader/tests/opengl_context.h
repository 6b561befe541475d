#pragma once

// OpenGL without a window, on the software driver, for tests of the programs that players use.

#include <array>
#include <cstdint>
#include <span>
#include <string>

class OpenGlContext {
public:
    explicit OpenGlContext(bool coreProfile = false);
    OpenGlContext(const OpenGlContext&) = delete;
    OpenGlContext& operator=(const OpenGlContext&) = delete;
    ~OpenGlContext();

    std::string error; // not empty: there is no context
    std::string name;  // version and driver

private:
    void* display = nullptr;
    void* context = nullptr;
};

struct OpenGlProgram {
    unsigned name = 0;
    std::string messages; // not empty: it doesn't link, or a compiler warns
};

OpenGlProgram LinkOpenGlProgram(const std::string& vertexText, const std::string& fragmentText);

// Uniforms that the program doesn't use are left out.
void SetOpenGlMatrices(const OpenGlProgram& program, const char* uniform,
                       std::span<const float> values);
void SetOpenGlVectors(const OpenGlProgram& program, const char* uniform,
                      std::span<const float> values);

// With the pixels as they are, wrapped around. All programs read the last one that was made.
void MakeOpenGlTexture(int width, int height, std::span<const uint8_t> pixels);

// Draws a triangle that fills a target of one pixel.
std::array<uint8_t, 4> DrawOpenGlPixel(const OpenGlProgram& program);

// What the driver has against a program in ARB assembly; empty: nothing.
std::string ArbProgramMessage(const std::string& text);
