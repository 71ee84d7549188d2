/*
 * Builds the text of an iVec3 from its three components in order.
 */
#include "Math/Vectors/iVec3.h"

#include "Core/WString.h"

namespace Corvane
{

WString iVec3::ToString() const
{
    return JoinComponents({ x, y, z });
}

}
