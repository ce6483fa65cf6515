export interface SkillMarkdown {
  frontMatter: ReadonlyMap<string, string>;
  /** The instructions for the agent. */
  body: string;
}

const PARTS = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n)?([\s\S]*)$/;

const BLOCK_MARK = /^[>|][+-]?\d?$/;

/**
 * Parses a skill file: front matter between two `---` lines, then Markdown. The front matter has one "key: value" per
 * line. After ">" or "|", the value is the indented block that follows. Other indented lines are ignored, because no
 * skill needs them.
 */
export function parseSkillMarkdown(text: string): SkillMarkdown | undefined {
  const [, header, body] = PARTS.exec(text) ?? [];
  if (header === undefined || body === undefined) return undefined;
  const frontMatter = new Map<string, string>();
  const lines = header.split('\n').map((line) => line.trimEnd());
  for (const [index, line] of lines.entries()) {
    const colon = line.indexOf(':');
    if (/^[\s#]/.test(line) || colon < 1) continue;
    const raw = line.slice(colon + 1).trim();
    const value = BLOCK_MARK.test(raw) ? readBlock(lines.slice(index + 1), raw) : readValue(raw);
    if (value === undefined) return undefined;
    if (value !== '') frontMatter.set(line.slice(0, colon).trim(), value);
  }
  return { frontMatter, body: body.trim() };
}

/** Returns the indented block at the beginning: line by line after "|", folded into paragraphs after ">". */
function readBlock(lines: readonly string[], mark: string): string {
  const end = lines.findIndex((line) => /^\S/.test(line));
  const text = lines
    .slice(0, end < 0 ? undefined : end)
    .map((line) => line.trim())
    .join('\n')
    .trim();
  return mark.startsWith('|') ? text : text.replaceAll(/(?<!\n)\n(?!\n)/g, ' ').replaceAll(/\n{2,}/g, '\n');
}

/** Returns undefined for an invalid quoted value, such as one without a closing quote. */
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
