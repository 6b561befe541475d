#include "platform/gpu/gl_device.h"

#include <EGL/eglext.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

#include "platform/gpu/frame_pace.h"
#include "platform/gpu/gl_shaders.h"
#include "platform/gpu/gpu_checks.h"

namespace {

constexpr GLenum addresses[] = {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT};

size_t SamplerIndex(const GpuSampler& sampler) {
    return (static_cast<size_t>(sampler.filter) * 3 + static_cast<size_t>(sampler.addressU)) * 3 +
           static_cast<size_t>(sampler.addressV);
}

void SetSampler(GLuint sampler, const GpuSampler& values) {
    const bool isLinear = values.filter == GpuFilter::Linear;
    const auto set = [sampler](GLenum name, GLenum value) {
        glSamplerParameteri(sampler, name, static_cast<GLint>(value));
    };
    set(GL_TEXTURE_MAG_FILTER, isLinear ? GL_LINEAR : GL_NEAREST);
    set(GL_TEXTURE_MIN_FILTER, isLinear ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_NEAREST);
    set(GL_TEXTURE_WRAP_S, addresses[static_cast<size_t>(values.addressU)]);
    set(GL_TEXTURE_WRAP_T, addresses[static_cast<size_t>(values.addressV)]);
}

GLint Limit(GLenum name) {
    GLint value = 0;
    glGetIntegerv(name, &value);
    return value;
}

GLuint NumberOf(const GpuSlice& slice) {
    return static_cast<const GlBuffer*>(slice.buffer)->handle;
}

struct GlSwapChain : GpuSwapChain {
    explicit GlSwapChain(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    ~GlSwapChain() override {
        if (surface != EGL_NO_SURFACE) {
            eglDestroySurface(context->display, surface);
        }
    }

    std::shared_ptr<GlContext> context;
    uint32_t window = 0;
    xcb_connection_t* owner = nullptr; // whose requests change the window
    EGLSurface surface = EGL_NO_SURFACE;
    int width = 0, height = 0; // of the window, when it was last drawn
    FramePace pace;
};

// Until the server has done what this connection has asked for.
void AwaitServer(xcb_connection_t* connection) {
    std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
}

// The server's answers about a window. Nothing: it is gone, or on another server.
struct WindowState {
    int width = 0, height = 0;
    uint32_t visual = 0;
    bool isShown = false;
};

std::optional<WindowState> AskForWindow(const GlContext& context, uint32_t window) {
    xcb_connection_t* connection = context.connection;
    const auto sizeAsked = xcb_get_geometry(connection, window);
    const auto attributesAsked = xcb_get_window_attributes(connection, window);
    const std::unique_ptr<xcb_get_geometry_reply_t, decltype(&std::free)> size(
        xcb_get_geometry_reply(connection, sizeAsked, nullptr), std::free);
    const std::unique_ptr<xcb_get_window_attributes_reply_t, decltype(&std::free)> attributes(
        xcb_get_window_attributes_reply(connection, attributesAsked, nullptr), std::free);
    if (size == nullptr || attributes == nullptr) {
        return std::nullopt;
    }
    return WindowState{size->width, size->height, attributes->visual,
                       attributes->map_state == XCB_MAP_STATE_VIEWABLE};
}

EGLConfig ConfigOfVisual(EGLDisplay display, uint32_t visual) {
    const EGLint wanted[] = {EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_SURFACE_TYPE, EGL_WINDOW_BIT,
                             EGL_NONE};
    EGLint count = 0;
    eglChooseConfig(display, wanted, nullptr, 0, &count);
    std::vector<EGLConfig> configs(static_cast<size_t>(count));
    eglChooseConfig(display, wanted, configs.data(), count, &count);
    for (EGLConfig config : configs) {
        EGLint own = 0;
        if (eglGetConfigAttrib(display, config, EGL_NATIVE_VISUAL_ID, &own) == EGL_TRUE &&
            static_cast<uint32_t>(own) == visual) {
            return config;
        }
    }
    return nullptr;
}

// Drivers notice a window's new size some frames too late, but a new surface has it.
void FitSurface(const GlContext& context, GlSwapChain& chain, const WindowState& state) {
    const bool isFirst = chain.width == 0;
    const bool isResized = std::exchange(chain.width, state.width) != state.width ||
                           std::exchange(chain.height, state.height) != state.height;
    if ((isResized && !isFirst) || chain.surface == EGL_NO_SURFACE) {
        eglDestroySurface(context.display, chain.surface);
        chain.surface = eglCreatePlatformWindowSurface(
            context.display, ConfigOfVisual(context.display, state.visual), &chain.window, nullptr);
    }
}

} // namespace

GlDevice::GlDevice(std::shared_ptr<GlContext> context) : context(std::move(context)) {
    name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    isSoftware = name.starts_with("llvmpipe") || name.starts_with("softpipe");
    maxTextureSize = std::min(Limit(GL_MAX_TEXTURE_SIZE), Limit(GL_MAX_RENDERBUFFER_SIZE));
}

GlDevice::~GlDevice() {
    MakeCurrent(*context);
    for (const GlFrame& frame : frames) {
        glDeleteSync(frame.done);
    }
    frames.clear();
    glDeleteFramebuffers(1, &shownPicture);
    glDeleteSamplers(static_cast<GLsizei>(samplers.size()), samplers.data());
}

bool GlDevice::Start(std::string& error) {
    if (Limit(GL_MAX_UNIFORM_BLOCK_SIZE) < gpuConstantBytes) {
        error = "The GPU can't hold the effects' constants: " + name + ".";
        return false;
    }
    glCreateSamplers(static_cast<GLsizei>(samplers.size()), samplers.data());
    for (const GpuFilter filter : {GpuFilter::Linear, GpuFilter::Nearest}) {
        for (const GpuAddress u : {GpuAddress::Wrap, GpuAddress::Clamp, GpuAddress::Mirror}) {
            for (const GpuAddress v : {GpuAddress::Wrap, GpuAddress::Clamp, GpuAddress::Mirror}) {
                const GpuSampler sampler{filter, u, v};
                SetSampler(samplers[SamplerIndex(sampler)], sampler);
            }
        }
    }
    glCreateFramebuffers(1, &shownPicture);
    pipelines = std::make_unique<GlPipelines>(context);
    const std::vector<std::byte> noConstants(gpuConstantBytes);
    zeros = CreateGlBuffer(context, noConstants);
    blackPixel = CreateGlTexture(context, 1, 1, 1);
    const auto alignment = static_cast<uint64_t>(Limit(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT));
    for (int i = 0; i < 2; i++) {
        frames.push_back({FrameData(alignment, [context = context](uint32_t size) -> MappedBuffer {
            auto buffer = CreateMappedGlBuffer(context, size);
            std::byte* bytes = buffer != nullptr ? buffer->mapped : nullptr;
            return {std::move(buffer), bytes};
        })});
    }
    if (zeros == nullptr || blackPixel == nullptr) {
        error = "The GPU has no memory left: " + name + ".";
        return false;
    }
    return true;
}

std::unique_ptr<GpuBuffer> GlDevice::CreateBuffer(std::span<const std::byte> data) {
    if (data.size() > std::numeric_limits<uint32_t>::max()) {
        return nullptr;
    }
    MakeCurrent(*context);
    return CreateGlBuffer(context, data);
}

std::unique_ptr<GpuTexture> GlDevice::CreateTexture(int width, int height, int levels) {
    if (!IsTextureSize(*this, width, height, levels)) {
        return nullptr;
    }
    MakeCurrent(*context);
    auto texture = CreateGlTexture(context, width, height, levels);
    context->filters.last = texture != nullptr ? texture->handle : 0;
    return texture;
}

std::unique_ptr<GpuTarget> GlDevice::CreateTarget(int width, int height) {
    if (!IsTextureSize(*this, width, height, 1)) {
        return nullptr;
    }
    MakeCurrent(*context);
    std::unique_ptr<GlTarget> target = CreateGlTarget(context, width, height);
    if (target != nullptr) {
        Clear(*target, {.depth = 1.0f, .stencil = uint8_t{0}});
    }
    return target;
}

std::unique_ptr<GpuShader> GlDevice::CreateShader(std::span<const uint32_t> spirv) {
    auto shader = std::make_unique<GlShader>(context);
    shader->interface = ReadShaderInterface(spirv);
    if (shader->interface.entryPoint.empty()) {
        return nullptr;
    }
    std::string error;
    shader->text = TranslateToGlsl(spirv, error);
    if (shader->text.empty()) {
        context->onMessage("The shader " + shader->interface.entryPoint +
                           " can't be translated for OpenGL: " + error);
        return nullptr;
    }
    return shader;
}

const GpuPipeline* GlDevice::FindPipeline(const GpuPipelineState& state) {
    MakeCurrent(*context);
    return pipelines->Find(state);
}

bool GlDevice::UpdateBuffer(GpuBuffer& buffer, uint32_t offset, std::span<const std::byte> data) {
    if (!FitsBuffer(buffer, offset, data)) {
        return false;
    }
    if (data.empty()) {
        return true;
    }
    MakeCurrent(*context);
    glNamedBufferSubData(static_cast<const GlBuffer&>(buffer).handle, offset,
                         static_cast<GLsizeiptr>(data.size()), data.data());
    return HadNoErrors(*context);
}

bool GlDevice::UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                             std::span<const uint8_t> pixels) {
    if (!FitsTexture(texture, level, area, pixels)) {
        return false;
    }
    if (pixels.empty()) {
        return true;
    }
    MakeCurrent(*context);
    context->filters.last = static_cast<const GlTexture&>(texture).handle;
    glTextureSubImage2D(context->filters.last, level, area.x, area.y, area.width, area.height,
                        GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    // The driver keeps the textures that went until it is done with them.
    constexpr size_t mostUploaded = 64 << 20;
    uploaded += pixels.size();
    if (uploaded > mostUploaded) {
        glFinish();
        uploaded = 0;
    }
    return HadNoErrors(*context);
}

std::optional<std::vector<uint8_t>> GlDevice::ReadTexture(const GpuTexture& texture, int level) {
    if (level < 0 || level >= texture.levels) {
        return std::nullopt;
    }
    MakeCurrent(*context);
    const GpuRect area = LevelArea(texture, level);
    std::vector<uint8_t> pixels(size_t{4} * area.width * area.height);
    context->filters.last = static_cast<const GlTexture&>(texture).handle;
    glGetTextureImage(context->filters.last, level, GL_RGBA, GL_UNSIGNED_BYTE,
                      static_cast<GLsizei>(pixels.size()), pixels.data());
    if (!HadNoErrors(*context)) {
        return std::nullopt;
    }
    return pixels;
}

GpuSlice GlDevice::PushData(std::span<const std::byte> data) {
    MakeCurrent(*context);
    return frames[frameIndex].pushed.Push(data);
}

void GlDevice::OpenForDrawing(const GlTarget& target) {
    static_cast<GlTexture&>(*target.color).all.isOld = true;
    if (context->bound.framebuffer != target.framebuffer) {
        context->bound.framebuffer = target.framebuffer;
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, target.framebuffer);
    }
}

