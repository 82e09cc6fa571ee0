/*
 * Shows dialogs through a PowerShell script that uses Windows Forms. The script decodes the
 * request from an environment variable, picks a function by its kind and writes the answer as
 * base64-encoded JSON. Paths and button numbers are wrapped in a list even if there is only one;
 * without an answer it writes null. An error stops the script with a failing exit code, which
 * `scriptDialogs` keeps apart from a dismissal.
 */
import { scriptDialogs } from './scriptDialogs.ts';

/** Requests and answers are base64-encoded, because the console's code page would damage Korean texts and paths. */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$request = ConvertFrom-Json ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($env:DIALOG_REQUEST)))
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false }

function Choose-File($dialog) {
  $dialog.Title = $request.title
  $dialog.InitialDirectory = $request.folder
  $dialog.FileName = $request.name
  $dialog.Filter = @($request.filters | ForEach-Object {
    $patterns = @($_.extensions | ForEach-Object { '*.' + $_ }) -join ';'
    $_.name.Replace('|', ' ') + '|' + $patterns
  }) -join '|'
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames }
}

function Choose-Folder {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.Description = $request.title
  $dialog.SelectedPath = $request.folder
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }
}

function Ask-Question {
  $box = New-Object Windows.Forms.Form -Property @{
    Text = $request.title; TopMost = $true; StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'
    MinimizeBox = $false; MaximizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'
    Font = [Drawing.SystemFonts]::MessageBoxFont; KeyPreview = $true
  }
  $rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true }
  $texts = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; WrapContents = $false }
  $icons = @{ info = 'Information'; question = 'Question'; warning = 'Warning'; error = 'Error' }
  $icon = New-Object Windows.Forms.PictureBox -Property @{ SizeMode = 'AutoSize'; Margin = 8 }
  $icon.Image = [Drawing.SystemIcons]::($icons[$request.type]).ToBitmap()
  $label = New-Object Windows.Forms.Label -Property @{
    Text = ($request.message + [Environment]::NewLine * 2 + $request.detail).Trim()
    AutoSize = $true; Margin = 8; MaximumSize = (New-Object Drawing.Size 460, 0); UseMnemonic = $false
  }
  $texts.Controls.AddRange(@($icon, $label))
  $answers = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; Anchor = 'Right' }
  $pressed = @{ index = $null }
  for ($index = 0; $index -lt $request.buttons.Count; $index++) {
    $button = New-Object Windows.Forms.Button -Property @{
      Text = $request.buttons[$index]; AutoSize = $true; UseMnemonic = $false; Tag = $index
    }
    $button.Add_Click({ $pressed.index = $this.Tag; $box.Close() })
    $answers.Controls.Add($button)
    if ($index -eq $request.defaultId) { $box.ActiveControl = $button }
  }
  $rows.Controls.AddRange(@($texts, $answers))
  $box.Controls.Add($rows)
  $box.Add_KeyDown({ if ($_.KeyCode -eq 'Escape') { $box.Close() } })
  [void]$box.ShowDialog($owner)
  $pressed.index
}

$answer = switch ($request.kind) {
  'open' { Choose-File (New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $request.multiple }) }
  'save' { Choose-File (New-Object Windows.Forms.SaveFileDialog) }
  'folder' { Choose-Folder }
  'message' { Ask-Question }
}
$json = if ($null -eq $answer) { 'null' } else { ConvertTo-Json -Compress -InputObject @($answer) }
[Console]::Out.Write([Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($json)))`;

/** The dialogs of Windows. They have not been tested on Windows yet. */
export const windowsForms = scriptDialogs({
  // `-EncodedCommand` expects base64 of UTF-16LE text, hence the different encoding of the script
  // and the request. Windows Forms dialogs need a single-threaded apartment, which `-STA`
  // provides. The request travels in the environment, so quotes or dollar signs in a title or path
  // remain data and are not parsed as PowerShell. The variable name must match the one that the
  // script reads.
  launch: (request) => ({
    command: 'powershell.exe',
    args: ['-NoProfile', '-STA', '-EncodedCommand', Buffer.from(SCRIPT, 'utf16le').toString('base64')],
    environment: { DIALOG_REQUEST: Buffer.from(request).toString('base64') },
  }),
  // Reverses the script's last line. Pressing the third button yields index 2, so the script
  // writes "WzJd", which decodes to "[2]", and the message plan returns 2. Escape leaves the index
  // null: "bnVsbA==" decodes to "null", and the plan returns `cancelId`.
  decode: (output) => Buffer.from(output, 'base64').toString(),
});
