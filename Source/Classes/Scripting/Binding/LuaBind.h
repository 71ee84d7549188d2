#pragma once

#include "Scripting/Binding/LuaConvert.h"

#include <cstring>
#include <functional>
#include <initializer_list>
#include <utility>
#include <vector>

/// Gives classes and functions to scripts. For `<Class>Script.cpp` files:
///
///     void Speaker::BindClass(lua_State* L)
///     {
///         LuaClass<Speaker, Object>(L, "SpeakerClass") // the class, then its ancestors
///             .Method("Play", &Speaker::Play)
///             .Overload("SetVolume", LuaDefaults(&Speaker::SetVolume, 1.0f, false)) // the last two may be left out
///             .Overload("Seek", LuaAs<float>(&Speaker::Seek), LuaAs<const WString&>(&Speaker::Seek))
///             .Property("volume", &Speaker::GetVolume, [](Speaker& speaker, float value) { speaker.volume = value; })
///             .Property("state", &Speaker::GetState) // read-only
///             .Field("range", &Speaker::range)
///             .ReadField("sound", &Speaker::sound);
///         LuaGlobal(L, "CreateSpeaker", [](LuaCast<Sound> sound) { return CreateSpeaker(sound); });
///         LuaConstants(L, { { "SPEAKER_STOPPED", SPEAKER_STOPPED }, { "SPEAKER_PLAYING", SPEAKER_PLAYING } });
///     }
///
/// Any function pointer, member function or lambda without captures will do. `LuaConvert.h` says what may be passed and
/// returned. A lambda gets the object as a reference, or as a shared pointer to keep it alive during the call.
///
/// - `Method`, `LuaGlobal`: one function. Missing arguments are nil, surplus ones ignored, a nil object is an empty
///   pointer.
/// - `Overload`, `LuaGlobalOverload`: the first form that fits by the number of arguments, then by their types. Among
///   several forms nil fits no `std::shared_ptr`, but `LuaCast`.
/// - `int (lua_State*)` is called as it is, for results that only the script API can express.
/// - Every class inherits members and operators of its ancestors, whichever is registered first. Keys that an engine
///   object does not know go to its `GetField` and `SetField`.
/// - An exception out of engine code is reported through `RuntimeError` and ends the script, whatever the script
///   catches. A `LuaError` is an ordinary script error.
namespace Corvane
{

template<class T>
concept LuaNumber = std::is_arithmetic_v<T> || std::is_enum_v<T>;

template<class T>
concept LuaLambda = std::is_class_v<T> && requires(T function)
{
    +function;
};

/// Stands for an argument that a call leaves out.
struct LuaDefault
{
    LuaDefault(std::nullptr_t = nullptr) {}
    LuaDefault(bool value) : kind(LuaKind::BOOLEAN), integer(value) {}
    LuaDefault(const char* value) : kind(LuaKind::TEXT), text(value) {}
    template<LuaNumber T>
    LuaDefault(T value) : kind(LuaKind::NUMBER)
    {
        isinteger = !std::is_floating_point_v<T>;
        if constexpr (std::is_floating_point_v<T>)
            number = value;
        else
            integer = static_cast<int64_t>(value);
    }

    void Push(lua_State* L) const;

    LuaKind kind = LuaKind::NIL;
    bool isinteger = false;
    union
    {
        int64_t integer = 0;
        double number;
        const char* text;
    };
};

/// One function as scripts call it. What it expects is data, so that all functions of one signature share their code.
struct LuaForm
{
    static constexpr int ANY_COUNT = -1;

    int (*call)(lua_State* L, const LuaForm& form);
    const LuaParameter* parameters;
    int count;                             // of parameters
    unsigned char target[16] = {};         // the function, member function or member pointer
    std::vector<LuaDefault> defaults = {}; // for the last parameters

    template<class F>
    LuaForm(int (*call)(lua_State*, const LuaForm&), const LuaParameter* parameters, int count, F function)
        : call(call), parameters(parameters), count(count)
    {
        static_assert(sizeof(F) <= sizeof(target));
        std::memcpy(target, &function, sizeof(F));
    }

    template<class F>
    F GetTarget() const
    {
        F function;
        std::memcpy(&function, target, sizeof(F));
        return function;
    }

