export { buildWhenStale as setup } from '../../../scripts/lib/app-build.mjs';
