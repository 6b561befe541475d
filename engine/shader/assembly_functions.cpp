#include "engine/shader/assembly_functions.h"

#include <algorithm>

namespace {

constexpr AssemblyFunction assemblyFunctions[] = {
    // Products
    {"mul_x2", "mul $d,$0,$1\nadd $d,$d,$d"},
    {"mul_x4", "mul $d,$0,$1\nadd $d,$d,$d\nadd $d,$d,$d"},
    {"mul_sat", "mul_sat $d,$0,$1"},
    {"mul", "mul $d,$0,$1"},
    {"reciprocal rcp", "rcp $d,$0.w"},
    {"/", "rcp $t,$1.w\nmul $d,$0,$t"},
    {"dot_sat", "dp3_sat $d,$0,$1"},
    {"dotofbx2 dotbx2",
     "sub $t,$0,$[zerocinq]\nsub $u,$1,$[zerocinq]\ndp3 $d,$t,$u\nadd $d,$d,$d\nadd $d,$d,$d"},
    {"dot", "dp3 $d,$0,$1"},
    {"^", "mul $t,$0.yzxw,$1.zxyw\nmad $d,-$0.zxyw,$1.yzxw,$t", "crs $d,$0,$1"},
    {"dot4", "dp4 $d,$0,$1", "dp3 $t,$0,$1\nmul $u,$0,$1\nadd $d,$t,$u.w"},
    {"equation", "dp4 $d,$0,-$1", "equation $d,$0,$1"},
    {"plane", "mov $t,$0\nmov $t.w,$[trigo_cst].z\ndp4 $d,$t,$1", "plane $d,$0,$1"},
    {"scale", "mul $d.xyz,$0,$1\nmov $d.w,$[trigo_cst].z"},
    {"load", "mov $d.xyz,$0\nmov $d.w,$[trigo_cst].z"},
    {"coord", "mov $d,$0"},
    {"lit", "lit $d,$0"},

    // Lengths and directions
    {"normalise normalize", "dp3 $t,$0,$0\nrsq $t,$t.w\nmul $d,$0,$t"},
    {"norme norm", "dp3 $t,$0,$0\nrsq $t,$t.w\nrcp $d,$t.w"},
    {"inv", "dp3 $t,$0,$0\nrsq $d,$t.w"},
    {"tgt tangent", "dp3 $t,$0,$1\nmad $d,-$t,$1,$0", "tgt $d,$0,$1"},

    // Numbers
    {"bx2", "add $t,$0,$0\nsub $d,$t,$[trigo_cst].z"},
    {"frc fractionnal frac fract", "frc $d,$0"},
    {"cmp compare", "cmp $d,$0,$1,$2"},
    {"sge", "sge $d,$0,$1"},
    {"slt", "slt $d,$0,$1"},
    {"mix_sat lerp_sat", "lrp_sat $d,$2,$0,$1"},
    {"mix lerp", "lrp $d,$2,$0,$1", "sub $t,$1,$0\nmul $t,$t,$2\nadd $d,$0,$t"},
    {"max", "max $d,$0,$1"},
    {"min", "min $d,$0,$1"},
    {"clamp", "max $d,$0,$1\nmin $d,$d,$2"},
    {"sat saturate", "mov_sat $d,$0"},
    {"log2", "log $d,$0.w"},
    {"exp2", "exp $d,$0.w"},
    {"pow", "log $t.x,$0.w\nmul $t.x,$t.x,$1.w\nexp $d,$t.x"},
    {"abs", "max $d,$0,-$0", "abs $d,$0"},
    {"floor", "frc $t,$0\nadd $d,$0,-$t", "trunc $d,$0"},
    {"rsq rsqrt", "rsq $d,$0.w"},

    // Series: x in $t.x, its powers in the other components
    {"atan",
     "mov $t.x,$0.x\nmul $t.y,$t.x,$t.x\nmul $t.z,$t.y,$t.x\nmul $t.w,$t.z,$t.y\n"
     "mul $t.y,$t.w,$t.y\nmad $t.x,$[trigo_cst4].x,$t.z,$t.x\n"
     "mad $t.x,$[trigo_cst4].y,$t.w,$t.x\nmad $d,$[trigo_cst4].z,$t.y,$t.x",
     "atan $d,$0"},
    {"asin",
     "mov $t.x,$0.x\nmul $t.y,$t.x,$t.x\nmul $t.z,$t.y,$t.x\nmul $t.w,$t.z,$t.y\n"
     "mul $t.y,$t.w,$t.y\nmad $t.x,$[trigo_cst2].x,$t.z,$t.x\n"
     "mad $t.x,$[trigo_cst2].y,$t.w,$t.x\nmad $d,$[trigo_cst2].z,$t.y,$t.x",
     "asin $d,$0"},
    {"acos",
     "mov $t.x,$0.x\nmul $t.y,$t.x,$t.x\nmul $t.z,$t.y,$t.x\nmul $t.w,$t.z,$t.y\n"
     "mul $t.y,$t.w,$t.y\nmad $t.x,$[trigo_cst2].x,$t.z,$t.x\n"
     "mad $t.x,$[trigo_cst2].y,$t.w,$t.x\nmad $t.x,$[trigo_cst2].z,$t.y,$t.x\n"
     "add $d,$[trigo_cst].y,-$t.x",
     "acos $d,$0"},
    // First brought into -pi to pi, then, where that gives the same, into half of it.
    {"sin",
     "add $t.x,$0.x,$[trigo_mod].x\nmul $t.x,$t.x,$[trigo_mod].y\nfrc $t.y,$t.x\n"
     "mad $t.x,$t.y,$[trigo_mod].z,-$[trigo_mod].x\nadd $t.y,$[trigo_mod].x,-$t.x\n"
     "min $t.x,$t.x,$t.y\nadd $t.y,-$[trigo_mod].x,-$t.x\nmax $t.x,$t.x,$t.y\n"
     "mul $t.y,$t.x,$t.x\nmul $t.z,$t.y,$t.x\nmul $t.w,$t.z,$t.y\n"
     "mad $t.x,-$[trigo_cst2].x,$t.z,$t.x\nmad $d,$[trigo_cst2].y,$t.w,$t.x",
     "sin $d,$0"},
    {"cos",
     "add $t.x,$0.x,$[trigo_mod].w\nmul $t.x,$t.x,$[trigo_mod].y\nfrc $t.y,$t.x\n"
     "mad $t.x,$t.y,$[trigo_mod].z,-$[trigo_mod].x\nadd $t.y,$[trigo_mod].x,-$t.x\n"
     "min $t.x,$t.x,$t.y\nadd $t.y,-$[trigo_mod].x,-$t.x\nmax $t.x,$t.x,$t.y\n"
     "mul $t.y,$t.x,$t.x\nmul $t.z,$t.y,$t.x\nmul $t.w,$t.z,$t.y\n"
     "mad $t.x,-$[trigo_cst2].x,$t.z,$t.x\nmad $d,$[trigo_cst2].y,$t.w,$t.x",
     "cos $d,$0"},
    {"tan",
     "add $t.x,$0.x,$[trigo_mod].x\nmul $t.x,$t.x,$[trigo_mod].y\nfrc $t.y,$t.x\n"
     "mad $t.x,$t.y,$[trigo_mod].z,-$[trigo_mod].x\nmul $t.y,$t.x,$t.x\nmul $t.z,$t.y,$t.x\n"
     "mul $t.w,$t.z,$t.y\nmul $t.y,$t.w,$t.y\nmad $t.x,$[trigo_cst3].x,$t.z,$t.x\n"
     "mad $t.x,$[trigo_cst3].y,$t.w,$t.x\nmad $d,$[trigo_cst3].z,$t.y,$t.x",
     "tan $d,$0"},

    // The pixel counts no more where the condition is 1.
    {"discard", "mov $t,-$0.x\ntexkill $t"},

    // A vector through a matrix, and between two positions or normals
    {"*4", "m4x4 $d,$0,$1"},
    {"*3", "m3x3 $d.xyz,$0,$1\nmov $d.w,$[trigo_cst].x", "m3x3 $d,$0,$1"},
    {"interpolation", "mul $t,$0,$2\nmad $t,$1,$3,$t\nmov $t.w,$[trigo_cst].z\nm4x4 $d,$t,$4",
     "mul $t,$0,$2\nmul $u,$1,$3\nadd $t,$t,$u\nmov $t.w,$[trigo_cst].z\nm4x4 $d,$t,$4"},
    {"normal_interpolation",
     "mul $t,$0,$2\nmad $t,$1,$3,$t\nm3x3 $d.xyz,$t,$4\nmov $d.w,$[trigo_cst].x",
     "mul $t,$0,$2\nmul $u,$1,$3\nadd $t,$t,$u\nm3x3 $d,$t,$4"},
    {"interpolate_base", "sub $t,$1,$0\nmad $d,$t,$2,$0\nmov $d.w,$[trigo_cst].z",
     "sub $t,$1,$0\nmul $t,$t,$2\nadd $d,$0,$t\nmov $d.w,$[trigo_cst].z"},
    {"normal_interpolate_base", "sub $t,$1,$0\nmad $d,$t,$2,$0\nmov $d.w,$[trigo_cst].x",
     "sub $t,$1,$0\nmul $t,$t,$2\nadd $d,$0,$t\nmov $d.w,$[trigo_cst].x"},
    {"interpolate", "sub $t,$1,$0\nmad $t,$t,$2,$0\nmov $t.w,$[trigo_cst].z\nm4x4 $d,$t,$3",
     "sub $t,$1,$0\nmul $t,$t,$2\nadd $t,$0,$t\nmov $t.w,$[trigo_cst].z\nm4x4 $d,$t,$3"},
    {"normal_interpolate",
     "sub $t,$1,$0\nmad $t,$t,$2,$0\nm3x3 $d.xyz,$t,$3\nmov $d.w,$[trigo_cst].x",
     "sub $t,$1,$0\nmul $t,$t,$2\nadd $t,$0,$t\nm3x3 $d,$t,$3"},
};

} // namespace

const AssemblyFunction* FindAssemblyFunction(std::string_view name) {
    const auto has = [&](const AssemblyFunction& function) {
        std::string_view names = function.name;
        while (!names.empty()) {
            const std::string_view each = names.substr(0, names.find(' '));
            if (each == name) {
                return true;
            }
            names.remove_prefix(std::min(each.size() + 1, names.size()));
        }
        return false;
    };
    const auto found = std::ranges::find_if(assemblyFunctions, has);
    return found == std::end(assemblyFunctions) ? nullptr : &*found;
}
