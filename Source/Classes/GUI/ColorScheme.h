#pragma once

#include "Core/String.h"
#include "Math/Vectors/Vec4.h"

#include <array>

namespace Corvane
{

/// What a widget's colour is for.
enum WidgetColor : int32_t
{
    WIDGETCOLOR_BACKGROUND = 0,
    WIDGETCOLOR_SUNKEN = 1,
    WIDGETCOLOR_RAISED = 2,
    WIDGETCOLOR_BORDER = 3,
    WIDGETCOLOR_FOREGROUND = 4,
    WIDGETCOLOR_SELECTION = 5,
    WIDGETCOLOR_HIGHLIGHT = 6,
    WIDGETCOLOR_SELECTEDTEXT = 7,
    WIDGETCOLOR_SLIDERARROW = 8,
    WIDGETCOLOR_SLIDERTRACK = 9,
    WIDGETCOLOR_SLIDERTRACKHOVERED = 10,
    WIDGETCOLOR_MENUBORDER = 11,
    WIDGETCOLOR_POPUP = 12,
};

/// One colour for each WidgetColor.
using ColorScheme = std::array<Vec4, 13>;

inline constexpr ColorScheme DEFAULT_COLOR_SCHEME = { {
    { 0.2f, 0.2f, 0.2f, 1 },
    { 0.125f, 0.125f, 0.125f, 1 },
    { 0.23f, 0.23f, 0.23f, 1 },
    { 0, 0, 0, 1 },
    { 1, 1, 1, 1 },
    { 0.16f, 0.4737255f, 1, 1 },
    { 0.36f, 0.36f, 0.36f, 1 },
    { 1, 1, 1, 1 },
    { 0.407f, 0.407f, 0.407f, 1 },
    { 0.4f, 0.4f, 0.4f, 1 },
    { 0.6f, 0.6f, 0.6f, 1.5f },
    { 0.2f, 0.2f, 0.2f, 1 },
    { 0.1f, 0.1f, 0.1f, 1 },
} };

/// A colour as files hold it, "#333333". Leading zeros become "0x": black is "#0x0". Alpha is left out.
String ColorToText(const Vec4& color);
Vec4 TextToColor(const String& text);

/// The scheme's colours by their names in files.
void SaveColors(const ColorScheme& scheme, nlohmann::json& json);

/// Colours that the object does not name as texts stay.
void LoadColors(ColorScheme& scheme, const nlohmann::json& json);

}
