import type { QueueDecision, QueuedTurn } from './types';

/** Holds at most one message, which waits until the host is no longer busy. */
export class TurnQueue {
  #slot: QueuedTurn | undefined;
  #sealed = false;

  submit(message: QueuedTurn, busy: boolean): QueueDecision {
    if (this.#sealed || !busy) return { status: 'start' };
    if (this.#slot) return { status: 'queue_full', queued: this.#slot };
    this.#slot = message;
    return { status: 'queued', queued: message };
  }

  /** Removes and returns the next message. Returns undefined if the queue is sealed. */
  take(): QueuedTurn | undefined {
    return this.#sealed ? undefined : this.#empty();
  }

  peek(): QueuedTurn | undefined {
    return this.#slot;
  }

  drop(reason: string): { message: QueuedTurn; reason: string } | undefined {
    const message = this.#empty();
    return message && { message, reason };
  }

  /** Closes the queue and returns the message that was waiting. */
  seal(): QueuedTurn | undefined {
    this.#sealed = true;
    return this.#empty();
  }

  reopen(): void {
    this.#sealed = false;
  }

  isSealed(): boolean {
    return this.#sealed;
  }

  #empty(): QueuedTurn | undefined {
    const message = this.#slot;
    this.#slot = undefined;
    return message;
  }
}
