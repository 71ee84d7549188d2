-- Turns functions into pixmaps and textures.

local Pictures = {}

local function ToByte(value)
    return value <= 0 and 0 or value >= 1 and 255 or (value * 255 + 0.5) // 1
end

-- `paint(u, v, x, y)` gives red, green, blue and perhaps alpha, from 0 to 1.
function Pictures.Paint(size, paint)
    local pixmap = CreatePixmap(size, size)
    for y = 0, size - 1 do
        for x = 0, size - 1 do
            local r, g, b, a = paint((x + 0.5) / size, (y + 0.5) / size, x, y)
            pixmap:WritePixel(x, y, Rgba(ToByte(r), ToByte(g), ToByte(b), ToByte(a or 1)))
        end
    end
    return pixmap
end

function Pictures.CreateTexture(size, paint)
    local levels = Pictures.Paint(size, paint):BuildMipchain()
    return CreateTexture(TEXTURE_2D, size, size, TEXTURE_RGBA, levels, 1, TEXTURE_MIPMAPS)
end

-- `GetHeight(x, y)` is in pixels, and repeats.
function Pictures.CreateNormalMap(size, GetHeight)
    return Pictures.CreateTexture(size, function(_, _, x, y)
        local right = (GetHeight((x - 1) % size, y) - GetHeight((x + 1) % size, y)) / 2
        local up = (GetHeight(x, (y + 1) % size) - GetHeight(x, (y - 1) % size)) / 2
        local half = 0.5 / math.sqrt(right * right + up * up + 1)
        return 0.5 + right * half, 0.5 + up * half, 0.5 + half
    end)
end

-- The direction through a point of each face of a cube map; s and t run from -1 to 1.
local FACES = {
    function(s, t) return 1, -t, -s end,
    function(s, t) return -1, -t, s end,
    function(s, t) return s, 1, t end,
    function(s, t) return s, -1, -t end,
    function(s, t) return s, -t, 1 end,
    function(s, t) return -s, -t, -1 end,
}

-- Each level is a function that gives the linear light from a direction x, y, z. The first has this size.
function Pictures.CreateCubeMap(size, levels)
    local pixmaps = {}
    for _, GetDirection in ipairs(FACES) do
        for level, GetLight in ipairs(levels) do
            pixmaps[#pixmaps + 1] = Pictures.Paint(size >> (level - 1), function(u, v)
                local x, y, z = GetDirection(2 * u - 1, 2 * v - 1)
                local length = math.sqrt(x * x + y * y + z * z)
                local r, g, b = GetLight(x / length, y / length, z / length)
                return r ^ (1 / 2.2), g ^ (1 / 2.2), b ^ (1 / 2.2)
            end)
        end
    end
    local flags = #levels > 1 and TEXTURE_MIPMAPS or TEXTURE_DEFAULT
    return CreateTexture(TEXTURE_CUBE, size, size, TEXTURE_RGBA, pixmaps, #FACES, flags)
end

return Pictures
