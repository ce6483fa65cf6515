export interface SkillMarkdown {
  frontMatter: ReadonlyMap<string, string>;
  /** The instructions for the agent. */
  body: string;
}

const PARTS = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n)?([\s\S]*)$/;

/** Reads a skill's text: one "key: value" a line between two lines of three hyphens, then Markdown. */
export function parseSkillMarkdown(text: string): SkillMarkdown | undefined {
  const [, header, body] = PARTS.exec(text) ?? [];
  if (header === undefined || body === undefined) return undefined;
  const frontMatter = new Map<string, string>();
  for (const line of header.split('\n').map((line) => line.trim())) {
    const colon = line.indexOf(':');
    if (line.startsWith('#') || colon < 1) continue;
    const value = readValue(line.slice(colon + 1).trim());
    if (value === undefined) return undefined;
    if (value !== '') frontMatter.set(line.slice(0, colon).trim(), value);
  }
  return { frontMatter, body: body.trim() };
}

/** Nothing for a quoted value that does not end as it should. */
function readValue(raw: string): string | undefined {
  if (raw.startsWith('"')) {
    try {
      const value: unknown = JSON.parse(raw);
      return typeof value === 'string' ? value : undefined;
    } catch {
      return undefined;
    }
  }
  if (!raw.startsWith("'")) return raw;
  return raw.length > 1 && raw.endsWith("'") ? raw.slice(1, -1).replaceAll("''", "'") : undefined;
}
