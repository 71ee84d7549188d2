#pragma once

/// Lua's own headers, for a library that was built with C names or with C++ ones.
#ifdef LUA_HAS_CPP_NAMES
#include <lua.h>

#include <lauxlib.h>
#include <lualib.h>
#else
#include <lua.hpp>
#endif
