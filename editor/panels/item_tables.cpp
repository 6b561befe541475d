#include "editor/panels/item_tables.h"

namespace {

constexpr int anyObject = PANEL_OBJNULL | PANEL_WORLD | PANEL_ADDED;
constexpr int on = buttonPressed;

} // namespace

std::span<const ItemRow> ScriptOptionsItems() {
    static constexpr ItemRow rows[] = {
        {512, "Script Choice", PROP_CSTEXT, PANEL_TABSTOP},
        {1, "Main Script;Second Script", PROP_2BUTTONS_CHECK, anyObject, {"one.png", "two.png"}},
        {2, "Third Script;Fourth Script", PROP_2BUTTONS_CHECK, anyObject, {"three.png", "four.png"}},
        {515, "Name & Informations", PROP_CSTEXT},
        {516, &PanelTexts::scriptDisplayName, PROP_CTEXT},
        {517, &PanelTexts::scriptCompileSummary, PROP_CTEXT},
        {518, "", PROP_SEPARATOR},
        {7, "Get Global Variables Names", PROP_BUTTON},
    };
    return rows;
}

std::span<const ItemRow> OptionsViewerItems() {
    static constexpr ItemRow rows[] = {
        {512, "General Options", PROP_CSTEXT, PANEL_TABSTOP},
        {7, "Reset", PROP_BUTTON, PANEL_VOID, {"center.png"}},
        {6, &PanelTexts::decalText, PROP_CTEXT},
        {515, "", PROP_SEPARATOR},
        {516, &PanelTexts::glowModeText, PROP_CTEXT},
        {10, "Toggle Aciduale Textures", PROP_BUTTON},
        {518, "", PROP_SEPARATOR},
        {12, "Reactivate renderer", PROP_BUTTON},
        {520, "Bump from:", PROP_CTEXT},
        {15, "Heightmaps;Texture +1", PROP_SWITCH, PANEL_VOID, {"bump.png", "tex.png"}},
        {16, "Free Texture Raw Data at Loading;Keep Texture Raw Data", PROP_SWITCH},
        {523, "", PROP_SEPARATOR},
        {18, "MS", PROP_SLIDER, PANEL_VOID, {}, {0, 0, 32}},
        {525, "", PROP_SEPARATOR},
        {25, "Cleaning", PROP_BUTTON, PANEL_WORLD | PANEL_ADDED},
        {527, "", PROP_SEPARATOR},
        {30, "Informations Off;Informations On", PROP_SWITCH, PANEL_VOID, {"xyz.png", "xyz.png"}},
        {529, "", PROP_SEPARATOR},
        {530, "Point Clouds", PROP_CTEXT},
        {100, "R:", PROP_SLIDER, PANEL_VOID, {}, {100, 0, 400}},
        {532, "", PROP_SEPARATOR},
        {533, "Secondary Scenes", PROP_CSTEXT},
        {13, "Clear Secondary Scene Cache", PROP_BUTTON},
        {23, "", PROP_BLANK},
        {31, "Develop classes;Hide Classes", PROP_SWITCH},
        {25, "", PROP_BLANK},
        {26, &PanelTexts::secondaryScenesText, PROP_TEXTBLOCK},
    };
    return rows;
}

