// Who may read and change a file: as many as before when another takes its place, whoever made that one, and nobody else. A
// file that is new beside one that it tells of, as a.tif.aux.xml does of a.tif, is for the same people.
//
// Only root can give files away, and others only to groups that they are in. Where that isn't enough those who would be shut
// out are named in the file's access list.
#pragma once

#include <string>

namespace vexa {

// Before `draft`, a file or folder, is renamed to `place`. No failure on disks that know no owners or modes.
void giveRights(const std::string& draft, const std::string& place);

// What a raster's companion says is left out for those who may not read it, and stays: they can't tell what they would lose.
bool mayRead(const std::string& path);       // also what isn't there
void checkMayRead(const std::string& path);  // raises STG_E_ACCESSDENIED, before it is replaced or removed

}  // namespace vexa
