/*
 * Builds the text of a Vec2 by handing x, then y, to JoinComponents.
 */
#include "Math/Vectors/Vec2.h"

#include "Core/WString.h"

namespace Corvane
{

WString Vec2::ToString() const
{
    return JoinComponents({ x, y });
}

}
