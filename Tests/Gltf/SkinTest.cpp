/*
 * Builds small glTF documents with two skins, loads them through the engine and compares the
 * triangles with positions worked out from the standard's formulas. Figure serves both ends: its
 * constructor fills the document, and GetFaces computes the expected faces at a given time from
 * the same nodes and inverse bind matrices. Play gives the engine's end, posing the bones from
 * their key frames and blending the vertices by hand. Both list the sword first, then skin 0 and
 * skin 1, so these orders must stay in step.
 */
#include "Models/Animation/Skeleton.h"
#include "Tests/Gltf/Standard.h"

namespace Corvane
{

namespace
{

using Standard::Node;
using testing::ElementsAre;
using testing::HasSubstr;

using GltfSkin = ModelFiles;

// The corners lie on the three axes at unequal distances 1, 2 and 3, so a swapped corner shows in
// the comparison.
const std::vector<float> CORNERS = { 1, 0, 0, 0, 2, 0, 0, 0, 3 };

/// The root's faces at a key frame of its first animation, moved by what the shaders are given.
std::vector<Triangle3> Play(Model& model, size_t frame)
{
    Skeleton& skeleton = *model.skeleton;
    for (const auto& bone : skeleton.bones)
    {
        const std::vector<KeyFrame>& frames = bone->animations.at(0)->keyframes;
        // A track shorter than the frame asked for holds its last pose. It needs at least one key
        // frame, since size() - 1 wraps round on an empty one.
        const KeyFrame& pose = frames[std::min(frame, frames.size() - 1)];
        bone->position = pose.position;
        bone->quaternion = pose.rotation;
        bone->scale = pose.scale;
    }
    // Has to follow the new poses and come before bone.matrix is read below.
    skeleton.UpdateBoneData();

    std::vector<Triangle3> triangles;
    for (const auto& mesh : model.lods[0]->meshes)
    {
        EXPECT_TRUE(mesh->GetSkinned());
        Triangle3& triangle = triangles.emplace_back();
        for (int corner = 0; corner < 3; corner++)
        {
            const Vertex& vertex = mesh->vertices[mesh->indices[corner]];
            for (int k = 0; k < 4; k++)
            {
                const Bone& bone = *skeleton.bones.at(vertex.boneindices[k]);
                const Mat4 matrix = bone.matrix * bone.inversebindmatrix;
                // Only translation, rotation and the x scale are kept, so an uneven scale or a
                // shear in the product is lost here.
                const Mat4 packed(matrix.GetTranslation(), matrix.GetQuaternion(), Vec3(matrix.GetScale().x));
                triangle[corner] += packed * vertex.position * vertex.boneweights[k];
            }
        }
    }
    return triangles;
}

void AddChannel(Document& document, int node, const char* path, const char* interpolation,
                const std::vector<float>& times, const std::vector<float>& values)
{
    // Only "rotation" starts with an r and has four numbers per value; translation and scale have
    // three.
    const json sampler = { { "input", document.AddAccessor(times, 1) },
                           { "interpolation", interpolation },
                           { "output", document.AddAccessor(values, path[0] == 'r' ? 4 : 3) } };
    json& animation = document.root["animations"][0];
    animation["name"] = "Wave";
    // The sampler's index is the number of samplers before it is added, so this must precede the
    // push below: the first channel gets 0, the second 1.
    animation["channels"].push_back(
        { { "sampler", animation["samplers"].size() }, { "target", { { "node", node }, { "path", path } } } });
    animation["samplers"].push_back(sampler);
}

/// A turned and scaled root over three joints, two skins that share one, and a sword below the last.
struct Figure
{
    static constexpr int HIP = 1, ARM = 2, HAND = 3, SWORD = 4;
    // Both skins have ARM as their second joint, so one bone has to serve two bind matrices.
    static constexpr int JOINTS[2][2] = { { HIP, ARM }, { HAND, ARM } };

