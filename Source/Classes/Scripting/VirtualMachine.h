#pragma once

#include "Core/WString.h"

namespace Corvane
{

namespace Core
{

class GameEngine;

/// Registers the whole engine for scripts.
void InitLuaBindings(lua_State* L);

/// (Re)creates the interpreter: what C++ still holds of the old one reads as nil. A runtime error while a script runs.
GameEngine* CreateVirtualMachine();

/// Frees what only scripts still hold: files that they did not close are written now. Does nothing while one runs.
void CloseVirtualMachine();

}

/// The main script state, made on first use. For the script thread only.
lua_State* GetLuaState();

/// Takes away a byte-order mark and a first line such as "#!/usr/bin/env CorvaneScript". Lines keep their numbers.
void DropScriptPreamble(std::string& text);

/// Runs a ".lua" or ".luac" file. False when it cannot be read; a script error ends the process with code 1.
bool RunScript(const WString& path);

/// Runs a file once, however often it is imported. A runtime error when it cannot be read.
bool import(const WString& path);

/// Calls a global function. Errors are reported and give false, or an empty value.
bool CallGlobal(const WString& name, const std::vector<LuaObject>& arguments, std::vector<LuaObject>& results);
LuaObject CallGlobal(const WString& name, const std::vector<LuaObject>& arguments = {});

/// Runs a text. A script error ends the process with code 1.
bool ExecuteString(const String& code, std::vector<LuaObject>* results = nullptr);

/// Whether a text or a file is a valid script; prints what is wrong with it.
bool CompileScript(const std::string& text);
bool CompileScriptFile(const WString& path);

LuaObject GetGlobalReference(const WString& name);
void SetGlobalReference(const WString& name, const LuaObject& value);

/// Where `require` looks for scripts and native modules, such as "/home/ada/game/Source/?.lua".
void AddPackagePath(lua_State* L, const std::string& path);
void AddPackageCPath(lua_State* L, const std::string& path);

// The stack of the main state, for code that uses Lua's own interface on it:
//
//     const int size = GetStackSize();
//     lua_getglobal(GetLuaState(), "settings");
//     Print(ValueToString(-1, 2));
//     SetStackSize(size);

int GetStackSize();
void SetStackSize(int size); ///< a runtime error unless the stack holds at least this much
String TypeName(int index);
String ValueToString(int index, int depth = 0, bool quotes = false); ///< tables down to this depth

/// Where the running script is, as "/home/ada/start.lua:12". Empty outside scripts.
WString GetScriptPlace();

/// Prints a script error as file, line and message, and opens the configured editor there.
void ReportLuaError(const String& text);

/// Calls the function below the arguments on the main stack. A script error is printed and ends the process with
/// code 1.
bool ProtectedCall(int arguments, int results, int handler = 0);
void ReportCallError(); ///< does so for the error on top of the stack

// A script debugger is a global table `debuggee`: `print` gets every printed text, `poll` is called now and then.

/// Hands printed text to the script debugger; from any thread.
void QueueDebuggerPrint(const String& text);
void FlushDebuggeePrints();
void DebuggeePrint(const std::string& text); ///< at once; for the script thread
void PollDebugger();                         ///< at most twice a second, or as often as this allows:
void SetDebuggerPollInterval(int milliseconds);

}
