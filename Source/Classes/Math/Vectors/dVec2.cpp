/*
 * Builds the text of a dVec2 from x, then y.
 */
#include "Math/Vectors/dVec2.h"

#include "Core/WString.h"

namespace Corvane
{

WString dVec2::ToString() const
{
    return JoinComponents({ x, y });
}

}
