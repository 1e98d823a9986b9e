// Loads functions from a library that a sensor's supplier provides and a setting names. The library is used only if it
// has all functions that are asked for. It then stays loaded until the process ends:
//
//     struct Translator {
//         int32_t (*open)(const char* name) = nullptr;
//         Translator() { SupplierLibrary(setting("Software\\...", "Library").value_or("")).take("Open", open); }
//     };
#pragma once

#include <dlfcn.h>

#include <string>

namespace vexa {

class SupplierLibrary {
public:
    explicit SupplierLibrary(const std::string& file)
        : library_(file.empty() ? nullptr : dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL)) {}

    // Takes pairs of a name and a function pointer. False when there is no library or a function is missing; all
    // pointers are null then.
    template<class Function, class... More> bool take(const char* name, Function*& function, More&&... more) {
        function = library_ ? reinterpret_cast<Function*>(dlsym(library_, name)) : nullptr;
        if (!function) {
            if (library_) dlclose(library_);
        } else if constexpr (sizeof...(More) > 0) {
            if (!take(more...)) function = nullptr;
        }
        return function;
    }

private:
    void* library_;
};

}  // namespace vexa
