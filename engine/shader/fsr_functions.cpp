#include "engine/shader/fsr_functions.h"

namespace {

// Texels around the place, f being the one at its upper left:
//     b c
//   e f g h
//   i j k l
//     n o
// Gathering takes the four texels around the corner to the upper left of a place. Places lie a
// quarter of a texel beyond their corner, because at 1600 columns rounding would move every third.
constexpr std::string_view easuText = R"(static float2 easuTexel;
static float2 easuScale;
void FsrEasuCon(float viewX,float viewY,float sizeX,float sizeY,float outputX,float outputY)
{
easuTexel = float2(1.0f/sizeX,1.0f/sizeY);
easuScale = float2(viewX/outputX,viewY/outputY);
}
void FsrEasuEdge(inout float2 dir,inout float len,float weight,float up,float left,float own,float right,float down)
{
float2 slope = float2(right - left,down - up);
float2 steepest = max(abs(float2(right - own,down - own)),abs(float2(own - left,own - up)));
float2 straight = clamp(abs(slope) / max(steepest,float2(0.00001f,0.00001f)),0.0f,1.0f);
dir = dir + slope * weight;
len = len + dot(straight,straight) * weight;
}
void FsrEasuTap(inout float3 sum,inout float weights,float2 offset,float2 dir,float2 stretch,float lobe,float3 color)
{
float2 v = float2(dot(offset,dir),dot(offset,float2(-dir.y,dir.x))) * stretch;
float d = min(dot(v,v),1.0f/lobe);
float window = lobe * d - 1.0f;
float base = 0.4f * d - 1.0f;
float weight = (1.5625f * base * base - 0.5625f) * window * window;
sum = sum + color * weight;
weights = weights + weight;
}
float3 FsrEasuF(float2 pixel)
{
float2 place = pixel * easuScale + 0.5f * easuScale - 0.5f;
float2 f0 = floor(place);
float2 p = place - f0;
float2 uv = (f0 + float2(1.25f,-0.75f)) * easuTexel;
float2 uvL = uv + float2(-1.0f,2.0f) * easuTexel;
float2 uvR = uv + float2(1.0f,2.0f) * easuTexel;
float2 uvD = uv + float2(0.0f,4.0f) * easuTexel;
float4 bcR = FSRGatherRed(uv);
float4 bcG = FSRGatherGreen(uv);
float4 bcB = FSRGatherBlue(uv);
float4 ijfeR = FSRGatherRed(uvL);
float4 ijfeG = FSRGatherGreen(uvL);
float4 ijfeB = FSRGatherBlue(uvL);
float4 klhgR = FSRGatherRed(uvR);
float4 klhgG = FSRGatherGreen(uvR);
float4 klhgB = FSRGatherBlue(uvR);
float4 onR = FSRGatherRed(uvD);
float4 onG = FSRGatherGreen(uvD);
float4 onB = FSRGatherBlue(uvD);
float4 bcL = 0.5f * (bcR + bcB) + bcG;
float4 ijfeL = 0.5f * (ijfeR + ijfeB) + ijfeG;
float4 klhgL = 0.5f * (klhgR + klhgB) + klhgG;
float4 onL = 0.5f * (onR + onB) + onG;
float2 dir = float2(0.0f,0.0f);
float len = 0.0f;
FsrEasuEdge(dir,len,(1.0f-p.x)*(1.0f-p.y),bcL.x,ijfeL.w,ijfeL.z,klhgL.w,ijfeL.y);
FsrEasuEdge(dir,len,p.x*(1.0f-p.y),bcL.y,ijfeL.z,klhgL.w,klhgL.z,klhgL.x);
FsrEasuEdge(dir,len,(1.0f-p.x)*p.y,ijfeL.z,ijfeL.x,ijfeL.y,klhgL.x,onL.w);
FsrEasuEdge(dir,len,p.x*p.y,klhgL.w,ijfeL.y,klhgL.x,klhgL.y,onL.z);
float size = dot(dir,dir);
dir = size < 1.0f/32768.0f ? float2(1.0f,0.0f) : dir / sqrt(size);
len = 0.25f * len * len;
float diagonal = 1.0f / max(abs(dir.x),abs(dir.y));
float2 stretch = float2(1.0f + (diagonal - 1.0f) * len,1.0f - 0.5f * len);
float lobe = 0.5f - 0.29f * len;
float3 f = float3(ijfeR.z,ijfeG.z,ijfeB.z);
float3 g = float3(klhgR.w,klhgG.w,klhgB.w);
float3 j = float3(ijfeR.y,ijfeG.y,ijfeB.y);
float3 k = float3(klhgR.x,klhgG.x,klhgB.x);
float3 sum = float3(0.0f,0.0f,0.0f);
float weights = 0.0f;
FsrEasuTap(sum,weights,float2(0.0f,-1.0f)-p,dir,stretch,lobe,float3(bcR.x,bcG.x,bcB.x));
FsrEasuTap(sum,weights,float2(1.0f,-1.0f)-p,dir,stretch,lobe,float3(bcR.y,bcG.y,bcB.y));
FsrEasuTap(sum,weights,float2(-1.0f,1.0f)-p,dir,stretch,lobe,float3(ijfeR.x,ijfeG.x,ijfeB.x));
FsrEasuTap(sum,weights,float2(0.0f,1.0f)-p,dir,stretch,lobe,j);
FsrEasuTap(sum,weights,float2(0.0f,0.0f)-p,dir,stretch,lobe,f);
FsrEasuTap(sum,weights,float2(-1.0f,0.0f)-p,dir,stretch,lobe,float3(ijfeR.w,ijfeG.w,ijfeB.w));
FsrEasuTap(sum,weights,float2(1.0f,1.0f)-p,dir,stretch,lobe,k);
FsrEasuTap(sum,weights,float2(2.0f,1.0f)-p,dir,stretch,lobe,float3(klhgR.y,klhgG.y,klhgB.y));
FsrEasuTap(sum,weights,float2(2.0f,0.0f)-p,dir,stretch,lobe,float3(klhgR.z,klhgG.z,klhgB.z));
FsrEasuTap(sum,weights,float2(1.0f,0.0f)-p,dir,stretch,lobe,g);
FsrEasuTap(sum,weights,float2(1.0f,2.0f)-p,dir,stretch,lobe,float3(onR.z,onG.z,onB.z));
FsrEasuTap(sum,weights,float2(0.0f,2.0f)-p,dir,stretch,lobe,float3(onR.w,onG.w,onB.w));
return clamp(sum / weights,min(min(f,g),min(j,k)),max(max(f,g),max(j,k)));
}
)";

