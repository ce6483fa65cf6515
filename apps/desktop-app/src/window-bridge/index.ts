import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { BridgeRuntime } from '@zolt/desktop-shell/shell';

declare const bridge: BridgeRuntime;

bridge.expose('zolt', { appInfo: () => bridge.invoke(IPC_CHANNELS.APP_INFO) });
