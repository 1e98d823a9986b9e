// Functions of a library that a sensor's supplier hands out, and that a setting names. It is only taken when it has all that are
// asked for, and then stays loaded, as its functions are called until the process ends:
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

    // False when there is no library or one of the functions is missing; pairs of a name and a pointer.
    template<class Function, class... More> bool take(const char* name, Function*& function, More&&... more) {
        function = library_ ? reinterpret_cast<Function*>(dlsym(library_, name)) : nullptr;
        if constexpr (sizeof...(More) > 0)
            if (function) return take(more...);
        if (!function && library_) dlclose(library_);
        return function;
    }

private:
    void* library_;
};

}  // namespace vexa