std::span<const ItemRow> CreateObjectsItems() {
    static constexpr ItemRow rows[] = {
        {512, "Primitives", PROP_CSTEXT},
        {1, "Cube;Cylindre;Tunnel", PROP_3BUTTONS, anyObject, {"cube.png", "cylindre.png", "tunnel.png"}},
        {2, "Cone;Prism;Arc", PROP_3BUTTONS, anyObject, {"cone.png", "prism.png", "arc.png"}},
        {3, "Sphere;Triangle;Tore", PROP_3BUTTONS, anyObject, {"sphere.png", "sphere.png", "tore.png"}},
        {4, "Stairs;Turning;Halfpipe", PROP_3BUTTONS, anyObject, {"stairs.png", "turningstairs.png", "half.png"}},
        {5, "Exterior Grid", PROP_BUTTON, anyObject, {"grid.png"}},
        {518, "Create from Bank Objects", PROP_CSTEXT},
        {7, "Bank 1;Bank 2", PROP_2BUTTONS, anyObject, {"one.png", "two.png"}},
        {8, "Bank 3;Bank 4", PROP_2BUTTONS, anyObject, {"three.png", "four.png"}},
        {521, "Store to Bank Objects", PROP_CSTEXT},
        {10, "Bank 1;Bank 2", PROP_2BUTTONS, PANEL_OBJ, {"one.png", "two.png"}},
        {11, "Bank 3;Bank 4", PROP_2BUTTONS, PANEL_OBJ, {"three.png", "four.png"}},
        {524, "Import/Load Bank Objects", PROP_CSTEXT},
        {13, "Bank 1;Bank 2", PROP_2BUTTONS, anyObject, {"one.png", "two.png"}},
        {14, "Bank 3;Bank 4", PROP_2BUTTONS, anyObject, {"three.png", "four.png"}},
        {527, "Basic Operations", PROP_CSTEXT},
        {16, "Delete", PROP_BUTTON, PANEL_OBJ},
        {17, "Convert to Added", PROP_BUTTON, PANEL_WORLD},
        {18, "Convert to World", PROP_BUTTON, PANEL_ADDED},
        {531, "Replace Inside", PROP_CSTEXT},
        {20, "Paste Box;Oriented Box", PROP_2BUTTONS, PANEL_OBJ, {"cube.png", "cube.png"}},
    };
    return rows;
}

std::span<const ItemRow> ModesItems() {
    static constexpr ItemRow rows[] = {
        {512, "Visibility", PROP_CSTEXT, PANEL_TABSTOP},
        {1, "Interior;Exterior;In Selection", PROP_3BUTTONS_CHECK, PANEL_VOID, {"cube_i.png", "cube.png", "cube_s.png"}, {0, on, on, 0}},
        {2, "Normal Selecting Faces;Only Continuous Selecting Faces", PROP_SWITCH, PANEL_VOID, {"detach.png", "detach.png"}},
        {515, "Impostors and Textures", PROP_CSTEXT},
        {4, "Sponge Texture;Flat Texture;Inflate", PROP_3BUTTONS_CHECK, PANEL_VOID, {"tex.png", "tex.png", "cube.png"}},
        {5, "NT", PROP_SLIDER, PANEL_VOID, {}, {0, 0, 447}},
        {6, "Replicates;No Added Warp;Silly Impostors", PROP_3BUTTONS_CHECK, PANEL_VOID, {"apply.png", "apply.png", "round.png"}, {0, on, 0, 0}},
        {7, "Cut Silly Replicate;Cut Flatten;Short Flatten", PROP_3BUTTONS_CHECK, PANEL_VOID, {"apply.png", "apply.png", "apply.png"}},
        {8, "Spouze Form;Group to Single", PROP_2BUTTONS_CHECK, PANEL_VOID, {"round.png", "cube.png"}},
        {9, "Patch Height Texture;Height;Texture", PROP_3BUTTONS_CHECK, PANEL_VOID, {"tex.png", "detach.png", "tex.png"}},
        {10, "Change to Impostor", PROP_BUTTON, PANEL_VOID, {"apply.png"}},
        {523, "", PROP_SEPARATOR},
        {12, "Pigne;Bosse", PROP_2BUTTONS_CHECK, PANEL_VOID, {"apply.png", "apply.png"}},
        {525, "Silly Replicate Relative", PROP_CSTEXT},
        {14, "Flatten Edges;Short Flatten Edges", PROP_2BUTTONS, PANEL_POSEREPLICATES, {"apply.png", "apply.png"}},
        {527, "Scale", PROP_CSTEXT},
        {16, "Scale 3/4;Scale 4/3;Negate", PROP_3BUTTONS, PANEL_POSEREPLICATES},
        {529, "Rotate", PROP_CSTEXT},
        {18, "+90 /X;+90 /Y;+90 /Z", PROP_3BUTTONS, PANEL_POSEREPLICATES, {"rxyz.png", "rxyz.png", "rxyz.png"}},
        {19, "-90 /X;-90 /Y;-90 /Z", PROP_3BUTTONS, PANEL_POSEREPLICATES, {"rxyz.png", "rxyz.png", "rxyz.png"}},
        {532, "Flip", PROP_CSTEXT},
        {21, "Flip /X;Flip /Z", PROP_2BUTTONS, PANEL_POSEREPLICATES},
        {534, "Auto", PROP_CSTEXT},
        {23, "Auto Patch Selected;Auto Patch Compose", PROP_2BUTTONS, PANEL_OBJ, {"apply.png", "apply.png"}},
        {24, "Auto Patch Compose Rotate;Auto x2;Auto x3", PROP_3BUTTONS, PANEL_OBJ, {"apply.png", "apply.png", "apply.png"}},
        {537, "Segment", PROP_CSTEXT},
        {26, "Segment Pose", PROP_BUTTON_CHECK, PANEL_POSEREPLICATES, {"xyz.png"}},
        {539, "Finalize", PROP_CSTEXT},
        {28, "Flatten Vertical", PROP_BUTTON, PANEL_VOID, {"apply.png"}},
    };
    return rows;
}

