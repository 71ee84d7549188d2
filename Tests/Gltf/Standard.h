/*
 * Computes node matrices and triangles by the glTF rules with glm alone, so that tests have
 * expected values that do not come from the loader, and writes the same nodes into a document.
 */
#pragma once

#include "Tests/Gltf/ModelFiles.h"

#include <glm/gtc/quaternion.hpp>
#include <glm/gtc/type_ptr.hpp>

#include <random>

/// The formulas of the glTF standard, in its own right-handed space.
namespace Corvane::Standard
{

struct Node
{
    glm::mat4 GetMatrix() const
    {
        // The rightmost factor acts first: a point is scaled, then turned, then moved.
        return glm::translate(glm::mat4(1), translation) * glm::mat4_cast(rotation) * glm::scale(glm::mat4(1), scale);
    }

    int parent = -1;
    glm::vec3 translation{ 0 };
    glm::quat rotation{ 1, 0, 0, 0 };
    glm::vec3 scale{ 1 };
};

inline glm::mat4 GetGlobal(const std::vector<Node>& nodes, int index)
{
    // Climbs the parents until -1, which stands for no parent and gives the identity.
    return index < 0 ? glm::mat4(1) : GetGlobal(nodes, nodes[index].parent) * nodes[index].GetMatrix();
}

inline std::vector<float> ToFloats(const glm::mat4& matrix)
{
    return { glm::value_ptr(matrix), glm::value_ptr(matrix) + 16 };
}

inline void AddNodes(Document& document, const std::vector<Node>& nodes)
{
    // Parents are used as document indices, so the document must have no nodes yet and a parent
    // must come before its children. The rotation is written with w last, while glm's constructor
    // takes it first.
    for (const auto& [parent, t, r, s] : nodes)
    {
        const int index = document.Add("nodes", { { "translation", { t.x, t.y, t.z } },
                                                  { "rotation", { r.x, r.y, r.z, r.w } },
                                                  { "scale", { s.x, s.y, s.z } } });
        document.root["nodes"][index]["name"] = "node" + std::to_string(index);
        if (parent >= 0) document.root["nodes"][parent]["children"].push_back(index);
    }
}

inline glm::quat MakeRotation(std::mt19937& random)
{
    std::normal_distribution<float> number;
    // Four normally distributed numbers, normalised, favour no direction.
    return glm::normalize(glm::quat{ number(random), number(random), number(random), number(random) });
}

/// Where the engine must show a triangle that is counter-clockwise there, unless `mirrored`.
inline Triangle3 ToEngine(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c, bool mirrored = false)
{
    // Negating x changes the handedness and reverses the winding, so the corners are listed
    // backwards to restore it. A mirrored triangle was reversed once already and keeps its order.
    const auto convert = [](const glm::vec3& p) { return Vec3(-p.x, p.y, p.z); };
    return { convert(mirrored ? a : c), convert(b), convert(mirrored ? c : a) };
}

}
