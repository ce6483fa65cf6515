const characters = new Intl.Segmenter();

/** Cuts a text to at most `max` UTF-16 code units without splitting a character, such as an emoji. */
export function cutText(text: string, max: number): string {
  return text.length > max ? text.slice(0, characters.segment(text).containing(max)?.index) : text;
}

/** Like `cutText`, but ends a shortened text with an ellipsis. */
export function shortenText(text: string, max: number): string {
  return text.length > max ? `${cutText(text, max - 1)}…` : text;
}
