import { readSpec } from './spec.mjs';

/**
 * Tests the one feature that the student has chosen. `features` has each by its name in the brief, with what is left
 * of the ways to write that name when only small letters count.
 */
export function featureTests(features) {
  const names = Object.keys(features).join(', ');
  return {
    async 'chosen feature works'(expect) {
      const { feature } = await readSpec(expect);
      const written = JSON.stringify(feature ?? '')
        .toLowerCase()
        .replaceAll(/[^\p{L}]/gu, '');
      const chosen = Object.values(features).find(({ spelling }) => spelling.test(written));
      expect(
        chosen,
        `game-spec.json의 feature에 고른 기능의 이름을 적어야 해요: ${names}`,
        `In game-spec.json, feature needs the name of the one you chose: ${names}`,
      );
      await chosen.test(expect);
    },
  };
}
