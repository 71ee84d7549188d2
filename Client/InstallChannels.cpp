#include "Client/InstallPanel.h"

#include "Client/BuildFiles.h"
#include "Client/Client.h"
#include "Client/InstallRecord.h"
#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "Core/Thread.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Platform/FileSystem.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace Hub
{

using nlohmann::json;

// What a box can show without a delay
constexpr size_t MOST_CHANNELS = 1000;
constexpr int LONGEST_NAME = 1000;

/// A worker's entry function: asks the service for its channels.
static std::shared_ptr<Object> VersionListThread(std::shared_ptr<Object> extra)
{
    const auto info = std::static_pointer_cast<InstallPanel::GetChannelsInfo>(extra);
    const json reply = AskBuildsService("getversions", { { "authtoken", info->token } });
    const json* list = FindMember(reply, "results");
    info->ok = list && list->is_array();
    info->channels.clear();
    if (!info->ok) return info;
    for (const json& entry : *list)
    {
        const json* member = FindMember(entry, "name");
        const String name = member ? String(*member) : String();
        if (info->channels.size() < MOST_CHANNELS && name.GetSize() <= LONGEST_NAME)
            info->channels.push_back({ name, ReadUnsigned(entry, "time").value_or(0) });
    }
    // What another client is about to install is neither incomplete nor left to the user.
    if (Platform::IsLocked(Core::GetDiskPath(ExtractDir(GetDownloadFolder())))) return info;
    const std::string folder = Core::GetDiskPath(InstallRecord().GetFolder());
    const bool iswaiting = FileType(InstallRecord::GetNextPath(), 0) == 1; // for the user to run the script
    info->isincomplete = iswaiting || (!folder.empty() && BuildFiles::IsAnyMissing(folder));
    return info;
}

void InstallPanel::RequestChannels()
{
    if (versionsthread || GetStoredToken().empty()) return;
    const auto info = std::make_shared<GetChannelsInfo>();
    info->token = GetStoredToken();
    versionsthread = CreateThread(VersionListThread, info);
}

bool InstallPanel::CollectChannels()
{
    if (!versionsthread || versionsthread->GetState() != Thread::FINISHED) return false;
    const auto thread = std::exchange(versionsthread, nullptr);
    const auto result = std::dynamic_pointer_cast<GetChannelsInfo>(thread->GetResult());
    if (result && result->token != GetStoredToken()) return RequestChannels(), false; // another account's
    if (result) CheckForUpdate(*result);
    return result && result->ok;
}

bool InstallPanel::StartChannelsRequest()
{
    CollectChannels(); // what was asked for earlier
    RequestChannels();
    if (versionsthread) versionsthread->Wait(ReplyPatience);
    return CollectChannels();
}

void InstallPanel::RefreshChannels()
{
    constexpr uint64_t SHORTEST_INTERVAL = 3000; // milliseconds
    const uint64_t now = Millisecs();
    const bool istoosoon = lastversionsrequest != 0 && now - lastversionsrequest < SHORTEST_INTERVAL;
    if (versionsthread || istoosoon) return;
    lastversionsrequest = now;
    RequestChannels();
}

bool InstallPanel::RequestVersions()
{
    channels.clear();
    const auto info = std::make_shared<GetChannelsInfo>();
    info->token = GetStoredToken();
    if (info->token.empty()) return false;
    VersionListThread(info);
    channels = info->channels;
    return true;
}

void InstallPanel::CheckForUpdate(const GetChannelsInfo& result)
{
    if (progresstimer) return; // a job runs
    if (!result.ok) return UpdateLayout();
    MergeClientSettings(); // another client may have installed a build
    channels = result.channels;
    FillChannelBox();
    const auto isinstalled = [name = GetInstalledChannel()](const Channel& channel) { return channel.name == name; };
    const auto installed = std::find_if(channels.rbegin(), channels.rend(), isinstalled);
    if (installed == channels.rend()) return UpdateLayout();
    updateavailable = IsInstalled() && (installed->time > GetInstalledTime() || result.isincomplete);
    ShowIdle(updateavailable);
    UpdateMarker();
}

/// Keeps what was selected. An installed build's channel comes before that, the service's own choice after it.
void InstallPanel::FillChannelBox()
{
    const int selected = channelbox->GetSelectedItem();
    WString name = selected < 0 ? WString(DefaultChannel) : channelbox->GetItemText(selected);
    if (IsInstalled()) name = GetInstalledChannel();
    std::vector<WString> names, shown;
    for (const Channel& channel : channels) names.push_back(channel.name);
    for (int i = 0; i < channelbox->CountItems(); ++i) shown.push_back(channelbox->GetItemText(i));
    if (selected >= 0 && shown[selected] == name && shown == names) return; // an open list would lose its place
    channelbox->ClearItems();
    for (const Channel& channel : channels)
        channelbox->AddItem(channel.name, channel.name == name || channelbox->CountItems() == 0);
    channels.empty() ? installbutton->Disable() : installbutton->Enable();
}

/// An available update marks the page's entry in the side panel, in another colour while another page is shown.
void InstallPanel::UpdateMarker()
{
    const bool selected = Pages.side->selected == 0;
    const auto& marker = Pages.side->markers.front();
    marker->SetColor(page->GetColor(selected ? WIDGETCOLOR_SELECTION : WIDGETCOLOR_HIGHLIGHT));
    marker->SetHidden(!selected && !updateavailable);
}

}
