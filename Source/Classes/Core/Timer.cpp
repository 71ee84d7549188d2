/*
 * Makes repeating platform timers and holds loops to a steady pace. A Timer is listed in the
 * engine under its id from creation until Stop, which the destructor calls too. A Clock remembers
 * when its last pass was due, and Update waits with SpinWait until one interval later, leaving
 * pauses out of the elapsed time.
 */
#include "Core/Timer.h"

#include "Core/GameEngine.h"
#include "GUI/Display.h"
#include "Platform/Clock.h"
#include "Platform/WindowSystem.h"

#include <thread>
#include <utility>

namespace Corvane
{

std::shared_ptr<Timer> CreateTimer(int milliseconds)
{
    GameEngine* engine = GameEngine::Get();
    static bool hasdisplay = false;
    hasdisplay = hasdisplay || !GetDisplays().empty();
    if (!hasdisplay) return nullptr;
    auto timer = std::make_shared<Timer>();
    timer->interval = milliseconds;
    timer->id = engine->timerids.Allocate() + 1; // 0 is no timer
    engine->timers[timer->id] = timer;
    Platform::StartTimer(timer->id, milliseconds);
    return timer;
}

Timer::~Timer()
{
    Stop();
}

void Timer::Stop()
{
    if (id == -1) return;
    Platform::StopTimer(id);
    GameEngine* engine = GameEngine::Get();
    engine->timers.erase(id);
    engine->timerids.Free(id - 1);
    id = -1;
    // May drop the last reference and so lead back into Stop, which then returns at once because
    // id is already -1.
    self = LuaObject();
}

std::shared_ptr<Core::Clock> CreateClock(int frequency)
{
    return std::make_shared<Core::Clock>(frequency);
}

void Core::Clock::Update(int frequency)
{
    if (paused)
    {
        const double now = PreciseMillisecs();
        pausedpass = std::max(now, pausedpass + (frequency > 0 ? 1000.0 / frequency : 0));
        return SpinWait(pausedpass - now);
    }
    this->frequency = frequency;
    Update();
}

void Core::Clock::Update()
{
    const double now = PreciseMillisecs();
    const double interval = frequency > 0 ? 1000.0 / frequency : 0;
    const double next = time + interval;
    // At 50 passes a second and the last due at 1000, a call at 1012 waits until 1020, one at 1025
    // still counts as 1020, and one at 1030 starts anew from 1030.
    const bool behind = time == 0 || now > time + 1.3 * interval;
    if (!behind) SpinWait(next - now);

    const double due = behind ? now : next;
    // A pass that is late within the limit can make this negative: 20 due less 24 paused counts as
    // 0.
    if (time != 0) elapsed += std::max(0.0, due - time - pausedspan);
    pausedspan = 0;
    time = due;
}

void Core::Clock::Pause()
{
    if (!std::exchange(paused, true)) pausestart = PreciseMillisecs();
}

void Core::Clock::Resume()
{
    if (std::exchange(paused, false)) pausedspan += PreciseMillisecs() - pausestart;
}

double PreciseMillisecs()
{
    return Platform::GetMilliseconds();
}

void SpinWait(double milliseconds)
{
    constexpr double lateness = 0.3; // with which a sleep may end
    const double end = PreciseMillisecs() + milliseconds;
    // Sleeps until 0.3 ms before the end, then spins; zero or less returns at once.
    if (milliseconds > lateness)
        std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(std::min(milliseconds - lateness, 1e9)));
    while (PreciseMillisecs() < end) continue;
}

}
