#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/Selections.h"
#include "Platform/Linux/X11/X11.h"

#include <algorithm>
#include <map>

namespace Corvane::Platform
{

namespace
{

struct Transfer
{
    Atom selection, form;
    SelectionFunction done;
    std::string contents;
    bool inparts = false;
};

std::map<Atom, Transfer> transfers; // by the property of the messenger that receives

void Finish(Atom property, bool successful)
{
    const auto found = transfers.find(property);
    const Transfer transfer = std::move(found->second);
    transfers.erase(found);
    transfer.done(successful ? &transfer.contents : nullptr);
}

}

Atom RequestSelection(const char* selection, const char* form, Time time, SelectionFunction done)
{
    // A late answer to an earlier question must not pass for this one's.
    static unsigned count = 0;
    const Atom property = GetAtom(("CORVANE_TRANSFER_" + std::to_string(count++ % 16)).c_str());
    XDeleteProperty(GetConnection(), GetMessenger(), property);
    const Transfer& transfer = transfers[property] = { GetAtom(selection), GetAtom(form), std::move(done), {}, false };
    XConvertSelection(GetConnection(), transfer.selection, transfer.form, property, GetMessenger(), time);
    return property;
}

size_t GetReceivedSize(Atom transfer)
{
    const auto found = transfers.find(transfer);
    return found == transfers.end() ? 0 : found->second.contents.size();
}

void CancelTransfer(Atom transfer)
{
    transfers.erase(transfer);
}

void HandleSelectionNotify(const XSelectionEvent& event)
{
    const auto found = std::find_if(transfers.begin(), transfers.end(),
                                    [&](const auto& transfer)
                                    {
                                        return event.property ? transfer.first == event.property
                                                              : transfer.second.selection == event.selection &&
                                                                    transfer.second.form == event.target;
                                    });
    if (found == transfers.end()) return;
    if (!event.property) return Finish(found->first, false); // refused
    const Property property = ReadProperty(GetMessenger(), event.property, true);
    if (property.type == GetAtom("INCR"))
    {
        found->second.inparts = true; // removing the property asked for the first part
        return;
    }
    found->second.contents.assign(property.bytes.begin(), property.bytes.end());
    Finish(event.property, property.format == 8);
}

void HandlePartReceived(const XPropertyEvent& event)
{
    const auto found = transfers.find(event.atom);
    if (found == transfers.end() || !found->second.inparts) return;
    const Property part = ReadProperty(GetMessenger(), event.atom, true);
    std::string& contents = found->second.contents;
    contents.append(part.bytes.begin(), part.bytes.end());
    if (part.bytes.empty() || contents.size() > MAXIMUM_PROPERTY) Finish(event.atom, part.bytes.empty());
}

}
