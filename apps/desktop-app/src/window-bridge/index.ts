/*
 * Builds the bridge from the global runtime and exposes it as `zolt`.
 */
import type { BridgeRuntime } from '@zolt/desktop-shell/shell';
import { createBridge } from './bridge';

declare const bridge: BridgeRuntime;

bridge.expose('zolt', createBridge(bridge));
