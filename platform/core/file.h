// Files are replaced as a whole: even when the disk is full or the process is killed, a file has either its old content
// or the new. Failures name the file and the reason.
#pragma once

#include "platform/core/held_file.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

bool fileExists(const std::string& path);
std::string readFile(const std::string& path);
bool readFileIfThere(const std::string& path,
                     std::string& content);  // false when there is no file; other failures are raised

// Writes a draft beside the file and renames it at the end. `mode` is for new files (0600 keeps them to their owner);
// an existing file keeps its mode.
void replaceFile(const std::string& path, std::string_view content, uint32_t mode = 0666);

// Like replaceFile, but doesn't wait until the disk has the data, which matters for thousands of files. New files have
// the usual mode.
void writeSmallFile(const std::string& path, std::string_view content);

void renameFile(const std::string& from, const std::string& to);    // replaces `to`
bool renameIfFree(const std::string& from, const std::string& to);  // false, without any change, when `to` exists
void copyFile(const std::string& from, const std::string& to);      // with its mode; not atomic
void removeFile(const std::string& path);                           // no failure when there is none
void makeFolders(const std::string& path, uint32_t mode = 0777);

// A lock that one thread or process holds at a time. The system releases it when its holder ends, even by a crash:
//
//     const FileLock turn(path);                       // waits for it
//     if (const FileLock claim{path, FileLock::claimed}) ...   // ours, or false at once while another has it
//
// The lock's file is created if need be. `waiting` and `tried` leave it there; `claimed` removes it at the end. Where
// the holder was killed the file stays until the next claim.
class FileLock {
public:
    enum Way { waiting, tried, claimed };
    explicit FileLock(const std::string& path, Way way = waiting);
    FileLock(FileLock&& other) noexcept;
    FileLock& operator=(FileLock&& other) noexcept;
    ~FileLock();
    explicit operator bool() const { return bool(file_); }

private:
    std::string claimedPath_;  // removed at the end
    HeldFile file_;
};

// Raises the system's last error (errno) as a code and a text.
[[noreturn]] void failWithErrno(const std::string& path, const char* problem);

}  // namespace vexa
