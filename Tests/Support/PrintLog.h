#pragma once

#include "Core/Event.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace Corvane
{

/// What is printed while it lives. Keeps the lines from the output.
class PrintLog
{
public:
    static constexpr const char* LINK_ERROR = "Failed to link shader:";

    PrintLog() { ListenEvent(EVENT_PRINT, nullptr, Append, lines); }

    std::vector<std::string> GetLines() const
    {
        std::lock_guard guard(lines->mutex);
        return lines->list;
    }

    /// The lines that begin with "Error: ", and the one of a shader that does not link.
    std::vector<std::string> GetErrors() const
    {
        std::vector<std::string> errors = GetLines();
        std::erase_if(errors, [](const std::string& line)
                      { return !line.starts_with("Error: ") && !line.starts_with(LINK_ERROR); });
        return errors;
    }

    /// How many lines hold this text.
    int Count(const std::string& text) const
    {
        const auto holds = [&](const std::string& line) { return line.find(text) != std::string::npos; };
        return static_cast<int>(std::ranges::count_if(GetLines(), holds));
    }

    void Clear()
    {
        std::lock_guard guard(lines->mutex);
        lines->list.clear();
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

    std::shared_ptr<Lines> lines = std::make_shared<Lines>();
};

}
