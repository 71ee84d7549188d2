#pragma once

#include "Client/UIElement.h"

namespace Hub
{

using namespace Corvane;

/// Three boxes for members of `ClientSettings`, and the button that signs out.
class SettingsPanel : public UIElement
{
public:
    bool ProcessEvent(const Event& event) override;

    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    std::shared_ptr<Widget> container;
    std::shared_ptr<Widget> signoutbutton; // the main loop answers it
    std::shared_ptr<Widget> shortcutbox;
    std::shared_ptr<Widget> analyticsbox;
    std::shared_ptr<Widget> runscriptsbox; // checked: the user runs the install scripts
};

}
