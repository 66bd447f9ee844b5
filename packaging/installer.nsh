; Colleagues reach this computer only through the firewall; the network diagnosis looks for the rule by this name.
; Windows counts a new network as public until someone says otherwise, so the rule holds for every profile.
!macro customInstall
  nsExec::Exec 'netsh advfirewall firewall delete rule name="Talvero"'
  nsExec::Exec 'netsh advfirewall firewall add rule name="Talvero" dir=in action=allow program="$INSTDIR\${APP_EXECUTABLE_FILENAME}" profile=any enable=yes'
!macroend

!macro customUnInstall
  ${ifNot} ${isUpdated}
    nsExec::Exec 'netsh advfirewall firewall delete rule name="Talvero"'
  ${endIf}
!macroend
