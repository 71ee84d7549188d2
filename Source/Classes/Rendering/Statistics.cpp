/*
 * Sums the counters and times of two reports through member pointers; the frame rate is no amount,
 * so adding skips it and resetting keeps it.
 */
#include "Rendering/Statistics.h"

namespace Corvane
{

void RenderStats::Add(const RenderStats& other)
{
    using S = RenderStats;
    for (const auto field : { &S::cameras, &S::meshbatches, &S::pipelines, &S::polygons, &S::vertices, &S::instances,
                              &S::shadows, &S::shadowpolygons, &S::cullingtime, &S::rendertime, &S::lights })
        this->*field += other.*field;
}

void RenderStats::Reset()
{
    *this = { .framerate = framerate };
}

}
