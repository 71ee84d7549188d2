#pragma once

#include "Core/Thread.h"
#include "Core/WString.h"

namespace Corvane
{
struct Event;
}

/// The signed-in client's session at the builds service. A sign-in elsewhere ends it.
namespace Hub
{

using namespace Corvane;

extern String SessionId;                      // empty when there is none
extern std::shared_ptr<Thread> SessionThread; // the running or finished check
extern uint64_t LastSessionCheck;             // when the last check began, in Millisecs; 0: never

bool StartSession(const String& token); ///< for the sign-in worker

/// A listener that starts a check on a worker, at most one every three seconds.
bool StartSessionCheck(const Event& event, std::shared_ptr<Object> extra);
void CollectSessionCheck(); ///< signs out when a finished check says that the account is in use elsewhere

bool EndSession(); ///< false when there is none; the service is told without a wait
void Logout();     ///< ends the session, forgets the token and shows the sign-in form

}
