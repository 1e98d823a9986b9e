// Copies one file, locally or between stores. The target is either complete or as it was before, also when the copy
// fails, is cancelled, or others write the same target.
#pragma once

#include <functional>
#include <string>

namespace vexa {

// Creates the target's folder if needed. Raises E_TARGET_EXISTS when the target exists and `overwrite` is false, and
// E_CANCELLED when `goOn`, which is called while large files are copied, returns false.
void transferFile(const std::string& from, const std::string& to, bool overwrite,
                  const std::function<bool()>& goOn = {});

// Whether both paths are the same file or folder after all links are resolved.
bool isSamePlace(const std::string& a, const std::string& b);

}  // namespace vexa
