#pragma once

#include "Core/WString.h"

namespace Corvane
{

class Icon;
class Pixmap;

enum WidgetState : int32_t
{
    WIDGETSTATE_UNSELECTED = 0,
    WIDGETSTATE_SELECTED = 1,
    WIDGETSTATE_INDETERMINATE = -1,
};

/// An entry of a list box, a combo box, a tabber or a menu.
class WidgetItem : public Object
{
public:
    void ListHoldings(Holdings& holdings) const override;

    WString text;
    std::shared_ptr<Icon> icon;
    std::shared_ptr<Pixmap> pixmap;
    std::shared_ptr<Object> extra; // belongs to the application
    float iconscale = 1;
    WidgetState state = WIDGETSTATE_UNSELECTED;
};

}
