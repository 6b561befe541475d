// Texts with numbers in them: the parameters are set one by one, then a format takes them.

#include "engine/game/script_fonts.h"
#include "engine/game/text_parameters.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/screen_points.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "platform/basics/utf8.h"

namespace {

int32_t ResetParameters(ScriptCall& call) {
    ThreadShare<TextParams>(call).textParams.clear();
    return 0;
}

int32_t AddParameter(const ScriptCall& call, const TextParam& param) {
    std::vector<TextParam>& params = ThreadShare<TextParams>(call).textParams;
    if (params.size() < maximumTextParams) { // scripts may go on adding without ever drawing
        params.push_back(param);
    }
    return static_cast<int32_t>(params.size());
}

int32_t AddWhole(ScriptCall& call) {
    return AddParameter(call, {.whole = call.Int(0)});
}

int32_t AddReal(ScriptCall& call) {
    return AddParameter(call, {.real = call.Float(0)});
}

int32_t AddText(ScriptCall& call) {
    return AddParameter(call, {.text = std::string(call.Text(0))});
}

std::string FormattedText(const ScriptCall& call) {
    return ToFontText(FormatTextParams(ThreadShare<TextParams>(call), call.Text(0)));
}

// The place is a part of the target's size.
template <TextAnchor anchor>
int32_t DrawFormatted(ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    const Vec2 place = {call.Float(1) * static_cast<float>(CurrentTargetWidth(device)),
                        call.Float(2) * static_cast<float>(CurrentTargetHeight(device))};
    DrawPlainText(*call.session, place, anchor, FormattedText(call), call.Float(6),
                  VectorFrom(call, 3));
    return 0;
}

int32_t DrawAtPoint(ScriptCall& call) {
    const ScreenPoint point = FindScreenPoint(DeviceOf(call), VectorFrom(call, 1), Mat4());
    if (point.distance > 0) {
        DrawPlainText(*call.session, {point.x, point.y}, TextAnchor::Middle, FormattedText(call),
                      call.Float(7), VectorFrom(call, 4));
    }
    return 0;
}

float DrawCharacter(ScriptCall& call) {
    return DrawScriptCharacter(*call.session, {call.Float(0), call.Float(1)},
                               static_cast<char>(call.Int(2)), call.Float(3), VectorFrom(call, 4));
}

constexpr ScriptHandler parameters[] = {
    {"resetTextParam", ResetParameters}, {"setiTextParam", AddWhole}, {"setcTextParam", AddWhole},
    {"setfTextParam", AddReal},          {"setsTextParam", AddText},
};

constexpr ScriptHandler draws[] = {
    {"drawTextParam", DrawFormatted<TextAnchor::Left>},
    {"drawCenteredTextParam", DrawFormatted<TextAnchor::Middle>},
    {"drawRightTextParam", DrawFormatted<TextAnchor::Right>},
    {"drawText3DParam", DrawAtPoint},
    {"drawCar", DrawCharacter},
};

} // namespace

void BindDrawingTextParameterFunctions(Session& session) {
    BindHandlers(session, parameters);
    BindHandlers(session, draws, Gate::Device);
}