std::span<const ItemRow> ObjectFunctionsItems() {
    static constexpr ItemRow rows[] = {
        {512, "Single Object", PROP_CSTEXT, PANEL_TABSTOP},
        {1, "Smooth;Invert;Bevel", PROP_3BUTTONS, PANEL_OBJ, {"linearmesh.png", "invert.png", "round.png"}},
        {2, "Tesselate;Rounded;Length", PROP_3BUTTONS, PANEL_OBJ, {"tesselate.png", "round.png", "round.png"}},
        {3, "Linear;Approx;Full", PROP_3BUTTONS, PANEL_OBJ, {"linear.png", "linear.png", "linearmesh.png"}},
        {4, "Duplicate;Detach;Optimize", PROP_3BUTTONS, PANEL_OBJ, {"dup.png", "detach.png", "optim.png"}},
        {5, "Center;Bound;Apply", PROP_3BUTTONS, PANEL_OBJ, {"center.png", "center.png", "apply.png"}},
        {6, "RTPatch;Nurbs;Nurbs Low", PROP_3BUTTONS, PANEL_OBJ, {"round.png", "round.png", "round.png"}},
        {7, "Reduce;Reduce More", PROP_2BUTTONS, PANEL_OBJ, {"round.png", "round.png"}},
        {520, "Object specific", PROP_CSTEXT},
        {9, "Set Texture", PROP_BUTTON, PANEL_OBJ, {"tex.png"}},
        {522, "Between Two Objects", PROP_CSTEXT},
        {11, "Merge;Flatten", PROP_2BUTTONS, PANEL_SELPREV, {"merge.png", "flatten.png"}},
        {12, "Boolean Add;Boolean Sub", PROP_2BUTTONS, PANEL_SELPREV, {"add.png", "sub.png"}},
        {13, "Boolean Split", PROP_BUTTON, PANEL_SELPREV, {"split.png"}},
        {526, "Faces", PROP_CSTEXT},
        {15, "Delete", PROP_BUTTON, PANEL_SELECTFACES},
        {528, "Vertices", PROP_CSTEXT},
        {17, "Duplicate;Merge", PROP_2BUTTONS, PANEL_SELECTVERTEX},
        {530, "Selection", PROP_CSTEXT},
        {19, "Close Faces Selected", PROP_BUTTON, PANEL_OBJ},
        {532, "", PROP_SEPARATOR},
        {533, "Options for optimizations", PROP_CTEXT},
        {21, "Linearize Additionnals", PROP_BUTTON},
        {22, "Linearize Additionnals (no alpha)", PROP_BUTTON},
        {23, "Linearize Additionnals (no double)", PROP_BUTTON},
        {537, "", PROP_SEPARATOR},
        {27, "Dispatch Alpha Texture MapCoord", PROP_BUTTON, PANEL_WORLD | PANEL_ADDED},
        {28, "Dispatch Alpha Texture MapCoord 1/3", PROP_BUTTON, PANEL_WORLD | PANEL_ADDED},
    };
    return rows;
}

