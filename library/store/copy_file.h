// One file from anywhere to anywhere: the target is there whole or stays as it was, also when the copy fails, is cancelled
// or others write the same target.
#pragma once

#include <functional>
#include <string>

namespace vexa {

// Makes the target's folder where it is missing. Raises E_TARGET_EXISTS when the target may not be replaced, and
// E_CANCELLED when `goOn`, which is asked while large files are copied, says no.
void transferFile(const std::string& from, const std::string& to, bool overwrite,
                  const std::function<bool()>& goOn = {});

// Whether both names lead to one place, through whatever links.
bool isSamePlace(const std::string& a, const std::string& b);

}  // namespace vexa
