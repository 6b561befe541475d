#include "platform/gpu/gl_shaders.h"

#include <spirv_cross_c.h>

#include <memory>

#include "platform/gpu/gpu.h"
#include "platform/shaders/hlsl.h"

namespace {

constexpr unsigned glslVersion = 450;

struct Translation {
    spvc_context context = nullptr;
    spvc_compiler compiler = nullptr;
    bool isPixel = false;

    Translation() { spvc_context_create(&context); }
    Translation(const Translation&) = delete;
    Translation& operator=(const Translation&) = delete;
    ~Translation() { spvc_context_destroy(context); }
};

bool Begin(Translation& translation, std::span<const uint32_t> spirv) {
    spvc_parsed_ir parsed = nullptr;
    spvc_compiler_options options = nullptr;
    if (spvc_context_parse_spirv(translation.context, spirv.data(), spirv.size(), &parsed) !=
            SPVC_SUCCESS ||
        spvc_context_create_compiler(translation.context, SPVC_BACKEND_GLSL, parsed,
                                     SPVC_CAPTURE_MODE_TAKE_OWNERSHIP,
                                     &translation.compiler) != SPVC_SUCCESS ||
        spvc_compiler_create_compiler_options(translation.compiler, &options) != SPVC_SUCCESS) {
        return false;
    }
    translation.isPixel =
        spvc_compiler_get_execution_model(translation.compiler) == SpvExecutionModelFragment;
    spvc_compiler_options_set_uint(options, SPVC_COMPILER_OPTION_GLSL_VERSION, glslVersion);
    spvc_compiler_options_set_bool(options, SPVC_COMPILER_OPTION_GLSL_ES, SPVC_FALSE);
    return spvc_compiler_install_compiler_options(translation.compiler, options) == SPVC_SUCCESS;
}

// GLSL has no blocks without members, which shaders without constants have.
bool DropUnused(Translation& translation) {
    spvc_set used = nullptr;
    return spvc_compiler_get_active_interface_variables(translation.compiler, &used) ==
               SPVC_SUCCESS &&
           spvc_compiler_set_enabled_interface_variables(translation.compiler, used) ==
               SPVC_SUCCESS;
}

// OpenGL has no samplers apart from textures, and compares the names of both stages.
bool PlaceTextures(Translation& translation) {
    spvc_compiler compiler = translation.compiler;
    spvc_variable_id dummy = 0; // for texels that are read without a sampler
    const spvc_combined_image_sampler* textures = nullptr;
    size_t count = 0;
    if (spvc_compiler_build_dummy_sampler_for_combined_images(compiler, &dummy) != SPVC_SUCCESS ||
        spvc_compiler_build_combined_image_samplers(compiler) != SPVC_SUCCESS ||
        spvc_compiler_get_combined_image_samplers(compiler, &textures, &count) != SPVC_SUCCESS) {
        return false;
    }
    for (size_t i = 0; i < count; i++) {
        const unsigned place =
            spvc_compiler_get_decoration(compiler, textures[i].image_id, SpvDecorationBinding) -
            textureBinding;
        const std::string name =
            (translation.isPixel ? "pixelTexture" : "vertexTexture") + std::to_string(place);
        spvc_compiler_set_name(compiler, textures[i].combined_id, name.c_str());
        spvc_compiler_set_decoration(compiler, textures[i].combined_id, SpvDecorationBinding,
                                     place + (translation.isPixel ? gpuTextureCount : 0));
    }
    return true;
}

// A block whose layout OpenGL can't express becomes an array of float4, of which the shader picks
// its values.
bool PlaceConstants(Translation& translation, bool asArray) {
    spvc_compiler compiler = translation.compiler;
    spvc_resources resources = nullptr;
    const spvc_reflected_resource* blocks = nullptr;
    size_t count = 0;
    if (spvc_compiler_create_shader_resources(compiler, &resources) != SPVC_SUCCESS ||
        spvc_resources_get_resource_list_for_type(resources, SPVC_RESOURCE_TYPE_UNIFORM_BUFFER,
                                                  &blocks, &count) != SPVC_SUCCESS) {
        return false;
    }
    for (size_t i = 0; i < count; i++) {
        spvc_compiler_set_name(compiler, blocks[i].base_type_id,
                               translation.isPixel ? "PixelConstants" : "VertexConstants");
        spvc_compiler_set_decoration(compiler, blocks[i].id, SpvDecorationBinding,
                                     translation.isPixel ? 1 : 0);
        if (asArray && spvc_compiler_flatten_buffer_block(compiler, blocks[i].id) != SPVC_SUCCESS) {
            return false;
        }
    }
    return true;
}

// The array is declared as a loose one; it must stand in the uniform buffer.
bool PutArrayIntoBuffer(std::string& text, bool isPixel) {
    const std::string name = isPixel ? "PixelConstants" : "VertexConstants";
    const size_t start = text.find("uniform vec4 " + name + "[");
    const size_t end = text.find(';', start);
    if (start == std::string::npos || end == std::string::npos) {
        return false;
    }
    const std::string declaration = text.substr(start + 8, end - start - 8);
    text.replace(start, end - start + 1,
                 "layout(std140, binding = " + std::to_string(isPixel ? 1 : 0) + ") uniform " +
                     name + "Buffer { " + declaration + "; };");
    return true;
}

std::string Translate(std::span<const uint32_t> spirv, bool constantsAsArray, std::string& error) {
    Translation translation;
    const char* text = nullptr;
    if (!Begin(translation, spirv) || !DropUnused(translation) || !PlaceTextures(translation) ||
        !PlaceConstants(translation, constantsAsArray) ||
        spvc_compiler_compile(translation.compiler, &text) != SPVC_SUCCESS) {
        error = spvc_context_get_last_error_string(translation.context);
        return {};
    }
    std::string result = text;
    if (constantsAsArray && !PutArrayIntoBuffer(result, translation.isPixel)) {
        error = "The shader's constants can't be placed.";
        return {};
    }
    return result;
}

} // namespace

std::string TranslateToGlsl(std::span<const uint32_t> spirv, std::string& error) {
    std::string result = Translate(spirv, false, error);
    return result.empty() ? Translate(spirv, true, error) : result;
}
