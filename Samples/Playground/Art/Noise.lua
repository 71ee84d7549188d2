-- Randomness that depends on the place alone, and the blends that go with it.

local Noise = {}

local floor = math.floor

function Noise.Mix(a, b, share)
    return a + (b - a) * share
end

-- 0 up to `from`, 1 from `to` on, and smooth in between. `to` may be the smaller one.
function Noise.Ramp(from, to, value)
    local t = (value - from) / (to - from)
    return t <= 0 and 0 or t >= 1 and 1 or t * t * (3 - 2 * t)
end

-- From 0 to 1, for two integers.
function Noise.Hash(x, y)
    local n = (x * 374761393 + y * 668265263 + 1013904223) & 0xFFFFFFFF
    n = ((n ~ (n >> 13)) * 1274126177) & 0xFFFFFFFF
    return ((n ~ (n >> 16)) & 0xFFFF) / 0xFFFF
end

local LATTICE = 256
local heights = {}
for i = 0, LATTICE * LATTICE - 1 do heights[i] = Noise.Hash(i % LATTICE, i // LATTICE) end

-- Smooth hills from 0 to 1, `across` by `down` of them on a unit square that repeats without a seam.
function Noise.Hills(u, v, across, down)
    local x, y = u * across, v * down
    local left, top = floor(x), floor(y)
    local s, t = x - left, y - top
    s, t = s * s * (3 - 2 * s), t * t * (3 - 2 * t)
    local x0, x1, y0, y1 = left % across, (left + 1) % across, top % down * LATTICE, (top + 1) % down * LATTICE
    local upper = heights[y0 + x0] + (heights[y0 + x1] - heights[y0 + x0]) * s
    local lower = heights[y1 + x0] + (heights[y1 + x1] - heights[y1 + x0]) * s
    return upper + (lower - upper) * t
end

-- Hills upon hills: each octave has twice as many, half as high.
function Noise.Fractal(u, v, count, octaves)
    local sum, total, weight = 0, 0, 1
    for _ = 1, octaves do
        sum, total = sum + Noise.Hills(u, v, count, count) * weight, total + weight
        count, weight = count * 2, weight / 2
    end
    return sum / total
end

-- Irregular cells on a unit square that repeats. Gives the distance to the cell's border, and a hash of the cell.
function Noise.Cells(u, v, across, down)
    local x, y = u * across, v * down
    local nearest, second, hash = math.huge, math.huge, 0
    for row = floor(y) - 1, floor(y) + 1 do
        for column = floor(x) - 1, floor(x) + 1 do
            local cell = row % down * LATTICE + column % across
            local dx, dy = column + heights[cell] * 0.8 - x, row + heights[cell + 100] * 0.8 - y
            local distance = dx * dx + dy * dy
            if distance < nearest then
                nearest, second, hash = distance, nearest, heights[cell + 200]
            elseif distance < second then
                second = distance
            end
        end
    end
    return math.sqrt(second) - math.sqrt(nearest), hash
end

-- Evenly between two numbers, from Lua's own generator.
function Noise.Between(low, high)
    return low + (high - low) * math.random()
end

return Noise
