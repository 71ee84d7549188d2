#pragma once

#include "Core/Object.h"

#include <map>
#include <mutex>

namespace Corvane::Core
{

class IDHandle;

/// Hands out small numbers from 0 on, singly or in ranges, and takes them back for reuse, so that they stay dense.
///
///     const int first = ids->Allocate(3); // 0, 1 and 2
///     ids->Free(first);                   // all three
///
/// Any thread may call it. Giving back what was never handed out is a runtime error; the pool stays as it was.
class IDSystem : public Object
{
public:
    explicit IDSystem(int maximum = 0) : maximum(maximum) {}

    int Allocate(int count = 1); ///< first id of the range; -1 when the pool is full or the count is below 1
    void Free(int id);           ///< the whole range that begins there; -1 is ignored

    /// A range that is given back when the handle dies. Empty when the pool is full.
    std::shared_ptr<IDHandle> CreateHandle(int count = 1);

private:
    friend class IDHandle;

    int Take(int count);
    int Release(int id); // 0, or the number of the rule that the call breaks

    std::mutex mutex;
    int next = 0;                  // first id that was never handed out
    int maximum = 0;               // ids stay below it; 0: no limit
    std::map<int, int> freeranges; // first id to count
    std::map<int, int> usedranges; // only those of more than one id
};

/// Owns one range of a pool.
class IDHandle : public Object
{
public:
    IDHandle(int id, int count, const std::shared_ptr<IDSystem>& system) : system(system), id(id), count(count) {}
    ~IDHandle() override;

    int GetID() const { return id; }
    int GetCount() const { return count; }

private:
    std::shared_ptr<IDSystem> system;
    const int id;
    const int count;
};

std::shared_ptr<IDSystem> CreateIDSystem();

}
