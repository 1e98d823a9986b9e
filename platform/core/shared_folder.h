// Files that several machines use at once. Another machine may see a folder without seeing the locks in it, which
// depends on how its disk is connected. Two machines then break a file that both write into.
//
//     const SharedFolder photos("/office/photos", true);          // here, for as long as others work in it
//     if (const std::string trouble = troubleWith(mark); ...      // there, with what photos.mark() gave here
#pragma once

#include "platform/core/draft.h"

#include <chrono>
#include <filesystem>
#include <string>

namespace vexa {

class SharedFolder {
public:
    // `needsLocks`: several machines write into one file. Raises the reason when nobody may write in the folder.
    SharedFolder(const std::string& folder, bool needsLocks);
    const std::string& mark() const { return mark_; }

private:
    Draft draft_;
    std::string mark_;  // the path of a file, whose name no other folder has
    HeldFile file_;
};

// Why this machine can't work in the folder of another one, as in "pc3 isn't used: it doesn't have the folder /photos".
// Empty if it can.
std::string troubleWith(const std::string& mark);

// Tells this process that workers on other machines use its files, too. Its databases then do without a write-ahead
// log, which only works on one machine. Call it before any of them is opened.
void shareWithMachines();
bool sharesWithMachines();
// The working folder, in a shared job by the name that the shell has for it: a link leads to it here, and other machines
// have it at the link's place.
std::filesystem::path workingFolder();

// Tells this process that it works for another one. What it can't read, the other one may be able to: so its commands fail
// then, and the other process runs them itself, instead of leaving something out.
void helpAnotherMachine();
bool helpsAnotherMachine();

// How long to wait for a file that others write. `usual` is enough on one machine. A machine that was given up may still
// write the file that another one makes in its place, and several that write parts of one file take turns.
std::chrono::milliseconds patienceForWriters(std::chrono::milliseconds usual);

}  // namespace vexa
