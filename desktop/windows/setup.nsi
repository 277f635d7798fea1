; Installs the application for one user, who needs no rights for that.
; APPLICATION is the folder with its files, VERSION its version, TARGET the file to make.
Target amd64-unicode
Name "Calvenor"
OutFile "${TARGET}"
Icon "${APPLICATION}\calvenor.ico"
RequestExecutionLevel user
SetCompressor /SOLID lzma
InstallDir "$LOCALAPPDATA\Programs\Calvenor"
AutoCloseWindow true
Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

!define START '"$INSTDIR\calvenor.exe" "$INSTDIR\desktop\main.mjs"'
!define LINKS "Software\Classes\calvenor"
!define PROGRAM "Software\Microsoft\Windows\CurrentVersion\Uninstall\Calvenor"

Section
  SetOutPath "$INSTDIR"
  File /r "${APPLICATION}\*"
  WriteUninstaller "$INSTDIR\uninstall.exe"
  CreateShortcut "$SMPROGRAMS\Calvenor.lnk" "$INSTDIR\calvenor.exe" '"$INSTDIR\desktop\main.mjs"' "$INSTDIR\calvenor.ico"

  WriteRegStr HKCU "${LINKS}" "" "URL:Calvenor"
  WriteRegStr HKCU "${LINKS}" "URL Protocol" ""
  WriteRegStr HKCU "${LINKS}\shell\open\command" "" '${START} "%1"'

  WriteRegStr HKCU "${PROGRAM}" "DisplayName" "Calvenor"
  WriteRegStr HKCU "${PROGRAM}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${PROGRAM}" "DisplayIcon" "$INSTDIR\calvenor.ico"
  WriteRegStr HKCU "${PROGRAM}" "UninstallString" '"$INSTDIR\uninstall.exe"'
SectionEnd

Function .onInstSuccess
  IfSilent +2
  Exec '${START}'
FunctionEnd

; What people have stored lies elsewhere and stays.
Section "Uninstall"
  RMDir /r "$INSTDIR"
  Delete "$SMPROGRAMS\Calvenor.lnk"
  DeleteRegKey HKCU "${LINKS}"
  DeleteRegKey HKCU "${PROGRAM}"
SectionEnd
