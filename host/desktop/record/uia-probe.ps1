# Tells a recording on Windows which window and control the user works in, and what they write there. A line an event.
param([int]$IntervalMs = 250)

$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)
Add-Type -AssemblyName UIAutomationClient
Add-Type -AssemblyName UIAutomationTypes

$maxValueLength = 2000
$automation = [System.Windows.Automation.AutomationElement]
$walker = [System.Windows.Automation.TreeWalker]::ControlViewWalker

function Send-Line([string]$Kind, [hashtable]$Fields) {
  $message = $Fields.Clone()
  $message['kind'] = $Kind
  $message['t'] = [DateTimeOffset]::UtcNow.ToUnixTimeMilliseconds()
  [Console]::Out.WriteLine((ConvertTo-Json -InputObject $message -Compress))
  [Console]::Out.Flush()
}

function Get-Window($Control) {
  $window = $Control
  $parent = $walker.GetParent($window)
  while ($null -ne $parent -and -not $parent.Equals($automation::RootElement)) {
    $window = $parent
    $parent = $walker.GetParent($window)
  }
  return $window
}

# The text of a password field is never asked for.
function Get-Text($Control) {
  $pattern = $null
  if ($Control.Current.IsPassword) { return '' }
  if (-not $Control.TryGetCurrentPattern([System.Windows.Automation.ValuePattern]::Pattern, [ref]$pattern)) { return '' }
  if ($pattern.Current.IsReadOnly) { return '' }
  $text = [string]$pattern.Current.Value
  return $text.Substring(0, [Math]::Min($text.Length, $maxValueLength))
}

# Nothing may watch the screen when the application has gone.
$application = Get-Process -Id (Get-CimInstance Win32_Process -Filter "ProcessId = $PID").ParentProcessId
$lastWindow = ''
$lastControl = ''
$lastText = ''
Send-Line 'ready' @{}

while (-not $application.HasExited) {
  try {
    $control = $automation::FocusedElement
    if ($null -ne $control) {
      $window = Get-Window $control
      $fields = @{
        title = $window.Current.Name
        processName = (Get-Process -Id $window.Current.ProcessId).ProcessName
      }
      $windowKey = $fields['processName'] + '|' + $fields['title']
      if ($windowKey -cne $lastWindow) { Send-Line 'window.focus' $fields }
      $lastWindow = $windowKey

      $fields['name'] = $control.Current.Name
      $fields['automationId'] = $control.Current.AutomationId
      $fields['role'] = $control.Current.LocalizedControlType
      $fields['isPassword'] = $control.Current.IsPassword
      $controlKey = $control.GetRuntimeId() -join '.'
      $text = Get-Text $control
      if ($controlKey -cne $lastControl) {
        Send-Line 'ui.focus' $fields
      } elseif ($text -cne $lastText) {
        $fields['value'] = $text
        Send-Line 'ui.value' $fields
      }
      $lastControl = $controlKey
      $lastText = $text
    }
  } catch {
    # A control may go while it is read.
    Send-Line 'error' @{}
  }
  Start-Sleep -Milliseconds $IntervalMs
}
Send-Line 'stopped' @{}
