/**
 * The script with which Windows PowerShell makes PowerPoint export a presentation as PDF. It has no arguments: the two
 * paths are environment variables, so that no file name can become a command. If it fails, it writes an error code to
 * standard error.
 *
 * PowerPoint runs only once per user, so the script may get the instance in which the user is working. It therefore
 * restores the settings that it changes, and quits PowerPoint only if it has started it.
 */
export const POWERPOINT_AUTOMATION_SCRIPT = `
$ErrorActionPreference = 'Stop'
# Progress messages would be written to standard error, before the code.
$ProgressPreference = 'SilentlyContinue'
$forceDisableMacros = 3
$noAlerts = 1
$saveAsPdf = 32
$yes = -1
$no = 0

$code = 'drawing_ppt_powerpoint_unavailable'
$application = $null
$presentation = $null
$security = $null
$alerts = $null
$wasRunning = [bool](Get-Process -Name 'POWERPNT' -ErrorAction SilentlyContinue)
try {
  $application = New-Object -ComObject 'PowerPoint.Application'
  $security = $application.AutomationSecurity
  $alerts = $application.DisplayAlerts
  $application.AutomationSecurity = $forceDisableMacros
  $application.DisplayAlerts = $noAlerts
  $code = 'drawing_ppt_powerpoint_open_failed'
  $presentation = $application.Presentations.Open($env:SORN_PPT_SOURCE, $yes, $no, $no)
  $code = 'drawing_ppt_powerpoint_export_failed'
  $presentation.SaveAs($env:SORN_PPT_OUTPUT, $saveAsPdf)
  $code = ''
} catch {
  # The code names the step that failed.
}
if ($presentation) {
  try { $presentation.Close() } catch { }
}
if ($application) {
  try { if ($null -ne $alerts) { $application.DisplayAlerts = $alerts } } catch { }
  try {
    if ($null -ne $security) {
      $application.AutomationSecurity = $security
      if ($application.AutomationSecurity -ne $security) { throw 'The setting was not restored.' }
    }
  } catch {
    $code = 'drawing_ppt_powerpoint_security_restore_failed'
  }
  try { if (-not $wasRunning -and $application.Presentations.Count -eq 0) { $application.Quit() } } catch { }
  [void][Runtime.InteropServices.Marshal]::FinalReleaseComObject($application)
}
if ($code) {
  [Console]::Error.Write($code)
  exit 1
}
exit 0
`;
