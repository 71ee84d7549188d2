// Another program on the same screen, as the platform's tests have it.
#include "Tests/Platform/OtherProgram.cpp"
