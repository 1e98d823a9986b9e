// Implements the interfaces of persisted classes from a field list (fields.h):
//
//     class RecordSet final : public Object<RecordSet, IRecordSet, IRecordSetInit, Persisted<RecordSet>> {
//     public:
//         struct State { ...; void fields(auto& a) { ... } };
//         static constexpr Versions versions{1};
//         State state;
//         ...
//
// Persisted<Self> answers IPersistStream, IClone and IDocumentVersionSupport; PersistedInText<Self> adds the XML and
// JSON forms. The single parts (StreamForm, CloneForm, VersionForm, XmlForm, JsonForm) serve classes that answer fewer;
// few answer JsonStreamForm, too.
//
// Objects are read into a fresh state, which replaces the old one at the end. Damaged texts and streams therefore
// change nothing. A class can add:
//   using VersionWord = int32_t;       the width of the version in the stream (16 bits otherwise); `void`: no version
//                                      is stored, it follows from the document's version
//   static constexpr Versions textVersions{...};    where XML and JSON began or ended at other documents than streams
//   void State::check()                raises (by `fail`) when the state that was read is invalid
//   void afterStateChange()            drops or renews what the class had computed from the old state
//   void completeState()               computes missing parts of the state before it is stored, copied or compared
//   bool changed = false;              whether the object has to be saved; without this member it always has
#pragma once

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/fields.h"

namespace vexa {

template<class Self> constexpr Versions textVersionsOf() {
    if constexpr (requires { Self::textVersions; }) return Self::textVersions;
    else return Self::versions;
}

template<class Self> struct PersistedState {
    using State = typename Self::State;

    static void save(const State& state, IStream* stream, bool clearDirty) {
        StreamWriter out(stream, clearDirty);
        const int version = checkedVersion(Self::versions.at(documentVersionOf(stream)));
        if constexpr (!std::is_void_v<VersionWord>) out.put(static_cast<VersionWord>(version));
        StreamSaver saver(out, version);
        const_cast<State&>(state).fields(saver);  // the same function reads and writes; the saver only reads
    }
    static State load(IStream* stream, State state) {
        StreamReader in(stream);
        int version = 0;
        if constexpr (std::is_void_v<VersionWord>)
            version = checkedVersion(Self::versions.at(documentVersionOf(stream)));
        else version = in.get<VersionWord>();
        if (version > Self::versions.newestVersion())
            fail(E_FAIL, std::string("The stored ") + Self::className + " is of a newer version than is known here.");
        StreamLoader loader(in, version);
        state.fields(loader);
        return checkedState(std::move(state));
    }
    template<class Element> static void write(const State& state, Element element) {
        TextSaver<Element> saver(element, checkedVersion(textVersionsOf<Self>().at(element.version())));
        const_cast<State&>(state).fields(saver);
    }
    template<class Element> static State read(Element element, State state) {
        TextLoader<Element> loader(element, textVersionsOf<Self>().newestVersion());
        state.fields(loader);
        return checkedState(std::move(state));
    }
    // The stored form, by which states are compared.
    static std::vector<uint8_t> bytesOf(const State& state) {
        const Ref<IBlobStream> memory = newMemoryStream();
        save(state, memory.get(), false);
        const uint8_t* bytes = nullptr;
        uint32_t count = 0;
        vexa::check(memory->GetBuffer(&bytes, &count));
        return {bytes, bytes + count};
    }
    static State separated(State copy) {
        Separator separator{{Self::versions.newestVersion()}};
        copy.fields(separator);
        return copy;
    }
    static auto& of(Self& self) {
        if constexpr (requires { self.completeState(); }) self.completeState();
        return self.state;
    }
    // `stored`: the state is the same as in the object's document, so the object doesn't need to be saved.
    static void take(Self& self, State state, bool stored = false) {
        self.state = std::move(state);
        setChanged(self, !stored);
        if constexpr (requires { self.afterStateChange(); }) self.afterStateChange();
    }
    static void setChanged(Self& self, bool changed) {
        if constexpr (requires { self.changed; }) self.changed = changed;
    }

private:
    template<class T> struct Word { using type = int16_t; };
    template<class T>
    requires requires { typename T::VersionWord; }
    struct Word<T> {
        using type = typename T::VersionWord;
    };
    using VersionWord = typename Word<Self>::type;

    static int checkedVersion(int version) {
        if (version < 1) fail(E_FAIL, std::string("A document of this version can't hold a ") + Self::className + ".");
        return version;
    }
    static State checkedState(State state) {
        if constexpr (requires { state.check(); }) state.check();
        return state;
    }
};

template<class Self> struct StreamForm : IPersistStream {
    OBJECT_PART(IPersistStream);

    HRESULT GetClassID(Guid* classId) override { return give(classId, Self::clsid); }
    HRESULT IsDirty() override {
        if constexpr (requires(Self & s) { s.changed; }) return self().changed ? S_OK : S_FALSE;
        return S_OK;
    }
    HRESULT Load(IStream* stream) override {
        return guarded([&] { PersistedState<Self>::take(self(), PersistedState<Self>::load(stream, {}), true); });
    }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        return guarded([&] {
            PersistedState<Self>::save(PersistedState<Self>::of(self()), stream, clearDirty);
            if (clearDirty) PersistedState<Self>::setChanged(self(), false);
        });
    }
    HRESULT GetSizeMax(uint64_t*) override { return S_OK; }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

template<class Self> struct CloneForm : IClone {
    OBJECT_PART(IClone);

    HRESULT Clone(IClone** copy) override {
        if (!copy) return E_INVALIDARG;
        *copy = nullptr;
        return guarded([&] {
            Ref<Self> made = make<Self>();
            PersistedState<Self>::take(*made, PersistedState<Self>::separated(PersistedState<Self>::of(self())), true);
            *copy = made.detach();
        });
    }
    HRESULT Assign(IClone* source) override {
        if (!source) return E_INVALIDARG;
        return guarded([&] {
            const Ref<Self> other = implementation<Self>(source);
            if (!other) fail(E_FAIL, std::string("Only another ") + Self::className + " can be assigned.");
            PersistedState<Self>::take(self(), PersistedState<Self>::separated(PersistedState<Self>::of(*other)));
        });
    }
    // Objects are equal when their stored forms are; an object that can't be stored equals nothing.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        return guarded(equal, [&] {
            const Ref<Self> same = implementation<Self>(other);
            try {
                if (same)
                    give(equal, PersistedState<Self>::bytesOf(PersistedState<Self>::of(self())) ==
                                    PersistedState<Self>::bytesOf(PersistedState<Self>::of(*same)));
            } catch (const Failure&) {}
        });
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
        return tell(identical, other && sameObject(static_cast<IClone*>(this), other));
    }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

