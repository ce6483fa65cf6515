import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { ON_PAGE } from '../../form/checks';
import { EARLIER_ANSWER } from '../../form/growing-page';
import type { Check } from '../../form/mission';
import { BLANK, type Line, paragraphs, text } from '../../form/text';

/** The ids of the page's sections, with the missions that add them. */
export const SECTIONS = [
  [1, 'first-draft'],
  [2, 'question'],
  [3, 'ai-card'],
  [4, 'dry-run'],
  [5, 'data'],
  [6, 'chart'],
  [7, 'revised'],
  [8, 'tool'],
  [8, 'source'],
  [9, 'limits'],
  [10, 'why'],
  [12, 'summary'],
] as const;
type Section = (typeof SECTIONS)[number][1];

/** From this mission on the page is public. */
const PUBLIC_FROM = 10;

/** Checks that the page has the section, with or without quotes around its id. */
export function hasSection(section: Section, check: Omit<Check, 'type' | 'target' | 'pattern'>): Check {
  return { ...ON_PAGE, ...check, pattern: sectionId(section) };
}

export const sectionId = (section: Section) => `id=["']?${section}`;

/** Returns the mission's own guidance, followed by the agent's rules for the whole pack. */
export function studioGuidance(mission: number, own: LocalizedLabel): LocalizedLabel {
  const earlier = SECTIONS.filter(([addedIn]) => addedIn < mission).map(([, id]) => `"${id}"`);
  const keepsSections: Line[] =
    earlier.length > 0
      ? [
          [
            `- 위에 적힌 것 말고는 앞 미션의 구역을 그대로 둡니다. 자리도, 내용도, id도 바꾸지 않습니다: ${earlier.join(', ')}.`,
            `- Apart from what stands above, keep the sections of earlier missions as they are, with their places, contents and ids: ${earlier.join(', ')}.`,
          ],
        ]
      : [];
  return paragraphs(
    own,
    text(...PAGE_RULES, ...keepsSections, ...(mission < PUBLIC_FROM ? PRIVATE : PUBLIC)),
  );
}

const PAGE_RULES: Line[] = [
  ['[이 팩의 공통 규칙]', '[Rules for this whole pack]'],
  [
    '- 결과물은 프로젝트 맨 위의 `index.html` 파일 하나이고, 미션 12까지 미션마다 자랍니다. 프레임워크, 패키지, 새 폴더를 더하지 않습니다. 페이지를 새로 만들지 않고 그 자리에서 고칩니다.',
    '- The result is the one file `index.html` at the top of the project, which grows in every mission up to the twelfth: no frameworks, packages or new folders. Edit the page in place and never rebuild it.',
  ],
  [
    '- id는 미션이 정한 구역 이름에만 씁니다. 다른 요소에는 id도, 이름이 id로 끝나는 속성도 쓰지 않습니다. 뒤 미션의 구역은 미리 만들지 않습니다. 이 미션의 구역이 이미 있으면 또 만들지 않고 그 안을 고칩니다.',
    '- Use an id only for a section that a mission names. Give other elements no id and no attribute whose name ends in id. Make no section of a later mission ahead of time. If this mission’s section is already there, change what is inside it instead of adding another.',
  ],
  [
    '- 페이지는 인터넷 없이 열려야 합니다. CDN 스크립트, 웹 글꼴, 지도 타일, 바깥 그림, fetch를 쓰지 않고, 그래프는 인라인 SVG로 그립니다. 지도를 바라면 곳마다 막대를 그리거나 순위 목록을 만듭니다.',
    '- The page must open without a network: no CDN scripts, web fonts, map tiles, remote images or fetch. Draw charts as inline SVG. A wanted map becomes a bar for each place or a ranked list.',
  ],
  [
    `- 맨 위에 있는 \`.md\` 파일은 학생이 답 칸에 쓴 글입니다. 읽기만 하고 쓰지 않습니다. 비어 있으면 대신 쓰지 말고 먼저 적어 달라고 합니다. 다듬어 달라고 하면 다듬은 문장을 채팅에 보여 줍니다. 페이지에는 학생이 쓴 그대로 옮깁니다. ${EARLIER_ANSWER.ko}`,
    `- The \`.md\` files at the top are what the student wrote in the answer box: read them, never write them. If one is empty, ask the student to fill it in instead of writing it. Asked to tidy one, show the tidied sentences in the chat. Carry the student’s words onto the page unchanged. ${EARLIER_ANSWER.en}`,
  ],
  [
    '- 끝나면 `preview_open`으로 `index.html`을 열고, 무엇을 더했는지 한두 줄로 말합니다.',
    '- When done, open `index.html` with `preview_open` and say in one or two lines what you added.',
  ],
];

const PRIVATE: Line[] = [
  [
    '- `site` 폴더는 공개할 때 쓰는 자리입니다. 미션 10 전에는 건드리지 않습니다.',
    '- The `site` folder is the place of the published copy. Leave it alone until mission 10.',
  ],
];

const PUBLIC: Line[] = [
  [
    '- 링크에는 `site` 폴더만 올라갑니다. `index.html`을 고칠 때마다 `site/index.html`에 그대로 복사하고, 페이지에 꼭 필요한 파일이 있으면 함께 복사합니다. 답 칸 파일과 `data` 폴더는 절대로 `site`에 넣지 않습니다. 5MB가 넘는 파일이 있으면 공개가 멈추므로 큰 그림을 만들지 않습니다.',
    '- The link serves only the `site` folder. After every change copy `index.html` over `site/index.html`, with any file that the page needs. Never put an answer file or the `data` folder into `site`. A file over 5MB stops the publish, so make no large images.',
  ],
  [
    '- 공개는 학생이 합니다: 채팅 맨 위의 프로젝트 이름, "배포 주소 이름", "링크로 공개". 대신 해 줄 수 없습니다.',
    '- Publishing is done by the student: the project’s name above the chat, "Deploy address name", "Publish as a link". You cannot do it for them.',
  ],
];

export const EXAMPLE_INTRO: Line = [
  '통학로를 고른 학생이 쓴 예시예요. 형식만 참고해요.',
  'This is by a student who chose the way to school. Copy only the format.',
];

/** How to put the page online, and what that makes public. */
export const PUBLISH_AGAIN = text(
  [
    '링크에는 마지막으로 공개했을 때의 페이지가 보여요. 바뀐 페이지를 올리려면 프로젝트 이름을 누르고 **링크로 공개**를 다시 눌러요. 주소는 그대로예요.',
    'The link shows the page as it was when you last published. To put the new one online, press your project’s name and then **Publish as a link** again. The address stays the same.',
  ],
  BLANK,
  [
    '페이지에 보이는 것은 누구나 볼 수 있어요. 답 칸의 파일과 데이터 파일은 올라가지 않고 내 컴퓨터와 계정에 남아요.',
    'Anyone can see what’s on the page. The files of your answers and your data aren’t uploaded: they stay on your computer and in your account.',
  ],
);
