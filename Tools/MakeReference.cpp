/*
 * Writes the generated end of a scripting guide. It reads the page, keeps the text up to a marker,
 * and builds the rest from the catalog of functions, classes and constants in the running Lua
 * state. Small functions turn types, parameters and defaults into words, larger ones join these
 * into lines and sections. The result is compared with the page as a whole, so equal tables must
 * give equal text; only a difference leads to a save or, with `--check`, to a complaint.
 */
#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaCatalog.h"
#include "Scripting/VirtualMachine.h"

#include <cstdio>
#include <sstream>

using namespace Corvane;

namespace
{

const std::string MARKER = "<!-- MakeReference writes all that follows. -->\n";

// Metamethods that are missing here are left out of the page.
const std::map<std::string, std::string> OPERATORS = {
    { "__add", "+" },
    { "__sub", "-" },
    { "__mul", "*" },
    { "__div", "/" },
    { "__mod", "%" },
    { "__unm", "-x" },
    { "__eq", "==" },
    { "__lt", "<" },
    { "__le", "<=" },
    { "__len", "#" },
    { "__call", "()" },
    { "__concat", ".." },
    { "__tostring", "tostring" },
    { "__pairs", "pairs" },
};

void Append(std::string& list, const std::string& item, const char* separator = ", ")
{
    list += (list.empty() ? "" : separator) + item;
}

// Cuts the ending "Class", so "TimerClass" reads "Timer". A type without a name becomes "object".
std::string GetName(const LuaType& type)
{
    const std::string name = type.name ? type.name : "object";
    return name.ends_with("Class") ? name.substr(0, name.size() - 5) : name;
}

std::string Describe(const LuaParameter& parameter)
{
    // Indexed by the number of the `LuaKind`, so order and length must follow that enum. The name
    // of a known type takes precedence.
    constexpr const char* kinds[] = { "any",   "nil",   "boolean", "number", "string", "function",
                                      "table", "value", "object",  "object", "any",    "table" };
    const std::string name = parameter.type ? GetName(*parameter.type) : kinds[static_cast<int>(parameter.kind)];
    return parameter.kind == LuaKind::OBJECT_OR_NIL ? name + "?" : name;
}

std::string Describe(const LuaDefault& value)
{
    // Booleans are kept in `integer`. Kinds other than boolean, text and number are shown as nil.
    if (value.kind == LuaKind::BOOLEAN) return value.integer ? "true" : "false";
    if (value.kind == LuaKind::TEXT) return '"' + std::string(value.text) + '"';
    if (value.kind != LuaKind::NUMBER) return "nil";
    std::ostringstream number;
    // The stream prints 0.25 as it is, where `std::to_string` would give 0.250000.
    value.isinteger ? number << value.integer : number << value.number;
    return number.str();
}

/// The arguments from `first` on.
std::string Describe(const LuaForm& form, int first)
{
    if (form.count == LuaForm::ANY_COUNT) return "`(...)`";
    std::string list;
    for (int i = first; i < form.count; i++)
    {
        // Defaults belong to the last parameters. With four parameters of which two are required,
        // the fourth gets 3 - 2 = 1, the second default; the first two come out negative and have
        // none.
        const int optional = i - form.GetRequired();
        Append(list, Describe(form.parameters[i]) + (optional < 0 ? "" : " = " + Describe(form.defaults[optional])));
    }
    return "`(" + list + ")`";
}

std::string List(const LuaCatalog::Functions& functions, bool methods)
{
    std::string text;
    for (const auto& [name, set] : functions)
    {
        std::string forms;
        for (const LuaForm& form : set->forms)
        {
            // Methods skip their first parameter, the object itself; "new" has none, so it is
            // listed from 0.
            const std::string arguments = Describe(form, methods && name != "new");
            // Overloads that read the same in Lua are shown once. The backticks and brackets are
            // part of the search, so `(number)` is not found inside `(number, number)`.
            if (forms.find(arguments) == std::string::npos) Append(forms, arguments, " ");
        }
        text += "- **" + name + "** " + forms + "\n";
    }
    return text;
}

std::string Describe(const std::string& name, const LuaCatalog::Class& entry)
{
    std::string bases, readonly, writable, operators;
    // The list of bases ends with an entry whose type is null.
    for (auto base = entry.type->bases; base->type; ++base)
        if (base->type->name) Append(bases, GetName(*base->type));
    // A property without a form for setting can only be read.
    for (const auto& [property, member] : entry.properties)
        Append(member->set.forms.empty() ? readonly : writable, "`" + property + "`");
    for (const auto& [event, forms] : entry.operators)
        if (OPERATORS.contains(event)) Append(operators, "`" + OPERATORS.at(event) + "`");

    std::string facts;
    for (const auto& [label, list] : { std::pair("Is also: ", bases), std::pair("Fields: ", writable),
                                       std::pair("Only to be read: ", readonly), std::pair("Operators: ", operators) })
        if (!list.empty()) facts += label + list + ".\n";
    const std::string methods = List(entry.methods, true);
    return "\n#### " + name + "\n" + (facts.empty() ? "" : "\n" + facts) + (methods.empty() ? "" : "\n" + methods);
}

/// A line for each family, which the start of a name tells.
std::string List(const std::map<std::string, lua_Integer>& constants)
{
    // The family is the part before the first underscore: MESH_QUADS and MESH_TRIANGLES share the
    // line of MESH. A name without one is a family of its own. The maps sort both lines and names.
    std::map<std::string, std::string> families;
    for (const auto& [name, value] : constants)
        Append(families[name.substr(0, name.find('_'))], "`" + name + "` " + std::to_string(value));
    std::string text;
    for (const auto& [family, line] : families) text += "- " + line + "\n";
    return text;
}

std::string WriteReference()
{
    const LuaCatalog catalog(GetLuaState());
    std::string text = "\n### Functions\n\n" + List(catalog.functions, false) + "\n### Classes\n";
    for (const auto& [name, entry] : catalog.classes) text += Describe(name, entry);
    return text + "\n### Constants\n\n" + List(catalog.constants);
}

}

/// MakeReference PAGE [--check]: writes the end of the scripting guide from the binding layer's tables, or only says
/// whether it is up to date.
int main(int count, char** arguments)
{
    const bool check = count == 3 && std::string(arguments[2]) == "--check";
    if (count != 2 && !check) return std::puts("Usage: MakeReference PAGE [--check]"), 2;

    // Must come before `WriteReference`, which reads the tables of the Lua state.
    GameEngine::Get();
    const std::string page = LoadString(WString(arguments[1]));
    const size_t marker = page.find(MARKER);
    if (marker == std::string::npos) return std::printf("The page lacks the line %s", MARKER.c_str()), 1;
    const std::string fresh = page.substr(0, marker + MARKER.size()) + WriteReference();
    // An up-to-date page is left untouched. The exit code is 0 for this and for a good save, 1 for
    // a missing marker, a stale page or a failed save, and 2 for wrong arguments.
    if (fresh == page) return 0;
    if (check) return std::printf("The reference is stale. To renew it: %s %s\n", arguments[0], arguments[1]), 1;

    const auto file = CreateBuffer(fresh.size());
    file->Poke(0, fresh.data(), fresh.size());
    return file->Save(WString(arguments[1])) ? 0 : 1;
}
