#include "Physics/Simulation/JointSolver.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>

namespace Corvane::Physics
{

namespace
{

constexpr size_t MOST_NEIGHBOURS = 5; // that are solved at once. The rest of a net comes after them
constexpr float CLOSING_RATE = 35;    // of a gap, in a second
constexpr float FASTEST_CLOSING = 4;

// How far joints give way, against the masses: always a little, and more where somebody tears them apart. Else a
// chain that is too taut would shake itself to pieces.
constexpr float GIVE = 2.5e-4f;
constexpr float SLIGHT_STRAIN = 0.5f;
constexpr float FARTHEST_PULL = 0.015f; // in a substep
constexpr float BLOW_TIME = 1 / 60.f;   // in which a motor has to stop what hits it
constexpr float SLOWEST_BLOW = 0.5f;
constexpr float TORN_GAP = 0.3f;
constexpr float STRONGEST_PULL = 3000; // of a torn joint, as an acceleration

}

void JointSolver::Start(std::span<btTypedConstraint* const> constraints, float substep)
{
    length = substep;
    links.clear();
    groups.clear();
    led = false;
    std::vector<std::pair<SolverBodies::Pair, RowConstraint*>> sorted; // those between the same two together
    for (btTypedConstraint* constraint : constraints)
    {
        const auto [a, b] =
            std::minmax({ bodies.Find(&constraint->getRigidBodyA()), bodies.Find(&constraint->getRigidBodyB()) });
        if (bodies[a].lightness + bodies[b].lightness > 0)
            sorted.push_back({ { a, b }, static_cast<RowConstraint*>(constraint) });
    }
    std::ranges::stable_sort(sorted, {}, [](const auto& entry) { return entry.first; });
    std::vector<Link> left;
    for (const auto& [pair, constraint] : sorted)
    {
        for (const int body : pair)
        {
            bodies[body].shown = true;
            led |= bodies[body].moves && bodies[body].lightness == 0;
        }
        const auto fits = [&](const Link& link)
        {
            return link.bodies == pair && !link.constraints.back() &&
                   (!constraint->holds || link.constraints[0]->stiffness == constraint->stiffness);
        };
        if (!left.empty() && fits(left.back()))
            *std::ranges::find(left.back().constraints, nullptr) = constraint;
        else
            left.push_back({ { constraint }, pair });
    }
    while (!left.empty()) left = AddGroup(std::move(left));
    homes.assign(bodies.size(), groups.size());
    for (size_t n = groups.size(); n-- > 0;)
        for (const Link& link : GetGroup(n))
            for (const int body : link.bodies)
                if (bodies[body].lightness > 0) homes[body] = n; // the first, where it has several
}

/// Those with the fewest neighbours go first. So a chain is solved from its ends, and its matrix stays sparse. Returns
/// the joints that have too many. Those of one body are all neighbours, so a wheel with many spokes becomes a hub that
/// stands between them; the knots of a net do not, as they would cost more the larger it is.
std::vector<JointSolver::Link> JointSolver::AddGroup(std::vector<Link> left)
{
    using List = std::vector<size_t>;
    std::vector<List> tied(bodies.size());
    for (size_t n = 0; n < left.size(); ++n)
    {
        left[n].direct = { true, true };
        for (const int body : left[n].bodies)
            if (bodies[body].lightness > 0) tied[body].push_back(n);
    }
    List hubs(bodies.size());
    for (int body = 0; body < static_cast<int>(bodies.size()); ++body)
    {
        const auto getside = [&](size_t n) { return left[n].bodies[0] == body ? 0 : 1; };
        const auto leadson = [&](size_t n) { return tied[left[n].bodies[1 - getside(n)]].size() > MOST_NEIGHBOURS; };
        if (tied[body].size() <= MOST_NEIGHBOURS || std::ranges::count_if(tied[body], leadson) > 2) continue;
        for (const size_t n : tied[body]) left[n].direct[getside(n)] = false;
        hubs[body] = left.size();
        left.push_back({ {}, { body, body }, { true, false } });
    }

    std::vector<List> neighbours(left.size());
    const auto join = [&](size_t n, const List& others)
    {
        List& list = neighbours[n];
        for (const size_t other : others)
            if (other != n && std::ranges::find(list, other) == list.end()) list.push_back(other);
    };
    std::set<std::pair<size_t, size_t>> queue; // with the counts of their neighbours
    for (size_t n = 0; n < left.size(); ++n)
    {
        for (const int side : { 0, 1 })
        {
            const int body = left[n].bodies[side];
            join(n, left[n].direct[side] ? tied[body] : List{ hubs[body] });
        }
        queue.emplace(neighbours[n].size(), n);
    }

    std::vector<Link> rest;
    constexpr size_t NOWHERE = SIZE_MAX;
    List places(left.size(), NOWHERE);
    const size_t first = links.size();
    while (!queue.empty())
    {
        const auto isjoint = [&](const auto& entry) { return !left[entry.second].IsHub(); };
        const auto last = std::find_if(queue.rbegin(), queue.rend(), isjoint);
        const bool fits = queue.begin()->first <= MOST_NEIGHBOURS || last == queue.rend();
        const auto next = fits ? queue.begin() : std::prev(last.base());
        const size_t n = next->second;
        queue.erase(next);
        for (const size_t other : neighbours[n])
        {
            queue.erase({ neighbours[other].size(), other });
            std::erase(neighbours[other], n);
            if (fits) join(other, neighbours[n]);
            queue.emplace(neighbours[other].size(), other);
        }
        if (!fits)
        {
            rest.push_back(left[n]);
            continue;
        }
        places[n] = links.size();
        links.push_back(left[n]);
        for (const size_t other : neighbours[n]) links.back().later.push_back({ other });
    }
    for (Link& link : std::span(links).subspan(first))
    {
        std::erase_if(link.later, [&](const Neighbour& later) { return places[later.link] == NOWHERE; });
        for (Neighbour& later : link.later)
        {
            for (const int side : { 0, 1 })
                for (const int otherside : { 0, 1 })
                    if (link.bodies[side] == left[later.link].bodies[otherside] &&
                        (link.direct[side] || left[later.link].direct[otherside]) &&
                        bodies[link.bodies[side]].lightness > 0)
                        later.sides[side] = otherside;
            later.link = places[later.link];
        }
        std::ranges::sort(link.later, {}, &Neighbour::link);
    }
    Split(first);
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

void JointSolver::Measure()
{
    parts.clear();
    for (Link& link : links) FindParts(link);
    Stiffen();
    for (Link& link : links) Measure(link);
    Factor(links);
}

/// Also again, when some of its parts are held no more.
void JointSolver::Factor(std::span<Link> group)
{
    size_t size = group.empty() ? 0 : group[0].block;
    for (Link& link : group)
    {
        link.block = size;
        size += link.count * link.count;
        for (Neighbour& later : link.later)
        {
            later.block = size;
            size += link.count * links[later.link].count;
        }
    }
    factor.resize(std::max(factor.size(), size));
    for (const Link& link : group) Couple(link);
    for (const Link& link : group) Factor(link);
}

template<bool closes>
float JointSolver::GetWantedSpeed(const Part& part) const
{
    if (part.kind != JointRow::LIMIT) return part.speed;
    if (part.gap <= 0) return part.gap / length;
    return closes ? std::min(part.gap * CLOSING_RATE, FASTEST_CLOSING) : 0;
}

/// A motor holds its speed as long as that takes less than its strength, and a limit as long as it bears something.
bool JointSolver::IsHeld(const Link& link, const Part& part) const
{
    if (part.kind == JointRow::HOLD) return true;
    const float speed = bodies.GetSpeed(link.bodies, part.row) + bodies.GetGain(link.bodies, part.row);
    const float missing = GetWantedSpeed<true>(part) - speed - part.give * part.impulse;
    const float needed = part.impulse + missing / (bodies.GetMobility(link.bodies, part.row) + part.give);
    const auto isweak = [&](float impulse) { return impulse <= part.lower || impulse >= part.upper; };
    return !isweak(part.impulse) && !isweak(needed);
}

/// A joint that is torn far apart only pulls, as a winch does. As a rod it would push a link ahead of who comes back
/// with the other end, and past all that stands in the way.
void JointSolver::Loosen(const Link& link)
{
    const auto holds = [](const JointRow& row) { return row.kind == JointRow::HOLD && !row.way.fuzzyZero(); };
    btVector3 gap(0, 0, 0);
    for (const JointRow& row : rows)
        if (holds(row)) gap += row.way * row.gap;
    if (gap.length() < TORN_GAP) return;
    const float lightness = bodies[link.bodies[0]].lightness + bodies[link.bodies[1]].lightness;
    for (JointRow& row : rows)
    {
        if (!holds(row)) continue;
        const float share = row.gap / gap.length(), strongest = share * STRONGEST_PULL * length / lightness;
        row.kind = JointRow::DRIVE;
        row.speed = share * FASTEST_CLOSING;
        std::tie(row.lower, row.upper) = std::minmax({ 0.f, strongest });
    }
}

void JointSolver::FindParts(Link& link)
{
    link.first = parts.size();
    if (link.IsHub())
        for (int n = 0; n < 6; ++n) // its freedoms
        {
            std::array<btVector3, 2> push{ btVector3(0, 0, 0), btVector3(0, 0, 0) };
            push[n / 3][n % 3] = 1;
            parts.push_back({ { JointRow::HOLD, 0, push[0], push[1], { 0, 0, 0 } }, nullptr });
        }
    for (RowConstraint* constraint : link.constraints)
    {
        if (!constraint) continue;
        rows.clear();
        constraint->FindRows(rows, length);
        const bool turned = bodies.Find(&constraint->getRigidBodyB()) != link.bodies[0];
        for (JointRow& row : rows)
            if (turned)
            {
                row.way = -row.way;
                std::swap(row.arm, row.secondarm);
            }
        if (led && !constraint->stiffness) Loosen(link);
        for (const JointRow& row : rows)
        {
            Part& part = parts.emplace_back(Part{ row, &constraint->forces[row.slot] });
            part.impulse = std::min(std::max(*part.force * length, part.lower), part.upper);
            part.row = bodies.MakeRow(link.bodies, ToLanes(part.way), ToLanes(part.arm), ToLanes(part.secondarm));
        }
        constraint->forces = {};
    }
    link.end = parts.size();
    const auto others = std::stable_partition(parts.begin() + link.first, parts.end(),
                                              [&](const Part& part) { return IsHeld(link, part); });
    link.count = others - parts.begin() - link.first;
}

/// A strong pull at the end of a thing turns it back and forth. Where it would do so within a substep, and more and
/// more, the thing turns as if it were heavier.
void JointSolver::Stiffen()
{
    std::vector<btMatrix3x3> strains;
    for (const Link& link : links)
    {
        btVector3 pull(0, 0, 0);
        std::array arms{ pull, pull }; // of the bodies to the joint
        for (const Part& part : GetHeld(link))
        {
            if (part.kind != JointRow::HOLD) continue;
            pull += part.way * part.impulse;
            arms[0] += part.way.cross(part.arm) / 2;
            arms[1] -= part.way.cross(part.secondarm) / 2;
        }
        for (const int side : { 0, 1 })
        {
            const btScalar reach = arms[side].length(), strain = pull.length() * reach * length;
            const SolverBodies::State& body = bodies[link.bodies[side]];
            if (strain * (body.inertia[0][0] + body.inertia[1][1] + body.inertia[2][2]) < SLIGHT_STRAIN) continue;
            if (strains.empty()) strains.resize(bodies.size(), btMatrix3x3(0, 0, 0, 0, 0, 0, 0, 0, 0));
            const btVector3 along = arms[side] / reach;
            for (int axis = 0; axis < 3; ++axis)
            {
                btVector3 across = along * -along[axis];
                across[axis] += 1;
                strains[link.bodies[side]][axis] += across * strain;
            }
        }
    }
    for (size_t n = 0; n < strains.size(); ++n)
        if (strains[n][0][0] + strains[n][1][1] + strains[n][2][2] > 0) bodies.Stiffen(n, strains[n]);
}

void JointSolver::Measure(Link& link)
{
    const bool isstiff = !link.IsHub() && link.constraints[0]->stiffness.has_value();
    float gap = 0;
    for (Part& part : std::span(parts).subspan(link.first, link.end - link.first))
    {
        part.row = bodies.MakeRow(link.bodies, ToLanes(part.way), ToLanes(part.arm), ToLanes(part.secondarm));
        part.mobility = bodies.GetMobility(link.bodies, part.row);
        if (part.kind == JointRow::HOLD && !part.way.fuzzyZero()) gap += part.gap * part.gap;
    }
    const float closing = std::min(std::sqrt(gap) * CLOSING_RATE, FASTEST_CLOSING);
    const float lightness = bodies[link.bodies[0]].lightness + bodies[link.bodies[1]].lightness;
    const float torn = closing * closing * length / (FASTEST_CLOSING * FARTHEST_PULL);
    const float give = GIVE + (led && !isstiff ? torn : 0);
    for (Part& part : GetHeld(link))
        if (part.kind == JointRow::HOLD)
            part.give = give * (part.way.fuzzyZero() ? part.mobility : lightness);
        else
            part.give = std::max(part.give, GIVE * part.mobility);
}

/// What speed an impulse of 1 in each part gives the others, of the same joint and of later ones.
void JointSolver::Couple(const Link& link)
{
    const std::span<const Part> own = GetHeld(link);
    const auto couple = [&](const Row& a, int side, const Row& b, int otherside)
    {
        const float lightness = bodies[link.bodies[side]].lightness * (side == otherside ? 1.f : -1.f);
        return Sum(a.way * b.way * lightness + a.turns[side] * b.arms[otherside]);
    };
    float* value = &factor[link.block];
    for (const Part& a : own)
        for (const Part& b : own)
        {
            *value = &a == &b ? a.give : 0;
            for (const int side : { 0, 1 })
                if (link.direct[side]) *value += couple(a.row, side, b.row, side);
            ++value;
        }
    for (const Neighbour& later : link.later)
        for (const Part& b : GetHeld(links[later.link]))
            for (const Part& a : own)
            {
                *value = 0;
                for (const int side : { 0, 1 })
                    if (later.sides[side] >= 0) *value += couple(a.row, side, b.row, later.sides[side]);
                ++value;
            }
}

void JointSolver::Factor(const Link& link)
{
    const size_t count = link.count;
    float* const own = &factor[link.block];
    const auto solve = [&](float* line, size_t end)
    {
        for (size_t k = 0; k < end; ++k)
        {
            for (size_t c = 0; c < k; ++c) line[k] -= line[c] * own[k * count + c];
            line[k] *= own[k * count + k];
        }
    };
    for (size_t n = 0; n < count; ++n)
    {
        float* const line = own + n * count;
        solve(line, n);
        for (size_t c = 0; c < n; ++c) line[n] -= line[c] * line[c];
        line[n] = 1 / std::sqrt(std::max(line[n], GetHeld(link)[n].give)); // it is no less, but for rounding
    }
    for (const Neighbour& later : link.later)
        for (size_t n = 0; n < links[later.link].count; ++n) solve(&factor[later.block + n * count], count);

    for (size_t n = 0; n < link.later.size(); ++n)
    {
        const Neighbour& column = link.later[n];
        const Link& inner = links[column.link];
        auto target = inner.later.begin();
        for (size_t k = n; k < link.later.size(); ++k)
        {
            const Neighbour& line = link.later[k];
            if (k > n)
                while (target->link != line.link) ++target;
            float* value = &factor[k > n ? target->block : inner.block];
            const float share = link.IsHub() == (k == n && inner.IsHub()) ? 1 : -1;
            for (size_t l = 0; l < links[line.link].count; ++l)
                for (size_t c = 0; c < inner.count; ++c, ++value)
                {
                    const float *a = &factor[line.block + l * count], *b = &factor[column.block + c * count];
                    float sum = 0;
                    for (size_t i = 0; i < count; ++i) sum += a[i] * b[i];
                    *value -= sum * share;
                }
        }
    }
}

template<bool closes>
void JointSolver::Drive(const Link& link)
{
    for (Part& part : GetOthers(link))
    {
        const float missing =
            GetWantedSpeed<closes>(part) - bodies.GetSpeed(link.bodies, part.row) - part.give * part.impulse;
        const float impulse =
            std::min(std::max(part.impulse + missing / (part.mobility + part.give), part.lower), part.upper);
        bodies.Push(link.bodies, part.row, impulse - part.impulse);
        part.impulse = impulse;
    }
}

/// All joints of a group at once. Where that is more than a motor's strength, it gives all it has, and the others are
/// solved without it.
template<bool closes>
void JointSolver::Hold(std::span<Link> group)
{
    do FindSteps<closes>(group);
    while (DropWeak(group));
    for (const Link& link : group)
        for (Part& part : GetHeld(link))
        {
            if (link.IsHub()) break; // the joints push it
            bodies.Push(link.bodies, part.row, part.step);
            part.impulse += part.step;
        }
}

bool JointSolver::DropWeak(std::span<Link> group)
{
    bool drops = false;
    for (Link& link : group)
        for (size_t n = link.count; n-- > 0;)
        {
            Part& part = parts[link.first + n];
            const float wanted = part.impulse + part.step, impulse = std::min(std::max(wanted, part.lower), part.upper);
            if (impulse == wanted) continue;
            bodies.Push(link.bodies, part.row, impulse - part.impulse);
            part.impulse = impulse;
            std::swap(part, parts[link.first + --link.count]);
            drops = true;
        }
    if (drops) Factor(group);
    return drops;
}

template<bool closes>
void JointSolver::FindSteps(std::span<const Link> group)
{
    for (const Link& link : group)
    {
        if (link.IsHub())
        {
            for (Part& part : GetHeld(link)) part.step = 0;
            continue;
        }
        const std::optional<float>& stiffness = link.constraints[0]->stiffness;
        const float rate = stiffness ? (1 - std::pow(1 - *stiffness, 60 * length)) / length : CLOSING_RATE;
        const float fastest = stiffness ? INFINITY : FASTEST_CLOSING;
        for (Part& part : GetHeld(link))
        {
            part.step = GetWantedSpeed<closes>(part) - bodies.GetSpeed(link.bodies, part.row);
            if (part.kind != JointRow::HOLD)
                part.step -= part.give * part.impulse;
            else if (closes)
                part.step += std::clamp(rate * part.gap, -fastest, fastest) - part.give * part.impulse;
        }
    }
    SolveSteps(group);
}

void JointSolver::SolveSteps(std::span<const Link> group)
{
    for (const Link& link : group)
    {
        const std::span<Part> own = GetHeld(link);
        const float* value = &factor[link.block];
        for (size_t n = 0; n < link.count; ++n, value += link.count)
        {
            for (size_t c = 0; c < n; ++c) own[n].step -= value[c] * own[c].step;
            own[n].step *= value[n];
        }
        if (link.IsHub())
            for (Part& part : own) part.step = -part.step;
        for (const Neighbour& later : link.later)
            for (Part& part : GetHeld(links[later.link]))
                for (const Part& a : own) part.step -= *value++ * a.step;
    }
    for (const Link& link : group | std::views::reverse)
    {
        const std::span<Part> own = GetHeld(link);
        const float* value = &factor[link.block + link.count * link.count];
        const float share = link.IsHub() ? -1 : 1;
        for (const Neighbour& later : link.later)
            for (const Part& part : GetHeld(links[later.link]))
                for (Part& a : own) a.step -= *value++ * part.step * share;
        for (size_t n = link.count; n-- > 0;)
        {
            const float* const line = &factor[link.block + n * link.count];
            own[n].step *= line[n];
            for (size_t c = 0; c < n; ++c) own[c].step -= line[c] * own[n].step;
        }
    }
}

void JointSolver::WarmStart()
{
    for (const Link& link : links)
        for (const Part& part : std::span(parts).subspan(link.first, link.end - link.first))
            bodies.Push(link.bodies, part.row, part.impulse);
}

std::span<JointSolver::Link> JointSolver::GetGroup(size_t n)
{
    const size_t first = n > 0 ? groups[n - 1] : 0;
    return std::span(links).subspan(first, groups[n] - first);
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

JointSolver::Answer JointSolver::FindAnswer(const SolverBodies::Pair& pair, const Row& row)
{
    Answer answer{ .groups = FindGroups(pair) };
    for (const std::span<Link> group : answer.groups)
    {
        for (const Link& link : group)
            for (Part& part : GetHeld(link))
                part.step = link.IsHub() ? 0 : -bodies.GetCoupling(link.bodies, part.row, pair, row);
        SolveSteps(group);
        for (const Link& link : group)
            for (const Part& part : GetHeld(link))
            {
                answer.impulses.push_back(link.IsHub() ? 0 : part.step);
                answer.speed += answer.impulses.back() * bodies.GetCoupling(pair, row, link.bodies, part.row);
            }
    }
    return answer;
}

void JointSolver::Push(const Answer& answer, float impulse)
{
    auto share = answer.impulses.begin();
    for (const std::span<Link> group : answer.groups)
        for (const Link& link : group)
            for (const Part& part : GetHeld(link)) bodies.Push(link.bodies, part.row, *share++ * impulse);
}

bool JointSolver::GiveWay(const Answer& answer, float impulse)
{
    bool any = false;
    for (const std::span<Link> group : answer.groups) any |= GiveWay(group, impulse);
    return any;
}

/// Where the impulse would take more than a motor's strength, or pull at a limit.
bool JointSolver::GiveWay(std::span<Link> group, float impulse)
{
    const float time = BLOW_TIME / length;
    bool any = false;
    for (Link& link : group)
        for (size_t n = link.count; n-- > 0;)
        {
            Part& part = parts[link.first + n];
            const float wanted = part.impulse + part.step * impulse;
            if (wanted >= part.lower * time && wanted <= part.upper * time) continue;
            std::swap(part, parts[link.first + --link.count]);
            any = true;
        }
    if (any) Factor(group);
    return any;
}

void JointSolver::Settle(const SolverBodies::Pair& pair)
{
    for (const std::span<Link> group : FindGroups(pair)) Settle(group);
}

void JointSolver::StopAtLimits()
{
    std::vector<std::span<Link>> struck;
    for (size_t n = 0; n < groups.size(); ++n)
        if (MeetLimits(GetGroup(n))) struck.push_back(GetGroup(n));
    if (!struck.empty()) Factor(links); // it may have grown, so others need another place
    for (const std::span<Link> group : struck) Settle(group);
}

void JointSolver::Settle(std::span<Link> group)
{
    do FindSteps<false>(group);
    while (GiveWay(group, 1));
    for (const Link& link : group)
        for (const Part& part : GetHeld(link))
            if (!link.IsHub()) bodies.Push(link.bodies, part.row, part.step);
}

/// Holds the limits that are reached hard. Whether there are any.
bool JointSolver::MeetLimits(std::span<Link> group)
{
    bool any = false;
    for (Link& link : group)
        for (size_t n = link.first; n < link.end; ++n)
        {
            Part& part = parts[n];
            if (part.kind != JointRow::LIMIT) continue;
            if (GetWantedSpeed<false>(part) - bodies.GetSpeed(link.bodies, part.row) < SLOWEST_BLOW) continue;
            any = true;
            if (n < link.first + link.count) continue;
            part.give = std::max(part.give, GIVE * part.mobility);
            std::swap(part, parts[link.first + link.count++]);
        }
    return any;
}

template<bool closes>
void JointSolver::Solve()
{
    if (closes)
        for (const Link& link : links) Drive<closes>(link);
    else // both ends of a chain are heard
        for (const Link& link : links | std::views::reverse) Drive<closes>(link);
    for (size_t n = 0; n < groups.size(); ++n) Hold<closes>(GetGroup(n));
}

template void JointSolver::Solve<true>();
template void JointSolver::Solve<false>();

void JointSolver::Load()
{
    constexpr float SHARE = 0.01f; // joints are solved at once, so their loads matter little
    for (const Link& link : links)
        for (const Part& part : GetHeld(link))
            if (!part.way.fuzzyZero()) bodies.Load(link.bodies, std::abs(part.impulse) * SHARE);
}

void JointSolver::Remember()
{
    for (const Part& part : parts)
        if (part.force) *part.force = part.impulse / length;
}

}
