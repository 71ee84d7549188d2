#pragma once

#include "Scripting/Binding/LuaConvert.h"
#include "Scripting/VirtualMachine.h"

#include <gtest/gtest.h>

namespace Corvane
{

/// Runs a piece of script. An error does not end the program: it becomes the message, with its line in the text.
///
///     SetLuaGlobal("world", world);
///     EXPECT_TRUE(RunLua("box = CreateBox(world) assert(box:GetMass() == 0)"));
///     auto box = GetLuaGlobal<std::shared_ptr<Entity>>("box");
///
/// A `RuntimeError` of the engine is a failure too; its text has been printed.
testing::AssertionResult RunLua(const std::string& code);

/// Frees all that scripts hold, for the end of a test. The next script gets a new machine.
void ResetLua();

template<class T>
void SetLuaGlobal(const char* name, const T& value)
{
    SetGlobalReference(name, LuaWrap(GetLuaState(), value));
}

/// As it is made by default when the variable holds something else.
template<class T>
T GetLuaGlobal(const char* name)
{
    return LuaRead<T>(GetLuaState(), GetGlobalReference(name)).value_or(T());
}

}
