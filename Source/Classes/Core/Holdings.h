#pragma once

#include "Core/Object.h"

#include <iterator>

namespace Corvane
{

/// What an engine object keeps alive: other objects, once for each shared pointer, and script values.
///
///     void Model::ListHoldings(Holdings& holdings) const
///     {
///         Entity::ListHoldings(holdings);
///         holdings.Add(lods, skeleton);
///     }
struct Holdings
{
    std::vector<const Object*> objects;
    std::vector<const LuaObject*> values;
    bool keepsitself = false; ///< once no script holds the object any more: see `Object::Dropped`

    /// Takes shared pointers, script values, structures that list their own, and lists and maps of all these.
    template<class... T>
    void Add(const T&... members)
    {
        (AddMember(members), ...);
    }

private:
    template<class T>
    void AddMember(const T& member)
    {
        if constexpr (std::is_base_of_v<LuaObject, T>)
            values.push_back(&member);
        else if constexpr (requires { member.ListHoldings(*this); })
            member.ListHoldings(*this);
        else if constexpr (requires { std::begin(member); })
            for (const auto& item : member) AddMember(item);
        else if constexpr (requires { member.second; })
            AddMember(member.second);
        else if (member)
            objects.push_back(member.get());
    }
};

}
