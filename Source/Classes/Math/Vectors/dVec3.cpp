/*
 * Builds the text of a dVec3 from its three components in order.
 */
#include "Math/Vectors/dVec3.h"

#include "Core/WString.h"

namespace Corvane
{

WString dVec3::ToString() const
{
    return JoinComponents({ x, y, z });
}

}
