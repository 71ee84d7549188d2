/*
 * Holds the index error and the joining of component texts for the math types.
 */
#include "Math/Scalar.h"

#include "Files/System.h"

namespace Corvane
{

void IndexError()
{
    // Must not return: the declaration is [[noreturn]].
    RuntimeError(u"Index out of range.");
}

WString JoinComponents(std::initializer_list<WString> components)
{
    WString text;
    for (const WString& component : components)
    {
        if (!text.empty()) text += u", ";
        text += component;
    }
    return text;
}

}
