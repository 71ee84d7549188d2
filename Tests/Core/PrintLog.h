/*
 * Collects printed text for tests: a listener for print events appends each text to a list, and
 * GetLines copies that list out under a mutex, as other threads may print too.
 */
#pragma once

#include "Core/Event.h"

#include <mutex>
#include <vector>

namespace Corvane
{

/// What is printed while it lives. Keeps the lines from the output.
class PrintLog
{
public:
    PrintLog() { ListenEvent(EVENT_PRINT, nullptr, Append, lines); }

    std::vector<std::string> GetLines() const
    {
        std::lock_guard guard(lines->mutex);
        return lines->list;
    }

private:
    struct Lines : Object
    {
        std::mutex mutex;
        std::vector<std::string> list;
    };

    static bool Append(const Event& event, std::shared_ptr<Object> extra)
    {
        auto lines = std::static_pointer_cast<Lines>(extra);
        std::lock_guard guard(lines->mutex);
        lines->list.push_back(event.text.ToUtf8());
        return false;
    }

    // Shared because the listener gets it as its extra object; it is set before the constructor
    // body runs.
    std::shared_ptr<Lines> lines = std::make_shared<Lines>();
};

}