constexpr std::string_view rcasText = R"(static float rcasSharpness;
void FsrRcasCon(float sharpness)
{
rcasSharpness = exp2(-sharpness);
}
float3 FsrRcasLoadF(float2 pixel)
{
return FSRSample((pixel + 0.5f) * SIZEDEST.zw).xyz;
}
float3 FsrRcasF(float2 pixel)
{
float3 up = FsrRcasLoadF(pixel + float2(0.0f,-1.0f));
float3 left = FsrRcasLoadF(pixel + float2(-1.0f,0.0f));
float3 own = FsrRcasLoadF(pixel);
float3 right = FsrRcasLoadF(pixel + float2(1.0f,0.0f));
float3 down = FsrRcasLoadF(pixel + float2(0.0f,1.0f));
float3 low = min(min(up,left),min(right,down));
float3 high = max(max(up,left),max(right,down));
float3 toLow = low / max(4.0f * high,float3(0.00001f,0.00001f,0.00001f));
float3 toHigh = (1.0f - high) / min(4.0f * low - 4.0f,float3(-0.00001f,-0.00001f,-0.00001f));
float3 lobes = max(-toLow,toHigh);
float lobe = max(-0.1875f,min(max(lobes.x,max(lobes.y,lobes.z)),0.0f)) * rcasSharpness;
return (lobe * (up + left + right + down) + own) / (4.0f * lobe + 1.0f);
}
)";

} // namespace

std::vector<std::string_view> FsrFunctionLines(FsrFunctions functions) {
    std::string_view text = functions == FsrFunctions::Easu   ? easuText
                            : functions == FsrFunctions::Rcas ? rcasText
                                                              : std::string_view();
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        lines.push_back(text.substr(0, text.find('\n')));
        text.remove_prefix(lines.back().size() + 1);
    }
    return lines;
}
