#pragma once

// The connection to the GPU over OpenGL 4.5: what all objects of one device share.

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#ifndef EGL_NO_X11
#define EGL_NO_X11
#endif
#ifndef GL_GLEXT_PROTOTYPES
#define GL_GLEXT_PROTOTYPES
#endif
#include <EGL/egl.h>
#include <GL/glcorearb.h>

#include "platform/gpu/dead_shaders.h"
#include "platform/gpu/gpu.h"
#include "platform/gpu/texture_filter.h"

struct xcb_connection_t;
struct GlPipeline;

constexpr int glTextureUnits = 2 * gpuTextureCount; // of the vertex stage, then of the pixel stage

struct GlConstants {
    GLuint buffer = 0;
    uint32_t offset = 0;
    uint32_t size = 0;

    bool operator==(const GlConstants&) const = default;
};

// What the context has been told, so that draws only tell what differs. OpenGL gives the numbers of
// deleted objects to new ones, so whoever deletes one takes it out of here.
struct GlBoundState {
    const GlPipeline* pipeline = nullptr;
    GLuint framebuffer = 0;
    std::array<GLuint, glTextureUnits> textures{};
    std::array<GLuint, glTextureUnits> samplers{};
    std::array<GlConstants, 2> constants; // vertex, pixel
    std::optional<GpuViewport> viewport;
    std::optional<GpuRect> scissor;
    std::optional<uint8_t> stencilReference;
};

// Lives until the last object of the device is gone.
struct GlContext {
    GlContext() = default;
    GlContext(const GlContext&) = delete;
    GlContext& operator=(const GlContext&) = delete;
    ~GlContext();

    std::function<void(std::string_view)> onMessage;
    xcb_connection_t* connection = nullptr; // to the X server with the windows; null: none
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLConfig config = nullptr; // of the context; null: it suits every window
    EGLContext handle = EGL_NO_CONTEXT;
    GpuStatus status = GpuStatus::Ok; // first failure since the last frame ended
    GlBoundState bound;
    TextureFilters<GLuint> filters;

    DeadShaders deadShaders; // whose pipelines must go
};

// Null: there is no usable GPU, and error says why.
std::shared_ptr<GlContext> CreateGlContext(const GpuOptions& options, std::string& error);

// Before any call of OpenGL: the thread may have used another device meanwhile.
void MakeCurrent(GlContext& context);
// The same after others than this library may have used OpenGL on the thread.
void TakeBackThread(GlContext& context);

// Notes failures since the last call for the frame's status. True: there were none.
bool HadNoErrors(GlContext& context);

// The context of a device over OpenGL, for those who draw with it beside the device, such as the
// runtimes of headsets; null: the device is of another kind. After their calls they set `bound` to
// its defaults and call RestoreGlDefaults.
std::shared_ptr<GlContext> GlContextOf(GpuDevice& device);
// What all draws expect and none sets.
void RestoreGlDefaults();
GLuint GlTextureNumber(const GpuTexture& texture);
