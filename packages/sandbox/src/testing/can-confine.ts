import { spawnSync } from 'node:child_process';
import { checkSandboxAvailability } from '../preparation';

/** Creates the same kinds of namespaces as the sandbox, and another namespace inside them. */
const PROBE =
  'bwrap --unshare-user --unshare-pid --unshare-net --dev-bind / / --proc /proc unshare --map-root-user true';

/** Whether the sandbox works on this computer. It does not in many containers and on recent versions of Ubuntu. */
export const canConfine =
  checkSandboxAvailability().active &&
  (process.platform !== 'linux' || spawnSync(PROBE, { shell: true }).status === 0);
