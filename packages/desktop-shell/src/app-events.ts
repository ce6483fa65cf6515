import { EventEmitter } from 'node:events';
import type { ShellApp } from './shell';

/** The events and exit functions of `ShellApp`, shared by the real shell and the one for tests. */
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
      let isPrevented = false;
      const preventDefault = () => {
        isPrevented = true;
      };
      events.emit('before-quit', { preventDefault });
      if (!isPrevented) exit(0);
    },
    exit,
  };
}
