import { join } from 'node:path';

/** Programs and files have the computer's old character set otherwise, which has no room for every language. */
const SPEAK_UTF8 = [
  '$OutputEncoding = [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false',
  "$PSDefaultParameterValues['*:Encoding'] = 'utf8'",
  "$env:PYTHONIOENCODING = 'utf-8'",
  "$ProgressPreference = 'SilentlyContinue'", // it would stand among the errors
];

/**
 * By itself, PowerShell says only whether the last command succeeded, and takes a mere warning for a failure where a
 * program's errors go with its output.
 */
const END_AS_THE_LAST_COMMAND =
  "if ($? -or ($Error[0].FullyQualifiedErrorId -like 'NativeCommandError*' -and $LASTEXITCODE -eq 0)) { exit 0 } " +
  'elseif ($LASTEXITCODE) { exit $LASTEXITCODE } else { exit 1 }';

/** The system's own: Windows looks for a mere name in the project first. */
export function powerShellPath(): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe');
}

/** What PowerShell is started with to run a text of its language, in which no quote or line end can be misread. */
export function powerShellArgs(command: string): string[] {
  const script = [...SPEAK_UTF8, command, END_AS_THE_LAST_COMMAND].join('\n');
  return [
    '-NoProfile',
    '-NonInteractive',
    ...['-ExecutionPolicy', 'Bypass'],
    ...['-OutputFormat', 'Text'],
    ...['-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
  ];
}
