/*
 * Turns the module's class entries into keys below Classes in the user's settings, and takes them
 * out again. Both public functions hand their work to forAllClasses, which runs it for each entry
 * within one changeSettings call. Adding and removing take their key names from the same Names, so
 * that removal finds what registration wrote.
 */
#include "common/registration.h"

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/settings.h"
#include "common/module.h"

namespace vexa {
namespace {

constexpr char typeLibrary[] = "{41C506B6-F92F-4F6E-BA5B-AFC4AD597ABF}";
constexpr Guid programmable{"40FC6ED5-2438-11CF-A3DB-080036F12502"};  // the category of every class
constexpr char classesRoot[] = "Classes\\";

// With the prefix vexaDataSourcesRaster and the name TextCipherer, program is
// vexaDataSourcesRaster.TextCipherer, and versionedProgram adds .1 to it. Members are initialized
// in the order of declaration, so program must stay ahead of versionedProgram.
struct Names {
    explicit Names(const ClassEntry::Facts& facts)
        : classId(toText(facts.clsid)),
          program(std::string(thisModule.programPrefix) + "." + facts.name),
          versionedProgram(program + ".1") {}
    std::string classId, program, versionedProgram;
};

void removeClass(SettingsKey& root, const Names& names) {
    for (const std::string& key : {"CLSID\\" + names.classId, names.program, names.versionedProgram})
        root.remove(classesRoot + key);
}

void addClass(SettingsKey& root, const ClassEntry::Facts& facts, const std::string& library) {
    const Names names(facts);
    // Starts from nothing, so that a key of an earlier registration, such as a category that the
    // class has no more, doesn't stay behind.
    removeClass(root, names);
    // An empty name stands for the default value of a key.
    const auto set = [&](const std::string& key, std::string_view name, const std::string& value) {
        root.keyAt(classesRoot + key).values[std::string(name)] = value;
    };
    const std::string classKey = "CLSID\\" + names.classId;
    set(classKey, "", names.program);
    set(classKey + "\\InprocServer32", "", library);
    set(classKey + "\\InprocServer32", "ThreadingModel", facts.freeThreaded ? "Both" : "Apartment");
    set(classKey + "\\VersionIndependentProgID", "", names.program);
    set(classKey + "\\ProgID", "", names.versionedProgram);
    set(classKey + "\\TypeLib", "", typeLibrary);
    // A class without a category of its own has the null Guid here, which gets no key.
    for (const Guid& category : {programmable, facts.category})
        if (category != Guid{}) root.keyAt(classesRoot + classKey + "\\Implemented Categories\\" + toText(category));
    set(names.program, "", names.program);
    set(names.program + "\\CLSID", "", names.classId);
    set(names.program + "\\CurVer", "", names.versionedProgram);
    set(names.versionedProgram, "", names.program);
    set(names.versionedProgram + "\\CLSID", "", names.classId);
}

// Changes all classes in one transaction, so that either all or none are registered.
template<class Work> HRESULT forAllClasses(Work&& work) {
    return guarded([&] {
        try {
            changeSettings(SettingsScope::user, [&](SettingsKey& root) {
                for (const ClassEntry* entry : thisModule.classes)
                    if (entry) work(root, entry->facts());
            });
        } catch (const std::exception& problem) {
            fail(SELFREG_E_CLASS, problem.what());
        }
    });
}

}  // namespace

HRESULT registerClasses() {
    // This guard covers libraryPath, which runs before forAllClasses sets up its own.
    return guarded([&] {
        const std::string library = libraryPath();
        return forAllClasses(
            [&](SettingsKey& root, const ClassEntry::Facts& facts) { addClass(root, facts, library); });
    });
}

HRESULT unregisterClasses() {
    return forAllClasses([](SettingsKey& root, const ClassEntry::Facts& facts) { removeClass(root, Names(facts)); });
}

}  // namespace vexa
