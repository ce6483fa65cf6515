import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, type OwnText, SHARED, stillRuns } from './shared';

const EXPLAIN = {
  ko: '코드는 바꾸지 말고, 내 게임에서 HTML, CSS, JavaScript가 하는 일을 진짜 코드로 하나씩 보여 줘. 코드를 처음 보는 사람에게 하듯 설명해 줘',
  en: 'Don’t change any code. Show me one real example each of what HTML, CSS and JavaScript do in my game, and explain it as if I’d never seen code',
};
const TRACE = {
  ko: '코드는 바꾸지 말고, 블록을 클릭한 순간부터 블록이 사라질 때까지 무슨 일이 일어나는지 차례대로 알려 줘',
  en: 'Don’t change any code. Take me step by step from the click on a block to the moment it’s gone',
};

const CODE_MAP: OwnText = {
  id: 'code-map',
  file: 'code-map.md',
  name: { ko: '코드 지도', en: 'code map' },
  whatToWrite: {
    ko: 'AI의 설명을 읽고, 알게 된 것을 답 칸에 내 말로 적은 다음 저장을 눌러요.',
    en: 'Read what the AI explained. In the answer box, write in your own words what you found out, then press Save.',
  },
};

export const LOOK_AT_THE_CODE: Mission = {
  ...SHARED,
  id: 'mb-12-look-at-the-code',
  title: { ko: '12. 코드 들여다보기', en: '12. Look at the code' },
  context: minecraftContext('read-the-code'),
  targets: [ASKING],
  summary: {
    ko: '내 말이 어떤 코드가 됐는지 들여다보고 지도를 그려요.',
    en: 'Look at the code your words became, and write a map of it.',
  },
  brief: text(
    [
      '내가 한 말을 AI가 코드로 바꿨어요. 이번에는 그 코드를 읽기만 해요.',
      'The AI turned your words into code, and this time you only read it.',
    ],
    BLANK,
    ['1. 채팅에 이 문장을 보내요.', '1. Send this in the chat.'],
    BLANK,
    quoted(EXPLAIN),
    BLANK,
    [
      '2. 이 문장도 보내고, 기능 하나를 처음부터 끝까지 따라가요.',
      '2. Then send this one and follow a feature from beginning to end.',
    ],
    BLANK,
    quoted(TRACE),
    BLANK,
    [
      '숫자 키를 누르면 핫바가 바뀌는 것을 따라가도 좋아요.',
      'Or follow what happens when a number key changes the hotbar.',
    ],
    BLANK,
    [
      '3. 이 글 끝의 답 칸에 네 가지를 적고 **저장**을 눌러요. 붙여 넣지 말고 내 말로 써요.',
      '3. Write four things in the answer box below and press **Save**. Use your own words, no pasting.',
    ],
    ['   - HTML이 만든 것 하나', '   - one thing that HTML makes'],
    ['   - CSS가 꾸민 것 하나', '   - one thing that CSS styles'],
    ['   - JavaScript가 움직이는 것 하나', '   - one thing that JavaScript makes happen'],
    [
      '   - 따라가 본 기능: 누른 순간부터 결과까지 두세 줄로',
      '   - the feature you followed, from the click to the result, in two or three lines',
    ],
    BLANK,
    ['### HTML: 무엇이 있는지', '### HTML: what is there'],
    BLANK,
    '```html',
    ['<button id="start">시작</button>', '<button id="start">Start</button>'],
    '```',
    BLANK,
    [
      '글자, 버튼, 핫바의 칸처럼 화면에 있는 것을 만들어요.',
      'It makes the things on the screen: words, buttons, the slots of the hotbar.',
    ],
    BLANK,
    ['### CSS: 어떻게 보이는지', '### CSS: how it looks'],
    BLANK,
    '```css',
    '#start { background: gold; }',
    '```',
    BLANK,
    [
      '색, 크기, 위치를 정해요. 고른 칸의 밝은 테두리도 CSS예요.',
      'It sets colours, sizes and positions. The bright border of the selected slot is CSS too.',
    ],
    BLANK,
    ['### JavaScript: 어떻게 움직이는지', '### JavaScript: how it behaves'],
    BLANK,
    '```js',
    "start.addEventListener('click', play);",
    '```',
    BLANK,
    [
      '누르면 무슨 일이 일어날지 정해요. 블록을 부수고, 개수를 세고, 고른 칸을 바꿔요.',
      'It decides what happens when you do something: breaking blocks, counting them, selecting another slot.',
    ],
    BLANK,
    ['### 셋이 함께', '### All three together'],
    BLANK,
    [
      '- **시작 버튼**: HTML이 버튼을 만들고, CSS가 금색으로 칠해요. 누르면 JavaScript가 게임을 시작해요.',
      '- **The start button**: HTML makes it and CSS paints it gold. Press it, and JavaScript starts the game.',
    ],
    [
      '- **핫바**: HTML이 칸 일곱 개를 만들고, CSS가 고른 칸에 테두리를 둘러요. 숫자 키를 누르면 JavaScript가 고른 칸을 바꿔요.',
      '- **The hotbar**: HTML makes its seven slots and CSS draws the border around the selected one. Press a number key, and JavaScript selects another slot.',
    ],
    [
      '- **시작 화면**: HTML이 제목과 버튼을 만들고, CSS가 가운데에 놓아요. 게임이 시작되면 JavaScript가 치워요.',
      '- **The start screen**: HTML makes the title and the button, and CSS puts them in the middle. JavaScript clears them away when the game starts.',
    ],
    [
      '- **3D 세상**: JavaScript가 그려요. Three.js의 도움을 받아요.',
      '- **The 3D world**: JavaScript draws it, with help from Three.js.',
    ],
  ),
  guidance: text(
    [
      '이 미션은 코드를 읽는 미션입니다. 코드를 바꾸지 않습니다. 바꿔 달라고 하면 이 미션은 읽는 시간이라고 한 줄로 말하고, 그래도 원할 때만 바꿉니다. `.history` 폴더는 읽거나 바꾸지 않습니다.',
      'This is a reading mission: change no code. Asked to change something, say in one line that this mission is for reading, and change it only if the student still wants it. Neither read nor change the `.history` folder.',
    ],
    BLANK,
    [
      '프로젝트 맨 위의 `index.html`을 읽고 학생의 게임에 있는 진짜 코드를 인용합니다. 지어낸 예를 쓰지 않습니다. HTML(무엇이 있는지), CSS(어떻게 보이는지), JavaScript(어떻게 움직이는지)마다 5~10줄짜리 예를 하나씩 들고, 화면에서 무엇인지부터 말합니다. Three.js가 있으면 3D 세상도 JavaScript가 그린다고 한 줄 덧붙입니다.',
      'Read the `index.html` at the top of the project and quote real code of the student’s game, never invented examples. Give one example of 5 to 10 lines each for HTML (what is there), CSS (how it looks) and JavaScript (how it behaves), and say first what it is on screen. If Three.js is there, add one line: the 3D world is drawn by JavaScript too.',
    ],
    BLANK,
    [
      '기능을 따라갈 때는 클릭이나 키에서 결과까지 번호를 매겨 말합니다. 브라우저가 입력을 어떻게 알아채는지(이벤트 리스너)에서 시작하고, 단계마다 함수 이름이나 코드 한두 줄을 보여 줍니다. 새 용어는 한 번에 두세 개까지만 씁니다.',
      'Trace a feature as a numbered list from the click or key press to the result. Begin with how the browser learns of the input (the event listener), and show a function name or one or two lines of code at each step. Bring in at most two or three new terms at a time.',
    ],
    BLANK,
    [
      '`code-map.md`는 학생이 씁니다. 대신 쓰지 않습니다. 맞는지 물으면 읽고, 맞는지만 짧게 답합니다.',
      '`code-map.md` is for the student to write: never write it. Asked about it, read it and say briefly whether it is right.',
    ],
  ),
  answer: {
    file: CODE_MAP.file,
    label: { ko: '코드 지도 (code-map.md)', en: 'Code map (code-map.md)' },
    placeholder: text(
      [
        'HTML, CSS, JavaScript가 하는 일과 따라가 본 기능을 적어요.',
        'Write what HTML, CSS and JavaScript do, and the feature you followed.',
      ],
      ['예: 음악 앱의 재생 버튼은 HTML이 만든다.', 'Example: In a music app, HTML makes the play button.'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '코드는 여기서 묻고, 알게 된 것은 답 칸에 적어요',
      en: 'Ask here, then write what you find out in the box',
    },
    chips: [
      EXPLAIN,
      TRACE,
      { ko: 'code-map.md에 적은 것이 맞아?', en: 'Is what I wrote in code-map.md right?' },
    ],
  },
  artifact: 'index.html',
  checks: [isSaved(CODE_MAP), isNotEmpty(CODE_MAP), stillRuns('workflow.prompt')],
};
