#!/usr/bin/env python3
"""Whether each class names all that it holds in its `ListHoldings`. A circle through what it leaves out is never freed.

What counts is a member that is, or has, a script value or a shared pointer to an object that scripts may meet. What a
plain structure holds is named by itself, or by those who have one.
"""
import collections
import pathlib
import re
import sys

# What only other threads and files see.
OTHERS = re.compile(r"Rendering/(OpenGL|Culling|VR/VRSystem)|Physics/Simulation|Animation/Anim|Navigation/Tile"
                    r"|Loaders/M|Core/Thread|LightDescriptor|Svg")
# Nothing collects the engine itself, and two live for the length of a call. The others never hand out what they hold.
EXEMPT = {"GameEngine", "BufferPool", "ScriptCallback", "SolPickWrapper",
          "Package::Archive", "Font::Face", "MaterialCache"}

CLASS = re.compile(r"^( *)(?:class|struct) ([\w:]+)(?: final)?(?:\s*:([^;{}()]*))?\s*\{", re.M)
LISTING = re.compile(r"([\w:]+::)?ListHoldings\(Holdings& \w+\) const(?: override)?\s*\{")
MEMBER = re.compile(r"\s*(?:mutable |const )*([\w:]+(?:<[^()]*>)?) (\w+(?:, \w+)*)(?:\[.*\])?(?:\s*=.*)?\s*", re.S)
NO_TYPES = {"return", "using", "friend", "struct", "class", "enum"}


class Type:
    def __init__(self):
        self.bases, self.members, self.listed = set(), [], ""


def find_words(text):
    return set(re.findall(r"\w+", text))


def get_block(text, start):
    """What lies between braces, from behind the first one."""
    depth, end = 1, start
    while depth:
        depth += {"{": 1, "}": -1}.get(text[end], 0)
        end += 1
    return text[start:end - 1]


def get_members(body):
    """Pairs of a type and a name, but for those of inner classes."""
    while inner := re.search(r"(?:struct (\w+)\s*)?\{[^{}]*\}", body):  # `struct Hit { ... } last;` is a member, too
        body = body[:inner.start()] + ";" + (inner[1] or "") + body[inner.end():]
    for line in re.sub(r"\b(public|protected|private):", ";", body).split(";"):
        if (member := MEMBER.fullmatch(line)) and member[1] not in NO_TYPES:
            yield from ((member[1], name) for name in member[2].split(", "))


types, bound, listings = collections.defaultdict(Type), set(), []
for path in pathlib.Path(sys.argv[1], "Source/Classes").rglob("*.*"):
    if OTHERS.search(str(path)):
        continue
    text = re.sub(r'//.*|"(\\.|[^"\\\n])*"', "", path.read_text())
    for alias, meaning in re.findall(r"\busing (\w+) = (std::\w+<[^;()]*);", text):
        text = re.sub(rf"\b{alias}\b", meaning, text)
    bound.update(re.findall(r"\bLuaClass<(\w+)", text))
    outer = []  # names and ends of the classes around the present one
    for found in CLASS.finditer(text):
        if found[1] and path.suffix == ".cpp":
            continue  # inside a function
        outer = [(name, end) for name, end in outer if end > found.start()]
        body = get_block(text, found.end())
        outer.append((found[2], found.end() + len(body)))
        name = "::".join(name for name, _ in outer)
        types[name].bases |= find_words(found[3] or "")
        types[name].members += get_members(body)
        listings += [(name, get_block(body, inline.end())) for inline in LISTING.finditer(body) if not inline[1]]
    listings += [(found[1][:-2], get_block(text, found.end())) for found in LISTING.finditer(text) if found[1]]
for name, block in listings:
    while name not in types:
        name = name.split("::", 1)[1]  # a namespace
    types[name].listed += block


def get_line(name):
    """The class and those above it."""
    return {name}.union(*(get_line(base) for base in types[name].bases & types.keys() - {name}))


known = bound | {name for name in types if types[name].listed}
lines = {name: get_line(name) for name in list(types)}
objects = {name for name, line in lines.items() if "Object" in line and known & (line - {"Object"} or line)}
holders = {"LuaObject", "LuaFunction"}  # and the structures that hold something


def find_held(owner, declared):
    """The objects and structures that a member of this type holds. Others may have a shared structure, too."""
    shared = set(re.findall(r"shared_ptr<(?:const )?(?!Platform)(?:\w+::)*(\w+)>", declared))
    own = find_words(re.sub(r"(shared_|weak_|Weak)\w+<[^<>]*>|\w+\*", "", declared))
    shared, own = ({f"{owner}::{name}" if f"{owner}::{name}" in types else name for name in names}
                   for names in (shared, own))
    return objects & (shared | own) | holders & own


def find_forgotten(owner, users=""):
    """With what those list that have such a structure."""
    for declared, name in types[owner].members:
        held = find_held(owner, declared)
        named = re.search(rf"(?<![.>\w]){name}\b", types[owner].listed) or re.search(rf"[.>]{name}\b", users)
        if held and not named:
            yield f"{owner}::{name} ({declared})"
        for structure in held & holders:
            yield from find_forgotten(structure, users + types[owner].listed)


while more := {name for name in types.keys() - objects - holders - EXEMPT
               if any(find_held(name, declared) for declared, _ in types[name].members)}:
    holders |= more
checked = (objects | bound & holders) - EXEMPT
forgotten = {line for name in checked for line in find_forgotten(name)}
print("\n".join(sorted(forgotten)))
sys.exit(bool(forgotten))
