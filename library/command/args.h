// The arguments of a command, read by name and type:
//
//     const int32_t levels = args.number("Levels", -1);
//     const auto area = args.object<IEnvelope>("Extent");     // null when absent
//
// A value of the wrong type raises E_INVALIDARG with its name. Required values are read by `args.required("Raster")`.
// Objects may come packed, and then belong to the command. All other objects belong to the caller: copy them before you
// change them.
#pragma once

#include <vexa/commands.h>

#include "platform/core/containers.h"
#include "platform/core/pack.h"

namespace vexa {

class Args {
public:
    explicit Args(const VARIANT& argument) : wholeArgument_(argument), set_(wholeArgument_.object<IPropertySet>()) {}

    const Variant& wholeArgument() const { return wholeArgument_; }
    IPropertySet* set() const { return set_.get(); }  // null when the argument isn't a property set

    Variant value(std::string_view name) const { return property(set_.get(), name); }
    bool has(std::string_view name) const { return !value(name).empty(); }
    const Args& required(std::string_view name) const {
        if (!has(name)) fail(E_INVALIDARG, "The command needs \"" + std::string(name) + "\".");
        return *this;
    }

    std::string text(std::string_view name, std::string_view otherwise = {}) const {
        return read(name, std::string(otherwise), [](const Variant& value) { return value.text(); });
    }
    template<class T> T number(std::string_view name, T otherwise) const {
        return read(name, otherwise, [](const Variant& value) { return value.as<T>(); });
    }
    bool flag(std::string_view name, bool otherwise = false) const { return number(name, otherwise); }

    template<class I> Ref<I> object(std::string_view name) const {
        const Ref<IUnknown> found = UnpackObject(value(name));
        Ref<I> wanted = found.query<I>();
        if (found && !wanted) refuse(name);
        return wanted;
    }

private:
    template<class T, class Convert> T read(std::string_view name, T otherwise, Convert&& convert) const {
        const Variant found = value(name);
        if (found.empty()) return otherwise;
        try {
            return convert(found);
        } catch (const Failure&) {
            refuse(name);
        }
    }
    [[noreturn]] static void refuse(std::string_view name) {
        fail(E_INVALIDARG, "\"" + std::string(name) + "\" is of another kind than the command expects.");
    }

    Variant wholeArgument_;
    Ref<IPropertySet> set_;
};

}  // namespace vexa
