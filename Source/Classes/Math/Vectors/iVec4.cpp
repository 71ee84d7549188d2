/*
 * Builds the text of an iVec4 from its components, w last.
 */
#include "Math/Vectors/iVec4.h"

#include "Core/WString.h"

namespace Corvane
{

WString iVec4::ToString() const
{
    return JoinComponents({ x, y, z, w });
}

}
