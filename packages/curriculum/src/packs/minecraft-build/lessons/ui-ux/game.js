import { BLOCKS, blockPicture } from '../shared/blocks.js';
import { both } from '../shared/lesson.js';
import { sentenceSwitches } from '../shared/sentences.js';

const COLUMNS = 12;
const LAND = [
  '            ',
  '        555 ',
  '  5    55555',
  ' 555     4  ',
  '  4      4  ',
  '111111111111',
  '222322222322',
  '333333333333',
].join('');
const HITS_TO_BREAK = 3;
const LOST_AFTER_MS = 8_000;

const game = document.getElementById('game');
const world = document.getElementById('world');
const hotbar = document.getElementById('hotbar');
const pictures = BLOCKS.map(({ kind }) => `url(${blockPicture(kind).toDataURL()})`);
let selected = 0;
let lostTimer;

sentenceSwitches(
  [
    {
      id: 'hierarchy',
      name: { ko: 'Hierarchy: 고른 블록이 눈에 띄어요', en: 'Hierarchy: the picked block stands out' },
      sentence: {
        ko: '지금 고른 블록 칸은 다른 칸보다 크게, 밝은 테두리로 보여 줘.',
        en: 'Make the selected slot bigger than the others and give it a bright border.',
      },
    },
    {
      id: 'help',
      name: { ko: '조작법은 필요할 때만 보여요', en: 'Controls help only when needed' },
      sentence: {
        ko: '조작법은 처음에만 구석에 작게 보여 주고, 내가 움직이기 시작하면 숨겨 줘.',
        en: 'Show the controls small in a corner at the start, and hide them once I begin to play.',
      },
    },
    {
      id: 'feedback',
      name: { ko: 'Feedback: 할 때마다 게임이 반응해요', en: 'Feedback: the game responds to every action' },
      sentence: {
        ko: '블록을 칠 때마다 금이 가고 흔들리게 하고, 부서지면 무엇을 얻었는지 잠깐 보여 줘.',
        en: 'Crack and shake a block on every hit, and when it breaks, show for a moment what I got.',
      },
    },
  ],
  (id, isOn) => {
    game.classList.toggle(id, isOn);
    game.classList.remove('knows-how');
  },
);

function select(index) {
  selected = index;
  for (const [slot, button] of [...hotbar.children].entries()) {
    button.setAttribute('aria-pressed', String(slot === index));
  }
}

/** Hides the help after an action. The help comes back when the student does nothing for a while. */
function noteAction() {
  game.classList.add('knows-how');
  clearTimeout(lostTimer);
  lostTimer = setTimeout(() => game.classList.remove('knows-how'), LOST_AFTER_MS);
}

function put(cell, block) {
  delete cell.dataset.hits;
  cell.dataset.block = block;
  cell.style.backgroundImage = pictures[block] ?? '';
  cell.replaceChildren(name(BLOCKS[block]?.name ?? { ko: '하늘', en: 'Sky' }));
}

function name(texts) {
  const element = Object.assign(document.createElement('span'), { className: 'unseen' });
  element.append(both(texts));
  return element;
}

function use(cell) {
  noteAction();
  const block = Number(cell.dataset.block);
  if (block < 0) {
    put(cell, selected);
    return play(cell, 'lands');
  }
  const hits = Number(cell.dataset.hits ?? 0) + 1;
  play(cell, 'answers');
  cell.dataset.hits = hits;
  if (hits < HITS_TO_BREAK) return;
  put(cell, -1);
  tell(cell, BLOCKS[block].name);
}

function play(cell, motion) {
  cell.classList.remove('answers', 'lands');
  void cell.offsetWidth; // forces a layout, which restarts the animation
  cell.classList.add(motion);
}

function tell(cell, { ko, en }) {
  const news = Object.assign(document.createElement('div'), { className: 'news' });
  news.append(both({ ko: `+1 ${ko}`, en: `+1 ${en}` }));
  news.style.left = `${cell.offsetLeft}px`;
  news.style.top = `${cell.offsetTop}px`;
  game.append(news);
  setTimeout(() => news.remove(), 900);
}

for (const [index, sign] of [...LAND].entries()) {
  const cell = Object.assign(document.createElement('button'), { tabIndex: index === 0 ? 0 : -1 });
  put(cell, Number(sign) - 1);
  cell.addEventListener('click', () => use(cell));
  world.append(cell);
}

for (const [index, block] of BLOCKS.entries()) {
  const slot = document.createElement('button');
  slot.style.backgroundImage = pictures[index];
  const label = document.createElement('i');
  label.append(both(block.name));
  slot.append(Object.assign(document.createElement('b'), { textContent: index + 1 }), label);
  slot.addEventListener('click', () => {
    select(index);
    noteAction();
  });
  hotbar.append(slot);
}
select(0);

const STEPS = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -COLUMNS, ArrowDown: COLUMNS };

document.addEventListener('keydown', (event) => {
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  if (BLOCKS[Number(event.key) - 1]) {
    select(Number(event.key) - 1);
    noteAction();
  }
  const cells = [...world.children];
  const next = cells[cells.indexOf(document.activeElement) + STEPS[event.key]];
  if (!next || document.activeElement.parentElement !== world) return;
  event.preventDefault();
  document.activeElement.tabIndex = -1;
  next.tabIndex = 0;
  next.focus();
});
