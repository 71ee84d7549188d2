#pragma once

class btCollisionDispatcher;

namespace Corvane::Physics
{

/// Replaces Bullet's way of meeting compounds. That looks only at parts whose boxes overlap the other thing already, so
/// what comes down on a floor of several parts is inside it before there is a contact, and may have one with some of
/// them only. Here a part counts as soon as contacts with it may: as for single shapes.
void UseCompoundContacts(btCollisionDispatcher& dispatcher);

}
