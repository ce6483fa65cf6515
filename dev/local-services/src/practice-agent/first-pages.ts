import { randomUUID } from 'node:crypto';
import { callTool, type ReplyStep, text } from '../model-reply';
import { FLAT_GAME } from './course/flat-game';
import { MAZE_FILE, MAZE_GAME } from './maze-game';

export type Language = 'ko' | 'en';

/** A page that the practice agent makes when the student picks one of the ideas in an empty chat. */
interface FirstPage {
  /** Matches the text of the idea. */
  wish: RegExp;
  file: string;
  content: string;
}

const STYLE = `<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<style>
  body { font: 20px/1.6 sans-serif; text-align: center; padding: 2em 1em; background: #fff8db; color: #1a1c1f; }
  button { font: inherit; padding: 0.5em 1.5em; border: 0; border-radius: 999px; background: #ffd43b; }
</style>`;

const ABOUT_ME = {
  ko: `<!doctype html>
<html lang="ko">
<title>나를 소개해요</title>
${STYLE}
<h1>안녕, 나야!</h1>
<p>나는 고양이를 좋아해요.</p>
<p>요즘은 코딩을 배우고 있어요.</p>
<button onclick="this.textContent = '반가워요! 👋'">인사하기</button>
</html>
`,
  en: `<!doctype html>
<html lang="en">
<title>About me</title>
${STYLE}
<h1>Hi, this is me!</h1>
<p>I like cats.</p>
<p>I am learning to code.</p>
<button onclick="this.textContent = 'Nice to meet you! 👋'">Say hello</button>
</html>
`,
};

const COLOUR_BUTTON = (label: string) => `<!doctype html>
<title>${label}</title>
${STYLE}
<button>${label}</button>
<script>
  const colours = ['#ffd43b', '#ff9f5a', '#5bd38d', '#8ab8ff', '#ff8078'];
  let clicks = 0;
  document.querySelector('button').onclick = (event) => {
    clicks += 1;
    event.target.style.background = colours[clicks % colours.length];
  };
</script>
`;

const FIRST_PAGES: FirstPage[] = [
  { wish: /소개 페이지/, file: 'index.html', content: ABOUT_ME.ko },
  { wish: /page about me/i, file: 'index.html', content: ABOUT_ME.en },
  { wish: /색이 바뀌는 버튼/, file: 'button.html', content: COLOUR_BUTTON('눌러 봐!') },
  { wish: /button that changes colou?r/i, file: 'button.html', content: COLOUR_BUTTON('Press me!') },
  { wish: /미로 게임|maze game/i, file: MAZE_FILE, content: MAZE_GAME },
  { wish: /마인크래프트|minecraft/i, file: 'index.html', content: FLAT_GAME },
];

/** ID prefix of the calls that write a page and then open it. Files that the student dictates are not opened. */
export const PAGE_CALL = 'page_';
const LISTING_CALL = 'look_';

const READY: Record<Language, (file: string) => string> = {
  ko: (file) =>
    `\`${file}\`을 만들어서 **내 결과물**에 열었어요. 한번 써 보세요!\n\n` +
    `바꾸려면 \`edit ${file}: 지금 내용 => 새 내용\`을, 인터넷에 올리려면 \`publish\`를 입력하세요.`,
  en: (file) =>
    `I made \`${file}\` and opened it in **My work**. Try it out!\n\n` +
    `Type \`edit ${file}: OLD TEXT => NEW TEXT\` to change it, and \`publish\` to put it online.`,
};

export function findFirstPage(question: string): FirstPage | undefined {
  return FIRST_PAGES.find(({ wish }) => wish.test(question));
}

/** Lists the existing pages first, so that a new page does not replace one of them. */
export const listPages = (): ReplyStep =>
  callTool('workspace_glob', { pattern: '*.html' }, `${LISTING_CALL}${randomUUID()}`);

/** Makes the requested page under a file name that is still free. */
export function makeRequestedPage(
  { toolUseId }: { toolUseId: string },
  listing: string,
  question: string,
): ReplyStep | undefined {
  const page = findFirstPage(question);
  if (!page || !toolUseId.startsWith(LISTING_CALL)) return undefined;
  const taken = listing.toLowerCase().split('\n'); // on most computers, "Index.html" and "index.html" are the same file
  let file = page.file;
  for (let nth = 2; taken.includes(file); nth += 1) file = page.file.replace('.', `-${nth}.`);
  return makePage(file, page.content);
}

export function makePage(file: string, content: string): ReplyStep {
  const forTheCard = { title: 'Make a page', summary: 'You asked for it in the chat.' };
  return callTool(
    'workspace_write',
    { ...forTheCard, file_path: file, content },
    `${PAGE_CALL}${randomUUID()}`,
  );
}

/**
 * Returns the next step after a successful call with the prefix `PAGE_CALL`: opens the new page, then tells the student
 * about it, with `missionWords` if given.
 */
export function presentPage(
  { toolUseId, name, input }: { toolUseId: string; name: string; input: unknown },
  canOpen: boolean,
  language: Language,
  missionWords?: string,
): ReplyStep | undefined {
  if (!toolUseId.startsWith(PAGE_CALL)) return undefined;
  const { file_path, path } = input as Record<string, string>;
  if (name === 'preview_open') return text(missionWords ?? READY[language](String(path)));
  return canOpen ? callTool('preview_open', { path: file_path }, `${PAGE_CALL}${randomUUID()}`) : undefined;
}