std::span<const ItemRow> MapperPaintingItems() {
    static constexpr ItemRow rows[] = {
        {512, "Painting", PROP_CSTEXT, PANEL_TABSTOP},
        {1, "Size+;Size-", PROP_2BUTTONS, PANEL_SPRAY, {"size+.png", "size-.png"}},
        {2, "Opacity+;Opacity-", PROP_2BUTTONS, PANEL_SPRAY, {"size+.png", "size-.png"}},
        {3, "Texture;BumpMap", PROP_SWITCH, PANEL_SPRAY, {"tex.png", "bump.png"}},
        {4, "Smooth BumpMap", PROP_BUTTON, PANEL_SPRAYBUMP},
        {31, "Brush Mania", PROP_CSTEXT},
        {46, "Force+;Force-", PROP_2BUTTONS, PANEL_OBJ, {"size+.png", "size-.png"}},
        {47, "Size+;Size-", PROP_2BUTTONS, PANEL_OBJ, {"size+.png", "size-.png"}},
        {45, "Angle+;Angle-", PROP_2BUTTONS, PANEL_OBJ},
        {48, "Slide+;Slide-", PROP_2BUTTONS, PANEL_OBJ, {"size+.png", "size-.png"}},
        {522, "", PROP_CTEXT},
        {33, "Symetry /X;Symetry /Y;Symetry /Z", PROP_3BUTTONS_CHECK, PANEL_OBJ},
        {524, "", PROP_CTEXT},
        {32, "Do not Create More Faces", PROP_BUTTON_CHECK, PANEL_OBJ, {"detach.png"}},
        {34, "Brushing with Joined Faces", PROP_BUTTON_CHECK, PANEL_OBJ},
        {57, "Brushing without Edges", PROP_BUTTON_CHECK, PANEL_OBJ},
        {59, "Brushing with Collapse", PROP_BUTTON_CHECK, PANEL_OBJ},
        {53, "Average Normal", PROP_BUTTON_CHECK, PANEL_OBJ, {"apply.png"}},
        {54, "Care Bounds", PROP_BUTTON_CHECK, PANEL_OBJ, {"round.png"}},
        {35, "Brushing with Slide", PROP_BUTTON_CHECK, PANEL_OBJ},
        {42, "Brushing with Twist", PROP_BUTTON_CHECK, PANEL_OBJ},
        {55, "Brushing Thickness", PROP_BUTTON_CHECK, PANEL_OBJ},
        {56, "Brushing with Forms", PROP_BUTTON_CHECK, PANEL_OBJ},
        {535, "Special", PROP_CTEXT},
        {58, "Brushing with Use of Object Replicate", PROP_BUTTON_CHECK, PANEL_OBJ},
        {37, "Fade", PROP_CTEXT},
        {38, "V:", PROP_SLIDER, PANEL_VOID, {}, {100, 0, 1000}},
        {36, "Normal;Square;Root Square", PROP_3BUTTONS_CHECK, PANEL_OBJ},
        {39, "Slide Fade", PROP_CTEXT},
        {40, "V:", PROP_SLIDER, PANEL_VOID, {}, {100, 0, 1000}},
        {41, "Normal;Square;Inverse", PROP_3BUTTONS_CHECK, PANEL_OBJ},
        {43, "Twist Scale", PROP_CTEXT},
        {44, "V:", PROP_SLIDER, PANEL_VOID, {}, {100, 0, 1000}},
        {49, "", PROP_CTEXT},
        {50, "Symetrize Object /X", PROP_BUTTON, PANEL_OBJ, {"apply.png"}},
        {51, "Symetrize Object /Y", PROP_BUTTON, PANEL_OBJ, {"apply.png"}},
        {52, "Symetrize Object /Z", PROP_BUTTON, PANEL_OBJ, {"apply.png"}},
        {549, "Mapper", PROP_CSTEXT},
        {6, "Zoom+;Zoom-", PROP_2BUTTONS, PANEL_MAPPEREDIT | PANEL_TABSTOP, {"zoom+.png", "zoom-.png"}},
        {7, "Fit;Plain;Merge", PROP_3BUTTONS, PANEL_MAPPEREDIT},
        {8, "Save Coo;Read Coo", PROP_2BUTTONS, PANEL_MAPPEREDIT},
        {9, "Apply Planar Mapping", PROP_BUTTON, PANEL_MAPPEREDIT},
        {10, "Duplicate Vertices", PROP_BUTTON, PANEL_MAPPEREDIT},
        {555, "Mapper Functions", PROP_CSTEXT},
        {12, "Automatic World Mapper", PROP_BUTTON, PANEL_OBJ},
        {13, "Automatic Object Mapper", PROP_BUTTON, PANEL_OBJ},
        {14, "Spherical Mapper", PROP_BUTTON, PANEL_OBJ},
        {15, "Cylindrical Mapper", PROP_BUTTON, PANEL_OBJ},
        {16, "Planar Mapper", PROP_BUTTON, PANEL_OBJ},
        {17, "Planar Mapper (Bounding Volume Fit)", PROP_BUTTON, PANEL_OBJ},
        {18, "Character Mapper", PROP_BUTTON, PANEL_OBJ},
        {19, "Painter Mapper", PROP_BUTTON, PANEL_OBJ},
        {20, "Object Projection Mapper", PROP_BUTTON, PANEL_OBJ},
        {21, "Dozozir Eruvizur", PROP_BUTTON, PANEL_OBJ},
        {566, "", PROP_SEPARATOR},
        {23, "/XZ;/YZ;/XY", PROP_3BUTTONS, PANEL_OBJ},
        {24, "90 degrees left;90 degrees right", PROP_2BUTTONS, PANEL_OBJ},
        {25, "Inverse X;Inverse Y", PROP_2BUTTONS, PANEL_OBJ},
        {28, "90 degrees left local;90 degrees right local", PROP_2BUTTONS, PANEL_OBJ},
        {29, "Inverse local X;Inverse local Y", PROP_2BUTTONS, PANEL_OBJ},
        {26, " x2 ; x4 ; x8 ", PROP_3BUTTONS, PANEL_OBJ},
        {27, " /2; y map /2 ", PROP_2BUTTONS, PANEL_OBJ},
        {30, "Adapt to Clamp", PROP_BUTTON, PANEL_OBJ},
        {575, "", PROP_SEPARATOR},
        {60, "Paint Object Texture Alpha Select", PROP_BUTTON_CHECK, PANEL_OBJ, {"tex.png"}},
    };
    return rows;
}

