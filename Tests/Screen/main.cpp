#include "Tests/Input.h"

#include <chrono>
#include <cstdlib>
#include <thread>

/// CorvaneScreen NAME: keeps a fresh picture of the screen in $CORVANE_SHOTS/NAME.png until it is told to stop.
int main(int count, char** arguments)
{
    if (count != 2) return EXIT_FAILURE;
    while (true)
    {
        std::this_thread::sleep_for(std::chrono::seconds(2));
        Input::Screenshot(arguments[1]);
    }
}
