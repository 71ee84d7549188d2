#include "Client/Client.h"
#include "Client/InstallPanel.h"
#include "GUI/Widget.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string_view>

/// A client whose user is still signed in, presses a button when it is there, waits for the end and closes the window.
static int PressButton(std::string_view name)
{
    const auto until = [](const std::function<bool()>& condition)
    {
        while (!condition())
            if (const auto code = Hub::UpdateClient()) std::exit(*code);
    };
    if (const auto code = Hub::StartClient()) return *code;
    const auto& page = Hub::Pages.install;
    until([&] { return !Hub::ContentPanel->GetHidden() && !page->versionsthread; });
    const bool isinstalled = !page->installedpage->GetHidden();
    const auto& button = name == "uninstall" ? page->uninstallbutton
                         : isinstalled       ? page->updatebutton
                                             : page->installbutton;
    if (!button->GetHidden()) page->ProcessEvent(Corvane::Event(Corvane::EVENT_WIDGETACTION, button));
    until([&] { return !page->progresstimer && !page->versionsthread; });
    Corvane::EmitEvent(Corvane::EVENT_QUIT);
    until([] { return false; });
    return 0;
}

/// With the argument "client" this program is the client itself, for tests that need a process of its own. A further
/// one, "update" or "uninstall", is what its user does.
int main(int count, char** arguments)
{
    const bool isclient = count > 1 && std::string_view(arguments[1]) == "client";
    if (isclient) return count > 2 ? PressButton(arguments[2]) : Hub::RunClient();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