    int GetRequired() const { return count - static_cast<int>(defaults.size()); }
};

template<class T>
using LuaPlain = std::remove_cv_t<std::remove_reference_t<T>>;

/// Reads arguments of the types A from the stack, calls, and pushes a result of the type R.
template<class R, class... A>
struct LuaInvoke
{
    static constexpr int count = static_cast<int>(sizeof...(A)) - (std::is_same_v<A, lua_State*> + ... + 0);

    static const LuaParameter* GetParameters()
    {
        static const LuaParameter list[] = { LuaConvert<LuaPlain<A>>::Parameter()..., {} };
        return list;
    }

    template<class F>
    static int Run(lua_State* L, F&& function)
    {
        return Run(L, function, std::index_sequence_for<A...>());
    }

private:
    template<class F, size_t... I>
    static int Run(lua_State* L, F& function, std::index_sequence<I...>)
    {
        static_assert(((!std::is_same_v<A, lua_State*> || I + 1 == sizeof...(A)) && ...), "lua_State* comes last.");
        const auto call = [&]() -> R { return function(LuaConvert<LuaPlain<A>>::Get(L, static_cast<int>(I) + 1)...); };
        if constexpr (!std::is_void_v<R>) return LuaConvert<LuaPlain<R>>::Push(L, call());
        call();
        return 0;
    }
};

LuaForm LuaMakeForm(lua_CFunction function); // gets the stack as it is

template<class R, class... A>
LuaForm LuaMakeForm(R (*function)(A...))
{
    const auto call = [](lua_State* L, const LuaForm& form)
    { return LuaInvoke<R, A...>::Run(L, form.GetTarget<R (*)(A...)>()); };
    return LuaForm(call, LuaInvoke<R, A...>::GetParameters(), LuaInvoke<R, A...>::count, function);
}

template<class R, class C, class... A, class M>
LuaForm LuaMakeMemberForm(M method)
{
    if constexpr (std::is_base_of_v<Object, C>)
        LuaObjectType<C>(); // C may be a base that has no registration of its own
    const auto call = [](lua_State* L, const LuaForm& form)
    {
        const auto invoke = [method = form.GetTarget<M>()](auto&& self, auto&&... arguments) -> R
        { return (self.*method)(std::forward<decltype(arguments)>(arguments)...); };
        return LuaInvoke<R, C, A...>::Run(L, invoke);
    };
    return LuaForm(call, LuaInvoke<R, C, A...>::GetParameters(), LuaInvoke<R, C, A...>::count, method);
}

template<class R, class C, class... A>
LuaForm LuaMakeForm(R (C::*method)(A...))
{
    return LuaMakeMemberForm<R, C, A...>(method);
}

template<class R, class C, class... A>
LuaForm LuaMakeForm(R (C::*method)(A...) const)
{
    return LuaMakeMemberForm<R, C, A...>(method);
}

template<LuaLambda F>
LuaForm LuaMakeForm(F function)
{
    return LuaMakeForm(+function);
}

inline LuaForm LuaMakeForm(LuaForm form)
{
    return form;
}

/// Makes the last parameters optional.
template<class F, class... D>
LuaForm LuaDefaults(F function, D... defaults)
{
    LuaForm form = LuaMakeForm(function);
    form.defaults = { LuaDefault(defaults)... };
    return form;
}

template<class... A>
struct LuaSelect
{
    template<class R, class C>
    constexpr auto operator()(R (C::*method)(A...)) const
    {
        return method;
    }
    template<class R, class C>
    constexpr auto operator()(R (C::*method)(A...) const) const
    {
        return method;
    }
    template<class R>
    constexpr auto operator()(R (*function)(A...)) const
    {
        return function;
    }
};

/// Picks an overload by its parameter types: LuaAs<float, bool>(&Speaker::SetVolume).
template<class... A>
inline constexpr LuaSelect<A...> LuaAs{};

struct LuaClassRecord;

/// The short way to a data member, for an object and a value (on top of the stack) that are known to fit.
struct LuaFieldAccess
{
    int (*read)(lua_State* L, void* self, const LuaForm& form) = nullptr;
    int (*write)(lua_State* L, void* self, const LuaForm& form) = nullptr;
};

/// The part of `LuaClass` that does not depend on the class.
class LuaClassBase
{
protected:
    LuaClassBase(lua_State* L, LuaType& type, const char* name);

