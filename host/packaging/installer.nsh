; Windows lists Velmora among the programs that may become the default one for PDFs, and offers it in the
; context menu of files and folders.
!macro customInstall
  WriteRegStr SHCTX "Software\Kalmeri\Velmora\Capabilities" "ApplicationName" "Velmora"
  WriteRegStr SHCTX "Software\Kalmeri\Velmora\Capabilities" "ApplicationDescription" "Velmora"
  WriteRegStr SHCTX "Software\Kalmeri\Velmora\Capabilities\FileAssociations" ".pdf" "Velmora.pdf"
  WriteRegStr SHCTX "Software\RegisteredApplications" "Velmora" "Software\Kalmeri\Velmora\Capabilities"
  WriteRegStr SHCTX "Software\Classes\Velmora.pdf\shell\open\command" "" '"$INSTDIR\Velmora.exe" "%1"'

  WriteRegStr SHCTX "Software\Classes\*\shell\Velmora" "Icon" "$INSTDIR\Velmora.exe"
  WriteRegStr SHCTX "Software\Classes\*\shell\Velmora\command" "" '"$INSTDIR\Velmora.exe" "%1"'
  WriteRegStr SHCTX "Software\Classes\Directory\shell\Velmora" "Icon" "$INSTDIR\Velmora.exe"
  WriteRegStr SHCTX "Software\Classes\Directory\shell\Velmora\command" "" '"$INSTDIR\Velmora.exe" "%1"'
!macroend

!macro customUnInstall
  DeleteRegValue SHCTX "Software\RegisteredApplications" "Velmora"
  DeleteRegKey SHCTX "Software\Kalmeri\Velmora"
  DeleteRegKey SHCTX "Software\Classes\Velmora.pdf"
  DeleteRegKey SHCTX "Software\Classes\*\shell\Velmora"
  DeleteRegKey SHCTX "Software\Classes\Directory\shell\Velmora"
!macroend
