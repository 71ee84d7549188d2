#pragma once

#include "Platform/Types.h"

#include <string>

namespace Corvane::Platform
{

/// A shared library, loaded for as long as this object lives.
///
///     Library library;
///     if (library.Open(u"Plugins/Terrain")) start = library.Find<void (*)()>("Start");
///     else Print("Error: " + library.GetError());
///
/// The system's own ending is added to a name without one. A name that ends with another system's ending is tried as it
/// stands, then with the own ending in its place.
class Library
{
public:
    Library() = default;
    Library(Library&& other) noexcept;
    Library& operator=(Library&& other) noexcept;
    ~Library() { Close(); }

    bool Open(Text path);
    void Close();

    explicit operator bool() const { return handle; }
    const std::string& GetError() const { return error; } ///< why the last Open failed

    void* Find(const char* name) const; ///< null when the library has nothing of this name

    template<class Function>
    Function Find(const char* name) const
    {
        return reinterpret_cast<Function>(Find(name));
    }

private:
    void* handle = nullptr;
    std::string error;
};

}
