#pragma once

// Buffers, textures, targets and shaders as OpenGL has them.

#include "platform/gpu/gl_context.h"
#include "platform/gpu/picture_levels.h"
#include "platform/gpu/shader_interface.h"

struct GlBuffer : GpuBuffer {
    explicit GlBuffer(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    ~GlBuffer() override;

    std::shared_ptr<GlContext> context;
    GLuint handle = 0;
    std::byte* mapped = nullptr; // when the processor writes into it
};

struct GlTexture : GpuTexture {
    explicit GlTexture(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    ~GlTexture() override;

    std::shared_ptr<GlContext> context;
    GLuint handle = 0;
    mutable LevelsOfPicture<GlTexture> all; // of a target's picture
};

struct GlTarget : GpuTarget {
    explicit GlTarget(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    ~GlTarget() override;

    std::shared_ptr<GlContext> context;
    GLuint framebuffer = 0;
    GLuint depth = 0; // a texture with depth and stencil
};

// Text only: any thread may make shaders, but only one talks to OpenGL.
struct GlShader : GpuShader {
    explicit GlShader(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    ~GlShader() override;

    std::shared_ptr<GlContext> context;
    std::string text; // GLSL
    ShaderInterface interface;
};

// Null: no memory. A mapped buffer is written by the processor for as long as it lives.
std::unique_ptr<GlBuffer> CreateGlBuffer(const std::shared_ptr<GlContext>& context,
                                         std::span<const std::byte> data);
std::unique_ptr<GlBuffer> CreateMappedGlBuffer(const std::shared_ptr<GlContext>& context,
                                               uint32_t size);
std::unique_ptr<GlTexture> CreateGlTexture(const std::shared_ptr<GlContext>& context, int width,
                                           int height, int levels);
std::unique_ptr<GlTarget> CreateGlTarget(const std::shared_ptr<GlContext>& context, int width,
                                         int height);