template<class Self> struct VersionForm : IDocumentVersionSupportGEN {
    using Interfaces = Answers<IDocumentVersionSupportGEN>;

    HRESULT IsSupportedAtVersion(vexaQuorinVersion version, VARIANT_BOOL* supported) override {
        return give(supported, Self::versions.supports(version) || textVersionsOf<Self>().supports(version));
    }
    HRESULT ConvertToSupportedObject(vexaQuorinVersion, IUnknown** object) override {
        return give(object, Ref<IUnknown>());
    }
};

template<class Self> struct XmlForm : IXMLSerialize, IXMLVersionSupport {
    OBJECT_PART(IXMLSerialize, IXMLVersionSupport);

    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_POINTER;
        return guarded([&] {
            data->element().setTypeName(factsOf<Self>().typeName);
            PersistedState<Self>::write(PersistedState<Self>::of(self()), data->element());
        });
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_POINTER;
        return guarded(
            [&] { PersistedState<Self>::take(self(), PersistedState<Self>::read(data->element(), self().state)); });
    }
    HRESULT get_MinNamespaceSupported(BSTR* name) override {
        return give(name, namespaceOf(textVersionsOf<Self>().firstDocument()));
    }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

template<class Self> struct JsonForm : IJSONRasterSerialize {
    OBJECT_PART(IJSONRasterSerialize);

    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        if (!object) return E_INVALIDARG;
        return guarded([&] {
            JsonElement element(jsonOf(object), options);
            element.setTypeName(factsOf<Self>().typeName);
            PersistedState<Self>::write(PersistedState<Self>::of(self()), element);
        });
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        if (!object) return E_INVALIDARG;
        return guarded([&] {
            PersistedState<Self>::take(self(),
                                       PersistedState<Self>::read(JsonElement(jsonOf(object), options), self().state));
        });
    }
    HRESULT get_TypeName(BSTR* name) override { return give(name, factsOf<Self>().typeName); }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

// The JSON form as text in a stream.
template<class Self> struct JsonStreamForm : ICIMPersistStream {
    OBJECT_PART(ICIMPersistStream);

    HRESULT Save(IStream* stream, int32_t flags) override {
        return guarded([&] {
            StreamWriter out(stream);
            const std::string text = toJson(this);
            if (flags == WithClassID) out.put(Self::clsid);
            out.text(text);
        });
    }
    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            const auto json = create<IJSONObject>(classes::JSONObject);
            check(json->ParseString(Bstr(StreamReader(stream).text())));
            check(static_cast<Self&>(*this).DeserializeJSONObject(nullptr, json.get()));
        });
    }
};

template<class Self> struct Persisted : StreamForm<Self>, CloneForm<Self>, VersionForm<Self> {
    using Interfaces = Answers<StreamForm<Self>, CloneForm<Self>, VersionForm<Self>>;
};

template<class Self> struct PersistedInText : Persisted<Self>, XmlForm<Self>, JsonForm<Self> {
    using Interfaces = Answers<Persisted<Self>, XmlForm<Self>, JsonForm<Self>>;
};

}  // namespace vexa
