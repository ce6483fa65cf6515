import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { paragraphs } from './text';

/** Returns a function that appends the pack's rules to the guidance of a mission. */
export function guidanceWith(rules: LocalizedLabel): (ko: string, en: string) => LocalizedLabel {
  return (ko, en) => paragraphs({ ko, en }, rules);
}
