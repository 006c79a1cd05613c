#pragma once

#include "commctrl.h"
#include "commdlg.h"
#include "namedpipeapi.h"
#include "security.h"
#include "wincrypt.h"
#include "windows.h"
#include "winhooks.h"
#include "winhttp.h"
#include "wininet.h"

// The calls that GetProcAddress() finds, by library. What a header of the
// platform declares stands here; what does not exist on this machine is left
// out, and the program takes the road it has for that.
//
// A new library also gets a line in PLATFORM_LIBRARIES.

// clang-format off

#define COMCTL32_CALLS(X) \
    X(ImageList_Create) \
    X(ImageList_Destroy) \
    X(ImageList_Draw) \
    X(ImageList_GetImageCount) \
    X(ImageList_Remove) \
    X(ImageList_ReplaceIcon)

#define COMDLG32_CALLS(X) \
    X(CommDlgExtendedError) \
    X(GetOpenFileNameW) \
    X(GetSaveFileNameW)

#define CRYPT32_CALLS(X) \
    X(CertAddEncodedCertificateToStore) \
    X(CertCloseStore) \
    X(CertCreateCertificateContext) \
    X(CertDuplicateCertificateContext) \
    X(CertFindCertificateInStore) \
    X(CertFindExtension) \
    X(CertFreeCertificateChain) \
    X(CertFreeCertificateContext) \
    X(CertGetCertificateChain) \
    X(CertGetIntendedKeyUsage) \
    X(CertNameToStrW) \
    X(CertOpenStore) \
    X(CertVerifyCertificateChainPolicy) \
    X(CertVerifySubjectCertificateContext) \
    X(CryptDecodeObject) \
    X(CryptGetMessageCertificates) \
    X(CryptVerifyMessageSignature)

#define GDI32_CALLS(X) \
    X(BitBlt) \
    X(CreateBitmap) \
    X(CreateCompatibleDC) \
    X(CreateDCA) \
    X(CreateDIBSection) \
    X(CreateFontIndirectW) \
    X(CreatePalette) \
    X(CreateSolidBrush) \
    X(DeleteDC) \
    X(DeleteObject) \
    X(EnumFontFamiliesExW) \
    X(ExtTextOutW) \
    X(GetClipBox) \
    X(GetDeviceCaps) \
    X(GetFontData) \
    X(GetICMProfileA) \
    X(GetObjectW) \
    X(GetPaletteEntries) \
    X(GetStockObject) \
    X(GetSystemPaletteEntries) \
    X(GetTextExtentPoint32A) \
    X(GetTextExtentPoint32W) \
    X(GetTextMetricsW) \
    X(RealizePalette) \
    X(SelectObject) \
    X(SelectPalette) \
    X(SetBkColor) \
    X(SetBkMode) \
    X(SetStretchBltMode) \
    X(SetTextColor) \
    X(StretchBlt)

