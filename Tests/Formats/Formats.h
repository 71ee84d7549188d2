/*
 * Gives the format tests their common ground: Bytes builds files by hand, and the fixture loads
 * them from memory without a world. ExpectRefusal and ExpectOneLoader clear the log before they
 * load, so that only the lines of that load are judged. Damage feeds a loader broken copies of a
 * good file.
 */
#pragma once

#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Loaders/Loader.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"
#include "Models/Primitives.h"
#include "Tests/Support/MirrorTest.h"

namespace Corvane
{

/// Numbers and plain records as they lie in memory, texts without an end.
template<class... T>
std::string Bytes(const T&... values)
{
    // Text is tried first, as a std::string's own memory does not hold its characters in any fixed
    // way. A literal ends at its first zero, so callers pass '\0' as a character of its own.
    const auto convert = []<class V>(const V& value)
    {
        if constexpr (std::is_convertible_v<V, std::string>)
            return std::string(value);
        else
            return std::string(reinterpret_cast<const char*>(&value), sizeof value);
    };
    return (std::string() + ... + convert(values));
}

inline std::shared_ptr<Model> GetKid(const std::shared_ptr<Entity>& entity, size_t index)
{
    return std::dynamic_pointer_cast<Model>(entity->kids.at(index));
}

MATCHER_P(IsAbout, expected, expected.ToString().ToUtf8())
{
    return (arg - expected).Length() < 1e-3f;
}

/// A message box fails the test.
class Formats : public MirrorTest
{
protected:
    Formats()
    {
        const auto fail = [](const Event& event, std::shared_ptr<Object>)
        {
            ADD_FAILURE() << "runtime error: " << event.text.ToUtf8();
            return true;
        };
        ListenEvent(EVENT_ERROR, nullptr, fail, listener);
    }

    // The path only names the stream; ExpectRefusal looks for the default one in the error.
    static std::shared_ptr<Model> Read(const std::string& bytes, int flags = LOAD_QUIET, const WString& path = u"a.mdl")
    {
        return LoadModel(nullptr, CreateBufferStream(MakeBuffer(bytes), path), flags);
    }

    /// One line that names the file and the reason.
    void ExpectRefusal(const std::string& bytes, const std::string& reason)
    {
        log.Clear();
        EXPECT_FALSE(Read(bytes)) << reason;
        EXPECT_THAT(log.GetErrors(),
                    testing::ElementsAre(AllOf(testing::HasSubstr("a.mdl"), testing::HasSubstr(reason))));
    }

    /// Of all loaders one takes the file, and the others are silent.
    void ExpectOneLoader(const std::string& bytes)
    {
        log.Clear();
        const auto takes = [&](const std::shared_ptr<Loader>& loader)
        { return loader->Load(CreateBufferStream(MakeBuffer(bytes)), std::make_shared<ModelBase>(), LOAD_QUIET); };
        // The streams have no path, so each loader has to tell by the contents. Each gets a fresh
        // ModelBase, and none is skipped after a match.
        EXPECT_EQ(std::ranges::count_if(GameEngine::Get()->modelloaders, takes), 1);
        EXPECT_THAT(log.GetErrors(), testing::IsEmpty());
    }

    /// Cuts the file at every byte, and changes every byte in several ways.
    void Damage(const std::string& bytes, const std::function<bool(const std::string&)>& load)
    {
        for (size_t i = 0; i < bytes.size(); i++)
        {
            EXPECT_FALSE(load(bytes.substr(0, i))) << "cut at " << i;
            for (const int value : { 0, 0x7F, 0xFF, bytes[i] + 1 })
            {
                std::string changed = bytes;
                // A changed byte may still give a good file, so the result is not judged; a cut
                // one must be refused.
                changed[i] = static_cast<char>(value);
                load(changed);
            }
            if (i % 64 == 0) Sync();
        }
    }

    void DamageModel(const std::string& bytes)
    {
        Damage(bytes, [](const std::string& damaged) { return Read(damaged) != nullptr; });
    }

private:
    const std::shared_ptr<Object> listener = std::make_shared<Object>();
};

}
