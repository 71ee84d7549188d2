#include "Physics/Simulation/JointSolver.h"

#include <algorithm>
#include <climits>
#include <set>
#include <utility>

namespace Corvane::Physics
{

namespace
{

constexpr size_t MOST_NEIGHBOURS = 5;         // that are solved at once. The rest of a net comes after them
constexpr size_t MOST_JOINTS_OF_A_THING = 32; // whose blows are one: that costs the more the larger it is

using List = std::vector<size_t>;

}

/// Joints, each with those that hold one of the same bodies.
struct JointSolver::Web
{
    Web(const SolverBodies& bodies, std::vector<Link> joints);
    List AddHubs(const std::vector<List>& tied);
    void Join(size_t n, const List& others);
    void Sort();

    const SolverBodies& bodies;
    std::vector<Link> links;
    std::vector<List> neighbours; // of each: in the end, those that come later
    List order, rest;             // what is solved at once, and what has too many neighbours for that
};

JointSolver::Web::Web(const SolverBodies& bodies, std::vector<Link> joints) : bodies(bodies), links(std::move(joints))
{
    std::vector<List> tied(bodies.size()); // to each body
    for (size_t n = 0; n < links.size(); ++n)
    {
        links[n].direct = { true, true };
        for (const int body : links[n].bodies)
            if (bodies[body].lightness > 0) tied[body].push_back(n);
    }
    const List hubs = AddHubs(tied);
    neighbours.resize(links.size());
    for (size_t n = 0; n < links.size(); ++n)
        for (const int side : { 0, 1 })
        {
            const int body = links[n].bodies[side];
            if (links[n].direct[side])
                Join(n, tied[body]);
            else
                Join(n, { hubs[body] });
        }
}

/// The joints of one body are all neighbours, so a wheel with many spokes becomes a hub that stands between them. The
/// knots of a net do not, as they would cost more the larger it is. Returns the hub of each body.
List JointSolver::Web::AddHubs(const std::vector<List>& tied)
{
    List hubs(bodies.size());
    for (int body = 0; body < static_cast<int>(bodies.size()); ++body)
    {
        if (tied[body].size() <= MOST_NEIGHBOURS) continue;
        const auto getside = [&](size_t n) { return links[n].bodies[0] == body ? 0 : 1; };
        std::set<int> others; // that lead on
        for (const size_t n : tied[body])
            if (const int other = links[n].bodies[1 - getside(n)]; tied[other].size() > MOST_NEIGHBOURS)
                others.insert(other);
        if (others.size() > 2) continue;
        for (const size_t n : tied[body]) links[n].direct[getside(n)] = false;
        hubs[body] = links.size();
        links.push_back({ {}, { body, body }, {}, { true, false } });
    }
    return hubs;
}

void JointSolver::Web::Join(size_t n, const List& others)
{
    List& list = neighbours[n];
    list.reserve(2 * MOST_NEIGHBOURS);
    for (const size_t other : others)
        if (other != n && std::ranges::find(list, other) == list.end()) list.push_back(other);
}

/// Those with the fewest neighbours go first, and leave these joined to each other. So a chain is solved from its ends,
/// and its matrix stays sparse.
void JointSolver::Web::Sort()
{
    std::set<std::pair<size_t, size_t>> queue; // with the counts of their neighbours
    for (size_t n = 0; n < links.size(); ++n) queue.emplace(neighbours[n].size(), n);
    while (!queue.empty())
    {
        const auto isjoint = [&](const auto& entry) { return !links[entry.second].IsHub(); };
        const auto last = std::find_if(queue.rbegin(), queue.rend(), isjoint);
        const bool fits = queue.begin()->first <= MOST_NEIGHBOURS || last == queue.rend();
        const auto next = fits ? queue.begin() : std::prev(last.base());
        const size_t n = next->second;
        queue.erase(next);
        for (const size_t other : neighbours[n])
        {
            const size_t before = neighbours[other].size();
            std::erase(neighbours[other], n);
            if (fits) Join(other, neighbours[n]);
            if (neighbours[other].size() == before) continue;
            auto entry = queue.extract({ before, other });
            entry.value().first = neighbours[other].size();
            queue.insert(std::move(entry));
        }
        (fits ? order : rest).push_back(n);
    }
}

void JointSolver::MakeGroups(std::vector<Link> left)
{
    if (!left.empty()) left = AddGroup(std::move(left));
    isnet = !left.empty();
    while (!left.empty()) left = AddGroup(std::move(left));
    homes.assign(bodies.size(), groups.size());
    for (size_t n = groups.size(); n-- > 0;)
        for (const Link& link : GetGroup(n))
            for (const int body : link.bodies)
                if (bodies[body].lightness > 0) homes[body] = n; // the first, where it has several
    FindThings();
}

/// Returns the joints that have too many neighbours.
std::vector<JointSolver::Link> JointSolver::AddGroup(std::vector<Link> left)
{
    Web web(bodies, std::move(left));
    web.Sort();
    constexpr size_t NOWHERE = SIZE_MAX;
    List places(web.links.size(), NOWHERE);
    const size_t first = links.size();
    for (const size_t n : web.order)
    {
        places[n] = links.size();
        links.push_back(web.links[n]);
    }
    for (const size_t n : web.order)
    {
        Link& link = links[places[n]];
        for (const size_t other : web.neighbours[n])
        {
            if (places[other] == NOWHERE) continue;
            const Link& later = web.links[other];
            Neighbour& neighbour = link.later.emplace_back(Neighbour{ places[other] });
            for (const int side : { 0, 1 })
                for (const int otherside : { 0, 1 })
                    if (link.bodies[side] == later.bodies[otherside] &&
                        (link.direct[side] || later.direct[otherside]) && bodies[link.bodies[side]].lightness > 0)
                        neighbour.sides[side] = otherside;
        }
        std::ranges::sort(link.later, {}, &Neighbour::link);
    }
    Split(first);
    std::vector<Link> rest;
    for (const size_t n : web.rest) rest.push_back(std::move(web.links[n]));
    return rest;
}

/// Joints that have nothing to do with each other, such as those of two dolls in a heap, are groups of their own.
void JointSolver::Split(size_t first)
{
    const size_t count = links.size() - first;
    std::vector<size_t> roots(count), order(count), places(count); // a root is the last joint that others lead to
    for (size_t n = count; n-- > 0;)
    {
        const std::vector<Neighbour>& later = links[first + n].later;
        roots[n] = later.empty() ? n : roots[later[0].link - first];
        order[n] = n;
    }
    std::ranges::stable_sort(order, {}, [&](size_t n) { return roots[n]; });
    std::vector<Link> sorted;
    sorted.reserve(count);
    for (const size_t n : order)
    {
        places[n] = first + sorted.size();
        sorted.push_back(std::move(links[first + n]));
        if (sorted.size() == count || roots[order[sorted.size()]] != roots[n]) groups.push_back(first + sorted.size());
    }
    for (Link& link : sorted)
        for (Neighbour& later : link.later) later.link = places[later.link - first];
    std::ranges::move(sorted, links.begin() + first);
}

/// What joints hold together is one thing, and goes by its first body.
void JointSolver::FindThings()
{
    std::vector<int> things(groups.size(), INT_MAX);
    const auto isthing = [&](size_t body)
    { return homes[body] < groups.size() && GetGroup(homes[body]).size() <= MOST_JOINTS_OF_A_THING; };
    for (size_t body = 0; body < homes.size(); ++body)
        if (isthing(body)) things[homes[body]] = std::min(things[homes[body]], bodies[body].thing);
    for (size_t body = 0; body < homes.size(); ++body)
        if (isthing(body)) bodies[body].thing = things[homes[body]];
}

std::span<JointSolver::Link> JointSolver::GetGroup(size_t n)
{
    const size_t first = n > 0 ? groups[n - 1] : 0;
    return std::span(links).subspan(first, groups[n] - first);
}

bool JointSolver::AreLoose(const SolverBodies::Pair& pair) const
{
    const auto isloose = [&](int body) { return size_t(body) >= homes.size() || homes[body] == groups.size(); };
    return std::ranges::all_of(pair, isloose);
}

/// Those that two bodies belong to.
std::vector<std::span<JointSolver::Link>> JointSolver::FindGroups(const SolverBodies::Pair& pair)
{
    std::vector<std::span<Link>> found;
    const auto gethome = [&](int body) { return size_t(body) < homes.size() ? homes[body] : groups.size(); };
    const size_t home = gethome(pair[0]), other = gethome(pair[1]);
    if (home < groups.size()) found.push_back(GetGroup(home));
    if (other < groups.size() && other != home) found.push_back(GetGroup(other));
    return found;
}

}
