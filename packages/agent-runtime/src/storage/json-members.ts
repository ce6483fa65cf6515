const [QUOTE, BACKSLASH, COLON, COMMA] = Buffer.from('"\\:,');
const OPENING = new Set(Buffer.from('{['));
const CLOSING = new Set(Buffer.from('}]'));

/**
 * Splits the JSON text of an object into its members without parsing the values, which takes a fraction of the time and
 * memory. Throws if the text is not a complete object.
 */
export function splitJsonObject(json: Buffer): Map<string, Buffer> {
  const members = new Map<string, Buffer>();
  let depth = 0;
  let name: string | undefined;
  let valueStart = 0;
  const endMember = (at: number) => {
    if (name !== undefined) members.set(name, json.subarray(valueStart, at));
    name = undefined;
  };

  if (json.toString('latin1', 0, 64).trimStart()[0] !== '{') throw new SyntaxError('The text is no object.');
  for (let at = 0; at < json.length; at += 1) {
    const byte = json[at] as number;
    if (byte === QUOTE) {
      const end = endOfText(json, at);
      if (depth === 1 && name === undefined) name = JSON.parse(json.toString('utf8', at, end + 1));
      at = end;
    } else if (OPENING.has(byte)) {
      depth += 1;
    } else if (CLOSING.has(byte)) {
      depth -= 1;
      if (depth > 0) continue;
      endMember(at);
      return members;
    } else if (depth === 1 && byte === COLON) {
      valueStart = at + 1;
    } else if (depth === 1 && byte === COMMA) {
      endMember(at);
    }
  }
  throw new SyntaxError('The object is cut short.');
}

function endOfText(json: Buffer, start: number): number {
  for (
    let end = json.indexOf(QUOTE as number, start + 1);
    end !== -1;
    end = json.indexOf(QUOTE as number, end + 1)
  ) {
    let escapes = 0;
    while (json[end - 1 - escapes] === BACKSLASH) escapes += 1;
    if (escapes % 2 === 0) return end;
  }
  throw new SyntaxError('A text is cut short.');
}
