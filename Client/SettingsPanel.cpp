/*
 * Builds the settings page from the table BOXES and saves a choice as soon as its box is clicked.
 * BuildUI creates a checkbox for each row and stores it in the panel's field; ProcessEvent
 * compares the event's source with the same fields to find the setting. A further box therefore
 * takes a field and a row, but no new code in either method.
 */
#include "Client/SettingsPanel.h"

#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/Label.h"

#include <nlohmann/json.hpp>

namespace Hub
{

namespace
{

struct Box
{
    const char16_t* caption;
    // A pointer to a member, so the constant table can name a field before there is a panel;
    // this->*box.widget gives that of one panel.
    std::shared_ptr<Widget> SettingsPanel::*widget;
    const char* setting;
    bool standard; // while the setting is no boolean
};

constexpr Box BOXES[] = {
    { u"Create desktop shortcut", &SettingsPanel::shortcutbox, "addshortcut", true },
    { u"Allow usage analytics", &SettingsPanel::analyticsbox, "analyticsEnabled", true },
    { u"Run install scripts manually", &SettingsPanel::runscriptsbox, "manualRunScripts", false },
};

}

void SettingsPanel::BuildUI(int, int, int width, int height, const std::shared_ptr<Widget>& parent)
{
    container = CreatePanel(0, 0, width, height, parent);
    container->SetColor(0, 0, 0, 0);
    container->SetLayout(1, 1, 1, 1);
    CreateLabel(u"Settings", 0, 20, 200, 40, container)->SetFontScale(1.8f);
    signoutbutton = CreateButton(u"Sign out", 0, 200, 110, 32, container);
    int y = 80;
    for (const Box& box : BOXES)
    {
        auto& button = this->*box.widget = CreateButton(box.caption, 0, y, 300, 30, container, BUTTON_CHECKBOX);
        button->SetColor(1, 1, 1, 1, WIDGETCOLOR_BORDER);
        button->SetState(ReadBoolean(ClientSettings, box.setting).value_or(box.standard));
        Listen(EVENT_WIDGETACTION, button);
        y += 40;
    }
    const Vec4 sunken = container->GetColor(WIDGETCOLOR_SUNKEN) * 0.5f;
    for (const auto& kid : container->kids) kid->SetColor(sunken, WIDGETCOLOR_SUNKEN);
    container->SetHidden(true);
}

bool SettingsPanel::ProcessEvent(const Event& event)
{
    // A source that is none of the boxes changes nothing. Only the clicked member is handed on, so
    // the other settings keep what another client may have written.
    for (const Box& box : BOXES)
        if (event.source == this->*box.widget) ChangeClientSettings({ { box.setting, event.data == 1 } });
    return true;
}

}
