/*
 * Registers framebuffers and texture buffers with Lua and lists the objects that they hold.
 * Scripts get both from global functions, as "new" is removed from the classes. The texture buffer
 * extends the framebuffer's list and binding with its attachments, whose numbers are lowered by
 * one on the way to C++.
 */
#include "Graphics/Materials/TextureBuffer.h"

#include "Core/Holdings.h"
#include "GUI/Window.h"
#include "Graphics/Materials/Texture.h"
#include "Graphics/Pixmap.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

LuaObject Framebuffer::Debug(lua_State* L) const
{
    // Asks the window itself, because GetSize writes to the field and cannot be called from a
    // const method.
    return LuaTable(L, Object::Debug(L)).Set("size", window ? window->ClientSize() : size).Set("window", window);
}

void Framebuffer::ListHoldings(Holdings& holdings) const
{
    Object::ListHoldings(holdings);
    // The window is held twice, by its own field and at the head of the list with its parents.
    // Pictures that nobody has fetched yet count too.
    holdings.Add(window, windows, captures);
}

void Framebuffer::BindClass(lua_State* L)
{
    LuaClass<Framebuffer, Object>(L, "FramebufferClass")
        .Remove("new")
        .Property("size", &Framebuffer::GetSize)
        .Field("window", &Framebuffer::window)
        .Method("GetSize", &Framebuffer::GetSize)
        .Method("Capture", &Framebuffer::Capture)
        .Method("GetCaptures", &Framebuffer::GetCaptures);
    // The lambda leaves out the samples, so a framebuffer made by a script has 1.
    LuaGlobal(L, "CreateFramebuffer", [](const std::shared_ptr<Window>& window) { return CreateFramebuffer(window); });
}

void TextureBuffer::ListHoldings(Holdings& holdings) const
{
    Framebuffer::ListHoldings(holdings);
    holdings.Add(colorattachments, depthattachment);
}

/// Scripts count attachments and faces from 1.
void TextureBuffer::BindClass(lua_State* L)
{
    // Attachment 1, also the default, becomes index 0.
    const auto getcolor = [](const TextureBuffer& buffer, int index) { return buffer.GetColorAttachment(index - 1); };
    const auto setcolor = [](TextureBuffer& buffer, LuaCast<Texture> texture, int index)
    { return buffer.SetColorAttachment(texture.object, index - 1); };
    const auto setdepth = [](TextureBuffer& buffer, LuaCast<Texture> texture, int face)
    { return buffer.SetDepthAttachment(texture.object, face - 1); };

    LuaClass<TextureBuffer, Framebuffer, Object>(L, "TextureBufferClass")
        .Remove("new")
        .Method("CountColorAttachments", &TextureBuffer::CountColorAttachments)
        .Overload("GetColorAttachment", LuaDefaults(getcolor, 1))
        .Overload("SetColorAttachment", LuaDefaults(setcolor, 1))
        .Method("GetDepthAttachment", &TextureBuffer::GetDepthAttachment)
        .Overload("SetDepthAttachment", LuaDefaults(setdepth, 1));
    // The last three arguments may be left out and are then 1, true and 0.
    LuaGlobalOverload(L, "CreateTextureBuffer", LuaDefaults(&CreateTextureBuffer, 1, true, 0));
}

}