    // `scaled` is the index of the node whose scale is multiplied by `scale`, or -1 for none; the
    // default mirrors that node in y.
    Figure(int seed, int scaled, const glm::vec3& scale = { 1, -1, 1 })
    {
        std::mt19937 random(seed);
        for (int i = 0; i < 5; i++)
            nodes.push_back({ i - 1, { 1, i, -0.5f }, Standard::MakeRotation(random), glm::vec3(i ? 1 : 0.5f) });
        if (scaled >= 0) nodes[scaled].scale *= scale;
        target = Standard::MakeRotation(random);
        Standard::AddNodes(document, nodes);

        json primitive;
        // Corner 0 follows the first joint, corner 1 both by halves and corner 2 the second. The
        // weights add up to 2 and have to be normalised, and joint 999 has weight 0 and must not
        // count.
        primitive["attributes"] = { { "POSITION", document.AddAccessor(CORNERS, 3) },
                                    { "JOINTS_0",
                                      document.AddAccessor<uint16_t>({ 0, 999, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0 }, 4) },
                                    { "WEIGHTS_0", document.AddAccessor({ 2, 0, 0, 0, 1, 1, 0, 0, 0, 2, 0, 0 }, 4) } };
        document.root["nodes"][SWORD]["mesh"] = document.AddMesh(primitive);
        for (int skin = 0; skin < 2; skin++)
        {
            const glm::mat4 space = Node{ -1, { 2, 0, 0 }, Standard::MakeRotation(random), glm::vec3(2) }.GetMatrix();
            std::vector<float> matrices;
            for (int k = 0; k < 2; k++)
            {
                // The shift is 1 only for ARM in the second skin. At rest both joints of skin 0
                // therefore give exactly `space`, while those of skin 1 disagree.
                const glm::mat4 posed =
                    Standard::GetGlobal(nodes, JOINTS[skin][k]) * glm::translate(glm::mat4(1), { skin * k, 0, 0 });
                inversebinds[skin][k] = glm::inverse(posed) * space;
                for (const float number : Standard::ToFloats(inversebinds[skin][k])) matrices.push_back(number);
            }
            document.Add("skins",
                         { { "joints", JOINTS[skin] }, { "inverseBindMatrices", document.AddAccessor(matrices, 16) } });
            // The shift by 50 must have no effect, because glTF places a skinned mesh by its
            // joints alone; GetFaces leaves it out.
            document.Add("nodes", { { "mesh", 0 }, { "skin", skin }, { "translation", { 50, 0, 0 } } });
        }

        // The negated quaternion is the same rotation, so the loader has to take the shorter way
        // between the two, as glm::slerp does in GetFaces.
        const glm::quat a = nodes[ARM].rotation, b = -target;
        AddChannel(document, ARM, "rotation", "LINEAR", { 0, 1 }, { a.x, a.y, a.z, a.w, b.x, b.y, b.z, b.w });
        AddChannel(document, HIP, "translation", "STEP", { 0, 0.5f }, { 1, 1, -0.5f, 2, 2, 2 });
        // A cubic key is an in-tangent, a value and an out-tangent. The nines lie before the first
        // key and after the last, where the curve never uses them.
        AddChannel(document, HAND, "translation", "CUBICSPLINE", { 0, 0.5f },
                   { 9, 9, 9, 1, 3, -0.5f, 4, 0, 0, 0, 8, 0, 0, 0, 0, 9, 9, 9 });
    }

    std::vector<Triangle3> GetFaces(float time) const
    {
        std::vector<Node> posed = nodes;
        posed[ARM].rotation = glm::slerp(nodes[ARM].rotation, target, time);
        if (time >= 0.5f) posed[HIP].translation = glm::vec3(2);
        // The hand's track ends at 0.5 seconds, so t runs twice as fast as time and then stays at
        // 1. Tangents are multiplied by the key distance of 0.5, and the end value is zero and
        // needs no term. At time 0.25, t is 0.5 and the hand stands at (0.75, 1, -0.25).
        const float t = std::min(time * 2, 1.0f), t2 = t * t, t3 = t2 * t;
        posed[HAND].translation = (2 * t3 - 3 * t2 + 1) * nodes[HAND].translation +
                                  0.5f * (t3 - 2 * t2 + t) * glm::vec3(4, 0, 0) + 0.5f * (t3 - t2) * glm::vec3(0, 8, 0);

        const auto at = [](const glm::mat4& matrix, int k)
        { return glm::vec3(matrix * glm::vec4(glm::make_vec3(&CORNERS[k * 3]), 1)); };
        const glm::mat4 sword = Standard::GetGlobal(posed, SWORD);
        // The sword has no skin and follows its node, so a mirroring above it turns the winding of
        // its face.
        std::vector faces = { Standard::ToEngine(at(sword, 0), at(sword, 1), at(sword, 2),
                                                 glm::determinant(sword) < 0) };
        for (int skin = 0; skin < 2; skin++)
        {
            const auto joint = [&](int k)
            { return Standard::GetGlobal(posed, JOINTS[skin][k]) * inversebinds[skin][k]; };
            // No mirroring is passed on: a mirrored node is in the joint's matrix and in its
            // inverse bind matrix, and the two cancel out.
            faces.push_back(Standard::ToEngine(at(joint(0), 0), at((joint(0) + joint(1)) * 0.5f, 1), at(joint(1), 2)));
        }
        return faces;
    }

