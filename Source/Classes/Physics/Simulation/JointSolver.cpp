#include "Physics/Simulation/JointSolver.h"

#include "Physics/Simulation/Body.h"

#include <algorithm>
#include <functional>
#include <ranges>
#include <tuple>
#include <utility>

namespace Corvane::Physics
{

namespace
{

constexpr float CLOSING_RATE = 35; // of a gap, in a second
constexpr float FASTEST_CLOSING = 4;

// The joints of a net follow a load late. With all of what they last bore, that would keep it ringing.
constexpr float KEPT_SHARE = 0.98f;

// How far joints give way, against the masses: always a little, and more where somebody tears them apart. Else a
// chain that is too taut would shake itself to pieces.
constexpr float GIVE = 1.6e-4f;
constexpr float LEAST_GIVE = 1e-5f; // beside how easily a long lever moves its body; less is lost to rounding
constexpr float SLIGHT_STRAIN = 0.5f;
constexpr float FARTHEST_PULL = 0.015f; // in a substep
constexpr float BLOW_TIME = 1 / 60.f;   // in which a motor has to stop what hits it
constexpr float TORN_GAP = 0.3f;
constexpr float STRONGEST_PULL = 3000;    // of a torn joint, as an acceleration
constexpr float HANGING_SHARE = 1 / 30.f; // of all that may hang on it. Its bodies count as no lighter than that

/// Whether it moves nothing on.
bool OnlyTurns(const JointRow& row)
{
    constexpr float ROUNDING = 1e-30f;
    return Sum(row.row.way * row.row.way) < ROUNDING;
}

/// Several rows push as one.
void Add(Row& push, const Row& row, float impulse)
{
    push.way += row.way * impulse;
    for (const int side : { 0, 1 }) push.turns[side] += row.turns[side] * impulse;
}

}

void JointSolver::Start(std::span<btTypedConstraint* const> constraints, float substep)
{
    length = substep;
    links.clear();
    groups.clear();
    starts = true;
    led = false;
    mass = 0;
    for (size_t n = 0; n < bodies.size(); ++n)
        if (bodies[n].lightness > 0) mass += 1 / bodies[n].lightness;
    std::vector<std::pair<SolverBodies::Pair, RowConstraint*>> sorted; // those between the same two together
    for (btTypedConstraint* constraint : constraints)
    {
        const auto [a, b] =
            std::minmax({ bodies.Find(&constraint->getRigidBodyA()), bodies.Find(&constraint->getRigidBodyB()) });
        RowConstraint& own = static_cast<RowConstraint&>(*constraint);
        if (bodies[a].lightness + bodies[b].lightness > 0 && own.Acts()) sorted.push_back({ { a, b }, &own });
    }
    std::ranges::stable_sort(sorted, {}, [](const auto& entry) { return entry.first; });
    std::vector<Link> left;
    for (const auto& [pair, constraint] : sorted)
    {
        const bool anchors = bodies[pair[0]].lightness == 0 || bodies[pair[1]].lightness == 0;
        for (const int body : pair)
        {
            bodies[body].shown = true;
            bodies[body].anchored |= anchors;
            bodies[body].tied |= !anchors;
            led |= bodies[body].moves && bodies[body].lightness == 0;
        }
        const auto fits = [&](const Link& link)
        {
            return link.bodies == pair && !link.constraints.back() &&
                   (!constraint->holds || link.stiffness == constraint->stiffness);
        };
        if (!left.empty() && fits(left.back()))
            *std::ranges::find(left.back().constraints, nullptr) = constraint;
        else
            left.push_back({ { constraint }, pair, constraint->stiffness });
    }
    MakeGroups(std::move(left));
}

void JointSolver::Measure()
{
    parts.clear();
    for (Link& link : links) FindParts(link);
    columns.clear();
    factor.clear();
    steps.clear();
    Stiffen();
    for (Link& link : links) Measure(link);
    Factor(links);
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
    const Row row = bodies.MakeRow(link.bodies, part.row.way, part.row.arms[0], part.row.arms[1]);
    const float speed = bodies.GetSpeed(link.bodies, row) + bodies.GetGain(link.bodies, row);
    const float missing = GetWantedSpeed<true>(part) - speed - part.give * part.impulse;
    const float needed = part.impulse + missing / (bodies.GetMobility(link.bodies, row) + part.give);
    return needed > part.lower && needed < part.upper;
}

/// By how much harder than for its two bodies alone a torn joint pulls: a crane's light chain lifts a truck.
float JointSolver::GetBurden(const Link& link) const
{
    const float lightness = bodies[link.bodies[0]].lightness + bodies[link.bodies[1]].lightness;
    return std::max(lightness * mass * HANGING_SHARE, 1.f);
}

/// A joint that is torn far apart only pulls, as a winch does. As a rod it would push a link ahead of who comes back
/// with the other end, and past all that stands in the way.
void JointSolver::Loosen(const Link& link, std::span<Part> joint)
{
    const auto holds = [](const JointRow& row) { return row.kind == JointRow::HOLD && !OnlyTurns(row); };
    btVector3 gap(0, 0, 0);
    for (const JointRow& row : joint)
        if (holds(row)) gap += ToBullet(row.row.way) * row.gap;
    if (gap.length() < TORN_GAP) return;
    const float lightness = bodies[link.bodies[0]].lightness + bodies[link.bodies[1]].lightness;
    const float pull = STRONGEST_PULL * GetBurden(link) * length / lightness;
    for (JointRow& row : joint)
    {
        if (!holds(row)) continue;
        const float share = row.gap / gap.length(), strongest = share * pull;
        row.kind = JointRow::DRIVE;
        row.speed = share * FASTEST_CLOSING;
        std::tie(row.lower, row.upper) = std::minmax({ 0.f, strongest });
    }
}

/// As its bodies turn, what a joint holds leaves it: they go along a bow, and tops nod. So it has them leave the other
/// way first, at half the speed which the last substep's turn has given them. It never sends them back faster than they
/// come, so they get no energy from it.
void JointSolver::FindParts(Link& link)
{
    const float kept = isnet ? KEPT_SHARE * length : length;
    link.first = parts.size();
    if (link.IsHub())
        for (int n = 0; n < 6; ++n) // its freedoms
        {
            std::array<Lanes, 2> push{};
            push[n / 3][n % 3] = 1;
            parts.emplace_back(JointRow::HOLD, nullptr, Row{ push[0], { push[1] }, {} });
        }
    for (RowConstraint* constraint : link.constraints)
    {
        if (!constraint) continue;
        const size_t first = parts.size();
        constraint->FindRows(parts, length);
        const std::span<Part> joint = std::span(parts).subspan(first);
        if (bodies.Find(&constraint->getRigidBodyB()) != link.bodies[0])
            for (Part& part : joint)
            {
                part.row.way = -part.row.way;
                std::swap(part.row.arms[0], part.row.arms[1]);
            }
        if (led && !link.stiffness) Loosen(link, joint);
        for (Part& part : joint)
        {
            part.impulse = std::min(std::max(*part.force * kept, part.lower), part.upper);
            if (part.kind != JointRow::HOLD) continue;
            const float last = Sum(part.axis * *part.speeds), now = bodies.GetSpeed(link.bodies, part.row);
            const float back = starts ? last : (last - now) / 2;
            part.speed = std::clamp(back, std::min(-now, 0.f), std::max(-now, 0.f));
        }
        constraint->forces = {};
        constraint->speeds = {};
    }
    link.end = parts.size();
    link.yields = std::ranges::any_of(GetParts(link), [](const Part& part) { return part.kind != JointRow::HOLD; });
    for (Part& part : GetParts(link)) part.held = IsHeld(link, part);
    Sort(link);
}

void JointSolver::Sort(Link& link)
{
    const std::span<Part> all = GetParts(link);
    link.count = all.size() - std::ranges::stable_partition(all, std::identity(), &Part::held).size();
}

/// A strong pull at the end of a thing turns it back and forth. Where it would do so within a substep, and more and
/// more, the thing turns as if it were heavier.
void JointSolver::Stiffen()
{
    for (const Link& link : links)
    {
        Lanes pull{};
        std::array<Lanes, 2> arms{}; // of the bodies to the joint
        for (const Part& part : GetHeld(link))
        {
            if (part.kind != JointRow::HOLD) continue;
            pull += part.row.way * part.impulse;
            arms[0] += Cross(part.row.way, part.row.arms[0]) / 2;
            arms[1] -= Cross(part.row.way, part.row.arms[1]) / 2;
        }
        for (const int side : { 0, 1 })
        {
            SolverBodies::State& body = bodies[link.bodies[side]];
            const float slight = SLIGHT_STRAIN / (body.inertia[0][0] + body.inertia[1][1] + body.inertia[2][2]);
            body.strain += std::max(0.f, GetLength(pull) * GetLength(arms[side]) * length / body.heft - slight);
        }
    }
    bodies.Stiffen();
}

void JointSolver::Measure(Link& link)
{
    float gap = 0;
    for (Part& part : GetParts(link))
    {
        part.row = bodies.MakeRow(link.bodies, part.row.way, part.row.arms[0], part.row.arms[1]);
        part.mobility = bodies.GetMobility(link.bodies, part.row);
        if (part.kind == JointRow::HOLD && !OnlyTurns(part)) gap += part.gap * part.gap;
    }
    const float closing = std::min(std::sqrt(gap) * CLOSING_RATE, FASTEST_CLOSING);
    const float lightness = bodies[link.bodies[0]].lightness + bodies[link.bodies[1]].lightness;
    const float torn = closing * closing * length / (FASTEST_CLOSING * FARTHEST_PULL * GetBurden(link));
    const float give = GIVE + (led && !link.stiffness ? torn : 0);
    for (Part& part : GetParts(link))
        if (part.kind == JointRow::HOLD)
            part.give = std::max(give * (OnlyTurns(part) ? part.mobility : lightness), LEAST_GIVE * part.mobility);
        else
            part.give = std::max(part.give, GIVE * part.mobility);
}

/// Also again, when some of its parts are held no more.
void JointSolver::Factor(std::span<Link> group)
{
    for (Link& link : group)
    {
        link.column = columns.size();
        const std::span<const Part> held = GetHeld(link);
        for (size_t n = 0; n < held.size(); n += 4)
            columns.push_back({ held.subspan(n, std::min<size_t>(4, held.size() - n)), link.IsHub() ? -1.f : 1.f });
    }
    steps.resize(columns.size());
    for (const Link& link : group) Couple(link);
    for (const Column& column : GetColumns(group)) Factor(column);
}

std::span<const JointSolver::Column> JointSolver::GetColumns(std::span<const Link> group) const
{
    if (group.empty()) return {};
    const size_t first = group.front().column, end = group.back().column + (group.back().count + 3) / 4;
    return std::span(columns).subspan(first, end - first);
}

std::span<JointSolver::Tile> JointSolver::GetLater(const Column& column)
{
    return std::span(factor).subspan(column.first + 1, column.end - column.first - 1);
}

void JointSolver::Couple(const Link& link)
{
    for (size_t n = 0; n < link.count; n += 4)
    {
        Column& column = columns[link.column + n / 4];
        column.first = factor.size();
        const auto add = [&](const Link& other, size_t first, const std::array<int, 2>& sides)
        {
            for (size_t k = first; k < other.count; k += 4)
                factor.push_back({ Couple(link, n, other, k, sides), other.column + k / 4 });
        };
        add(link, n, { link.direct[0] ? 0 : -1, link.direct[1] ? 1 : -1 });
        for (const Neighbour& later : link.later) add(links[later.link], 0, later.sides);
        column.end = factor.size();
    }
}

/// What speed an impulse of 1 in each of four parts gives four others, from the first ones on.
MatrixTile JointSolver::Couple(const Link& link, size_t first, const Link& other, size_t otherfirst,
                               const std::array<int, 2>& sides) const
{
    const Part *const own = &parts[link.first + first], *const others = &parts[other.first + otherfirst];
    const size_t width = std::min<size_t>(4, link.count - first);
    const size_t height = std::min<size_t>(4, other.count - otherfirst);
    MatrixTile speeds{};
    for (const int side : { 0, 1 })
    {
        if (sides[side] < 0) continue;
        const float lightness = bodies[link.bodies[side]].lightness * (side == sides[side] ? 1.f : -1.f);
        for (size_t k = 0; k < width; ++k)
        {
            const Lanes way = own[k].row.way * lightness, turn = own[k].row.turns[side];
            const auto getspeed = [&](size_t n)
            { return n < height ? way * others[n].row.way + turn * others[n].row.arms[sides[side]] : Lanes{}; };
            speeds[k] += SumEach(getspeed(0), getspeed(1), getspeed(2), getspeed(3));
        }
    }
    if (link.IsHub() && &link == &other)
        for (Lanes& lanes : speeds) lanes = -lanes;
    return speeds;
}

void JointSolver::Factor(const Column& column)
{
    Invert(column);
    const MatrixTile& own = factor[column.first].numbers;
    const std::span<Tile> later = GetLater(column);
    for (Tile& tile : later)
    {
        const MatrixTile numbers = tile.numbers;
        for (int n = 0; n < 4; ++n) tile.numbers[n] = Multiply(numbers, own[n]);
    }
    for (size_t n = 0; n < later.size(); ++n)
    {
        MatrixTile across = later[n].numbers;
        for (Lanes& lanes : across) lanes *= column.sign;
        Tile* target = &factor[columns[later[n].line].first];
        for (const Tile& tile : later.subspan(n))
        {
            while (target->line != tile.line) ++target;
            SubtractProduct(target->numbers, tile.numbers, across);
        }
    }
}

/// Puts the inverse of the factor in the place of a column's own tile, with its lines as columns.
void JointSolver::Invert(const Column& column)
{
    MatrixTile& own = factor[column.first].numbers;
    for (Lanes& lanes : own) lanes *= column.sign;
    for (size_t n = 0; n < column.parts.size(); ++n)
    {
        const float give = column.parts[n].give;
        const float mobility = std::max(own[n][n] + give, give); // it is no less, but for rounding
        SetNumber(own[n], n, 1);
        for (size_t k = n + 1; k < column.parts.size(); ++k)
        {
            const float share = own[k][n] / mobility;
            SetNumber(own[k], n, 0);
            own[k] -= own[n] * share;
        }
        for (size_t k = n + 1; k < column.parts.size(); ++k) SetNumber(own[n], k, 0);
        own[n] /= std::sqrt(mobility);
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
/// solved without it. Limits that would pull go first: a motor that starts may have strained against them only.
template<bool closes>
void JointSolver::Hold(std::span<Link> group)
{
    do FindSteps<closes>(group);
    while (DropWeak(group, JointRow::LIMIT) || DropWeak(group, JointRow::DRIVE));
    TakeSteps(group, &Part::impulse);
}

Row JointSolver::SumSteps(const Link& link)
{
    Row push{};
    for (size_t n = 0; n < link.count; ++n) Add(push, parts[link.first + n].row, GetStep(link, n));
    return push;
}

void JointSolver::TakeSteps(std::span<const Link> group, float Part::*sum)
{
    for (const Link& link : group)
    {
        if (link.IsHub()) continue; // the joints push that
        bodies.Push(link.bodies, SumSteps(link), 1);
        for (size_t n = 0; n < link.count; ++n) parts[link.first + n].*sum += GetStep(link, n);
    }
}

bool JointSolver::DropWeak(std::span<Link> group, JointRow::Kind kind)
{
    bool drops = false;
    for (Link& link : group | std::views::filter(&Link::yields))
        for (size_t n = link.count; n-- > 0;)
        {
            Part& part = parts[link.first + n];
            const float wanted = part.impulse + GetStep(link, n);
            const float impulse = std::min(std::max(wanted, part.lower), part.upper);
            if (part.kind != kind || impulse == wanted) continue;
            bodies.Push(link.bodies, part.row, impulse - part.impulse);
            part.impulse = impulse;
            std::swap(part, parts[link.first + --link.count]);
            drops = true;
        }
    if (drops) Factor(group);
    return drops;
}

template<bool closes, bool strikes>
void JointSolver::FindSteps(std::span<const Link> group)
{
    for (const Link& link : group)
    {
        if (link.IsHub())
        {
            for (size_t n = 0; n < link.count; ++n) GetStep(link, n) = 0;
            continue;
        }
        const float rate = link.stiffness ? (1 - std::pow(1 - *link.stiffness, 60 * length)) / length : CLOSING_RATE;
        const float fastest = link.stiffness ? INFINITY : FASTEST_CLOSING;
        for (size_t n = 0; n < link.count; ++n)
        {
            const Part& part = parts[link.first + n];
            const float now = bodies.GetSpeed(link.bodies, part.row), wanted = GetWantedSpeed<closes>(part);
            float speed = wanted - now;
            if (strikes && part.kind == JointRow::LIMIT)
                speed = std::clamp(now, wanted, 0.f) - now; // on its way away from a limit it would gain energy
            else if (part.kind != JointRow::HOLD)
                speed -= part.give * part.impulse;
            else if (strikes)
                speed = -now; // a blow takes no time in which things could turn
            else if (closes)
                speed += std::clamp(rate * part.gap, -fastest, fastest) - part.give * part.impulse;
            GetStep(link, n) = speed;
        }
    }
    SolveSteps(group);
}

void JointSolver::SolveSteps(std::span<const Link> group)
{
    const std::span<const Column> those = GetColumns(group);
    for (const Column& column : those)
    {
        Lanes& place = steps[&column - columns.data()];
        const Lanes step = MultiplyAcross(factor[column.first].numbers, place) * column.sign;
        place = step;
        for (const Tile& later : GetLater(column)) steps[later.line] -= Multiply(later.numbers, step);
    }
    for (const Column& column : those | std::views::reverse)
    {
        MatrixTile back{};
        for (const Tile& later : GetLater(column))
        {
            const Lanes step = steps[later.line];
            for (int n = 0; n < 4; ++n) back[n] += later.numbers[n] * step;
        }
        Lanes& place = steps[&column - columns.data()];
        const Lanes step = place - SumEach(back[0], back[1], back[2], back[3]) * column.sign;
        place = Multiply(factor[column.first].numbers, step);
    }
}

void JointSolver::WarmStart()
{
    for (const Link& link : links)
    {
        Row push{};
        for (const Part& part : GetParts(link)) Add(push, part.row, part.impulse);
        bodies.Push(link.bodies, push, 1);
    }
}

void JointSolver::Scale(float share)
{
    for (Part& part : parts)
    {
        for (float* impulse : { &part.impulse, &part.lower, &part.upper }) *impulse *= share;
        part.give /= share;
    }
}

/// The impulses by which joints hold against others.
void JointSolver::Resist(std::span<const Link> group, std::span<const Impulse> impulses)
{
    for (const Link& link : group)
    {
        for (size_t n = 0; n < link.count; ++n) GetStep(link, n) = 0;
        if (link.IsHub()) continue;
        for (const auto& [pair, row, impulse] : impulses)
        {
            const auto isend = [&](int body) { return body == pair[0] || body == pair[1]; };
            if (std::ranges::none_of(link.bodies, isend)) continue;
            for (size_t n = 0; n < link.count; ++n)
                GetStep(link, n) -= bodies.GetCoupling(link.bodies, parts[link.first + n].row, pair, *row) * impulse;
        }
    }
    SolveSteps(group);
}

JointSolver::Answer JointSolver::FindAnswer(const SolverBodies::Pair& pair, const Row& row)
{
    Answer answer;
    const Impulse one{ pair, &row, 1 };
    const auto isstruck = [&](int body) { return bodies[body].struck; };
    const auto concerns = [&](const Link& link) { return std::ranges::any_of(link.bodies, isstruck); };
    for (const std::span<Link> group : FindGroups(pair))
    {
        const std::span<Link> those(std::ranges::find_if(group, concerns), group.end()); // no matter what others bear
        Resist(those, std::span(&one, 1));
        for (const Link& link : those)
        {
            if (link.IsHub() || !concerns(link)) continue;
            const Row push = SumSteps(link);
            answer.speed += bodies.GetCoupling(pair, row, link.bodies, push);
            for (const int side : { 0, 1 })
                if (const int body = link.bodies[side]; isstruck(body))
                    answer.changes.push_back(
                        { body, push.way * (side == 0 ? bodies[body].lightness : -bodies[body].lightness),
                          push.turns[side] });
        }
    }
    return answer;
}

void JointSolver::Push(const Answer& answer, float impulse)
{
    for (const auto& [body, linear, angular] : answer.changes)
    {
        bodies[body].linear += linear * impulse;
        bodies[body].angular += angular * impulse;
    }
}

void JointSolver::Bear(std::span<const Impulse> impulses)
{
    for (const std::span<Link> group : FindGroups(impulses[0].bodies))
    {
        Resist(group, impulses);
        TakeSteps(group, &Part::blow);
    }
}

bool JointSolver::Correct(const SolverBodies::Pair& pair)
{
    return Correct(FindGroups(pair));
}

/// Where a blow takes more than a motor's strength, pulls at a limit, or leads to another one.
bool JointSolver::Correct(std::span<const std::span<Link>> those)
{
    const float time = BLOW_TIME / length;
    const auto change = [&](const Link& link, Part& part)
    {
        const float impulse = part.impulse + part.blow;
        if (part.held ? impulse >= part.lower * time && impulse <= part.upper * time
                      : part.gaveway || !IsReached(link, part))
            return false;
        part.gaveway = part.held; // for good, or this might never end
        part.held = !part.held;
        return true;
    };
    bool iswrong = false;
    for (const std::span<Link> group : those)
        for (const Link& link : group)
            for (Part& part : GetParts(link)) iswrong |= change(link, part);
    for (const std::span<Link> group : those)
    {
        for (Link& link : group)
        {
            for (Part& part : GetParts(link))
            {
                if (iswrong) bodies.Push(link.bodies, part.row, -part.blow);
                part.blow = 0;
                part.gaveway &= iswrong;
            }
            if (iswrong) Sort(link);
        }
        if (iswrong) Factor(group);
    }
    return iswrong;
}

void JointSolver::Settle(const SolverBodies::Pair& pair)
{
    for (const std::span<Link> group : FindGroups(pair)) Settle(group);
}

void JointSolver::StopAtLimits()
{
    for (size_t n = 0; n < groups.size(); ++n)
    {
        const std::span<Link> group = GetGroup(n);
        const auto isstruck = [&](const Link& link)
        {
            const auto isreached = [&](const Part& part) { return IsReached(link, part); };
            return link.yields && std::ranges::any_of(GetParts(link), isreached);
        };
        if (std::ranges::none_of(group, isstruck)) continue;
        do Settle(group);
        while (Correct(std::span(&group, 1)));
    }
}

void JointSolver::Settle(std::span<Link> group)
{
    FindSteps<false, true>(group);
    TakeSteps(group, &Part::blow);
}

/// Whether it is a limit that is reached hard.
bool JointSolver::IsReached(const Link& link, const Part& part) const
{
    return part.kind == JointRow::LIMIT &&
           GetWantedSpeed<false>(part) - bodies.GetSpeed(link.bodies, part.row) >= SLOWEST_BOUNCE;
}

template<bool closes>
void JointSolver::Drive()
{
    for (const Link& link : links) Drive<closes>(link);
}

template<bool closes>
void JointSolver::Hold()
{
    // The joints of a net hand a load on but slowly, and would have it bob for ever.
    for (int round = isnet && !closes ? 2 : 1; round > 0; --round)
        for (size_t n = 0; n < groups.size(); ++n) Hold<closes>(GetGroup(n));
}

template void JointSolver::Drive<true>();
template void JointSolver::Drive<false>();
template void JointSolver::Hold<true>();
template void JointSolver::Hold<false>();

/// What is damped turns with a little friction in a joint that bears something, and with more where it leans on a
/// limit. Else links of a chain and wheels in the air would spin on for a minute, joined crates tremble for ever, and
/// the heads of rag dolls dangle.
void JointSolver::Rub()
{
    constexpr float SOCKET_FRICTION = 0.05f, HINGE_FRICTION = 0.015f, LIMIT_FRICTION = 1; // for a damping of 1
    for (const Link& link : links)
    {
        if (link.IsHub()) continue;
        Lanes pull{};
        float pressure = 0; // on limits
        bool bars = false;
        for (const Part& part : GetParts(link))
        {
            if (part.kind == JointRow::LIMIT && OnlyTurns(part)) pressure += part.impulse;
            if (part.kind != JointRow::HOLD) continue;
            pull += part.row.way * part.impulse;
            bars |= OnlyTurns(part);
        }

        SolverBodies::State &a = bodies[link.bodies[0]], &b = bodies[link.bodies[1]];
        const Lanes turn = a.angular - b.angular;
        const float speed = GetLength(turn);
        if (speed == 0) continue;
        const Lanes axis = turn / speed, push = Multiply(a.inertia, axis), otherpush = Multiply(b.inertia, axis);
        const float mobility = Sum(axis * (push + otherpush)), lightness = a.lightness + b.lightness;
        const float radius = std::sqrt(lightness / mobility); // of gyration
        const float damping =
            (a.lightness * a.body->getAngularDamping() + b.lightness * b.body->getAngularDamping()) / lightness;
        if (bars) pull -= axis * Sum(axis * pull); // doors and roundabouts turn on the tip of a pin
        const float friction = bars ? HINGE_FRICTION : SOCKET_FRICTION;
        const float strongest = damping * (friction * radius * GetLength(pull) + LIMIT_FRICTION * pressure);
        const float impulse = std::min(speed / mobility, strongest);
        a.angular -= push * impulse;
        b.angular += otherpush * impulse;
    }
}

void JointSolver::Load()
{
    constexpr float SHARE = 0.01f; // joints are solved at once, so their loads matter little
    for (const Link& link : links)
        for (const Part& part : GetHeld(link))
            if (!OnlyTurns(part)) bodies.Load(link.bodies, std::abs(part.impulse) * SHARE);
}

void JointSolver::Remember(bool ends)
{
    for (const Link& link : links)
        for (const Part& part : GetParts(link))
        {
            if (part.force) *part.force = part.impulse / length;
            if (part.speeds) *part.speeds += part.axis * (ends ? part.speed : bodies.GetSpeed(link.bodies, part.row));
        }
    starts = false;
}

}
