import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

export const ROOT = fileURLToPath(new URL('../..', import.meta.url));

export function say(line) {
  console.log(`› ${line}`);
}

/** Runs a program in the root folder, with its output in this terminal. Returns the exit code. */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: ROOT, stdio: ['ignore', 'inherit', 'inherit'], ...options });
    const passOn = (signal) => child.kill(signal);
    process.on('SIGTERM', passOn);
    process.on('SIGINT', ignoreInterrupt);
    child.once('error', reject);
    child.once('exit', (code) => {
      process.off('SIGTERM', passOn);
      process.off('SIGINT', ignoreInterrupt);
      resolve(code ?? 1);
    });
  });
}

/** Ignores Ctrl+C: the terminal sends it to the child as well, and this script waits until the child exits. */
function ignoreInterrupt() {}

/** Runs the command line tool of an npm package directly, without starting a shell or npm. */
export function runTool(file, args, options) {
  return run(process.execPath, [`node_modules/${file}`, ...args], options);
}

/** Prints the message and exits, without a stack trace that would only bury the message. */
export function stop(message) {
  console.error(message);
  process.exit(1);
}
