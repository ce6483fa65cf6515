/** Turns plain data into texts and back, the same way in the main process and in the page. */
export interface Wire {
  /** A large value becomes several pieces, to be handed over in order. */
  pack(value: object): string[];
  /** Takes the next piece; answers the value once it is complete. */
  unpack(piece: string): unknown;
}

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/** The text of this function also travels to the page, so that it uses nothing from outside itself. */
export function createWire(base64: Base64): Wire {
  /** The browser gives up its connection at a message of about 100 MiB; a character takes up to 6 bytes. */
  const PIECE_LENGTH = 8 * 1024 * 1024;
  /** Opens each text that stands for something else; JSON always writes it as an escape. */
  const MARK = '\u0001';
  let received: string[] = [];

  // JSON leaves out undefined members by itself, but would turn undefined items of a list into null.
  function mark(this: Record<string, unknown>, key: string, value: unknown): unknown {
    const original = this[key]; // bytes of some kinds have become something else in `value`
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