#define KERNEL32_CALLS(X) \
    X(CloseHandle) \
    X(CompareFileTime) \
    X(ConnectNamedPipe) \
    X(CopyFileW) \
    X(CreateDirectoryA) \
    X(CreateDirectoryW) \
    X(CreateEventA) \
    X(CreateEventW) \
    X(CreateFileA) \
    X(CreateFileMappingA) \
    X(CreateFileW) \
    X(CreateMutexA) \
    X(CreateMutexW) \
    X(CreateNamedPipeW) \
    X(CreateProcessA) \
    X(CreateProcessW) \
    X(CreateSemaphoreW) \
    X(CreateThread) \
    X(DeleteCriticalSection) \
    X(DeleteFileA) \
    X(DeleteFileW) \
    X(DisconnectNamedPipe) \
    X(EnterCriticalSection) \
    X(ExitProcess) \
    X(ExitThread) \
    X(ExpandEnvironmentStringsA) \
    X(ExpandEnvironmentStringsW) \
    X(FileTimeToSystemTime) \
    X(FindClose) \
    X(FindFirstFileW) \
    X(FindNextFileW) \
    X(FindResourceExW) \
    X(FindResourceW) \
    X(FlushFileBuffers) \
    X(FreeLibrary) \
    X(GetACP) \
    X(GetCPInfo) \
    X(GetCommandLineW) \
    X(GetCurrentDirectoryW) \
    X(GetCurrentProcess) \
    X(GetCurrentProcessId) \
    X(GetCurrentThread) \
    X(GetCurrentThreadId) \
    X(GetExitCodeProcess) \
    X(GetExitCodeThread) \
    X(GetFileAttributesA) \
    X(GetFileAttributesExW) \
    X(GetFileAttributesW) \
    X(GetFileInformationByHandle) \
    X(GetFileSize) \
    X(GetFileSizeEx) \
    X(GetFinalPathNameByHandleW) \
    X(GetFullPathNameW) \
    X(GetLastError) \
    X(GetModuleFileNameA) \
    X(GetModuleFileNameW) \
    X(GetModuleHandleW) \
    X(GetNativeSystemInfo) \
    X(GetProcAddress) \
    X(GetProcessAffinityMask) \
    X(GetProcessHeap) \
    X(GetProcessTimes) \
    X(GetStartupInfoW) \
    X(GetSystemDefaultLangID) \
    X(GetSystemDirectoryW) \
    X(GetSystemInfo) \
    X(GetSystemTime) \
    X(GetTempFileNameA) \
    X(GetTempFileNameW) \
    X(GetTempPathA) \
    X(GetTempPathW) \
    X(GetTickCount) \
    X(GetTimeZoneInformation) \
    X(GetUserDefaultLangID) \
    X(GetUserDefaultUILanguage) \
    X(GetVersionExA) \
    X(GetVersionExW) \
    X(GetVolumeInformationW) \
    X(GlobalAlloc) \
    X(GlobalFree) \
    X(GlobalLock) \
    X(GlobalMemoryStatusEx) \
    X(GlobalReAlloc) \
    X(GlobalSize) \
    X(GlobalUnlock) \
    X(HeapAlloc) \
    X(HeapFree) \
    X(HeapReAlloc) \
    X(HeapSize) \
    X(InitializeCriticalSection) \
    X(InitializeCriticalSectionAndSpinCount) \
    X(IsDBCSLeadByte) \
    X(IsWow64Process) \
    X(LeaveCriticalSection) \
    X(LoadLibraryA) \
    X(LoadLibraryW) \
    X(LoadResource) \
    X(LocalFree) \
    X(LockResource) \
    X(MapViewOfFile) \
    X(MoveFileExA) \
    X(MoveFileExW) \
    X(MoveFileW) \
    X(MultiByteToWideChar) \
    X(OpenFileMappingA) \
    X(OpenProcess) \
    X(OpenThread) \
    X(OutputDebugStringA) \
    X(PowerClearRequest) \
    X(PowerCreateRequest) \
    X(PowerSetRequest) \
    X(QueryFullProcessImageNameW) \
    X(QueryPerformanceCounter) \
    X(QueryPerformanceFrequency) \
    X(QueueUserAPC) \
    X(RaiseException) \
    X(ReadFile) \
    X(ReleaseMutex) \
    X(ReleaseSemaphore) \
    X(RemoveDirectoryW) \
    X(ResetEvent) \
    X(SetCurrentDirectoryW) \
    X(SetEndOfFile) \
    X(SetEvent) \
    X(SetFileAttributesW) \
    X(SetFilePointer) \
    X(SetFilePointerEx) \
    X(SetLastError) \
    X(SetThreadAffinityMask) \
    X(SetThreadPriority) \
    X(SetUnhandledExceptionFilter) \
    X(SizeofResource) \
    X(Sleep) \
    X(SleepEx) \
    X(SystemTimeToFileTime) \
    X(TlsAlloc) \
    X(TlsFree) \
    X(TlsGetValue) \
    X(TlsSetValue) \
    X(TryEnterCriticalSection) \
    X(UnmapViewOfFile) \
    X(VerSetConditionMask) \
    X(VerifyVersionInfoW) \
    X(VirtualAlloc) \
    X(VirtualFree) \
    X(VirtualProtect) \
    X(VirtualQuery) \
    X(WaitForInputIdle) \
    X(WaitForMultipleObjects) \
    X(WaitForMultipleObjectsEx) \
    X(WaitForSingleObject) \
    X(WaitForSingleObjectEx) \
    X(WideCharToMultiByte) \
    X(WriteFile)

#define ADVAPI32_CALLS(X) \
    X(CryptAcquireContextA) \
    X(CryptGenRandom) \
    X(CryptReleaseContext) \
    X(RegCloseKey) \
    X(RegCreateKeyExW) \
    X(RegDeleteKeyW) \
    X(RegGetValueW) \
    X(RegOpenKeyExW) \
    X(RegOpenKeyW) \
    X(RegQueryValueExW) \
    X(RegSetValueExW)

