#pragma once

namespace Corvane
{

/// Notes for the length of a scope that something runs, and tells whether it was running already.
///
///     const Reentry nested(running);
///     if (nested) return;
class Reentry
{
public:
    explicit Reentry(bool& running) : running(running), nested(running) { running = true; }
    Reentry(const Reentry&) = delete;
    ~Reentry() { running = nested; }
    explicit operator bool() const { return nested; }

private:
    bool& running;
    const bool nested;
};

}
