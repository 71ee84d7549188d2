#pragma once

#include "Core/WString.h"

#include <utility>

namespace Corvane
{

/// While it lives, runtime errors of its thread open no box: who made it asks the user himself.
class HeldErrorBox
{
public:
    HeldErrorBox() : outer(std::exchange(current, this)) {}
    HeldErrorBox(const HeldErrorBox&) = delete;
    ~HeldErrorBox() { current = outer; }

    static HeldErrorBox* GetCurrent() { return current; }

    WString text;  ///< of the last one's box
    WString place; ///< in the script that has failed

private:
    static inline thread_local HeldErrorBox* current = nullptr;
    HeldErrorBox* const outer;
};

/// As `RuntimeError`, but the box names this place in the script and not the one where it is by now.
[[noreturn]] void RuntimeErrorAt(const WString& place, const WString& message);

}
