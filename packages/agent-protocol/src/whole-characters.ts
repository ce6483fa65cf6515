const characters = new Intl.Segmenter();

/** The start of a text, at most `max` units long and without half an emoji at its end. */
export function cutText(text: string, max: number): string {
  return text.length > max ? text.slice(0, characters.segment(text).containing(max)?.index) : text;
}

/** The same for people to read: a text that is cut ends with an ellipsis. */
export function shortenText(text: string, max: number): string {
  return text.length > max ? `${cutText(text, max - 1)}…` : text;
}
