{
    "posteffect": {
        "subpasses": [
            {
                "samplers": ["PREVPASS", "DEPTH", "TRANSPARENCY", "TRANSPARENCY_NORMAL"],
                "shader": { "float32": { "fragment": "Shaders/PostEffects/Refraction.frag" } }
            }
        ]
    }
}
