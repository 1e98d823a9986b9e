// Stands in for the library "zn" in tests. It writes its calls down, and the name of a task decides what becomes of it.
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <stdexcept>
#include <string>
#include <thread>

// Offers the engine's C functions on top of one Engine object, which is the handle that callers
// pass around. Most setters add a line to its `told`, and zn_engine_process writes these lines to
// "told.txt" in the processing directory, which therefore has to be set before. Words in the task
// choose between success, an error code, an exception and an endless run that a cancel from
// another thread ends.
#define ENTRY extern "C" __attribute__((visibility("default")))

namespace {

// The callback gets its address, so the order and sizes of the fields must agree with what the
// caller declares.
struct Message {
    int64_t seconds;
    int32_t level;
    uint8_t id[16];
    const char* text;
};
struct Engine {
    int32_t (*log)(void*, const Message*);
    void* user;
    std::string folder, told;
    // Atomic, because the cancel comes from another thread while the task runs. It is never reset.
    std::atomic<bool> stopped{false};
};
Engine& engine(void* handle) { return *static_cast<Engine*>(handle); }
int32_t note(void* handle, std::string line) {
    engine(handle).told += line + "\n";
    // Always 0, so that the functions above the C interface can return it as their success.
    return 0;
}

}  // namespace

ENTRY int32_t zn_engine_create(void** handle, int32_t (*log)(void*, const Message*), void* user) {
    *handle = new Engine{log, user, {}, {}, {}};
    return 0;
}
ENTRY void zn_engine_destroy(void* handle) { delete &engine(handle); }
ENTRY int32_t zn_engine_get_error(void*, char* text, int32_t size) {
    std::snprintf(text, static_cast<size_t>(size), "The task is no good.");
    return 0;
}
ENTRY int32_t zn_engine_set_vsi_path_option(void* handle, const char* path, const char* key, const char* value) {
    // A null pointer must not reach std::string, so it is written as a word.
    return note(handle, std::string(path) + " " + key + "=" + (value ? value : "null"));
}
ENTRY int32_t zn_engine_set_projection_engine_data_homes(void*, const char* folders) { return *folders ? 0 : 1; }
ENTRY int32_t zn_engine_set_deep_learning_environment(void* handle, const char* folder) {
    return *folder ? note(handle, std::string("learning ") + folder) : 1;
}
ENTRY int32_t zn_engine_set_processing_directory(void* handle, const char* folder) {
    engine(handle).folder = folder;
    return 0;
}
ENTRY int32_t zn_engine_process(void* handle, const char* task, int32_t (*progress)(void*, double), void* user) {
    Engine& own = engine(handle);
    note(handle, task);
    if (progress) note(handle, "progress " + std::to_string(progress(user, 0.5)));
    if (own.log) {
        Message message{3, 2, {}, "half done"};
        note(handle, "log " + std::to_string(own.log(own.user, &message)));
    }
    // Written before the task's fate is decided, so that tests can read the calls after an error
    // as well.
    if (std::FILE* file = std::fopen((own.folder + "/told.txt").c_str(), "w")) {
        std::fputs(own.told.c_str(), file);
        std::fclose(file);
    }
    if (std::strstr(task, "raising")) throw std::runtime_error("out of everything");
    while (std::strstr(task, "endless") && !own.stopped) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // The word "bad" goes before a cancel: 7 for it, 2 if stopped, else 0.
    return std::strstr(task, "bad") ? 7 : own.stopped ? 2 : 0;
}
ENTRY int32_t zn_engine_cancel_processing(void* handle) {
    engine(handle).stopped = true;
    return 0;
}

#define UNUSED(name) \
    ENTRY void name() {}
UNUSED(zn_get_version)
UNUSED(zn_get_build_id)
UNUSED(zn_get_current_executable)
UNUSED(zn_engine_set_name)
UNUSED(zn_engine_set_child_process_executable)
UNUSED(zn_engine_setup_as_child)
UNUSED(zn_engine_process_as_child)
UNUSED(zn_engine_add_auxiliary_data)
UNUSED(zn_engine_get_auxiliary_data)
UNUSED(zn_engine_estimate_storage_requirements)
UNUSED(zn_engine_query_total_resolution)
UNUSED(zn_engine_generate_tasks)
UNUSED(zn_engine_get_iteration_info)
UNUSED(zn_engine_get_stage_info)
UNUSED(zn_engine_get_tasks)
UNUSED(zn_engine_get_progress)
UNUSED(zn_engine_get_task_progress)
UNUSED(zn_engine_get_task_log)
UNUSED(zn_engine_generate_metadata)
