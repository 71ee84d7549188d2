#pragma once

#include "Physics/Simulation/JointConstraints.h"
#include "Physics/Simulation/MatrixTile.h"
#include "Physics/Simulation/SolverBodies.h"

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace Corvane::Physics
{

/// Solves the joints of an island. What they hold, they hold exactly, however long a chain is and whatever it bears:
/// they are solved at once, by Cholesky's factor of the sparse matrix that tells what a push of one does to others. So
/// are limits that bear something, and motors and springs that are strong enough. Motors at the end of their strength
/// come one by one, as contacts do.
class JointSolver
{
    struct Link;

public:
    explicit JointSolver(SolverBodies& bodies) : bodies(bodies) {}

    void Start(std::span<btTypedConstraint* const> constraints, float substep);
    void Measure();          ///< where the bodies are now
    void WarmStart();        ///< with the last impulses
    void Scale(float share); ///< these, to what they are in so many times a substep

    /// What joints do at once to what is struck when two bodies are pushed apart along a row.
    struct Answer
    {
        struct Change
        {
            int body;
            Lanes linear, angular;
        };

        float speed = 0;               // along the row, for an impulse of 1
        std::vector<Change> changes{}; // of the speeds
    };
    Answer FindAnswer(const SolverBodies::Pair& pair, const Row& row);
    void Push(const Answer& answer, float impulse);

    struct Impulse
    {
        SolverBodies::Pair bodies;
        const Row* row;
        float impulse;
    };
    void Bear(std::span<const Impulse> impulses); ///< all joints of two things, when their answers are taken back
    bool Correct(const SolverBodies::Pair& pair); ///< takes back all pushes where other motors and limits bear them
    void Settle(const SolverBodies::Pair& pair);  ///< takes back the speed at which blows have its joints part
    bool AreLoose(const SolverBodies::Pair& pair) const;
    void StopAtLimits(); ///< what reaches them hard, with all that holds to it

    /// Each once to close gaps, and once to take back the speed which that has given.
    template<bool closes>
    void Drive(); ///< what yields: motors, springs and limits that others are stronger than
    template<bool closes>
    void Hold(); ///< all others, exactly

    void Remember(bool ends); ///< for the next substep, or the next step
    void Load();              ///< tells the bodies what they bear
    void Rub();

private:
    using Part = JointRow;

    /// A joint that is solved later and holds one of the same bodies.
    struct Neighbour
    {
        size_t link;
        std::array<int, 2> sides{ -1, -1 }; // which of its bodies each of this one's is
    };

    /// A joint, or a hub: a body with so many of them that they know only that, and its freedoms count as unknowns. The
    /// matrix is negative there, and so is the square of its factor.
    struct Link
    {
        bool IsHub() const { return !constraints[0]; }

        std::array<RowConstraint*, 8> constraints; // of joints between the same two
        SolverBodies::Pair bodies;
        std::optional<float> stiffness{};         // of what they hold
        std::array<bool, 2> direct{ true, true }; // whether others at that body know it
        std::vector<Neighbour> later{};
        size_t first = 0, count = 0, end = 0; // of its parts; so many are solved at once
        size_t column = 0;                    // the first of the factor's that are its own
        bool yields = false;                  // some part is a limit or drives, and so may give way
    };

    /// Four columns of the factor, for as many parts of a joint. The first of its tiles is for these parts themselves,
    /// and the others are for those of later columns.
    struct Column
    {
        std::span<const Part> parts;
        float sign;                // of a hub's it is -1
        size_t first = 0, end = 0; // of its tiles
    };

    struct Tile
    {
        MatrixTile numbers;
        size_t line; // the column with the same parts
    };

    // Which joints are solved at once, and in which order: JointGroups.cpp.
    struct Web;
    void MakeGroups(std::vector<Link> left);
    std::vector<Link> AddGroup(std::vector<Link> left);
    void Split(size_t first);
    void FindThings();
    std::span<Link> GetGroup(size_t n);
    std::vector<std::span<Link>> FindGroups(const SolverBodies::Pair& pair);

    void Resist(std::span<const Link> group, std::span<const Impulse> impulses);
    bool Correct(std::span<const std::span<Link>> those);
    void Settle(std::span<Link> group);
    bool IsReached(const Link& link, const Part& part) const;
    void FindParts(Link& link);
    float GetBurden(const Link& link) const;
    void Loosen(const Link& link, std::span<Part> joint); ///< where it is torn
    bool IsHeld(const Link& link, const Part& part) const;
    void Sort(Link& link); ///< the held parts first
    void Stiffen();
    void Measure(Link& link);
    void Factor(std::span<Link> group);
    void Couple(const Link& link);
    MatrixTile Couple(const Link& link, size_t first, const Link& other, size_t otherfirst,
                      const std::array<int, 2>& sides) const;
    void Factor(const Column& column);
    void Invert(const Column& column);
    template<bool closes>
    float GetWantedSpeed(const Part& part) const;
    template<bool closes>
    void Drive(const Link& link);
    template<bool closes>
    void Hold(std::span<Link> group);
    template<bool closes, bool strikes = false>
    void FindSteps(std::span<const Link> group);
    void SolveSteps(std::span<const Link> group);
    Row SumSteps(const Link& link);
    void TakeSteps(std::span<const Link> group, float Part::*sum); ///< also adds them to what each part has pushed
    bool DropWeak(std::span<Link> group, JointRow::Kind kind);     ///< motors or limits; whether there are any

    std::span<const Column> GetColumns(std::span<const Link> group) const;
    std::span<Tile> GetLater(const Column& column);
    float& GetStep(const Link& link, size_t n) { return reinterpret_cast<float*>(&steps[link.column])[n]; }
    std::span<Part> GetParts(const Link& link) { return { parts.data() + link.first, link.end - link.first }; }
    std::span<Part> GetHeld(const Link& link) { return GetParts(link).first(link.count); }
    std::span<Part> GetOthers(const Link& link) { return GetParts(link).subspan(link.count); }

    SolverBodies& bodies;
    std::vector<Link> links;
    std::vector<size_t> groups; // of links that are solved at once: where each ends
    std::vector<size_t> homes;  // the group of each body
    std::vector<Part> parts;
    std::vector<Column> columns;
    std::vector<Tile> factor;
    std::vector<Lanes> steps; // of the impulses, for each column
    float length = 0;         // of a substep
    float mass = 0;           // of all bodies
    bool starts = false;      // with the first substep
    bool isnet = false;       // whose joints cannot all be solved at once
    bool led = false;         // somebody walks away with an end, or a script does
};

}
