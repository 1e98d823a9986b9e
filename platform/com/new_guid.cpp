/*
 * Makes ids from the kernel's random bytes, with six bits fixed to mark their kind.
 */
#include "platform/com/new_guid.h"

#include "platform/com/error.h"

#include <sys/random.h>

namespace vexa {

Guid newGuid() {
    Guid id;
    if (::getrandom(&id, sizeof id, 0) != sizeof id) fail(E_FAIL, "The system gives no random numbers.");
    id.data3 = static_cast<uint16_t>((id.data3 & 0x0FFF) | 0x4000);  // version 4: a random id
    // Sets the top two bits to 10: 0xFF becomes 0xBF.
    id.data4[0] = static_cast<uint8_t>((id.data4[0] & 0x3F) | 0x80);
    return id;
}

}  // namespace vexa