// Masks and scissors of draws would hold for it, too.
void GlDevice::Clear(GpuTarget& target, const GpuClear& values) {
    MakeCurrent(*context);
    const GLuint framebuffer = static_cast<const GlTarget&>(target).framebuffer;
    static_cast<GlTexture&>(*target.color).all.isOld = true;
    context->bound.pipeline = nullptr;
    context->bound.stencilReference.reset();
    glDisable(GL_SCISSOR_TEST);
    if (values.color) {
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glClearNamedFramebufferfv(framebuffer, GL_COLOR, 0, values.color->data());
    }
    if (values.depth) {
        const float depth = std::clamp(*values.depth, 0.0f, 1.0f);
        glDepthMask(GL_TRUE);
        glClearNamedFramebufferfv(framebuffer, GL_DEPTH, 0, &depth);
    }
    if (values.stencil) {
        const GLint stencil = *values.stencil;
        glStencilMask(0xFF);
        glClearNamedFramebufferiv(framebuffer, GL_STENCIL, 0, &stencil);
    }
    glEnable(GL_SCISSOR_TEST);
}

bool GlDevice::CopyDepthWithin(const GpuTarget& from, GpuTarget& to, const DepthCopy& copy) {
    MakeCurrent(*context);
    glDisable(GL_SCISSOR_TEST);
    const auto& [a, b] = copy;
    glBlitNamedFramebuffer(static_cast<const GlTarget&>(from).framebuffer,
                           static_cast<const GlTarget&>(to).framebuffer, a.x1, a.y1, a.x2, a.y2,
                           b.x1, b.y1, b.x2, b.y2, GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT,
                           GL_NEAREST);
    glEnable(GL_SCISSOR_TEST);
    return HadNoErrors(*context);
}

