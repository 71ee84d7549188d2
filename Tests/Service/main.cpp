#include "WebService.h"

#include <csignal>
#include <cstdlib>
#include <iostream>
#include <stdexcept>

/// At the same address each time, when it is free: a client stays signed in only there.
static std::unique_ptr<WebService> StartService(const ServiceContent& content, int port)
{
    try
    {
        return std::make_unique<WebService>(content, port);
    }
    catch (const std::runtime_error&)
    {
        return std::make_unique<WebService>(content);
    }
}

/// CorvaneService SCRIPTRUNNER [PORT]: serves the demo until it is told to stop. Its first line is the address.
int main(int count, char** arguments)
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr); // before the service's threads start

    const ServiceContent content = MakeDemoContent(count > 1 ? arguments[1] : "CorvaneScript");
    const auto service = StartService(content, count > 2 ? std::atoi(arguments[2]) : 48125);
    std::cout << service->GetAddress() << std::endl;
    for (const auto& account : content.accounts)
        std::cout << "Account: " << account.email << ", password: " << account.password << std::endl;

    int signal = 0;
    sigwait(&signals, &signal);
    return 0;
}
