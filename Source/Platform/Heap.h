#pragma once

namespace Corvane::Platform
{

/// From now on the heap keeps some tens of megabytes of what is freed, and does not hand them back to the system. For
/// a process that frees and takes that much in every frame: each page of it would have to be mapped and zeroed anew.
void KeepFreedMemory();

}
