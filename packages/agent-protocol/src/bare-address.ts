const BRACKETS = ['()', '[]', '{}', '<>', '（）', '「」', '『』', '【】', '〈〉', '《》'];
/** Korean endings that follow a URL without a space. Other Hangul in a path belongs to the URL, as in "/wiki/고양이". */
const PARTICLE =
  /(?<!\p{Script=Hangul})(?:은|는|이|가|을|를|에|에서|에는|에서는|로|으로|와|과|의|도|만|까지|부터|예요|이에요|입니다)$/u;

/**
 * Returns the URL at the start of `text`, without the quotes, punctuation and Korean endings after it. `text` must not
 * contain white space.
 */
export function trimBareAddress(text: string): string {
  const unquoted = text.replace(/["'`“”‘’«»].*$/su, '');
  return withoutEndPunctuation(
    withoutEndPunctuation(
      beforeUnmatchedBracket(unquoted)
        // Cuts off Hangul after a Latin letter or digit in the host, but keeps "www.한국.kr".
        .replace(/^((?:[a-z]+:\/\/)?[^/?#]*?[a-z\d])\p{Script=Hangul}.*$/isu, '$1'),
    ).replace(PARTICLE, ''),
  );
}

/** Returns the URL up to the first unmatched closing bracket, which belongs to the surrounding text. */
function beforeUnmatchedBracket(url: string): string {
  const open: string[] = [];
  let end = 0;
  for (const character of url) {
    const pair = BRACKETS.find((brackets) => brackets.includes(character));
    if (pair?.[0] === character) open.push(character);
    else if (pair && open.pop() !== pair[0]) return url.slice(0, end);
    end += character.length;
  }
  return url;
}

const withoutEndPunctuation = (url: string) => /^.*[^?!.,:;*_~…]/s.exec(url)?.[0] ?? '';
