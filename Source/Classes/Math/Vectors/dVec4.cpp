/*
 * Builds the text of a dVec4 from its components, w last.
 */
#include "Math/Vectors/dVec4.h"

#include "Core/WString.h"

namespace Corvane
{

WString dVec4::ToString() const
{
    return JoinComponents({ x, y, z, w });
}

}
