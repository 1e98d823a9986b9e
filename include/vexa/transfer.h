// Copies files and folders between folders, archives and cloud stores, by one object, on any number of threads:
//
//     const auto transfer = create<ITransferFiles>(classes::TransferFiles);
//     check(transfer->put_NumThreads(8));
//     check(transfer->Transfer(paths.get(), Bstr("s3://bucket/images"), Bstr("*.tif;*.tfw"), cancel.get()));
//
// Paths may also be a site's names for places in its stores ("/cloudStores/images/a.tif"; see stores.h). Each file is
// copied completely or not at all. A file that can't be copied doesn't stop the others; the transfer then answers
// E_COPY_FAILED, and the error info lists such files.
#pragma once

#include <vexa/commands.h>
#include <vexa/text_forms.h>

namespace vexa {

// Copies files. Class TransferFiles, which also answers IRasterCommandResults with the results of the current transfer.
struct ITransferFiles : IUnknown {
    static constexpr Guid iid{"131654F8-F2CD-4E79-9E16-DEBDBDD82470"};
    // An input may list several paths separated by ';'. The contents of folders are copied with their subfolders, as
    // far as the names of files match the filter; a folder named *.crf is a raster, and stays a folder.
    // In place of a filter, "$ConxnFiles:" and paths separated by '|' name files that describe cloud stores and how to
    // reach them: {"path": "/cloudStores/images", "provider": "Amazon", "info": {"objectStore": "bucket", "options":
    // {"AWS_ACCESS_KEY_ID": ...}}}.
    virtual HRESULT Transfer(IStringArray* inputs, BSTR folder, BSTR filter, ITrackCancel* cancel) = 0;
    // Copies each source into a folder of its own. Both are lists separated by '|', and each target is a folder: "a.tif"
    // with the target "b" becomes "b/a.tif".
    virtual HRESULT TransferList(BSTR sources, BSTR targets, BSTR filter, ITrackCancel* cancel) = 0;
    virtual HRESULT get_NumThreads(int32_t* count) = 0;
    virtual HRESULT put_NumThreads(int32_t count) = 0;  // below 1: everything runs on the calling thread
    virtual HRESULT get_ExecutorOptions(IPropertySet** options) = 0;
    virtual HRESULT putref_ExecutorOptions(IPropertySet* options) = 0;
    virtual HRESULT get_ProcessingWorker(BSTR* name) = 0;
    virtual HRESULT put_ProcessingWorker(BSTR name) = 0;
    virtual HRESULT put_Overwrite(VARIANT_BOOL overwrite) = 0;  // false: existing files stay, and are reported
    virtual HRESULT get_Overwrite(VARIANT_BOOL* overwrite) = 0;
    // Copies the files of all images of a mosaic dataset, except for those in registered stores and on web servers, and
    // has the dataset read the copies. Each source folder becomes a folder in `folder`, with a number if its name is
    // taken. Options: "filter", and "clientPath", the path by which `folder` is reached from here. Where the filter
    // leaves out an image, the dataset goes on reading the old folder.
    virtual HRESULT TransferMosaicDatasetItems(IUnknown* mosaic, BSTR folder, IPropertySet* options,
                                               ITrackCancel* cancel) = 0;
};

// Makes the commands of a transfer, with up to 50 files or half a megabyte each. Their common arguments are
// "OutputURIs" (an array of folders) and "Overwrite". Class TransferFilesCommands.
struct ITransferFilesCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"F5588301-77F3-41E4-B7A5-09A16EE9A95C"};
    // With `pairwise`, each input goes to the output of the same index; otherwise all go to the first output.
    virtual HRESULT Init(BSTR name, IPropertySet* commonProperties, IStringArray* inputs, BSTR filter,
                         VARIANT_BOOL pairwise) = 0;
    virtual HRESULT get_IsLarge(VARIANT_BOOL* large) = 0;  // true: worth several threads
    virtual HRESULT put_IsLarge(VARIANT_BOOL large) = 0;
};

// Access tokens for web resources. Each thread has its own, until it ends. A credential is a JSON object, or its text,
// with "url", "token" and "referer"; it is used for its URL and all below. Class CredentialManager.
struct ICredentialManager : IUnknown {
    static constexpr Guid iid{"3D60CCAF-4885-440F-84AB-CE139C19DAD9"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Add(VARIANT credential) = 0;                              // replaces a credential for the same URL
    virtual HRESULT GetCredential(BSTR url, BSTR* token, BSTR* referer) = 0;  // S_FALSE: something is missing
};
struct ICredentialManager2 : ICredentialManager {
    using Base = ICredentialManager;
    static constexpr Guid iid{"781173AC-DB83-47BE-BD3E-C4599B2120AD"};
    virtual HRESULT Clear() = 0;
    virtual HRESULT Find(BSTR url, IJSONObject** credential) = 0;  // S_FALSE: there is none
};

inline constexpr HRESULT E_TARGET_EXISTS = static_cast<HRESULT>(0x80048046);

namespace classes {
// Answers ITransferFiles, IRasterCommandResults.
inline constexpr Guid TransferFiles{"C2D240C7-75CA-4530-94D2-5F21A181CD93"};
// Answers ITransferFilesCommands.
inline constexpr Guid TransferFilesCommands{"A6A589B9-895F-4791-AAA5-263A54AA3671"};
// Answers ICredentialManager2.
inline constexpr Guid CredentialManager{"7BD20F02-7753-4967-9068-7678723791C0"};
}  // namespace classes

}  // namespace vexa