std::shared_ptr<const GpuTexture> GlDevice::CopyWithLevels(const GpuTexture& picture) {
    const auto& source = static_cast<const GlTexture&>(picture);
    LevelsOfPicture<GlTexture>& all = source.all;
    if (!all.isOld) {
        return all.copy;
    }
    MakeCurrent(*context);
    if (all.copy == nullptr) {
        all.copy = CreateGlTexture(context, picture.width, picture.height, CountLevels(picture));
    }
    if (all.copy == nullptr) {
        return nullptr;
    }
    all.isOld = false;
    context->filters.Share(source.handle, all.copy->handle);
    glCopyImageSubData(source.handle, GL_TEXTURE_2D, 0, 0, 0, 0, all.copy->handle, GL_TEXTURE_2D, 0,
                       0, 0, 0, picture.width, picture.height, 1);
    glGenerateTextureMipmap(all.copy->handle);
    return all.copy;
}

void GlDevice::Draw(const GpuDraw& draw) {
    const auto* pipeline = static_cast<const GlPipeline*>(draw.pipeline);
    if (draw.target == nullptr || pipeline == nullptr || draw.count == 0 ||
        !HasItsData(draw, pipeline->readsStream)) {
        return;
    }
    MakeCurrent(*context);
    if (!SetArea(draw)) {
        return;
    }
    GlBoundState& bound = context->bound;
    OpenForDrawing(static_cast<const GlTarget&>(*draw.target));
    if (bound.pipeline != pipeline || bound.stencilReference != draw.stencilReference) {
        BindStencilTest(pipeline->state, draw.stencilReference);
        bound.stencilReference = draw.stencilReference;
    }
    if (bound.pipeline != pipeline) {
        BindPipeline(*pipeline);
        bound.pipeline = pipeline;
    }
    BindStages(draw);
    BindVertices(draw, *pipeline);
    const GLenum topology =
        pipeline->state.topology == GpuTopology::Lines ? GL_LINES : GL_TRIANGLES;
    const auto count = static_cast<GLsizei>(draw.count);
    if (draw.indices.buffer != nullptr) {
        const uintptr_t start = draw.indices.offset + uintptr_t{draw.first} * sizeof(uint32_t);
        glDrawElements(topology, count, GL_UNSIGNED_INT, reinterpret_cast<const void*>(start));
    } else {
        glDrawArrays(topology, static_cast<GLint>(draw.first), count);
    }
}

