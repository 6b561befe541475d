#include "engine/shader/built_in_functions.h"

#include <algorithm>
#include <string>
#include <unordered_map>

namespace {

constexpr auto pixel = TextureReading::Pixel;
constexpr auto pixelLevel0 = TextureReading::PixelLevel0;
constexpr auto vertexLevel0 = TextureReading::VertexLevel0;
constexpr auto none = TextureReading::None;
constexpr auto parameters = ArgumentCheck::Parameters;

// Names with a point stand for their variants.
constexpr BuiltInFunction builtInFunctions[] = {
    // Textures. "half" textures hold -1 to 1, "half16" ones a number of 16 bits in two channels.
    {"sample samplesecondary", 2, 4, "", "$s0{$1.xy}", pixel},
    {"sample.", 2, 0, "", "$s0{$1.xy}.@", pixel},
    {"sampleLOD", 2, 4, "", "$s0{$1.xy}", pixelLevel0},
    {"sampleVS samplesecondaryVS", 2, 4, "", "$s0{$1.xy}", vertexLevel0},
    {"samplehalf", 2, 4, "", "$t = $s0{$1.xy};\nfloat4( 2.0f * $t.xyz - 1.0f , $t.w )", pixel},
    {"samplehalf.", 2, 4, "", "$t = $s0{$1.xy};\n$t.@ = 2.0f * $t.@ - 1.0f;\n$t", pixel},
    {"sampleVShalf.", 2, 4, "", "$t = $s0{$1.xy};\n$t.@ = 2.0f * $t.@ - 1.0f;\n$t", vertexLevel0},
    {"samplesecondaryhalf", 2, 4, "", "2.0f * $s0{$1.xy} - 1.0f", pixel},
    {"sampleVShalf samplesecondaryVShalf", 2, 4, "", "2.0f * $s0{$1.xy} - 1.0f", vertexLevel0},
    {"samplehalf16 samplesecondaryhalf16", 2, 4, "",
     "$t = $s0{$1.xy};\nfloat4( 2.0f * $t.x - 1.0f , 2.0f*(255.0f * $t.z + $t.y)/255.0f - 1.0f , "
     "0.0f , 0.0f )",
     pixel},
    {"sampleVShalf16 samplesecondaryVShalf16", 2, 4, "",
     "$t = $s0{$1.xy};\nfloat4( 2.0f * $t.x - 1.0f , 2.0f*(255.0f * $t.z + $t.y)/255.0f - 1.0f , "
     "0.0f , 0.0f )",
     vertexLevel0},
    // At a texel, with the size of one as the last argument.
    {"sampleVSOffset", 3, 4, "", "$s0{($1.xy + 0.5f) * $2.xy}", vertexLevel0},
    {"sampleVSOffsetClamp", 3, 4, "", "$s0{saturate( ($1.xy + 0.5f) * $2.xy )}", vertexLevel0},
    // One channel of the four texels around a place.
    {"gatherRed gatherGreen gatherBlue", 2, 4, "",
     "$t = $[SIZETEX];\n$u.xy = floor( $1.xy * $t.xy );\n"
     "float4( $s0{($u.xy + float2(-0.5f,0.5f)) * $t.zw}.@ , "
     "$s0{($u.xy + float2(0.5f,0.5f)) * $t.zw}.@ , "
     "$s0{($u.xy + float2(0.5f,-0.5f)) * $t.zw}.@ , "
     "$s0{($u.xy + float2(-0.5f,-0.5f)) * $t.zw}.@ )",
     pixel},
    {"fsrEASU", 1, 4, "",
     "$t.xy = $[SIZETEX].xy;\n$t.zw = $[SIZEDEST].xy;\n"
     "FsrEasuCon($t.x,$t.y,$t.x,$t.y,$t.z,$t.w);\n"
     "float4( FsrEasuF( floor( $0.xy * $t.zw ) ) , 1.0f )"},
    {"fsrRCAS", 2, 4, "",
     "FsrRcasCon($0.x);\nfloat4( FsrRcasF( floor( $1.xy * $[SIZEDEST].xy ) ) , 1.0f )"},

    // Products
    {"mul_x2", 2, 0, "", "2.0f * $0 * $1"},
    {"mul_x4", 2, 0, "", "4.0f * $0 * $1"},
    {"mul_sat", 2, 0, "", "saturate( $0 * $1 )"},
    {"mul", 2, 0, "", "$0 * $1"},
    {"reciprocal rcp", 1, 1, "", "1.0f / $0.w"},
    {"dot_sat", 2, 1, "", "saturate( dot( $0.xyz , $1.xyz ) )"},
    {"dotofbx2 dotbx2", 2, 1, "", "4.0f * dot( $0.xyz - 0.5f , $1.xyz - 0.5f )"},
    {"dot", 2, 1, "", "dot( %0 , %1 )"},
    {"^", 2, 4, "", "float4( cross( $0.xyz , $1.xyz ) , 0.0f )"},
    {"dot4", 2, 1, "", "dot( $0 , $1 )"},
    {"equation", 2, 1, "", "-dot( $0 , $1 )"},
    {"plane", 2, 1, "", "dot( $0 , $1 )"},
    {"scale", 2, 4, "", "float4( $0.xyz * $1.xyz , 1.0f )"},
    {"load", 1, 4, "", "float4( $0.xyz , 1.0f )"},
    {"coord frc lit", 1, 0, "", "$0"},

    // Lengths and directions
    {"normalise normalize", 1, 4, "", "float4( normalize( $0.xyz ) , 0.0f )"},
    {"norme norm", 1, 1, "", "length( $0 )"},
    {"normecarree", 1, 1, "", "$0.x*$0.x + $0.y*$0.y + $0.z*$0.z"},
    {"inv", 1, 1, "", "1.0f / length( $0.xyz )"},
    {"HalfScale", 1, 4, "", "float4( $0.xyz * 2.0f - 1.0f , 0.0f )", none, parameters},
    {"HalfScaleNormalize HalfScaleNorm", 1, 4, "", "float4( normalize( $0.xyz - 0.5f ) , 0.0f )",
     none, parameters},
    {"reflect", 2, widthOfArguments, "", "reflect( $0 , $1 )"},
    {"refract", 3, widthOfArguments, "", "refract( $0 , $1 , $2.x )"},
    {"tgt tangent", 2, 4, "",
     "$t.xyz = cross( - $0.xyz , $1.xyz );\n"
     "$u.xyz = cross( float3(0.0f,$0.z,$0.y) , $1.xyz );\n"
     "float4( length( $t.xyz ) < length( $u.xyz ) ? $u.xyz : $t.xyz , 0.0f )"},

    // Numbers
    {"bx2", 1, 0, "", "2.0f * ( $0 - 0.5f )"},
    {"fractionnal frac fract", 1, 0, "x", "frac( $0 )"},
    {"cmp compare", 3, 0, "", "*$t.# = $0.# >= 0.0f ? $1.# : $2.#;\n$t"},
    {"sge", 2, 0, "", "*$t.# = $0.# >= $1.# ? 1.0f : 0.0f;\n$t"},
    {"slt", 2, 0, "", "*$t.# = $0.# < $1.# ? 1.0f : 0.0f;\n$t"},
    {"mix_sat lerp_sat", 3, 0, "", "saturate( lerp( $0 , $1 , $2 ) )"},
    {"mix lerp", 3, 0, "", "lerp( $0 , $1 , $2 )"},
    {"smoothstep", 3, 0, "",
     "$t = saturate( ( $2 - $0 ) / ( $1 - $0 ) );\n$t * $t * ( 3.0f - 2.0f * $t )"},
    {"max", 2, 0, "x", "max( $0 , $1 )"},
    {"min", 2, 0, "x", "min( $0 , $1 )"},
    {"clamp", 3, 0, "x", "clamp( $0 , $1 , $2 )"},
    {"sat saturate", 1, 0, "x", "saturate( $0 )"},
    {"borderize", anyArguments, 0, "", "clamp( $d , 0.0001f , 0.9999f )"},
    {"pow", 2, 0, "0", "pow( abs($0) , $1 )"},
    {"log2", 1, 0, "x", "log2( $0 )"},
    {"log", 1, 0, "x", "log( $0 )"},
    {"exp2", 1, 0, "x", "exp2( $0 )"},
    {"exp", 1, 0, "x", "exp( $0 )"},
    {"abs", 1, 0, "x", "abs( $0 )"},
    {"mod", 2, 0, "", "$0 - $1 * trunc( $0 / $1 )"},
    {"floor", 1, 0, "x", "floor( $0 )"},
    {"trunc", 1, 0, "x", "trunc( $0 )"},
    {"round", 1, 0, "x", "round( $0 )"},
    {"degrees", 1, 0, "x", "degrees( $0 )"},
    {"radians", 1, 0, "x", "radians( $0 )"},
    {"rsq", 1, 0, "", "1.0f / sqrt( $0 )"},
    {"rsqrt", 1, 0, "x", "rsqrt( $0 )"},
    {"sqrt", 1, 0, "x", "sqrt( $0 )"},
    {"atan2", 2, 0, "", "atan2( $0 , $1 )"},
    {"atan", 1, 0, "", "atan( $0 )"},
    {"tan", 1, 0, "x", "tan( $0 )"},
    {"asin", 1, 0, "x", "asin( $0 )"},
    {"sin", 1, 0, "x", "sin( $0 )"},
    {"acos", 1, 0, "x", "acos( $0 )"},
    {"cos", 1, 0, "x", "cos( $0 )"},

    // How much a value of the pixel program changes to the next pixel, to the side and up or down.
    {"ddx", 1, 0, "", "ddx( $0 )"},
    {"ddy", 1, 0, "", "ddy( $0 )"},

    // The light that reaches a distance: all of it up to the range's y, none beyond its x.
    {"FallOffRangeNorm", 1, 1, "z",
     "$d.w = length( $d.xyz );\n"
     "$d.w < $0.y ? 1.0f : $d.w > $0.x ? 0.0f : ( $0.x - $d.w ) * $0.z",
     none, parameters},
    {"FallOffRange", 1, 1, "z", "$d.w < $0.y ? 1.0f : $d.w > $0.x ? 0.0f : ( $0.x - $d.w ) * $0.z",
     none, parameters},
    {"FallOffRangeValue", 2, 1, "z",
     "$0.x < $1.y ? 1.0f : $0.x > $1.x ? 0.0f : ( $1.x - $0.x ) * $1.z", none, parameters},
    {"CompleteFallOffRangeValue", 3, 0, "",
     "$t.x = $0.x > $1.y ? ( $0.x > $1.x ? 0.0f : ( $1.x - $0.x ) * $1.z ) : 1.0f;\n"
     "$2 = $2 * $t.x;\n",
     none, parameters},
    {"CompleteFallOffRange", 2, 0, "",
     "$t.x = $d.w > $0.y ? ( $d.w > $0.x ? 0.0f : ( $0.x - $d.w ) * $0.z ) : 1.0f;\n"
     "$1 = $1 * $t.x;\n",
     none, parameters},

    // Between two positions or normals, then through a matrix.
    {"normal_interpolation", 5, 4, "",
     "mul( float4( $0.xyz * $2.xyz + $1.xyz * $3.xyz , 0.0f) , $4 )", none, parameters},
    {"interpolation", 5, 4, "", "mul( float4( $0.xyz * $2.xyz + $1.xyz * $3.xyz , 1.0f) , $4 )",
     none, parameters},
    {"normal_interpolate_base", 3, 4, "", "float4( ($1.xyz - $0.xyz) * $2.xyz + $0.xyz , 0.0f )",
     none, parameters},
    {"normal_interpolate", 4, 4, "",
     "mul( float4( ($1.xyz - $0.xyz) * $2.xyz + $0.xyz , 0.0f) , $3 )", none, parameters},
    {"interpolate_base", 3, 4, "", "float4( ($1.xyz - $0.xyz) * $2.xyz + $0.xyz , 1.0f )", none,
     parameters},
    {"interpolate", 4, 4, "", "mul( float4( ($1.xyz - $0.xyz) * $2.xyz + $0.xyz , 1.0f) , $3 )",
     none, parameters},

    // Numbers of 16 and 32 bits in the channels of a colour; "signed" ones lie between -1 and 1.
    {"Value16ToRGB", 1, 4, "",
     "float4( frac( 255.0f * $0.x ) , floor( 255.0f * $0.x ) / 255.0f , 0.0f , 0.0f )"},
    {"Value16ToRGB.", 1, 2, "@",
     "float2( frac( 255.0f * $0.x ) , floor( 255.0f * $0.x ) / 255.0f )"},
    {"RGBToValue16", 1, 1, "", "(255.0f * $0.y + $0.x)/255.0f"},
    {"RGBToValue16.", 1, 1, "", "$t.xy = $0.@;\n(255.0f * $t.y + $t.x)/255.0f"},
    {"SignedValue16ToRGB", 1, 4, "",
     "$t.x = 0.5f * (1.0f + $0.x);\n"
     "float4( frac( 255.0f * $t.x ) , floor( 255.0f * $t.x ) / 255.0f , 0.0f , 0.0f )"},
    {"RGBToSignedValue16", 1, 1, "", "2.0f * ((255.0f * $0.y + $0.x)/255.0f) - 1.0f"},
    {"TwoValue16ToRGB", 2, 4, "",
     "$t.x = 0.5f + 0.5f * $0.x;\n$t.y = 0.5f + 0.5f * $1.x;\n"
     "float4( frac( 255.0f * $t.x ) , floor( 255.0f * $t.x ) / 255.0f , "
     "frac( 255.0f * $t.y ) , floor( 255.0f * $t.y ) / 255.0f )"},
    {"RGBToTwoValue16", 1, 4, "",
     "float4( 2.0f * ((255.0f * $0.y + $0.x)/255.0f) - 1.0f , "
     "2.0f * ((255.0f * $0.w + $0.z)/255.0f) - 1.0f , 0.0f , 0.0f )"},
    {"halfValue16ToRGB", 2, 4, "",
     "$t.x = 0.5f + 0.5f * $0.x;\n$t.y = 0.5f + 0.5f * $1.x;\n"
     "float4( $t.x , frac( 255.0f * $t.y ) , floor( 255.0f * $t.y ) / 255.0f , 1.0f )"},
    {"ValueToRGB", 1, 4, "",
     "$t = frac( $0.x * float4(256.0f*256.0f*256.0f, 256.0f*256.0f, 256.0f, 1.0f) );\n"
     "float4( $t.x , $t.yzw - $t.xyz * (1.0f/256.0f) )"},
    {"SignedValueToRGB", 1, 4, "",
     "$t = frac( 0.5f * (1.0f + $0.x) * "
     "float4(256.0f*256.0f*256.0f, 256.0f*256.0f, 256.0f, 1.0f) );\n"
     "float4( $t.x , $t.yzw - $t.xyz * (1.0f/256.0f) )"},
    {"RGBToValue", 1, 1, "",
     "dot( $0.xyzw , float4(1.0f/(256.0f*256.0f*256.0f), 1.0f/(256.0f*256.0f), 1.0f/256.0f, 1.0f) "
     ")"},
    {"RGBToSignedValue", 1, 1, "",
     "2.0f * dot( $0.xyzw , "
     "float4(1.0f/(256.0f*256.0f*256.0f), 1.0f/(256.0f*256.0f), 1.0f/256.0f, 1.0f) ) - 1.0f"},

    // A grid of 4 by 4 values: across and down from 0 to 1, then its four rows.
    {"Quarter", 6, 1, "",
     "$t = $1.x < 0.25f ? $2 : $1.x < 0.5f ? $3 : $1.x < 0.75f ? $4 : $5;\n"
     "$0.x < 0.25f ? $t.x : $0.x < 0.5f ? $t.y : $0.x < 0.75f ? $t.z : $t.w",
     none, parameters},
    {"QuarterInterpolate", 6, 1, "",
     "$t.x = $0.x < 0.333f ? $0.x/0.333f : $0.x < 0.666f ? ($0.x-0.333f)/0.333f : "
     "($0.x-0.666f)/0.334f;\n"
     "$t.y = $1.x < 0.333f ? $1.x/0.333f : $1.x < 0.666f ? ($1.x-0.333f)/0.333f : "
     "($1.x-0.666f)/0.334f;\n"
     "$u = $1.x < 0.333f ? lerp( $2 , $3 , $t.yyyy ) : $1.x < 0.666f ? "
     "lerp( $3 , $4 , $t.yyyy ) : lerp( $4 , $5 , $t.yyyy );\n"
     "$0.x < 0.333f ? lerp( $u.x , $u.y , $t.x ) : $0.x < 0.666f ? "
     "lerp( $u.y , $u.z , $t.x ) : lerp( $u.z , $u.w , $t.x )",
     none, parameters},
    // The same with soft steps, by the strength in the third argument.
    {"QuarterInterpolateSin", 7, 1, "",
     "$t.x = $0.x < 0.333f ? $0.x/0.333f : $0.x < 0.666f ? ($0.x-0.333f)/0.333f : "
     "($0.x-0.666f)/0.334f;\n"
     "$t.y = $1.x < 0.333f ? $1.x/0.333f : $1.x < 0.666f ? ($1.x-0.333f)/0.333f : "
     "($1.x-0.666f)/0.334f;\n"
     "$t.xy = $t.xy - $2.x * sin( $t.xy * 6.2831853f );\n"
     "$u = $1.x < 0.333f ? lerp( $3 , $4 , $t.yyyy ) : $1.x < 0.666f ? "
     "lerp( $4 , $5 , $t.yyyy ) : lerp( $5 , $6 , $t.yyyy );\n"
     "$0.x < 0.333f ? lerp( $u.x , $u.y , $t.x ) : $0.x < 0.666f ? "
     "lerp( $u.y , $u.z , $t.x ) : lerp( $u.z , $u.w , $t.x )",
     none, parameters},

    // Shading. A direction along a normal and the two tangents that the normal gives.
    {"RelativeToNormal", 2, 4, "",
     "$t.xyz = float3( $1.z , 0.0f , - $1.x );\n$u.xyz = float3( $1.y , - $1.x , 0.0f );\n"
     "$t.xyz = normalize( length( $t.xyz ) < length( $u.xyz ) ? $u.xyz : $t.xyz );\n"
     "float4( dot( $0.xyz , $t.xyz ) , dot( $0.xyz , cross( $1.xyz , $t.xyz ) ) , dot( $0 , $1 ) , "
     "0.0f )",
     none, parameters},
    {"EyePositionRelative", 3, 4, "",
     "$t.xyz = 1.0f - abs( $2.y ) < 0.025f ? float3( $2.y , - $2.x , 0.0f ) : "
     "float3( - $2.z , 0.0f , $2.x );\n"
     "$u.xyz = cross( $2.xyz , $t.xyz );\n$v.xyz = normalize( $0.xyzw - $1.xyzw ).xyz;\n"
     "float4( dot( $v.xyz , $t.xyz ) , dot( $v.xyz , $u.xyz ) , dot( $v.xyz , $2.xyz ) , 0.0f )",
     none, parameters},
    {"NormalReflection", 3, widthOfArguments, "", "normalize( 2.0f * $2 - normalize( $1 - $0 ) )",
     none, parameters},
    {"DisplacementOffset", 2, 2, "xy", "0.08f * ($0.w - 0.5f) * $1.xy", none, parameters},
    {"AddDisplacementOffset", 2, 2, "xy", "$d.xy + 0.08f * ($0.w - 0.5f) * float2( $1.x , - $1.y )",
     none, parameters},

    // Shadow maps and other secondary textures, in which y runs down. Outside of its window a map
    // tells nothing.
    {"ProcessShadowCoord", 1, 2, "xy",
     "float2(0.5f,0.5f) + float2(0.5f,0.5f * $[SecondarySign]) * $0.xy * ( 1.0f / $0.w )", none,
     parameters},
    {"ScaleToSecondary", 1, 2, "xy",
     "float2(0.5f,0.5f) + float2(0.5f,0.5f * $[SecondarySign]) * $0.xy", none, parameters},
    {"SecondarySign", anyArguments, 1, "", "$[SecondarySign]"},
    {"BoundsView", 1, 1, "w",
     "max( abs( $0.x - 0.5f ) , abs( $0.y - 0.5f ) ) > 0.499f || $0.z < 0.001f ? 0.0f : 1.0f", none,
     parameters},
    {"BoundsViewAffect", 1, 0, "",
     "*$t.# = max( abs( $0.x - 0.5f ) , abs( $0.y - 0.5f ) ) > 0.499f || $0.z < 0.001f ? 0.0f : "
     "$d.#;\n$t",
     none, parameters},
    {"BoundsViewIntegrate", 1, 0, "",
     "*$t.# = max( abs( $0.x - 0.5f ) , abs( $0.y - 0.5f ) ) > 0.499f || $0.z < 0.001f ? 1.0f : "
     "$d.#;\n$t",
     none, parameters},
    // 1 where the map has nothing in front of the depth, and where it tells nothing.
    {"CalculateShadowMappingIntegrate", 3, 1, "x",
     "$t.x = dot( $s2{$0.xy} , "
     "float4(1.0f/(256.0f*256.0f*256.0f), 1.0f/(256.0f*256.0f), 1.0f/256.0f, 1.0f) );\n"
     "max( abs( $0.x - 0.5f ) , abs( $0.y - 0.5f ) ) > 0.499f || $0.z < 0.001f || $1.x < $t.x ? "
     "1.0f : 0.0f",
     pixel, parameters},
    // 1 in the shadow.
    {"CalculateShadowMapping", 3, 1, "x",
     "$t.x = dot( $s2{$0.xy} , "
     "float4(1.0f/(256.0f*256.0f*256.0f), 1.0f/(256.0f*256.0f), 1.0f/256.0f, 1.0f) );\n"
     "max( abs( $0.x - 0.5f ) , abs( $0.y - 0.5f ) ) > 0.499f || $0.z < 0.001f || $1.x < $t.x ? "
     "0.0f : 1.0f",
     pixel, parameters},
    {"ConvertClipZ", 1, 0, "", "$0", none, ArgumentCheck::Syntax, "0.5f - 0.5f * $0"},

    {"getImpostorPosition", anyArguments, 4, "",
     "float4( $[iTexture1].xy , $[iTexture2].x , 1.0f )"},
    {"getImpostorRadius", anyArguments, 4, "", "float4( $[iTexture2].y , 0.0f , 0.0f , 0.0f )"},
};

using FunctionsByName = std::unordered_map<std::string_view, const BuiltInFunction*>;

FunctionsByName ByName() {
    FunctionsByName functions;
    for (const BuiltInFunction& function : builtInFunctions) {
        std::string_view names = function.name;
        while (!names.empty()) {
            const std::string_view name = names.substr(0, names.find(' '));
            functions[name] = &function;
            names.remove_prefix(std::min(name.size() + 1, names.size()));
        }
    }
    return functions;
}

} // namespace

const BuiltInFunction* FindBuiltInFunction(std::string_view name, bool hasVariant) {
    static const FunctionsByName functions = ByName();
    const auto found = functions.find(hasVariant ? std::string(name) + "." : std::string(name));
    return found == functions.end() ? nullptr : found->second;
}
