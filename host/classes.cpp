// Lists the classes of the library, and registers them in the user's settings.
#include "host/command.h"

#include <algorithm>
#include <cstdio>
#include <dlfcn.h>

namespace host {
namespace {

// One class as it is listed: the id in braces, and the program's name and the class name joined by
// a dot.
struct Row {
    std::string name, id, program;
};

// The text has 38 characters: 32 digits, 4 hyphens and 2 braces. The last place is for the closing
// zero.
std::string textOf(const vexa::Guid& id) {
    char text[39];
    const auto& d = id.data4;
    std::snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.data1, id.data2, id.data3,
                  d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

// Calls the library directly, since its classes can't be found before they are registered.
void call(const char* function, const Arguments& arguments, const char* doneText) {
    void* library = dlopen(libraryFile().c_str(), RTLD_NOW | RTLD_LOCAL);
    // Stays null if either the library or the function can't be loaded, and dlerror then tells
    // which.
    const auto work = library ? reinterpret_cast<vexa::HRESULT (*)()>(dlsym(library, function)) : nullptr;
    if (!work) throw std::runtime_error(dlerror());
    // Throws on failure, so the line that reports success is printed only after the work is done.
    check(work(), function);
    if (arguments.json) std::printf("{\"library\": %s, \"result\": \"%s\"}\n", quoted(libraryFile()).c_str(), doneText);
    else std::printf("%s: %s\n", doneText, libraryFile().c_str());
}

}  // namespace

void listClasses(const Arguments& arguments) {
    std::vector<Row> rows;
    // The callback captures nothing, so that it can be passed as a plain function pointer. It
    // reaches the rows through the data argument, and copies the texts into strings of its own.
    check(
        vexa::ListClasses(
            [](void* data, const vexa::Guid& id, const char* program, const char* name) {
                static_cast<std::vector<Row>*>(data)->push_back({name, textOf(id), std::string(program) + "." + name});
            },
            &rows),
        "listing the classes");
    std::sort(rows.begin(), rows.end(), [](const Row& a, const Row& b) { return a.name < b.name; });
    if (arguments.json) {
        std::printf("[");
        // The comma goes before each row but the first. Without rows, the output is still a valid
        // empty list.
        for (size_t i = 0; i < rows.size(); ++i)
            std::printf("%s\n  {\"name\": %s, \"id\": \"%s\", \"program\": %s}", i > 0 ? "," : "",
                        quoted(rows[i].name).c_str(), rows[i].id.c_str(), quoted(rows[i].program).c_str());
        std::printf("\n]\n");
    } else {
        for (const Row& row : rows) std::printf("%-36s %s\n", row.name.c_str(), row.id.c_str());
    }
}

void registerLibrary(const Arguments& arguments) { call("vexaDllRegisterServer", arguments, "registered"); }
void unregisterLibrary(const Arguments& arguments) { call("vexaDllUnregisterServer", arguments, "removed"); }

}  // namespace host
