#pragma once

#include "Client/UIElement.h"

#include <array>

namespace Corvane
{
class Thread;
}

namespace Hub
{

using namespace Corvane;

/// The sign-in form, and the spinner that covers the window while a worker signs in.
class LoginPanel : public UIElement
{
public:
    bool ProcessEvent(const Event& event) override;

    /// Signs in with the stored token, else with what the fields hold.
    virtual void Login();
    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    void ActivateField(); ///< the one to type in next

    std::shared_ptr<Widget> form;
    std::shared_ptr<Widget> overlay;
    std::shared_ptr<Widget> emailfield;
    std::shared_ptr<Widget> passwordfield;
    std::shared_ptr<Widget> loginbutton;
    std::shared_ptr<Widget> lostpasswordlink;
    std::shared_ptr<Widget> createaccountlink;
    std::shared_ptr<Widget> spinner;
    std::shared_ptr<Thread> thread; // the running sign-in
    std::shared_ptr<Timer> logintimer;
    std::shared_ptr<Timer> spinnertimer;
    int spinnerframe = 0;
    std::array<std::shared_ptr<Icon>, 12> spinnericons;
    uint64_t lastspinnertick = 0;

private:
    void BuildForm(const std::shared_ptr<Widget>& parent);
    void BuildOverlay(const std::shared_ptr<Widget>& root);
    void PlaceSpinner();
    void TurnSpinner();
    void ShowProgress(bool show);
    void FinishLogin();
};

}