void GlDevice::BindStages(const GpuDraw& draw) {
    GlBoundState& bound = context->bound;
    GLuint unit = 0;
    GLuint stage = 0;
    for (const GpuStageInput* input : {&draw.vertex, &draw.pixel}) {
        // Some drivers copy all that is bound. Pushed data has room behind its end.
        const GpuSlice& given = input->constants;
        const GlConstants constants =
            given.buffer != nullptr && given.size > 0
                ? GlConstants{NumberOf(given), given.offset, (given.size + 15) / 16 * 16}
                : GlConstants{zeros->handle, 0, gpuConstantBytes};
        if (bound.constants[stage] != constants) {
            bound.constants[stage] = constants;
            glBindBufferRange(GL_UNIFORM_BUFFER, stage, constants.buffer, constants.offset,
                              constants.size);
        }
        stage++;
        const GLuint usualSampler = samplers[SamplerIndex(input->sampler)];
        for (const GpuTexture* own : input->textures) {
            // A picture can't be read while it is drawn into.
            const GLuint texture = own == nullptr || own == draw.target->color.get()
                                       ? blackPixel->handle
                                       : static_cast<const GlTexture*>(own)->handle;
            if (bound.textures[unit] != texture) {
                bound.textures[unit] = texture;
                glBindTextureUnit(unit, texture);
            }
            const GLuint sampler =
                context->filters.own.empty()
                    ? usualSampler
                    : samplers[SamplerIndex(context->filters.SamplerOf(texture, input->sampler))];
            if (bound.samplers[unit] != sampler) {
                bound.samplers[unit] = sampler;
                glBindSampler(unit, sampler);
            }
            unit++;
        }
    }
    if (const GpuTexture* last = LastTextureOf(draw)) {
        context->filters.last = static_cast<const GlTexture*>(last)->handle;
    }
}

void GlDevice::BindVertices(const GpuDraw& draw, const GlPipeline& pipeline) {
    for (size_t i = 0; i < draw.vertices.size(); i++) {
        if (pipeline.readsStream[i]) {
            glBindVertexBuffer(static_cast<GLuint>(i), NumberOf(draw.vertices[i]),
                               draw.vertices[i].offset, pipeline.state.vertexStrides[i]);
        }
    }
    if (draw.indices.buffer != nullptr) {
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, NumberOf(draw.indices));
    }
}

// False: the draw's area is empty.
bool GlDevice::SetArea(const GpuDraw& draw) {
    GlBoundState& bound = context->bound;
    const GpuTexture& picture = *draw.target->color;
    const GpuViewport viewport = draw.viewport.value_or(
        GpuViewport{0, 0, static_cast<float>(picture.width), static_cast<float>(picture.height)});
    const GpuRect scissor = ClipToTarget(draw.scissor, *draw.target);
    if (!(viewport.width > 0 && viewport.height > 0) || scissor.width == 0 || scissor.height == 0) {
        return false;
    }
    if (bound.viewport != viewport) {
        bound.viewport = viewport;
        glViewportIndexedf(0, viewport.x, viewport.y, viewport.width, viewport.height);
        glDepthRangef(viewport.minDepth, viewport.maxDepth);
    }
    if (bound.scissor != scissor) {
        bound.scissor = scissor;
        glScissor(scissor.x, scissor.y, scissor.width, scissor.height);
    }
    return true;
}

