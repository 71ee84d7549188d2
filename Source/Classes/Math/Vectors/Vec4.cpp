/*
 * Builds the text of a Vec4 from its components, w last.
 */
#include "Math/Vectors/Vec4.h"

#include "Core/WString.h"

namespace Corvane
{

WString Vec4::ToString() const
{
    return JoinComponents({ x, y, z, w });
}

}
