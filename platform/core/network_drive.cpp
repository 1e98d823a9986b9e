#include "platform/core/network_drive.h"

#include <cstdint>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

namespace vexa {
namespace {

// Only what lies on a disk of this machine has a device with a major number.
bool isOnOwnDisk(const std::string& path) {
    struct stat info;
    return ::stat(path.c_str(), &info) == 0 && major(info.st_dev) != 0;
}

}  // namespace

// Drives that are connected by a program (FUSE) count as network drives, as many are, such as sshfs. Others are disks of
// this machine, such as those with NTFS. Desktop programs may have their databases open, with a log.
bool isOnNetworkDrive(const std::string& path) {
    constexpr int64_t gpfs = 0x47504653, lustre = 0x0BD00BD0, beegfs = 0x19830326, gfs2 = 0x01161970,
                      vmware = 0xBACBACBC, virtualBox = 0x786F4256;
    struct statfs info;
    if (::statfs(path.c_str(), &info) != 0) return false;
    switch (static_cast<uint32_t>(info.f_type)) {
        case FUSE_SUPER_MAGIC: return !isOnOwnDisk(path);
        case NFS_SUPER_MAGIC:
        case SMB_SUPER_MAGIC:
        case CIFS_SUPER_MAGIC:
        case SMB2_SUPER_MAGIC:
        case V9FS_MAGIC:
        case CEPH_SUPER_MAGIC:
        case AFS_SUPER_MAGIC:
        case AFS_FS_MAGIC:
        case CODA_SUPER_MAGIC:
        case NCP_SUPER_MAGIC:
        case OCFS2_SUPER_MAGIC:
        case gpfs:
        case lustre:
        case beegfs:
        case gfs2:
        case vmware:
        case virtualBox: return true;
        default: return false;
    }
}

}  // namespace vexa
