#include "editor/panels/texture_gallery.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/panel_kit/gliding.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/state/active_modes.h"
#include "editor/state/chosen_texture.h"
#include "engine/game/secondary_scenes.h"
#include "engine/render/batch_2d.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/open_project.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr unsigned withoutGallery = Mode::Game | Mode::CodeEditor | Mode::Sculpt | Mode::Brush;

// The program's share.
struct TextureGallery {
    float scroll = 0, speed = 0; // pixels, and in a sixtieth of a second
    std::shared_ptr<VertexBuffer> reliefEffect;
};

// Shows a texture's alpha, where normal maps have the height.
constexpr std::string_view reliefSource =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 [DEFINES] TEXTURE Tex; MATRIX PROJ; "
    "[TECHNIQUE] Model3 [PASS0] [POSITION] oPos = iPos *4 PROJ; [DIFFUSE] oDiffuse = iDiffuse; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; "
    "[SHADER] col = sample(0,Tex0); col.a = pow(col.a,0.2); Out.rgb = col.aaa; Out.a = 1.0; "
    "[RENDER_STATE] Blend False Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";

const std::shared_ptr<VertexBuffer>& ReliefEffect(EditorProgram& program) {
    std::shared_ptr<VertexBuffer>& effect = program.shares.Get<TextureGallery>().reliefEffect;
    if (effect == nullptr) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, program.device);
        effect->name = "relief";
        SetProgramEffect(*effect, reliefSource);
    }
    return effect;
}

struct GalleryCell {
    int slot = 0;
    PixelBox box;
};

struct GalleryLayout {
    std::vector<GalleryCell> cells;
    float height = 0;
    int64_t textureBytes = 0, bumpBytes = 0;
};

int64_t BytesOf(const SceneTextureSlot& slot) {
    return slot.used ? int64_t{4} * slot.picture->width * slot.picture->height : 0;
}

// Row by row, in the order of their numbers.
GalleryLayout LayOutSceneTextures(const SceneRecord& scene, float viewWidth, float screenHeight,
                                  float gap) {
    const float scale = 0.0005f * screenHeight / 3; // pixels for each texel
    GalleryLayout layout;
    float x = 0, y = 0, rowHeight = 0;
    for (int slot = 0; slot < textureSlotCount; slot++) {
        const SceneTextureSlot& texture = scene.textureSlots[slot];
        layout.textureBytes += BytesOf(texture);
        layout.bumpBytes += BytesOf(scene.bumpSlots[slot]);
        if (!texture.used) {
            continue;
        }
        const float width = std::floor(static_cast<float>(texture.picture->width) * scale);
        const float height = std::floor(static_cast<float>(texture.picture->height) * scale);
        if (x + width > viewWidth) {
            y += gap + std::exchange(rowHeight, 0);
            x = 0;
        }
        layout.cells.push_back({slot, {x, y, width, height}});
        rowHeight = std::max(rowHeight, height);
        x += width + gap;
    }
    layout.height = y + rowHeight + gap;
    return layout;
}

void DrawPicture(EditorProgram& program, const SceneRecord& scene, const GalleryCell& cell,
                 bool isHovered) {
    const bool showsRelief =
        isHovered && Keys(program).keyStates[Key::Shift] != 0 && scene.bumpSlots[cell.slot].used;
    if (showsRelief) {
        Set2DBatchEffect(program.device, ReliefEffect(program));
    }
    const Vec3 tint = isHovered && !showsRelief ? Vec3{1, 0.88f, 0.8f} : Vec3{1, 1, 1};
    SetCurrentTexture(program.device, cell.slot + (showsRelief ? normalMapOffset : 0));
    DrawQuad2D(program.device, cell.box.x, cell.box.y, cell.box.width, cell.box.height, 0, 0, 1, 1,
               tint.x, tint.y, tint.z);
    if (showsRelief) {
        Set2DBatchEffect(program.device, nullptr);
    }
}

void DescribeCell(Canvas& canvas, const SceneRecord& scene, const GalleryCell& cell,
                  TextStyle style) {
    constexpr RgbColour orange{255, 128, 0}, yellow{255, 191, 0};
    const auto size = [](const SceneTextureSlot& slot) {
        return Joined("(", slot.picture->width, ",", slot.picture->height, ")");
    };
    const float line = 1.4f * static_cast<float>(style.pixels);
    const float width = 12 * static_cast<float>(style.pixels);
    PixelBox box = {cell.box.x + (cell.box.width - width) / 2,
                    cell.box.y + cell.box.height / 2 - 1.5f * line, width, line};
    const SceneTextureSlot& bump = scene.bumpSlots[cell.slot];
    FillBox(canvas, {box.x, box.y, width, (bump.used ? 3 : 2) * line}, {}, 0, 0.6f);
    DrawLabel(canvas, box, std::to_string(cell.slot), style, orange, TextAlign::Centre);
    box.y += line;
    DrawLabel(canvas, box, size(scene.textureSlots[cell.slot]), style, yellow, TextAlign::Centre);
    box.y += line;
    if (bump.used) {
        DrawLabel(canvas, box, size(bump), style, yellow, TextAlign::Centre);
    }
}

