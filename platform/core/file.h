// Files that are never half written: what is there afterwards is the old content or the new, also when the disk is full
// or the process is killed. Failures name the file and the reason.
#pragma once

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
void replaceFile(const std::string& path, std::string_view content, uint32_t mode = 0644);

void renameFile(const std::string& from, const std::string& to);    // takes the place of `to`
bool renameIfFree(const std::string& from, const std::string& to);  // false when `to` exists: neither is touched
void removeFile(const std::string& path);                           // no failure when there is none
void makeFolders(const std::string& path, uint32_t mode = 0755);

// A name in the same folder that nothing has, with the extension kept: the file is created empty, so that it stays
// free.
std::string reserveNameBeside(const std::string& path);
// The same in the folder for temporary files, and readable for the owner alone. Of `name` only what follows the last
// separator counts.
std::string reserveTemporaryName(const std::string& name, const std::string& extension);

// Held by one process at a time, and given back when that ends, however it ends.
class FileLock {
public:
    explicit FileLock(const std::string& path);  // waits for it; the file is made if need be and stays
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

private:
    int handle_;
};

// Raises what the system's last error number says, as a code and a text.
[[noreturn]] void failWithErrno(const std::string& path, const char* what);

}  // namespace vexa