#define DBGHELP_CALLS(X) \
    X(MiniDumpWriteDump)

#define OLE32_CALLS(X) \
    X(CoCreateInstance) \
    X(CoInitialize) \
    X(CoInitializeEx) \
    X(CoTaskMemAlloc) \
    X(CoTaskMemFree) \
    X(CoUninitialize)

#define OLEAUT32_CALLS(X) \
    X(LoadTypeLib) \
    X(RegisterTypeLib) \
    X(UnRegisterTypeLib)

#define PSAPI_CALLS(X) \
    X(EnumProcessModules) \
    X(GetModuleBaseNameW) \
    X(GetModuleFileNameExW) \
    X(GetProcessMemoryInfo)

#define SHELL32_CALLS(X) \
    X(CommandLineToArgvW) \
    X(ExtractAssociatedIconW) \
    X(SHAppBarMessage) \
    X(SHBrowseForFolderW) \
    X(Shell_NotifyIconW) \
    X(ShellExecuteA) \
    X(ShellExecuteExW) \
    X(ShellExecuteW) \
    X(SHGetDiskFreeSpaceExW) \
    X(SHGetFolderPathA) \
    X(SHGetFolderPathW) \
    X(SHGetPathFromIDListW) \
    X(SHGetSettings)

#define SECUR32_CALLS(X) \
    X(AcquireCredentialsHandleA) \
    X(ApplyControlToken) \
    X(DecryptMessage) \
    X(DeleteSecurityContext) \
    X(EncryptMessage) \
    X(FreeContextBuffer) \
    X(FreeCredentialsHandle) \
    X(InitializeSecurityContextA) \
    X(QueryContextAttributesA)

#define USER32_CALLS(X) \
    X(BeginPaint) \
    X(CallNextHookEx) \
    X(CallWindowProcW) \
    X(CharLowerBuffW) \
    X(CharUpperBuffW) \
    X(CheckMenuItem) \
    X(ClientToScreen) \
    X(CloseTouchInputHandle) \
    X(CreateCaret) \
    X(CreateIconIndirect) \
    X(CreateMenu) \
    X(CreatePopupMenu) \
    X(CreateWindowExW) \
    X(DdeInitializeW) \
    X(DefWindowProcW) \
    X(DestroyCaret) \
    X(DestroyCursor) \
    X(DestroyIcon) \
    X(DestroyMenu) \
    X(DestroyWindow) \
    X(DialogBoxIndirectParamW) \
    X(DialogBoxParamW) \
    X(DispatchMessageW) \
    X(DrawIcon) \
    X(DrawMenuBar) \
    X(DrawTextW) \
    X(EnableMenuItem) \
    X(EnableWindow) \
    X(EndDialog) \
    X(EndPaint) \
    X(EnumDisplayDevicesA) \
    X(EnumDisplayMonitors) \
    X(EnumDisplaySettingsW) \
    X(EnumWindows) \
    X(FillRect) \
    X(FlashWindowEx) \
    X(GetActiveWindow) \
    X(GetAncestor) \
    X(GetAsyncKeyState) \
    X(GetClientRect) \
    X(GetCursor) \
    X(GetCursorInfo) \
    X(GetCursorPos) \
    X(GetDC) \
    X(GetDlgItem) \
    X(GetDlgItemTextW) \
    X(GetDoubleClickTime) \
    X(GetFocus) \
    X(GetForegroundWindow) \
    X(GetGUIThreadInfo) \
    X(GetIconInfo) \
    X(GetKeyState) \
    X(GetMenu) \
    X(GetMenuInfo) \
    X(GetMenuItemCount) \
    X(GetMenuItemInfoW) \
    X(GetMenuStringW) \
    X(GetMessageTime) \
    X(GetMessageW) \
    X(GetMonitorInfoW) \
    X(GetParent) \
    X(GetPropW) \
    X(GetQueueStatus) \
    X(GetSubMenu) \
    X(GetSystemMenu) \
    X(GetSystemMetrics) \
    X(GetTouchInputInfo) \
    X(GetWindow) \
    X(GetWindowDC) \
    X(GetWindowInfo) \
    X(GetWindowLongPtrW) \
    X(GetWindowPlacement) \
    X(GetWindowRect) \
    X(GetWindowTextW) \
    X(GetWindowThreadProcessId) \
    X(HideCaret) \
    X(InsertMenuItemW) \
    X(IntersectRect) \
    X(InvalidateRect) \
    X(IsIconic) \
    X(IsTouchWindow) \
    X(IsWindow) \
    X(IsWindowVisible) \
    X(IsZoomed) \
    X(KillTimer) \
    X(LoadAcceleratorsW) \
    X(LoadCursorW) \
    X(LoadIconW) \
    X(LoadMenuW) \
    X(LoadStringW) \
    X(MapVirtualKeyW) \
    X(MessageBeep) \
    X(MessageBoxA) \
    X(MessageBoxW) \
    X(MonitorFromWindow) \
    X(MoveWindow) \
    X(MsgWaitForMultipleObjects) \
    X(PeekMessageW) \
    X(PostMessageW) \
    X(PostQuitMessage) \
    X(PostThreadMessageW) \
    X(RegisterClassExW) \
    X(RegisterTouchWindow) \
    X(RegisterWindowMessageW) \
    X(ReleaseCapture) \
    X(ReleaseDC) \
    X(RemoveMenu) \
    X(RemovePropW) \
    X(ScreenToClient) \
    X(SendInput) \
    X(SendMessageTimeoutW) \
    X(SendMessageW) \
    X(SetCapture) \
    X(SetCaretPos) \
    X(SetCursor) \
    X(SetCursorPos) \
    X(SetDlgItemTextW) \
    X(SetFocus) \
    X(SetForegroundWindow) \
    X(SetLayeredWindowAttributes) \
    X(SetMenu) \
    X(SetMenuInfo) \
    X(SetMenuItemInfoW) \
    X(SetPropW) \
    X(SetTimer) \
    X(SetWindowLongPtrW) \
    X(SetWindowPos) \
    X(SetWindowTextW) \
    X(SetWindowsHookExW) \
    X(ShowCaret) \
    X(ShowWindow) \
    X(SystemParametersInfoW) \
    X(ToUnicode) \
    X(TrackMouseEvent) \
    X(TrackPopupMenu) \
    X(TranslateAcceleratorW) \
    X(TranslateMessage) \
    X(UnionRect) \
    X(UnhookWindowsHookEx) \
    X(UnregisterClassW) \
    X(UnregisterTouchWindow) \
    X(UpdateLayeredWindow) \
    X(UpdateWindow) \
    X(ValidateRect)

