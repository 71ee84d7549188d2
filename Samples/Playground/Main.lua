-- A small valley to walk through:  build/release/bin/CorvaneScript Samples/Playground/Main.lua [TITLE]
--
-- Art computes textures, sky, shapes and sounds; Level builds the valley of them; Components is how things behave.

package.path = ExtractDir(RealPath(arg[0])) .. "/?.lua;" .. package.path

local game = require("Game").Open(arg[1] or "Playground")
repeat until not game:Step()
