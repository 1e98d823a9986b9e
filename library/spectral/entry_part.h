// The common part of sample and sensor objects: id, name, descriptive texts, reading from files, and conversion from
// and to JSON. `Value` is the plain struct that an object holds.
#pragma once

#include <vexa/text_forms.h>

#include "platform/com/give.h"
#include "platform/com/new_guid.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "spectral/entry_json.h"
#include "spectral/record_file.h"

namespace vexa {

// Reports all failures with files and documents as E_FAIL, and keeps their message.
template<class Work> void orFail(Work&& work) {
    try {
        work();
    } catch (const Failure& failure) {
        fail(E_FAIL, failure.text());
    }
}

// Like `give`, but returns E_INVALIDARG instead of E_POINTER for a null pointer.
template<class Out, class Value> HRESULT handOut(Out* out, const Value& value) {
    return out ? give(out, value) : E_INVALIDARG;
}
// Returns null and S_FALSE for an empty list.
HRESULT handOut(IDoubleArray** out, const std::vector<double>& numbers);

Ref<IPropertySet> propertiesOf(const std::map<std::string, std::string>& texts);  // null if there are no texts
std::map<std::string, std::string> textsOf(IPropertySet* properties);

bool isOwnFormat(IPropertySet* options);  // whether a library's own file format was requested

template<class Lead, class Value> struct EntryPart : Lead, IJSONObjectSerialize {
    OBJECT_PART(Lead, IJSONObjectSerialize);
    Value value;

    HRESULT get_Id(Guid* id) override { return handOut(id, value.id); }
    HRESULT put_Id(const Guid* id) override { return putId(value.id, id); }
    HRESULT get_Name(BSTR* name) override { return handOut(name, value.name); }
    HRESULT put_Name(BSTR name) override {
        if (!name || SysStringLen(name) == 0) return E_INVALIDARG;
        return keep(value.name, name);
    }
    HRESULT get_Characteristics(IPropertySet** texts) override {
        if (!texts) return E_INVALIDARG;
        *texts = nullptr;
        return guarded([&] { return give(texts, propertiesOf(value.characteristics)); });
    }
    HRESULT put_Characteristics(IPropertySet* texts) override {
        if (!texts) return E_INVALIDARG;
        return guarded([&] {
            value.characteristics.clear();
            value.characteristics = textsOf(texts);
        });
    }

    HRESULT ReadRecordName(BSTR path, VARIANT_BOOL newId) override { return readFile(path, newId, &nameEntry); }
    HRESULT ReadRecordFile(BSTR path, VARIANT_BOOL newId) override { return readFile(path, newId, &readEntryFile); }

    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* target) override {
        if (!target) return E_INVALIDARG;
        return guarded([&] { writeEntry(jsonOf(target), value, !isOwnFormat(options)); });
    }
    HRESULT DeserializeJSONObject(IPropertySet*, IJSONObject* source) override {
        if (!source) return E_INVALIDARG;
        return guarded([&] { readEntry(jsonOf(source), value); });
    }

protected:
    static HRESULT putId(Guid& target, const Guid* id) {
        if (!id || *id == Guid{}) return E_INVALIDARG;
        target = *id;
        return S_OK;
    }

private:
    HRESULT readFile(BSTR path, VARIANT_BOOL newId, void (*take)(Value&, const std::string&)) {
        if (!path || SysStringLen(path) == 0) return E_INVALIDARG;
        return guarded([&] {
            if (newId == VARIANT_TRUE) value.id = newGuid();
            orFail([&] { take(value, bstrToUtf8(path)); });
        });
    }
};

}  // namespace vexa
