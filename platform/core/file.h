// Files that are never half written: what is there afterwards is the old content or the new, also when the disk is full
// or the process is killed. Failures name the file and the reason.
#pragma once

#include "platform/core/held_file.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

bool fileExists(const std::string& path);
std::string readFile(const std::string& path);
bool readFileIfThere(const std::string& path,
                     std::string& content);  // false when there is none; other trouble is raised

// Writes beside the file and takes its place at the end. `mode` is that of a new file (0600 keeps it to its owner); one
// that is there keeps its own.
void replaceFile(const std::string& path, std::string_view content, uint32_t mode = 0666);

// The same for thousands of files: none waits for the disk, and new ones have the usual mode.
void writeSmallFile(const std::string& path, std::string_view content);

void renameFile(const std::string& from, const std::string& to);    // takes the place of `to`
bool renameIfFree(const std::string& from, const std::string& to);  // false when `to` exists: neither is touched
void copyFile(const std::string& from, const std::string& to);      // with its mode; a killed process leaves a part
void removeFile(const std::string& path);                           // no failure when there is none
void makeFolders(const std::string& path, uint32_t mode = 0777);

// Held by one at a time, thread or process, and given back when its holder ends, however that ends:
//
//     const FileLock turn(path);                       // waits for it
//     if (const FileLock claim{path, FileLock::claimed}) ...   // ours, or false at once while another has it
//
// The file is made if need be. A lock that is waited for or tried leaves it; a claim takes it away again, so that the
// file is there only as long as somebody holds it, or until the next claim where its holder was killed.
class FileLock {
public:
    enum Way { waiting, tried, claimed };
    explicit FileLock(const std::string& path, Way way = waiting);
    FileLock(FileLock&& other) noexcept;
    FileLock& operator=(FileLock&& other) noexcept;
    ~FileLock();
    explicit operator bool() const { return bool(file_); }

private:
    std::string claimed_;  // the file to take away
    HeldFile file_;
};

// Raises what the system's last error number says, as a code and a text.
[[noreturn]] void failWithErrno(const std::string& path, const char* what);

}  // namespace vexa
