/**
 * Lets an installed Word, Excel or PowerPoint save a document in its new format. The script never changes: what to do
 * stands in the environment. It tells its progress in lines: "PID:" and the number of each office process that it has
 * caused, then "OK", or "ERR:" and a reason. Programs that the user has open are left alone; PowerPoint has only one
 * process for all, so it isn't used while the user has it open.
 */
export const OFFICE_PS = `$ErrorActionPreference = 'Stop'
function Write-Now([string]$line) {
  [Console]::Out.WriteLine($line)
  [Console]::Out.Flush()
}
# By name only: so the arguments are passed alike with every version of Office.
function Invoke-Office($object, [string]$method, [object[]]$arguments) {
  [System.__ComObject].InvokeMember($method, [Reflection.BindingFlags]::InvokeMethod, $null, $object, $arguments)
}

$source = [string]$env:TALVERO_CV_SRC
$target = [string]$env:TALVERO_CV_DST
$format = [int]$env:TALVERO_CV_FMT
$image, $program = switch ([string]$env:TALVERO_CV_APP) {
  'word' { 'WINWORD.EXE', 'Word.Application' }
  'excel' { 'EXCEL.EXE', 'Excel.Application' }
  'powerpoint' { 'POWERPNT.EXE', 'PowerPoint.Application' }
}
if (-not $program -or -not $source -or -not $target) { Write-Now 'ERR:args'; exit 2 }

function Get-Running {
  try { @(Get-CimInstance Win32_Process -Filter "Name='$image'") } catch { @() }
}
$before = @(Get-Running | ForEach-Object { $_.ProcessId })
if ($program -eq 'PowerPoint.Application' -and $before.Count) { Write-Now 'ERR:appBusy'; exit 3 }

$exit = 0
$office = $null
$document = $null
$own = @()
try {
  $office = New-Object -ComObject $program
  # Programs that a person has started lack these words in their command line.
  $own = @(Get-Running |
    Where-Object { $_.CommandLine -match 'embedding|automation' -and $before -notcontains $_.ProcessId } |
    ForEach-Object { $_.ProcessId })
  foreach ($id in $own) { Write-Now "PID:$id" }
  try { $office.AutomationSecurity = 3 } catch {} # no macros

  # A protected document fails at once with it, instead of asking where nobody would see it.
  $password = 'no-pass'
  $none = [Type]::Missing
  if ($program -eq 'Word.Application') {
    $office.Visible = $false
    $office.DisplayAlerts = 0
    $document = Invoke-Office $office.Documents 'Open' @($source, $false, $true, $false, $password, $password, $false, $password, $password, 0, $none, $false, $false, $none, $true)
    [void](Invoke-Office $document 'SaveAs2' @($target, $format))
  } elseif ($program -eq 'Excel.Application') {
    $office.Visible = $false
    $office.DisplayAlerts = $false
    $office.AskToUpdateLinks = $false
    $office.EnableEvents = $false
    $document = Invoke-Office $office.Workbooks 'Open' @($source, 0, $true, $none, $password, $password, $true, $none, $none, $false, $false, $none, $false)
    [void](Invoke-Office $document 'SaveAs' @($target, $format))
  } else {
    $office.DisplayAlerts = 1
    $document = Invoke-Office $office.Presentations 'Open' @($source, -1, 0, 0)
    [void](Invoke-Office $document 'SaveAs' @($target, $format))
  }
  Write-Now 'OK'
} catch {
  $failure = $_.Exception
  while ($failure.InnerException) { $failure = $failure.InnerException }
  Write-Now ('ERR:{0:X8}' -f $failure.HResult)
  $exit = 1
} finally {
  try {
    if ($program -eq 'Word.Application') { [void](Invoke-Office $document 'Close' @(0)) }
    elseif ($program -eq 'Excel.Application') { [void](Invoke-Office $document 'Close' @($false)) }
    else { [void](Invoke-Office $document 'Close' @()) }
  } catch {}
  try { [void][Runtime.InteropServices.Marshal]::ReleaseComObject($document) } catch {}
  try { [void](Invoke-Office $office 'Quit' @()) } catch {}
  try { [void][Runtime.InteropServices.Marshal]::ReleaseComObject($office) } catch {}
  $document = $null
  $office = $null
  try { [GC]::Collect(); [GC]::WaitForPendingFinalizers() } catch {}
  Start-Sleep -Milliseconds 400
  foreach ($id in $own) { try { Stop-Process -Id $id -Force } catch {} }
}
exit $exit
`;

/** The form in which PowerShell takes a script as an argument. */
export const encodePs = (script: string): string => Buffer.from(script, 'utf16le').toString('base64');