std::span<const ItemRow> AttributesItems() {
    static constexpr ItemRow rows[] = {
        {512, "Store Position", PROP_CSTEXT, PANEL_TABSTOP},
        {1, "Position 1;Position 2", PROP_2BUTTONS, PANEL_ADDED, {"one.png", "two.png"}},
        {2, "Position 3;Position 4", PROP_2BUTTONS, PANEL_ADDED, {"three.png", "four.png"}},
        {515, "Read Position", PROP_CSTEXT},
        {4, "Position 1;Position 2", PROP_2BUTTONS, PANEL_ADDED, {"one.png", "two.png"}},
        {5, "Position 3;Position 4", PROP_2BUTTONS, PANEL_ADDED, {"three.png", "four.png"}},
        {518, "Physic Links", PROP_CSTEXT},
        {7, "Static;Dynamic", PROP_2BUTTONS, PANEL_ADDED},
        {8, "Deformable;Deformable Wind", PROP_2BUTTONS, PANEL_ADDED},
        {521, "World Objects Attribs", PROP_CSTEXT},
        {10, "Empty;Plain;Exterior", PROP_3BUTTONS_CHECK, PANEL_WORLD},
        {523, "World Objects Additionnal Attribs", PROP_CSTEXT},
        {12, "Dynamic;Unbreakable;Fixed", PROP_3BUTTONS_CHECK, PANEL_ADDED},
        {13, "Glass;Anim", PROP_2BUTTONS_CHECK, PANEL_ADDED},
        {14, "Cube;Mesh;Full Mesh", PROP_3BUTTONS_CHECK, PANEL_ADDED},
        {15, "Toggle Env Mapping", PROP_BUTTON, PANEL_ADDED},
    };
    return rows;
}
