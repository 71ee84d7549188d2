#pragma once

#include "Core/Object.h"

namespace Corvane
{

/// A repeating timer whose ticks arrive in the event queue as `EVENT_TIMERTICK`.
///
///     auto timer = CreateTimer(50);
///     while (timer->ticks < 10) WaitEvent();
///
/// Ticks are merged: a slow consumer finds one waiting, never a backlog. A timer that ticks for a script's function or
/// component needs no other owner. Timers belong to the main thread.
class Timer : public Object
{
public:
    ~Timer() override;

    int64_t Tick(); ///< counts one, for the platform

    /// Ends the ticks; one that is already waiting is taken back too.
    void Stop();

    void Dropped() override;
    void ListHoldings(Holdings& holdings) const override;
    static void BindClass(lua_State* L);

    int64_t ticks = 0;
    int interval = 0; // milliseconds

private:
    friend std::shared_ptr<Timer> CreateTimer(int milliseconds);
    bool CallsScripts() const;

    int id = -1;           // the platform's timer, -1 when it does not run
    bool byscript = false; // one has made it, not a widget
    LuaObject self;        // while it runs for a script that has dropped it
};

/// Empty when there is no display.
std::shared_ptr<Timer> CreateTimer(int milliseconds);

namespace Core
{

/// Holds a loop to a steady number of passes a second.
///
///     auto clock = CreateClock(60);
///     while (running) { Draw(); clock->Update(60); }
///
/// It waits by spinning, which keeps frames steady to a fraction of a millisecond. After a stall of more than 1.3
/// frames the schedule starts anew, so that no burst of frames follows.
class Clock : public Object
{
public:
    explicit Clock(int frequency) : frequency(frequency) {}

    void Update(int frequency); ///< passes a second; 0 or less does not wait. While it is paused it only waits
    void Update();              ///< with the last frequency, paused or not

    uint64_t GetTime() const { return static_cast<uint64_t>(time); } ///< that this frame was due, in milliseconds

    /// Milliseconds from the first pass to this one, without the pauses. Stalls count.
    uint64_t GetElapsed() const { return static_cast<uint64_t>(elapsed + 0.5); }

    void Pause();
    void Resume();
    bool Paused() const { return paused; }

private:
    int frequency = 0;
    double time = 0; // 0 before the first update
    double elapsed = 0;
    double pausestart = 0;
    double pausedspan = 0; // since the last update
    double pausedpass = 0; // when the last pass during a pause was due
    bool paused = false;
};

}

std::shared_ptr<Core::Clock> CreateClock(int frequency);

double PreciseMillisecs(); ///< since the first call
void SpinWait(double milliseconds);

}
