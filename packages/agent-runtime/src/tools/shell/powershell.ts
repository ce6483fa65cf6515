import { join } from 'node:path';

/** Without these settings, PowerShell uses an old character set that lacks the letters of many languages. */
const USE_UTF8 = [
  '$OutputEncoding = [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false',
  "$PSDefaultParameterValues['*:Encoding'] = 'utf8'",
  "$env:PYTHONIOENCODING = 'utf-8'",
  "$ProgressPreference = 'SilentlyContinue'", // progress bars would appear in the error output
];

/**
 * Makes PowerShell exit with the code of the last program instead of just 0 or 1. Also ignores a false failure: with
 * `2>&1`, PowerShell counts a program's warnings as errors.
 */
const EXIT_LIKE_LAST_COMMAND =
  "if ($? -or ($Error[0].FullyQualifiedErrorId -like 'NativeCommandError*' -and $LASTEXITCODE -eq 0)) { exit 0 } " +
  'elseif ($LASTEXITCODE) { exit $LASTEXITCODE } else { exit 1 }';

/** Returns the full path. With the name alone, Windows would look for the program in the project first. */
export function powerShellPath(): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe');
}

/**
 * Returns PowerShell's arguments for running a command. The command is encoded, so that quotes and line breaks arrive
 * unchanged.
 */
export function powerShellArgs(command: string): string[] {
  const script = [...USE_UTF8, command, EXIT_LIKE_LAST_COMMAND].join('\n');
  return [
    '-NoProfile',
    '-NonInteractive',
    ...['-ExecutionPolicy', 'Bypass'],
    ...['-OutputFormat', 'Text'],
    ...['-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
  ];
}
