// Keeps the access rights of a file when another file replaces it: the same people can read and change it, whoever
// wrote the new one. A new file that describes another, as a.tif.aux.xml describes a.tif, gets the rights of that file.
//
// Only root can change a file's owner, and others can only give it to groups that they belong to. Where this shuts out
// somebody who had access, the file's access control list names them.
#pragma once

#include <string>

namespace vexa {

// Called before `draft`, a file or folder, is renamed to `place`. Disks without owners or modes are no failure.
void giveRights(const std::string& draft, const std::string& place);

// A companion file that the user may not read is ignored when its raster is read, but never replaced or removed, as the
// user can't tell what would be lost.
bool mayRead(const std::string& path);       // also true when there is no such file
void checkMayRead(const std::string& path);  // raises STG_E_ACCESSDENIED; called before a file is replaced or removed

}  // namespace vexa
