import { EventEmitter } from 'node:events';
import type { ShellApp } from './shell';

/** The part of `ShellApp` that decides when the app ends. */
export interface AppEvents extends Pick<ShellApp, 'on' | 'quit' | 'exit'> {
  raise(event: 'second-instance' | 'window-all-closed' | 'activate'): void;
}

export function createAppEvents(end: (code: number) => void): AppEvents {
  const events = new EventEmitter();

  function exit(code: number): void {
    events.removeAllListeners();
    end(code);
  }

  return {
    on: (event: string, listener: (quitRequest: { preventDefault(): void }) => void) => {
      events.on(event, listener);
    },
    raise: (event) => void events.emit(event),
    quit() {
      let isHeldBack = false;
      const preventDefault = () => {
        isHeldBack = true;
      };
      events.emit('before-quit', { preventDefault });
      if (!isHeldBack) exit(0);
    },
    exit,
  };
}
