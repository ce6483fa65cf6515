/** The effects that the small world can show. Each `id` is also the name of a uniform in the shaders. */
export const SWITCHES = [
  {
    id: 'texturing',
    name: { ko: 'Texture (무늬)', en: 'Texture' },
    sentence: {
      ko: '잔디, 흙, 돌, 나무에 서로 다른 픽셀 무늬를 넣어 줘.',
      en: 'Give grass, dirt, stone and wood each their own pixel pattern.',
    },
  },
  {
    id: 'lighting',
    name: { ko: 'Lighting (빛)', en: 'Lighting' },
    sentence: {
      ko: '해 질 녘처럼 낮은 데서 따뜻한 빛이 비치고, 빛을 등진 면은 어둡게 해 줘.',
      en: 'Make warm light shine in low, like in the evening, and keep the sides facing away from it dark.',
    },
  },
  {
    id: 'shadow',
    name: { ko: 'Shadow (그림자)', en: 'Shadow' },
    sentence: {
      ko: '나무와 블록의 그림자가 땅에 지게 해 줘.',
      en: 'Make trees and blocks cast shadows on the ground.',
    },
  },
  {
    id: 'fog',
    name: { ko: 'Fog (안개)', en: 'Fog' },
    sentence: {
      ko: '멀리 있는 것일수록 안개에 흐려지게 해 줘.',
      en: 'Make things fade into fog the farther away they are.',
    },
  },
  {
    id: 'sky',
    name: { ko: 'Sky (하늘)', en: 'Sky' },
    sentence: {
      ko: '하늘은 아래로 갈수록 노을빛이 되게 하고, 해와 네모난 구름을 띄워 줘.',
      en: 'Give the sky sunset colours near the horizon, a sun and square clouds.',
    },
  },
  {
    id: 'water',
    name: { ko: 'Water (물)', en: 'Water' },
    sentence: {
      ko: '물은 속이 들여다보이고 하늘이 비치면서 잔잔하게 일렁이게 해 줘.',
      en: 'Make the water see-through, gently moving, and reflecting the sky.',
    },
  },
  {
    id: 'wind',
    name: { ko: 'Wind (바람)', en: 'Wind' },
    sentence: {
      ko: '나뭇잎이 바람에 살랑거리고 구름이 천천히 흘러가게 해 줘.',
      en: 'Make the leaves sway in the wind and the clouds drift slowly.',
    },
  },
  {
    id: 'bloom',
    name: { ko: 'Bloom (빛 번짐)', en: 'Bloom' },
    sentence: {
      ko: '마지막에 화면 전체를 후처리해서, 등불처럼 밝은 것이 부드럽게 번져 보이게 해 줘.',
      en: 'Add post-processing at the end, so that bright things like lamps get a soft glow.',
    },
  },
];
