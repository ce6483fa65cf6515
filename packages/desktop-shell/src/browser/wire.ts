/** Converts plain data to text and back, for messages between the main process and the page. */
export interface Wire {
  /** Splits a large value into several pieces, which must be delivered in order. */
  pack(value: object): string[];
  /** Takes the next piece. Returns the value once it is complete, and undefined before. */
  unpack(piece: string): unknown;
}

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/** Also runs in the page, which receives only the source code of this function. */
export function createWire(base64: Base64): Wire {
  /** The browser closes the connection at a message of about 100 MiB. A character takes up to 6 bytes. */
  const PIECE_LENGTH = 8 * 1024 * 1024;
  /**
   * First character of each string that stands for another value. JSON always escapes this character, so `unpack` can
   * search for it.
   */
  const MARK = '\u0001';
  let received: string[] = [];

  // JSON leaves out undefined properties, but would turn undefined array items into null.
  function mark(this: Record<string, unknown>, key: string, value: unknown): unknown {
    const original = this[key]; // `value` is already converted if this is a `Buffer`
    if (original === undefined && Array.isArray(this)) return `${MARK}undefined`;
    if (original instanceof Uint8Array) return `${MARK}bytes:${base64.encode(original)}`;
    return typeof value === 'string' && value.startsWith(MARK) ? `${MARK}text:${value}` : value;
  }

  function unmark(value: unknown): unknown {
    if (typeof value === 'string' && value.startsWith(MARK)) {
      if (value.startsWith('bytes:', 1)) return base64.decode(value.slice(7));
      return value.startsWith('text:', 1) ? value.slice(6) : undefined;
    }
    if (typeof value === 'object' && value !== null) {
      const members = value as Record<string, unknown>;
      for (const key of Object.keys(members)) members[key] = unmark(members[key]);
    }
    return value;
  }

  return {
    pack(value) {
      const text = JSON.stringify(value, mark);
      const pieces: string[] = [];
      let start = 0;
      while (text.length - start > PIECE_LENGTH) {
        const isInsidePair = /[\udc00-\udfff]/.test(text.charAt(start + PIECE_LENGTH));
        const end = start + PIECE_LENGTH - (isInsidePair ? 1 : 0);
        pieces.push(`+${text.slice(start, end)}`);
        start = end;
      }
      return [...pieces, `.${text.slice(start)}`];
    },
    unpack(piece) {
      received.push(piece.slice(1));
      if (piece.startsWith('+')) return undefined;
      const text = received.join('');
      received = [];
      const value: unknown = JSON.parse(text);
      return text.includes('\\u0001') ? unmark(value) : value;
    },
  };
}
