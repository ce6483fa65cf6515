import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import type { Check } from './mission';
import { NOT_EMPTY } from './patterns';

/** Looks at the page that a pack's missions grow together. */
export const ON_PAGE = { type: 'file_state', target: 'index.html' } as const;

/** Something stands in the answer box. How much or how well is not for a check to say. */
export function isAnswered(
  check: Pick<Check, 'id' | 'capabilityId' | 'name'> & { file: string; whatToWrite: LocalizedLabel },
): Check {
  const { file, whatToWrite, ...rest } = check;
  return {
    ...rest,
    type: 'file_state',
    target: file,
    pattern: NOT_EMPTY,
    whenFailed: {
      ko: `${file}에 아직 적힌 것이 없어요. ${whatToWrite.ko}`,
      en: `${file} has nothing in it yet. ${whatToWrite.en}`,
    },
  };
}
