#include "platform/gpu/gl_objects.h"

#include <algorithm>

GlBuffer::~GlBuffer() {
    MakeCurrent(*context);
    for (GlConstants& constants : context->bound.constants) {
        if (constants.buffer == handle) {
            constants = {};
        }
    }
    glDeleteBuffers(1, &handle);
}

GlTexture::~GlTexture() {
    MakeCurrent(*context);
    std::replace(context->bound.textures.begin(), context->bound.textures.end(), handle, 0u);
    context->filters.Forget(handle);
    glDeleteTextures(1, &handle);
}

GlTarget::~GlTarget() {
    MakeCurrent(*context);
    if (context->bound.framebuffer == framebuffer) {
        context->bound.framebuffer = 0;
    }
    glDeleteFramebuffers(1, &framebuffer);
    glDeleteTextures(1, &depth);
}

GlShader::~GlShader() {
    context->deadShaders.Add(this);
}

std::unique_ptr<GlBuffer> CreateGlBuffer(const std::shared_ptr<GlContext>& context,
                                         std::span<const std::byte> data) {
    auto buffer = std::make_unique<GlBuffer>(context);
    glCreateBuffers(1, &buffer->handle);
    glNamedBufferStorage(buffer->handle, static_cast<GLsizeiptr>(std::max<size_t>(data.size(), 4)),
                         data.size() >= 4 ? data.data() : nullptr, GL_DYNAMIC_STORAGE_BIT);
    if (data.size() < 4) {
        glNamedBufferSubData(buffer->handle, 0, static_cast<GLsizeiptr>(data.size()), data.data());
    }
    buffer->size = static_cast<uint32_t>(data.size());
    return HadNoErrors(*context) ? std::move(buffer) : nullptr;
}

std::unique_ptr<GlBuffer> CreateMappedGlBuffer(const std::shared_ptr<GlContext>& context,
                                               uint32_t size) {
    constexpr GLbitfield access = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
    auto buffer = std::make_unique<GlBuffer>(context);
    buffer->size = size;
    glCreateBuffers(1, &buffer->handle);
    glNamedBufferStorage(buffer->handle, size, nullptr, access);
    buffer->mapped =
        static_cast<std::byte*>(glMapNamedBufferRange(buffer->handle, 0, size, access));
    return HadNoErrors(*context) && buffer->mapped != nullptr ? std::move(buffer) : nullptr;
}

std::unique_ptr<GlTexture> CreateGlTexture(const std::shared_ptr<GlContext>& context, int width,
                                           int height, int levels) {
    auto texture = std::make_unique<GlTexture>(context);
    texture->width = width;
    texture->height = height;
    texture->levels = levels;
    glCreateTextures(GL_TEXTURE_2D, 1, &texture->handle);
    glTextureStorage2D(texture->handle, levels, GL_RGBA8, width, height);
    if (!HadNoErrors(*context)) {
        return nullptr;
    }
    for (int level = 0; level < levels; level++) { // to transparent black
        glClearTexImage(texture->handle, level, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    }
    return HadNoErrors(*context) ? std::move(texture) : nullptr;
}

std::unique_ptr<GlTarget> CreateGlTarget(const std::shared_ptr<GlContext>& context, int width,
                                         int height) {
    auto target = std::make_unique<GlTarget>(context);
    std::unique_ptr<GlTexture> color = CreateGlTexture(context, width, height, 1);
    if (color == nullptr) {
        return nullptr;
    }
    glCreateTextures(GL_TEXTURE_2D, 1, &target->depth);
    glTextureStorage2D(target->depth, 1, GL_DEPTH24_STENCIL8, width, height);
    glCreateFramebuffers(1, &target->framebuffer);
    glNamedFramebufferTexture(target->framebuffer, GL_COLOR_ATTACHMENT0, color->handle, 0);
    glNamedFramebufferTexture(target->framebuffer, GL_DEPTH_STENCIL_ATTACHMENT, target->depth, 0);
    target->color = std::move(color);
    const bool isComplete = glCheckNamedFramebufferStatus(target->framebuffer, GL_FRAMEBUFFER) ==
                            GL_FRAMEBUFFER_COMPLETE;
    return HadNoErrors(*context) && isComplete ? std::move(target) : nullptr;
}

GLuint GlTextureNumber(const GpuTexture& texture) {
    return static_cast<const GlTexture&>(texture).handle;
}