// A loaded scene under its title.
struct GallerySection {
    const SceneRecord* scene = nullptr;
    std::string name;
    const SecondaryScene* secondary = nullptr; // null: the main scene
    GalleryLayout pictures;
};

std::vector<GallerySection> SectionsOf(const Session& session, float viewWidth, float screenHeight,
                                       float gap) {
    const Scenes& scenes = *session.scenes;
    std::vector<GallerySection> sections = {
        {.scene = scenes.mainScene.get(), .name = session.project.path}};
    for (const auto& secondary : scenes.secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            sections.push_back({.scene = secondary->scene.get(),
                                .name = secondary->path,
                                .secondary = secondary.get()});
        }
    }
    for (GallerySection& section : sections) {
        section.pictures = LayOutSceneTextures(*section.scene, viewWidth, screenHeight, gap);
    }
    return sections;
}

void DrawSection(EditorProgram& program, Canvas& canvas, const GallerySection& section,
                 const PixelBox& title, float gap) {
    constexpr int64_t megabyte = 1 << 20;
    const EditorInput& input = program.input;
    const SceneRecord& scene = *section.scene;
    TextStyle style = PanelTextStyle(CurrentPanelMetrics(program));
    std::optional<GalleryCell> hovered;
    std::optional<SceneTablesScope> tables;
    if (section.secondary != nullptr) {
        tables.emplace(program.device, *section.secondary);
    }
    for (GalleryCell cell : section.pictures.cells) {
        cell.box.y += title.y + title.height + gap;
        const bool isHovered =
            input.cursorRegion == CursorRegion::Viewport && !input.panelMouseCapture &&
            Contains(cell.box, static_cast<float>(input.mouseX), static_cast<float>(input.mouseY));
        DrawPicture(program, scene, cell, isHovered);
        hovered = isHovered ? cell : hovered;
    }
    tables.reset();
    if (hovered) {
        DescribeCell(canvas, scene, *hovered, style);
        if (section.secondary == nullptr) {
            ChosenTexture(program) = hovered->slot;
        }
    }
    FillBox(canvas, title, {255, 255, 255});
    const std::string sizes = Joined("Textures: ", section.pictures.textureBytes / megabyte,
                                     " Mo   Bump: ", section.pictures.bumpBytes / megabyte, " Mo");
    PixelBox name = Inset(title, gap, 0);
    DrawLabel(canvas, name, sizes, style, Look::text, TextAlign::Right);
    name.width -= TextWidth(canvas, sizes, style) + gap;
    style.keepsEnd = true;
    DrawLabel(canvas, name, section.name, style, Look::text);
}

void Scroll(EditorProgram& program, TextureGallery& gallery, float most) {
    constexpr float speedOfNotch = 10, keptSpeed = 0.95f;
    gallery.speed += speedOfNotch * std::exchange(program.input.wheelStep, 0.0f);
    const float way = Glide(gallery.speed, keptSpeed, program.input.frameStepFactor);
    gallery.scroll = std::clamp(gallery.scroll + way, 0.0f, most);
    if (gallery.speed != 0) {
        RequestFrame(program);
    }
}

} // namespace

void ToggleTextureGallery(EditorProgram& program) {
    if (!InAnyMode(program, withoutGallery)) {
        bool& isShown = CurrentEditor(program).modes.textureGalleryShown;
        isShown = !isShown;
        TextureGallery& gallery = program.shares.Get<TextureGallery>();
        gallery.scroll = gallery.speed = 0;
        RequestFrame(program);
    }
}

void DrawTextureGallery(EditorProgram& program) {
    EditorModes& modes = CurrentEditor(program).modes;
    if (!modes.textureGalleryShown) {
        return;
    }
    if (InAnyMode(program, withoutGallery) || modes.sprayMode || modes.bankBrowserOpen ||
        modes.bankObjectsBrowserOpen || modes.replicatesBrowserOpen ||
        std::exchange(Keys(program).keyStates[Key::Escape], 0) != 0) {
        modes.textureGalleryShown = false;
        RequestFrame(program);
        return;
    }
    const EditorLayout& layout = program.layout;
    const auto width = static_cast<float>(layout.viewportWidth);
    const float gap = std::floor(0.0098f * static_cast<float>(layout.screenWidth));
    const auto top = static_cast<float>(layout.viewTop);
    const float viewHeight = static_cast<float>(layout.viewportHeight) - top;
    const float titleHeight =
        1.8f * static_cast<float>(PanelTextStyle(CurrentPanelMetrics(program)).pixels);
    const std::vector<GallerySection> sections =
        SectionsOf(CurrentSession(program), width, static_cast<float>(layout.screenHeight), gap);
    float height = 0;
    for (const GallerySection& section : sections) {
        height += titleHeight + gap + section.pictures.height;
    }
    TextureGallery& state = program.shares.Get<TextureGallery>();
    if (program.input.cursorRegion == CursorRegion::Viewport) {
        Scroll(program, state, std::max(height - viewHeight, 0.0f));
    }

    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, {0, top, width, viewHeight}, {}, 0, 0.68f);
    float y = top - state.scroll;
    for (const GallerySection& section : sections) {
        DrawSection(program, canvas, section, {0, y, width, titleHeight}, gap);
        y += titleHeight + gap + section.pictures.height;
    }
    EndCanvas(canvas);
}