#define VERSION_CALLS(X) \
    X(GetFileVersionInfoA) \
    X(GetFileVersionInfoSizeA) \
    X(GetFileVersionInfoSizeW) \
    X(GetFileVersionInfoW) \
    X(VerQueryValueA) \
    X(VerQueryValueW)

#define WINHTTP_CALLS(X) \
    X(WinHttpCloseHandle) \
    X(WinHttpGetIEProxyConfigForCurrentUser) \
    X(WinHttpGetProxyForUrl) \
    X(WinHttpOpen)

#define WININET_CALLS(X) \
    X(HttpAddRequestHeadersA) \
    X(HttpEndRequestA) \
    X(HttpOpenRequestA) \
    X(HttpQueryInfoA) \
    X(HttpSendRequestA) \
    X(HttpSendRequestExA) \
    X(InternetCloseHandle) \
    X(InternetConnectA) \
    X(InternetOpenA) \
    X(InternetOpenUrlA) \
    X(InternetReadFile) \
    X(InternetSetCookieA) \
    X(InternetSetOptionA) \
    X(InternetWriteFile)

#define WINMM_CALLS(X) \
    X(timeBeginPeriod) \
    X(timeEndPeriod) \
    X(timeGetDevCaps) \
    X(timeGetTime) \
    X(timeKillEvent) \
    X(timeSetEvent)

#define PLATFORM_LIBRARIES(X) \
    X("kernel32", KERNEL32_CALLS) \
    X("advapi32", ADVAPI32_CALLS) \
    X("comctl32", COMCTL32_CALLS) \
    X("comdlg32", COMDLG32_CALLS) \
    X("crypt32", CRYPT32_CALLS) \
    X("dbghelp", DBGHELP_CALLS) \
    X("gdi32", GDI32_CALLS) \
    X("ole32", OLE32_CALLS) \
    X("oleaut32", OLEAUT32_CALLS) \
    X("psapi", PSAPI_CALLS) \
    X("secur32", SECUR32_CALLS) \
    X("shell32", SHELL32_CALLS) \
    X("user32", USER32_CALLS) \
    X("version", VERSION_CALLS) \
    X("winhttp", WINHTTP_CALLS) \
    X("wininet", WININET_CALLS) \
    X("winmm", WINMM_CALLS)

// clang-format on
