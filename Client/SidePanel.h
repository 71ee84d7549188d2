#pragma once

#include "Client/UIElement.h"

#include <nlohmann/json_fwd.hpp>

#include <future>

namespace Hub
{

using namespace Corvane;

/// The left column: who is signed in, and the entries that switch the pages.
class SidePanel : public UIElement
{
public:
    bool ProcessEvent(const Event& event) override;

    virtual void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    /// For the next page of the content. Its icon has the caption as its name.
    void AddEntry(const WString& caption);

    /// Shows a profile as the web service gives it; null when nobody is signed in. The photo follows later.
    virtual void UpdateProfile(const nlohmann::json& user);

    int selected = 0;
    std::shared_ptr<Widget> container;
    std::shared_ptr<Widget> photo;
    std::shared_ptr<Widget> namelabel;
    std::shared_ptr<Widget> accountlabel;
    std::vector<std::shared_ptr<Widget>> entries; // one for each page
    std::vector<std::shared_ptr<Widget>> markers; // one for each entry, at its left
    WString profileurl;
    std::shared_ptr<Timer> phototimer; // exists while a photo is on its way

private:
    void ShowPhoto(const std::shared_ptr<Pixmap>& pixmap);
    void RequestPhoto(const WString& address);
    void CollectPhoto();
    void SelectPage(int index);

    std::future<std::shared_ptr<Pixmap>> comingphoto;
    uint64_t photorequest = 0; // when it was asked for, in Millisecs
};

}
