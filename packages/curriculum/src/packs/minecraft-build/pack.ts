import type { Pack } from '../../form/pack';
import { JUST_ASK } from './mb-1-just-ask';
import { WHAT_IS_MISSING } from './mb-2-what-is-missing';
import { WRITE_THE_PRD } from './mb-3-write-the-prd';
import { CHECK_AND_FIX } from './mb-4-check-and-fix';
import { GRAPHICS } from './mb-5-graphics';
import { LOOK_AND_REFINE } from './mb-6-look-and-refine';
import { UI_UX } from './mb-7-ui-ux';
import { USE_AND_REFINE } from './mb-8-use-and-refine';
import { GAME_FEEL } from './mb-9-game-feel';
import { CORE_LOOP } from './mb-10-core-loop';
import { CRAFTING } from './mb-11-crafting';
import { LOOK_AT_THE_CODE } from './mb-12-look-at-the-code';
import { FINISH_YOUR_GAME } from './mb-13-finish-your-game';

export const MINECRAFT_BUILD: Pack = {
  id: 'minecraft-build',
  title: { ko: '마인크래프트 만들기', en: 'Make Minecraft' },
  tagline: {
    ko: '빈 폴더에서 한 문장으로 시작해요. 머릿속 게임과 얼마나 다른지 보고, 그 차이를 글로 좁혀 가요.',
    en: 'Start in an empty folder with one sentence. See how far the result is from the game in your head, then close the gap in writing.',
  },
  learns: {
    ko: 'AI에게 맡겨보기 · 결과물 확인하기',
    en: 'Delegating to the AI · Looking at what you got',
  },
  estimatedMinutes: 260,
  units: [
    {
      title: { ko: '1부 · 말로 게임 만들기', en: 'Part 1 · Make a game with words' },
      missions: [JUST_ASK, WHAT_IS_MISSING, WRITE_THE_PRD, CHECK_AND_FIX],
    },
    {
      title: { ko: '2부 · 모습과 느낌 바꾸기', en: 'Part 2 · Change how it looks and feels' },
      missions: [GRAPHICS, LOOK_AND_REFINE, UI_UX, USE_AND_REFINE, GAME_FEEL],
    },
    {
      title: { ko: '3부 · 규칙을 더해 완성하기', en: 'Part 3 · Add rules and finish it' },
      missions: [CORE_LOOP, CRAFTING, LOOK_AT_THE_CODE, FINISH_YOUR_GAME],
    },
  ],
};
