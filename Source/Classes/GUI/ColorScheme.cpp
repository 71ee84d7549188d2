/*
 * Converts colour schemes to JSON and back, with each colour as a text under its name. Saving and
 * loading walk the scheme by index through the same table of names, so they agree on the keys.
 */
#include "GUI/ColorScheme.h"

#include "Math/Math.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Corvane
{

// In the order of WidgetColor, as the place here is the index in the scheme. A missing name would
// leave a null pointer at the end.
static constexpr std::array<const char*, DEFAULT_COLOR_SCHEME.size()> COLOR_NAMES = {
    "background",         "sunken",     "raised",       "border",      "foreground",
    "selection",          "highlight",  "selectedText", "sliderArrow", "sliderTrack",
    "sliderTrackHovered", "menuBorder", "popup",
};

String ColorToText(const Vec4& color)
{
    // Clamped so that a value above 1 cannot spill into the next channel; 0.2 becomes 51, or 33 in
    // hex.
    const auto channel = [](float value) { return static_cast<uint64_t>(std::clamp(Round(value * 255.0f), 0, 255)); };
    return String("#") + Hex(channel(color.x) << 16 | channel(color.y) << 8 | channel(color.z)).Right(6);
}

Vec4 TextToColor(const String& text)
{
    const uint64_t value = Dec(text);
    // Cuts out one byte: 0x333333 shifted by 8 leaves 0x33, which is 51 / 255 = 0.2.
    const auto channel = [value](int shift) { return static_cast<float>(value >> shift & 255) / 255.0f; };
    return Vec4(channel(16), channel(8), channel(0), 1);
}

void SaveColors(const ColorScheme& scheme, nlohmann::json& json)
{
    for (size_t i = 0; i < scheme.size(); ++i) json[COLOR_NAMES[i]] = static_cast<std::string>(ColorToText(scheme[i]));
}

void LoadColors(ColorScheme& scheme, const nlohmann::json& json)
{
    for (size_t i = 0; i < scheme.size(); ++i)
    {
        const auto color = json.find(COLOR_NAMES[i]);
        if (color != json.end() && color->is_string()) scheme[i] = TextToColor(color->get<std::string>());
    }
}

}