GpuStatus GlDevice::EndFrame() {
    MakeCurrent(*context);
    frames[frameIndex].done = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    glFlush();
    frameIndex = (frameIndex + 1) % frames.size();
    GlFrame& frame = frames[frameIndex];
    if (frame.done != nullptr) {
        constexpr GLuint64 longestWait = 10'000'000'000; // nanoseconds; then the driver hangs
        const GLenum result = glClientWaitSync(frame.done, GL_SYNC_FLUSH_COMMANDS_BIT, longestWait);
        if (result == GL_TIMEOUT_EXPIRED || result == GL_WAIT_FAILED) {
            context->status = GpuStatus::DeviceLost;
        }
        glDeleteSync(frame.done);
        frame.done = nullptr;
    }
    frame.pushed.Reset();
    HadNoErrors(*context);
    const GpuStatus status = context->status;
    if (status == GpuStatus::OutOfMemory) {
        context->status = GpuStatus::Ok;
    }
    return status;
}

std::unique_ptr<GpuSwapChain> GlDevice::CreateSwapChain(const GpuWindow& window) {
    if (context->connection == nullptr || window.connection == nullptr) {
        return nullptr;
    }
    auto* owner = static_cast<xcb_connection_t*>(window.connection);
    AwaitServer(owner); // the window may just have been made
    const std::optional<WindowState> state = AskForWindow(*context, window.window);
    if (!state) {
        return nullptr;
    }
    auto chain = std::make_unique<GlSwapChain>(context);
    chain->window = window.window;
    chain->owner = owner;
    chain->surface = eglCreatePlatformWindowSurface(
        context->display, ConfigOfVisual(context->display, state->visual), &chain->window, nullptr);
    return chain->surface != EGL_NO_SURFACE ? std::move(chain) : nullptr;
}

GpuStatus GlDevice::Present(GpuSwapChain& swapChain, const GpuTexture& picture) {
    MakeCurrent(*context);
    auto& chain = static_cast<GlSwapChain&>(swapChain);
    AwaitServer(chain.owner); // it may just have been resized
    const std::optional<WindowState> state = AskForWindow(*context, chain.window);
    if (state) {
        FitSurface(*context, chain, *state);
    }
    const bool isShown =
        state && state->isShown && chain.surface != EGL_NO_SURFACE &&
        eglMakeCurrent(context->display, chain.surface, chain.surface, context->handle) == EGL_TRUE;
    if (isShown) {
        const bool sameSize = picture.width == state->width && picture.height == state->height;
        const GLuint handle = static_cast<const GlTexture&>(picture).handle;
        glNamedFramebufferTexture(shownPicture, GL_COLOR_ATTACHMENT0, handle, 0);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, shownPicture);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        context->bound.framebuffer = 0;
        glDrawBuffer(GL_BACK);
        glDisable(GL_SCISSOR_TEST);
        // A window's rows run from bottom to top.
        glBlitFramebuffer(0, 0, picture.width, picture.height, 0, state->height, state->width, 0,
                          GL_COLOR_BUFFER_BIT, sameSize ? GL_NEAREST : GL_LINEAR);
        eglSwapBuffers(context->display, chain.surface);
        glEnable(GL_SCISSOR_TEST);
        glNamedFramebufferTexture(shownPicture, GL_COLOR_ATTACHMENT0, 0, 0);
        eglMakeCurrent(context->display, EGL_NO_SURFACE, EGL_NO_SURFACE, context->handle);
    }
    if (!isShown || isSoftware) {
        chain.pace.Wait();
    }
    return EndFrame();
}

std::shared_ptr<GlContext> GlContextOf(GpuDevice& device) {
    auto* glDevice = dynamic_cast<GlDevice*>(&device);
    return glDevice != nullptr ? glDevice->Context() : nullptr;
}

std::unique_ptr<GpuDevice> CreateGlDevice(const GpuOptions& options, std::string& error) {
    std::shared_ptr<GlContext> context = CreateGlContext(options, error);
    if (context == nullptr) {
        return nullptr;
    }
    auto device = std::make_unique<GlDevice>(context);
    return device->Start(error) ? std::move(device) : nullptr;
}
