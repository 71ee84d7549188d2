#pragma once

// OpenGL itself, for the source files of this folder. No header includes this one.

#define GLEW_NO_GLU
#include <GL/glew.h>

namespace Corvane::Render
{

inline int GetGLInteger(GLenum name)
{
    GLint value = 0;
    glGetIntegerv(name, &value);
    return value;
}

inline void SetEnabled(GLenum capability, bool enabled)
{
    enabled ? glEnable(capability) : glDisable(capability);
}

/// For primitives of so many vertices. Quads are drawn as triangles.
inline GLenum GetPrimitiveMode(int vertices)
{
    return vertices == 1 ? GL_POINTS : vertices == 2 ? GL_LINES : GL_TRIANGLES;
}

inline const void* ToBufferOffset(size_t bytes)
{
    return reinterpret_cast<const void*>(bytes);
}

}
