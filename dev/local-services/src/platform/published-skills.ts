/**
 * Defines the shape of a skill and supplies three ready-made ones: for finding bugs, building a
 * small pixel game and making a study quiz. It holds data alone; the platform accepts such an
 * object through publishSkill and passes it to the skill store. The texts are in Korean, and the
 * instructions tell the agent how to guide a student step by step.
 */
export interface PublishedSkill {
  /**
   * The entries below use lower-case words joined by hyphens, and no two share a name.
   */
  name: string;
  description: string;
  /**
   * Names the situation that calls for the skill, while the description says what it does.
   */
  whenToUse: string;
  /** Markdown for the agent. */
  instructions: string;
  /** Contents of the skill's other files, by path. */
  files?: Record<string, string>;
}

/**
 * Each instructions text begins with a line break, so an empty line comes before its heading. A
 * backtick or `${` inside these template literals, including loop.js, must be escaped. loop.js
 * updates the game in fixed steps of 1/60 second and counts at most 0.25 seconds per frame, so a
 * long pause leads to about 15 steps, not hundreds.
 */
export const publishedSkills: readonly PublishedSkill[] = [
  {
    name: 'bug-hunt',
    description: '고장 난 프로그램의 원인을 짐작하지 않고 한 단계씩 좁혀 찾습니다.',
    whenToUse: '오류가 나거나 예상과 다르게 움직이는데 까닭을 모를 때',
    instructions: `
# 버그 찾기

1. **다시 나타나게 하기**: 무엇을 눌렀고, 무엇을 기대했고, 무엇이 나왔는지 세 줄로 적습니다. 오류 문장은 첫 줄부터 그대로 옮깁니다.
2. **언제부터**: 마지막으로 잘 되던 때와 지금 사이에 바뀐 것을 찾습니다. git_diff가 있으면 먼저 봅니다.
3. **반으로 나누기**: 값이 아직 맞는 곳과 이미 틀린 곳 사이에 확인하는 줄을 하나 넣습니다. 범위가 한 줄이 될 때까지 되풀이합니다.
4. **까닭 말하기**: 고치기 전에 "왜 그 값이 나오는지"를 학생에게 한 문장으로 설명합니다. 설명할 수 없으면 아직 찾지 못한 것입니다.
5. **가장 작게 고치기**: 한 곳만 고치고 1번을 그대로 다시 해 봅니다. 확인하려고 넣은 줄은 지웁니다.

한 번에 두 가지를 바꾸지 않습니다. 세 번 해도 안 되면 모은 사실을 정리해 보여 주고 함께 다시 생각합니다.`,
  },
  {
    name: 'pixel-game',
    description: '파일 하나로 열리는 작은 픽셀 게임을 움직임부터 차례로 만듭니다.',
    whenToUse: '브라우저에서 하는 간단한 게임을 처음 만들 때',
    instructions: `
# 픽셀 게임 만들기

이 스킬의 loop.js를 프로젝트로 복사해 시작합니다. 화면을 그리는 일과 시간이 흐르는 일이 나뉘어 있어 컴퓨터 속도가 달라도 같은 빠르기로 움직입니다.

한 단계가 끝날 때마다 미리보기로 해 보고 다음으로 갑니다.

1. 네모 하나가 화살표 키로 움직인다.
2. 벽에 막힌다.
3. 잡을 것이 하나 있고, 잡으면 소리나 색으로 알려 준다.
4. 질 수 있다. 그리고 바로 다시 시작할 수 있다.
5. 점점 어려워진다.

그림은 8×8 칸의 색 번호로 그립니다. 휴대전화에서도 되도록 손가락으로 움직이는 방법을 하나 넣습니다. 재미는 규칙을 더하기보다 숫자(빠르기, 간격)를 바꿔 찾고, 그 숫자들은 파일 맨 위에 모아 학생이 직접 고치게 합니다.`,
    files: {
      'loop.js': `// startGame({ update(seconds, keys) {}, draw(pen) {} })
function startGame({ update, draw, width = 160, height = 120 }) {
  const canvas = document.querySelector('canvas');
  Object.assign(canvas, { width, height });
  Object.assign(canvas.style, { width: 'min(96vw, 120vh)', imageRendering: 'pixelated' });
  const pen = canvas.getContext('2d');
  const keys = new Set();
  addEventListener('keydown', (event) => keys.add(event.key));
  addEventListener('keyup', (event) => keys.delete(event.key));
  addEventListener('blur', () => keys.clear());

  const STEP = 1 / 60;
  let last = performance.now();
  let waiting = 0;
  requestAnimationFrame(function frame(now) {
    waiting += Math.min((now - last) / 1000, 0.25);
    last = now;
    for (; waiting >= STEP; waiting -= STEP) update(STEP, keys);
    pen.clearRect(0, 0, width, height);
    draw(pen);
    requestAnimationFrame(frame);
  });
}
`,
    },
  },
  {
    name: 'study-quiz',
    description: '교과서나 필기에서 문제를 만들고, 틀린 것을 다시 묻는 복습 페이지로 만듭니다.',
    whenToUse: '시험공부를 하거나 외울 것이 많을 때',
    instructions: `
# 복습 퀴즈

1. 공부할 글을 붙여 넣거나 파일을 알려 달라고 합니다. 문제는 그 글에서만 냅니다.
2. 열 문제를 냅니다. 외우는 문제 넷, 까닭을 묻는 문제 넷, 새로운 상황에 쓰는 문제 둘.
3. 답과 함께 글의 어느 부분에서 나왔는지 적어 둡니다. 글에 답이 없으면 그 문제를 뺍니다.
4. 파일 하나로 된 quiz.html을 만듭니다. 한 문제씩 보여 주고, 답을 쓴 뒤에만 정답을 보여 줍니다. 틀린 문제는 세 문제 뒤에 다시 나옵니다. 기록은 이 컴퓨터의 localStorage에만 둡니다.
5. 다 맞히면 자주 틀린 세 가지를 학생의 말로 설명해 보게 합니다.

숙제의 답을 대신 써 달라고 하면 힌트를 한 단계씩 줍니다.`,
  },
];
