#pragma once

// For the source files of this folder.

#include "Loaders/Models/Gltf/GltfFile.h"

namespace Corvane::Gltf
{

/// A transform in the engine's space. The scale may be negative or 0.
struct Pose
{
    Mat4 GetMatrix() const { return Mat4(position, rotation, scale); }

    Vec3 position;
    Quat rotation;
    Vec3 scale{ 1 };
};

struct Node
{
    const json* object = nullptr;
    Node* parent = nullptr;
    std::vector<Node*> kids;
    std::optional<size_t> mesh, skin;
    Pose pose;
    Mat4 rest; // in the model's space; see `Nodes::ChooseRoot`
};

/// The nodes of a file, checked to form trees of a limited depth.
class Nodes
{
public:
    explicit Nodes(File& file);
    Nodes(const Nodes&) = delete;

    Node& Get(const json& index, const char* key) { return all[ToIndex(index, key, all.size())]; }

    /// Makes the scene's only root the model itself, if `allowed` and if that loses nothing, and works out where each
    /// node rests.
    void ChooseRoot(bool allowed);

    std::vector<Node> all;
    std::vector<Node*> tops;  // without a parent, those of the scene first
    std::vector<Node*> roots; // of the scene
    std::vector<Node*> shown; // the roots and all below them, depth first
    Node* root = nullptr;     // that is the model itself; else an empty model holds the roots

private:
    void ReadNode(Node& node, const json& object);
    void ReadScene();

    File& file;
};

Quat ReadRotation(const Quat& stored); ///< mirrored and of length 1

}
