import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { FolderPicker, MessageBox } from '../shell';

/** A system program that shows a dialog. */
export interface DialogProgram {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

/** A program that fails sooner could not show its dialog: no user dismisses a dialog that fast. */
const MIN_DISMISS_MS = 300;

const WINDOWS_PICKER = `
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:DIALOG_TITLE }
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath } else { exit 1 }`;

/** Returns the program that shows the system's folder picker, or null if there is none. */
export function folderPickerProgram(
  { title }: FolderPicker,
  platform: NodeJS.Platform = process.platform,
  isInstalled: (program: string) => boolean = isOnPath,
): DialogProgram | null {
  if (platform === 'darwin') {
    const script = [
      'on run {title}',
      'activate',
      'POSIX path of (choose folder with prompt title)',
      'end run',
    ];
    return { program: 'osascript', args: [...script.flatMap((line) => ['-e', line]), title] };
  }
  if (platform === 'win32') {
    const args = ['-NoProfile', '-STA', '-Command', WINDOWS_PICKER];
    return { program: 'powershell', args, env: { DIALOG_TITLE: title } };
  }
  if (isInstalled('zenity')) {
    const args = ['--file-selection', '--directory', `--title=${title}`, `--filename=${homedir()}/`];
    return { program: 'zenity', args };
  }
  if (isInstalled('kdialog')) {
    return { program: 'kdialog', args: ['--title', title, '--getexistingdirectory', homedir()] };
  }
  return null;
}

/**
 * Returns a program that shows a message box while the app has no window, and prints the label of the pressed button.
 * Returns null except on macOS, where apps usually keep running without a window.
 */
export function messageBoxProgram(
  box: MessageBox,
  platform: NodeJS.Platform = process.platform,
): DialogProgram | null {
  if (platform !== 'darwin') return null;
  const { cancelButton, defaultButton } = box;
  const canDismiss = cancelButton !== undefined;
  const script = [
    'on run {message, defaultLabel, lastLabel, otherLabel}',
    'activate',
    `display dialog message buttons {otherLabel, lastLabel} default button defaultLabel${canDismiss ? ' cancel button lastLabel' : ''}`,
    'button returned of result',
    'end run',
  ];
  const labelOf = (index: number) => box.buttons[index] ?? '';
  const last = cancelButton ?? defaultButton;
  const other = box.buttons.findIndex((_label, index) => index !== last);
  const text = [box.message, box.detail].filter(Boolean).join('\n\n');
  const values = [text, labelOf(defaultButton), labelOf(last), labelOf(other)];
  return { program: 'osascript', args: [...script.flatMap((line) => ['-e', line]), ...values] };
}

/** Returns what the user chose, or null if they dismissed the dialog. Rejects if it could not be shown. */
export function runDialog(
  { program, args, env }: DialogProgram,
  signal?: AbortSignal,
): Promise<string | null> {
  const startedAt = Date.now();
  return new Promise((resolve, reject) => {
    const options = { env: { ...process.env, ...env }, ...(signal && { signal }) };
    execFile(program, args, options, (error, output) => {
      if (!error) resolve(output.replace(/\r?\n$/, ''));
      else if (signal?.aborted || (error.code === 1 && Date.now() - startedAt > MIN_DISMISS_MS))
        resolve(null);
      else reject(error);
    });
  });
}

function isOnPath(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));
}
