import { spawnSync } from 'node:child_process';
import { checkSandboxAvailability } from '../preparation';

/** As in the sandbox, the inner program sees its own processes only, and makes a namespace of its own. */
const PROBE =
  'bwrap --unshare-user --unshare-pid --unshare-net --dev-bind / / --proc /proc unshare --map-root-user true';

/** Whether this machine lets programs be confined: many containers do not, nor does a new Ubuntu. */
export const canConfine =
  checkSandboxAvailability().active &&
  (process.platform !== 'linux' || spawnSync(PROBE, { shell: true }).status === 0);
