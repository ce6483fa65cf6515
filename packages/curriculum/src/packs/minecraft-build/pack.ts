import type { Pack } from '../../form/pack';
import { JUST_ASK } from './mb-1-just-ask';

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
      title: {
        ko: '1부. 시켜 보고, 적어서 다시 만들기',
        en: 'Part 1. Ask, then write it down and build again',
      },
      missions: [JUST_ASK],
    },
  ],
};