    void Add(const char* name, std::initializer_list<LuaForm> forms, bool overload);
    void AddProperty(const char* name, const LuaForm& get, const LuaForm* set, bool callable = false);
    void AddField(const char* name, const LuaForm& get, const LuaForm* set, LuaFieldAccess access);
    void AddIndex(const LuaForm& get, const LuaForm* set);
    void AddOperator(const char* name, std::initializer_list<LuaForm> forms);
    void RemoveMember(const char* name);

    lua_State* L;
    LuaClassRecord& record;
};

/// Registers a class under a name. Calling the class itself is calling its "new". Classes that derive from `Object` are
/// held by shared pointers, all others by value.
///
/// Added by itself: "new" for a class that can be made without arguments; `==`, `<` and `<=` of value types.
template<class T, class... Bases>
class LuaClass : LuaClassBase
{
    static constexpr bool isobject = std::is_base_of_v<Object, T>;

public:
    LuaClass(lua_State* L, const char* name) : LuaClassBase(L, Describe(), name)
    {
        if constexpr (!isobject) AddComparisons();
        if constexpr (isobject && std::is_default_constructible_v<T>)
            Method("new", [] { return std::make_shared<T>(); });
        else if constexpr (std::is_default_constructible_v<T>)
            Method("new", [] { return T(); });
    }

    template<class F>
    LuaClass& Method(const char* name, F function)
    {
        Add(name, { LuaMakeForm(function) }, false);
        return *this;
    }

    template<class... F>
    LuaClass& Overload(const char* name, F... forms)
    {
        Add(name, { LuaMakeForm(forms)... }, true);
        return *this;
    }

    template<class G>
    LuaClass& Property(const char* name, G get)
    {
        AddProperty(name, LuaMakeForm(get), nullptr);
        return *this;
    }

    template<class G, class S>
    LuaClass& Property(const char* name, G get, S set)
    {
        const LuaForm setter = LuaMakeForm(set);
        AddProperty(name, LuaMakeForm(get), &setter);
        return *this;
    }

    /// A data member. Lists and values such as `Vec3` are references: `box.min.x = 1` changes the box.
    template<class M, class C>
    LuaClass& Field(const char* name, M C::*member)
    {
        return AddField<M>(name, static_cast<M T::*>(member));
    }

    /// The same for one that lies elsewhere.
    template<class M>
    LuaClass& Field(const char* name, M& (*find)(T&))
    {
        return AddField<M>(name, find);
    }

    /// A data member that scripts read but never change.
    template<class M, class C>
    LuaClass& ReadField(const char* name, M C::*member)
    {
        const auto field = static_cast<M T::*>(member);
        const LuaForm get(CallOnSelf<GetMember<M, M T::*, false>>, LuaInvoke<void, T>::GetParameters(), 1, field);
        LuaClassBase::AddField(name, get, nullptr, { GetMember<M, M T::*, false> });
        return *this;
    }

    /// A list whose items are made as they are read: count(T&), item(T&, size_t position), from 0.
    template<LuaLambda C, LuaLambda I>
    LuaClass& List(const char* name, C, I)
    {
        static constexpr LuaListType list{
            .size = [](const void* self) -> size_t { return C()(*static_cast<const T*>(self)); },
            .push =
                [](lua_State* L, void* self, size_t position)
            {
                const auto item = I()(*static_cast<T*>(self), position);
                return LuaConvert<LuaPlain<decltype(item)>>::Push(L, item);
            },
            .list = [](const void* self, Holdings& holdings)
            { holdings.objects.push_back(static_cast<const T*>(self)); },
        };
        const auto get = [](lua_State* L, const LuaForm&)
        {
            const auto self = LuaConvert<std::shared_ptr<T>>::Get(L, 1);
            LuaPushList(L, list, self.get(), false, self);
            return 1;
        };
        AddProperty(name, LuaForm(get, LuaInvoke<void, T>::GetParameters(), 1, nullptr), nullptr);
        return *this;
    }

    /// An operator such as "__add". With two operands the first form that fits is called.
    template<class... F>
    LuaClass& Meta(const char* name, F... forms)
    {
        AddOperator(name, { LuaMakeForm(forms)... });
        return *this;
    }

    /// Keys that are no members, when they fit: get(T&, int key), set(T&, int key, value).
    template<class G>
    LuaClass& Index(G get)
    {
        AddIndex(LuaMakeForm(get), nullptr);
        return *this;
    }

