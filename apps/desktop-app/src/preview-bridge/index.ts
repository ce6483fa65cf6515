import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { BridgeRuntime } from '@zolt/desktop-shell/shell';
import { createElementPicker } from './picker';

declare const bridge: BridgeRuntime;

const picker = createElementPicker((element) => bridge.send(IPC_CHANNELS.PREVIEW_PICKED, element));
bridge.on(IPC_CHANNELS.PREVIEW_PICK_MODE, (on) => (on ? picker.enable() : picker.disable()));
