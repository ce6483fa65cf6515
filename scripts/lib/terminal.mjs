import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

export const ROOT = fileURLToPath(new URL('../..', import.meta.url));

export function say(line) {
  console.log(`› ${line}`);
}

/** Runs a program in the project folder with this terminal as its own; gives its exit code. */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: ROOT, stdio: ['ignore', 'inherit', 'inherit'], ...options });
    const passOn = (signal) => child.kill(signal);
    process.on('SIGTERM', passOn);
    process.on('SIGINT', leaveToChild);
    child.once('error', reject);
    child.once('exit', (code) => {
      process.off('SIGTERM', passOn);
      process.off('SIGINT', leaveToChild);
      resolve(code ?? 1);
    });
  });
}

/** Ctrl+C reaches every program of the terminal; this one ends when the child has. */
function leaveToChild() {}

/** Runs the command line program of an npm package, without a shell or a start-up of npm in between. */
export function runTool(file, args, options) {
  return run(process.execPath, [`node_modules/${file}`, ...args], options);
}

/** Ends the script with the message and nothing else: what went wrong is known, so a stack would only hide it. */
export function stop(message) {
  console.error(message);
  process.exit(1);
}
