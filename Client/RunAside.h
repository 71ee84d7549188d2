#pragma once

#include "Core/Thread.h"

#include <chrono>
#include <future>

namespace Hub
{

/// Runs a function on a thread of its own. Unlike a `Thread`, nobody ever waits for it: the result may be dropped.
///
///     std::future<String> reply = RunAside([address] { return FetchUrl(address); });
///     ...
///     if (HasArrived(reply)) Show(reply.get());
///
/// After a failure the result is an empty one.
template<class F>
auto RunAside(F function)
{
    using Result = decltype(function());
    const auto promise = std::make_shared<std::promise<Result>>();
    std::future<Result> arrival = promise->get_future();
    const auto run = [promise, function = std::move(function)]
    {
        Result result{};
        try
        {
            result = function();
        }
        catch (...)
        {
            Corvane::PrintCaughtException();
        }
        promise->set_value(std::move(result));
    };
    if (!Corvane::Platform::Thread().Start(run)) promise->set_value({});
    return arrival;
}

template<class T>
bool HasArrived(const std::future<T>& result, int patience = 0)
{
    return result.valid() && result.wait_for(std::chrono::milliseconds(patience)) == std::future_status::ready;
}

}
