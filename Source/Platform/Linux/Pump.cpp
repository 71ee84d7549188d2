/*
 * Collects what the program has to handle and passes it to one procedure, a single message at a
 * time. Post, RequestPaint, StartTimer and RunLater fill the lists in `pump`; Pump calls SendNext,
 * which first reads from the X server and then chooses between a message, a paint and a timer, and
 * sleeps when there is none. The procedure may call back into these functions, so entries are
 * taken out or copied before Send. The lists have no lock; Wake touches none of them, just an
 * eventfd.
 */
#include "Platform/Clock.h"
#include "Platform/Linux/Pump.h"
#include "Platform/Linux/X11/Events.h"
#include "Platform/Linux/X11/NativeWindow.h"
#include "Platform/Linux/X11/X11.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <deque>

namespace Corvane::Platform
{

namespace
{

constexpr double PATIENCE = 50; // milliseconds that a stream of motion may hold back paints and timers
// Milliseconds. StartTimer raises shorter requests to this, which also keeps the divisor in
// TakeTick above 0.
constexpr int SHORTEST_INTERVAL = 10;

struct Timer
{
    int id;
    double interval, due;
};

// A window has at most one entry, because RequestPaint widens the one that waits.
struct Paint
{
    Id window;
    Rect area;
    // The time of the first request. It stays when the area grows, so a window that asks again and
    // again still counts as waiting long.
    double since;
};

struct Task
{
    Id window;
    void (*function)(Id);
    double due;
};

struct
{
    void (*procedure)(const Message&) = nullptr;
    std::deque<Message> messages;
    std::vector<Paint> paints; // the oldest first
    std::vector<Timer> timers;
    std::vector<Task> tasks;
    bool deaf = false; // to input
} pump;

int GetWakeHandle()
{
    static const int handle = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return handle;
}

bool TakeWakeUp()
{
    // A read sets the count of an eventfd back to 0, so several calls of Wake before it count as
    // one. With none, the read fails at once instead of blocking.
    std::uint64_t count;
    return read(GetWakeHandle(), &count, sizeof count) > 0;
}

// Only the latest of these matters to a window.
bool IsReplaceable(MessageType type)
{
    return type == MessageType::POINTER_MOVE || type == MessageType::RAW_MOTION || type == MessageType::MOVE ||
           type == MessageType::SIZE;
}

// Looks from the newest message back and stops at the first that is not replaceable, so a motion
// never moves ahead of, say, a key or click that came before it.
bool Merge(const Message& message)
{
    for (auto waiting = pump.messages.rbegin(); waiting != pump.messages.rend(); ++waiting)
    {
        if (!IsReplaceable(waiting->type)) return false;
        if (waiting->type != message.type || waiting->window != message.window) continue;
        const Point before = waiting->position;
        *waiting = message;
        // Raw motion holds distances, which add up: a waiting (3, 1) and a new (2, -1) become (5,
        // 0).
        if (message.type == MessageType::RAW_MOTION)
            waiting->position = { before.x + message.position.x, before.y + message.position.y };
        return true;
    }
    return false;
}

void DropInput()
{
    // Relies on the order of the values in MessageType: all between these two count as input.
    const auto isinput = [](const Message& message)
    { return message.type >= MessageType::POINTER_MOVE && message.type <= MessageType::CHARACTER; };
    std::erase_if(pump.messages, isinput);
}

void RunTasks()
{
    // Taken once, so that a task that puts itself off by some milliseconds waits for a later
    // round.
    const double now = GetMilliseconds();
    for (size_t i = 0; i < pump.tasks.size();)
    {
        const Task task = pump.tasks[i];
        if (task.due > now)
        {
            ++i;
            continue;
        }
        // Removed before the call, since the function may change the list through RunLater or
        // ForgetWindow. The index stays, as the next task has moved into this place.
        pump.tasks.erase(pump.tasks.begin() + i);
        task.function(task.window);
    }
}

// Every window is gone; the program should save its things and end. Some look only at whether their window was closed.
void ForgetServer()
{
    for (const Id window : GetNatives())
    {
        const bool owned = FindNative(window)->parent;
        RemoveNative(window);
        ForgetFocus(window);
        ForgetWindow(window);
        // Must follow ForgetWindow, which would drop this message too.
        if (!owned) Post({ .type = MessageType::CLOSE, .window = window });
    }
    PostQuit();
}

void ReadEvents()
{
    while (::Display* const display = GetOpenConnection())
    {
        if (!XPending(display)) break;
        XEvent event;
        XNextEvent(display, &event);
        HandleEvent(event);
    }
    RunTasks();
}

void Update()
{
    ReadEvents();
    if (DropLostConnection()) ForgetServer();
}

// Sleeps until the server has something, a task is due or the time has come; also until a wake-up when it is wanted.
void Sleep(double until, bool wakeable)
{
    ::Display* const display = GetOpenConnection();
    // The poll below sees just the socket, not events that Xlib has already moved into its own
    // queue.
    if (display && XEventsQueued(display, QueuedAlready)) return; // read while something else was waited for
    for (const Task& task : pump.tasks) until = std::min(until, task.due);
    constexpr double longest = 1e9; // milliseconds
    // A time in the past gives 0, and the INFINITY that Pump passes without a timer becomes a
    // finite number that fits a timespec.
    const double rest = std::clamp(until - GetMilliseconds(), 0.0, longest);
    // 1234.5 milliseconds become 1 second and 234500000 nanoseconds.
    const timespec time{ static_cast<time_t>(rest / 1000), static_cast<long>(std::fmod(rest, 1000) * 1e6) };
    // The system skips entries with a negative handle.
    pollfd handles[] = { { wakeable ? GetWakeHandle() : -1, POLLIN, 0 },
                         { display ? ConnectionNumber(display) : -1, POLLIN, 0 } };
    ppoll(handles, 2, &time, nullptr);
}

// The pointer holds only until the list of timers changes.
Timer* FindNextTimer()
{
    const auto next = std::min_element(pump.timers.begin(), pump.timers.end(),
                                       [](const Timer& a, const Timer& b) { return a.due < b.due; });
    return next == pump.timers.end() ? nullptr : &*next;
}

void SendNextMessage()
{
    const Message message = std::move(pump.messages.front());
    pump.messages.pop_front();
    Send(message);
}

void SendPaint(Id window)
{
    const auto paint =
        std::find_if(pump.paints.begin(), pump.paints.end(), [&](const Paint& p) { return p.window == window; });
    if (paint == pump.paints.end()) return;
    // The entry goes before the message is sent, so a RequestPaint made while painting starts a
    // new one instead of being lost.
    Message message{ .type = MessageType::PAINT, .window = window, .area = paint->area };
    pump.paints.erase(paint);
    Send(message);
    FinishResizes();
}

// The schedule stays; moments that have passed are left out.
void TakeTick(Timer& timer)
{
    // With an interval of 10, due at 100 and now 125, two further moments have passed, and the
    // next is 130.
    const double missed = std::floor((GetMilliseconds() - timer.due) / timer.interval);
    timer.due += timer.interval * (missed + 1);
}

// What passes during the tick itself is left out too. Else one that takes longer than the interval leaves no time for
// anything else.
void SendTick(Timer& timer)
{
    // Copied, because the reference may no longer hold after Send.
    const int id = timer.id;
    TakeTick(timer);
    const double next = timer.due;
    Send({ .type = MessageType::TIMER, .code = id });
    if (GetMilliseconds() < next) return;
    for (Timer& other : pump.timers) // the tick may have changed the list
        if (other.id == id && other.due <= GetMilliseconds()) TakeTick(other);
}

// Sends one thing at most. Messages come first, then paints, then timers, unless a delay passes
// PATIENCE.
bool SendNext()
{
    Update();
    const double now = GetMilliseconds();
    Timer* const timer = FindNextTimer();
    // Below 0 means not due yet, or no timer at all.
    const double timerdelay = timer ? now - timer->due : -1;
    const double paintdelay = pump.paints.empty() ? -1 : now - pump.paints.front().since;

    // If a paint has waited for 60 milliseconds, it goes before a pointer motion at the front of
    // the queue, but not before a click there.
    const bool flooded = std::max(timerdelay, paintdelay) > PATIENCE;
    if (!pump.messages.empty() && !(flooded && IsReplaceable(pump.messages.front().type)))
        SendNextMessage();
    else if (paintdelay >= 0 && !(timerdelay > PATIENCE && timerdelay > paintdelay))
        SendPaint(pump.paints.front().window);
    else if (timerdelay >= 0)
        SendTick(*timer);
    else
    {
        FinishResizes();
        return false;
    }
    return true;
}

}

void SetProcedure(void (*procedure)(const Message& message))
{
    pump.procedure = procedure;
}

void Post(const Message& message)
{
    if (IsReplaceable(message.type) && Merge(message)) return;
    auto place = pump.messages.end();
    // PumpAll without motion sends from the front until only pointer moves are left. A raw motion
    // behind one would force it out as well.
    if (message.type == MessageType::RAW_MOTION) // never behind where the pointer is, which may have to wait
        while (place != pump.messages.begin() && place[-1].type == MessageType::POINTER_MOVE) --place;
    pump.messages.insert(place, message);
}

void PostInput(const NativeWindow& window, const Message& message)
{
    if (window.enabled && !pump.deaf) Post(message);
}

void Send(const Message& message)
{
    if (pump.procedure) pump.procedure(message);
}

void RequestPaint(Id window, const Rect& area)
{
    for (Paint& paint : pump.paints)
    {
        if (paint.window != window) continue;
        Rect& box = paint.area;
        // Both far edges are needed before x and y change. A box from 0 with width 10 and an area
        // from 5 with width 20 give a right edge of 25.
        const int right = std::max(box.x + box.width, area.x + area.width);
        const int bottom = std::max(box.y + box.height, area.y + area.height);
        box.x = std::min(box.x, area.x);
        box.y = std::min(box.y, area.y);
        box.width = right - box.x;
        box.height = bottom - box.y;
        return;
    }
    pump.paints.push_back({ window, area, GetMilliseconds() });
}

// Timers stay, since they belong to no window.
void ForgetWindow(Id window)
{
    std::erase_if(pump.messages, [=](const Message& message) { return message.window == window; });
    std::erase_if(pump.paints, [=](const Paint& paint) { return paint.window == window; });
    std::erase_if(pump.tasks, [=](const Task& task) { return task.window == window; });
}

void ForgetShape(Id window)
{
    std::erase_if(pump.messages,
                  [=](const Message& message) {
                      return message.window == window &&
                             (message.type == MessageType::MOVE || message.type == MessageType::SIZE);
                  });
}

void RunLater(Id window, int milliseconds, void (*task)(Id window))
{
    std::erase_if(pump.tasks, [=](const Task& other) { return other.window == window && other.function == task; });
    pump.tasks.push_back({ window, task, GetMilliseconds() + milliseconds });
}

bool WaitFor(int milliseconds, const std::function<bool()>& happened)
{
    const double end = GetMilliseconds() + milliseconds;
    while (true)
    {
        // Not Update: a lost connection just ends the wait here, and the next Update clears up the
        // windows. Tasks that are due do run.
        ReadEvents();
        if (happened()) return true;
        if (GetMilliseconds() >= end || !GetOpenConnection()) return false;
        // A wake-up does not end this sleep and stays unread for Pump.
        Sleep(end, false);
    }
}

bool Pump(bool wait)
{
    while (!SendNext())
    {
        // Reached only when nothing is left to send, so a wake-up never overtakes waiting
        // messages. Without `wait` it is not even read.
        if (!wait || TakeWakeUp()) return false;
        const Timer* const timer = FindNextTimer();
        Sleep(timer ? timer->due : INFINITY, true);
    }
    return true;
}

void PumpAll(InputUse input)
{
    struct Deafness
    {
        const bool before = pump.deaf;
        ~Deafness() { pump.deaf = before; }
    } deafness;
    // A nested call cannot turn input on again while an outer one keeps it off. Set before Update,
    // so that PostInput already refuses what is read there.
    pump.deaf = pump.deaf || input == InputUse::NONE;
    if (pump.deaf) DropInput();
    Update();
    const auto waits = [&](const Message& message)
    { return input == InputUse::WITHOUT_MOTION && message.type == MessageType::POINTER_MOVE; };
    while (!std::ranges::all_of(pump.messages, waits)) SendNextMessage();

    // A copy, so that a window that asks for another paint during its PAINT gets it in a later
    // round and cannot keep this loop going.
    const std::vector<Paint> paints = pump.paints;
    for (const Paint& paint : paints) SendPaint(paint.window);

    std::vector<Timer> due = pump.timers;
    std::erase_if(due, [now = GetMilliseconds()](const Timer& timer) { return timer.due > now; });
    size_t last = 0; // a tick may change the list, but mostly the next one still stands behind that
    for (const Timer& before : due)
    {
        const auto isit = [&](const Timer& timer) { return timer.id == before.id; };
        const auto begin = pump.timers.begin(), end = pump.timers.end();
        auto timer = std::find_if(begin + std::min(last, pump.timers.size()), end, isit);
        if (timer == end) timer = std::find_if(begin, end, isit);
        // Looked up and checked again, because an earlier tick may have stopped this timer or
        // moved it on.
        if (timer == end || timer->due > GetMilliseconds()) continue;
        last = timer - begin;
        SendTick(*timer);
    }
}

void Wake()
{
    const std::uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(GetWakeHandle(), &one, sizeof one);
}

void DiscardPending()
{
    Update();
    // Only input is dropped. Other messages and paints stay, and timers that are due skip to their
    // next moment without a tick.
    DropInput();
    for (Timer& timer : pump.timers)
        if (timer.due <= GetMilliseconds()) TakeTick(timer);
}

void PostQuit()
{
    Post({ .type = MessageType::QUIT });
}

int GetDoubleClickTime()
{
    return 500;
}

void StartTimer(int timer, int milliseconds)
{
    // Keeps each number in the list once; starting a running timer begins its interval anew.
    StopTimer(timer);
    const double interval = std::max(milliseconds, SHORTEST_INTERVAL);
    pump.timers.push_back({ timer, interval, GetMilliseconds() + interval });
}

void StopTimer(int timer)
{
    std::erase_if(pump.timers, [=](const Timer& other) { return other.id == timer; });
}

}
