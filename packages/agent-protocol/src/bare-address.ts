const BRACKETS = ['()', '[]', '{}', '<>', '（）', '「」', '『』', '【】', '〈〉', '《》'];
/** Korean words end with these. Other Hangul in a path is part of it, as in "/wiki/고양이". */
const PARTICLE =
  /(?<!\p{Script=Hangul})(?:은|는|이|가|을|를|에|에서|에는|에서는|로|으로|와|과|의|도|만|까지|부터|예요|이에요|입니다)$/u;

/** The web address that a text without white space begins with, without the quotes and words around it. */
export function trimBareAddress(text: string): string {
  const unquoted = text.replace(/["'`“”‘’«»].*$/su, '');
  return withoutEndOfSentence(
    withoutEndOfSentence(
      beforeForeignBracket(unquoted)
        // Only a label that begins with Hangul belongs to the host, as in "www.한국.kr".
        .replace(/^((?:[a-z]+:\/\/)?[^/?#]*?[a-z\d])\p{Script=Hangul}.*$/isu, '$1'),
    ).replace(PARTICLE, ''),
  );
}

/** A closing bracket that the address did not open belongs to the text around it. */
function beforeForeignBracket(address: string): string {
  const open: string[] = [];
  let end = 0;
  for (const character of address) {
    const pair = BRACKETS.find((brackets) => brackets.includes(character));
    if (pair?.[0] === character) open.push(character);
    else if (pair && open.pop() !== pair[0]) return address.slice(0, end);
    end += character.length;
  }
  return address;
}

const withoutEndOfSentence = (address: string) => /^.*[^?!.,:;*_~…]/s.exec(address)?.[0] ?? '';
