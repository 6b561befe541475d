#include "editor/panels/shortcut_pages.h"

#include <span>

#include "editor/panels/item_tables.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"

namespace {

using Page = std::span<const char* const>;

constexpr const char* generalPage[] = {
    "F1: Toggle Texture Window",
    "F2: Toggle Panels",
    "F3: Toggle Animation",
    "F4: Toggle Shader Edit",
    "F5: Toggle Shadows",
    "F6: Edit Script",
    "F7: Shadow Maps / Stencil Shadows",
    "F8: Geek commands",
    "F9: Access .OVQ Banks",
    "SHIFT F1/F2: Slide Tabs",
    "",
    "CTRL-Z: Undo",
    "CMD-UP/DOWN: Prev/Next Object",
    "'i': Object List Panel",
    "SPACE/CTRL: Increase position modifier",
    "L-CTRL+L-SHIFT : scale keeping inside form",
    "ARROWS, PAGE, R-SHIFT: decals, rotations",
    "LEFT-SHIFT: Decal to pointer",
    "H+(LEFT/RIGHT): Bones key +/-",
    "Q+(LEFT/RIGHT): Morph key +/-",
    "'T','R','S': Translation,Rotation,Scale",
    "L-CONTROL: Select Pointed Texture",
    "L-SHIFT + L-CONTROL + clic: Move object to select",
    "L-SHIFT + L-CONTROL with 'F' 'V' 'R' 'D'",
};

constexpr const char* vertexPage[] = {
    "Vertices selected are drawn in blue.",
    "SPACE + MOUSE: select by quads",
    "LCTRL-SPACE: select by circles",
    "LSHIFT-SPACE: select by form",
    "+'F' for merging, +'D' for addition",
    "+'S' dual selection",
    "+'C' unselect",
    "Context menu gives some functions",
    "in order to modify geometry of",
    "vertices.",
    "",
    "After Extrude:",
    "   (SPACE): Translation XYZ",
    "   LCTRL-(SPACE) Normal Translation",
    "",
    "L-CTRL : Select Close Cursor (+/-)",
    "'x' or/and 'w' or 'q' : concav and culling",
    "",
    "LSHIFT + select: single",
    "LSHIFT+LCTRL or LALT+select: select a ring",
    "E: duplicate selected",
};

constexpr const char* faceCreationPage[] = {
    "Select vertices to make a",
    "triangle, in clockwise order.",
    "",
    "CTRL-Z: undo",
};

constexpr const char* mappingPage[] = {
    "'Z'+PAGEDOWN/PAGEUP: zoom",
    "'Z'+ARROWS : move",
    "",
    "SPACE: zoom on selected",
    "RETURN: unzoom",
    "",
    "MOUSE LEFT BUTTON: select",
    "MOUSE RIGHT BUTTON: move coo.",
    "",
    "'D': detach vertices",
    "'P' (LSHIFT): apply planar mapping",
    "'O': apply planar mapping",
    "'M' : backup position",
    "'A' : restore position",
    "'S' : save",
    "'R' : read",
    "",
    "Arrows : boundaries",
    "'W': x or y fixed",
    "",
    "'f' (LSHIFT) : toggle subface",
};

constexpr const char* paintPage[] = {
    "Spray applies color, alpha to selected faces",
    "",
    " *Quick commands: Key 'B' + ...",
    "",
    "UP: spray width--",
    "DOWN: spray width++",
    "",
    "LEFT: opacity--",
    "RIGHT: opacity++",
    "",
    "* Options:",
    "",
    "Clic+LEFT-SHIFT: Paint only coplanars",
    "Clic+SPACE: Flood coplanars",
    "Clic+LEFT-CONTROL: Alpha",
    "Clic+'X': darken/lighten 0..1",
    "Clic+'W': colouring",
    "Clic+'C': Pick Color",
    "Clic+'W': Lines",
};

constexpr const char* facePage[] = {
    "Selected faces are drawn in yellow.",
    "",
    "With MOUSE action:",
    "SHIFT: single select",
    "LEFT-CTRL(+'X' and LSHIFT): select/add an element",
    "LEFT-ALT-CTRL: add element",
    "",
    "SPACE: quad selection",
    "SPACE-CTRL: circle selection",
    "SPACE-LSHIFT: form selection",
    "'D': Add Selected 'C': Delete",
    "ALT : select affected",
    "SHIFT/CRTL/ALT + SPACE: unselect",
    "R-ALT: select pivot faces",
    "Face selection brings functions",
    "to develop meshes like:",
    "'E': Extrude",
    "or Context menu / Face Ops",
    "",
    "Context menu gives some functions",
    "in order to modify the mesh.",
};

constexpr const char* codePage[] = {
    "Script editor must contain the",
    "functions \"void OPEN()\", \"void LOOP()\"",
    "and \"void CLOSE()\" to be runnable.",
    "",
    "Script Editor:",
    "F6 : Toggle Editor",
    "F7 : Compile",
    "F8 : Compile Full DEBUG",
    "F9 : Contextual Help",
    "",
    "Shader Editor:",
    "F4 : Toggle Shader Editor",
    "F5 : Global View",
    "F7 : Compile",
    "F8 : Next Shader from Script",
    "",
    "CTRL-Z: undo",
    "CTRL-C Copy Text",
    "CTRL-V Paste Text",
    "CTRL-X Copy and remove text",
    "CTRL-A Select All",
};

constexpr const char* multiplePage[] = {
    "Clicking on an object inverts",
    "selection with it.",
    "",
    "CTRL-A: Select All",
    "",
    "SPACE : multiply increment in",
    "moving.",
    "",
    "SPACE-RETRUN : Do not scale objects",
    "only positions.",
    "",
    "Generally, all functions working on a",
    "single object, runs with multiple",
    "selection aswell.",
};

constexpr const char* brushPage[] = {
    "",
    "'+' and '-' : Size of brush",
    "'*' and '/' : Force of brush",
    "",
    "TAB : brush cycle",
    "",
    "L-CTRL : Slide Values",
    "'+' and '-' : Angle of brush slide",
    "'*' and '/' : force of the slide",
    "",
    "LR-SHIFT + SPACE : max",
};

constexpr const char* planePage[] = {
    "",
    "SPACE : invert face orientation",
    "BACK : reset count",
    "DELETE : del last face",
    "RETURN : cut by plane",
    "'X' 'Y' 'Z' : base orientation",
    "'U' 'I' translation /X",
    "'O' 'P' translation /Y",
    "'L' 'M' translation /Z",
    "",
    "LSHIFT : local translation",
    "",
    "ARROWS / PAGE : plane rotation",
};

constexpr const char* bonePage[] = {
    "LSHIFT-(TRANS/ROT/SCALE): Affect noding",
    "",
    "Select FACES/VERTICES: Indexation and weights",
    "Single FACE+CONTROL: Look at num pivot",
    "",
    "LEFT-CONTROL + Translate for Tree",
    "RETURN: Edit Pivot Name",
    "",
    "'H' + LEFT/RIGHT : Key +/-",
    "'H' + BACK : Reset to zero",
    "",
    "Translations :",
    "SPACE: Increase",
    "LCTRL: Inverse Cinematic Option",
    "RALT: Bone Relative",
    "",
    "Edit KeyFrame:",
    "'XYZ'+UP/DOWN: Rotation Node",
    "'W'+'XYZ'+UP/DOWN: Translation Root",
    "'N'+(LSHIFT): Next frame with Root",
    "'Q'(+SHIFT): Quick Save KeyFrame",
};

constexpr const char* replicatePage[] = {
    "Silly: 2,3,4 exchange replicates",
    "",
    "LEFT/RIGHT: Rotate",
    "Y: Rotate 90 degrees",
    "UP/DOWN: Inclinaison",
    "PAGEUP/DOWN: Scale",
    "",
    "LCONTROL(+D): Silly Form Pose",
    "",
    "'L': Lock (+Arrows decal)",
    "",
    "Impostor Quads:",
    "L-SHIFT: cut impostor",
    "L-CONTROL: Spouse",
    "",
    "With spouze:",
    "L-SHIFT: Flatten",
    "L-CONTROL: Short Flatten",
    "'W': bias",
    "'X': concave",
};

constexpr const char* gamePage[] = {
    "F1: Toggle Texture Window",
    "F2: Toggle Panels",
    "F3: Toggle Animation",
    "F4: Toggle Shader Edit",
    "F5: Toggle Shadows",
    "F6: Edit Script",
    "F7: Shadow Maps / Stencil Shadows",
    "SHIFT F1/F2: Slide Tabs",
    "",
    "LCTRL-SPACE: Toggle Parameters",
    "SHIFT-LCTRL-SPACE: General Parameters",
};

constexpr const char* lightPage[] = {
    "Click on the selected object:",
    "new light.",
    "Click on a light: select it",
    "",
    "First buttons of the tool bar:",
    "move it; with SPACE by large steps",
    "SPACE: parameters",
    "DELETE: delete the light",
    "",
    "CTRL-Z: undo",
    "",
    "The bulb ends this mode. The half",
    "moon beside it shows the light.",
};

constexpr const char* plantPage[] = {
    "Click on a plant: select it",
    "",
    "First buttons of the tool bar:",
    "move it; with SPACE by large steps",
    "DELETE: delete the plant",
    "",
    "CTRL-Z: undo",
    "",
    "Context menu gives some functions",
    "in order to add plants.",
};

constexpr const char* plantPosePage[] = {
    "Click: set a plant here",
    "",
    "CTRL-Z: undo",
};

constexpr const char* bendPage[] = {
    "RIGHT BUTTON + MOUSE: bend or stretch",
    "",
    "'X' + MOUSE: twist",
    "'X': more of the object follows",
    "SPACE: the other end",
    "CTRL: only up and down",
    "SHIFT: only sideways",
};

constexpr const char* pathPage[] = {
    "SPACE + MOUSE: select by quads",
    "",
    "First buttons of the tool bar:",
    "move the points; with SPACE by",
    "large steps",
};

constexpr const char* commandLinePage[] = {
    "RETURN: run the line",
    "UP/DOWN: earlier lines",
    "RIGHT: complete the word",
    "F8: close",
};

bool HasBonesOrNodes(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current || current->added) {
        return false;
    }
    const Skeleton* nodes = scene.worldStates[current->index].boneList.get();
    return scene.worldSkeletons[current->index] != nullptr ||
           (nodes != nullptr && !nodes->bones.empty());
}

