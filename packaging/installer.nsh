!macro customInit
  ; On an older Windows the program would be installed, and never start.
  ${ifNot} ${AtLeastWin10}
    MessageBox MB_OK|MB_ICONSTOP "${PRODUCT_NAME} cần Windows 10 trở lên.$\r$\n${PRODUCT_NAME} needs Windows 10 or later." /SD IDOK
    SetErrorLevel 2
    Quit
  ${endIf}
!macroend

!macro customInstall
  ; Language models need Microsoft's Visual C++ runtime, which a fresh Windows lacks. A newer one stays as it is.
  File "/oname=$PLUGINSDIR\vc_redist.x64.exe" "${PROJECT_DIR}\packaging\vc_redist.x64.exe"
  ExecWait '"$PLUGINSDIR\vc_redist.x64.exe" /install /quiet /norestart'

  ; Without their folder, Windows' own programs would be looked for in $INSTDIR first, where anybody may have put others.
  ; Elsewhere than under "Program Files" everybody may write into a new folder, and change what others run. Full rights are
  ; for administrators and the system, users read.
  StrLen $R1 $PROGRAMFILES64
  StrCpy $R1 $INSTDIR $R1
  ${if} $R1 != $PROGRAMFILES64
    nsExec::Exec '"$SYSDIR\icacls.exe" "$INSTDIR" /setowner *S-1-5-32-544'
    nsExec::Exec '"$SYSDIR\icacls.exe" "$INSTDIR" /inheritance:r /grant:r *S-1-5-32-544:(OI)(CI)F *S-1-5-18:(OI)(CI)F *S-1-5-32-545:(OI)(CI)RX'
  ${endIf}

  ; Colleagues reach this computer only through the firewall; the network diagnosis looks for the rule by this name.
  ; Windows counts a new network as public until someone says otherwise, so the rule holds for every profile.
  nsExec::Exec '"$SYSDIR\netsh.exe" advfirewall firewall delete rule name="Talvero"'
  nsExec::Exec '"$SYSDIR\netsh.exe" advfirewall firewall add rule name="Talvero" dir=in action=allow program="$INSTDIR\${APP_EXECUTABLE_FILENAME}" profile=any enable=yes'
!macroend

!macro customUnInstall
  ${ifNot} ${isUpdated}
    nsExec::Exec '"$SYSDIR\netsh.exe" advfirewall firewall delete rule name="Talvero"'
    ; The program's own entry for the start at login, under the name that Windows knows it by.
    DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Run" "app.talvero"
    ; For its notices the program has an entry of its own in the Start menu of each user who has run it.
    FindFirst $R1 $R2 "$PROFILE\..\*"
    ${DoUntil} $R2 == ""
      Delete "$PROFILE\..\$R2\AppData\Roaming\Microsoft\Windows\Start Menu\Programs\${PRODUCT_NAME}.lnk"
      FindNext $R1 $R2
    ${Loop}
    FindClose $R1
  ${endIf}
!macroend