    Document document;
    std::vector<Node> nodes;
    glm::mat4 inversebinds[2][2];
    glm::quat target;
};

TEST_F(GltfSkin, VerticesMoveAsTheStandardSaysWhicheverNodeMirrors)
{
    for (int mirrored = -1; mirrored <= Figure::SWORD; mirrored++)
    {
        SCOPED_TRACE(mirrored);
        const Figure figure(mirrored + 7, mirrored);
        const auto model = Load(figure.document);
        ASSERT_TRUE(model && model->skeleton);
        ASSERT_EQ(model->CountAnimationFrames(model->FindAnimation(u"Wave")), 60);
        // The second of animation has 60 frames with the last at time 1, hence the division by 59.
        // Frames 17 and 40 lie on either side of the hip's jump at 0.5.
        for (const int frame : { 0, 17, 40, 59 })
            EXPECT_TRUE(AreAlike(Play(*model, frame), figure.GetFaces(float(frame) / 59))) << frame;
    }
}

TEST_F(GltfSkin, JointsAreBonesAndTheMeshRestsWhereItIsSeen)
{
    const Figure figure(1, -1);
    const auto model = Load(figure.document);
    std::vector<std::string> names;
    for (const auto& bone : model->skeleton->bones) names.push_back(bone->name.ToUtf8());
    // The root node0 is a bone although no skin lists it, and the sword's node4 is not one.
    EXPECT_THAT(names, ElementsAre("node0", "node1", "node2", "node3", ""));
    EXPECT_EQ(model->skeleton->root->id, -1);
    EXPECT_TRUE(model->FindChild(u"node0") && !model->FindChild(u"node1") && !model->FindChild(u"node4"));

    const std::vector<Triangle3> stored = GetTriangles(*model), seen = figure.GetFaces(0);
    // The third face is left out, as the joints of skin 1 do not agree on one resting place.
    EXPECT_TRUE(AreAlike({ stored[0], stored[1] }, { seen[0], seen[1] }));
}

TEST_F(GltfSkin, BonesThatAreScaledUnevenlyLeaveTheRestPose)
{
    for (const int scaled : { 0, Figure::HIP, Figure::ARM })
    {
        const Figure figure(scaled + 5, scaled, { 1, 2, 0.5f });
        const auto model = Load(figure.document);
        // Only frame 0 is compared, since Play keeps a single scale factor for each bone.
        EXPECT_TRUE(AreAlike(Play(*model, 0), figure.GetFaces(0))) << scaled;
    }
}

TEST_F(GltfSkin, TooManyBonesLeaveTheRestPose)
{
    Figure figure(2, Figure::ARM);
    for (int i = 0; i < 256; i++)
        figure.document.root["skins"][0]["joints"].push_back(figure.document.Add("nodes", json::object()));
    std::vector<float> matrices;
    // The skin now has 2 + 256 = 258 joints and needs as many matrices, or it would be refused for
    // having too few.
    for (int k = 0; k < 258; k++)
        for (const float number : Standard::ToFloats(figure.inversebinds[0][k % 2])) matrices.push_back(number);
    figure.document.root["skins"][0]["inverseBindMatrices"] = figure.document.AddAccessor(matrices, 16);

    const auto model = Load(figure.document);
    EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr("more than 256 bones")));
    // Too many bones are reported but do not fail the load: the model comes without a skeleton,
    // its vertices already in the rest pose.
    ASSERT_TRUE(model && !model->skeleton);
    EXPECT_FALSE(model->GetMesh(0)->GetSkinned());
    EXPECT_TRUE(AreAlike(GetTriangles(*model), figure.GetFaces(0)));
}

TEST_F(GltfSkin, UnusableSkinsAndAnimationsAreRefused)
{
    // In turn: vertices weighted to joint 1 of a single-joint skin, three joints with two
    // matrices, a track of a billion seconds, and a cubic track with 6 numbers where two keys need
    // 18.
    const std::pair<std::function<void(Document&)>, const char*> faults[] = {
        { [](Document& d) { d.root["skins"][0]["joints"] = json::array({ 1 }); }, "names a joint" },
        { [](Document& d) {
             d.root["skins"][0]["joints"] = { 1, 2, 3 };
         },
          "too few inverse" },
        { [](Document& d) {
             AddChannel(d, 1, "scale", "LINEAR", { 0, 1e9f }, { 1, 1, 1, 1, 1, 1 });
         },
          "too many key frames" },
        { [](Document& d) {
             AddChannel(d, 1, "scale", "CUBICSPLINE", { 0, 1 }, { 1, 1, 1, 1, 1, 1 });
         },
          "too few values" },
    };
    for (const auto& [change, reason] : faults)
    {
        Figure figure(3, -1);
        change(figure.document);
        EXPECT_FALSE(Load(figure.document));
        EXPECT_THAT(TakeErrors(), ElementsAre(HasSubstr(reason)));
    }
}

TEST_F(GltfSkin, ADamagedFileDoesNoHarm)
{
    Damage(Figure(4, -1).document.ToGlb(), u"damaged.glb");
}

}

}
