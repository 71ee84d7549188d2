/*
 * Builds the text of an iVec2 from x, then y.
 */
#include "Math/Vectors/iVec2.h"

#include "Core/WString.h"

namespace Corvane
{

WString iVec2::ToString() const
{
    return JoinComponents({ x, y });
}

}