Page ChoosePage(EditorProgram& program) {
    struct Choice {
        unsigned mode;
        Page page;
    };
    static constexpr Choice choices[] = {
        {Mode::Game, gamePage},         {Mode::PasteAdded, replicatePage},
        {Mode::Brush, brushPage},       {Mode::Sculpt, planePage},
        {Mode::Multiple, multiplePage}, {Mode::CodeEditor, codePage},
        {Mode::Spray, paintPage},       {Mode::Mapper, mappingPage},
        {Mode::Faces, facePage},        {Mode::FaceCreation, faceCreationPage},
        {Mode::Vertices, vertexPage},   {Mode::CommandLine, commandLinePage},
        {Mode::Lights, lightPage},      {Mode::PasteVegetals, plantPosePage},
        {Mode::Vegetals, plantPage},    {Mode::Deforming, bendPage},
        {Mode::Shape, pathPage},        {Mode::Paths, pathPage},
    };
    const unsigned modes = ActiveModes(program);
    for (const Choice& choice : choices) {
        if ((modes & choice.mode) != 0) {
            return choice.page;
        }
    }
    return HasBonesOrNodes(CurrentScene(program)) ? Page(bonePage) : Page(generalPage);
}

} // namespace

void UpdateKeyboardShortcutsPanel(EditorProgram& program) {
    const Page page = ChoosePage(program);
    for (size_t i = 0; std::string & line : program.shares.Get<PanelTexts>().shortcutLines) {
        line = i < page.size() ? page[i] : "";
        i++;
    }
}