    template<class G, class S>
    LuaClass& Index(G get, S set)
    {
        const LuaForm setter = LuaMakeForm(set);
        AddIndex(LuaMakeForm(get), &setter);
        return *this;
    }

    /// "debug", as a property and as a method. The function returns a new table; engine objects inherit theirs.
    template<class F>
    LuaClass& Debug(F function)
    {
        AddProperty("debug", LuaMakeForm(function), nullptr, true);
        return *this;
    }

    /// Takes back what was added by itself: "new", "__eq", "__lt" or "__le".
    LuaClass& Remove(const char* name)
    {
        RemoveMember(name);
        return *this;
    }

private:
    template<class B>
    static void* CastToBase(void* pointer)
    {
        return static_cast<B*>(static_cast<T*>(pointer));
    }

    static LuaType& Describe()
    {
        static const LuaType::Base bases[] = { { &LuaTypeOf<Bases>(), CastToBase<Bases> }..., {} };
        LuaType& type = LuaTypeOf<T>();
        type.bases = bases;
        if constexpr (isobject)
            LuaObjectType<T>();
        else if constexpr (!std::is_trivially_destructible_v<T>)
            type.destroy = [](void* box) { static_cast<LuaValueBox<T>*>(box)->value.~T(); };
        if constexpr (!isobject) type.list = LuaGetLister<T>();
        return type;
    }

    void AddComparisons()
    {
        if constexpr (requires(const T& a, const T& b) { bool(a == b); })
            Meta("__eq", [](const T& a, const T& b) { return bool(a == b); });
        if constexpr (requires(const T& a, const T& b) { bool(a < b); })
            Meta("__lt", [](const T& a, const T& b) { return bool(a < b); });
        if constexpr (requires(const T& a, const T& b) { bool(a <= b); })
            Meta("__le", [](const T& a, const T& b) { return bool(a <= b); });
    }

    template<auto access>
    static int CallOnSelf(lua_State* L, const LuaForm& form)
    {
        return access(L, &LuaConvert<T>::Get(L, 1), form);
    }

    /// `F` finds the member: its own pointer, or a function.
    template<class M, class F>
    LuaClass& AddField(const char* name, F find)
    {
        const LuaForm get(CallOnSelf<GetMember<M, F, true>>, LuaInvoke<void, T>::GetParameters(), 1, find);
        const LuaForm set(CallOnSelf<SetMember<M, F>>, LuaInvoke<void, T, M>::GetParameters(), 2, find);
        LuaClassBase::AddField(name, get, &set, { GetMember<M, F, true>, SetMember<M, F> });
        return *this;
    }

    template<class M, class F, bool writable>
    static int GetMember(lua_State* L, void* self, const LuaForm& form)
    {
        M& member = std::invoke(form.GetTarget<F>(), *static_cast<T*>(self));
        if constexpr (LuaIsList<M>)
            LuaPushList(L, LuaConvert<M>::type, &member, writable);
        else if constexpr (writable && requires { typename LuaConvert<M>::IsValue; })
            LuaPushPart(L, LuaTypeOf<M>(), &member);
        else
            LuaConvert<M>::Push(L, member);
        return 1;
    }

    template<class M, class F>
    static int SetMember(lua_State* L, void* self, const LuaForm& form)
    {
        std::invoke(form.GetTarget<F>(), *static_cast<T*>(self)) = LuaConvert<M>::Get(L, lua_gettop(L));
        return 0;
    }
};

void LuaSetGlobal(lua_State* L, const char* name, std::initializer_list<LuaForm> forms, bool overload);

/// A global function. It replaces a class of the same name, whose values keep their members.
template<class F>
void LuaGlobal(lua_State* L, const char* name, F function)
{
    LuaSetGlobal(L, name, { LuaMakeForm(function) }, false);
}

template<class... F>
void LuaGlobalOverload(lua_State* L, const char* name, F... forms)
{
    LuaSetGlobal(L, name, { LuaMakeForm(forms)... }, true);
}

void LuaConstants(lua_State* L, std::initializer_list<std::pair<const char*, lua_Integer>> constants);

/// Once, after the last registration: hands members and operators down from ancestors.
void LuaLink(lua_State* L);

}
