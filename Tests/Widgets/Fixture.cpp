// The widgets' tests stand on the window and the probes of the GUI's.
#include "Tests/GUI/Fixture.cpp"
