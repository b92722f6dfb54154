#pragma once

/// Messages for the user when the disk is full.
namespace Telvo::Zuzi::QEL::FullDisk {

inline constexpr const char *Title = "空间不足", *StartTitle = "存储空间不足";

inline constexpr const char* NoDownload = "存储空间不足，请释放空间后再下载。";
/// `{0}`: free megabytes on the disk. `{1}`: megabytes that still have to be downloaded.
inline constexpr const char* NoUpdate =
    "存储空间不足,当前储存空间为:{0}MB,还需要下载{1}MB的资源。请释放内存后继续。";
inline constexpr const char* NoStart = "存储空间不足，请释放空间后重试。";
inline constexpr const char* NothingKept =
    "部分内容可能无法显示，您的设置和登录状态也可能无法保存。请释放空间后重试，或直接继续。";
inline constexpr const char* PartsMissing = "存储空间不足，部分内容无法显示";

}  // namespace Telvo::Zuzi::QEL::FullDisk
