import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import type { Check } from './mission';
import { NOT_EMPTY } from './patterns';

/** Common fields of the checks that search the project's page. */
export const ON_PAGE = { type: 'file_state', target: 'index.html' } as const;

/** Checks that the answer box is not blank, but not how much or how well the student wrote. */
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
