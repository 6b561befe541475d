#pragma once

// The functions of the effect language, in one table. To add one, add its row; one that is nothing
// but a row needs no other code.
//
// The text gives the function's value in HLSL, after lines with temporary registers if it needs
// any. Without a value the function only changes its last argument.
//   $0 $1 ...     the arguments, each with as many components as the narrowest vector among them
//   %0 %1 ...     the same, of a vector without selector only three components
//   $0.xy         components of an argument as it is
//   $t $u $v      temporary registers, as wide as the arguments if the value is
//   $d            the destination, for functions that change it
//   $[Name]       what the effect calls so
//   $s0{place}    the texture that argument 0 numbers, sampled there
//   *$t.# = ...   a line for each component of the value
//   @             the letters of the variant, as in samplehalf.xy(0, c); the channel of a gather

#include <string_view>

enum class TextureReading {
    None,
    Pixel, // with the levels that the pass asks for
    PixelLevel0,
    VertexLevel0
};

// What a wrong number of arguments is reported as.
enum class ArgumentCheck { Syntax, Parameters };

constexpr int widthOfArguments = -1;
constexpr int anyArguments = -1; // the function reads none of them

struct BuiltInFunction {
    std::string_view name; // several with blanks between them
    int arguments = 1;
    // Components of the value; 0: as many as the arguments, or the variant's letters, but no more
    // than the destination takes; widthOfArguments: all of them, as each depends on all others.
    int width = 0;
    // Components that a single number, or a value of fewer components, goes to when the destination
    // has no selector. Empty: a number goes to all of them. "0": those that argument 0 selects if
    // the other is a number, else the first ones.
    std::string_view written;
    std::string_view text;
    TextureReading texture = TextureReading::None;
    ArgumentCheck check = ArgumentCheck::Syntax;
    std::string_view openGlText = {}; // where the value is another one there
};

// Null: there is none of this name and variant.
const BuiltInFunction* FindBuiltInFunction(std::string_view name, bool hasVariant);
