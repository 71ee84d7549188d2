#include "Client/Client.h"

#include <gtest/gtest.h>

#include <string_view>

/// With the argument "client" this program is the client itself, for tests that need a process of its own.
int main(int count, char** arguments)
{
    if (count == 2 && std::string_view(arguments[1]) == "client") return Hub::RunClient();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
